// Values of the office-supplies page that the company may want to change, and the statuses by their names.
import type { OrderStatus } from '#records/supplies'
import type { ColumnKind } from '#utils/papers/excel-report'

/** Submitted: the request letter is being signed. */
export const AWAITS_SIGNATURE = 'Chờ ký eOffice' satisfies OrderStatus
/** The signed letter has been accepted: the warehouse issues. */
export const AWAITS_ISSUE = 'Chờ Xuất Kho' satisfies OrderStatus
export const ISSUED = 'Đã Xuất Kho' satisfies OrderStatus
/** Approved, and not handed out yet; the first two stand in older orders. */
export const READY: readonly string[] = ['LĐ Đã Duyệt', 'LĐ Khối Đã Duyệt', AWAITS_ISSUE]
/** Approved, whether handed out or not. */
export const APPROVED: readonly string[] = [...READY, ISSUED, 'Đã Nhận']
/** Orders for which a signed letter may come in. */
export const AWAITING_LETTER: readonly string[] = [AWAITS_SIGNATURE]
/** In these its requester may still change or delete an order. */
export const CHANGEABLE: readonly string[] = [AWAITS_SIGNATURE, 'Chờ LĐĐV']

/** Signs of an order's code: none that is taken for another when it is read from paper. */
export const CODE_CHARACTERS = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'

/** Words of signed letters that mean the same in a product's name. */
export const SYNONYMS: Record<string, string> = {
  viết: 'bút',
  '70g': '70gsm',
  '80g': '80gsm',
  file: 'bìa',
  ghim: 'kim',
  photocopy: 'photo',
  pen: 'bút',
}
/** Units without accents that count the same: a pen is a "cây", "cái" or "chiếc", as whoever writes is used to. */
export const SAME_UNITS: Record<string, string> = { cay: 'cai', chiec: 'cai', quyen: 'cuon' }
/** The least likeness, from 0 to 1, at which a product is suggested for a line of a letter. */
export const LEAST_LIKENESS = 0.4
/** Names with different colours are hardly the same product. */
export const COLOURS = ['xanh', 'đỏ', 'đen', 'vàng', 'trắng', 'tím', 'hồng', 'cam', 'nâu', 'xám']
/** The largest file of a signed letter. */
export const LARGEST_LETTER = 15 * 1024 * 1024

/** Product groups, with their signs on the cards. */
export const PRODUCT_GROUPS: Record<string, string> = {
  'Văn phòng': '📝',
  'In ấn': '🖨️',
  'Điện tử': '💻',
  'Vệ sinh': '📦',
  'Nước uống': '📦',
  Khác: '📦',
}
/** Words in a product's name that tell its group; the first group with one of them is suggested. */
export const categoryKeywords: Record<string, string[]> = {
  'In ấn': ['mực in', 'mực dấu', 'hộp mực', 'trống mực', 'in nhiệt', 'toner', 'cartridge', 'ruy băng'],
  'Vệ sinh': [
    'khăn giấy',
    'giấy vệ sinh',
    'nước rửa',
    'nước lau',
    'nước tẩy',
    'xà phòng',
    'túi rác',
    'chổi',
    'cây lau',
    'khẩu trang',
  ],
  'Nước uống': ['nước uống', 'nước suối', 'nước khoáng', 'trà', 'cà phê', 'ly giấy'],
  'Điện tử': ['pin', 'chuột', 'bàn phím', 'usb', 'ổ cứng', 'tai nghe', 'sạc', 'cáp', 'ổ cắm', 'máy tính'],
  'Văn phòng': [
    'giấy',
    'bút',
    'viết',
    'bìa',
    'kẹp',
    'kim bấm',
    'ghim',
    'sổ',
    'băng keo',
    'hồ dán',
    'kéo',
    'thước',
    'tẩy',
    'phong bì',
    'file',
  ],
  Khác: ['khóa', 'dây rút', 'dây thun'],
}
/** The usual unit of products with this word in their name; the first that fits. */
export const productUnits: readonly (readonly [word: string, unit: string])[] = [
  ['khăn giấy', 'Hộp'],
  ['giấy vệ sinh', 'Cuộn'],
  ['giấy ghi chú', 'Xấp'],
  ['in nhiệt', 'Cuộn'],
  ['giấy', 'Ram'],
  ['bút', 'Cây'],
  ['viết', 'Cây'],
  ['thước', 'Cây'],
  ['mực dấu', 'Lọ'],
  ['mực', 'Hộp'],
  ['pin', 'Vỉ'],
  ['kẹp', 'Hộp'],
  ['kim bấm', 'Hộp'],
  ['ghim', 'Hộp'],
  ['băng keo', 'Cuộn'],
  ['sổ', 'Cuốn'],
  ['nước rửa', 'Chai'],
  ['nước lau', 'Chai'],
  ['bình', 'Bình'],
  ['nước', 'Thùng'],
  ['trà', 'Hộp'],
]

/** Hours within which an order should be decided at each level of the older approval. */
export const DEADLINE_HOURS = { lddv: 48, cvp: 48, ld: 72 }
/** An order with fewer hours left is near its deadline. */
export const NEAR_HOURS = 24

export const PICTURE_LIMIT = 5 * 1024 * 1024

/** Columns of the Excel reports by their titles: width in characters, kind. */
export const REPORT_COLUMNS: Record<string, [width: number, kind: ColumnKind]> = {
  STT: [5, 'stt'],
  'Mã đơn': [16, 'ma'],
  Ngày: [12, 'ma'],
  'Ngày tạo': [12, 'ma'],
  'Đơn vị': [28, 'chu'],
  'Người đặt': [24, 'chu'],
  'Người đề nghị': [24, 'chu'],
  'Người YC': [24, 'chu'],
  'Người nhận': [24, 'chu'],
  'Sản phẩm': [34, 'chu'],
  'Tên Sản Phẩm': [34, 'chu'],
  'Đợt đăng ký': [24, 'chu'],
  'Đợt ĐK': [24, 'chu'],
  'Trạng thái': [18, 'chu'],
  'Ghi chú': [24, 'chu'],
  'Ghi Chú': [24, 'chu'],
  ĐVT: [8, 'ma'],
  'Đã Mua': [9, 'ma'],
  'Số Lượng Cần Mua': [12, 'so'],
  'Số lượng': [10, 'so'],
  'Tổng SL': [10, 'so'],
  'TB 3 đợt': [10, 'so'],
  'Xu hướng': [10, 'so'],
  'Dự báo': [10, 'so'],
  'Số đơn': [9, 'so'],
  'Số SP': [9, 'so'],
  'Tổng tiền': [15, 'so'],
  'Đã xuất': [10, 'so'],
  'Chờ xử lý': [10, 'so'],
}
/** Columns with a sum in the last row. */
export const SUMMED_COLUMNS: readonly string[] = [
  'Số lượng',
  'Tổng SL',
  'Số đơn',
  'Số SP',
  'Tổng tiền',
  'Đã xuất',
  'Chờ xử lý',
]
