// Chemicals, reference standards, solutions and test supplies: until when each bottle may be used, and its label.
import { html, nothing } from 'lit-html'
import { CHEMICALS, type Chemical, CHEMICALS_FIELDS } from '#records/laboratory-registers'
import { showDay, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { compareText } from '#utils/text'
import { printLabels } from './chemical-labels'
import { expiryOf } from '#chatluong/laboratory-expiry'
import { peopleNames } from '#chatluong/frame/organisation'
import { recordBook } from '#chatluong/register-frame/register-book'
import { type Field, recordFiles, recordHead, registerFields } from '#chatluong/register-frame/register-form'
import { labRegister, type Register } from '#chatluong/register-frame/register-frame'
import { dueDay, type Kinds, kindTag, kindLabel, registerList } from '#chatluong/register-frame/register-list'
import { printRegister, printTable } from '#chatluong/register-frame/register-print'

/**
 * Runs the register of laboratory supplies: its list, its form, the printed catalogue and the
 * bottle labels. The `register` object made by `labRegister` holds the rows, the open record and
 * the kind filter, and the functions here read their data from it. Screen list and printout both
 * take their rows from `chosen`, so they agree in choice and order. The day a bottle may be used
 * until is not stored as such but worked out by `expiryOf` wherever it is shown. Printing and
 * labelling wait for `register.renew()` before they read a row.
 */
export const HC_LOAI: Kinds = [
  ['chatchuan', 'Chất chuẩn'],
  ['hoachat', 'Hóa chất'],
  ['dungdich', 'Dung dịch tự pha'],
  ['vattu', 'Vật tư thử nghiệm'],
]

/**
 * Shared by `chosen`, the checkbox in `list` and `anHuy`. It lives in the module and not in a
 * record, so the choice is lost when the page is loaded again, and disposed items then start out
 * hidden, on screen and on paper alike.
 */
let hidesDisposed = true

/** Under which kind the steps after a record are followed. */
const stepsOf = ({ loai }: Chemical) =>
  loai === 'chatchuan' ? 'hoachat' : loai === 'dungdich' ? 'dungdich' : undefined

/**
 * `list` and `detail` are function declarations, so they can be named here although they stand
 * further down. `stepsOf` is a constant and has to stay above this call, because the object is
 * built as soon as the module loads.
 */
const register: Register<Chemical> = labRegister<Chemical>({
  book: recordBook(CHEMICALS),
  pane: 'hcPane',
  holds: CHEMICALS_FIELDS,
  rights: ['canInput', 'canApprove', 'canManageHR'],
  refusal: 'Không có quyền',
  // Being a function, it takes the day of receipt at the moment a record is begun and gives each
  // record its own `tepCoA` array. A fixed object would share one array between records and keep
  // the day on which the page was opened.
  create: () => ({
    loai: 'hoachat',
    ten: '',
    ma: '',
    maNSX: '',
    nhaSanXuat: '',
    nhaCungCap: '',
    soLo: '',
    nongDo: '',
    ngayNhan: today(),
    hanNSX: '',
    ngayMo: '',
    thangSauMo: null,
    khongHan: false,
    canCuKhongHan: '',
    chuKyKiemThang: null,
    ngayKiemGanNhat: '',
    ngayPha: '',
    hanTuPha: '',
    nguoiPha: '',
    noiBaoQuan: '',
    dieuKienBaoQuan: '',
    ghiChu: '',
    daHuy: false,
    ngayHuy: '',
    tepCoA: [],
  }),
  counts: ['thangSauMo', 'chuKyKiemThang'],
  flags: ['daHuy', 'khongHan'],
  // Gives the text of the first objection, or a falsy value when there is none. Blanks do not
  // count as an entry: `khongHan` set with a basis of two spaces is refused, while the basis is
  // not looked at when `khongHan` is off.
  check({ ten, khongHan, canCuKhongHan }) {
    if (!ten.trim()) return 'Nhập tên'
    return (
      khongHan && !canCuKhongHan.trim() && 'Khai không có hạn thì phải ghi căn cứ — đoàn đánh giá sẽ hỏi đúng câu đó'
    )
  },
  saved: ({ ten }) => `Đã lưu ${ten}`,
  deletion: ({ ten }) => ({
    title: 'Xóa khỏi danh mục',
    message: `Xóa "${ten}" khỏi danh mục?`,
    note: 'Chứng chỉ đính kèm cũng bị xóa. Chai đã dùng hết hoặc hết hạn nên đánh dấu "Đã hủy" thay vì xóa — đó là bằng chứng truy xuất nguồn gốc cho các kết quả đã dùng nó.',
  }),
  files: {
    field: 'tepCoA',
    folder: 'qlcl/chemicals',
    added: 'Đã tải chứng chỉ',
    removing: 'Xóa chứng chỉ này?',
  },
  deletesFiles: true,
  followed: stepsOf,
  list,
  detail,
})

/** What ends first stands first; what has no end, last. */
const chosen = () =>
  register
    .ds()
    .filter(({ loai, daHuy }) => (!register.filter || loai === register.filter) && !(hidesDisposed && daHuy))
    .map((row) => ({ row, end: row.daHuy ? 'z' : (expiryOf(row)?.day ?? 'y') }))
    .sort((a, b) => (a.end === b.end ? compareText(a.row.ten, b.row.ten) : a.end < b.end ? -1 : 1))
    .map(({ row }) => row)

/**
 * Disposal is tested first, so a discarded bottle shows the day it was discarded and no deadline.
 * Otherwise day and reason come from the same `expiryOf` result, and `end.check` picks the word
 * for a day gone by: a check that is overdue, or a use-by day that has run out. Where no day can
 * be worked out the cell stays empty.
 */
function expiry(row: Chemical) {
  if (row.daHuy) return html`<span class="k-st">Đã hủy ${showDay(row.ngayHuy)}</span>`
  const end = expiryOf(row)
  return end
    ? html`${dueDay(end.day, { over: end.check ? 'quá hạn' : 'hết hạn' })}
        <small class="text-secondary">${end.reason}</small>`
    : nothing
}

/**
 * The rows are chosen afresh at each drawing, so a changed filter, checkbox or record shows
 * without any list being kept up to date. The kind filter is already applied in `chosen`;
 * `registerList` gets the rows that are left, in their final order.
 */
function list() {
  // The order rests on comparing strings. A day begins with a digit and so sorts before 'y', which
  // stands for no end, and before 'z', which stands for disposed. An item ending in May thus
  // precedes one ending in June, then come undated items, then disposed ones if they are shown;
  // equal keys are settled by name.
  const rows = chosen()
  return registerList(register, {
    title: 'Hóa chất, chất chuẩn và dung dịch',
    notice: 'ISO/IEC 17025 §6.4, §6.6 — hóa chất, chất chuẩn và vật tư thử nghiệm.',
    form: 'KT-HOACHAT',
    kinds: HC_LOAI,
    rows,
    add: 'Thêm',
    empty: 'Chưa có mục nào',
    followed: { hoachat: 'chất chuẩn', dungdich: 'dung dịch tự pha' },
    tools: html`<div class="form-check m-0">
        <input
          class="form-check-input"
          type="checkbox"
          id="hcAnHuy"
          .checked=${hidesDisposed}
          @change=${({ target }: Event) => anHuy((target as HTMLInputElement).checked)}
        />
        <label class="form-check-label text-nowrap" for="hcAnHuy">Ẩn mục đã hủy</label>
      </div>
      <button type="button" class="btn btn-outline-secondary" @click=${print}>🖨 In danh mục</button>`,
    columns: [
      { label: 'Tên', show: ({ ten }) => ten },
      { label: 'Loại', show: ({ loai }) => kindTag(HC_LOAI, loai) },
      { label: 'Mã', show: ({ ma, maNSX }) => ma || maNSX },
      { label: 'Số lô', show: ({ soLo }) => soLo },
      { label: 'Hạn dùng', show: expiry },
      {
        label: 'Chứng chỉ',
        // A missing certificate is marked in red for a reference standard alone; for the other
        // kinds the cell stays empty. The `?.` covers a record that has no `tepCoA` at all.
        show: ({ loai, tepCoA }) =>
          tepCoA?.length
            ? `${tepCoA.length} tệp`
            : loai === 'chatchuan'
              ? html`<b class="text-danger">chưa có</b>`
              : nothing,
      },
      {
        label: '',
        // The row's own id has to be passed, because `inNhan` without one falls back on the open
        // record.
        show: ({ id }) =>
          html`<button type="button" class="btn btn-link p-0" @click=${() => inNhan(id)}>In nhãn</button>`,
      },
    ],
  })
}

/**
 * The fields offered depend on what the record already says. With `khongHan` set, the
 * manufacturer's date, the months after opening and the solution's own end are left out, while the
 * basis and the two check fields appear. An opening day that was already filled in stays visible.
 * Leaving a field out does not clear its value in the record.
 */
function detail(row: Chemical) {
  // Dates of a solution count whatever the record is now called.
  const made = row.loai === 'dungdich' || !!row.ngayPha || !!row.hanTuPha
  // Repeated checks concern reference standards, and also anything declared not to expire, where
  // they take the place of a use-by day.
  const checked = row.khongHan || row.loai === 'chatchuan'
  const end = expiryOf(row)
  // A condition that fails leaves `false` in the array, which the type guard below filters out
  // before `registerFields` sees it. The order here is therefore the order on screen.
  const dates: (Field | false)[] = [
    { name: 'ngayNhan', label: 'Ngày nhận', kind: 'date' },
    !row.khongHan && { name: 'hanNSX', label: 'Hạn nhà sản xuất', kind: 'date' },
    (!row.khongHan || !!row.ngayMo) && { name: 'ngayMo', label: 'Ngày mở nắp', kind: 'date' },
    !row.khongHan && { name: 'thangSauMo', label: 'Dùng được sau khi mở', kind: 'number', unit: 'tháng' },
    made && { name: 'ngayPha', label: 'Ngày pha', kind: 'date' },
    made && !row.khongHan && { name: 'hanTuPha', label: 'Hạn dung dịch tự pha', kind: 'date' },
    { name: 'nguoiPha', label: made ? 'Người pha' : 'Người nhận', suggest: peopleNames() },
    { name: 'khongHan', label: 'Không có hạn dùng (chuẩn vật lý)', kind: 'flag', width: 'full' },
    row.khongHan && { name: 'canCuKhongHan', label: 'Căn cứ khai không có hạn', required: true, width: 'full' },
    checked && { name: 'chuKyKiemThang', label: 'Chu kỳ kiểm tra lại', kind: 'number', unit: 'tháng' },
    checked && { name: 'ngayKiemGanNhat', label: 'Ngày kiểm tra gần nhất', kind: 'date' },
  ]
  // The arrow around `inNhan()` matters: given directly as the handler, it would receive the click
  // event as its `id`, search for a row with that id and find none.
  return html`${recordHead(
      register,
      row.ten || 'Mục mới',
      html`<button type="button" class="btn btn-outline-secondary" @click=${() => inNhan()}>🏷️ In nhãn</button>`,
    )}
    <div class="card card-body">
      ${registerFields(register, [
        { name: 'ten', label: 'Tên', required: true, width: 'half' },
        { name: 'loai', label: 'Loại', options: HC_LOAI.map(([value, label]) => ({ value, label })), width: 'half' },
        { name: 'ma', label: 'Mã của phòng thử nghiệm' },
        { name: 'maNSX', label: 'Mã nhà sản xuất' },
        { name: 'soLo', label: 'Số lô' },
        { name: 'nhaSanXuat', label: 'Nhà sản xuất' },
        { name: 'nhaCungCap', label: 'Nhà cung cấp' },
        { name: 'nongDo', label: 'Nồng độ / quy cách' },
      ])}
      <h3 class="h6 mt-4">Hạn dùng</h3>
      ${registerFields(
        register,
        dates.filter((field): field is Field => !!field),
      )}
      <p class="mt-3 mb-0" role="status">
        ${end ? html`Dùng đến: ${dueDay(end.day, { over: end.check ? 'quá hạn' : 'hết hạn' })} (${end.reason})` : 'Chưa đủ ngày để tính hạn dùng.'}
      </p>
      <h3 class="h6 mt-4">Bảo quản và hủy</h3>
      ${registerFields(register, [
        { name: 'noiBaoQuan', label: 'Nơi bảo quản' },
        { name: 'dieuKienBaoQuan', label: 'Điều kiện bảo quản' },
        { name: 'ghiChu', label: 'Ghi chú' },
        { name: 'daHuy', label: 'Đã hủy', kind: 'flag' },
        ...(row.daHuy ? [{ name: 'ngayHuy', label: 'Ngày hủy', kind: 'date' } as const] : []),
      ])}
      ${recordFiles(register, {
        heading: html`📎 Chứng chỉ / CoA / phiếu kiểm
        nghiệm${row.loai === 'chatchuan' ? html`<span class="text-danger"> — chất chuẩn bắt buộc có</span>` : nothing}`,
        none: 'chưa có tệp',
        add: '📎 Thêm chứng chỉ',
      })}
    </div>`
}

/**
 * Prints what the screen shows, with the same kind filter and the same hiding of disposed items,
 * so the catalogue is complete only when neither leaves anything out. Rows are chosen after the
 * wait, so that they come from the renewed register.
 */
async function print() {
  await register.renew()
  // The label goes into the subtitle: with the filter on 'hoachat' it reads "ISO/IEC 17025 §6.4,
  // §6.6 — Hóa chất". An empty label is dropped by `filter(Boolean)`, which leaves no dangling
  // dash.
  const kind = kindLabel(HC_LOAI, register.filter)
  printRegister({
    title: 'Danh mục hóa chất và chất chuẩn',
    subtitle: ['ISO/IEC 17025 §6.4, §6.6', kind].filter(Boolean).join(' — '),
    form: 'KT-HOACHAT',
    wide: true,
    signs: ['Người lập', 'Lãnh đạo phòng'],
    body: printTable(chosen(), [
      { label: 'TT', show: (_row, at) => at + 1, centred: true },
      { label: 'Tên', show: ({ ten, nongDo }) => [ten, nongDo].filter(Boolean).join(', ') },
      { label: 'Loại', show: ({ loai }) => kindLabel(HC_LOAI, loai) },
      { label: 'Mã số', show: ({ ma, maNSX }) => ma || maNSX, whole: true },
      { label: 'Nhà sản xuất', show: ({ nhaSanXuat }) => nhaSanXuat },
      { label: 'Số lô', show: ({ soLo }) => soLo, whole: true },
      { label: 'Ngày nhận', show: ({ ngayNhan }) => showDay(ngayNhan), centred: true },
      { label: 'Ngày mở / pha', show: ({ ngayMo, ngayPha }) => showDay(ngayPha || ngayMo), centred: true },
      { label: 'Hạn dùng', show: (row) => showDay(expiryOf(row)?.day), centred: true },
      { label: 'Nơi bảo quản', show: ({ noiBaoQuan }) => noiBaoQuan },
      { label: 'Ghi chú', show: ({ daHuy, ngayHuy, ghiChu }) => (daHuy ? `Đã hủy ${showDay(ngayHuy)}` : ghiChu) },
    ]),
  })
}

/**
 * The flag must be set before `loc` is called, as `chosen` reads it at the next drawing. The
 * present filter is handed back unchanged, so showing or hiding disposed items does not alter the
 * chosen kind.
 */
function anHuy(hide: boolean) {
  hidesDisposed = hide
  register.loc(register.filter)
}

/** Labels of a record, or of the open one, also before it is saved. */
async function inNhan(id?: string) {
  // The row is looked up after this wait, so the label is made from the record as it stands then.
  // An id that is no longer among the rows, or no open record, gives `undefined` to `printLabels`.
  await register.renew()
  printLabels(id ? register.ds().find((row) => row.id === id) : (register.row ?? undefined))
}

/**
 * `Object.assign` extends and returns the same object, so `QlclHoaChat` and `register` share one
 * open record and one filter. The step modules open a record through it with `mo`. `in` is a
 * reserved word and can be a property but not a function name, hence `print` under that key.
 */
export const QlclHoaChat = Object.assign(register, { in: print, inNhan, anHuy })
publish({ QlclHoaChat })
