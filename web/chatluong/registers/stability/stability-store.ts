// The records of the stability checks.
import {
  CONTROL_SAMPLES,
  CONTROL_SHEETS,
  CONTROL_SHEETS_FIELDS,
  type ControlSample,
  type ControlSheet,
} from '#records/laboratory-registers'
import { whyUnused } from '#chatluong/equipment/equipment'
import { recordBook } from '#chatluong/register-frame/register-book'

export const controlSamples = recordBook<ControlSample>(CONTROL_SAMPLES)
export const controlSheetBook = recordBook<ControlSheet>(CONTROL_SHEETS, { holds: CONTROL_SHEETS_FIELDS })

/** Why an open sheet says nothing of its device any longer: the weight or thermometer behind it has failed. '' while it does. */
export function standardOutOfUse({ ts }: ControlSheet): string {
  const why = whyUnused(ts.tbTheoDoiId)
  return why && `${why}. Chọn thiết bị chuẩn đang dùng cho ${ts.maMau} rồi lập phiếu mới.`
}
