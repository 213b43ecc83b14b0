// Labels for bottles, 50 × 30 mm, as many as are wanted on one sheet.
import { html } from 'lit-html'
import { unsafeHTML } from 'lit-html/directives/unsafe-html.js'
import { openPrintSheet } from '#components/print/print-sheet'
import { forget } from '#components/page/drawing'
import { drawNow, redraw, show } from '#components/screens'
import { showToast } from '#components/toast'
import type { Chemical } from '#records/laboratory-registers'
import { showDay } from '#utils/dates'
import { expiryOf } from '#chatluong/laboratory-expiry'
import { formCodeMarkup } from '#chatluong/frame/form-templates'

/** What stands on the label below the name; rows without a value are left out. */
function labelRows(row: Partial<Chemical>) {
  // Either field is enough to count the bottle as prepared here. That swaps the lot number for the
  // preparation day and changes the caption of the last row, though both captions show the same
  // `nguoiPha`.
  const made = !!(row.ngayPha || row.hanTuPha)
  // `||` rather than `??`, so an empty text also gives way to the second choice.
  const rows: [string, string | undefined][] = [
    ['Mã số', row.ma || row.maNSX],
    ['Nồng độ', row.nongDo],
    made ? ['Ngày pha', showDay(row.ngayPha)] : ['Số lô', row.soLo],
    ['Hạn dùng', showDay(expiryOf(row)?.day)],
    ['Bảo quản', row.dieuKienBaoQuan || row.noiBaoQuan],
    [made ? 'Người pha' : 'Người nhận', row.nguoiPha],
  ]
  return rows.filter(([, value]) => value)
}

/**
 * Four labels would need 4 × 50 + 3 × 3 = 209 mm, more than the 198 mm between the paddings, so
 * the fourth wraps. Eight rows take 8 × 30 + 7 × 3 + 12 = 273 mm of the 297. Changing a size or
 * gap here means recounting `LABELS_PER_SHEET`.
 */
const looks = `
  .hc-sheet { display: flex; flex-wrap: wrap; align-content: flex-start; gap: 3mm; width: 210mm; margin: 0 auto; padding: 6mm; background: #fff; }
  .hc-sheet + .hc-sheet { break-before: page; } @media screen { .hc-sheet { min-height: 296mm; margin-bottom: 5mm; } }
  .hc-label { display: flex; flex-direction: column; justify-content: space-between; width: 50mm; height: 30mm; overflow: hidden; padding: 1mm 1.5mm; font: 7.6pt/1.2 Arial, sans-serif; color: #000; border: .3mm solid #000; border-radius: 1.5mm; }
  .hc-label > * { flex: none; }
  .hc-label b:first-child { display: -webkit-box; overflow: hidden; font-size: 8pt; text-align: center; border-bottom: .2mm solid #000; -webkit-line-clamp: 2; -webkit-box-orient: vertical; }
  .hc-label div { display: flex; justify-content: space-between; gap: 1mm; } .hc-label div b { text-align: right; }`

const place = 'hcNhanTo'
/** Three in a row, eight rows; the form's code has room above them. */
const LABELS_PER_SHEET = 24

/**
 * The print sheet holds an empty element, which is filled separately, so a new count redraws the
 * labels from the one `label` built at opening.
 */
export function printLabels(row: Partial<Chemical> | undefined) {
  if (!row) return showToast('Không tìm thấy', 'error')
  let count = 8
  const code = formCodeMarkup('KT-NHANHC', 'font-size:9pt')
  // Kept before the next line overwrites it, for `closed` to put back.
  const { title } = document
  document.title = `Nhãn ${row.ten}` // names the file when it is printed into one
  const label = html`<div class="hc-label">
    <b>${row.ten}</b>${labelRows(row).map(([name, value]) => html`<div><span>${name}</span><b>${value}</b></div>`)}
  </div>`
  const change = ({ target }: Event) => {
    // An emptied field or 0 becomes 1, 12.7 becomes 12, -3 becomes 1 and 70 becomes 60.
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
      ${code && html`<div style="padding:5mm 6mm 0">${unsafeHTML(code)}</div>`}
      <div id=${place}></div>`,
    closed() {
      forget(place)
      document.title = title
    },
  })
  // With 30 labels, sheet 0 gets min(24, 30) = 24 and sheet 1 gets min(24, 30 - 24) = 6.
  const sheet = (_one: unknown, at: number) =>
    html`<div class="hc-sheet">
      ${Array.from({ length: Math.min(LABELS_PER_SHEET, count - at * LABELS_PER_SHEET) }, () => label)}
    </div>`
  // Comes after `openPrintSheet`, whose content brings the element with this id. `count` is read
  // inside the function, so each drawing works out the number of sheets anew: 24 labels give one,
  // 25 give two.
  show(place, () => Array.from({ length: Math.ceil(count / LABELS_PER_SHEET) }, sheet))
  drawNow()
}
