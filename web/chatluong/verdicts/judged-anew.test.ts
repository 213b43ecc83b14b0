/*
 * Fills a test backend with four lots and their CB sheets, loads both lists, and compares what
 * judgedAnewBy says under two changed dirt limits.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { SAMPLES, TESTS_SVR } from '#records/laboratory'
import { sampleList } from '#chatluong/samples/samples'
import { sheetLists } from '#chatluong/sheets/sheets'
import { addDays, addMonths, today } from '#utils/dates'
import { getAllowableRange, getDecisionRules } from './decision-rules'
import { judgedAnewBy } from './judged-anew'
import { gradeTable } from './standards'

test('who changes a limit reads how many lots it grades anew: not those that wait for results, nor those of years ago', async () => {
  const day = addDays(today(), -3)
  // Fourteen months lies beyond the twelve that judgedAnewBy looks back, so lot 4 is left out
  // though its 0.04 would fail too.
  const old = addMonths(today(), -14)
  const lot = (number: string, sampleDate = day, more = {}) => {
    const one = { batchPKN: number, batchNM: number, factory: 'A1', grade: 'SVR 5', sampleDate, prepDate: sampleDate }
    return { ...one, createdAt: new Date(), chkCB: true, qtyCB: 2, ...more }
  }
  const sheet = (testDate: string, results: Record<string, number>) => ({
    indicator: 'CB',
    testDate,
    createdAt: new Date(),
    rows: Object.entries(results).flatMap(([number, result]) =>
      [1, 2].map((sampleNo) => ({ lot: number, sampleNo, result })),
    ),
  })
  // Lot 3 needs five results and has two, so it is pending before and after and is not counted.
  await withBackend({
    [`${SAMPLES}/clean`]: lot('1'),
    [`${SAMPLES}/dirtier`]: lot('2'),
    [`${SAMPLES}/waits`]: lot('3', day, { qtyCB: 5 }),
    [`${SAMPLES}/old`]: lot('4', old),
    [`${TESTS_SVR}/now`]: sheet(day, { 1: 0.01, 2: 0.04, 3: 0.04 }),
    [`${TESTS_SVR}/then`]: sheet(old, { 4: 0.04 }),
  })
  await Promise.all([sampleList, sheetLists.SVR].map((list) => list.load()))
  // Only the SVR 5 limit changes; the rules and ranges stay those in force, so a difference can
  // come from nothing else.
  const by = (dirtMax: number) => {
    const specs = { ...gradeTable(), 'SVR 5': { ...gradeTable()['SVR 5'], dirtMax } }
    return judgedAnewBy({ specs, rules: getDecisionRules(), rangeOf: getAllowableRange })
  }
  // A reading of 0.04 still keeps 0.045. At 0.03 lot 2 fails while lot 1 with 0.01 stays, which
  // leaves one lot to name.
  expect(by(0.045)).toEqual([])
  expect(by(0.03)).toEqual(['SVR 5: 1 lô đạt hạng thành RỚT HẠNG'])
})
