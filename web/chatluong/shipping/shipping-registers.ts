// The books of the issued certificates, of block rubber and of latex.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { failure, redraw } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import {
  CERTIFICATES_LATEX,
  CERTIFICATES_SVR,
  type LatexCertificate,
  type SvrCertificate,
} from '#records/quality-shipping'
import { loadLibrary } from '#chatluong/frame/libraries'
import { softDelete } from '#chatluong/trash/trash'
import { collection, db, getDocsFromServer, query, where } from '#utils/db'
import { followCurrent, monthRange, showDay, today, yearsBack, thisYear } from '#utils/dates'
import { BaoCaoExcel, type ReportColumn } from '#utils/papers/excel-report'
import { showNumber, sum } from '#utils/numbers'
import { showCertLotSummary } from './shipping-summary'

/**
 * The value goes unchanged into the export's file and sheet names, the trash label and the calls
 * for printing and summary, so a new spelling would reach all of these.
 */
type Kind = 'SVR' | 'Latex'
/**
 * One definition serves the page and the Excel export. `show` draws the value from a row, and
 * undefined leaves the cell on the page empty.
 */
type Column<Row> = ReportColumn & { show: (row: Row) => string | number | undefined; list?: false }

/**
 * The order here is the order of the columns on the page and in the export. Two headings also work
 * as keys: `exportExcel` finds the column for its total by 'Số lượng (tấn)', and `cell` finds the
 * one to link by the name given to `register`. Reword either one in both places.
 */
const svr: readonly Column<SvrCertificate>[] = [
  { ten: 'Ngày cấp', rong: 10, kieu: 'ma', show: ({ certDate }) => showDay(certDate) },
  { ten: 'Loại SVR', rong: 10, kieu: 'ma', show: ({ svrType }) => svrType },
  { ten: 'Số TT', rong: 8, kieu: 'ma', show: ({ soTT }) => soTT },
  { ten: 'Số lượng (tấn)', rong: 10, kieu: 'so2', show: ({ quantity }) => quantity || undefined },
  {
    ten: 'Hàng pallet',
    nhom: 'TÊN LÔ',
    rong: 22,
    kieu: 'chu',
    xuong: true,
    // May be empty, as for loose goods: `cell` then puts 'Xem kết quả' in its place, so that the
    // way to the results stays.
    show: ({ lotNamePallet }) => lotNamePallet,
  },
  { ten: 'Hàng rời', nhom: 'TÊN LÔ', rong: 18, kieu: 'chu', xuong: true, show: ({ lotNameLoose }) => lotNameLoose },
  { ten: 'Đơn vị nhận hàng', rong: 22, kieu: 'chu', xuong: true, show: ({ customer }) => customer },
  { ten: 'Người nhận chứng chỉ', rong: 16, kieu: 'chu', show: ({ certRecipient }) => certRecipient },
]
/**
 * Here 'Lô NM' is the linked column. A quantity of 0 becomes undefined and shows as a blank, as in
 * the book of block rubber.
 */
const latex: readonly Column<LatexCertificate>[] = [
  { ten: 'Số chứng chỉ', rong: 12, kieu: 'ma', show: ({ certNo }) => certNo },
  { ten: 'Ngày cấp', rong: 10, kieu: 'ma', show: ({ certDate }) => showDay(certDate) },
  { ten: 'Chứng từ CTGH-HĐ', rong: 14, kieu: 'chu', xuong: true, show: ({ contractRef }) => contractRef },
  { ten: 'Khách hàng / đơn vị nhận hàng', rong: 22, kieu: 'chu', xuong: true, show: ({ customer }) => customer },
  // As the paper says it: who issued it may have typed another lot.
  { ten: 'Lô NM', rong: 14, kieu: 'chu', xuong: true, show: ({ lotNM, printed }) => printed?.factoryLots || lotNM },
  { ten: 'Loại sản phẩm', rong: 11, kieu: 'ma', show: ({ productType }) => productType },
  { ten: 'Số lượng (tấn)', rong: 10, kieu: 'so2', show: ({ quantity }) => quantity || undefined },
  { ten: 'Người nhận', rong: 15, kieu: 'chu', show: ({ certRecipient }) => certRecipient },
  { ten: 'Ghi chú', rong: 14, kieu: 'chu', xuong: true, show: ({ note }) => note },
]

