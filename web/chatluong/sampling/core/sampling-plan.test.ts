/*
 * Checks the numbers behind the variables plan: code letters, acceptance constants, the verdict on
 * one indicator, the lots a new quantity touches and the advice on switching. The tests call the
 * functions directly, with small lots and records built on the spot. Sample sizes and grade limits
 * come from the real tables, so a changed table entry can break an expectation here.
 */
import { expect, test } from 'vitest'
import type { Tracking } from '#records/laboratory-plan'
import type { SvrSample } from '#records/laboratory-samples'
import { codeLetter, planLine } from './acceptability'
import { judgeSample, planForIndicator, SVR_LIMITS } from './lot-evaluation'
import { quantityRuleImpact } from './rule-impact'
import { switchingAdvice } from './switching'

test('the plan has a letter for each lot size, and is stricter when tightened', () => {
  // The ranges run from 2 to 150,000, so the sizes just outside them have no letter.
  expect([1, 2, 100, 150_001].map((size) => codeLetter(size, 'II'))).toEqual([undefined, 'B', 'F', undefined])
  const k = (method: 's' | 'sigma', mode: 'normal' | 'tight' | 'reduced') => planLine(method, 'F', '1.00', mode)
  // F takes 8 samples when the spread is known: 2.3263 − 1.6449/√8 is about 1.745.
  expect(k('sigma', 'normal').k).toBeCloseTo(2.3263 - 1.6449 / Math.sqrt(8), 4)
  expect(k('s', 'normal').k).toBeCloseTo(1.638, 3)
  expect(planLine('s', 'B', '1.00', 'normal').k).toBeCloseTo(1.13, 2)
  for (const method of ['s', 'sigma'] as const) {
    expect(k(method, 'tight').n).toBe(k(method, 'normal').n)
    // Tightened keeps n but takes z one step earlier, 2.4838 instead of 2.3263, which raises k;
    // reduced keeps z and has fewer samples, which lowers it.
    expect(k(method, 'tight').k!).toBeGreaterThan(k(method, 'normal').k!)
    expect(k(method, 'reduced').k!).toBeLessThan(k(method, 'normal').k!)
  }
  expect(planLine('s', 'F', 'x', 'normal').k).toBeNull()
})

test('an indicator is judged by the distance of its mean from the limits', () => {
  const [dirt] = SVR_LIMITS.SVRL!.indicators
  const mooney = SVR_LIMITS.SVRCV50!.indicators.at(-1)!
  // (0.02 − 0.012) / 0.002 is 4, just k, and equality passes.
  expect(judgeSample(dirt!, 0.012, 0.002, 4)).toEqual({ Q: '4,000', passed: true })
  // The mean is 5 from both 45 and 55, so 2.5 spreads on each side, and both must reach 2.6.
  expect(judgeSample(mooney, 50, 2, 2.6)).toEqual({ Q: '2,50 / 2,50', passed: false })
  expect(judgeSample(dirt!, 0.012, 0, 1)).toBeUndefined()
  // The mean is beyond the limit of 0.02, but without a k nothing can fail.
  expect(judgeSample(dirt!, 0.03, 0.002, null)?.passed).toBe(true)
  // In phase 2 only the spread of dirt is still estimated from the lot.
  expect([dirt!, mooney].map((one) => planForIndicator(one, 2, 'reduced'))).toMatchObject([
    { method: 's', n: 6 },
    { method: 'sigma', n: 4 },
  ])
})

test('what a new quantity makes of the lots that are there', () => {
  const lot = (batchNM: string, more: Partial<SvrSample> = {}): SvrSample => {
    return {
      id: batchNM,
      factory: 'A1',
      grade: 'SVR 5',
      batchNM,
      batchPKN: `1${batchNM}`,
      chkCB: true,
      sampleDate: '2026-05-02',
      ...more,
    }
  }
  // With the candidate below only 9 and 8 count: 7 is under its first number, 6 is from the year
  // before and 10 has no dirt test.
  const samples = [lot('9'), lot('8'), lot('7'), lot('6', { sampleDate: '2025-05-02' }), lot('10', { chkCB: false })]
  const impact = (qty: number) => {
    const candidate = {
      factory: 'A1',
      grade: 'SVR 5',
      source: '',
      indicator: 'chkCB',
      fromBatchNM: 8,
      fromDate: '2026-01-01',
    } as const
    const { affected, toShort, toOk } = quantityRuleImpact(
      { ...candidate, qty },
      samples,
      () => 6,
      ({ batchNM }) => (batchNM === '9' ? 6 : 4),
    )
    return [affected, toShort, toOk].map((lots) => lots.map(({ pkn }) => pkn))
  }
  // Both lots needed 6. Lot 19 has 6 results and becomes short of 13; lot 18, with 4, was short
  // already.
  expect(impact(13)).toEqual([['18', '19'], ['19'], []])
  // Now the 4 results of lot 18 are enough, while lot 19 stays complete.
  expect(impact(4)).toEqual([['18', '19'], [], ['18']])
  expect(impact(6)).toEqual([[], [], []])
})

test('the laboratory hears when the quality of a combination turns', () => {
  const records = (results: string, mode: Tracking['mode'] = 'normal') =>
    results.split('').map((result, at): Tracking => {
      return { id: `${at}`, lotPKN: `${at + 1}`, date: '2026-05-02', result: result === 'A' ? 'A' : 'NA', mode }
    })
  // Cuts each message at the first " (" or "! ", so the details after that are not compared.
  const said = (...[mode, list]: Parameters<typeof switchingAdvice>) =>
    switchingAdvice(mode, list).map(([text]) => text.split(/ \(|! /)[0])
  expect(said('normal', records('AxA'))).toEqual([])
  expect(said('tight', records('x'))).toEqual(['🔴 Thống kê: chất lượng đang ở mức Ngặt'])
  expect(said('normal', records('Axxx'))).toEqual(['🔴 3 lô NA liên tiếp'])
  expect(said('tight', records('xxxxx', 'tight'))).toEqual(['⛔ NGƯNG KIỂM TRA'])
  expect(said('normal', records('AA', 'reduced'))[0]).toContain('đang lấy mẫu giảm')
})
