// Centrifuged latex in the laboratory: a lot every few days since the beginning of last year, received, prepared and
// tested. The newest waits for its tests, the one before is half done.
import { LATEX_RECEIVE_LOG, LATEX_SAMPLES, TESTS_LATEX } from '#records/laboratory'
import type { LatexReceipt, LatexSample } from '#records/laboratory-samples'
import type { TestRow, TestSheet } from '#records/laboratory-sheets'
import { computeRow, LATEX_INDICATORS_CONFIG, type LatexIndicator, latexFlags } from '#chatluong/terms/core/indicators'
import { latexIndicators, latexTests, nextLatexNumber } from '#chatluong/sheets/core/latex'
import { addDays, today } from '#utils/dates'
import { round } from '#utils/numbers'
import { dice } from '#backend/seed/dice'
import type { SampleRecords } from '#backend/seed/index'

/**
 * Days from one lot to the next; the loop below counts back from `now` in these steps.
 */
const EVERY = 4
const people = ['Võ Thị Nghiệm', 'Mai Xuân Lộc']

/**
 * The readings draw from the caller's random stream, so one more or one fewer draw shifts every
 * value that follows.
 */
function reader(random: () => number) {
  // Three draws less 1.5 keep the value within one and a half widths of the middle and mostly
  // close to it: near(2, 0.1) lies between 1.85 and 2.15.
  const near = (middle: number, width: number) => middle + (random() + random() + random() - 1.5) * width
  // Two parallel weighings, m1/k1 and m2/k2. The dry weight is worked back from the wanted
  // percentage: 2 g wet at 62 percent gives about 1.24 g dry.
  const dried = (percent: number) =>
    Object.fromEntries(
      [1, 2].flatMap((nth) => {
        const wet = round(near(2, 0.1), 4)
        return [
          [`m${nth}`, wet],
          [`k${nth}`, round((wet * near(percent, 0.03)) / 100, 4)],
        ]
      }),
    )
  // TSC and DRC come from the same `solids`, 1.4 points apart, so the figures copied into the VFA
  // and KOH rows agree with the lot's own dry tests. `low` changes only the NH3_PH titration and
  // `poor` only MST.
  return (indicator: LatexIndicator, low: boolean, poor: boolean, solids: number): Record<string, number> => {
    const TSC = round(solids, 2)
    const DRC = round(solids - 1.4, 2)
    if (indicator === 'TSC') return dried(solids)
    if (indicator === 'DRC') return dried(solids - 1.4)
    if (indicator === 'NH3_PH')
      return {
        N: 0.1,
        m: round(near(5, 0.1), 4),
        V: round(near(low ? 7.2 : 20.6, 0.6), 2),
        pH: round(near(10.6, 0.2), 2),
      }
    if (indicator === 'VFA') return { N: 0.01, m: round(near(50, 0.2), 4), V: round(near(1.3, 0.3), 2), TSC, DRC }
    if (indicator === 'KOH') return { N: 0.5, m: round(near(81, 0.5), 4), V: round(near(9.5, 1), 2), TSC }
    if (indicator === 'MST') return { result: Math.round(near(poor ? 560 : 980, 90)) }
    return { result: Math.round(near(85, 15)) }
  }
}

export function latexLaboratory(now: string): SampleRecords {
  const random = dice(71)
  const read = reader(random)
  const records: SampleRecords = {}
  // Whole steps since 10 January of last year. For 2025-03-03 that is 418 days, so 104 steps and
  // 105 lots. Days are counted back from `now`, so the remainder falls at the start and the first
  // lot is dated 12 January.
  const count = Math.floor((Date.parse(now) - Date.parse(`${Number(now.slice(0, 4)) - 1}-01-10`)) / 86_400_000 / EVERY)
  for (let nth = 0; nth <= count; nth++) {
    const left = count - nth
    const day = addDays(now, -left * EVERY)
    const at = new Date(`${day}T02:00:00Z`)
    const low = nth % 5 === 4
    const grade = low ? 'Latex LA' : 'Zudor AD'
    const batchNM = `${low ? 'LA' : 'AD'}${String(nth + 1).padStart(3, '0')}`
    const batchPKN = nextLatexNumber(nth, new Set(), day)
    const tester = people[nth % 2]!
    records[`${LATEX_RECEIVE_LOG}/nhan-latex-${nth}`] = {
      receiveDate: day,
      latexType: grade,
      batchNM,
      volume: 18_000 + Math.floor(random() * 40) * 100,
      sender: 'Phạm Văn Tâm',
      receiver: tester,
      createdAt: at,
    } satisfies Omit<LatexReceipt, 'id'>
    // Viscosity is asked of every third lot; the sample's flags and the list of tests below both
    // read this, so they cannot disagree.
    const viscosity = nth % 3 === 0
    records[`${LATEX_SAMPLES}/mau-latex-${nth}`] = {
      sampleDate: day,
      prepDate: day,
      batchNM,
      batchPKN,
      grade,
      storage: `Kệ ${1 + (nth % 4)}`,
      preparer: tester,
      type: 'Latex',
      ...Object.fromEntries(latexTests.map(([flag]) => [flag, flag !== 'chkViscosity' || viscosity])),
      status: left === 0 ? 'pending' : left === 1 ? 'testing' : 'completed',
      result: null,
      createdAt: at,
    } satisfies Omit<LatexSample, 'id'>
    // Drawn once per lot, so all its tests describe the same latex.
    const poor = random() < 1 / 25
    const solids = 61.9 + random() * 0.5
    const done = latexIndicators.filter((key) => !latexFlags[key].includes('chkViscosity') || viscosity)
    // The newest lot gets no sheets, the one before it the first three of its tests, older ones
    // all; this matches the status on the sample.
    for (const indicator of left === 0 ? [] : left === 1 ? done.slice(0, 3) : done) {
      const row: TestRow = { lot: batchPKN, sampleNo: 1, grade, note: '', ...read(indicator, low, poor, solids) }
      computeRow(LATEX_INDICATORS_CONFIG[indicator], row)
      // Lots lie four days apart, so indicator and day are enough for a unique path and each sheet
      // holds a single row.
      records[`${TESTS_LATEX}/latex_${indicator}_${day.replaceAll('-', '')}`] = {
        indicator,
        testDate: day,
        rows: [row],
        tester,
        equipAssignments: [],
        createdAt: at,
        updatedAt: at,
      } satisfies Omit<TestSheet, 'id'>
    }
  }
  return records
}

export const sample = () => latexLaboratory(today())
