// The steps of a package by name.
import type { Goi } from '#records/procurement'

export const TEN_BUOC = [
  'Đề nghị & mời báo giá',
  'Nhận báo giá, lập dự toán',
  'Duyệt dự toán',
  'Chọn nhà thầu, ký hợp đồng',
  'Nghiệm thu',
  'Thanh toán',
]
/** Of a purchase under 50 million. */
export const TEN_BUOC_DUOI_50 = ['Đề nghị & lãnh đạo duyệt', 'Báo giá & hoá đơn', 'Thanh toán']

export const tenBuoc = ({ hinh_thuc }: Pick<Goi, 'hinh_thuc'>) =>
  hinh_thuc === 'duoi_50' ? TEN_BUOC_DUOI_50 : TEN_BUOC
