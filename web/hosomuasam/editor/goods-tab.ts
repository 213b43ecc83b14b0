// "Hàng hoá & báo giá": the lines with the prices of three quotations and of the contractor.
import { html, noChange, nothing } from 'lit-html'
import { ref } from 'lit-html/directives/ref.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { inParts } from '#components/tables/behind'
import { ask } from '#components/dialog'
import { farRows, isFar } from './far-rows'
import { drawNow, empty, redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { me } from '#utils/me'
import '#hosomuasam/contractors/paste-goods'
import { dinhDangSo, asNumber } from '#hosomuasam/core/numbers'
import { gonDaySo } from '#hosomuasam/core/names'
import { emptyLine } from '#hosomuasam/core/package'
import { tinhDuToan, tinhHopDong } from '#hosomuasam/core/prices'
import { luaChonNhaThau, type RankedQuotation, ycKyThuat } from '#hosomuasam/core/requirements'
import { hasHandler, on } from '#hosomuasam/events'
import { isLocked, henLuu, page } from '#hosomuasam/page'
import { aiButton } from '#hosomuasam/wording/ai-button'
import type { GoodsLine, ProcurementPackage } from '#records/procurement'
import { type FieldKind, fieldId, fitHeight, packageField } from './fields'
import { parts } from './parts'

/** Lines that come in one frame: two hundred at once hold a phone up for seconds. */
const LINES_PER_FRAME = 4
/** Somebody is led to it: it stands at once, with those above it. */
let meant: GoodsLine | undefined
/**
 * The line itself is kept, not its index, so goodsTab finds its present place at each drawing. For
 * a line at index 11 the first part holds 12 lines; for one that is gone indexOf gives -1, and the
 * usual LINES_PER_FRAME applies.
 */
export const rememberLine = (line: GoodsLine | undefined) => void (meant = line)

/**
 * A choice made with the button wins, even when it is false, because ?? passes over null and
 * undefined alone. Until then the column appears as soon as one line has a contractor's price
 * above 0.
 */
const showsContractor = ({ items }: ProcurementPackage) =>
  page.showsContractorPrices ?? items.some(({ dg }) => asNumber(dg) > 0)
const button = (id: string, label: string, look = 'btn btn-outline-secondary') =>
  html`<button type="button" class=${look} id=${id}>${label}</button>`
/**
 * For buttons whose work is done elsewhere: no button is drawn until a handler for its id is
 * registered, so none stands there without effect.
 */
const served = (id: string, label: string, look?: string) => (hasHandler(`#${id}`) ? button(id, label, look) : nothing)

/**
 * Draws the table, its totals and the estimate. Rows are keyed by the line object, so a row stays
 * with its line when another is removed. A row that isAway returns noChange, which leaves its
 * present content standing and saves the work of drawing it. The head, the rows and the totals
 * must agree on withNT, or the columns shift against each other.
 */
export function goodsTab(pack: ProcurementPackage) {
  const ranks = luaChonNhaThau(pack)
  const withNT = showsContractor(pack)
  const required = ycKyThuat(pack).texts
  return html`${
      isLocked()
        ? nothing
        : html`<div class="k-bar mb-2">
            ${button('btnThemDong', '＋ Thêm dòng')} ${button('btnDanExcel', '📋 Dán từ Excel / Word')}
            ${served('btnDocBaoGia', '🤖 Đọc báo giá', 'btn btn-primary')}
            ${hasHandler('#btnLocYcKt') ? aiButton('btnLocYcKt', '✨ AI lọc yêu cầu kỹ thuật', '⏳ AI đang lọc…') : nothing}
            <span class="k-push">${button('btnCotNT', withNT ? 'Ẩn cột Đơn giá NT' : 'Hiện cột Đơn giá NT')}</span>
          </div>`
    }
    <div class="k-scroll">
      <table class="table k-table k-edit align-top mb-2" @sheetend=${toNextLine}>
        <thead>
          <tr>
            <th>STT</th>
            <th style="min-width:13rem">Tên hàng, yêu cầu kỹ thuật</th>
            <th style="min-width:3.75rem">ĐVT</th>
            <th style="min-width:4.25rem">Số lượng</th>
            ${[0, 1, 2].map((j) => quotationHead(j, ranks))}
            ${withNT ? html`<th style="min-width:7.5rem">Đơn giá NT${filesIn('nt')}</th>` : nothing}
            <th style="min-width:3.75rem">VAT %</th>
            <th><span class="visually-hidden">Xoá</span></th>
          </tr>
        </thead>
        <tbody>
          ${inParts(
            pack.items,
            (some) =>
              repeat(
                some,
                (line) => line,
                (line, at) => (isAway(line, at, withNT) ? noChange : row(line, at, withNT, required[at])),
              ),
            LINES_PER_FRAME,
            Math.max(LINES_PER_FRAME, pack.items.indexOf(meant!) + 1),
          )}
        </tbody>
        ${pack.items.length ? totals(pack, ranks, withNT) : nothing}
      </table>
    </div>
    ${
      pack.items.length
        ? estimate(pack)
        : empty('Chưa có hàng hoá.', 'Bấm ＋ Thêm dòng, hoặc dán bảng từ Excel / Word.', '📦')
    }
    <div class="row g-2 mt-2">
      <div class="col-sm-4">${packageField('vat_pct', 'VAT % của dòng chưa ghi thuế suất', 'so')}</div>
      <div class="col-sm-4">
        ${packageField('han_muc_nho_le', 'Hạn mức nhỏ lẻ riêng của gói (đồng)', 'so', { placeholder: '200.000.000' })}
      </div>
    </div>`
}

/** A long file name is cut, and does not widen its column. */
const filesIn = (column: string) => html`<div style="width:0;min-width:100%">${parts.dsTep?.(column)}</div>`

/**
 * The index j counts from 0, the label from 1. The attribute data-bao-gia tells the drop handler
 * which quotation a file was dropped on. The ranking is searched by its column, since a place in
 * ranks need not be the number of the column.
 */
const quotationHead = (j: number, ranks: RankedQuotation[]) =>
  html`<th style="min-width:7.5rem" data-bao-gia=${j}>
    <span class="d-flex justify-content-between align-items-center"
      >Báo giá
      ${j + 1}${
        hasHandler('[data-them-bg]') && me.writes
          ? html`<button
              type="button"
              class="btn btn-link btn-sm px-2 px-md-0 py-md-0"
              data-them-bg=${j}
              title="Thêm file báo giá ${j + 1}"
              aria-label="Thêm file báo giá ${j + 1}"
            >
              📎
            </button>`
          : nothing
      }</span
    >
    ${packageField(`bao_gia.${j}.ten`, '', 'text', { name: `Đơn vị báo giá ${j + 1}`, placeholder: 'Đơn vị báo giá', small: true })}
    ${ranks.find((one) => one.column === j)?.isLowest ? html`<span class="k-st ok">thấp nhất</span>` : nothing}
    ${filesIn(String(j))}
  </th>`

/**
 * The two properties are set on the element by row and record what it was last drawn with; isAway
 * compares them with what is wanted now.
 */
type Row = HTMLTableRowElement & { line?: GoodsLine; withNT?: boolean }
/**
 * Made once for the module, so that ref gets the same value at each drawing. With a new one each
 * time, lit-html would let go of the row and take hold of it again. Text areas are fitted before
 * the redraw.
 */
const stands = farRows((row) => {
  row.querySelectorAll('textarea').forEach(fitHeight)
  redraw()
})
/** Its row is far from the screen, at the same place and with the same columns: it is drawn when it comes nearer. */
function isAway(line: GoodsLine, at: number, withNT: boolean) {
  // The row is found through its quantity field, whose id contains the place of the line. No such
  // field means that nothing is drawn at this place yet, and the row is built.
  const drawn = document.getElementById(fieldId(`items.${at}.sl`))?.closest<Row>('tr')
  return !!drawn && isFar(drawn) && drawn.line === line && drawn.withNT === withNT
}

/**
 * The paths of the cells contain the index, as in items.4.sl, while their names for screen readers
 * count from 1. The derived requirement is passed in as a placeholder and gives way to the general
 * hint when it is empty.
 */
function row(line: GoodsLine, at: number, withNT: boolean, required = '') {
  const cell = (path: string, name: string, kind: FieldKind = 'so', more = {}) =>
    packageField(`items.${at}.${path}`, '', kind, { name: `${name}, dòng ${at + 1}`, small: true, ...more })
  // A rate of 0 is a real rate and does not count as missing. An empty string, null or undefined
  // does, and the field then shows a question mark and is passed on as unchecked.
  const noVat = line.vat === '' || line.vat == null
  return html`<tr .line=${line} .withNT=${withNT} ${ref(stands)}>
    <td class="k-num pt-2">${at + 1}</td>
    <td>
      ${cell('ten', 'Tên hàng', 'area', { placeholder: 'Tên hàng', rows: 1, grows: true })}
      <div class="mt-1">
        ${cell('yc', 'Yêu cầu kỹ thuật', 'area', { placeholder: required || 'Yêu cầu kỹ thuật (in ở thư mời báo giá)', rows: 1, grows: true })}
      </div>
    </td>
    <td>${cell('dvt', 'Đơn vị tính', 'text')}</td>
    <td>${cell('sl', 'Số lượng')}</td>
    ${[0, 1, 2].map((j) => html`<td>${cell(`g.${j}`, `Giá báo giá ${j + 1}`)}</td>`)}
    ${withNT ? html`<td>${cell('dg', 'Đơn giá nhà thầu')}</td>` : nothing}
    <td>${cell('vat', 'Thuế suất VAT', 'so', { unchecked: noVat, placeholder: noVat ? '?' : undefined })}</td>
    <td>
      ${
        isLocked()
          ? nothing
          : html`<button
              type="button"
              class="btn btn-link text-danger px-1"
              data-bo-dong=${at}
              title="Bỏ dòng này"
              aria-label="Bỏ dòng ${at + 1}"
            >
              ✕
            </button>`
      }
    </td>
  </tr>`
}

/**
 * The spans follow the head: 4 for number, name, unit and quantity, then three quotations, the
 * contractor if shown, and 2 for VAT and the button. A column added to the table has to be added
 * here as well.
 */
function totals(pack: ProcurementPackage, ranks: RankedQuotation[], withNT: boolean) {
  // A missing price and a price of 0 both leave the cell empty.
  const price = (amount: number | null | undefined) => html`<td class="k-num">${amount ? dinhDangSo(amount) : ''}</td>`
  return html`<tfoot>
    <tr class="fw-bold">
      <td colspan="4">Cộng, gồm VAT (đồng)</td>
      ${[0, 1, 2].map((j) => price(ranks.find((one) => one.column === j)?.price))}
      ${withNT ? price(tinhHopDong(pack.items, pack.vat_pct).gia) : nothing}
      <td colspan="2"></td>
    </tr>
  </tfoot>`
}

/**
 * Spells the sum out as goods plus one term for each VAT rate, with the lines it applies to. It is
 * left out while the total is 0.
 */
function estimate(pack: ProcurementPackage) {
  const { tong, vats, tc } = tinhDuToan(pack.items, pack.vat_pct)
  if (!tc) return nothing
  const taxes = vats.map(({ pct, tien, muc }) => `VAT ${dinhDangSo(pct)}% (mục ${gonDaySo(muc)}) ${dinhDangSo(tien)}`)
  return html`<p class="mb-0">
    Dự toán theo giá trung bình các báo giá: tiền hàng ${dinhDangSo(tong)} + ${taxes.join(' + ')} =
    <b>${dinhDangSo(tc)} đồng</b>
  </p>`
}

// ---- lines

on('click', '#btnThemDong', () => {
  // The new line is remembered before drawNow, so that it stands at once even at the end of a long
  // list. Drawing must come before the last step, which looks for its name field to put the cursor
  // there.
  if (!page.package || isLocked()) return
  page.package.items.push(emptyLine())
  rememberLine(page.package.items.at(-1))
  henLuu()
  drawNow()
  document.getElementById(fieldId(`items.${page.package.items.length - 1}.ten`))?.focus()
})
/** Enter in the last field of all leads to the button for a further line. */
function toNextLine(event: Event) {
  // Without the button, as in a locked package, or from a field other than a line's VAT, the event
  // keeps its default behaviour.
  const button = document.getElementById('btnThemDong')
  if (!button || !(event.target as Element).matches('[data-k$=".vat"]')) return
  event.preventDefault()
  button.focus()
}
on('click', '#btnCotNT', () => {
  // Stores the opposite of what is seen now, not of the stored value, which may be undefined. From
  // then on the choice no longer depends on the prices.
  page.showsContractorPrices = !showsContractor(page.package!)
  redraw()
})
on('click', '[data-bo-dong]', async ({ dataset }) => {
  // Package and line are held before the question, because another package may be open by the time
  // it is answered.
  const pack = page.package
  const line = pack?.items[Number(dataset.boDong)]
  if (!pack || !line || isLocked()) return
  // A line without name, requirement or price goes without a question. Unit, quantity and VAT rate
  // do not count as content here.
  const holds = [line.ten, line.yc, line.dg, ...line.g].some(Boolean)
  const text = `Bỏ dòng “${line.ten || '(chưa có tên)'}” cùng giá của nó?`
  if (holds && !(await ask({ title: 'Bỏ dòng hàng', text, yes: 'Bỏ dòng', no: 'Giữ lại', danger: true }))) return
  const at = pack.items.indexOf(line) // others may have gone meanwhile
  // If the line is gone, at is -1, and splice(-1, 1) would remove the last line instead. If
  // another package is open, the answer no longer concerns what is on the screen.
  if (page.package !== pack || at < 0) return
  pack.items.splice(at, 1)
  henLuu()
  redraw()
})

// ---- files dropped on the tab

const drags = (event: Event) => (event as DragEvent).dataTransfer?.types.includes('Files')
/**
 * All must hold: a reader for quotations is registered, a package is open on this tab with no pane
 * over it, and the user may write.
 */
const takesFiles = () => !!parts.moDocBaoGia && !!page.package && !page.pane && page.tab === 'hang' && me.writes
const mark = (over: boolean) => document.getElementById('thanTab')?.classList.toggle('k-over-drop', over)

// A browser lets files be dropped only where dragover has been cancelled; without preventDefault
// the drop handler would not run.
on('dragover', 'body', (_, event) => {
  if (!takesFiles() || !drags(event)) return
  event.preventDefault()
  mark(true)
})
on('dragleave', 'body', (_, event) => {
  if (!(event as DragEvent).relatedTarget) mark(false) // it left the window
})
// The mark goes first, whatever becomes of the files. Cancelling the event keeps the browser from
// opening the file in place of the page, and this happens before the test for a dialog, so a drop
// there is ignored quietly.
on('drop', 'body', (_, event) => {
  mark(false)
  if (!takesFiles() || !drags(event)) return
  event.preventDefault()
  const target = event.target as HTMLElement
  if (target.closest('.modal')) return
  // Some systems give no type for a PDF, so a name ending in .pdf is enough. Files that do not fit
  // are dropped from the list, and the message appears only when none is left.
  const files = [...(event as DragEvent).dataTransfer!.files].filter(
    ({ type, name }) => type === 'application/pdf' || type.startsWith('image/') || /\.pdf$/i.test(name),
  )
  if (!files.length) return showToast('Chỉ nhận file PDF hoặc ảnh (JPG, PNG…)', 'error')
  // A drop on the head of a quotation passes its column, "0" to "2". One without such an element
  // around it, for instance on a row, passes gop.
  return parts.moDocBaoGia!(target.closest<HTMLElement>('[data-bao-gia]')?.dataset.baoGia ?? 'gop', files)
})
