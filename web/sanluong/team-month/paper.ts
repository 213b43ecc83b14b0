// The monthly sheet on A4: the report rows, and on a page of their own the scores.
import type { TeamEntries } from '#records/team-months'
import { showDay, showMonth } from '#utils/dates'
import { escapeHtml as esc } from '#utils/html'
import { showNumber } from '#utils/numbers'
import { PRINT_STYLES } from '#utils/papers/printed-sheets'
import { APPENDICES, SIGNER } from './constants'
import { amountText, type ReportRow } from './core/sheet'

interface Heading {
  company: string
  team: string
  month: string
}

const lines = (text: string) => esc(text).replace(/\n/g, '<br>')
const cell = (text: unknown, look = '') => `<td${look && ` class="${look}"`}>${lines(String(text))}</td>`

function scores(key: 'p3' | 'p4', { cd }: TeamEntries) {
  const { ten, muc } = APPENDICES[key]
  const given = muc.map((_, at) => cd[key][at]?.diem ?? null)
  const rows = muc.map(
    ({ n, max }, at) =>
      `<tr>${cell(at + 1, 'mid')}${cell(n)}${cell(max, 'num')}${cell(showNumber(given[at]), 'num')}${cell(cd[key][at]?.nx ?? '')}</tr>`,
  )
  const total = given.some((one) => one !== null)
    ? showNumber(given.reduce<number>((sum, one) => sum + (one ?? 0), 0))
    : ''
  return `<h2>${esc(ten)}</h2><table><thead><tr><th>TT</th><th>Nội dung</th><th>Điểm tối đa</th><th>Điểm chấm</th><th>Nhận xét</th></tr></thead>
<tbody>${rows.join('')}<tr class="tong"><td></td><td>Cộng</td>${cell(
    muc.reduce((sum, { max }) => sum + max, 0),
    'num',
  )}${cell(total, 'num')}<td></td></tr></tbody></table>`
}

export function teamMonthPaper(rows: readonly ReportRow[], entries: TeamEntries, { company, team, month }: Heading) {
  const { cd, kyCd, kyTen } = entries
  const said = (label: string, text: string) => (text ? `<p><b>${label}:</b> ${lines(text)}</p>` : '')
  const head = (title: string) =>
    `<table class="head"><tr><td>${esc(company.toUpperCase())}<br><b>${esc(team.toUpperCase())}</b></td>
<td><b>CỘNG HÒA XÃ HỘI CHỦ NGHĨA VIỆT NAM</b><br><b><u>Độc lập - Tự do - Hạnh phúc</u></b></td></tr></table><h1>${title}</h1>`
  const body = rows.map(
    ({ stt, nd, dvt, kl, gc, look }) =>
      `<tr class="${look}">${cell(stt, 'mid')}${cell(nd)}${cell(dvt, 'mid')}${cell(amountText(kl), 'num')}${cell(gc, 'note')}</tr>`,
  )
  const title = `BÁO CÁO KẾT QUẢ SẢN XUẤT ${showMonth(month).toUpperCase()}`
  return `<!doctype html><html lang="vi"><head><meta charset="utf-8"><title>${esc(`KLNT ${month} ${team}`)}</title>
<style>
@page { size: A4; margin: 12mm 14mm } ${PRINT_STYLES}
body { margin: 0; font: 11.5pt/1.3 'Times New Roman', serif; color: #000 } h1 { margin: 12pt 0 6pt; font-size: 14pt; text-align: center } h2 { margin: 12pt 0 4pt; font-size: 12pt }
table { width: 100%; border-collapse: collapse } td, th { padding: 1pt 5pt; border: 1px solid #000; vertical-align: top }
.head td, .signs td { width: 50%; padding-inline: 0; border: 0; text-align: center } .head { font-size: 11pt } .signs { margin-top: 12pt } .signs td { height: 90pt; font-weight: bold }
.num { text-align: right; white-space: nowrap } .mid { text-align: center } .note { font-size: 10pt } .nhom, .tong, .dam { font-weight: bold } .nhom td { background: #eee }
p { margin: 4pt 0 } .next { page-break-before: always }
</style></head><body>${head(title)}
<table><thead><tr><th>STT</th><th>NỘI DUNG</th><th>ĐVT</th><th>Khối lượng</th><th>Ghi chú</th></tr></thead><tbody>${body.join('')}</tbody></table>
<p>Kính đề nghị Hội đồng nghiệm thu Công ty nghiệm thu khối lượng công việc như trên. Các hạng mục công việc khối lượng trên đều có chi tiết kèm theo.</p>
<table class="signs"><tr><td></td><td>${esc(kyCd || SIGNER)}<br><br><br><br>${esc(kyTen)}</td></tr></table>
<div class="next"></div>${head(`PHIẾU CHẤM ĐIỂM ${showMonth(month).toUpperCase()}`)}
${said('Ngày chấm', showDay(cd.ngay))}${said('Kế hoạch năm (tấn)', showNumber(cd.khNam, 3))}${said('Căn cứ', cd.canCu)}${said('Tổ giám sát', cd.tgs)}${said('Đại diện đội', cd.daiDien)}
${scores('p3', entries)}${scores('p4', entries)}
${said('Đánh giá', cd.danhGia)}${said('Tồn tại', cd.tonTai)}${said('Kiến nghị', cd.kienNghi)}
<table class="signs"><tr><td>ĐẠI DIỆN ĐỘI SẢN XUẤT<br><br><br><br>${esc(cd.daiDien)}</td><td>TỔ GIÁM SÁT</td></tr></table>
</body></html>`
}
