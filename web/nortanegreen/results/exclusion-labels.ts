// Why an entry of the audit trail is not counted, in words.
import { LY_DO, LY_DO_MO_COI } from '#nortanegreen/engine/double-counting'
import { FACTOR_PROBLEMS } from '#nortanegreen/engine/emission-factors'
import { DONG_THAM_CHIEU, NO_RECEIVING_PRODUCT } from '#nortanegreen/engine/footprint'
import { NHAN } from '#nortanegreen/engine/line-states'

const LABELS: Record<string, string> = {
  ...NHAN,
  [LY_DO]: 'Trùng dòng chi tiết',
  [LY_DO_MO_COI]: 'Tổng mồ côi',
  [DONG_THAM_CHIEU]: 'Dòng tham chiếu',
  [NO_RECEIVING_PRODUCT]: 'Không có sản phẩm nhận phân bổ',
  [FACTOR_PROBLEMS.THIEU_EF]: 'Thiếu hệ số phát thải',
  [FACTOR_PROBLEMS.EF_CHUA_CO_GIA_TRI]: 'Hệ số chưa có giá trị',
  [FACTOR_PROBLEMS.LECH_DON_VI]: 'Lệch đơn vị với hệ số',
  [FACTOR_PROBLEMS.TRUNG_MA_EF_DON_VI]: 'Hệ số trùng mã và đơn vị',
  [FACTOR_PROBLEMS.DONG_GHI_NHAN]: 'Dòng ghi nhận, không phát thải',
}

/** An entry without a reason has no quantity yet. */
export const nhanLyDo = (code: string | null) => (code ? (LABELS[code] ?? code) : 'Chưa có số lượng')
