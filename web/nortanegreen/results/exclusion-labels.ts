// Why an entry of the audit trail is not counted, in words.
import { LY_DO, LY_DO_MO_COI } from '#nortanegreen/engine/double-counting'
import { LY_DO_EF } from '#nortanegreen/engine/emission-factors'
import { DONG_THAM_CHIEU, KHONG_CO_SAN_PHAM } from '#nortanegreen/engine/footprint'
import { NHAN } from '#nortanegreen/engine/line-states'

const LABELS: Record<string, string> = {
  ...NHAN,
  [LY_DO]: 'Trùng dòng chi tiết',
  [LY_DO_MO_COI]: 'Tổng mồ côi',
  [DONG_THAM_CHIEU]: 'Dòng tham chiếu',
  [KHONG_CO_SAN_PHAM]: 'Không có sản phẩm nhận phân bổ',
  [LY_DO_EF.THIEU_EF]: 'Thiếu hệ số phát thải',
  [LY_DO_EF.EF_CHUA_CO_GIA_TRI]: 'Hệ số chưa có giá trị',
  [LY_DO_EF.LECH_DON_VI]: 'Lệch đơn vị với hệ số',
  [LY_DO_EF.TRUNG_MA_EF_DON_VI]: 'Hệ số trùng mã và đơn vị',
  [LY_DO_EF.DONG_GHI_NHAN]: 'Dòng ghi nhận, không phát thải',
}

/** An entry without a reason has no quantity yet. */
export const nhanLyDo = (code: string | null) => (code ? (LABELS[code] ?? code) : 'Chưa có số lượng')
