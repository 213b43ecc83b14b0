/*
 * Drives a line record's form the way a person would, against a test backend, and checks what ends
 * up in the stored documents. A test hands `withBackend` its plans and records, opens a record at
 * a stage, fills in fields, presses buttons, saves, and reads the document again; the last one
 * calls `ovenRunOf` directly with plain objects. The imports without names are there for what
 * loading them sets up. The form, `processing`, `lineRecords` and `told` are shared by the tests,
 * so the hooks clear them.
 */
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import type { DryingTrolley } from '#records/line-records'
import '#sanxuat/page'
import '#sanxuat/stages'
import { clearForm, setField } from '#sanxuat/processing/form-state'
import { lineRecords, processing } from '#sanxuat/processing/processing-state'
import '#sanxuat/processing/processing'
import '#sanxuat/lines/line-form'
import { collectTrolleyData } from '#sanxuat/crumbing/crumbing-section'
import { ovenRunOf } from './oven-ops'
import { modules, publish } from '#utils/modules'

/**
 * The night shift SX-3 begins on this day at 22:00, so its record below carries the next day as
 * `date` and this one as `shiftStartDate`.
 */
const day = '2026-03-06'
/**
 * Taken while the module loads, before `beforeAll` publishes its own values, so that `afterAll`
 * can put these back.
 */
const before = {
  currentFactory: modules.currentFactory,
  currentUser: modules.currentUser,
  showToast: modules.showToast,
}
const told: string[] = []

/**
 * 'SX-3 22:00 06:00' becomes code SX-3, name Ca 3, start 22:00 and end 06:00; the name takes the
 * last character of the code.
 */
const shifts = ['SX-1 06:00 14:00', 'SX-2 14:00 22:00', 'SX-3 22:00 06:00'].map((shift) => {
  const [code, startTime, endTime] = shift.split(' ')
  return { code, name: `Ca ${code!.at(-1)}`, startTime, endTime }
})
/**
 * `more` is spread last and so replaces the defaults: the night test overrides `shiftStartDate`
 * and `taodongDate` this way.
 */
const record = (line: string, shift: string, date: string, more: object) => ({
  factory: 'A1',
  productionLine: line,
  lineGroup: 'muNuoc',
  date,
  shiftStartDate: day,
  taodongDate: '2026-03-05',
  shift,
  recordCode: `${line}-${shift}`,
  currentStage: 'say',
  status: 'processing',
  muongNumbers: [1, 2],
  linkedBatches: [],
  ...more,
})
const filled = (...numbers: number[]) => ({
  taohat: { params: { trolleys: numbers.map((trolleyNo) => ({ trolleyNo, muongNo: 1, xhTime: '06:30' })) } },
})
const plan = { factory: 'A1', lineSchedules: { muNuoc: shifts } }
const documents = {
  'shiftSchedules/A1_2026-03-06': { ...plan, date: day },
  'shiftSchedules/A1_2026-03-07': { ...plan, date: '2026-03-07' },
  'productionLineRecords/one': record('MN1', 'SX-3', '2026-03-07', { stageData: filled(1, 2, 3) }),
  'productionLineRecords/two': record('MN1', 'SX-1', day, { stageData: filled(11, 12) }),
}

beforeAll(() => {
  publish({
    currentFactory: 'A1',
    currentUser: { id: 'tester', role: 'admin', hoTen: 'Nguyễn Thị Ca' },
    showToast: (text: string) => void told.push(text),
  })
  Object.assign(processing, { date: '2026-03-07', workspace: 'muNuoc' })
})
afterEach(() => {
  document.querySelector<HTMLElement>('#batchModal .btn-close')?.click()
  clearForm()
  // Emptied in place: `showToast` pushes into this very `told`, and `lineRecords` belongs to
  // another module.
  lineRecords.length = told.length = 0
  modules._invalidateSchedDoc?.()
})
afterAll(() => {
  Object.assign(processing, { date: '', workspace: '' })
  publish(before)
})

const press = (selector: string) => document.querySelector<HTMLElement>(selector)!.click()
function enter(selector: string, value: string) {
  const input = document.querySelector<HTMLInputElement>(selector)!
  input.value = value
  input.dispatchEvent(new Event('input', { bubbles: true }))
  input.dispatchEvent(new Event('change', { bubbles: true }))
}
/**
 * Resolves in a task after the next animation frame, so that a redraw queued for that frame is in
 * the page before the test looks for its rows.
 */
