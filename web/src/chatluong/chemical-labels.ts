// Labels for bottles, 50 × 30 mm, as many as are wanted on one sheet.
import { html } from 'lit-html'
import { unsafeHTML } from 'lit-html/directives/unsafe-html.js'
import { openPrintSheet } from '#components/print-sheet'
import { drawNow, forget, redraw, show } from '#components/screens'
import { showToast } from '#components/toast'
import type { Chemical } from '#records/laboratory-registers'
import { showDay } from '#utils/dates'
import { _hanThat } from './core/expiry'
import { _bmHaiDong } from './form-templates'

/** What stands on the label below the name; rows without a value are left out. */
export function labelRows(row: Partial<Chemical>) {
  // A preparation day or a shelf life from preparation marks the chemical as made here. Its label
  // then shows the day and who prepared it, where a bought one shows the lot and who received it.
  const made = !!(row.ngayPha || row.hanTuPha)
  const rows: [string, string | undefined][] = [
    ['Mã số', row.ma || row.maNSX],
    ['Nồng độ', row.nongDo],
    made ? ['Ngày pha', showDay(row.ngayPha)] : ['Số lô', row.soLo],
    ['Hạn dùng', showDay(_hanThat(row)?.day)],
    ['Bảo quản', row.dieuKienBaoQuan || row.noiBaoQuan],
    [made ? 'Người pha' : 'Người nhận', row.nguoiPha],
  ]
  // The empty string and undefined both drop the row, so a label has no headings without a value.
  return rows.filter(([, value]) => value)
}

/**
 * Sizes are in millimetres so that the print keeps them. Three labels fit side by side: 3 × 50 mm
 * and two gaps of 3 mm make 156 mm, and a fourth would pass the edge.
 */
const looks = `
  .hc-sheet { display: flex; flex-wrap: wrap; align-content: flex-start; gap: 3mm; width: 210mm; min-height: 296mm; margin: 0 auto; padding: 6mm; background: #fff; }
  .hc-label { width: 50mm; height: 30mm; overflow: hidden; padding: 1mm 1.5mm; font: 7pt/1.25 Arial, sans-serif; color: #000; border: .3mm solid #000; border-radius: 1.5mm; break-inside: avoid; }
  .hc-label b:first-child { display: -webkit-box; overflow: hidden; margin-bottom: .6mm; font-size: 8pt; text-align: center; border-bottom: .2mm solid #000; -webkit-line-clamp: 2; -webkit-box-orient: vertical; }
  .hc-label div { display: flex; justify-content: space-between; gap: 1mm; } .hc-label div b { text-align: right; }`

/**
 * The id ties three things together: the empty element in the sheet, the view shown in it, and its
 * removal on closing.
 */
const place = 'hcNhanTo'

export function printLabels(row: Partial<Chemical> | undefined) {
  if (!row) return showToast('Không tìm thấy', 'error')
  // Lives as long as this sheet: each opening starts again with eight.
  let count = 8
  // Built once and repeated for every copy; typing another count changes how many there are, not
  // what they say.
  const label = html`<div class="hc-label">
    <b>${row.ten}</b>${labelRows(row).map(([name, value]) => html`<div><span>${name}</span><b>${value}</b></div>`)}
  </div>`
  const change = ({ target }: Event) => {
    // Keeps the count whole and within 1 to 60: '2.9' gives 2, '75' gives 60, and an emptied or
    // unreadable field gives 1 instead of an empty sheet.
    count = Math.min(60, Math.max(1, Math.trunc(+(target as HTMLInputElement).value) || 1))
    redraw()
  }
  openPrintSheet({
    label: 'In',
    size: 'A4',
    sheets: html`<style>
        ${looks}
      </style>
      <div class="k-bar align-items-center justify-content-center no-print p-2">
        <b>Nhãn hóa chất — 50×30 mm</b>
        <label for="hcSoCon">Số con:</label>
        <input
          class="form-control"
          style="width:5rem"
          type="number"
          id="hcSoCon"
          min="1"
          max="60"
          .value=${String(count)}
          @input=${change}
        />
        <span class="text-secondary">Dán lên chai ngay sau khi pha hoặc mở nắp.</span>
      </div>
      <div style="font-size:9pt">${unsafeHTML(_bmHaiDong('KT-NHANHC', 'font-size:9pt'))}</div>
      <div id=${place}></div>`,
    closed: () => forget(place),
  })
  // Comes after `openPrintSheet`, whose content holds the element named by `place`. The labels are
  // a view of their own, so `redraw` in `change` can follow the count.
  show(place, () => html`<div class="hc-sheet">${Array.from({ length: count }, () => label)}</div>`)
  drawNow()
}
