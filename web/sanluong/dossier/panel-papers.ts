// Who taps which panel of a lot, on paper and as a sheet: to be taken along on an inspection, which notes faults by name.
import { showAlert } from '#components/dialog'
import { openPrintPage } from '#components/print/print-window'
import { showDay, today } from '#utils/dates'
import { type Cell, saveSheets } from '#utils/papers/excel'
import { escapeHtml as esc } from '#utils/html'
import { showNumber } from '#utils/numbers'
import { PRINT_STYLES } from '#utils/papers/printed-sheets'
import { workbookName } from './export'
import { groupBySession, inWalkingOrder, panelRow, type PanelRow } from './panel-rows'
import { type DossierContext, type DossierRecord, visiblePanels } from './record'

type Context = Partial<DossierContext>

/**
 * Printing and export both start here, so the filter by rights is the same for both; the functions
 * that lay out the rows do not check again.
 */
const rowsOf = (lot: DossierRecord, context: Context) =>
  visiblePanels(lot, context).list.map((panel) => panelRow(panel, context))

const nothingToShow = () => showAlert('Lô này chưa có phần cạo trong phạm vi bạn được xem.')

export async function printPanels(lot: DossierRecord, context: Context) {
  const rows = rowsOf(lot, context)
  // Checked before the window is opened, so that no empty page appears.
  if (!rows.length) return nothingToShow()
  // Nothing is awaited before this call: browsers allow a new window only as the direct result of
  // a press. A false answer is taken as a blocked window.
  if (!openPrintPage(panelPage(lot, rows, context)))
    await showAlert('Trình duyệt chặn cửa sổ in — cho phép bật cửa sổ mới rồi bấm lại.')
}

/**
 * Takes rows that are already filtered and returns the page as text. Since it is HTML, names and
 * codes pass through `esc`: a worker "An <b>" is printed as written and does not turn the rest
 * bold.
 */
export function panelPage(lot: DossierRecord, rows: readonly PanelRow[], { doiName, toName }: Context) {
  // Runs on through all sessions: after three panels in the first, the second begins with 4. This
  // relies on the lines being built in the order in which they are printed.
  let count = 0
  // A panel without a worker is still printed, marked as vacant. The last cell stays empty for
  // notes by hand.
  const line = ({ number, code, kind, worker, workerCode, area }: PanelRow) =>
    `<tr><td class="c">${++count}</td><td class="c"><b>${number ?? ''}</b></td>
    <td>${esc(code)}${kind === 'Phụ' ? ' <i>(phụ)</i>' : ''}</td><td>${worker ? esc(worker) : '<i>— trống —</i>'}</td>
    <td>${esc(workerCode)}</td><td class="r">${showNumber(area, 2)}</td><td></td></tr>`
  // The heading spans all seven columns, so it must change together with the table's head. Its
  // style keeps it from being the last line of a page.
  const sessions = groupBySession(rows).map(
    ([session, panels]) =>
      `<tr><th colspan="7" class="s">Phiên ${esc(session || '(chưa ghi)')}</th></tr>${panels.map(line).join('')}`,
  )
  // Without a name the code itself is printed.
  const team = doiName?.(lot.doiId) || lot.doiId
  const point = toName?.(lot.toId) || lot.toId
  // Empty parts are dropped, so a lot without a point leaves no dangling separator.
  const place = [`Lô <b>${esc(lot.name)}</b> (${esc(lot.code)})`, esc(team), esc(point)].filter(Boolean).join(' · ')
  return `<!doctype html><html lang="vi"><head><meta charset="utf-8">
<title>DS cong nhan theo phan cay - ${esc(lot.code)}</title>
<style>
  @page { size: A4; margin: 14mm 12mm } ${PRINT_STYLES}
  body { font: 13px/1.35 'Times New Roman', serif; color: #000; margin: 0 auto; max-width: 190mm }
  h1 { font-size: 17px; text-align: center; margin: 0 0 4px } p { text-align: center; margin: 2px 0 }
  table { width: 100%; border-collapse: collapse; margin-top: 10px }
  th, td { border: 1px solid #000; padding: 4px 5px; vertical-align: top }
  .c { text-align: center } .r { text-align: right } .s { text-align: left; background: #eee; break-after: avoid }
  .n { width: 30% } .signs { display: flex; justify-content: space-around; margin-top: 18px; text-align: center }
  .signs div { height: 90px } button { font-size: 15px; padding: 6px 16px; margin: 10px 0 }
  @media print { button { display: none } } @media screen { body { padding: 12px } }
</style></head><body>
<button type="button" data-print>🖨 In</button>
<h1>DANH SÁCH CÔNG NHÂN THEO PHẦN CÂY</h1>
<p>${place}</p>
<p>Theo danh mục phần cạo trên hệ thống, ngày ${showDay(today())}</p>
<table><thead><tr><th>STT</th><th>Phần số</th><th>Mã phần cạo</th><th>Họ và tên công nhân</th><th>Mã NV</th>
<th>Diện tích (ha)</th><th class="n">Ghi chú / lỗi kỹ thuật</th></tr></thead><tbody>${sessions.join('')}</tbody></table>
<div class="signs"><div><b>Người kiểm tra</b><br><i>(ký, ghi rõ họ tên)</i></div>
<div><b>Phụ trách điểm</b><br><i>(ký, ghi rõ họ tên)</i></div></div>
</body></html>`
}

/**
 * In walking order, with one record per panel. The keys serve as column titles, and their order
 * must match the widths in `exportPanels`. Number and area stay numbers, or empty when unknown.
 */
export const panelSheet = (code: string, rows: readonly PanelRow[]) =>
  inWalkingOrder(rows).map((row): Record<string, Cell> => ({
    Lô: code,
    Phiên: row.session,
    'Phần số': row.number ?? '',
    'Mã phần cạo': row.code,
    Loại: row.kind,
    'Họ và tên công nhân': row.worker || '(trống)',
    'Mã NV': row.workerCode,
    'Điểm tiếp nhận': row.point,
    'Diện tích (ha)': row.area ?? '',
    'Hiệu lực từ': showDay(row.from),
  }))

export async function exportPanels(lot: DossierRecord, context: Context) {
  const rows = rowsOf(lot, context)
  if (!rows.length) return nothingToShow()
  // One width for each of the ten keys of `panelSheet`, in the same order; the widest, 26, is for
  // the worker's name.
  const widths = [12, 6, 8, 16, 7, 26, 10, 18, 12, 12]
  const sheet = { name: 'CN theo phan cay', rows: panelSheet(lot.code, rows), widths }
  await saveSheets([sheet], workbookName('CN_theo_phan_cay_', lot.code))
}
