/*
 * Drives the drying table of one day through its fields and buttons and compares what saving
 * leaves in the documents. Each test fills a backend with sheets, opens the table, types or
 * clicks, saves, and reads the documents or the screen again. Writes made directly to the
 * documents play the part of other people working at the same time. Signed-in person, date, live
 * lists and records are shared module state, so they are set before each table and put back at the
 * end.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { forget } from '#components/page/drawing'
import { drawNow, show } from '#components/screens'
import type { LineRecord } from '#records/line-records'
import { sheetsRead, takeOthers } from '#sanxuat/processing/day-sheets'
import { lineRecords, processing } from '#sanxuat/processing/processing-state'
import { TabMES } from '#sanxuat/processing/processing'
import { liveLists } from '#sanxuat/processing/processing-state'
import { modules, publish } from '#utils/modules'
import { givenNumbers, typed } from './drying-block'
import { saveDrying } from './drying-save'
import { loadMyShift, lockedBy } from './drying-table-shifts'
import { fillAllTimes } from './drying-steps'
import { open, view } from './drying-table'

/**
 * Taken before a test publishes its own person and toast; `afterAll` hands these values back.
 */
const before = {
  currentFactory: modules.currentFactory,
  currentUser: modules.currentUser,
  showToast: modules.showToast,
}
afterAll(() => {
  forget('sayTabRec')
  for (const list of Object.values(liveLists)) list?.stop()
  lineRecords.length = 0
  Object.assign(processing, { date: '', stage: 'xulymu' })
  publish(before)
})

const shift = (code: string, startTime: string, endTime: string, coagDate: string) => ({
  code,
  name: code,
  startTime,
  endTime,
  coagDate,
})
/**
 * Three shifts of eight hours. SX-3 runs past midnight, from 22:00 to 06:00, which the expected
 * days below depend on.
 */
const plan = (day: string, coagDate: string) => ({
  [`shiftSchedules/A1_${day}`]: {
    lineSchedules: {
      muNuoc: [
        shift('SX-1', '06:00', '14:00', coagDate),
        shift('SX-2', '14:00', '22:00', coagDate),
        shift('SX-3', '22:00', '06:00', coagDate),
      ],
    },
  },
})
/**
 * `crumbed` maps a trolley number to its trough: `{ 1: 1, 2: 1, 3: 2 }` puts trolleys 1 and 2 on
 * trough 1 and trolley 3 on trough 2. Without `trolleyDrying` the sheet has no drying stage at
 * all.
 */
const sheet = (coagulated: string, date: string, crumbed: Record<number, number>, trolleyDrying?: object[]) => ({
  factory: 'A1',
  productionLine: 'MN1',
  taodongDate: coagulated,
  date,
  shift: 'SX-1',
  currentStage: 'taohat',
  stageData: {
    taohat: {
      params: {
        trolleys: Object.entries(crumbed).map(([number, muongNo]) => ({
          trolleyNo: Number(number),
          muongNo,
          xhTime: '06:10',
        })),
      },
    },
    ...(trolleyDrying && { say: { trolleyDrying } }),
  },
})

const field = (id: string) => document.getElementById(id) as HTMLInputElement
/**
 * Sends both events a person's typing would cause and draws at once, so that the next line already
 * sees the result.
 */
function type(id: string, text: string) {
  field(id).value = text
  field(id).dispatchEvent(new Event('input', { bubbles: true }))
  field(id).dispatchEvent(new Event('change', { bubbles: true }))
  drawNow()
}

