/*
 * Drives the rolling table through its own input fields against a test backend and checks which
 * sheets end up in productionLineRecords. Both tests take the same path: seed documents, publish
 * the factory, load the batches, open the sheets and wait until they are read, then type, save and
 * read the stored data back. They share module-wide state such as processing, liveLists and the
 * published modules. The second test neither mounts the table nor sets the day, so it needs the
 * first one to have run before it.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { forget } from '#components/page/drawing'
import { drawNow, show } from '#components/screens'
import type { LineRecord } from '#records/line-records'
import '#sanxuat/page'
import { openSheets, sheetsRead } from '#sanxuat/processing/day-sheets'
import { batches, lineRecords, processing } from '#sanxuat/processing/processing-state'
import { TabMES } from '#sanxuat/processing/processing'
import { liveLists } from '#sanxuat/processing/processing-state'
import { modules, publish } from '#utils/modules'
import { rollingRows } from './rolling-rows'
import { saveRolling, troubles } from './rolling-save'
import { open, view } from './rolling-table'

/**
 * Read while the module loads, before a test publishes its own values, so that afterAll can put
 * these back.
 */
const before = {
  currentFactory: modules.currentFactory,
  currentUser: modules.currentUser,
  showToast: modules.showToast,
}
// The arrays are emptied in place, because other modules hold references to the same batches and
// lineRecords.
afterAll(() => {
  forget('canmuInline')
  liveLists.batches?.stop()
  liveLists.batchSheets?.stop()
  batches.length = lineRecords.length = 0
  Object.assign(processing, { date: '', stage: 'xulymu' })
  publish(before)
})

const coagDate = '2026-03-08'
const shift = (code: string, startTime: string, crew: string) => ({ code, name: code, startTime, crew, coagDate })
const rolled = (...troughs: [muong: number, tgBatDau: string][]) =>
  troughs.map(([muong, tgBatDau]) => ({ muong, tgBatDau, canDate: '2026-03-09' }))
/**
 * A sheet that has already moved on to taohat, with trolleys filled from trough 1. That is why the
 * time of trough 1 can't be removed later.
 */
const sheet = (canmuChannels: unknown[]) => ({
  factory: 'A1',
  productionLine: 'MN1',
  taodongDate: coagDate,
  date: '2026-03-09',
  shift: 'SX-1',
  currentStage: 'taohat',
  stageData: { canmu: { params: { canmuChannels } }, taohat: { params: { muongThung: [{ muong: 1, soThung: 2 }] } } },
})

const field = (id: string) => document.getElementById(id) as HTMLInputElement
/**
 * Assigning value fires no events, so input and change are sent by hand. The draw at the end lets
 * the next line of a test look at the finished table.
 */
function type(id: string, text: string) {
  field(id).value = text
  field(id).setSelectionRange(text.length, text.length)
  field(id).dispatchEvent(new Event('input', { bubbles: true }))
  field(id).dispatchEvent(new Event('change', { bubbles: true }))
  drawNow()
}

