// The open complaint, and the open record of nonconforming work.
import { html, nothing } from 'lit-html'
import type { Complaint, NonconformingWork } from '#records/laboratory-registers'
import {
  complaintLacks,
  KENH,
  KN_TT,
  KP_CONGDOAN,
  KP_TT,
  notIndependent,
  workLacks,
} from '#chatluong/registers/complaints/core/complaints-rules'
import { peopleNames } from '#chatluong/frame/organisation'
import { type Field, recordFiles, recordHead, registerFields } from '#chatluong/register-frame/register-form'
import type { Register } from '#chatluong/register-frame/register-frame'
import { actionOf } from './complaint-corrective'

/**
 * Takes the first two entries of each tuple as stored value and shown label. Whatever follows in a
 * rule table, such as the badge look of a status, is dropped here.
 */
const options = (all: readonly (readonly [string, string, ...unknown[]])[]) =>
  all.map(([value, label]) => ({ value, label }))

/**
 * The suggestions are read by calling `peopleNames()` each time a form is built, so the list is
 * the one known at that moment.
 */
const person = (name: string, label: string): Field => ({ name, label, suggest: peopleNames() })
const day = (name: string, label: string): Field => ({ name, label, kind: 'date' })
const text = (name: string, label: string): Field => ({ name, label, kind: 'area', width: 'full' })

/** Yes, no, or not decided. */
const decision = (name: string, label: string, yes = 'Có', no = 'Không'): Field => ({
  name,
  label,
  options: [
    { value: '', label: '— chưa kết luận —' },
    { value: 'true', label: yes },
    { value: 'false', label: no },
  ],
})

/**
 * A reminder and not a barrier: a record with gaps can still be saved while it is open. The
 * refusal comes from `check` in the register, when the status is set to 'dong'.
 */
const missingBox = (missing: readonly string[]) =>
  missing.length ? html`<div class="alert alert-warning py-2">Còn thiếu: <b>${missing.join(', ')}</b>.</div>` : nothing

const printButton = (print: () => void) =>
  html`<button type="button" class="btn btn-outline-secondary" @click=${print}>🖨 In phiếu</button>`

/** `asked`: this record has to lead to one. */
const action = <Row extends Complaint | NonconformingWork>(
  register: Register<Row>,
  one: Row,
  asked: boolean | null,
): Field => ({
  name: 'maHDKP',
  label: 'Số phiếu HĐKP',
  hint: asked ? actionOf(register, one) : 'Số của hành động khắc phục đã mở',
})

/**
 * Builds the form anew from `one` on each call, so the answer to `thuocTrachNhiem` decides what is
 * drawn. The comparisons with `false` are strict: `null`, the undecided state of a new complaint,
 * keeps the investigation in view, and only a clear "no" swaps it for the reason and the notice.
 */
export function complaintForm(register: Register<Complaint>, one: Complaint, print: () => void) {
  // An empty string means no conflict between the people named. The warning is shown, but `check`
  // does not ask for it, so it does not stop a save by itself.
  const warning = notIndependent(one)
  const fields: Field[] = [
    { name: 'so', label: 'Số phiếu', required: true },
    day('ngayNhan', 'Ngày nhận'),
    { name: 'trangThai', label: 'Trạng thái', options: options(KN_TT) },
    { name: 'nguoiKhieuNai', label: 'Người khiếu nại' },
    { name: 'lienHe', label: 'Liên hệ' },
    { name: 'kenh', label: 'Kênh tiếp nhận', options: options(KENH) },
    text('noiDung', 'Nội dung khiếu nại'),
    { name: 'hoSoLienQuan', label: 'Phiếu kết quả, mẫu liên quan', width: 'half' },
    { ...person('nguoiThucHien', 'Người đã thực hiện công việc'), width: 'half' },
    { ...decision('thuocTrachNhiem', 'Thuộc trách nhiệm của phòng?'), width: 'half' },
    ...(one.thuocTrachNhiem === false
      ? [{ name: 'lyDoKhongThuoc', label: 'Lý do không thuộc', width: 'half' } as const]
      : []),
  ]
  // Drawn unless the complaint was judged to be outside the laboratory's responsibility. Leaving
  // these inputs out does not clear what `one` already holds in them. The number of the corrective
  // action gets the hint from `actionOf` once `thuocTrachNhiem` is `true`; `null` gives the plain
  // hint.
  const investigation: Field[] = [
    person('nguoiDieuTra', 'Người điều tra'),
    person('nguoiPheDuyet', 'Người phê duyệt kết quả'),
    action(register, one, one.thuocTrachNhiem),
    text('ketQuaDieuTra', 'Kết quả điều tra'),
    { ...text('nguyenNhan', 'Nguyên nhân'), width: 'half' },
    { ...text('bienPhap', 'Biện pháp'), width: 'half' },
  ]
  // Kept apart from the investigation because both branches below need it: the complainant is told
  // the result even where the complaint was turned down.
  const notice: Field[] = [
    day('ngayThongBao', 'Ngày thông báo kết quả'),
    { name: 'hinhThucThongBao', label: 'Hình thức thông báo', hint: 'Số công văn, email …' },
  ]
  // Top to bottom: the record's head with the print button, the conflict warning, the list of
  // gaps, then the fields and the attached files. The two boxes stand above the card, so they are
  // met before the inputs that cause them.
  return html`${recordHead(register, one.so, printButton(print))}
    ${warning ? html`<div class="alert alert-danger py-2"><b>Vi phạm §7.9.4</b> — ${warning}.</div>` : nothing}
    ${missingBox(complaintLacks(one))}
    <div class="card card-body">
      ${registerFields(register, fields)}
      ${
        one.thuocTrachNhiem === false
          ? html`<h3 class="h6 mt-4">Thông báo</h3>
              ${registerFields(register, notice)}`
          : html`<h3 class="h6 mt-4">Điều tra và thông báo</h3>
              ${registerFields(register, [...investigation, ...notice])} `
      }
      ${recordFiles(register, {
        heading: 'Hồ sơ kèm theo',
        hint: 'Văn bản khiếu nại, biên bản làm việc, công văn trả lời đã gửi.',
        none: 'chưa có tệp',
        add: '📎 Đính kèm',
      })}
    </div>`
}

