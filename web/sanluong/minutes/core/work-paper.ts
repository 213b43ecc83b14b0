// Farm-work minutes on A4, for the signatures of both sides.
import type { WorkMinutes } from '#records/field-minutes'
import { resultOf } from '#sanluong/visits/core/results'
import { showDay, timeOf } from '#utils/dates'
import { escapeHtml as esc } from '#utils/html'
import { showNumber } from '#utils/numbers'
import { PRINT_STYLES } from '#utils/papers/printed-sheets'
import { kindOfWork, shownAmount, withRates } from './work-kinds'

/**
 * Builds the printable minutes as one HTML text. The kind of work supplies title and fields,
 * `withRates` adds the percentages, and each field that has a text becomes a row of the result
 * table. As this is a plain string and no lit template, nothing is escaped by itself: names,
 * remarks and values go through `esc` where they are put in.
 */
export interface PaperNames {
  company: string
  team: string
  point: string
}

/**
 * 'NGHIỆM THU' becomes 'Nghiệm thu'. All after the first letter is lowered, so an abbreviation in
 * a title would lose its capitals.
 */
const sentence = (capitals: string) => capitals.charAt(0) + capitals.slice(1).toLowerCase()

export function workPaper(minutes: WorkMinutes, { company, team, point }: PaperNames) {
  const { loaiNV, loCode, tenLo, ngay, dtLo, namTrong, giong, loaiVuon, thanhVien, ghiChu, gps, photos } = minutes
  const kind = kindOfWork(loaiNV)
  // Rates are not stored with the minutes and must be reckoned before the rows are made: 45 good
  // trees of 50 give 90.
  const values = withRates(loaiNV, minutes.so)
  // Cut from the text and not read through a Date, which could move the day by the time zone:
  // '2025-03-07' gives 07, 03 and 2025.
  const [, year = '', month = '', day = ''] = /^(\d{4})-(\d{2})-(\d{2})/.exec(ngay) ?? []
  // A field without text gets no row, so the paper lists only what was entered or reckoned.
  const rows = kind.fields.flatMap((field) => {
    const text = shownAmount(field, values[field.key])
    return text ? [`<tr><td>${esc(field.label)}</td><td class="value">${esc(text)}</td></tr>`] : []
  })
  // Unknown facts drop out here; each that remains brings its own comma below, so none is left
  // dangling.
  const facts = [namTrong && `năm trồng ${namTrong}`, giong && `giống ${giong}`, loaiVuon].filter(Boolean)
  const lot = `<b>${esc(loCode)}</b>${tenLo && tenLo !== loCode ? ` (lô ${esc(tenLo)})` : ''}`
  // Compared further down as text and only to the minute: 09:15:10 and 09:15:50 are no change,
  // 09:16 is one.
  const [createdAt, updatedAt] = [minutes.createdAt ?? '', minutes.updatedAt ?? '']
  const made = /T\d/.test(createdAt) ? timeOf(createdAt) : ''
  // Else two signed papers of one lot and day contradict each other, and nobody sees which one counts.
  const changed =
    made && updatedAt.slice(0, 16) > createdAt.slice(0, 16)
      ? `, sửa lúc ${timeOf(updatedAt)} ngày ${showDay(updatedAt)} (thay bản in trước đó)`
      : ''
  // The sheet's own rules follow PRINT_STYLES, so that they win where both set the same thing with
  // equal weight. Without members, a dotted line is left to be filled in by hand.
  return `<!doctype html><html lang="vi"><head><meta charset="utf-8"><title>${esc(`Biên bản ${kind.name} ${loCode}`)}</title>
<style>
@page { size: A4; margin: 18mm 16mm } ${PRINT_STYLES}
body { margin: 0; font: 13pt/1.45 'Times New Roman', serif; color: #000 }
table { width: 100%; border-collapse: collapse }
.head td, .signs td { width: 50%; text-align: center; vertical-align: top }
.head { font-size: 12pt } .signs td { height: 110px; font-weight: bold } .signs span { font-weight: normal }
h1 { margin: 18pt 0 0; font-size: 15pt; text-align: center } h2 { margin: 0 0 12pt; font-size: 13pt; text-align: center }
p { margin: 6pt 0 } .result td { padding: 3pt 6pt; border: 1px solid #000 } .value { font-weight: bold; text-align: right }
.signs { margin-top: 18pt }
</style></head><body>
<table class="head"><tr><td>${esc(company.toUpperCase())}<br><b>TỔ GIÁM SÁT</b></td>
<td><b>CỘNG HÒA XÃ HỘI CHỦ NGHĨA VIỆT NAM</b><br><b><u>Độc lập - Tự do - Hạnh phúc</u></b></td></tr></table>
<h1>BIÊN BẢN</h1><h2>${esc(sentence(kind.title))}</h2>
<p>Hôm nay, ngày ${day} tháng ${month} năm ${year}, tại lô ${lot}, Đội sản xuất <b>${esc(team)}</b>${point && `, ${esc(point)}`}.</p>
<p>Thông tin lô: diện tích ${showNumber(dtLo || 0, 2)} ha${facts.map((fact) => `, ${esc(fact)}`).join('')}.</p>
<p><b>Thành phần:</b> ${thanhVien ? esc(thanhVien) : '…'.repeat(23)}</p>
<p><b>Kết quả kiểm tra, nghiệm thu:</b></p><table class="result">${rows.join('')}</table>
<p><b>Nhận xét, kiến nghị:</b> ${esc(ghiChu)}</p>
<p><b>Kết luận:</b> ${esc(resultOf(minutes.ketLuan).n)}.</p>
${gps ? `<p style="font-size:11pt">Toạ độ: ${gps.lat}, ${gps.lng} · ${photos.length} ảnh hiện trường lưu trên hệ thống.</p>` : ''}
<p>Biên bản lập lúc ${made}${changed}, các bên thống nhất nội dung trên.</p>
<table class="signs"><tr><td>ĐẠI DIỆN ĐỘI SẢN XUẤT</td>
<td>TỔ GIÁM SÁT<br><span>${esc(minutes.createdByName)}</span></td></tr></table>
</body></html>`
}
