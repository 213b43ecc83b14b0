import { expect, test } from 'vitest'
import type { CalibrationItem } from '#records/laboratory-calibration'
import { calibration, offeredInstruments, showYear, thisYear } from './instruments'

test('in January the instruments of the last list are offered until the new year has one', () => {
  const item = (id: string, year: number) => ({ id, year, tenThietBi: id }) as CalibrationItem
  const names = () => offeredInstruments().map(({ id }) => id)
  const year = thisYear()
  showYear(year)
  calibration.fill([item('oven', year - 1), item('scrapped', year - 2)])
  expect(names()).toEqual(['oven'])
  calibration.fill([...calibration.rows, item('new oven', year)])
  expect(names()).toEqual(['new oven'])
})
