/*
 * Checks the compliance rules as pure functions from input to result: verdicts on plots, lot
 * properties read from map files, chain of custody, weights and labels. The cutoff year is the one
 * state they share, held in the module, so it is put back after each test.
 */
import { afterEach, expect, test } from 'vitest'
import { EudrCompliance as rules } from './compliance'

afterEach(() => rules.setCutoffYear(rules.DEFAULT_CUTOFF_YEAR))

test('the screening alone decides on a plot; year and certificate only inform', () => {
  const told = (plot: object) => {
    const { status, risk, reasons } = rules.classifyPlot(plot)
    return [status, risk, reasons[0]!.vi]
  }
  expect(told({ whispRisk: 'high', year: 2015, certificate: 'PEFC' })).toEqual([
    'non_compliant',
    'high',
    '🛰️ Whisp: nghi mất rừng sau 31/12/2020 — cần xác minh · trồng 2015',
  ])
  expect(told({ whispRisk: 'low', year: '2022-05' })).toEqual([
    'compliant',
    'low',
    '🛰️ Whisp: rủi ro thấp, không mất rừng sau 2020 · trồng 2022',
  ])
  expect(told({ whispRisk: '', certificate: 'CS' })).toEqual([
    'pending',
    'medium',
    'Cần xác minh: chưa kiểm Whisp · chứng chỉ CS',
  ])
  rules.setCutoffYear('2021')
  // Each is refused, so 2021 stays: 1999 is below 2000, the text becomes NaN, '' and null become
  // 0, and 2020.5 is not whole.
  for (const wrong of [1999, 'năm nay', '', 2020.5, null]) rules.setCutoffYear(wrong)
  expect(told({ whispRisk: 'high' })[2]).toContain('31/12/2021')
})

test('lots are read under old and new keys of the map', () => {
  expect(rules.readLotProps({ MALO: 'VA-1-2007', NAMCAO: 2015, DIENTICH: '12,5', name: 'x' })).toMatchObject({
    lotId: 'VA-1-2007',
    lotName: 'x',
    area: 12.5,
    namCao: 2015,
    year: null,
    status: 'KD',
  })
  const stage = (properties: object | null) => rules.readLotProps(properties as Record<string, unknown>).status
  expect(stage({ Malo: 'a', Namtrong: 2019 })).toBe('KTCB')
  expect(stage({ Hientrangvuoncay: 'kd' })).toBe('KD')
  // The key "year" fills the planting year, but only the spellings of Namtrong make a lot KTCB.
  expect(stage({ year: 2019 })).toBe('')
  expect(stage(null)).toBe('')
})

test('chain of custody, dry weight and labels', () => {
  // Blank certificates are not counted, and lower-case 'pefc' is not a valid one.
  const classes = [['PEFC', 'PEFC'], ['PEFC', 'CS', ''], ['pefc'], []].map(rules.deriveCoc)
  expect(classes).toEqual(['PEFC', 'CS', null, null])
  expect([rules.dryKg(1000, 32.5), rules.yieldPct(1000, 955), rules.yieldPct(0, 5)]).toEqual([325, 95.5, 0])
  // Every object inherits "constructor"; the tables are asked for own keys only, so it falls back
  // to pending.
  expect([rules.statusLabel('constructor'), rules.statusLabel('compliant', 'en')]).toEqual([
    'Cần xác minh',
    'Compliant',
  ])
})
