// External providers: who calibrates, delivers and tests for the laboratory, and whether they are approved.
import { html, nothing } from 'lit-html'
import { SUPPLIERS, type Supplier, SUPPLIERS_FIELDS } from '#records/laboratory-registers'
import { showDay } from '#utils/dates'
import { reviewDue } from '#chatluong/laboratory-expiry'
import { publish } from '#utils/modules'
import { compareText, unaccented } from '#utils/text'
import { peopleNames } from '#chatluong/frame/organisation'
import { recordBook } from '#chatluong/register-frame/register-book'
import { recordFiles, recordHead, registerFields } from '#chatluong/register-frame/register-form'
import { labRegister, type Register } from '#chatluong/register-frame/register-frame'
import { dueDay, type Kinds, kindTag, kindLabel, registerList } from '#chatluong/register-frame/register-list'
import { printRegister, printTable } from '#chatluong/register-frame/register-print'

export const NCC_LOAI: Kinds = [
  ['hieuchuan', 'Hiệu chuẩn / kiểm định'],
  ['hoachat', 'Hóa chất, chất chuẩn'],
  ['vattu', 'Vật tư thử nghiệm'],
  ['thunghiem', 'Thử nghiệm thuê ngoài'],
  ['pt', 'Thử nghiệm thành thạo'],
  ['khac', 'Khác'],
]

const register: Register<Supplier> = labRegister<Supplier>({
  book: recordBook(SUPPLIERS),
  pane: 'nccPane',
  holds: SUPPLIERS_FIELDS,
  rights: ['canApprove', 'canManageHR'],
  refusal: 'Cần quyền Phê duyệt hoặc Quản lý NS',
  create: () => ({
    ten: '',
    loai: 'hieuchuan',
    phamVi: '',
    diaChi: '',
    lienHe: '',
    dienThoai: '',
    email: '',
    tieuChi: '',
    ketQuaDanhGia: '',
    daPheDuyet: false,
    ngayPheDuyet: '',
    nguoiPheDuyet: '',
    chuKyThang: 12,
    ngayDanhGiaLai: '',
    ghiChu: '',
    tepNangLuc: [],
  }),
  wholeNumbers: ['chuKyThang'],
  flags: ['daPheDuyet'],
  approvals: ['daPheDuyet', 'nguoiPheDuyet'],
  check({ id, ten, daPheDuyet, ngayPheDuyet }) {
    if (!ten.trim()) return 'Nhập tên nhà cung cấp'
    // Calibrations find their provider by name: a second one would hide that the first is approved.
    if (!id && register.ds().some((one) => unaccented(one.ten) === unaccented(ten)))
      return 'Đã có nhà cung cấp này trong danh sách'
    return daPheDuyet && !ngayPheDuyet && 'Đã phê duyệt thì phải có ngày phê duyệt'
  },
  saved: ({ ten }) => `Đã lưu ${ten}`,
  deletion: ({ ten }) => ({
    title: 'Xóa nhà cung cấp',
    message: `Xóa "${ten}" khỏi danh sách?`,
    note: 'Hồ sơ năng lực đính kèm cũng bị xóa. Nhà cung cấp đã từng dùng nên GIỮ lại và chuyển sang "Chưa phê duyệt" — thiết bị đã hiệu chuẩn ở đó vẫn cần truy được nguồn.',
  }),
  files: {
    field: 'tepNangLuc',
    folder: 'qlcl/suppliers',
    added: 'Đã tải hồ sơ',
    removing: 'Xóa hồ sơ này?',
  },
  deletesFiles: true,
  followed: ({ loai }) => (loai === 'thunghiem' || loai === 'hieuchuan' ? 'ncc' : undefined),
  list,
  detail,
})

const chosen = () => {
  const rows = register.ds().filter(({ loai }) => !register.filter || loai === register.filter)
  return rows.sort((a, b) => ((a.loai ?? '') < (b.loai ?? '') ? -1 : a.loai === b.loai ? compareText(a.ten, b.ten) : 1))
}

const none = html`<b class="text-danger">chưa có</b>`
const missing = html`<b class="text-danger">chưa có hồ sơ năng lực</b>`

function list() {
  return registerList(register, {
    title: 'Nhà cung cấp bên ngoài',
    notice: 'ISO/IEC 17025 §6.6 — sản phẩm và dịch vụ do bên ngoài cung cấp.',
    form: 'KT-NCC',
    kinds: NCC_LOAI,
    rows: chosen(),
    add: 'Thêm nhà cung cấp',
    empty: register.filter ? 'Chưa có nhà cung cấp loại này' : 'Chưa có nhà cung cấp nào',
    tools: html`<button type="button" class="btn btn-outline-secondary" @click=${print}>🖨 In danh sách</button>`,
    followed: { ncc: 'nhà cung cấp' },
    columns: [
      { label: 'Nhà cung cấp', show: ({ ten }) => ten, wrap: true },
      {
        label: 'Loại dịch vụ',
        show: ({ loai }) => kindTag(NCC_LOAI, loai),
      },
      { label: 'Phạm vi cung cấp', show: ({ phamVi }) => phamVi, wrap: true },
      {
        label: 'Phê duyệt',
        show: ({ daPheDuyet, ngayPheDuyet }) =>
          daPheDuyet
            ? html`<span class="k-st ok">Đã phê duyệt ${showDay(ngayPheDuyet)}</span>`
            : html`<span class="k-st warn">Chưa phê duyệt</span>`,
      },
      { label: 'Đánh giá lại', show: (row) => dueDay(reviewDue(row)) },
      { label: 'Hồ sơ', show: ({ tepNangLuc }) => (tepNangLuc?.length ? `${tepNangLuc.length} tệp` : none) },
    ],
  })
}

