/*
 * Plays one save of the crumbing table against a test backend, from the typed cells to the stored
 * sheets. Two sheets of one coagulation day and one of an older batch are loaded, counts are
 * typed, and another machine stores a trolley just before the save. The checks then cover the
 * numbers given out, the messages and what the cells show afterwards. The lists and the published
 * modules are shared state, so they are put back at the end.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { forget } from '#components/page/drawing'
import { drawNow, show } from '#components/screens'
import type { LineRecord } from '#records/line-records'
import { sheetsRead } from '#sanxuat/processing/day-sheets'
import { batches, lineRecords, processing } from '#sanxuat/processing/processing-state'
import { TabMES } from '#sanxuat/processing/processing'
import { liveLists } from '#sanxuat/processing/processing-state'
import { modules, publish } from '#utils/modules'
import { saveCrumbing, troubles } from './crumbing-save'
import { open, view } from './crumbing-table'

/**
 * Read before the test publishes its own factory, user and toast, so that the real ones can be
 * restored.
 */
const before = {
  currentFactory: modules.currentFactory,
  currentUser: modules.currentUser,
  showToast: modules.showToast,
}
afterAll(() => {
  forget('taohatInline')
  for (const list of Object.values(liveLists)) list?.stop()
  // Emptied in place, because other modules hold the same arrays.
  batches.length = lineRecords.length = 0
  Object.assign(processing, { date: '', stage: 'xulymu' })
  publish(before)
})

/**
 * A sheet rolled on 2026-03-09. `rolled` gives the start time by trough, and `more` adds further
 * stages beside the rolling.
 */
const sheet = (shift: string, rolled: Record<number, string>, more: object = {}, coagulated = '2026-03-08') => ({
  factory: 'A1',
  productionLine: 'MN1',
  taodongDate: coagulated,
  date: '2026-03-09',
  shift,
  currentStage: 'canmu',
  stageData: {
    canmu: {
      params: {
        canmuChannels: Object.entries(rolled).map(([trough, tgBatDau]) => ({
          muong: Number(trough),
          tgBatDau,
          canDate: '2026-03-09',
        })),
      },
    },
    ...more,
  },
})

const field = (id: string) => document.getElementById(id) as HTMLInputElement
/**
 * Fires both events that a browser sends for a changed field, then draws at once so that the next
 * step finds the current cells.
 */
function type(id: string, text: string) {
  field(id).value = text
  field(id).dispatchEvent(new Event('input', { bubbles: true }))
  field(id).dispatchEvent(new Event('change', { bubbles: true }))
  drawNow()
}

test('counts become numbered trolleys, beside what others saved and the oven took', async () => {
  // Trolley 1 of trough 1 is already in the oven since 08:00, which is why its count cannot go
  // down to 0.
  const dried = {
    taohat: { params: { trolleys: [{ trolleyNo: 1, muongNo: 1 }], muongThung: [{ muong: 1, soThung: 1 }] } },
    say: { trolleyDrying: [{ trolleyNo: 1, timeIn: '08:00', muongNos: [1] }] },
  }
  const { documents } = await withBackend({
    'productionLineRecords/early': sheet('SX-1', { 1: '06:05', 2: '06:40' }, dried),
    'productionLineRecords/late': sheet('SX-2', { 3: '14:10' }),
    // Of an older batch, which the list of the day does not hold.
    'productionLineRecords/older': { ...sheet('SX-2', { 2: '15:00' }, {}, '2026-03-06'), date: '2026-03-07' },
  })
  const said: string[] = []
  publish({
    currentFactory: 'A1',
    currentUser: { id: 'tester', role: 'admin', hoTen: 'Nguyễn Thị Ca' } as never,
    showToast: (message: unknown) => void said.push(String(message)),
  })
  modules._invalidateSchedDoc?.()
  Object.assign(processing, { date: '2026-03-09', stage: 'taohat', workspace: 'muNuoc' })
  document.body.innerHTML = '<div id="taohatInline"></div>'
  await TabMES.loadLineRecords()
  await open()
  await vi.waitFor(() => expect(sheetsRead()).toBe(true))
  show('taohatInline', view)
  // Four troughs were rolled and only trough 1 has a count. M2 stands there twice: once from the
  // early sheet and once from the older batch.
  expect(document.getElementById('thMissWarn_MN1')!.textContent).toContain(
    '3/4 mương ĐÃ CÁN nhưng CHƯA nhập số thùng: M2, M3, M2',
  )

  type('thNum_MN1_0', '0') // it is in the oven
  type('thNum_MN1_1', '2')
  type('thNum_MN1_3', '1')
  // Takes number 2 for trough 3 while the counts are still only typed, so the save has to go on
  // from 3.
  const theirs = sheet('SX-2', { 3: '14:10' }, { taohat: { params: { trolleys: [{ trolleyNo: 2, muongNo: 3 }] } } })
  documents.commit([{ set: 'productionLineRecords/late', data: theirs }])
  // The change has arrived but is not yet in the table; the save itself has to take it in.
  await vi.waitFor(() => expect(liveLists.batchSheets?.waiting).toBe(true))
  await saveCrumbing()
  drawNow()

  const stored = (id: string) => {
    const { currentStage, stageData } = documents
      .list<LineRecord>('productionLineRecords')
      .find((one) => one.id === id)!.data
    const { trolleys, muongThung, paramTGXepHoc } = stageData!.taohat!.params!
    const shown = trolleys!.map(({ trolleyNo, muongNo, xhTime }) => `${trolleyNo}:${muongNo} ${xhTime ?? ''}`)
    return [currentStage, shown.join(', '), muongThung?.map(({ soThung }) => soThung), paramTGXepHoc]
  }
  // Trough 2 gets trolleys 3 and 4, filled at its rolling start of 06:40. Trolley 1 had no time
  // and keeps none, so the first filling time is 06:40 as well.
  expect(stored('early')).toEqual(['taohat', '1:1 , 3:2 06:40, 4:2 06:40', [1, 2], '06:40'])
  // The numbers run on across the sheets: the older batch gets 5, after 3 and 4 on the early one.
  expect(stored('older')).toEqual(['taohat', '5:2 15:00', [1], '15:00'])
  // Two sheets, not three: nothing was typed for the late one. The refused count is reported
  // beside the success.
  expect([said.pop(), ...troubles()]).toEqual([
    expect.stringContaining('Đã lưu 2 phiếu băm tinh.'),
    expect.stringContaining('Không giảm được số thùng của mương 1'),
  ])
  // The first cell is back at 1 although 0 was typed, and the third shows the trolley that the
  // other machine stored.
  expect([0, 1, 2, 3].map((at) => field(`thNum_MN1_${at}`).value)).toEqual(['1', '2', '1', '1'])
})
