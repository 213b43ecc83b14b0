// What every figure rests on: standards, decision rules, quantities and catalogs. They are read once, whatever tab opens first.
import { loadTestMethods } from './catalogs/test-methods'
import { baleList, palletList, wrapList } from './catalogs/packing-types'
import { refuseOldVersion } from './frame/version-gate'
import { loadQualityApprovalConfig } from './reports/approval'
import { loadMaterialSources } from './samples/sources'
import { loadSamplingSeasons } from './sampling/sampling-plan'
import { loadSampleQtyRules, loadSampleQtySettings } from './sampling/sampling-quantities'
import { loadDecisionRules, loadUncertaintySettings } from './verdicts/decision-rules'
import { loadActiveStandard, loadStandardSpecs } from './verdicts/standards'

/** A failure holds up nobody else. */
export async function tryLoading(load: () => unknown) {
  try {
    await load()
  } catch (error) {
    console.error('Init error:', error)
  }
}

const settings = [
  loadSampleQtySettings,
  loadSampleQtyRules,
  loadSamplingSeasons,
  loadMaterialSources,
  loadUncertaintySettings,
  loadDecisionRules,
  loadActiveStandard,
  loadStandardSpecs,
  loadTestMethods,
  baleList.load,
  wrapList.load,
  palletList.load,
  loadQualityApprovalConfig,
]

let settled: Promise<unknown> | undefined
let mayWork: Promise<void> | undefined
let readAt = 0
/** Reads them again, unless that was less than so many ms ago. Fails on a page that is too old: then nothing goes on. */
export function loadSettings(young = 0) {
  if (settled && Date.now() - readAt < young) return settled
  readAt = Date.now()
  mayWork = refuseOldVersion()
  settled = Promise.all([mayWork, ...settings.map(tryLoading)])
  settled.catch(() => {}) // who waits for it hears it
  return settled
}
/** Is the page young enough? Known before the settings are. */
export const pageAllowed = () => mayWork
export const settingsLoaded = () => settled ?? loadSettings()