/** A book with its period; `lots` is the column that leads to the results of the lots. */
function register<Row extends SvrCertificate | LatexCertificate>(
  kind: Kind,
  name: string,
  columns: readonly Column<Row>[],
  lots: string,
) {
  // Undefined means not read yet and an empty array means read with nothing found; `view` picks
  // its message by this difference.
  let rows: Row[] | undefined
  let problem = ''
  let year = thisYear()
  const follow = followCurrent(thisYear)
  // Empty for the whole year, otherwise '1' to '12' without a leading zero.
  let month = ''

  // Reads the chosen period from the server and redraws. It is used for the first reading, after a
  // new choice, after a removal and for the retry button.
  async function load() {
    // Remembers what was asked, as year or month may be changed during the wait. If March 2026
    // ('20263') comes back after April was chosen ('20264'), the answer is dropped and the later
    // call fills the table.
    const asked = `${year}${month}`
    // Month '3' of 2026 is padded to '2026-03' for `monthRange`. Without a month the period runs
    // from 2026-01-01 to 2026-12-31, both days included by the comparisons below.
    const { from, to } = month
      ? monthRange(`${year}-${month.padStart(2, '0')}`)
      : { from: `${year}-01-01`, to: `${year}-12-31` }
    try {
      const inPeriod = [where('certDate', '>=', from), where('certDate', '<=', to)]
      const { docs } = await getDocsFromServer(query(collection(db, name), ...inPeriod))
      if (asked !== `${year}${month}`) return
      // The id comes last so that a field of the same name in the data cannot replace the id of
      // the document, which `remove` needs.
      rows = docs.map((one) => ({ ...one.data(), id: one.id }) as Row)
      // Dates written year first sort correctly as text. Equal dates give 0 and keep the order in
      // which they came, as the sort is stable.
      rows.sort((a, b) => (a.certDate < b.certDate ? -1 : Number(a.certDate > b.certDate)))
      problem = ''
    } catch (error) {
      // Rows read before stay as they are, so after a failed second reading the table still stands
      // below the message.
      problem = reasonOf(error)
    }
    redraw()
  }
  // Wraps the setter of a filter. The value must be set before `load` starts, as that reads year
  // and month at once; clearing the rows keeps the old period from standing under the new choice.
  const choose = (set: (value: string) => void) => (value: string) => {
    set(value)
    rows = undefined
    redraw()
    void load()
  }

  // Moves one certificate into the trash after a question. The role is checked here as well as in
  // `view`, which merely hides the button.
  async function remove({ id }: Row) {
    if (!me.isAdmin) return showToast('Chỉ admin mới được xóa', 'error')
    if (!(await ask({ title: 'Xóa chứng chỉ này khỏi sổ?', yes: 'Xóa', no: 'Giữ lại', danger: true }))) return
    try {
      await softDelete(name, id, { label: `Chứng chỉ ${kind}` })
      showToast('Đã xóa. Khôi phục ở Thùng rác.', 'info')
    } catch (error) {
      showToast(`Lỗi xóa: ${reasonOf(error)}`, 'error')
    }
    // Also runs after a failed removal, so the table shows what the server really holds.
    await load()
  }

  // Exports the rows now in memory, so the chosen period applies. The rows are checked after the
  // library has loaded, because a new filter may have cleared them during that wait.
  async function exportExcel() {
    await loadLibrary('excel')
    if (!rows?.length) return showToast('Không có dữ liệu để xuất', 'warning')
    // A missing or unreadable quantity counts as 0: 4.8, undefined and 2 give 6.8.
    const total = sum(rows.map(({ quantity }) => Number(quantity) || 0))
    // The headings, the rows and the line of totals must be equally long. Each starts with one
    // extra place for the running number, which is why `gia` begins with undefined.
    await BaoCaoExcel.xuat({
      tenTep: `SoCapChungChi_${kind}_${today()}.xlsx`,
      sheet: `So CC ${kind}`,
      huong: 'ngang',
      tieuDe: `SỔ CẤP CHỨNG CHỈ CHẤT LƯỢNG ${kind.toUpperCase()} NĂM ${year}`,
      cot: [{ ten: 'STT', rong: 5, kieu: 'stt' }, ...columns],
      dong: rows.map((row, at) => [at + 1, ...columns.map(({ show }) => show(row))]),
      tong: {
        nhan: `TỔNG CỘNG (${rows.length} chứng chỉ)`,
        gia: [undefined, ...columns.map(({ ten }) => (ten === 'Số lượng (tấn)' ? total : undefined))],
      },
    })
    showToast('Đã xuất Excel!', 'success')
  }

  // Numbers return early with their own class and no width. Text gets half its Excel width in rem
  // but at least 6: 22 gives 11rem, while 10 would give 5 and is raised to 6.
  const cell = (row: Row, { ten, kieu, rong = 12, show }: Column<Row>) => {
    const width = `min-width:${Math.max(6, rong / 2)}rem`
    const shown = show(row)
    if (kieu === 'so2')
      return html`<td class="k-num" data-label="Tấn">${shown === undefined ? '' : showNumber(shown)}</td>`
    // A row without `shippingOrderId` has no order whose results could be opened, so its lots stay
    // plain text.
    return ten === lots && row.shippingOrderId
      ? html`<td class="k-wrap" style=${width}>
          ${busyButton(shown || 'Xem kết quả', () => showCertLotSummary(row.shippingOrderId, kind, row.selectedLots), {
            look: 'btn btn-link p-0 text-start text-wrap',
            busy: 'Đang tải…',
            title: 'Xem kết quả tổng hợp',
          })}
        </td>`
      : html`<td class="k-wrap" style=${width}>${shown}</td>`
  }

  function view() {
    const years = yearsBack()
    const months = Array.from({ length: 12 }, (_, at) => ({ value: String(at + 1), label: `Tháng ${at + 1}` }))
    // The rows are asked about first: an empty array means there is nothing in the period, and a
    // failure is named just where no rows are held.
    const message = rows ? 'Chưa có dữ liệu' : problem ? 'Lỗi tải dữ liệu' : 'Đang tải...'
    return html`<div class="k-bar align-items-center mb-2">
        ${filterSelect(
          '',
          'Năm',
          choices(years, String(year)),
          choose((chosen) => (year = +chosen)),
        )}
        ${filterSelect(
          '',
          'Tháng',
          choices(months, month, 'Cả năm'),
          choose((chosen) => (month = chosen)),
        )}
        <div class="k-push">${busyButton('📊 Xuất Excel', exportExcel, { look: 'btn btn-outline-secondary' })}</div>
      </div>
      ${problem ? failure('Lỗi tải dữ liệu.', problem, () => void load()) : nothing}
      <div class="card k-scroll">
        <table class="table table-hover k-table k-stack mb-0">
          <thead>
            <tr>
              <th class="k-num">STT</th>
              ${columns.map(({ ten, kieu }) => html`<th class=${kieu === 'so2' ? 'k-num' : ''}>${ten}</th>`)}
              <th class="k-end"></th>
            </tr>
          </thead>
          <tbody>
            ${
              rows?.length
                ? rows.map(
                    (row, at) =>
                      html`<tr>
                        <td class="k-num k-off">${at + 1}</td>
                        ${columns.map((column) => cell(row, column))}
                        <td class="text-nowrap k-end k-acts">
                          ${busyButton(
                            html`<span role="img" aria-label="In chứng chỉ">🖨</span>`,
                            async () => (await import('./shipping-certificate-pdf')).printCertificate(row, kind),
                            { look: 'btn btn-link p-1', busy: '…', title: 'In chứng chỉ' },
                          )}
                          ${
                            me.isAdmin
                              ? html`<button
                                  type="button"
                                  class="btn btn-link text-danger p-1"
                                  title="Xóa (admin)"
                                  aria-label="Xóa chứng chỉ"
                                  @click=${() => remove(row)}
                                >
                                  🗑️
                                </button>`
                              : nothing
                          }
                        </td>
                      </tr>`,
                  )
                : html`<tr>
                    <td colspan=${columns.length + 2} class="text-center text-secondary">${message}</td>
                  </tr>`
            }
          </tbody>
        </table>
      </div>`
  }
  // Runs when the part is opened. With a month chosen the year stays; otherwise `follow` may
  // answer another year, and the rows of the former one are dropped before reading. With the same
  // year they stay visible during the reading.
  function open() {
    const now = month ? year : follow(year)
    if (now !== year) rows = undefined
    year = now
    return load()
  }
  // Callers get `open` under the name `load`, so opening the part goes through the check of the
  // year.
  return { view, load: open }
}

/**
 * Each call of `register` keeps its own rows, year and month, so a filter in one book leaves the
 * other alone. The last argument must equal a `ten` in the columns, or no cell leads to the
 * results.
 */
export const svrRegister = register<SvrCertificate>('SVR', CERTIFICATES_SVR, svr, 'Hàng pallet')
export const latexRegister = register<LatexCertificate>('Latex', CERTIFICATES_LATEX, latex, 'Lô NM')
