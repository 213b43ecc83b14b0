// Why an entry of the audit trail is not counted, in words.
import { COUNTED_IN_DETAIL, DETAILED_ELSEWHERE } from '#nortanegreen/engine/double-counting'
import { FACTOR_PROBLEMS } from '#nortanegreen/engine/emission-factors'
import { REFERENCE_LINE, NO_RECEIVING_PRODUCT } from '#nortanegreen/engine/footprint'
import { LINE_STATE_LABELS } from '#nortanegreen/engine/line-states'

const LABELS: Record<string, string> = {
  ...LINE_STATE_LABELS,
  [COUNTED_IN_DETAIL]: 'Trùng dòng chi tiết',
  [DETAILED_ELSEWHERE]: 'Tổng mồ côi',
  [REFERENCE_LINE]: 'Dòng tham chiếu',
  [NO_RECEIVING_PRODUCT]: 'Không có sản phẩm nhận phân bổ',
  [FACTOR_PROBLEMS.THIEU_EF]: 'Thiếu hệ số phát thải',
  [FACTOR_PROBLEMS.EF_CHUA_CO_GIA_TRI]: 'Hệ số chưa có giá trị',
  [FACTOR_PROBLEMS.LECH_DON_VI]: 'Lệch đơn vị với hệ số',
  [FACTOR_PROBLEMS.TRUNG_MA_EF_DON_VI]: 'Hệ số trùng mã và đơn vị',
  [FACTOR_PROBLEMS.DONG_GHI_NHAN]: 'Dòng ghi nhận, không phát thải',
}

/** An entry without a reason has no quantity yet. */
export const nhanLyDo = (code: string | null) => (code ? (LABELS[code] ?? code) : 'Chưa có số lượng')
