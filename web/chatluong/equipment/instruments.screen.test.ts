/*
 * Checks which instruments `offeredInstruments` gives around the turn of the year. The tests put
 * rows straight into `calibration` and devices into `equipment`, so nothing is loaded, and then
 * compare the names offered.
 */
import { expect, test } from 'vitest'
import type { CalibrationItem } from '#records/laboratory-calibration'
import { equipment, refill } from '#chatluong/frame/page'
import { instrumentsFor } from '#chatluong/sheets/core/equipment-rules'
import { thisYear } from '#utils/dates'
import { calibration, offeredInstruments, showYear } from './instruments'

test('in January the instruments of the last list are offered until the new year has one', () => {
  const item = (id: string, year: number) => ({ id, year, tenThietBi: id }) as CalibrationItem
  const names = () => offeredInstruments().map(({ id }) => id)
  const year = thisYear()
  showYear(year)
  // Only the latest earlier year is offered, so the row from two years ago stays out.
  calibration.fill([item('oven', year - 1), item('scrapped', year - 2)])
  expect(names()).toEqual(['oven'])
  calibration.fill([...calibration.rows, item('new oven', year)])
  expect(names()).toEqual(['new oven'])
})

test('while the new list is drawn up, testers find the instruments that they had in December', () => {
  const item = (soHieu: string, year: number, chiTieuSD?: string[]) =>
    ({ id: soHieu + year, year, soHieu, tenThietBi: soHieu, chiTieuSD }) as CalibrationItem
  const year = thisYear()
  showYear(year)
  const devices = [{ code: 'CB-01' }, { code: 'CB-02' }, { code: 'CB-03', status: 'broken' }, { code: 'CB-07' }]
  refill(equipment, devices.map((one) => ({ id: one.code, ...one })) as typeof equipment)
  const old = ['CB-01', 'CB-02', 'CB-03'].map((code) => item(code, year - 1, ['CB']))
  calibration.fill([...old, item('CB-07', year, ['CB']), item('CB-01', year)]) // one is new, one copied from the register
  // CB-01 has no tests in the new list and takes last year's; CB-02 is not listed yet but in use;
  // CB-03 is broken and left out.
  expect(instrumentsFor(offeredInstruments(), 'CB').sort()).toEqual(['CB-01', 'CB-02', 'CB-07'])
  // Last year's list was copied from the register, too.
  calibration.fill([item('CB-01', year - 2, ['CB']), item('CB-01', year - 1), item('CB-02', year, [])])
  // CB-01 takes its tests from two years back. The empty list of CB-02 is an answer, not a gap,
  // and stays.
  expect(instrumentsFor(offeredInstruments(), 'CB')).toEqual(['CB-01'])
  // One of them has got another number since.
  Object.assign(equipment[0]!, { code: 'CB-11', name: 'CB-01' })
  // Both rows lead to the same device, so last year's is not offered beside the new one.
  calibration.fill([...old, { ...item('CB-11', year), tenThietBi: 'CB-01' }])
  expect(instrumentsFor(offeredInstruments(), 'CB').sort()).toEqual(['CB-01', 'CB-02'])
})
