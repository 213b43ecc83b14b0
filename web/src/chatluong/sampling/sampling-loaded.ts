// What quantities and verdicts rest on, as the server has it. Nobody writes by a list that could not be read.
import { settingsLoaded } from '#src/chatluong/settings-loaded'
import { loadSamples, sampleList } from '#src/chatluong/samples/samples'
import { loadTestsSVR, sheetLists } from '#src/chatluong/sheets/sheets'
import { loadSamplingSeasons, loadSampTracking, seasonList, trackingList } from './sampling-plan'
import { loadSampleQtyRules, ruleList } from './sampling-quantities'

/** False when something is missing. `again`: a page that is open since the morning asks for what changed since. */
export async function planLoaded({ again = false } = {}) {
  await settingsLoaded()
  const lists = [
    [sampleList, loadSamples],
    [sheetLists.SVR, loadTestsSVR],
    [trackingList, loadSampTracking],
    [seasonList, loadSamplingSeasons],
    [ruleList, loadSampleQtyRules],
  ] as const
  await Promise.all(lists.map(async ([list, load]) => (!again && list.fresh) || load()))
  return lists.every(([list]) => list.fresh && !(again && list.problem))
}
