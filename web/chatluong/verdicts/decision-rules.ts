// How a lot's results are judged under each standard, and what the laboratory's tests can tell apart.
import { redraw } from '#components/screens'
import { LAB_SETTINGS, UNCERTAINTY_SETTINGS } from '#records/laboratory-plan'
import type {
  AllowableRange,
  DecisionDocument,
  DecisionRow,
  Standard,
  Uncertainty,
} from '#records/laboratory-standards'
import { serverTimestamp } from '#utils/db'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import {
  DEFAULT_ALLOWABLE_RANGE,
  DEFAULT_ALLOWABLE_RANGE_TCVN,
  DEFAULT_DECISION_RULES,
  DEFAULT_DECISION_RULES_TCVN,
  DEFAULT_UNCERTAINTY,
  shortLabels,
} from './core/standards-rules'
import { labSetting, readSettings, writeSettings } from '#chatluong/frame/setting'
import { activeStandard } from './standards'

/**
 * The defaults are shared by the whole module; a copy lets a form change its rows without changing
 * them. JSON is enough for this plain data.
 */
const copy = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value)) as Value

const rules: Record<Standard, ReturnType<typeof labSetting<DecisionRow[]>>> = {
  TCCS112: labSetting('qualityDecisionRules', () => copy(DEFAULT_DECISION_RULES)),
  TCVN3769: labSetting('qualityDecisionRulesTCVN', () => copy(DEFAULT_DECISION_RULES_TCVN)),
}
/**
 * Keyed by grade, unlike parameters below, which is one range for all grades.
 */
const widths = labSetting('qualityAllowableRange', () => copy(DEFAULT_ALLOWABLE_RANGE))
const parameters = labSetting('qualityAllowableRangeTCVN', () => copy(DEFAULT_ALLOWABLE_RANGE_TCVN))
const uncertainty = labSetting('qualityUncertaintySettings', () => copy(DEFAULT_UNCERTAINTY))

const documents: Record<Standard, string> = {
  TCCS112: `${LAB_SETTINGS}/decisionRules`,
  TCVN3769: `${LAB_SETTINGS}/decisionRulesTCVN`,
}

export async function loadDecisionRules() {
  // Both standards are read whichever is active, because the getters can be asked for either. One
  // failed read rejects the whole load.
  await Promise.all([
    readSettings(documents.TCCS112, ({ rules: ticked, allowableRange }: DecisionDocument) => {
      rules.TCCS112.take(ticked)
      widths.take(allowableRange as typeof widths.value | undefined)
    }),
    readSettings(documents.TCVN3769, ({ rules: ticked, allowableRange }: DecisionDocument) => {
      rules.TCVN3769.take(ticked)
      parameters.take(allowableRange as AllowableRange | undefined)
    }),
  ])
}

/**
 * The default is worked out at each call, so it follows a change of the active standard.
 */
export const getDecisionRules = (standard = activeStandard()) => rules[standard].value
/** Under the national standard the same for every grade. */
export const getAllowableRange = (grade: string, standard = activeStandard()): AllowableRange =>
  standard === 'TCVN3769' ? parameters.value : (widths.value[grade] ?? {})
export const allowableWidths = () => widths.value
export const uncertaintyNow = () => uncertainty.value

/**
 * The shape of range must fit the standard: one range for TCVN3769, a table by grade for TCCS112.
 * The casts below do not check it.
 */
export async function saveDecisions(
  standard: Standard,
  ticked: DecisionRow[],
  range: Record<string, AllowableRange> | AllowableRange,
) {
  const data = { rules: ticked, allowableRange: range, updatedAt: serverTimestamp() }
  // The write comes first: if it rejects, the rules and ranges in memory stay as they were.
  const stored = await writeSettings(documents[standard], data, `Đã lưu quy tắc ${shortLabels[standard]}!`)
  rules[standard].take(stored.rules)
  if (standard === 'TCVN3769') parameters.take(stored.allowableRange as AllowableRange)
  else widths.take(stored.allowableRange as typeof widths.value)
  // Called once the new values are taken, so that what is drawn next reads them.
  changed('standards')
  redraw()
}

/**
 * Hands out fresh copies and stores nothing; saveDecisions does that.
 */
export const defaultDecisions = (standard: Standard) =>
  standard === 'TCVN3769'
    ? { rules: copy(DEFAULT_DECISION_RULES_TCVN), range: copy(DEFAULT_ALLOWABLE_RANGE_TCVN) }
    : { rules: copy(DEFAULT_DECISION_RULES), range: copy(DEFAULT_ALLOWABLE_RANGE) }

/**
 * Stored figures lie over the defaults, so an indicator absent from the document has an
 * uncertainty of 0, which checksOf treats as no doubt.
 */
export const loadUncertaintySettings = () =>
  readSettings(UNCERTAINTY_SETTINGS, (stored) => uncertainty.take({ ...DEFAULT_UNCERTAINTY, ...stored }))

export async function saveUncertainty(values: Uncertainty) {
  uncertainty.take(await writeSettings(UNCERTAINTY_SETTINGS, values, 'Đã lưu độ không đảm bảo đo!'))
  redraw()
}

publish({ loadDecisionRules, getDecisionRules, getAllowableRange, loadUncertaintySettings })
