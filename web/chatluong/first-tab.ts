// What the first tab shows: at once from the device, then from the server.
import { redraw } from '#components/screens'
import { goesFirst, whenIdle } from '#utils/page/idle'
import { publish } from '#utils/modules'
import { paintKpiFromPrecompute, updateSampleStats } from './samples/sample-figures'
import { behindDay } from './samples/day-first'
import { loadReceiveLog } from './samples/sample-receive'
import { startToday } from './samples/sample-state'
import { latexSampleList, loadLatexReceiveLog, loadLatexSamples, loadSamples, sampleList } from './samples/samples'
import { forgetPlan, loadSampTracking, loadSampTrackingFromStorage } from './sampling/sampling-plan'
import { repairOncePerSession } from './sampling/sampling-repair'
import { tryLoading, loadSettings, pageAllowed } from './settings-loaded'
import { loadTestsSVR } from './sheets/sheets'
import { updateTrashBadge } from './trash/trash-badge'
import { updateSVRStats } from './verdicts/verdict-year'

/** For so long the tab is drawn again from memory alone. */
export const TAB0_CHO_MOI = 3 * 60_000
/** So long a slow network is left to the sample book, ms. */
const TIMEOUT_MS = 6000
/** On a slow network the device's copy comes before the server's answer for the day, ms. */
const DEVICE_COPY_MS = 500
let lastLoad = 0

function paint() {
  forgetPlan()
  updateSVRStats()
  updateSampleStats()
  redraw()
}

export async function loadTab0(force = false) {
  void tryLoading(paintKpiFromPrecompute)
  if (!force && Date.now() - lastLoad < TAB0_CHO_MOI) return paint()
  startToday()
  await Promise.race([behindDay(), new Promise((done) => setTimeout(done, DEVICE_COPY_MS))])
  void sampleList.showCopy()
  void latexSampleList.showCopy()
  await behindDay()
  const settings = loadSettings(force ? 0 : TAB0_CHO_MOI)
  await pageAllowed()
  // The sheets' large answer would hold theirs up.
  const loads = [loadSamples, loadLatexSamples].map(tryLoading)
  goesFirst(Promise.all(loads))
  await settings
  await new Promise((done) => setTimeout(done)) // the browser paints what is there
  void loadSampTrackingFromStorage()
  paint()
  const samplesThere = Promise.race([loads[0], new Promise((done) => setTimeout(done, TIMEOUT_MS))])
  loads.push(samplesThere.then(() => whenIdle(500)).then(() => tryLoading(loadTestsSVR)))
  loads.push(samplesThere.then(() => tryLoading(loadSampTracking)))
  loads.push(...[loadReceiveLog, loadLatexReceiveLog].map(tryLoading))
  void Promise.all(loads).then(() => {
    paint()
    void tryLoading(repairOncePerSession)
    lastLoad = Date.now()
    setTimeout(() => void tryLoading(updateTrashBadge), 1500)
  })
}

publish({ loadTab0 })
