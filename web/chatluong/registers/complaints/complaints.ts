// Complaints, and nonconforming work: two registers on one pane.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { onPaper } from '#components/print/paper'
import { redraw } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import {
  type Complaint,
  COMPLAINTS,
  type NonconformingWork,
  COMPLAINTS_FIELDS,
  NONCONFORMING_FIELDS,
} from '#records/laboratory-registers'
import { ISO_NCRS, OLDER_NONCONFORMING } from '#records/shared-register'
import { showDay, today, thisYear } from '#utils/dates'
import { publish } from '#utils/modules'
import { lookUpActions, timHDKP } from './complaint-actions'
import { companyCode, loadCompanyCodes } from '#chatluong/catalogs/company-codes'
import { complaintForm, workForm } from './complaint-forms'
import { printBook, printOne } from './complaint-print'
import {
  complaintLacks,
  KENH,
  KN_TT,
  KP_CONGDOAN,
  KP_TT,
  nextRecordNumber,
  notIndependent,
  sharedWork,
  workLacks,
} from './core/complaints-rules'
import { lostRows } from '#utils/documents/lost-numbers'
import { recordBook, type Stored } from '#chatluong/register-frame/register-book'
import { labRegister, type Register, type RegisterOptions } from '#chatluong/register-frame/register-frame'
import { registerList } from '#chatluong/register-frame/register-list'
import { sharedBook } from '#chatluong/register-frame/shared-register'

type Tab = 'kn' | 'kp'
/**
 * State of the whole module: `register()` reads it, so nearly all that the pane offers acts on the
 * register chosen here.
 */
let tab: Tab = 'kn'

const complaints = recordBook<Complaint>(COMPLAINTS, { numberOf: ({ so }) => so })
/**
 * These records live in the register shared with the management system, so each needs shared
 * fields beside its own; `sharedWork` supplies them. Older records come from a collection of their
 * own.
 */
const works = sharedBook<NonconformingWork>({
  labKind: 'nonconforming',
  older: OLDER_NONCONFORMING,
  shared: sharedWork,
  overrules: true,
  numberOf: ({ so }) => so,
})

const labels = (all: readonly (readonly [string, string, ...unknown[]])[], key: string) =>
  all.find(([one]) => one === key)?.[1] ?? ''
/**
 * An unknown status is shown as the first entry of its table, so there is always a label and a
 * look.
 */
const badge = (all: typeof KN_TT | typeof KP_TT, key: string) => {
  const [, label, look] = all.find(([one]) => one === key) ?? all[0]
  return html`<span class=${{ info: 'k-st info', warn: 'k-st warn', ok: 'k-st ok' }[look]}>${label}</span>`
}
/**
 * Cuts to 120 characters plus an ellipsis on the screen. While `onPaper` matches, the text goes
 * through whole, so a printed list loses nothing.
 */
const short = (text = '') => (text.length > 120 && !onPaper.matches ? `${text.slice(0, 120)}…` : text)

/**
 * Spread into both registers, though it is checked against the type for complaints. The callbacks
 * therefore read just `so`, which both records have.
 */
const common = {
  pane: 'knPane',
  rights: ['canApprove', 'canManageHR', 'canInput'],
  refusal: 'Không có quyền tạo phiếu',
  saved: ({ so }: { so: string }) => `Đã lưu ${so}`,
  deletion: ({ so }: { so: string }) => ({
    title: 'Xóa phiếu',
    message: `Xóa phiếu ${so}?`,
    note: 'Sổ khiếu nại và sổ công việc không phù hợp là bằng chứng đoàn đánh giá xem từ đầu năm tới cuối năm. Một số phiếu biến mất giữa dãy sẽ bị hỏi.',
  }),
} as const satisfies Partial<RegisterOptions<Complaint>>
const files = (folder: Tab) =>
  ({ field: 'tep', folder: `qlcl/complaintRecords/${folder}`, added: 'Đã tải tệp', removing: 'Xóa tệp này?' }) as const

