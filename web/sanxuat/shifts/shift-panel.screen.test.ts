/*
 * Changes an end time in the panel, goes to another day and back, and then saves. The typed value
 * and its mark "chưa lưu" have to return with the day, and the save has to clear the mark and
 * store the new time. The day has two documents, so both are in the backend before the first
 * drawing.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow } from '#components/screens'
import '#sanxuat/page'
import { modules, publish } from '#utils/modules'
import { renderDailyShiftSchedule, saveDailyShiftSchedule } from './shift-panel'

const before = { currentFactory: modules.currentFactory, currentUser: modules.currentUser }
// The empty day hides the panel first; then the factory and the user of before come back.
afterAll(async () => {
  await renderDailyShiftSchedule('')
  publish(before)
})

test('a plan that was changed and not saved comes back with its day', async () => {
  // Offset 1 starts the shift a day after its batch: the batch of 6 March has it in the document
  // of 7 March.
  const shift = {
    code: 'SX-1',
    name: 'Ca 1',
    startTime: '06:00',
    endTime: '14:00',
    coagDate: '2026-03-06',
    dayOffset: 1,
  }
  const { documents } = await withBackend({
    'shiftSchedules/A1_2026-03-06': { factory: 'A1', date: '2026-03-06', lineSchedules: {} },
    'shiftSchedules/A1_2026-03-07': { factory: 'A1', date: '2026-03-07', lineSchedules: { muNuoc: [shift] } },
  })
  publish({ currentFactory: 'A1', currentUser: { id: 'tester', role: 'admin' } })
  document.body.innerHTML = '<div id="dailyShiftSchedule"></div>'
  const panel = document.getElementById('dailyShiftSchedule')!
  const end = () => {
    drawNow()
    return document.getElementById('schedEnd_muNuoc_0') as HTMLInputElement
  }
  await renderDailyShiftSchedule('2026-03-06')
  end().value = '13:30'
  for (const type of ['input', 'change']) end().dispatchEvent(new Event(type, { bubbles: true }))
  await renderDailyShiftSchedule('2026-03-05')
  drawNow()
  expect(panel.textContent).not.toContain('chưa lưu')
  await renderDailyShiftSchedule('2026-03-06')
  expect(end().value).toBe('13:30')
  expect(panel.textContent).toContain('chưa lưu')
  await saveDailyShiftSchedule()
  await vi.waitFor(() => {
    drawNow()
    expect(panel.textContent).not.toContain('chưa lưu')
  })
  expect(documents.get<any>('shiftSchedules/A1_2026-03-07').lineSchedules.muNuoc[0]).toMatchObject({ endTime: '13:30' })
})
