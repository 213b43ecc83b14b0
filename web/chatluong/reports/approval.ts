// Who approves results: the testers of each indicator, who compiles quality reports and who approves them.
import { redraw } from '#components/screens'
import { APPROVAL_SETTINGS, type ApprovalSettings } from '#records/quality-reports'
import { currentEndpoint } from '#records/signing'
import { db, doc, runTransaction } from '#utils/db'
import { isDay } from '#utils/dates'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { settings } from '#utils/settings'
import { AUTO_REPORTS_FROM } from '#chatluong/terms/core/constants'
import { labSetting, readSettings } from '#chatluong/frame/setting'

const kept = labSetting<ApprovalSettings>('qualityApprovalConfig', () => ({
  strictIsolation: false,
  knvByIndicator: {},
  tkklUids: [],
  tpknUids: [],
  signEndpoint: settings.signingAddress,
  autoFrom: AUTO_REPORTS_FROM,
}))
/** Filled anew, never replaced. */
export const qualityApprovalConfig = kept.value

const people = (list: unknown) => (Array.isArray(list) ? [...new Set(list as string[])] : [])

/** What a stored document says; what it does not say, or says wrongly, stays as it is in `before`. */
export function readApproval(stored: Record<string, any>, before: ApprovalSettings): ApprovalSettings {
  const { strictIsolation, knvByIndicator, tkklUids, tpknUids, signEndpoint, autoFrom } = stored
  return {
    strictIsolation: strictIsolation === true,
    knvByIndicator: Object.fromEntries(
      Object.entries((knvByIndicator ?? {}) as object).map(([key, list]) => [key, people(list)]),
    ),
    tkklUids: people(tkklUids),
    tpknUids: people(tpknUids),
    signEndpoint: currentEndpoint((signEndpoint as string) || before.signEndpoint),
    autoFrom: isDay(autoFrom) ? autoFrom : before.autoFrom,
  }
}

const take = (read: ApprovalSettings) => kept.take(Object.assign(qualityApprovalConfig, read))

export async function loadQualityApprovalConfig() {
  await readSettings(APPROVAL_SETTINGS, (stored) => take(readApproval(stored, qualityApprovalConfig)))
  redraw()
}

/** Changes what is stored at that moment: two administrators do not undo each other's work. A refusal is thrown. */
export async function changeApproval(edit: (stored: ApprovalSettings) => void) {
  const changed = await runTransaction(db, async (transaction) => {
    const place = doc(db, APPROVAL_SETTINGS)
    const next = readApproval((await transaction.get(place)).data() ?? {}, qualityApprovalConfig)
    edit(next)
    transaction.set(place, next)
    return next
  })
  take(changed)
  redraw()
}

// ---- who is named there, for others; what the person may do, ask `me.may('quality.approve')`

const isIn = (list: readonly string[] | undefined) => !!list?.includes(me.id)
/** Of the indicator, else of any. */
const isIndicatorTester = (indicator?: string) =>
  indicator === undefined
    ? Object.values(qualityApprovalConfig.knvByIndicator).some(isIn)
    : isIn(qualityApprovalConfig.knvByIndicator[indicator])
const isReportCompiler = () => isIn(qualityApprovalConfig.tkklUids)
const isReportApprover = () => isIn(qualityApprovalConfig.tpknUids)

publish({
  qualityApprovalConfig,
  loadQualityApprovalConfig,
  _qcIsKnv: isIndicatorTester,
  _qcIsTkkl: isReportCompiler,
  _qcIsTpkn: isReportApprover,
})
declare module '#utils/modules' {
  interface Modules {
    qualityApprovalConfig: typeof qualityApprovalConfig
  }
}