test('a shift enters its trolleys beside others, also those of the day before; each counts for the shift in which it left', async () => {
  const early = { trolleyNo: 1, timeIn: '07:00', dateIn: '2026-03-09', muongNos: [1], xhTime: '06:10' }
  const own = sheet('2026-03-08', '2026-03-09', { 1: 1, 2: 1, 3: 2 }, [early, { trolleyNo: 2, muongNos: [1] }])
  const { documents } = await withBackend({
    ...plan('2026-03-08', '2026-03-07'),
    ...plan('2026-03-09', '2026-03-08'),
    'categoryDepartments/ca2': { type: 'ca_sx', code: 'SX-2' },
    'productionLineRecords/own': own,
    'ovenDailyOps/LO1_2026-03-09__2026-03-08': { ovenStartTime: '05:00', exitInterval: 10 }, // as a form saved it
    'productionLineRecords/old': sheet('2026-03-07', '2026-03-08', {}, [
      { trolleyNo: 40, timeIn: '23:30', dateIn: '2026-03-08', muongNos: [9] },
      { trolleyNo: 41, timeIn: '20:00', dateIn: '2026-03-08', timeOut: '21:00', ngaySanXuat: '2026-03-08' },
    ]),
  })
  // Collects the messages; `pop` takes the latest one, so each check must follow its step
  // directly.
  const said: string[] = []
  publish({
    currentFactory: 'A1',
    currentUser: { id: 'tester', role: 'admin', hoTen: 'Nguyễn Thị Ca' } as never,
    showToast: (message: unknown) => void said.push(String(message)),
  })
  modules._invalidateSchedDoc?.()
  Object.assign(processing, { date: '2026-03-09', stage: 'say', workspace: 'muNuoc' })
  document.body.innerHTML = '<div id="sayTabRec"></div>'
  await TabMES.loadLineRecords()
  await open()
  // The table is shown only once the sheets have been read, and `open` runs again after that.
  await vi.waitFor(() => expect(sheetsRead()).toBe(true))
  await open()
  show('sayTabRec', view)
  const rows = () => [...document.querySelectorAll<HTMLElement>('[data-trolley]')].map((row) => row.dataset.trolley)
  // Trolley 40 entered the day before and has no exit, so it comes first. Trolley 41 had left at
  // 21:00 that day and has no row, and 3 is crumbed but not on the drying list.
  expect(rows()).toEqual(['40', '1', '2'])
  expect(Math.max(...givenNumbers('MN1'))).toBe(3) // crumbed, and not in the table: another line's trolley comes after it

  // The ids end in the position of the row, not in the trolley number: 0 is trolley 40, 1 is
  // trolley 1 and 2 is trolley 2.
  type('syOut_MN1_0', '05:30') // in the night shift, which ends on this day
  type('syOut_MN1_1', '23:10')
  // Times may be typed without the colon: 2350 is taken as 23:50, and 0540 below is stored as
  // 05:40.
  type('syIn_MN1_2', '2350')
  type('syStart_MN1', '0540')
  // Meanwhile another shift has entered a trolley that this table does not show.
  const theirs = { trolleyNo: 9, timeIn: '08:00', muongNos: [4] }
  const list = [...own.stageData.say!.trolleyDrying, theirs]
  // Changes the stored list after the table was read. Saving has to merge into it; writing back
  // the list from the screen would lose trolley 9.
  documents.update('productionLineRecords/own', { 'stageData.say.trolleyDrying': list })
  await saveDrying()
  drawNow()

  const trolleys = (id: string) =>
    documents
      .get<LineRecord>(`productionLineRecords/${id}`)!
      .stageData!.say!.trolleyDrying!.map(({ trolleyNo, dateIn, timeOut, dateOut, ngaySanXuat, raLoCa }) =>
        [trolleyNo, dateIn?.slice(8), timeOut, dateOut?.slice(8), ngaySanXuat?.slice(8), raLoCa].join(' ').trim(),
      )
  // 05:30 on the 9th lies in the SX-3 that began at 22:00 on the 8th and counts for the 9th, the
  // day on which that shift ends. Trolley 41 was not touched.
  expect(trolleys('old')).toEqual(['40 08 05:30 09 09 SX-3', '41 08 21:00  08'])
  // 23:10 on the 9th lies in the next SX-3, which ends on the 10th, so the production day is the
  // 10th although the exit is on the 9th. Trolley 9 is still there.
  expect(trolleys('own')).toEqual(['1 09 23:10 09 10 SX-3', '2 09', '9'])
  expect(said.pop()).toContain('Đã lưu 2 phiếu sấy.')
  expect(documents.get('ovenDailyOps/LO1_2026-03-09__2026-03-08')).toMatchObject({
    ovenStartTime: '05:40',
    exitInterval: 10,
  })
  expect(field('syShut_MN1').value).toBe('23:10') // the trolley of 05:30 belonged to the run before
  expect(documents.get<LineRecord>('productionLineRecords/own')!.currentStage).toBe('say')

  // A slip puts the exit on the next day: asked about, and corrected in the same table.
  const answer = async (label: string) => {
    // Not awaited here, because saving waits for the answer to the dialog; awaiting it before the
    // click would never end.
    const saving = saveDrying()
    const box = () => document.querySelector('[role=alertdialog]')!
    await vi.waitFor(() => expect(box().textContent).toContain('Thùng 2 nằm lò 23 giờ 50 phút, ra ngày 10/03'))
    ;[...box().querySelectorAll('button')].find(({ textContent }) => textContent.includes(label))!.click()
    await saving
    drawNow()
  }
  // Entered at 23:50, so an exit at 23:40 can only be on the next day: 23 hours and 50 minutes,
  // the figure the question names.
  type('syOut_MN1_2', '2340')
  await answer('Xem lại')
  // The first answer cancels the saving, so the sheet still has no exit for trolley 2.
  expect(trolleys('own')[1]).toBe('2 09')
  await answer('Vẫn lưu')
  // The doubtful exit was stored after all, and its cell has to stay open so that it can be
  // corrected here.
  expect(field('syOut_MN1_2').readOnly).toBe(false)
  type('syOut_MN1_2', '0340')
  await saveDrying()
  // 03:40 is earlier than the entry at 23:50, so it falls on the 10th, within the SX-3 that ends
  // that morning.
  expect(trolleys('own')[1]).toBe('2 09 03:40 10 10 SX-3')

  // With three shifts the last one leaves after the table of the next day has begun, and the oven goes off after it.
  type('syShut_MN1', '0830')
  // From 23:50 to 08:10 are 8 hours and 20 minutes, and the shutdown typed as 08:30 comes after
  // this exit on the same morning.
  type('syOut_MN1_2', '0810')
  await saveDrying()
  drawNow()
  expect(said.pop()).not.toContain('người khác') // the shutdown that was shown followed the exits
  expect(field('syShut_MN1').value).toBe('08:30')

  fillAllTimes('MN1')
  // The sheets hold no temperatures, so the function stops at its first check.
  expect(said.pop()).toContain('KHUNG NHIỆT ĐỘ')

  const locks = () => ['05:30', '07:00', '14:10', ''].map((time) => lockedBy('MN1', time))
  // An administrator has no shift of their own and may change everything, so no time is locked.
  expect(locks()).toEqual(['', '', '', ''])
  publish({ currentUser: { id: 'second-shift', role: 'user', department: 'ca2' } as never })
  await loadMyShift()
  // This person belongs to SX-2 through the department `ca2`. 05:30 is locked by SX-3 and 07:00 by
  // SX-1, while 14:10 is in their own shift and an empty time locks nothing.
  expect(locks()).toEqual(['SX-3', 'SX-1', '', ''])
})