test('typed times become sheets by shift, on top of what others saved meanwhile', async () => {
  const { documents } = await withBackend({
    'shiftSchedules/A1_2026-03-08': { lineSchedules: {} },
    'shiftSchedules/A1_2026-03-09': {
      lineSchedules: { muNuoc: [shift('SX-1', '06:00', 'Kíp A'), shift('SX-3', '22:00', 'Kíp C')] },
    },
    'productionBatches/b': {
      factory: 'A1',
      createdAt: new Date(coagDate),
      date: coagDate,
      batchNo: 'H01/01_08/03/26',
      product: 'SVR3L',
      status: 'taodong_done',
      techParams: { channels: [1, 2, 3, 4, 5].map((muong) => ({ muong })) },
    },
    'productionBatches/older': {
      factory: 'A1',
      createdAt: new Date('2026-03-07'),
      date: '2026-03-07',
      status: 'taodong_done',
      techParams: { channels: [{ muong: 9 }] },
    },
    'productionLineRecords/r': sheet(rolled([1, '06:05'])),
  })
  for (const list of Object.values(liveLists)) list.stop()
  lineRecords.length = 0 // another file's record of the same id would hide ours
  const said: string[] = []
  publish({
    currentFactory: 'A1',
    currentUser: { id: 'tester', role: 'admin', hoTen: 'Nguyễn Thị Ca' } as never,
    showToast: (message: unknown) => void said.push(String(message)),
  })
  modules._invalidateSchedDoc?.()
  Object.assign(processing, { date: '2020-01-01', stage: 'canmu', workspace: 'muNuoc' })
  document.body.innerHTML = '<div id="canmuInline"></div>'
  // No sheets have been read at this point, so the save has to end with this message.
  await saveRolling()
  expect(said.pop()).toContain('Chưa đọc được phiếu cán')
  processing.date = '2026-03-09'

  await TabMES.loadBatches()
  const waiting = () =>
    rollingRows()
      .get('MN1')!
      .map(({ muong }) => muong)
  expect(waiting()).toEqual([1, 2, 3, 4, 5]) // nobody knows yet what was left over
  await open()
  await vi.waitFor(() => expect(sheetsRead()).toBe(true))
  // Trough 9 belongs to the batch of 7 March and no sheet mentions it, so it joins the list once
  // the sheets are there to show that it was left over.
  expect(waiting()).toEqual([1, 2, 3, 4, 5, 9])
  show('canmuInline', view)
  await vi.waitFor(() => {
    drawNow()
    expect(field('cmbd2_MN1_0').value).toBe('06:05')
  })
  expect(field('cmbd2_MN2_0').closest('tr')!.hidden).toBe(true) // rolled on the other line

  // The number in an id is the position of the row, from 0, not the trough: cmbd2_MN1_1 is trough
  // 2, and 0640 typed there is stored as 06:40.
  type('cmbd2_MN1_1', '0640')
  type('cmbd2_MN1_3', '0130')
  // 01:30 falls in SX-3, which began at 22:00, so the rolling day stays 9 March although the clock
  // is already in the 10th. The same trough disappears from the other line at once.
  expect(document.getElementById('cmca_MN1_3')!.textContent).toContain('Kíp C')
  expect([field('cmcd_MN1_3').value, field('cmbd2_MN2_3').closest('tr')!.hidden]).toEqual(['2026-03-09', true])
  type('cmbd2_MN1_0', '') // trolleys were filled from it
  const theirs = sheet(rolled([1, '06:05'], [3, '07:20']))
  documents.commit([{ set: 'productionLineRecords/r', data: theirs }])
  // The other person's change has arrived but is held back while entries are unsaved, so the field
  // of trough 3 stays empty until the save.
  await vi.waitFor(() => expect(liveLists.batchSheets?.waiting).toBe(true))
  expect(field('cmbd2_MN1_2').value).toBe('')

  await saveRolling()
  drawNow()
  const troughs = ({ stageData }: LineRecord) =>
    stageData!.canmu!.params!.canmuChannels!.map(({ muong, tgBatDau }) => `${muong} ${tgBatDau}`)
  const stored = documents.list<LineRecord>('productionLineRecords').map(({ data }) => data)
  const early = stored.find((one) => one.shift === 'SX-1')!
  const night = stored.find((one) => one.shift === 'SX-3')!
  // The early sheet joins three sources: trough 1 as stored, since its removal was refused, trough
  // 2 as typed, and trough 3 from the other person. Trough 4 gets a night sheet of its own.
  expect([stored.length, troughs(early), troughs(night)]).toEqual([2, ['1 06:05', '2 06:40', '3 07:20'], ['4 01:30']])
  expect(early).toMatchObject({ currentStage: 'taohat', muongNumbers: [1, 2, 3] })
  expect(night).toMatchObject({
    // A night counts for the day on which it ends, as in the form.
    recordCode: 'MN1-SX3-20260310',
    crew: 'Kíp C',
    date: '2026-03-10',
    shiftStartDate: '2026-03-09',
    taodongDate: coagDate,
    product: 'SVR3L',
    linkedBatches: [{ batchId: 'b', muongs: [4] }],
  })
  expect([said.pop(), ...troubles()]).toEqual([
    'Đã lưu 2 phiếu cán. Xem ghi chú cạnh nút lưu.',
    expect.stringContaining('Không xóa được giờ cán mương 1: bước Băm tinh đã dùng'),
  ])
  // After the save the table shows what is stored: the emptied field has its time back, and the
  // one entered elsewhere is filled.
  expect([field('cmbd2_MN1_0').value, field('cmbd2_MN1_2').value]).toEqual(['06:05', '07:20'])

  // At the same moment
  type('cmbd2_MN1_4', '1215')
  // Not awaited yet, so that the commit below lands while the save is running. Just the newly
  // typed trough 5 may be added to the other version: trough 2 keeps their 06:50, and trough 3,
  // which they no longer have, must not come back.
  const saving = saveRolling()
  documents.commit([{ set: 'productionLineRecords/r', data: sheet(rolled([1, '06:05'], [2, '06:50'])) }])
  await saving
  const now = documents.list<LineRecord>('productionLineRecords').find(({ id }) => id === 'r')!.data
  expect(troughs(now)).toEqual(['1 06:05', '2 06:50', '5 12:15'])

  // Both entered the same trough.
  drawNow()
  // Here both sides changed trough 2. The typed 06:55 wins, and the message names the 07:00 it
  // replaced.
  type('cmbd2_MN1_1', '0655')
  documents.commit([{ set: 'productionLineRecords/r', data: sheet(rolled([1, '06:05'], [2, '07:00'])) }])
  await saveRolling()
  expect(troubles().join()).toContain('mương 2, mẻ 08/03: 07:00 (bạn nhập 06:55). Đã lưu theo bạn')

  // After midnight somebody takes the calendar's day for that of the night shift.
  drawNow()
  field('cmcd_MN1_3').value = '2026-03-10'
  field('cmcd_MN1_3').dispatchEvent(new Event('input', { bubbles: true }))
  // The promise settles after the dialog is answered; awaiting it here would block the test for
  // good.
  const asked = saveRolling()
  const question = () => document.querySelector('[role=alertdialog]')!
  await vi.waitFor(() =>
    expect(question().textContent).toContain('Mương 4 cán lúc 01:30, ngày cán 10/03, là đêm 10/03'),
  )
  // After the first button there are still two records, so no sheet was split off for the night of
  // the 10th.
  question().querySelector('button')!.click()
  await asked
  expect(documents.list('productionLineRecords')).toHaveLength(2)
})

