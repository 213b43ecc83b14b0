// What quantities and verdicts rest on, as the server has it. Nobody writes by a list that could not be read.
import { settingsLoaded } from '#src/chatluong/first-tab'
import { loadSamples, sampleList } from '#src/chatluong/samples'
import { loadTestsSVR, sheetLists } from '#src/chatluong/sheets'
import { loadSamplingSeasons, loadSampTracking, seasonList, trackingList } from './plan'
import { loadSampleQtyRules, ruleList } from './quantities'

/** False when something is missing. */
export async function planLoaded() {
  await settingsLoaded()
  const lists = [
    [sampleList, loadSamples],
    [sheetLists.SVR, loadTestsSVR],
    [trackingList, loadSampTracking],
    [seasonList, loadSamplingSeasons],
    [ruleList, loadSampleQtyRules],
  ] as const
  await Promise.all(lists.map(async ([list, load]) => list.fresh || load()))
  return lists.every(([list]) => list.fresh)
}
