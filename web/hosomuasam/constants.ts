// What the company and the group's procurement regulation set for procurement packages.
import { isSampleCompany } from '#utils/settings'
import type { DepartmentSigner, MainDepartment, ProcedureForm, ProcurementSettings } from '#records/procurement'

// ---- procedure

/** Ceilings in dong, VAT included. */
export const PROCEDURE_CEILINGS = {
  /** From here on the result must be approved, and the short path is closed. */
  duyet_kq_nho_le: 50_000_000,
  nho_le: 200_000_000,
  chi_dinh: 500_000_000,
  chao_hang: 10_000_000_000,
}

/** In the selector's order. The names also stand in sentences, in lower case behind "phải" and "phải làm". */
export const PROCEDURE_NAMES: Record<ProcedureForm, string> = {
  duoi_50: 'Mua sắm dưới 50 triệu',
  nho_le: 'Mua sắm nhỏ lẻ',
  chi_dinh: 'Chỉ định thầu rút gọn',
  chao_hang: 'Chào hàng cạnh tranh',
  rong_rai: 'Đấu thầu rộng rãi',
}

/** Goods of the yearly production supply: they are tendered for, never directly appointed. */
export const MUST_BE_TENDERED =
  /phân bón|thuốc bảo vệ thực vật|thuốc kích thích mủ|a-?xít (?:formic|acetic|sulfuric)|amoniac|dầu diesel|xăng ron/iu

/** Rates that quotations usually have, in percent. */
export const VAT_RATES = [0, 5, 8, 10]

// ---- what documents cite

/** Where a number, a day or another value is to be written by hand. */
export const BLANK = '……'

// ---- days of the documents

/** Date codes with the documents' names, in the order in which the documents follow one another. */
export const DATED_DOCUMENTS: [ma: string, ten: string][] = [
  ['dn', 'Giấy đề nghị'],
  ['tm', 'Thư mời báo giá'],
  ['bb', 'Biên bản hội đồng kỹ thuật'],
  ['ttdt', 'Tờ trình phê duyệt dự toán'],
  ['qddt', 'QĐ phê duyệt dự toán'],
  ['yc', 'Yêu cầu mua sắm / báo giá dự thầu'],
  ['cg', 'Đơn chào giá / báo giá dự thầu'],
  ['tmtt', 'Thư mời thương thảo'],
  ['bbtt', 'BB thương thảo, hoàn thiện hợp đồng'],
  ['ttkq', 'Tờ trình phê duyệt kết quả'],
  ['qdkq', 'QĐ phê duyệt kết quả'],
  ['hd', 'Hợp đồng'],
  ['tu', 'Giấy đề nghị tạm ứng'],
  ['pl', 'Phụ lục hợp đồng'],
  ['nt', 'Biên bản nghiệm thu'],
]
/** Documents that follow the quotations: none is offered a day before the one after their deadline. */
export const AFTER_QUOTATIONS = new Set(DATED_DOCUMENTS.slice(2).map(([code]) => code))

// ---- names

/** Stay in capitals where a name in capitals is put into normal case. */
export const ABBREVIATIONS = new Set(
  'TNHH MTV CP TM DV TMDV SX XD XNK KD KT CN TV ĐT PCCC HTX DNTN VPP CNTT IT TP.HCM TPHCM HCM VN II III IV'.split(' '),
)

/** Say what is done, or where, not what is bought: left out when packages are compared. */
export const GENERIC_WORDS = new Set(
  (
    'mua sam thay the sua chua lap dat bao tri bao duong cung cap trang bi bo sung nang cap cai tao thue dich vu hang hoa ' +
    'may thiet vat tu moi cu cho tai cua va cac phuc vu nha phong ban kho doi to cong ty van xuong khu vuc don vi ' +
    'loai bo cai chiec goi nam thang quy dot lan tap duot san sao nhan cau hinh'
  ).split(' '),
)

// ---- people and company: for the administrator to say in ⚙ Cấu hình

const invented = (text: string) => (isSampleCompany ? text : '')

const department = (
  ma: string,
  ten: string,
  dept: string,
  email: string,
  head: string,
  xh: string,
): MainDepartment => ({
  ma,
  ten,
  dept: invented(dept),
  email: invented(`${email}@dorvan.example`),
  tp: { ten: invented(head), xh },
})
const head = (ma: string, phong: string, dept: string, ten: string, xh: string): DepartmentSigner => ({
  ma,
  phong,
  dept: invented(dept),
  ten: invented(ten),
  xh,
  cv: `Trưởng phòng ${ma}`,
  cd: 'Trưởng phòng',
})

/** Departments that sign besides the main one, with what they are called when nobody has chosen others. */
export const SIGNING_DEPARTMENTS = [
  { k: 'tp_khvt', ma: 'KHVT', phong: 'Kế hoạch', cv: 'Trưởng phòng KHVT' },
  { k: 'tp_tckt', ma: 'TCKT', phong: 'Tài chính Kế toán', cv: 'Trưởng phòng TCKT' },
  { k: 'pp_ptql', ma: 'QLCL', phong: 'Quản lý chất lượng', cv: 'Phó phòng QLCL' },
] as const