test('who saves before the plan of the shifts has come waits for it', async () => {
  const { documents } = await withBackend({
    'shiftSchedules/A3_2026-03-08': { lineSchedules: {} },
    'shiftSchedules/A3_2026-03-09': { lineSchedules: { muNuoc: [shift('SX-1', '06:00', 'Kíp A')] } },
    'productionBatches/b': {
      factory: 'A3',
      createdAt: new Date(coagDate),
      date: coagDate,
      status: 'taodong_done',
      techParams: { channels: [{ muong: 1 }] },
    },
  })
  publish({ currentFactory: 'A3' })
  modules._invalidateSchedDoc?.()
  await TabMES.loadBatches()
  // Called instead of open, which would load the shift plans as well. The save below therefore has
  // to get the plan itself before it can tell that 06:40 is SX-1.
  await openSheets()
  await vi.waitFor(() => expect(sheetsRead()).toBe(true))
  drawNow()
  type('cmbd2_MN1_0', '0640')
  await saveRolling()
  expect(troubles()).toEqual([])
  expect(documents.list<LineRecord>('productionLineRecords').map(({ data }) => data.shift)).toEqual(['SX-1'])

  // Corrected while it is on its way: that is stored, and nothing is left to save.
  type('cmbd2_MN1_0', '0641')
  const saving = saveRolling()
  // A timer lets pending promise steps run first, so the save is under way when the corrected time
  // is typed.
  await new Promise((done) => setTimeout(done))
  type('cmbd2_MN1_0', '0645')
  await saving
  drawNow()
  const stored = documents.list<LineRecord>('productionLineRecords').map(({ data }) => data.stageData!.canmu!.params!)
  expect(stored[0]!.canmuChannels![0]!.tgBatDau).toBe('06:45')
  expect(document.getElementById('canmuInline')!.textContent).not.toContain('chưa lưu')
})
