/*
 * Draws the oven and the trough simulator into a bare page over a test backend and drives them as
 * a user would: by buttons, slider, mode and date. Both tests spy on `setInterval` before the
 * first drawing, so that the one-second tick can be called by hand instead of waited for. They
 * share the page, `batches`, `processing` and the published factory, which `afterAll` clears or
 * puts back.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { forget } from '#components/page/drawing'
import { drawNow } from '#components/screens'
import '#sanxuat/page'
import * as forms from './forms'
import { batches, processing } from './processing-state'
import { modules, publish } from '#utils/modules'
import { OvenSimulator } from '#sanxuat/drying/oven-simulator'
import { CanmuSimulator } from '#sanxuat/rolling/rolling-simulator'

const before = { currentFactory: modules.currentFactory }
afterAll(() => {
  for (const box of ['oven', 'troughs']) forget(box)
  // Emptied in place: the array is shared with the modules that import it.
  batches.length = 0
  Object.assign(processing, { date: '' })
  publish(before)
  vi.useRealTimers()
})

/**
 * Runs of white space become one space, so expectations do not hang on the line breaks of a
 * template.
 */
const text = (id: string) => document.getElementById(id)!.textContent!.replace(/\s+/g, ' ')
const press = (box: string, label: string | RegExp) =>
  [...document.querySelectorAll<HTMLElement>(`#${box} button`)]
    .find(({ textContent }) => textContent!.match(label))!
    .click()

/**
 * Without `timeOut` both fields of the way out are missing, as for a trolley still in the oven.
 */
const trolley = (trolleyNo: number, day: string, timeIn: string, timeOut = '') => ({
  trolleyNo,
  muongNos: [trolleyNo],
  dateIn: day,
  timeIn,
  ...(timeOut && { dateOut: day, timeOut }),
})
/**
 * `more` comes last and replaces whole fields: a `stageData` given there drops the drying data.
 */
const sheet = (day: string, trolleyDrying: unknown[], more = {}) => ({
  factory: 'A1',
  productionLine: 'MN1',
  date: day,
  prodDay: day,
  taodongDate: '2026-03-07',
  stageData: { say: { exitInterval: 10, trolleyDrying } },
  ...more,
})

test('the oven follows the sheets, and plays a past day on into the next one', async () => {
  // Only `Date` is faked and stands at 09:00; real timers go on, which `vi.waitFor` needs.
  vi.useFakeTimers({ now: new Date('2026-03-10T09:00:00+07:00'), toFake: ['Date'] })
  const { documents } = await withBackend({
    'productionLineRecords/a': sheet('2026-03-09', [trolley(1, '2026-03-09', '20:00', '23:00')]),
    'productionLineRecords/b': sheet('2026-03-10', [trolley(1, '2026-03-10', '06:00', '08:00')]),
  })
  const traced = vi.spyOn(forms, 'openLineRecordTrace').mockResolvedValue()
  publish({ currentFactory: 'A1' })
  document.body.innerHTML = '<div id="oven"></div>'
  const timers = vi.spyOn(globalThis, 'setInterval')
  await OvenSimulator.render('oven')
  const second = timers.mock.calls.find(([, every]) => every === 1000)![0] as () => void
  expect(text('oven')).toContain('⏱ 09:00 · 10/03/2026')
  // Both trolleys were out by 09:00, at 23:00 the day before and at 08:00, hence 0 of 24.
  expect(text('oven')).toContain('Lò 1 0/24 thùng · chu kỳ 10 phút · ra: 1')

  // Trolley 2 went in at 08:30 and has no way out, so the count becomes 1.
  const more = [trolley(1, '2026-03-10', '06:00', '08:00'), trolley(2, '2026-03-10', '08:30')]
  documents.commit([{ set: 'productionLineRecords/b', data: sheet('2026-03-10', more) }])
  await vi.waitFor(() => expect(text('oven')).toContain('1/24 thùng'))
  press('oven', '#2')
  document.querySelectorAll<HTMLElement>('#ovenSimMenu button')[1]!.click()
  expect(traced).toHaveBeenCalledWith('b', 2)

  await OvenSimulator.setMode('replay')
  await OvenSimulator.onDateChange('2026-03-09')
  expect(text('oven')).toContain('🕓 21:30 · 09/03/2026')
  // The slider counts minutes of the day: 1435 is 23:55. One tick adds 10, and 1445 is 00:05 of
  // the next day.
  OvenSimulator.onSlider(23 * 60 + 55)
  OvenSimulator.togglePlay()
  second()
  expect(text('oven')).toContain('🕓 00:05 · 10/03/2026')
  // On the day of the faked clock the same step stops at 23:59.
  OvenSimulator.onSlider(23 * 60 + 55)
  second()
  expect(text('oven')).toContain('🕓 23:59 · 10/03/2026')
  await OvenSimulator.setMode('live')
  // A tick after the box has gone must not throw.
  document.getElementById('oven')!.remove()
  second()
})

test('troughs of a day that the tables do not follow are read for it, and a failure is told', async () => {
  const rolled = [{ muong: 3, tgBatDau: '08:00', canDate: '2026-02-02' }]
  const canmu = { canmu: { params: { canmuChannels: rolled } } }
  await withBackend({
    'productionLineRecords/a': sheet('2026-02-02', [], { taodongDate: '2026-02-01', stageData: canmu }),
  })
  publish({ currentFactory: 'A1' })
  Object.assign(processing, { date: '2026-03-10' })
  batches.push({
    id: 'b',
    batchNo: 'H01/01_09/03/26',
    date: '2026-03-10',
    techParams: { channels: [{ muong: 7 }] },
  } as never)
  document.body.innerHTML = '<div id="troughs"></div>'
  const timers = vi.spyOn(globalThis, 'setInterval')
  await CanmuSimulator.render('troughs')
  expect(text('troughs')).toContain('7 H01/01 · chưa xong Tạo Đông')

  await CanmuSimulator.setMode('replay')
  const day = document.getElementById('canmuSimDate') as HTMLInputElement
  day.value = '2026-02-01'
  // Setting `value` by script raises no event, so the change is sent by hand.
  day.dispatchEvent(new Event('change'))
  await vi.waitFor(() => expect(text('troughs')).toMatch(/3 ?1 ?○ 08:00/))

  await withBackend({ 'productionLineRecords/a': sheet('2026-01-02', [], { taodongDate: '2026-01-01' }) }, { as: null })
  day.value = '2026-01-01'
  day.dispatchEvent(new Event('change'))
  await vi.waitFor(() => expect(text('troughs')).toContain('Không đọc được phiếu cán'))
  await CanmuSimulator.setMode('live')
  drawNow()
  document.getElementById('troughs')!.remove()
  for (const [run, every] of timers.mock.calls) if (every === 1000) (run as () => void)()
})
