// Attendance: the face enrolments.
import type { Rules } from './index'
import { mayWrite, staff } from './people'

export const rules: Rules = {
  /** Team leaders enrol their people, and their devices recognise them. */
  diemdanh_employees: { read: (ask) => !!staff(ask), write: mayWrite },
}