export const DEFAULT_SETTINGS: ProcurementSettings = {
  cty_dc: invented('Ấp Veloa, xã Dorvan, tỉnh Tây Ninh'),
  dieule_ngay: invented('2025-06-20'),
  tm_dt: invented('0000 000 115'),
  tm_email: invented('muasam@dorvan.example'),
  kh_ms: { so: '', ngay: '', nam: '' },
  phong: [
    department('KHVT', 'Kế hoạch', 'ke-hoach', 'kehoach', 'Vũ Đình Phong', 'Ông'),
    department('TCKT', 'Tài chính Kế toán', 'ke-toan', 'ketoan', 'Châu Ngọc Diệp', 'Bà'),
  ],
  tgd: { ten: invented('Phan Quốc Trị'), xh: 'Ông', cv: 'Tổng Giám đốc', cd: 'Tổng Giám đốc' },
  tp_khvt: head('KHVT', 'Kế hoạch', 'ke-hoach', 'Vũ Đình Phong', 'Ông'),
  tp_tckt: head('TCKT', 'Tài chính Kế toán', 'ke-toan', 'Châu Ngọc Diệp', 'Bà'),
  pp_ptql: head('QLCL', 'Quản lý chất lượng', 'chat-luong', 'Cao Thị Hiền', 'Bà'),
}

/** Two equal instalments, the first one in advance. */
export const TWO_INSTALMENTS = [
  { pct: 50, dk: 'ngay sau khi hợp đồng được kí kết' },
  { pct: 50, dk: 'còn lại sau khi đã hoàn thiện công trình, kèm theo chứng từ liên quan' },
]

/** The condition of a payment in one go. */
export const ONE_PAYMENT = [{ pct: 100, dk: 'sau khi nghiệm thu, kèm theo chứng từ liên quan' }]
/** Steps to which instalments are rounded, in dong. */
export const INSTALMENT_STEPS = [1, 1000, 10_000, 100_000, 1_000_000]

/** A contractor's details as forms name them. */
export const CONTRACTOR_LABELS = {
  dc: 'Địa chỉ',
  mst: 'Mã số thuế',
  dt: 'Điện thoại',
  dd: 'Người đại diện',
  cv: 'Chức vụ',
  tk: 'Số tài khoản',
  nh: 'Ngân hàng',
}

/** Positions whose holders sign nothing. */
export const SIGN_NOTHING = /nhân viên|công nhân|bảo vệ|lái xe|tạp vụ|thực tập|học việc/iu

// ---- files

/** What a file documents, by its column. */
export const FILE_COLUMN_LABELS: Record<string, string> = {
  '0': 'BG1',
  '1': 'BG2',
  '2': 'BG3',
  nt: 'Chào giá',
  hd: 'Hoá đơn',
}
/** Where a quotation that was read may go. */
export const QUOTATION_COLUMNS: [cot: string, label: string][] = [
  ['0', 'Báo giá 1'],
  ['1', 'Báo giá 2'],
  ['2', 'Báo giá 3'],
  ['nt', 'Chào giá của nhà thầu (cột Đơn giá NT)'],
]

// ---- signed copies

/** Whose signatures a document needs, by its date code: names in the documents' data. Minutes add their own rows. */
export const REQUIRED_SIGNATURES: Record<string, string[]> = {
  dn: ['pb_tp', 'khvt_cot_tp', 'tgd'],
  tm: ['tgd'],
  qddt: ['tgd'],
  yc: ['tgd'],
  cg: ['ncc_dd'],
  tmtt: ['tgd'],
  ttkq: ['pb_tp', 'khvt_cot_tp', 'tgd'],
  qdkq: ['tgd'],
  hd: ['tgd', 'ncc_dd'],
  pl: ['tgd', 'ncc_dd'],
  tu: ['ncc_dd'],
}
/** Documents that print the estimate; those that print the contractor's final prices; those that list all goods. */
export const PRINTS_ESTIMATE = new Set(['ttdt', 'qddt'])
export const PRINTS_FINAL_PRICES = new Set(['bbtt', 'ttkq', 'hd'])
export const LISTS_GOODS = new Set(['dn', 'tm', 'ttdt', 'qddt', 'yc', 'cg', 'bbtt', 'ttkq', 'hd', 'nt'])
/** Documents that state how long the contract takes, and the warranty. */
export const STATES_DURATION = new Set(['bbtt', 'ttkq', 'qdkq', 'hd'])
export const STATES_WARRANTY = new Set(['bbtt', 'hd'])
/** Each package has its own: nothing to learn from. */
export const NOT_LEARNED = /^(so|ngay|ncc)\.|^(tm\.han|yc_han|items[+-])$/

/** How the e-office names the documents, accents left out, by date code. */
export const EOFFICE_NAMES: Record<string, RegExp> = {
  dn: /giay de nghi|phieu de xuat|to trinh.* chu truong/,
  tm: /moi bao gia/,
  ttdt: /to trinh.* du toan/,
  qddt: /quyet dinh.* du toan/,
  yc: /yeu cau (mua sam|bao gia)/,
  cg: /chao gia|bao gia du thau/,
  tmtt: /moi thuong thao/,
  bbtt: /bien ban.* thuong thao/,
  ttkq: /to trinh.* ket qua/,
  qdkq: /quyet dinh.* ket qua/,
  hd: /^hop dong/,
  pl: /phu luc/,
  nt: /nghiem thu/,
  tu: /tam ung/,
}

/** The way of a package. */
export const STEP_NAMES = [
  'Đề nghị & mời báo giá',
  'Nhận báo giá, lập dự toán',
  'Duyệt dự toán',
  'Chọn nhà thầu, ký hợp đồng',
  'Nghiệm thu',
  'Thanh toán',
]
