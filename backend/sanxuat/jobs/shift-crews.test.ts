/*
 * Swaps the crews of two shifts in a plan by two successive updates and checks which sheets
 * follow. Sheets follow by the date and factory of the plan and by their own shift, so one of the
 * next day keeps its crew, and one without a crew gets none.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'

test('crews that swapped stand in the sheets of their shifts once the plan is put right', async () => {
  const shift = (code: string, crew: string) => ({ code, crew, coagDate: '2026-12-30' })
  const plan = (...muNuoc: object[]) => ({ factory: 'A1', date: '2026-12-31', lineSchedules: { muNuoc } })
  const sheet = (code: string, crew?: string, shiftStartDate = '2026-12-31') => ({
    factory: 'A1',
    lineGroup: 'muNuoc',
    shift: code,
    crew,
    shiftStartDate,
    taodongDate: '2026-12-30',
  })
  const { documents } = await withBackend({
    'shiftSchedules/A1_2026-12-31': plan(shift('SX-1', 'A'), shift('SX-3', 'C')),
    'productionLineRecords/day': sheet('SX-1', 'A'),
    'productionLineRecords/night': sheet('SX-3', 'C'),
    'productionLineRecords/campaign': sheet('SX-1'),
    'productionLineRecords/next': sheet('SX-1', 'A', '2027-01-01'),
  })
  // The night shift goes out of the plan and comes back with another crew.
  documents.update('shiftSchedules/A1_2026-12-31', plan(shift('SX-1', 'B')))
  // While SX-3 was out of the plan, its sheet kept C, as there was no crew to give it; now it
  // takes A.
  documents.update('shiftSchedules/A1_2026-12-31', plan(shift('SX-1', 'B'), shift('SX-3', 'A')))
  const crews = ['day', 'night', 'next', 'campaign'].map((id) => documents.get<any>(`productionLineRecords/${id}`).crew)
  expect(crews).toEqual(['B', 'A', 'A', undefined])
})
