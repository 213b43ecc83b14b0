/*
 * Seeds a test backend with the laboratory records of 240 generated lots and checks that the
 * page's own code reaches the same verdicts and sample sizes as those records. The lists are
 * loaded only after the backend is in place, since the rules called later take no lists and work
 * on what is loaded. Year and number together then join three views of a lot: its sample, its
 * tracking record and its tested results.
 */
import { expect, test } from 'vitest'
import { laboratoryOf } from '#backend/chatluong/seed/wet-lab'
import { withBackend } from '#backend/testing'
import { SAMPLING_TRACKING } from '#records/laboratory'
import type { Tracking } from '#records/laboratory-plan'
import { quantityOf } from '#chatluong/terms/core/indicators'
import { lotKey, productionYear } from '#chatluong/terms/core/lot-identity'
import { getSampSizeTCVN } from '#chatluong/sampling/core/sampling-sizes'
import { sampleList, samples } from '#chatluong/samples/samples'
import { sheetLists } from '#chatluong/sheets/sheets'
import { testedLots } from '#chatluong/verdicts/tested-lots'
import { lotStatus } from '#chatluong/verdicts/verdict'
import { addDays } from '#utils/dates'
import { getCurrentInspectionMode, getPhaseForFactoryGrade, seasonList, trackingList } from './sampling-plan'
import { ruleList } from './sampling-quantities'

test('two calendar years of lots: each is judged by its own results, and steers the samples of later ones', async () => {
  // Three days apart, lot 121 falls on 2025-12-29 and lot 122 on 2026-01-01, so the years hold 121
  // and 119 lots.
  const lots = Array.from({ length: 240 }, (_, nth) => ({
    factory: 'A4',
    product: 'SVR10',
    batchNM: String(nth + 1),
    productionDate: addDays('2025-01-03', nth * 3),
    materialSource: 'congty',
    materialSuffix: '',
  }))
  const records = laboratoryOf(lots, '2027-01-31')
  await withBackend(records)
  const lists = [sampleList, sheetLists.SVR, trackingList, seasonList, ruleList]
  await Promise.all(lists.map((list) => list.load()))

  // Keys must have the form that lotKey gives, because the loop below finds the records by it.
  const stored = new Map(
    Object.entries(records)
      .filter(([path]) => path.startsWith(SAMPLING_TRACKING))
      .map(([, record]) => record as Tracking)
      .map((record) => [`${record.sampleDate!.slice(0, 4)}/${record.lotPKN}`, record]),
  )
  const tested = testedLots()
  const numbers = samples.filter((one) => productionYear(one) === '2026').map(({ batchPKN }) => Number(batchPKN))
  // Lots sharing a key would push a size below 240; the minimum of 1 proves that numbers start
  // again in 2026.
  expect([samples.length, stored.size, tested.size, Math.min(...numbers)]).toEqual([240, 240, 240, 1])

  const phases = new Map<string, number[]>()
  for (const sample of samples) {
    const key = lotKey(sample)
    const { factory, grade, materialSource, sampleDate } = sample
    const { phase, result } = stored.get(key)!
    const lot = tested.get(key)!
    // The key stands on both sides so that a failure names its lot.
    expect([key, lotStatus(lot, 'TCCS112') === 'A' ? 'A' : 'NA']).toEqual([key, result])
    // The national standard allows the same rubber more moisture.
    if (result === 'A') expect(lotStatus(lot, 'TCVN3769')).not.toBe('RH')
    expect([key, getPhaseForFactoryGrade(factory, grade, materialSource, sampleDate, key)]).toEqual([key, phase])
    const mode = phase === 1 ? 'normal' : getCurrentInspectionMode(factory, grade, materialSource, sampleDate, key)
    expect([key, sample[quantityOf('chkCB')]]).toEqual([key, getSampSizeTCVN('chkCB', phase!, mode)])
    const year = productionYear(sample)
    phases.set(year, [...(phases.get(year) ?? []), phase!])
  }
  // Both years began with full samples, and earned fewer.
  expect([...phases.values()].map((all) => [Math.min(...all), Math.max(...all)])).toEqual([
    [1, 2],
    [1, 2],
  ])
})