/**
 * Rows held beside those of the books. The two functions below count them as well, so that their
 * numbers are not given out again.
 */
const lostComplaints = lostRows<Complaint>(COMPLAINTS)
const lostWorks = lostRows<NonconformingWork>(ISO_NCRS)
/**
 * Worked out at each call from the rows then known, both for a new record and as the register's
 * `next`. With 007 as the highest of this year the result is 008, followed by the unit's suffix.
 */
const complaintNumber = () =>
  nextRecordNumber('KHN', [...complaints.rows, ...lostComplaints], thisYear(), companyCode('unitSuffix'))
const workNumber = () => nextRecordNumber('KPH', [...works.rows, ...lostWorks], thisYear(), companyCode('unitSuffix'))

/**
 * Gives `false` when nothing stands in the way, otherwise the text of the refusal. Gaps matter for
 * the status 'dong' alone; with any other status an incomplete record passes.
 */
const closing = (status: string, missing: readonly string[]) =>
  status === 'dong' && missing.length > 0 && `Chưa đóng được, còn thiếu: ${missing.join(', ')}`

/**
 * The written type is needed because the callbacks mention the constant inside its own
 * initializer, where TypeScript could not infer it. They run later, when the constant is set.
 */
export const complaintRegister: Register<Complaint> = labRegister<Complaint>({
  ...common,
  holds: COMPLAINTS_FIELDS,
  book: complaints,
  files: files('kn'),
  number: { field: 'so', next: complaintNumber },
  // Responsibility starts as `null`, not `false`: `false` is a decision that the complaint is not
  // the laboratory's, and would hide the investigation in the form.
  create: () => ({
    so: complaintNumber(),
    ngayNhan: today(),
    nguoiKhieuNai: '',
    lienHe: '',
    kenh: 'tructiep',
    noiDung: '',
    hoSoLienQuan: '',
    nguoiThucHien: '',
    thuocTrachNhiem: null,
    lyDoKhongThuoc: '',
    nguoiDieuTra: '',
    ketQuaDieuTra: '',
    nguyenNhan: '',
    bienPhap: '',
    maHDKP: '',
    ngayThongBao: '',
    hinhThucThongBao: '',
    nguoiPheDuyet: '',
    trangThai: 'moi',
    tep: [],
  }),
  decisions: ['thuocTrachNhiem'],
  approvals: ['nguoiPheDuyet'],
  // Reports the first problem only, in this order: number, content, then what is missing for
  // closing. Spaces alone count as empty.
  check(one) {
    if (!one.so.trim()) return 'Nhập số phiếu'
    if (!one.noiDung.trim()) return 'Nhập nội dung khiếu nại'
    return closing(one.trangThai, complaintLacks(one))
  },
  // The same key stands in `followed` of the list and is stored as `source` in the corrective
  // action that a complaint raises, so it must be changed in all these places together.
  followed: () => 'khieunai',
  list: () => pane(complaintList()),
  detail: (one) => complaintForm(complaintRegister, one, print),
})

export const workRegister: Register<NonconformingWork> = labRegister<NonconformingWork>({
  ...common,
  holds: NONCONFORMING_FIELDS,
  book: works,
  files: files('kp'),
  number: { field: 'so', next: workNumber },
  // The four decisions start as `null` so that "not decided" can be told from "no". The list
  // relies on this: an unanswered release reads 'chưa rõ', while a "no" gives a dash.
  create: () => ({
    so: workNumber(),
    ngayPhatHien: today(),
    nguoiPhatHien: '',
    congDoan: 'thunghiem',
    moTa: '',
    hoSoLienQuan: '',
    danhGiaMucDo: '',
    mucDo: '',
    hanhDongTucThoi: '',
    nguyenNhan: '',
    bienPhap: '',
    daPhatHanh: null,
    thuHoi: null,
    thongBaoKhachHang: null,
    nguoiChoPhep: '',
    ngayChoPhep: '',
    canHDKP: null,
    maHDKP: '',
    trangThai: 'moi',
    tep: [],
  }),
  decisions: ['daPhatHanh', 'thuHoi', 'thongBaoKhachHang', 'canHDKP'],
  approvals: ['nguoiChoPhep'],
  // Same order as for complaints, with the description in place of the content and `workLacks`
  // deciding what keeps the record from being closed.
  check(one) {
    if (!one.so.trim()) return 'Nhập số phiếu'
    if (!one.moTa.trim()) return 'Mô tả công việc không phù hợp'
    return closing(one.trangThai, workLacks(one))
  },
  // Pairs with the key `kph` in `followed` of the list below.
  followed: () => 'kph',
  list: () => pane(workList()),
  detail: (one) => workForm(workRegister, one, print),
})

