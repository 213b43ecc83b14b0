// What quantities and verdicts rest on, as the server has it. Nobody writes by a list that could not be read.
import { areSettingsMissed } from '#chatluong/frame/setting'
import { loadPublishedLots } from '#chatluong/reports/report-locks'
import { loadSettings, settingsLoaded } from '#chatluong/settings-loaded'
import { loadSamples, sampleList } from '#chatluong/samples/samples'
import { loadTestsSVR, sheetLists } from '#chatluong/sheets/sheets'
import { forgetPlan, loadSamplingSeasons, loadSampTracking, seasonList, trackingList } from './sampling-plan'
import { loadSampleQtyRules, ruleList } from './sampling-quantities'

/** Limits and rules that were read a moment ago are those of the server, ms. */
const MAX_AGE_MS = 5000

/** False when something is missing. `again`: a page that is open since the morning asks for what changed since. */
export async function planLoaded({ again = false } = {}) {
  const lists = [
    [sampleList, loadSamples],
    [sheetLists.SVR, loadTestsSVR],
    [trackingList, loadSampTracking],
    [seasonList, loadSamplingSeasons],
    [ruleList, loadSampleQtyRules],
  ] as const
  const old = new Set(lists.flatMap(([list]) => (again && list.fresh ? list.name : [])))
  const read = async ([list, load]: (typeof lists)[number]) => (list.fresh && !old.has(list.name)) || load()
  const settings = again || areSettingsMissed() ? loadSettings(MAX_AGE_MS) : settingsLoaded()
  await read(lists[0]) // the others' answers are large, and would hold up the samples, which are shown first
  const published = loadPublishedLots().catch(() => undefined)
  await Promise.all([settings, ...lists.slice(1).map(read)])
  if (again) forgetPlan() // by other limits other lots qualify
  return !!(await published) && !areSettingsMissed() && lists.every(([list]) => list.fresh && !(again && list.problem))
}