const drawn = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)))

test('a night of drying: trolleys of the crumbing, times at the interval, shifts, days, and one oven for two records', async () => {
  const backend = await withBackend(documents)
  const stored = (id: string) => backend.documents.get(`productionLineRecords/${id}`) as any
  await modules.editLineRecordAtStage!('one', 'say')
  press('#btnFillTrolleys')
  expect(told).toEqual(['Thêm 3 thùng mới (giữ nguyên 0 thùng cũ)'])
  for (const [id, value] of Object.entries({ ovenStartTime: '22:00', ovenReadyTime: '22:40', exitInterval: '10' }))
    setField(id, value)
  setField('paramSoThungTrongLo', 24)
  await drawn()
  // Only the first entry is typed; the button reckons the rest. At an interval of 10 minutes the
  // next trolleys enter at 00:00 and 00:10, and 24 places times 10 minutes make 240 minutes in the
  // oven, so 23:50 leaves at 03:50.
  enter('[data-trolley="1"] [id^=dryIn]', '2350')
  press('#btnExitTimes')
  await drawn()
  await modules.saveLineRecord!()
  const trolleys: DryingTrolley[] = stored('one').stageData.say.trolleyDrying
  expect(trolleys.map(({ timeIn, timeOut }) => `${timeIn} ${timeOut}`)).toEqual([
    '23:50 03:50',
    '00:00 04:00',
    '00:10 04:10',
  ])
  // The shift began at 22:00 on the 6th. An entry at 00:00 lies before that minute of the day, so
  // `daysOf` counts it to the 7th, while the first trolley's 23:50 stays on the 6th.
  expect(trolleys[1]).toMatchObject({
    trolleyNo: 2,
    muongNos: [1],
    xhTime: '06:30',
    dateIn: '2026-03-07',
    dateOut: '2026-03-07',
    ngaySanXuat: '2026-03-07',
    raLoCa: 'SX-3',
    shiftIn: { code: 'SX-3', name: 'Ca 3', resolved: true },
  })
  expect(trolleys[0]!.dateIn).toBe(day)
  expect(stored('one').stageData.say).toMatchObject({ ovenId: 'LO1', shiftOut: { code: 'SX-3' } })
  // The id joins the oven, the day the shift began and `taodongDate`. Records one and two agree in
  // all three, which is why they share this document.
  const oven = 'ovenDailyOps/LO1_2026-03-06__2026-03-05'
  expect(backend.documents.get(oven)).toMatchObject({ factoryId: 'A1', ovenStartTime: '22:00', exitInterval: 10 })

  // A colleague corrects a trolley while the form is open, and an older sheet names no shifts.
  const older = trolleys.map(({ shiftIn: _in, shiftOut: _out, ...trolley }) => trolley)
  const write = (trolleyDrying: unknown) =>
    backend.documents.commit([
      { update: 'productionLineRecords/one', data: { 'stageData.say.trolleyDrying': trolleyDrying } },
    ])
  write(older)
  press('#batchModal .btn-close')
  await modules.editLineRecordAtStage!('one', 'say')
  // The form was opened on the older list and does not know this change to trolley 3. Saving
  // trolley 1 must not bring back the old 04:10.
  write(older.map((trolley) => (trolley.trolleyNo === 3 ? { ...trolley, timeOut: '05:10', note: 'sửa' } : trolley)))
  enter('#ovenReadyTime', '22:40')
  enter('[data-trolley="1"] [id^=dryOut]', '0340')
  await modules.saveLineRecord!()
  const both = stored('one').stageData.say.trolleyDrying
  // 03:40 is earlier than the entry at 23:50, so the exit falls on the day after `dateIn`.
  expect(both[0]).toMatchObject({ timeOut: '03:40', dateOut: '2026-03-07' })
  expect(both[2]).toMatchObject({ timeOut: '05:10', note: 'sửa' })

  // The sheet of the day's first shift, in the same run, finds its times, and changes only what it knows better.
  press('#batchModal .btn-close')
  await modules.editLineRecordAtStage!('two', 'say')
  expect(document.querySelector<HTMLInputElement>('#ovenReadyTime')!.value).toBe('22:40')
  enter('#ovenShutdownTime', '05:30')
  // The stored ready time moves to 22:50 after the form has read 22:40. Writing back the untouched
  // 22:40 would undo that, so the save may change only the shutdown time typed here.
  backend.documents.commit([{ set: oven, data: { ...backend.documents.get(oven), ovenReadyTime: '22:50' } }])
  await modules.saveLineRecord!()
  expect(backend.documents.get(oven)).toMatchObject({ ovenReadyTime: '22:50', ovenShutdownTime: '05:30' })
})

