/*
 * Runs the hand-over of shift-handover.ts against a test backend and real confirm dialogs, with
 * the form's save and toast replaced by mocks. The first test ends and accepts a shift on the
 * shared `dryingSheet`, the second asks `checkOvernight` about two shifts of one plan, and the
 * third has `carryOver` write sheets of the next day. Sheet, messages and published modules are
 * shared between the tests, so they are set anew before a test and put back after it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import type { LineRecord } from '#records/line-records'
import { clearForm, setField } from '#sanxuat/processing/form-state'
import { lineRecords } from '#sanxuat/processing/processing-state'
import type { CurrentUser } from '#utils/current-user'
import { modules, publish } from '#utils/modules'
import { loadFormPlans } from '#sanxuat/lines/form-plans'
import { acceptShift, carryOver, checkOvernight, dryingSheet, endShift } from './shift-handover'

const save = vi.fn<() => Promise<boolean>>()
const told: string[] = []
/**
 * Read before anything is replaced, so that `afterEach` can publish the real values again.
 */
const before = {
  saveLineRecord: modules.saveLineRecord,
  showToast: modules.showToast,
  currentUser: modules.currentUser,
}

beforeEach(() => {
  // Emptied in place, because the toast mock keeps pushing to this same array.
  told.length = 0
  modules._forgetSXShifts?.()
  // The standing answer: the save arrived. A rejection queued with `mockRejectedValueOnce` goes
  // before it for a single call.
  save.mockResolvedValue(true)
  publish({
    saveLineRecord: save,
    showToast: (text: string) => told.push(text),
    currentUser: { id: 'tester', hoTen: 'Nguyễn Thị Ca', department: 'ca-1' } as CurrentUser,
  })
  dryingSheet.handovers = []
  // One row for each case: 1 is out and bears another shift's mark, '2' has its number as text and
  // no exit, 3 has an exit that is still to come, and the row without a number is no trolley and
  // must not be counted.
  dryingSheet.rows = [
    { trolleyNo: 1, timeOut: '10:00', exitedByShift: 'SX-3' },
    { trolleyNo: '2' },
    { trolleyNo: 3, timeOut: '23:00' },
    { trolleyNo: null },
  ]
  dryingSheet.isToCome = ({ timeOut }) => timeOut === '23:00'
})
// The factory is cleared as well, since the later tests publish one.
afterEach(() => publish({ ...before, currentFactory: undefined }))

/**
 * Must run beside the call that asks, not after it: `endShift` does not go on until its dialog is
 * answered, so awaiting it first would hang.
 */
async function agree() {
  await vi.waitFor(() => expect(document.querySelector('[role=alertdialog] .btn-primary')).toBeTruthy())
  document.querySelector<HTMLElement>('[role=alertdialog] .btn-primary')!.click()
}

test('a shift ends with what left the oven, the next one takes over; a failed save leaves nothing behind', async () => {
  await withBackend({ 'categoryDepartments/ca-1': { type: 'ca_sx', code: 'SX-1', name: 'Ca 1' } })
  // Nobody of another file: the page remembers the shift of a person.
  publish({ currentUser: { id: 'leader', hoTen: 'Nguyễn Thị Ca', department: 'ca-1' } as CurrentUser })
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Fails the first save only; the second `endShift` below gets the standing `true`.
  save.mockRejectedValueOnce(new Error('no network'))
  await Promise.all([endShift(), agree()])
  expect(told).toEqual(['Lỗi lưu phiếu khi kết thúc ca: no network'])
  // The entry was pushed before the save, so an empty list shows that it was taken out again.
  expect(dryingSheet.handovers).toEqual([])
  // The row was marked SX-1 before the save; the failure gives it back the mark it had.
  expect(dryingSheet.rows[0]!.exitedByShift).toBe('SX-3')

  // No row has a `timeIn`, so `checkOvernight` gets an empty list and opens no second dialog,
  // which `agree` would leave unanswered.
  await Promise.all([endShift(), agree()])
  expect(told.at(-1)).toBe('Đã kết thúc Ca 1. 1 thùng ra lò, 2 thùng còn trong lò.')
  expect(dryingSheet.handovers).toMatchObject([
    { action: 'end_shift', shiftCode: 'SX-1', userId: 'leader', trolleysExited: [1], trolleysInOven: [2, 3] },
  ])
  expect(dryingSheet.rows[0]).toMatchObject({ exitedByShift: 'SX-1', locked: true, shiftLabel: 'Ca 1' })
  expect(dryingSheet.rows[2]!.exitedByShift).toBeUndefined() // the next shift takes it out, at its real time
  // The first call stores the acceptance; the second finds nothing left to accept and only warns.
  await acceptShift()
  await acceptShift()
  expect(told.slice(-2)).toEqual(['Đã tiếp nhận ca. 2 thùng còn trong lò.', 'Không có ca nào cần tiếp nhận'])
})

