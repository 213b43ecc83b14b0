// Who compiles and approves quality reports in the sample company.
import { APPROVAL_SETTINGS, type ApprovalSettings } from '#records/quality-reports'
import { addDays, today } from '#utils/dates'
import { settings } from '#utils/settings'
import type { SampleRecords } from '#backend/seed/index'

/**
 * Names kiemnghiem and nv0017 in the approval settings by the same ids the personnel records use,
 * takes the signing address from the settings, and starts autoFrom 14 days back.
 */
export const sample = (): SampleRecords => ({
  [APPROVAL_SETTINGS]: {
    strictIsolation: false,
    knvByIndicator: {},
    tkklUids: ['kiemnghiem'],
    tpknUids: ['nv0017'],
    signEndpoint: settings.signingAddress,
    autoFrom: addDays(today(), -14),
  } satisfies ApprovalSettings,
})
