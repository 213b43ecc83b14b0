// Stability of the measuring equipment: control samples, and the sheets on which devices are checked with them.
import { html, nothing } from 'lit-html'
import { typedNumber } from '#components/fields/number-field'
import { type ControlSample, CONTROL_SAMPLES_FIELDS } from '#records/laboratory-registers'
import { addMonths, showDay, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { round } from '#utils/numbers'
import { controlledBy, controlLimits, judgedControls, showValue, displayStep, USUAL_STEP } from './core/stability-rules'
import { deviceById, deviceChoices } from '#chatluong/equipment/equipment'
import { deviceLabel } from '#chatluong/next-steps/next-steps-shared'
import { recordFiles, recordHead, registerFields } from '#chatluong/register-frame/register-form'
import { labRegister, type Register } from '#chatluong/register-frame/register-frame'
import { type Kinds, kindTag, registerList } from '#chatluong/register-frame/register-list'
import { readingScreens } from '#chatluong/register-frame/reading-view'
import { controlSheets, createControlSheet } from './stability-sheets'
import { isRefused } from '#chatluong/register-frame/register-readings'
import { controlSamples, controlSheetBook } from './stability-store'

const LOAI: Kinds = [
  ['mau', 'Mẫu kiểm soát'],
  ['nhietdo', 'Điểm nhiệt độ'],
  ['khoiluong', 'Quả cân chuẩn'],
]
/**
 * Texts that differ by kind of standard. `mau` has no unit of its own, so choosing that kind fills
 * none in.
 */
const captions: Record<string, { code: string; files: string; expiry: string; unit?: string }> = {
  mau: { code: 'Số biên bản tạo mẫu', files: 'Biên bản tạo mẫu đã ký', expiry: 'Hạn sử dụng của mẫu' },
  nhietdo: {
    code: 'Mã điểm nhiệt độ',
    files: 'Giấy hiệu chuẩn của nhiệt kế chuẩn',
    expiry: 'Hạn hiệu chuẩn của nhiệt kế chuẩn',
    unit: '°C',
  },
  khoiluong: {
    code: 'Mã quả cân',
    files: 'Giấy hiệu chuẩn của quả cân',
    expiry: 'Hạn hiệu chuẩn của quả cân',
    unit: 'g',
  },
}
/**
 * An unknown or missing kind is captioned like a physical sample.
 */
const captionOf = (kind: string) => captions[kind] ?? captions.mau!
/** A physical sample lives three months; the others as long as their reference is calibrated. */
const MONTHS = 3

const screens = { phieu: '📋 Phiếu kiểm tra', mau: '🎯 Chuẩn kiểm soát' }
/**
 * Kept for the whole module, so the chosen screen survives a render and the opening and closing of
 * records.
 */
let screen: keyof typeof screens = 'phieu'

/**
 * The register of the standards themselves; its list also hosts the screen of the sheets. `notice`
 * and `doiMan` are declared further down, which works because `list` reads them only when it is
 * called.
 */
const register: Register<ControlSample> = labRegister<ControlSample>({
  book: controlSamples,
  pane: 'odPane',
  holds: CONTROL_SAMPLES_FIELDS,
  rights: ['canInput', 'canApprove', 'canManageHR'],
  refusal: 'Không có quyền',
  // A function, so that both dates are reckoned on the day the record is begun. Mean and SD start
  // as null, not 0, so that `check` can tell they have not been entered.
  create: () => ({
    loai: 'mau',
    maMau: '',
    chiTieuTen: '',
    donVi: '',
    buoc: USUAL_STEP,
    tbTheoDoiId: '',
    shc: null,
    u: null,
    ngayTao: today(),
    hanDung: addMonths(today(), MONTHS),
    nguoiTao: '',
    thietBiIds: [],
    mean: null,
    S: null,
    tepBienBan: [],
    ghiChu: '',
  }),
  numbers: ['buoc', 'shc', 'u', 'mean', 'S'],
  // Returns the reason for refusing, or undefined. The code is demanded in either case, Mean and
  // SD only when `silent` is off; an SD that is null, 0 or negative is refused. A row that passes
  // is also changed here: its rounding step and its `chiTieu` are set.
  check(row, silent) {
    if (!row.maMau.trim()) return 'Nhập mã mẫu trước'
    if (!silent && row.mean === null) return 'Nhập giá trị trung bình (Mean)'
    if (!silent && !((row.S ?? 0) > 0)) return 'Nhập độ lệch chuẩn (SD) lớn hơn 0'
    row.buoc = displayStep(row)
    // Compared with the stored record, which still has the old name. 'Độ dẻo Po' with 'Po' renamed
    // to 'Màu': the old name yields 'Po', so 'Po' is cleared. A nameless sample with 'ML': its
    // missing name does not yield 'ML', so 'ML' stays.
    const key = controlledBy(row.chiTieuTen)
    // Older samples have one without a name that says it; that of a name which was corrected goes with it.
    if (key || row.chiTieu === controlledBy(controlSamples.byId(register.open ?? '')?.chiTieuTen)) row.chiTieu = key
    return undefined
  },
  saved: () => 'Đã lưu mẫu kiểm soát',
  // Gives the reason a sample must stay, or false when no sheet uses it. The sheets are loaded
  // first, because a book that failed to load would count 0 users and let a sample go that sheets
  // depend on; a failed load therefore refuses too.
  async kept({ id }) {
    if (!(await controlSheetBook.load())) return `Không biết mẫu có phiếu hay chưa. ${controlSheetBook.problem}`
    const users = controlSheetBook.rows.filter(({ ts }) => ts.mauId === id).length
    return users > 0 && `Mẫu đang được ${users} phiếu kiểm tra dùng — không xóa được, hồ sơ sẽ mất căn cứ kết luận`
  },
  deletion: ({ maMau }) => ({ title: 'Xóa mẫu kiểm soát', message: `Xóa mẫu kiểm soát ${maMau}?` }),
  files: {
    field: 'tepBienBan',
    folder: 'qlcl/qcSamples',
    added: 'Đã đính kèm biên bản',
    removing: 'Gỡ biên bản này ra?',
  },
  list: () =>
    html`${readingScreens(notice, undefined, screens, screen, doiMan)}
    ${screen === 'mau' ? samplesView() : controlSheets.view()}`,
  detail,
})

const notice = html`ℹ️ <b>§6.4.10</b> — kiểm tra giữa các chu kỳ hiệu chuẩn để duy trì lòng tin vào thiết bị, thực hiện
  <b>theo một thủ tục</b>. Điểm mấu chốt: giá trị nằm <b>giữa ±SD và ±2S</b> không kết luận được gì khi đứng một mình —
  phải xét cả chuỗi 5 ngày. App kiểm chuỗi ngay mỗi lần nhập.`

function samplesView() {
  return registerList(register, {
    title: 'Chuẩn kiểm soát',
    notice: nothing,
    rows: controlSamples.rows,
    add: 'Chuẩn kiểm soát',
    empty: 'Chưa có chuẩn kiểm soát nào',
    columns: [
      { label: 'Mã', show: ({ maMau }) => maMau },
      { label: 'Loại', show: ({ loai }) => kindTag(LOAI, loai) },
      { label: 'Chỉ tiêu', show: ({ chiTieuTen }) => chiTieuTen },
      { label: 'Mean ± SD', show: (row) => range(row, 'mean') },
      { label: 'Min – Max', show: (row) => range(row, 'max') },
      {
        label: 'Hạn dùng',
        // Days are compared as text, year first. The last day itself still counts: a limit of
        // 2026-03-15 is marked from 2026-03-16 on.
        show: ({ hanDung }) =>
          hanDung && hanDung < today() ? html`<span class="k-st">hết hạn ${showDay(hanDung)}</span>` : showDay(hanDung),
      },
      {
        label: 'Phiếu',
        // Counted from the sheet book, so it is right only once that book is loaded too; `loadAll`
        // loads both.
        show: ({ id }) => controlSheetBook.rows.filter(({ ts }) => ts.mauId === id).length,
        number: true,
      },
      {
        label: 'Biên bản',
        show: ({ tepBienBan }) => (tepBienBan?.length ? 'Có' : html`<b class="text-danger">chưa có</b>`),
      },
    ],
  })
}

/**
 * One formatter for two columns: 'mean' shows the mean with the inner limits, 'max' the outer
 * ones. Without limits, as when Mean or SD is lacking, both say that figures are missing.
 */
function range(row: ControlSample, kind: 'mean' | 'max') {
  const limits = controlLimits(row)
  if (!limits) return html`<span class="text-danger">chưa đủ số liệu</span>`
  const value = (number: number) => showValue(number, row)
  return kind === 'mean'
    ? `${value(limits.mean)} (${value(limits.low)} – ${value(limits.high)}) ${row.donVi || ''}`
    : `${value(limits.min)} – ${value(limits.max)}`
}

/** What follows from another field: unit and last day. */
const form = Object.assign(Object.create(register) as Register<ControlSample>, {
  // `form` inherits everything else from `register` and overrides only this. The value is written
  // through `register.dat` first, so that `row` below already holds it and the state stays on the
  // register itself.
  dat(field: string, value: unknown) {
    register.dat(field, value)
    const { row } = register
    if (!row) return
    // Only an empty unit is filled in; one that was typed is kept.
    if (field === 'loai' && !row.donVi) row.donVi = captionOf(row.loai).unit ?? ''
    if (row.loai === 'mau') {
      // Three months from the day of making: 2026-01-10 gives 2026-04-10. Editing `hanDung` itself
      // does not come through here, so a day typed by hand stays until `ngayTao` or `loai`
      // changes. For the other kinds the day follows the next calibration of the chosen device,
      // and is left alone when that is unknown.
      if (['ngayTao', 'loai'].includes(field) && row.ngayTao) row.hanDung = addMonths(row.ngayTao, MONTHS)
    } else if (['loai', 'tbTheoDoiId'].includes(field))
      row.hanDung = deviceById(row.tbTheoDoiId)?.nextCalibDate || row.hanDung
  },
})

/**
 * Rounding to 6 places drops the tails of binary arithmetic: 0.1 + 0.2 shows as 0.3, not
 * 0.30000000000000004.
 */
const plain = (value: number) => typedNumber(round(value, 6))

function preview(row: ControlSample) {
  const limits = controlLimits(row)
  if (!limits)
    return html`<div class="alert alert-warning py-2">Nhập Mean và SD (SD phải lớn hơn 0) để dựng được giới hạn.</div>`
  // A given `u` moves every limit inwards by its amount. With low 199.9, high 200.1 and u 0.02 the
  // passing band becomes 199.92 – 200.08. With u absent or 0 that paragraph is left out.
  const { low, high, min, max, u } = limits
  const value = (number: number) => html`<b>${showValue(number, row)}</b>`
  return html`<div class="alert alert-info py-2" role="status">
    Giới hạn dựng từ Mean ${value(limits.mean)} và SD <b>${typedNumber(row.S)}</b>: −SD ${value(low)} · +SD
    ${value(high)} · Min ${value(min)} · Max ${value(max)}
    ${
      u
        ? html`<div>
            Thu hẹp theo U ${typedNumber(u)} của chuẩn: đạt khi nằm trong ${plain(low + u)} – ${plain(high - u)}, ngừng
            dùng khi ra ngoài ${plain(min + u)} – ${plain(max - u)}
          </div>`
        : nothing
    }
  </div>`
}

function detail(row: ControlSample) {
  const { code, files, expiry } = captionOf(row.loai)
  const devices = deviceChoices()
  // Hands over a new array instead of changing the old one in place. An empty list stands for
  // every device, so unticking the last one widens the standard to all of them.
  const toggle = (id: string) => () =>
    register.dat(
      'thietBiIds',
      row.thietBiIds.includes(id) ? row.thietBiIds.filter((one) => one !== id) : [...row.thietBiIds, id],
    )
  // The fields get `form`, so that unit and last day follow along; head and files need no such
  // rule and take `register`.
  return html`${recordHead(register, row.maMau || 'Chuẩn kiểm soát mới')}
    <div class="card card-body">
      ${registerFields(form, [
        { name: 'loai', label: 'Loại', options: LOAI.map(([value, label]) => ({ value, label })) },
        { name: 'maMau', label: code, required: true },
        { name: 'chiTieuTen', label: 'Chỉ tiêu / đại lượng' },
        { name: 'mean', label: 'Mean', kind: 'number', signed: true, required: true },
        { name: 'S', label: 'SD', kind: 'number', required: true },
        { name: 'buoc', label: 'Làm tròn đến', kind: 'number' },
        { name: 'donVi', label: 'Đơn vị' },
        {
          name: 'tbTheoDoiId',
          label: 'Thiết bị chuẩn',
          options: [{ value: '', label: '— không —' }, ...devices],
        },
        { name: 'shc', label: 'Số hiệu chính', kind: 'number', signed: true },
        { name: 'u', label: 'U của chuẩn', kind: 'number' },
        { name: 'ngayTao', label: 'Ngày tạo', kind: 'date' },
        { name: 'hanDung', label: expiry, kind: 'date' },
        { name: 'nguoiTao', label: 'Người tạo' },
        { name: 'ghiChu', label: 'Ghi chú' },
      ])}
      <div class="mt-3">${preview(row)}</div>
      <details ?open=${row.thietBiIds.length > 0}>
        <summary>Thiết bị kiểm tra bằng chuẩn này: <b>${row.thietBiIds.length || 'mọi thiết bị'}</b></summary>
        <div class="row row-cols-1 row-cols-md-2 row-cols-lg-3 g-1 mt-1">
          ${devices.map(
            ({ value, label }) =>
              html`<label class="col d-flex gap-2">
                <input
                  class="form-check-input"
                  type="checkbox"
                  ?disabled=${!register.may()}
                  .checked=${row.thietBiIds.includes(value)}
                  @change=${toggle(value)}
                />
                ${label}
              </label>`,
          )}
        </div>
      </details>
      ${recordFiles(register, {
        heading: files,
        none: html`<span class="k-st warn">chưa đính kèm — Mean và SD đang không có gì chứng minh</span>`,
        add: '📎 Đính kèm biên bản',
        hint: 'Đính kèm là lưu ngay, không cần bấm Lưu lại.',
      })}
    </div>`
}

/**
 * Any key but 'mau' leads to the sheets. The open standard is closed before rendering, so that the
 * list of the chosen screen shows and not the record.
 */
function doiMan(key: string) {
  screen = key === 'mau' ? key : 'phieu'
  register.dong()
  register.render()
}

/**
 * The one object through which the tab, the next steps and the page reach this screen. Standards
 * go to `register`, sheets to `controlSheets`.
 */
export const QlclOnDinh = {
  // Both books load at the same time; the result is true only if neither load reported false.
  async loadAll() {
    return !(await Promise.all([controlSamples.load(), controlSheetBook.load()])).includes(false)
  },
  render: () => register.render(),
  doiMan,
  // The screen is switched first, so that closing the record leads back to the standards and not
  // to the sheets.
  moMau(id?: string) {
    screen = 'mau'
    register.mo(id)
  },
  // `xoa` takes no id and works on the open record, so the standard is opened first. The refusal
  // comes before that, so that a user without the right does not have the record opened.
  async xoaMau(id: string) {
    if (isRefused()) return
    register.mo(id)
    await register.xoa()
  },
  taiTepMau: () => register.taiTep(),
  xoaTepMau: (at: number) => register.xoaTep(at),
  taoPhieu: createControlSheet,
  moPhieu: controlSheets.open,
  xoaPhieu: controlSheets.remove,
  /** These two work on the open sheet. */
  nhapDo: controlSheets.add,
  xoaDong: controlSheets.removeReading,
  bieuDo: controlSheets.openCharts,
  inBieuDo: controlSheets.printCharts,
  inPhieu: controlSheets.print,
  // Read at each call, so that callers see the rows as they are after the latest load.
  dsMau: () => controlSamples.rows,
  dsPhieu: () => controlSheetBook.rows,
  chamPhieu: judgedControls,
  tenMay: deviceLabel,
}
publish({ QlclOnDinh })