/**
 * Asked afresh at each use, as the tab can change between two calls.
 */
const register = () => (tab === 'kn' ? complaintRegister : workRegister)

// ---- the lists

const tabs = [
  ['kn', '📣 Khiếu nại (§7.9)'],
  ['kp', '⚠️ Công việc không phù hợp (§7.10)'],
] as const

/**
 * Frames either list with the two tab buttons. They call `leaveFor` and not `doiTab`, so an open
 * form is dealt with before the tab changes.
 */
const pane = (list: unknown) =>
  html`<div class="d-flex flex-wrap gap-2 mb-3">
      ${tabs.map(
        ([key, label]) =>
          html`<button
            type="button"
            class=${key === tab ? 'btn btn-primary' : 'btn btn-outline-secondary'}
            aria-pressed=${key === tab}
            @click=${() => leaveFor(key)}
          >
            ${label}
          </button>`,
      )}
    </div>
    ${list}`

/**
 * Compares days as text, which works because they are written year first. For '2026-03-01' against
 * '2026-01-05' the result is -1 and the later day comes first. A missing day counts as '' and goes
 * to the end; equal days keep their order.
 */
const newest =
  <Row>(day: (row: Row) => string) =>
  (a: Row, b: Row) =>
    (day(a) || '') < (day(b) || '') ? 1 : Number((day(a) || '') > (day(b) || '')) * -1

/**
 * Takes the days of all rows, not of the filtered ones, so the other years can still be picked
 * once one is chosen. '2025-04-02', '' and two days of 2026 give 2026, 2025: blanks and repeats
 * fall out, the newest year leads.
 */
function tools(days: readonly string[]) {
  const years = [...new Set(days.map((day) => (day || '').slice(0, 4)).filter(Boolean))].sort().reverse()
  return html`${filterSelect(
      '',
      'Năm',
      choices(
        years.map((year) => ({ value: year, label: `Năm ${year}` })),
        register().filter,
        'Mọi năm',
      ),
      locNam,
    )} <button type="button" class="btn btn-outline-secondary" @click=${inSo}>🖨 In sổ</button>`
}

/**
 * Without a filter all rows stay, undated ones too; with a year chosen, a row without a day drops
 * out. `filter` makes a new array, so the sorting leaves the book's own rows in their order.
 */
const inYear = <Row>(rows: readonly Row[], day: (row: Row) => string) =>
  rows.filter((row) => !register().filter || day(row)?.startsWith(register().filter)).sort(newest(day))

/**
 * Used by the list and by the printed book alike, so the paper shows the same selection in the
 * same order.
 */
const complaintRows = () => inYear(complaints.rows, ({ ngayNhan }) => ngayNhan)
const workRows = () => inYear(works.rows, ({ ngayPhatHien }) => ngayPhatHien)

/**
 * One remark at most under the badge: lack of independence goes before the count of missing items,
 * which is then not shown.
 */
function complaintState(one: Stored<Complaint>) {
  const missing = complaintLacks(one).length
  return html`${badge(KN_TT, one.trangThai)}
  ${
    notIndependent(one)
      ? html`<div class="text-danger">⚠ không độc lập</div>`
      : missing
        ? html`<div class="text-warning-emphasis">thiếu ${missing} mục</div>`
        : nothing
  }`
}

