// Who may see land-use planning, and watch the teams in the field.
import { COL, type ViewGrant } from '#records/garden'
import type { SampleRecords } from '#backend/seed/index'

export const sample = (): SampleRecords => ({
  [`${COL.rights}/quyen_quyhoach`]: { users: [], phongban: ['ke-hoach'] } satisfies ViewGrant,
  [`${COL.rights}/quyen_giamsat`]: {
    users: ['admin', 'giamsat', 'doitruong'],
    phongban: ['ky-thuat'],
  } satisfies ViewGrant,
})