async function openTable() {
  publish({ currentFactory: 'A1', currentUser: { id: 'tester', role: 'admin' } as never })
  Object.assign(processing, { date: '2026-03-09', stage: 'say', workspace: 'muNuoc' })
  // Lists still running from the test before would go on with its documents, so they are stopped
  // before the records are loaded again.
  for (const list of Object.values(liveLists)) list?.stop()
  document.body.innerHTML = '<div id="sayTabRec"></div>'
  await TabMES.loadLineRecords()
  await open()
  await vi.waitFor(() => expect(sheetsRead()).toBe(true))
  show('sayTabRec', view)
}

/** The table of a day with one trolley. */
async function openWithOneTrolley() {
  const { documents } = await withBackend({
    'productionLineRecords/own': sheet('2026-03-08', '2026-03-09', { 1: 1 }, [{ trolleyNo: 1, muongNos: [1] }]),
  })
  await openTable()
  return documents
}

test('an oven goes off with the last trolley of all lines, but not one that was lit after it', async () => {
  // Only the first line has an exit. The second has a crumbed trolley without any times, so the
  // 12:33 it shows can only come from the other line.
  const first = [{ trolleyNo: 1, timeIn: '08:10', dateIn: '2026-03-09', timeOut: '12:33', dateOut: '2026-03-09' }]
  const { documents } = await withBackend({
    ...plan('2026-03-09', '2026-03-08'),
    'productionLineRecords/first': sheet('2026-03-08', '2026-03-09', { 1: 1 }, first),
    'productionLineRecords/second': { ...sheet('2026-03-08', '2026-03-09', { 1: 2 }), productionLine: 'MN2' },
  })
  await openTable()
  const shutdowns = () => ['MN1', 'MN2'].map((line) => field(`syShut_${line}`).value)
  expect(shutdowns()).toEqual(['12:33', '12:33'])
  // Lit at 14:00, after the exit at 12:33, so that exit no longer says when this oven goes off and
  // the shutdown turns empty.
  type('syStart_MN2', '1400')
  type('syIn_MN2_0', '1450')
  expect(shutdowns()).toEqual(['12:33', ''])
  await saveDrying()
  const oven = documents.get<LineRecord>('productionLineRecords/second')!.stageData!.say!
  // The shutdown may be missing or empty in the document; both pass.
  expect([oven.ovenStartTime, oven.ovenShutdownTime || '']).toEqual(['14:00', ''])
})