const complaintList = () =>
  registerList(complaintRegister, {
    title: 'Khiếu nại',
    notice: html`ℹ️ <b>§7.9</b> — mọi khiếu nại phải được ghi nhận, điều tra và <b>thông báo chính thức kết quả</b> cho
      người khiếu nại. Người xem xét và phê duyệt kết quả <b>phải không liên quan</b> tới hoạt động bị khiếu nại
      (§7.9.4) — app sẽ cảnh báo nếu trùng người.`,
    form: 'KT-KHN',
    rows: complaintRows(),
    // The same rule that puts the remark under the status, so marked rows and remarks agree.
    isWrong: (one) => !!notIndependent(one),
    add: 'Khiếu nại mới',
    empty: 'Chưa ghi nhận khiếu nại nào',
    tools: tools(complaints.rows.map(({ ngayNhan }) => ngayNhan)),
    followed: { khieunai: 'phiếu khiếu nại' },
    columns: [
      { label: 'Số phiếu', show: ({ so }) => html`<b>${so}</b>` },
      { label: 'Ngày nhận', show: ({ ngayNhan }) => showDay(ngayNhan) },
      {
        label: 'Người khiếu nại',
        show: ({ nguoiKhieuNai, kenh }) => html`${nguoiKhieuNai} <small class="d-block">${labels(KENH, kenh)}</small>`,
      },
      { label: 'Nội dung', show: ({ noiDung }) => short(noiDung), wrap: true },
      {
        label: 'Thuộc TN phòng',
        // Strict comparisons keep an undecided complaint apart from a "no".
        show: ({ thuocTrachNhiem }) =>
          thuocTrachNhiem === true
            ? 'Có'
            : thuocTrachNhiem === false
              ? 'Không'
              : html`<span class="text-warning-emphasis">chưa kết luận</span>`,
      },
      { label: 'Trạng thái', show: complaintState },
    ],
  })

const red = (text: string) => html`<b class="text-danger">${text}</b>`

/**
 * The order matters: whether to recall is a question only once results went out. Not released
 * gives a dash whatever `thuHoi` holds, an unknown release gives 'chưa rõ', and a release without
 * a decision on recall is shown in red.
 */
function recall({ daPhatHanh, thuHoi }: NonconformingWork) {
  if (daPhatHanh === false) return '—'
  if (daPhatHanh !== true) return html`<span class="text-warning-emphasis">chưa rõ</span>`
  return thuHoi === true ? red('đã thu hồi') : thuHoi === false ? 'không thu hồi' : red('chưa quyết định')
}

const workList = () =>
  registerList(workRegister, {
    title: 'Công việc không phù hợp',
    notice: html`ℹ️ <b>§7.10</b> — khi phát hiện công việc không phù hợp: đánh giá mức độ nghiêm trọng, hành động tức
      thời, <b>quyết định có thu hồi kết quả đã phát hành hay không</b>, và chỉ người có thẩm quyền mới cho phép nối lại
      công việc. Nếu có khả năng tái diễn thì phải mở <b>hành động khắc phục §8.7</b>.`,
    form: 'KT-SKPH',
    rows: workRows(),
    // Marks exactly the case in which `recall` shows 'chưa quyết định': released, and neither yes
    // nor no on the recall.
    isWrong: ({ daPhatHanh, thuHoi }) => daPhatHanh === true && typeof thuHoi !== 'boolean',
    add: 'Ghi nhận mới',
    empty: 'Chưa ghi nhận công việc không phù hợp nào',
    tools: tools(works.rows.map(({ ngayPhatHien }) => ngayPhatHien)),
    followed: { kph: 'phiếu thử nghiệm không phù hợp' },
    columns: [
      { label: 'Số phiếu', show: ({ so }) => html`<b>${so}</b>` },
      { label: 'Ngày phát hiện', show: ({ ngayPhatHien }) => showDay(ngayPhatHien) },
      { label: 'Công đoạn', show: ({ congDoan }) => labels(KP_CONGDOAN, congDoan) },
      { label: 'Mô tả', show: ({ moTa }) => short(moTa), wrap: true },
      { label: 'Thu hồi KQ', show: recall },
      {
        label: 'HĐKP',
        // A needed action without a number is an open task and stands in red. While the need is
        // undecided the cell stays empty.
        show: ({ canHDKP, maHDKP }) =>
          canHDKP === true
            ? maHDKP
              ? html`<b>${maHDKP}</b>`
              : red('cần mở HĐKP')
            : canHDKP === false
              ? 'không'
              : nothing,
      },
      {
        label: 'Trạng thái',
        // The empty level adds no line; of the others, 'nang' is set in red and the rest read as
        // minor.
        show: ({ trangThai, mucDo }) =>
          html`${badge(KP_TT, trangThai)}
          ${mucDo === 'nang' ? html`<div>${red('mức nặng')}</div>` : mucDo ? html`<div>mức nhẹ</div>` : nothing}`,
      },
    ],
  })

