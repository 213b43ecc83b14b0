// The payment statements of the person, newest first; new ones and copies.
import { html, nothing } from 'lit-html'
import { dataTable } from '#components/tables/data-table'
import { dateField } from '#components/fields/date-field'
import { inAddress } from '#components/page/place'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { showToast } from '#components/toast'
import { lamTron } from '#hosomuasam/core/numbers'
import { on } from '#hosomuasam/events'
import { showDialog } from '#hosomuasam/messages'
import { page } from '#hosomuasam/page'
import type { Statement } from '#records/payment-statements'
import { thisMonth } from '#utils/dates'
import { tenBk, tinhBangKe } from './core/statement'
import { statementPage, closeStatement, moBangKe, leaveStatement, taiDsBk, taoBangKe } from './statements'

/**
 * Reason of the last failed load; empty when there was none. While it is set, veDs shows the
 * failure in place of the rows.
 */
let problem = ''
/**
 * True while a load runs. A second call then returns at once, without waiting for the first.
 */
let reading = false

export async function loadStatementList() {
  if (reading) return
  reading = true
  problem = ''
  try {
    // The result is not used here: veDs takes the rows from statementPage.statements.
    await taiDsBk()
  } catch (error) {
    console.error(error)
    problem = reasonOf(error)
  }
  // Reached after success and failure alike, because the catch does not throw again. Left true, it
  // would block later loads.
  reading = false
  redraw()
}

/** The pane comes to the front; the list is read anew, the rows of before stay meanwhile. */
export function showStatements() {
  page.pane = 'statements'
  redraw()
  scrollTo(0, 0)
  // The promise is handed on so that goTo can wait for the list before it opens a statement.
  return loadStatementList()
}

const table = dataTable<ReturnType<typeof rowOf>>({
  searchPlaceholder: 'Tìm bộ hồ sơ, người lập…',
  emptyText: 'Không có bộ hồ sơ nào khớp.',
  columns: [
    { key: 'thang', header: 'Tháng' },
    { key: 'ten', header: 'Bộ hồ sơ', style: 'k-wrap', bold: true, phone: 'name' },
    { key: 'dong', header: 'Số dòng', type: 'number' },
    { key: 'tong', header: 'VNĐ', type: 'number', phone: 'first' },
    { key: 'nguoi', header: 'Người lập' },
    { key: 'sua', header: 'Sửa gần nhất', type: 'date' },
  ],
  onRowClick: ({ id }) => moBangKe(id),
})
/**
 * The month is turned round for reading: 2025-08 becomes 08/2025. A total of zero becomes null, so
 * the cell has no amount. Fields that may be missing in a stored record get a fallback, or one
 * incomplete record would break the whole list.
 */
const rowOf = (statement: Statement & { id: string }) => ({
  id: statement.id,
  thang: (statement.thang ?? '').split('-').reverse().join('/'),
  ten: tenBk(statement),
  dong: statement.dong?.length ?? 0,
  tong: lamTron(tinhBangKe(statement).total) || null,
  nguoi: statement.tao_boi_ten ?? '',
  sua: statement.sua_luc,
})
/**
 * The array last given to the table, compared by identity. The table is filled anew when
 * statementPage.statements is replaced by another array; a change inside the same array does not
 * reach it.
 */
let shown: typeof statementPage.statements | undefined

export function veDs() {
  if (shown !== statementPage.statements && statementPage.statements) {
    shown = statementPage.statements
    table.setData(statementPage.statements.map(rowOf))
  }
  return html`<div class="k-bar mb-3">
      <h2 class="h4 mb-0">🧾 Thanh toán chi phí định kỳ</h2>
      <div class="k-push d-flex gap-2">
        <button type="button" class="btn btn-outline-secondary" id="btnRoiBk">← Các gói thầu</button>
        ${me.writes ? html`<button type="button" class="btn btn-primary" id="btnBkMoi">＋ Bộ hồ sơ mới</button>` : nothing}
      </div>
    </div>
    ${
      problem
        ? failure('Không tải được danh sách bảng kê.', problem, loadStatementList)
        : !statementPage.statements
          ? skeleton()
          : statementPage.statements.length
            ? table.view()
            : empty(
                'Chưa có bộ hồ sơ thanh toán nào.',
                'Khoản chi hộ bằng thẻ theo tờ trình chủ trương: mỗi tháng một bộ.',
                '🧾',
              )
    }`
}

/**
 * month and name live in this call and are overwritten by the inputs; run reads them when the
 * button is pressed. With before given, taoBangKe also receives the statement to copy from.
 */
function askMonth(title: string, month: string, before?: Statement) {
  let name = ''
  showDialog(
    title,
    html`<div class="mb-2">
        <label class="form-label" for="bkThangMoi">Tháng</label>
        ${dateField({ id: 'bkThangMoi', month: true, value: month, change: (value) => (month = value) })}
      </div>
      <label class="form-label" for="bkTenMoi">Tên bộ hồ sơ</label>
      <input
        class="form-control"
        id="bkTenMoi"
        placeholder="để trống: đặt theo tháng"
        @input=${({ target }: Event) => (name = (target as HTMLInputElement).value)}
      />`,
    [
      {
        label: 'Tạo bộ hồ sơ',
        look: 'main',
        // Without a month nothing is created and false goes back to the dialog. Otherwise the
        // creation is started and not waited for, so its failure can only be told by a toast.
        run() {
          if (!month) return false
          taoBangKe({ month, name: name.trim(), before }).catch((error: unknown) =>
            showToast(`Chưa tạo được: ${reasonOf(error)}`, 'error'),
          )
          return undefined
        },
      },
      { label: 'Huỷ' },
    ],
  )
}

on('click', '#btnBkMoi', () => askMonth('Bộ hồ sơ thanh toán mới', thisMonth()))
// Leaving comes first, since the new statement will take the place of the open one; a refusal ends
// it before the dialog appears.
on('click', '#btnBkNhanBan', async () => {
  if (statementPage.statement && (await leaveStatement()))
    askMonth('Nhân bản bộ hồ sơ', thisMonth(), statementPage.statement)
})
on('click', '#btnBkDs', async () => {
  if (!(await leaveStatement())) return
  closeStatement()
  void loadStatementList()
})
// Changes the pane and nothing else: the open statement is not closed here.
on('click', '#btnRoiBk', () => {
  page.pane = ''
  redraw()
})

// ---- in the address: F5 and Back lead to the statement, or to the list of before

const LIST = 'ds'
/** On its way: the list that stands there meanwhile is no step of its own. */
let coming = ''
/**
 * An empty place leads out of the statements, LIST to the list, and other values are ids of
 * statements. If the person stays with the open one, nothing changes. coming must be set before
 * closeStatement: from then until moBangKe is done there may be no open id, and read would report
 * the list for the redraws between.
 */
async function goTo(place: string) {
  if (!(await leaveStatement())) return
  coming = place
  closeStatement()
  if (place) await showStatements()
  else page.pane = ''
  if (place && place !== LIST) await moBangKe(place)
  coming = ''
  redraw()
}
const linked = inAddress('bangke', {
  step: 'record',
  // The open statement goes first, then the one on its way, then the list. In other panes the
  // answer is empty.
  read: () => (page.pane === 'statements' ? statementPage.statementId || coming || LIST : ''),
  take: goTo,
})
// A place that stood in the address when the module loaded is opened right away.
if (linked) void goTo(linked)
