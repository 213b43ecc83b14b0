// What the review register calls its levels, kinds and states, on screen and in the dossier.
import type { Tone } from '#nortanegreen/ui/parts'
import type { ReviewRecord } from '#records/carbon'

type Level = NonNullable<ReviewRecord['muc']>
export type Kind = NonNullable<ReviewRecord['loai']>
type Status = NonNullable<ReviewRecord['tinh_trang']>

/**
 * The Record type demands an entry for every level, so a new level does not compile until it has a
 * label here. The order is that of the form's choices, where moTa follows the name.
 */
export const LEVEL_LABELS: Record<Level, { nhan: string; loai: Tone; moTa: string }> = {
  DO: { nhan: 'ĐỎ', loai: 'loi', moTa: 'Bất thường trọng yếu – phải xác minh bằng chứng gốc trước thẩm tra' },
  CAM: { nhan: 'CAM', loai: 'canh-bao', moTa: 'Cường độ cao hoặc chưa khớp tổng – đối chiếu chứng từ nguồn' },
  VANG: { nhan: 'VÀNG', loai: '', moTa: 'Trong mặt bằng – theo dõi định kỳ' },
  DAT: { nhan: 'ĐẠT', loai: 'dat', moTa: 'Đã đối soát xong, không còn vướng mắc' },
}
/**
 * The order of the keys is the order of the groups on the register's screen and of the choices in
 * the form; moTa stands above each group's table.
 */
export const KIND_LABELS: Record<Kind, { nhan: string; moTa: string }> = {
  HOTSPOT: {
    nhan: 'Hotspot cần xác minh',
    moTa: 'Dòng vật tư kéo CFP lên hoặc lệch mặt bằng nội bộ. Xuất ra sheet 19 và 21 của workbook thẩm tra.',
  },
  PHAN_BO: {
    nhan: 'Kiểm soát phân bổ',
    moTa: 'Kết luận về vật tư dùng chung đã phân bổ hết và chỉ một lần. Xuất ra sheet 20.',
  },
  THEO_DOI: {
    nhan: 'Theo dõi cải tiến',
    moTa: 'Điểm chưa đủ bằng chứng để kết luận nhưng cũng chưa đủ trọng yếu để dừng hồ sơ. Ghi ra để kỳ sau thu thập, thay vì để trôi. Xuất ra sheet 20.',
  },
  SUA_LOI: {
    nhan: 'Sửa lỗi đã thực hiện',
    moTa: 'Thay đổi đã thực hiện trên dữ liệu hoặc cách tính, để lần thẩm tra sau hiểu vì sao số kỳ này khác số đã trình trước đó. Xuất ra sheet 19.',
  },
}
/**
 * Plain strings, unlike the two above, as pick in the register's form expects. The code is what is
 * stored; the label is just shown.
 */
export const STATUS_LABELS: Record<Status, string> = { MO: 'Mở', DANG_XU_LY: 'Đang xử lý', DONG: 'Đóng' }