test('the only trolley of a day is taken out, saved, and filled in again from crumbing', async () => {
  const documents = await openWithOneTrolley()
  const press = (selector: string) => document.querySelector<HTMLElement>(`#sayTabRec ${selector}`)!.click()
  const stored = () => documents.get<LineRecord>('productionLineRecords/own')!.stageData!.say!.trolleyDrying

  press('[aria-label="Gỡ thùng 1"]')
  drawNow()
  press('[data-action=saveSayInlineAll] button')
  // Saving runs on after the click, so the block is repeated until the stored list is empty. The
  // button for filling in is pressed only after that check, since an earlier press would act on a
  // trolley that is not yet removed.
  await vi.waitFor(() => {
    expect(stored()).toEqual([])
    drawNow()
    press('[data-action=_syPopulateB5]')
  })
  drawNow()
  expect(document.querySelector('[data-trolley="1"]')).toBeTruthy()
})

test('times typed for a trolley are not stored for another trough that has got its number meanwhile', async () => {
  const documents = await openWithOneTrolley()
  // Typed but not saved; the row still stands for trough 1 at this point.
  type('syIn_MN1_0', '0700')

  // The same trolley number now holds trough 2, as if crumbing had corrected its sheet.
  const { taohat } = sheet('2026-03-08', '2026-03-09', { 1: 2 }).stageData
  documents.update('productionLineRecords/own', { 'stageData.taohat': taohat })
  // The change reaches the table with some delay, so it is taken over and drawn again until the
  // row shows the new trough.
  await vi.waitFor(() => {
    takeOthers()
    drawNow()
    expect(document.querySelector('[data-trolley="1"]')!.textContent).toContain('M2')
  })
  await saveDrying()
  drawNow()
  expect(document.body.textContent).toContain('thùng 1: nay chứa mương 2 (đã nhập 07:00)')

  // Searches the whole document, so the time may not turn up under any other field either.
  expect(JSON.stringify(documents.get('productionLineRecords/own'))).not.toContain('07:00')
  expect(typed().count).toBe(0) // no cell is left in which somebody could empty it
})

test('a list of sheets that ends after its first answer says so, and is read again by its button', async () => {
  const documents = await openWithOneTrolley()

  // Making the person inactive is what ends the running list here; making them active again lets
  // the next reading succeed.
  documents.update('categoryPersonnel/tester', { status: 'inactive' })
  await vi.waitFor(() => expect(sheetsRead()).toBe(false))
  drawNow()
  const table = document.getElementById('sayTabRec')!
  expect(table.textContent).toContain('Không nạp được phiếu các ngày trước')
  expect(table.querySelector('[data-trolley="1"]')).toBeTruthy() // what is known stays
  documents.update('categoryPersonnel/tester', { status: 'active' })
  // A single reading could still come too early, so `open` is repeated until the sheets count as
  // read.
  await vi.waitFor(async () => {
    await open()
    expect(sheetsRead()).toBe(true)
  })
})
