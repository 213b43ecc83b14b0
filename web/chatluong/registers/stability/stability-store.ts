// The records of the stability checks.
import {
  CONTROL_SAMPLES,
  CONTROL_SHEETS,
  CONTROL_SHEETS_HELD,
  type ControlSample,
  type ControlSheet,
} from '#records/laboratory-registers'
import { recordBook } from '#chatluong/register-frame/register-book'

export const samples = recordBook<ControlSample>(CONTROL_SAMPLES)
export const sheets = recordBook<ControlSheet>(CONTROL_SHEETS, { holds: CONTROL_SHEETS_HELD })
