// The carbon footprint of 2025, and who works on it.
import { PERSONNEL } from '#records/personnel'
import { USER_ROLES } from '#records/rights'
import { companyDocuments } from '#nortanegreen/company-data'
import type { CarbonRole } from '#nortanegreen/rights'
import type { SampleRecords } from './index'

const roles: Record<string, CarbonRole> = { admin: 'QUAN_TRI', vanphong: 'NHAP_LIEU' }

export function sample(): SampleRecords {
  const records: SampleRecords = companyDocuments()
  // The same role goes into the rights and into the copy kept with the person, so the two agree.
  // Each record holds a single field and has to be merged, or it would replace the rest of what
  // stands there.
  for (const [uid, role] of Object.entries(roles)) {
    const grant = { nortanegreen: { roles: [role], departments: [] } }
    records[`${USER_ROLES}/${uid}`] = { appRoles: grant }
    records[`${PERSONNEL}/${uid}`] = { appRolesCache: { nortanegreen: { roles: [role] } } }
  }
  return records
}