function detail(row: Supplier) {
  const due = reviewDue(row)
  return html`${recordHead(register, row.ten || 'Nhà cung cấp mới')}
    <div class="card card-body">
      ${registerFields(register, [
        { name: 'ten', label: 'Tên nhà cung cấp', required: true, width: 'half' },
        {
          name: 'loai',
          label: 'Loại dịch vụ',
          options: NCC_LOAI.map(([value, label]) => ({ value, label })),
          width: 'half',
        },
        { name: 'phamVi', label: 'Phạm vi cung cấp', kind: 'area', width: 'full' },
        { name: 'diaChi', label: 'Địa chỉ', width: 'full' },
        { name: 'lienHe', label: 'Người liên hệ' },
        { name: 'dienThoai', label: 'Điện thoại' },
        { name: 'email', label: 'Email' },
        { name: 'tieuChi', label: 'Tiêu chí đánh giá', kind: 'area', width: 'half' },
        { name: 'ketQuaDanhGia', label: 'Kết quả đánh giá', kind: 'area', width: 'half' },
        { name: 'daPheDuyet', label: 'Đã phê duyệt sử dụng', kind: 'flag' },
        { name: 'ngayPheDuyet', label: 'Ngày phê duyệt', kind: 'date', required: row.daPheDuyet },
        { name: 'nguoiPheDuyet', label: 'Người phê duyệt', suggest: peopleNames() },
        { name: 'chuKyThang', label: 'Chu kỳ đánh giá lại', kind: 'number', unit: 'tháng' },
        { name: 'ngayDanhGiaLai', label: 'Ngày đánh giá lại gần nhất', kind: 'date' },
      ])}
      ${due ? html`<p class="mt-3 mb-0">Đánh giá lại trước: ${dueDay(due)}</p>` : nothing}
      <div class="mt-3">
        ${registerFields(register, [{ name: 'ghiChu', label: 'Ghi chú', kind: 'area', width: 'full' }])}
      </div>
      ${recordFiles(register, {
        heading: 'Hồ sơ năng lực',
        hint: 'Chứng nhận công nhận/đăng ký, phiếu hỏi nhà cung cấp, hợp đồng, bằng chứng mua.',
        none: missing,
        add: '📎 Thêm hồ sơ',
      })}
    </div>`
}

const lines = (...all: unknown[]) => all.filter(Boolean).map((line, at) => (at ? html`<br />${line}` : line))

async function print() {
  await register.renew()
  const kind = kindLabel(NCC_LOAI, register.filter)
  printRegister({
    title: 'Danh sách nhà cung cấp được phê duyệt',
    name: 'Danh sách nhà cung cấp',
    subtitle: ['ISO/IEC 17025 §6.6', kind].filter(Boolean).join(' — '),
    form: 'KT-NCC',
    wide: true,
    margin: 12,
    tableText: 10,
    signs: ['Người lập', 'Lãnh đạo phòng'],
    body: printTable(chosen(), [
      { label: 'TT', show: (_row, at) => at + 1, centred: true },
      { label: 'Nhà cung cấp', show: ({ ten, diaChi }) => lines(ten, diaChi && html`<i>${diaChi}</i>`) },
      { label: 'Loại dịch vụ', show: ({ loai }) => kindLabel(NCC_LOAI, loai) },
      { label: 'Phạm vi cung cấp', show: ({ phamVi }) => phamVi },
      { label: 'Kết quả đánh giá', show: ({ ketQuaDanhGia }) => ketQuaDanhGia },
      {
        label: 'Phê duyệt',
        show: ({ daPheDuyet, ngayPheDuyet, nguoiPheDuyet }) =>
          lines(
            daPheDuyet ? 'Đã phê duyệt' : 'Chưa',
            showDay(ngayPheDuyet),
            nguoiPheDuyet && html`<i>${nguoiPheDuyet}</i>`,
          ),
        centred: true,
        whole: true,
      },
      { label: 'Đánh giá lại', show: (row) => showDay(reviewDue(row)), centred: true },
      { label: 'Hồ sơ', show: ({ tepNangLuc }) => (tepNangLuc?.length ? 'Có' : ''), centred: true },
    ]),
  })
}

export const QlclNCC = Object.assign(register, { in: print })
publish({ QlclNCC })