/**
 * These values are stored in `mucDo` and looked up again by the printed sheet and the list, so a
 * changed or added value has to be carried over to both. The empty value is the state in which a
 * new record starts.
 */
const levels = [
  { value: '', label: '— chưa phân loại —' },
  { value: 'nhe', label: 'Nhẹ — thử nghiệm lại / hiệu chỉnh, ghi sổ' },
  { value: 'nang', label: 'Nặng — lập phiếu xử lý' },
]

/**
 * Shows the questions on release, recall and notice whatever their answers are; the paper sorts
 * out what does not apply through `decisionsOf`. Just one field depends on another: the number of
 * the corrective action appears when `canHDKP` is true, while `null` and `false` both hide it.
 * `asked` can therefore be a plain `true` there, which brings in the hint from `actionOf`.
 */
export function workForm(register: Register<NonconformingWork>, one: NonconformingWork, print: () => void) {
  return html`${recordHead(register, one.so, printButton(print))} ${missingBox(workLacks(one))}
    <div class="card card-body">
      ${registerFields(register, [
        { name: 'so', label: 'Số phiếu', required: true },
        day('ngayPhatHien', 'Ngày phát hiện'),
        { name: 'trangThai', label: 'Trạng thái', options: options(KP_TT) },
        person('nguoiPhatHien', 'Người phát hiện'),
        { name: 'congDoan', label: 'Công đoạn', options: options(KP_CONGDOAN) },
        { name: 'hoSoLienQuan', label: 'Phiếu kết quả, mẫu liên quan' },
        text('moTa', 'Mô tả công việc không phù hợp'),
        { name: 'mucDo', label: 'Mức độ', options: levels, width: 'half' },
        { name: 'danhGiaMucDo', label: 'Đánh giá mức độ nghiêm trọng', kind: 'area', width: 'half' },
        text('hanhDongTucThoi', 'Hành động tức thời'),
        decision('daPhatHanh', 'Đã phát hành kết quả cho khách hàng?', 'Đã phát hành', 'Chưa phát hành'),
        decision('thuHoi', 'Thu hồi báo cáo đã phát hành?', 'Thu hồi', 'Không thu hồi'),
        decision('thongBaoKhachHang', 'Đã thông báo khách hàng?', 'Đã thông báo', 'Không cần'),
        { ...text('nguyenNhan', 'Nguyên nhân'), width: 'half' },
        { ...text('bienPhap', 'Biện pháp'), width: 'half' },
        person('nguoiChoPhep', 'Người cho phép tiếp tục công việc'),
        day('ngayChoPhep', 'Ngày cho phép'),
        decision('canHDKP', 'Cần mở hành động khắc phục?', 'Cần', 'Không cần'),
        ...(one.canHDKP ? [action(register, one, true)] : []),
      ])}
      ${recordFiles(register, {
        heading: 'Hồ sơ kèm theo',
        hint: 'Biên bản, ảnh hiện trường, phiếu kết quả bị ảnh hưởng, bằng chứng thu hồi.',
        none: 'chưa có tệp',
        add: '📎 Đính kèm',
      })}
    </div>`
}