test('a night that ends on a day with other shifts keeps its own for the trolleys that leave after midnight', async () => {
  const [begun, ended] = ['2026-04-09', '2026-04-10']
  // By this plan 01:20 belongs to SX-2. The plan of the day on which the night ends would put the
  // same time into SX-3, so the result tells which plan was asked.
  const twoShifts = [
    { code: 'SX-1', name: 'Ca 1', startTime: '06:00', endTime: '18:00' },
    { code: 'SX-2', name: 'Ca 2', startTime: '18:00', endTime: '06:00' },
  ]
  const say = { trolleyDrying: [{ trolleyNo: 1, timeIn: '21:10', dateIn: begun, muongNos: [1] }] }
  const dates = { shiftStartDate: begun, taodongDate: '2026-04-08' }
  const backend = await withBackend({
    [`shiftSchedules/A1_${begun}`]: { factory: 'A1', date: begun, lineSchedules: { muNuoc: twoShifts } },
    [`shiftSchedules/A1_${ended}`]: { ...plan, date: ended },
    'productionLineRecords/night': record('MN1', 'SX-2', ended, { ...dates, stageData: { say } }),
  })
  await modules.editLineRecordAtStage!('night', 'say')
  await drawn()
  enter('[data-trolley="1"] [id^=dryOut]', '0120')
  await modules.saveLineRecord!()
  const [trolley] = (backend.documents.get('productionLineRecords/night') as any).stageData.say.trolleyDrying
  expect(trolley).toMatchObject({ dateOut: ended, shiftOut: { code: 'SX-2' }, raLoCa: 'SX-2' })
})

test('crumbing numbers its trolleys after all shifts of the latex, also those of another production day', async () => {
  const backend = await withBackend({
    ...documents,
    'productionLineRecords/day': record('MN1', 'SX-1', day, { stageData: filled(4, 5) }),
  })
  await modules.editLineRecordAtStage!('one', 'taohat')
  press('#btnAddTrolley')
  press('#btnAddTrolley')
  const numbers = () => collectTrolleyData()!.map(({ trolleyNo }) => trolleyNo)
  // 4 and 5 are taken by the record `day`, 11 and 12 by `two`, so the added trolleys get 6 and 7,
  // the first free numbers after 3.
  expect(numbers()).toEqual([1, 2, 3, 6, 7])
  backend.documents.commit([
    {
      set: 'productionLineRecords/day',
      data: record('MN1', 'SX-1', day, { stageData: filled(4, 5, 6) }),
    },
  ])
  // 6 was free when the form gave it out, but the record `day` has taken it since, so the clash
  // shows at saving. With 8 in the fourth row the save goes through, and the rows keep their order
  // unsorted.
  await expect(modules.saveLineRecord!()).rejects.toThrow('Thùng 6 đã có trong phiếu khác')
  enter('#trolleyTable tbody tr:nth-child(4) select', '8')
  await modules.saveLineRecord!()
  const stored = backend.documents.get('productionLineRecords/one') as any
  expect(stored.stageData.taohat.params.trolleys.map((one: any) => one.trolleyNo)).toEqual([1, 2, 3, 8, 7])
})

// Readings of the sheet and of the oven's day end up in one list. Its order follows the run from
// 06:00, so 00:40 comes after 22:40 although its clock time is the smallest.
test('a night’s older sheet shows its own temperatures, which the oven’s day never got', () => {
  const reading = (from: string) => ({ from, to: '', burner1: 120, burner2: 120 })
  const ofDay = { factoryId: 'A1', ovenId: 'LO1', date: day, coagDate: null, ovenStartTime: '06:00' }
  const run = ovenRunOf({ tempLog: [reading('22:40'), reading('00:40')] }, { ...ofDay, tempLog: [reading('06:40')] })
  expect(run).toMatchObject({ ovenStartTime: '06:00', tempLog: ['06:40', '22:40', '00:40'].map((from) => ({ from })) })
})
