// Commitments to confidentiality: of the staff, of contractors and of others who work for the laboratory.
import { html, nothing } from 'lit-html'
import { hasBeenRead } from '#components/tables/server-list'
import { choices } from '#components/choices'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { type Commitment, COMMITMENTS, COMMITMENTS_FIELDS } from '#records/laboratory-registers'
import { nameOfPerson, mainAssignment } from '#records/personnel'
import { showDay, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { compareText } from '#utils/text'
import { isLapsed, withoutCommitment } from './core/commitments-rules'
import { personChoices, presentPeople } from '#chatluong/frame/organisation'
import { personnelList } from '#chatluong/frame/page'
import { recordBook } from '#chatluong/register-frame/register-book'
import { recordFiles, recordHead, registerFields } from '#chatluong/register-frame/register-form'
import { labRegister, type Register } from '#chatluong/register-frame/register-frame'
import { type Kinds, kindTag, kindLabel, registerList } from '#chatluong/register-frame/register-list'
import { printRegister, printTable } from '#chatluong/register-frame/register-print'

/**
 * Keeps the signed promises of confidentiality and shows which present colleagues have none in
 * force. The `register` object holds the rows, the open record and the filter; `list`, `detail`
 * and `print` read from it, and `chonNhanSu` writes into the open record. The names still lacking
 * are worked out by `notSigned` from the staff and the commitments together, and appear below both
 * the list and the printed book. That result stays empty until the commitments have been read,
 * since otherwise everybody would seem to lack one.
 */
export const BM_DOITUONG: Kinds = [
  ['nhansu', 'Nhân sự phòng'],
  ['nhathau', 'Nhà thầu'],
  ['benngoai', 'Tổ chức/cá nhân ngoài'],
]

/**
 * One template serves both the list column and the file section of the form, so the two say the
 * same when no signed copy is attached.
 */
const missing = html`<b class="text-danger">chưa có bản ký</b>`

/**
 * `list` and `detail` are hoisted function declarations, which is why they can be named before
 * their text. `chonNhanSu` and `print` are added to this same object at the end of the module.
 */
const register: Register<Commitment> = labRegister<Commitment>({
  book: recordBook(COMMITMENTS),
  pane: 'bmPane',
  holds: COMMITMENTS_FIELDS,
  rights: ['canApprove', 'canManageHR'],
  refusal: 'Cần quyền Phê duyệt hoặc Quản lý NS',
  // Called for each new record, so the signing day starts as the current day and the file array is
  // not shared. An empty `hieuLucDen` means without limit, not unknown.
  create: () => ({
    doiTuong: 'nhansu',
    userId: '',
    hoTen: '',
    chucDanh: '',
    toChuc: '',
    ngayKy: today(),
    hieuLucDen: '',
    phamVi: '',
    ghiChu: '',
    tepCamKet: [],
  }),
  // The name is asked for first and the signing day second; `false` means that nothing is objected
  // to. `userId` is not demanded: contractors have none, and `withoutCommitment` also recognises a
  // colleague by name.
  check: ({ hoTen, ngayKy }) => (hoTen.trim() ? !ngayKy && 'Nhập ngày ký' : 'Nhập họ tên người cam kết'),
  saved: ({ hoTen }) => `Đã lưu cam kết của ${hoTen}`,
  deletion: ({ hoTen }) => ({
    title: 'Xóa cam kết',
    message: `Xóa cam kết bảo mật của ${hoTen}?`,
    note: 'Bản scan đã ký cũng bị xóa. Người đã nghỉ nên GIỮ lại bản cam kết — nghĩa vụ bảo mật không hết khi thôi việc.',
  }),
  files: {
    field: 'tepCamKet',
    folder: 'qlcl/confidentiality',
    added: 'Đã tải bản cam kết',
    removing: 'Xóa bản cam kết đã ký này?',
  },
  deletesFiles: true,
  // Every commitment follows the same steps, whatever its group; the key must match the one that
  // steps-baomat.ts registers.
  followed: () => 'baomat',
  followsOnlyAdding: true,
  list,
  detail,
})

type Person = (typeof personnelList)[number] & { chucDanh?: string }
/** In words: `position` is an id of the catalog. */
const titleOf = (person: Person) => person.chucDanh || mainAssignment(person)?.positionName || person.position

/** Nobody before the commitments have been read. */
const notSigned = () =>
  hasBeenRead(register.options.book) ? withoutCommitment(presentPeople(), register.ds()).map(nameOfPerson) : []
/** By group, then by name. */
const sorted = () =>
  [...register.ds()].sort((a, b) =>
    (a.doiTuong ?? '') < (b.doiTuong ?? '') ? -1 : a.doiTuong === b.doiTuong ? compareText(a.hoTen, b.hoTen) : 1,
  )

/**
 * The warning below the table is worked out from all commitments, so it stays the same whichever
 * group is filtered. Groups are ordered by their stored code, not by the order in `BM_DOITUONG`:
 * 'benngoai' comes first, then 'nhansu', then 'nhathau'.
 */
function list() {
  const left = notSigned()
  return html`${registerList(register, {
    title: 'Cam kết bảo mật',
    notice: 'ISO/IEC 17025 §4.2.4 — mọi người làm việc cho phòng thử nghiệm phải giữ bí mật thông tin.',
    form: 'QM-BAOMAT',
    kinds: BM_DOITUONG,
    rows: sorted().filter(({ doiTuong }) => !register.filter || doiTuong === register.filter),
    add: 'Thêm cam kết',
    empty: 'Chưa có cam kết nào',
    tools: html`<button type="button" class="btn btn-outline-secondary" @click=${print}>🖨 In sổ</button>`,
    followed: { baomat: 'cam kết bảo mật' },
    columns: [
      { label: 'Họ tên', show: ({ hoTen }) => hoTen },
      { label: 'Đối tượng', show: ({ doiTuong }) => kindTag(BM_DOITUONG, doiTuong) },
      { label: 'Chức danh', show: ({ chucDanh }) => chucDanh },
      { label: 'Đơn vị / tổ chức', show: ({ toChuc }) => toChuc, wrap: true },
      { label: 'Ngày ký', show: ({ ngayKy }) => showDay(ngayKy) },
      {
        label: 'Hiệu lực đến',
        show: (row) =>
          isLapsed(row)
            ? html`<span class="k-st bad">hết hiệu lực ${showDay(row.hieuLucDen)}</span>`
            : showDay(row.hieuLucDen) || 'không thời hạn',
      },
      { label: 'Bản ký', show: ({ tepCamKet }) => (tepCamKet?.length ? 'Có' : missing) },
    ],
  })}
  ${
    left.length
      ? html`<div class="alert alert-warning mt-3 mb-0">
          <b>Chưa có cam kết còn hiệu lực (${left.length}):</b> ${left.join(' · ')}
        </div>`
      : nothing
  }`
}

/** Name and title come from the staff list, so that they agree with it. */
function chonNhanSu(id: string) {
  // The id is stored even when nobody in the list has it, so clearing the choice removes the link
  // but leaves name and title as they were. For a person found, the title is the first that is
  // filled: their own `chucDanh`, the name of the main assignment, then `position`. If all are
  // empty, the title already in the record is kept.
  const person: Person | undefined = personnelList.find((one) => one.id === id)
  register.dat('userId', id)
  if (!person) return
  register.dat('hoTen', nameOfPerson(person))
  register.dat('chucDanh', titleOf(person) || register.row?.chucDanh || '')
}

/**
 * The staff picker appears for the laboratory's own people, and only to those who may edit. For
 * the other groups the name is typed in. The name field remains in both cases, since it is what
 * `check` requires and what the book prints.
 */
function detail(row: Commitment) {
  return html`${recordHead(register, row.hoTen || 'Cam kết mới')}
    <div class="card card-body">
      ${
        row.doiTuong === 'nhansu' && register.may()
          ? selectField(
              'bmNhanSu',
              'Chọn trong danh sách nhân sự',
              choices(personChoices(row.userId), row.userId, '-- Chọn --'),
              chonNhanSu,
              { look: 'mb-3' },
            )
          : nothing
      }
      ${registerFields(register, [
        {
          name: 'doiTuong',
          label: 'Đối tượng',
          options: BM_DOITUONG.map(([value, label]) => ({ value, label })),
        },
        { name: 'hoTen', label: 'Họ tên', required: true },
        { name: 'chucDanh', label: 'Chức danh' },
        { name: 'toChuc', label: 'Đơn vị / tổ chức' },
        { name: 'ngayKy', label: 'Ngày ký', kind: 'date', required: true },
        { name: 'hieuLucDen', label: 'Hiệu lực đến', kind: 'date', hint: 'Để trống: không thời hạn' },
        { name: 'phamVi', label: 'Phạm vi cam kết', kind: 'area', width: 'half' },
        { name: 'ghiChu', label: 'Ghi chú', kind: 'area', width: 'half' },
      ])}
      <div id="bmTep">
        ${recordFiles(register, {
          heading: 'Bản cam kết đã ký',
          hint: 'Bản scan có chữ ký. Không có bản ký thì dòng này chỉ là một lời khai, không phải bằng chứng.',
          none: missing,
          add: '📎 Thêm bản đã ký',
        })}
      </div>
    </div>`
}

/**
 * Prints the whole book whatever group is filtered on screen, unlike the chemicals catalogue. A
 * group code without a label is printed as 'benngoai', so the column is not left blank.
 */
async function print() {
  // Both the test for an empty book and the names still lacking have to follow this wait, so that
  // they and the printed rows rest on the same renewed data.
  await register.renew()
  if (!register.ds().length) return showToast('Chưa có cam kết nào để in', 'warning')
  const left = notSigned()
  printRegister({
    title: 'Sổ cam kết bảo mật',
    subtitle: 'ISO/IEC 17025 §4.2.4',
    form: 'QM-BAOMAT',
    wide: true,
    margin: 12,
    signs: ['Người lập', 'Lãnh đạo phòng'],
    body: html`${printTable(sorted(), [
      { label: 'TT', show: (_row, at) => at + 1, centred: true },
      { label: 'Họ tên', show: ({ hoTen }) => hoTen },
      { label: 'Chức danh', show: ({ chucDanh }) => chucDanh },
      {
        label: 'Đối tượng',
        show: ({ doiTuong }) => kindLabel(BM_DOITUONG, doiTuong) || kindLabel(BM_DOITUONG, 'benngoai'),
      },
      { label: 'Đơn vị / tổ chức', show: ({ toChuc }) => toChuc },
      { label: 'Ngày ký', show: ({ ngayKy }) => showDay(ngayKy), centred: true },
      { label: 'Hiệu lực đến', show: ({ hieuLucDen }) => showDay(hieuLucDen) || 'không thời hạn', centred: true },
      { label: 'Phạm vi cam kết', show: ({ phamVi }) => phamVi },
      { label: 'Bản ký', show: ({ tepCamKet }) => (tepCamKet?.length ? 'Có' : ''), centred: true },
    ])}
    ${left.length ? html`<p><b>Chưa có cam kết còn hiệu lực:</b> ${left.join(' · ')}</p>` : nothing}`,
  })
}

/**
 * The register itself is extended and returned, so the tab, the step actions and the handlers
 * above work on one open record.
 */
export const QlclBaoMat = Object.assign(register, { in: print, chonNhanSu })
publish({ QlclBaoMat })
