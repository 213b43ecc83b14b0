// What the first tab shows: at once from the device, then from the server. It stands on the modules in `background`.
import { redraw } from '#components/screens'
import { type Modules, modules, publish } from '#utils/modules'
import { startToday } from './samples/sample-state'
import { _cacheHydrate } from './frame/device'
import { _enforceAppVersion } from './frame/version-gate'

/** For so long the tab is drawn again from memory alone. */
export const TAB0_CHO_MOI = 3 * 60_000
let lastLoad = 0

/** Calls a module's loader by its name, where there is one. The others do not wait for its failure. */
type Loader = {
  [Name in keyof Modules]: Modules[Name] extends () => Promise<unknown> ? Name : never
}[keyof Modules]
async function run(name: Loader) {
  try {
    await (modules[name] as (() => Promise<unknown>) | undefined)?.()
  } catch (error) {
    console.error(`Init ${name} error:`, error)
  }
}

const settings = [
  'loadSampleQtySettings',
  'loadSampleQtyRules',
  'loadSamplingSeasons',
  'loadMaterialSources',
  'loadUncertaintySettings',
  'loadDecisionRules',
  'loadActiveStandard',
  'loadStandardSpecs',
  'loadTestMethods',
  'loadBaleTypes',
  'loadWrapTypes',
  'loadPalletTypes',
  'loadQualityApprovalConfig',
] as const

let settled: Promise<unknown> | undefined
const loadSettings = () => (settled = Promise.all([_cacheHydrate(), ...settings.map(run)]))
/** Standards, rules and quantities: whatever tab is opened first, they are there before its figures. */
export const settingsLoaded = () => settled ?? loadSettings()

function paint(tracking = true) {
  modules._invalidateQualifiesLiveCache?.()
  modules.updateSVRStats?.()
  modules.updateSampleStats?.()
  modules.renderSampDashboard?.()
  if (tracking) modules.renderSampTracking?.()
  modules._applyAllSampleFilters?.()
  redraw()
}

export async function loadTab0(force = false) {
  void run('paintKpiFromPrecompute')
  if (!force && Date.now() - lastLoad < TAB0_CHO_MOI) return paint()
  startToday()
  await Promise.all([_enforceAppVersion(), loadSettings()])
  await new Promise((done) => setTimeout(done)) // the browser paints what is there

  modules.loadSampTrackingFromStorage?.()
  // The first three show their device copy before their first wait.
  const loads = [run('loadSamples'), run('loadLatexSamples'), run('loadTestsSVR')]
  paint()
  loads.push(run('loadSampTracking'), run('loadReceiveLog'), run('loadLatexReceiveLog'))
  void Promise.all(loads).then(() => {
    paint(false)
    void run('_autoRepairOnLoad')
    lastLoad = Date.now()
    setTimeout(() => void run('updateTrashBadge'), 1500)
  })
}

publish({ loadTab0 })
declare module '#utils/modules' {
  interface Modules {
    loadTab0: typeof loadTab0
  }
}