test('the shift that ends the day is asked about trolleys in the oven, not the one before the night', async () => {
  const day = '2026-05-04'
  const shift = (code: string, startTime: string, endTime: string) => ({ code, name: code, startTime, endTime })
  const shifts = [shift('SX-1', '06:00', '18:00'), shift('SX-2', '18:00', '06:00')]
  await withBackend({ [`shiftSchedules/A1_${day}`]: { lineSchedules: { muNuoc: shifts } } })
  publish({ currentFactory: 'A1' })
  for (const [name, value] of Object.entries({ DCLine: 'MN1', ProductionDate: day }))
    setField(`lineRecord${name}`, value)
  // `checkOvernight` takes the plan without waiting for it, so it has to be loaded by now.
  await loadFormPlans(day)
  const isAsked = async (code: string) => {
    // Not awaited yet: when a question is asked, the promise settles only after the click below.
    // For SX-1 there is no dialog and `question` is null.
    const checked = checkOvernight(code, [2])
    const question = document.querySelector('[role=alertdialog]')
    // The button that is not primary declines, so no sheet is carried over.
    question?.querySelector<HTMLElement>('button:not(.btn-primary)')!.click()
    await checked
    return question?.textContent.includes('1 thùng còn trong lò sẽ được chuyển sang phiếu ngày mới') ?? false
  }
  expect([await isAsked('SX-1'), await isAsked('SX-2')]).toEqual([false, true])
  clearForm()
})

test('trolleys in the oven go on in one sheet of the next day, and keep their origin', async () => {
  const { documents } = await withBackend({
    'productionBatches/b': {},
    'productionLineRecords/night': {
      factory: 'A1',
      productionLine: 'MN1',
      lineGroup: 'muNuoc',
      date: '2026-02-28',
      taodongDate: '2026-02-27',
      muongNumbers: [1, 2],
      linkedBatches: [{ batchId: 'b', batchNo: 'H01', muongs: [1, 2] }],
      stageData: {
        say: {
          ovenId: 'LO1',
          trolleyDrying: [
            { trolleyNo: 1, timeIn: '20:00', timeOut: '23:30', muongNos: [1] },
            { trolleyNo: 2, timeIn: '21:00', muongNos: [2] },
            { trolleyNo: 3, timeIn: '21:20', muongNos: [2] },
          ],
        },
      },
    },
  })
  publish({ currentFactory: 'A1' })
  lineRecords.push({ ...documents.get<LineRecord>('productionLineRecords/night')!, id: 'night' })
  const line = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  // No shifts are stored for the new day, so the code takes the first defined shift; 2026-02-28
  // plus one day gives 20260301.
  expect(await carryOver('night', [2])).toBe('MN1-SX1-20260301')
  line.mockRestore()
  // Trolley 2 is on the new sheet already, so this call adds 3 alone, and the two records are the
  // old sheet and one new one.
  await carryOver('night', [2, 3])
  expect(documents.list('productionLineRecords')).toHaveLength(2)
  expect(documents.get('productionLineRecords/night-qua-ngay')).toMatchObject({
    date: '2026-03-01',
    taodongDate: '2026-02-27',
    muongNumbers: [],
    linkedBatches: [{ batchId: 'b', muongs: [2] }],
    currentStage: 'say',
    stageData: {
      say: {
        overnightFrom: { recordId: 'night' },
        trolleyDrying: [
          { trolleyNo: 2, dateIn: '2026-02-28', overnight: true },
          { trolleyNo: 3, overnight: true },
        ],
      },
    },
  })

  // Its troughs had waited for two days: the next day is that after the rolling.
  const late = { ...documents.get<LineRecord>('productionLineRecords/night')!, shiftStartDate: '2026-03-02' }
  documents.set('productionLineRecords/late', late)
  lineRecords.push({ ...late, id: 'late' })
  // Counted from `shiftStartDate`: 2026-03-02 plus one day, though `date` is still 2026-02-28.
  expect(await carryOver('late', [3])).toBe('MN1-SX1-20260303')
  expect(documents.get('productionLineRecords/late-qua-ngay')).toMatchObject({ date: '2026-03-03' })

  // The sheet of a night bears the day on which it ends, and that is the new one.
  const ended = { ...documents.get<LineRecord>('productionLineRecords/night')!, date: '2026-03-01' }
  documents.set('productionLineRecords/ended', { ...ended, shiftStartDate: '2026-02-28' })
  lineRecords.push({ ...ended, shiftStartDate: '2026-02-28', id: 'ended' })
  // Again from `shiftStartDate`: 2026-02-28 plus one day is the sheet's own `date`, not the day
  // after it.
  expect(await carryOver('ended', [3])).toBe('MN1-SX1-20260301')
})
