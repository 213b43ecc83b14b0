// The carbon footprint of 2025, and who works on it (granted in `roles.ts`).
import { PERSONNEL } from '#records/personnel'
import { companyDocuments } from '#nortanegreen/company-data'
import type { CarbonRole } from '#nortanegreen/rights'
import type { SampleRecords } from '#backend/seed/index'

const grant = (role: CarbonRole) => ({ appRolesCache: { nortanegreen: { roles: [role] } } })

export const sample = (): SampleRecords => ({
  ...companyDocuments(),
  [`${PERSONNEL}/vanphong`]: grant('QUAN_TRI'),
  [`${PERSONNEL}/sanxuat`]: grant('NHAP_LIEU'),
})