// ---- what the pane offers

function doiTab(next: string) {
  // Must run before `tab` changes: afterwards `register()` would be the other register, and the
  // form open in this one would not be closed. Any name other than 'kp' leads to the complaints.
  register().dong()
  tab = next === 'kp' ? 'kp' : 'kn'
  QlclKhieuNai.render()
  redraw()
}
/**
 * `leave` may end with the form still open. A `row` that is still there means the user stays, and
 * the tab is left as it is.
 */
async function leaveFor(next: Tab) {
  await register().leave()
  if (!register().row) doiTab(next)
}
const locNam = (year: string) => register().loc(year)

/**
 * Waits for `renew` before reading the row, so the sheet shows the record as it stands afterwards.
 * With no record open nothing is printed.
 */
async function print() {
  await register().renew()
  if (tab === 'kn' && complaintRegister.row) printOne('kn', complaintRegister.row)
  if (tab === 'kp' && workRegister.row) printOne('kp', workRegister.row)
}
/**
 * The rows and the year are read after `renew`, and both follow the filter of the current
 * register, so the subtitle matches the selection.
 */
async function inSo() {
  await register().renew()
  const year = register().filter
  if (tab === 'kn') printBook('kn', complaintRows(), year)
  else printBook('kp', workRows(), year)
}

async function loadAll() {
  // The three loads run side by side; the codes are loaded here because new numbers take their
  // suffix from them. Their outcome does not enter the result, which speaks for the two books
  // alone.
  const [read, alsoRead] = await Promise.all([complaints.load(), works.load(), loadCompanyCodes()])
  // Needs the loaded rows, as they hold the numbers to look up. It is not awaited, so the lists
  // need not wait for it.
  void lookUpActions([...complaints.rows, ...works.rows], true)
  return read && alsoRead
}

/**
 * The entries that go through `register()` are wrapped in functions so that each call reaches the
 * register of the tab then open. Taking the methods over directly would tie them to the tab that
 * was open when the module loaded.
 */
export const QlclKhieuNai = {
  loadAll,
  render: () => register().render(),
  doiTab,
  locNam,
  // Without an id it opens a new record.
  mo: (id?: string) => register().mo(id),
  dong: () => register().dong(),
  dat: (field: string, value: unknown) => register().dat(field, value),
  luu: (silent = false) => register().luu(silent),
  xoa: () => register().xoa(),
  taiTep: () => register().taiTep(),
  xoaTep: (at: number) => register().xoaTep(at),
  inPhieu: print,
  inSo,
  timHDKP,
  // The default is the tab at the time of the call. The rows are those of the whole book, not
  // narrowed by the year filter.
  ds: (of: Tab = tab) => (of === 'kn' ? complaints.rows : works.rows),
}
publish({ QlclKhieuNai })
