// Values of the office-supplies page that the company may want to change, and the statuses by their names.
import type { OrderStatus } from '#records/supplies'
import type { ColumnKind } from '#utils/excel-report'

/** Submitted: the request letter is being signed. */
export const TT_CHO_KY = 'Chờ ký eOffice' satisfies OrderStatus
/** The signed letter has been accepted: the warehouse issues. */
export const TT_SAU_KY = 'Chờ Xuất Kho' satisfies OrderStatus
export const ISSUED = 'Đã Xuất Kho' satisfies OrderStatus
/** Orders for which a signed letter may come in. */
export const TT_CHO_VAN_BAN: readonly string[] = [TT_CHO_KY]
/** In these its requester may still change or delete an order. */
export const CHANGEABLE: readonly string[] = [TT_CHO_KY, 'Chờ LĐĐV']

/** Signs of an order's code: none that is taken for another when it is read from paper. */
export const KY_TU_MA = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'

/** Words of signed letters that mean the same in a product's name. */
export const DONG_NGHIA: Record<string, string> = {
  viết: 'bút',
  '70g': '70gsm',
  '80g': '80gsm',
  file: 'bìa',
  ghim: 'kim',
  photocopy: 'photo',
  pen: 'bút',
}
/** The least likeness, from 0 to 1, at which a product is suggested for a line of a letter. */
export const NGUONG_GOI_Y = 0.4
/** Names with different colours are hardly the same product. */
export const MAU_SAC = ['xanh', 'đỏ', 'đen', 'vàng', 'trắng', 'tím', 'hồng', 'cam', 'nâu', 'xám']
/** The largest file of a signed letter. */
export const TEP_TOI_DA = 15 * 1024 * 1024

/** Product groups, with their signs on the cards. */
export const NHOM_SP: Record<string, string> = {
  'Văn phòng': '📝',
  'In ấn': '🖨️',
  'Điện tử': '💻',
  'Vệ sinh': '📦',
  'Nước uống': '📦',
  Khác: '📦',
}
export const PICTURE_LIMIT = 5 * 1024 * 1024

/** Columns of the Excel reports by their titles: width in characters, kind. */
export const VPP_COT: Record<string, [width: number, kind: ColumnKind]> = {
  STT: [5, 'stt'],
  'Mã đơn': [16, 'ma'],
  Ngày: [12, 'ma'],
  'Ngày tạo': [12, 'ma'],
  'Đơn vị': [28, 'chu'],
  'Người đặt': [24, 'chu'],
  'Người đề nghị': [24, 'chu'],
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
  'Số đơn': [9, 'so'],
  'Số SP': [9, 'so'],
  'Tổng tiền': [15, 'so'],
  'Đã xuất': [10, 'so'],
  'Chờ xử lý': [10, 'so'],
}
/** Columns with a sum in the last row. */
export const VPP_CONG: readonly string[] = [
  'Số lượng',
  'Tổng SL',
  'Số đơn',
  'Số SP',
  'Tổng tiền',
  'Đã xuất',
  'Chờ xử lý',
]
