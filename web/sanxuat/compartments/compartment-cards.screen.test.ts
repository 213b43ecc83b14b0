/*
 * Plays one story on the drawn cards against a test backend: shifts count bales, trolleys are
 * packed into lots, and the compartment is closed elsewhere. Between the steps the test writes
 * straight into the store, as a colleague's machine would, and then checks what was saved and what
 * the user was told. The steps build on each other: the lots depend on the trolleys still free,
 * and the last part on trolleys that left the oven on the day in view. Their order must therefore
 * stay.
 */
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { forget } from '#components/page/drawing'
import { drawNow, show } from '#components/screens'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import '#sanxuat/page'
import { loadPackaging } from '#sanxuat/lots/lot-book'
import { takeOthers } from '#sanxuat/processing/day-sheets'
import { processing } from '#sanxuat/processing/processing-state'
import { TabMES } from '#sanxuat/processing/processing'
import { liveLists } from '#sanxuat/processing/processing-state'
import { modules, publish } from '#utils/modules'
import { QCache } from '#sanxuat/qcache'
import { loadFinishedLots } from '#sanxuat/lots/factory-lots'
import { open, view } from './compartment-cards'
import { saveCount, setExtra } from './compartment-counts'
import { changePack, packIntoLots, pickTo } from './compartment-pack'

/**
 * Catches the messages to the user. The checks take the last one with `pop`, so a further message
 * after the expected one would make them fail.
 */
const said: string[] = []
/**
 * `modules` is shared by the whole page, so what the test replaces there is put back at the end.
 */
const before = {
  currentFactory: modules.currentFactory,
  currentUser: modules.currentUser,
  showToast: modules.showToast,
}
// Kept reads, such as those of the balances, would otherwise carry over from an earlier run.
beforeEach(() => {
  said.length = 0
  QCache.drop()
})
afterAll(() => {
  for (const list of Object.values(liveLists)) list?.stop()
  forget('cards')
  processing.date = ''
  QCache.drop()
  publish(before)
})

/**
 * The exit lies on the 10th whatever `date` says. So the trolley dated the 9th is one that stayed
 * in the oven over the change of day.
 */
const trolley = (trolleyNo: number, date: string, timeOut: string) => ({
  trolleyNo,
  date,
  timeIn: '06:00:00',
  timeOut,
  exitAbs: Date.parse(`2026-03-10T${timeOut}Z`) / 60_000,
  ngaySanXuat: '2026-03-10',
  raLoCa: 'SX-1',
})
/**
 * `more` is spread last and so can replace any of the fields above it.
 */
const campaign = (trolleyDrying: object[], more?: object) => ({
  factory: 'A4',
  productionLine: 'MT1',
  lineGroup: 'muTap',
  date: '2026-03-09',
  storageCompartment: 'n1',
  storageBinLabel: 'Ngăn 1',
  storageInfo: { dry: 5000, drc: 50 },
  product: 'SVR10',
  stageData: { taohat: { params: { paramKLHoc: 10 } }, say: { trolleyDrying } },
  ...more,
})

// Records r and s are two campaigns of the same compartment. Only r has trolleys, but both carry
// counts, so that saving has something to bring together.
test('bales of a compartment lie in one place, and no trolley goes into two lots', async () => {
  const { documents } = await withBackend({
    'shiftSchedules/A4_2026-03-10': {
      lineSchedules: { muTap: [{ code: 'SX-1', name: 'Ca 1', startTime: '06:00', endTime: '18:00' }] },
    },
    'baleTypes/b': { name: 'Bành 35', baleWeight: 35, balesPerPackage: 36, packagesPerLot: 4 },
    'eudrBlending/n1': {
      materialType: 'coagulum',
      factory: 'A4',
      status: 'processing',
      date: '2026-03-01',
      plotCodes: ['L1'],
    },
    // The numbers of the trolleys begin again every day.
    [`${LINE_RECORDS}/r`]: campaign(
      [
        trolley(1, '2026-03-09', '07:00:00'),
        trolley(1, '2026-03-10', '11:00:00'),
        trolley(2, '2026-03-10', '11:20:00'),
      ],
      { soBanhByCa: { '2026-03-09|SX-1': 4 } },
    ),
    [`${LINE_RECORDS}/s`]: campaign([], { soBanhByCa: { '2026-03-08|SX-1': 3 }, banhExtra: [{ key: '', count: 0 }] }),
  })
  publish({
    currentFactory: 'A4',
    currentUser: { id: 'tester', role: 'admin' } as never,
    showToast: (text: unknown) => void said.push(String(text)),
  })
  modules._invalidateSchedDoc?.()
  Object.assign(processing, { date: '2026-03-10', stage: 'say', workspace: 'muTap' })
  document.body.innerHTML = '<div id="cards"></div>'
  // The cards need the line records and the lot book before they can be drawn; until then `view`
  // shows a placeholder.
  await Promise.all([TabMES.loadLineRecords(), loadPackaging(), loadFinishedLots()])
  await open()
  show('cards', view)
  // The three buttons not pressed match the three trolleys of r.
  await vi.waitFor(() => {
    drawNow()
    expect(document.querySelectorAll('[aria-pressed=false]')).toHaveLength(3)
  })

  // ---- counts: what the store holds goes along, also what was counted a moment ago
  documents.update(`${LINE_RECORDS}/s`, { soBanhByCa: { '2026-03-08|SX-1': 5 } })
  // The extra row of s has an empty key, that is no shift yet, so a count for it is refused.
  expect(await setExtra('n1', 0, 'count', '7')).toBe(false)
  expect(said.pop()).toContain('Chọn CA')
  // The store gets 6 just before the user saves 0. The 0 is written all the same, but the message
  // names the 6 that it replaced.
  documents.update(`${LINE_RECORDS}/r`, { 'soBanhByCa.2026-03-10|SX-1': 6 }) // by a colleague, in the same second
  expect(await saveCount('n1', '2026-03-10|SX-1', '0')).toBe(true)
  await vi.waitFor(() => expect(said.pop()).toContain('6 (bạn nhập 0)'))
  // After saving, the counts of both campaigns lie in r and are gone from s. The 5 shows that the
  // store was read again, since the page had begun with 3; the 0 is kept as a count and not
  // dropped.
  const [main, other] = ['r', 's'].map((id) => documents.get<LineRecord>(`${LINE_RECORDS}/${id}`)!)
  expect(main!.soBanhByCa).toEqual({ '2026-03-08|SX-1': 5, '2026-03-09|SX-1': 4, '2026-03-10|SX-1': 0 })
  expect(main!.banhExtra).toHaveLength(1)
  expect([other!.soBanhByCa, other!.banhExtra]).toEqual([undefined, undefined])

  // ---- lots
  const packed = (id: string) => documents.get<FinishedLot>(`${FINISHED_LOTS}/${id}`)!
  // Written after the lot book was read, so the page still takes trolley 2 for free.
  documents.set(`${FINISHED_LOTS}/theirs`, {
    factory: 'A4',
    code: '9',
    sourceLineRecordIds: ['r'],
    packedTrolleys: [{ recId: 'r', trolleyNo: '2', date: '2026-03-10' }],
  })
  // All three trolleys are picked. 360 bales of 35 kg make 12,600 kg, which is refused against
  // their dry weight before any lot is written.
  pickTo('n1', 3)
  changePack('n1', { banh: 360, bt: 'b' })
  await packIntoLots('n1')
  expect(said.pop()).toContain('360 bành nặng 12.600 kg, quy khô của 3 thùng là ')
  // Nine bales weigh 315 kg and pass that check. Now the trolley taken by the colleague is found,
  // and the single lot in the store shows that nothing was written.
  changePack('n1', { banh: 9 })
  await packIntoLots('n1')
  expect(said.pop()).toContain('thùng #2 vừa được xếp vào lô 9')
  expect(documents.list(FINISHED_LOTS)).toHaveLength(1)

  // Packing waits for the confirmation, so its promise is awaited after the click; awaiting it at
  // once would never end.
  const again = packIntoLots('n1') // the book was read again: the others are free
  await vi.waitFor(() => document.querySelector<HTMLButtonElement>('[role=alertdialog] .btn-primary')!.click())
  await again
  // Both trolleys have number 1, so the date is what tells them apart in the lot. Its production
  // date is the day of exit, not the 9th on which the campaign began.
  const [made] = documents.list<FinishedLot>(FINISHED_LOTS).filter(({ id }) => id !== 'theirs')
  expect(packed(made!.id)).toMatchObject({
    totalBales: 9,
    product: 'SVR10',
    productionDate: '2026-03-10',
    hoBanh: { n1: 9 },
    blendingRefs: ['n1'],
    declaredSource: { plotCodes: ['L1'] },
    packedTrolleys: [
      { recId: 'r', trolleyNo: '1', date: '2026-03-09' },
      { recId: 'r', trolleyNo: '1', date: '2026-03-10' },
    ],
  })

  // ---- bales of another grade, counted once all trolleys are in lots
  await setExtra('n1', 0, 'key', '2026-03-10|SX-1')
  // Together with its shift and count, the extra row now says that three bales of that shift are
  // SVR20.
  await setExtra('n1', 0, 'grade', 'SVR20')
  await setExtra('n1', 0, 'count', '3')
  drawNow()
  expect(document.querySelector('[data-ngan=n1]')!.textContent).toContain('Các thùng đã vào lô hết')
  changePack('n1', { banh: 4 })
  await packIntoLots('n1')
  // No trolley is free any more, so the counted bales are the limit: four are refused, three go
  // through.
  expect(said.pop()).toContain('SVR 20 chỉ còn 3 bành')
  changePack('n1', { banh: 3 })
  await packIntoLots('n1')
  // A lot of such late bales still names a trolley as its source, here one that lot 9 already
  // holds.
  const late = documents.list<FinishedLot>(FINISHED_LOTS).find(({ data }) => data.product === 'SVR20')
  expect(late?.data).toMatchObject({
    totalBales: 3,
    hoBanh: { n1: 3 },
    packedTrolleys: [{ recId: 'r', trolleyNo: '2', date: '2026-03-10' }],
  })
  drawNow()
  expect(document.querySelector('[data-ngan=n1]')!.textContent).toContain('Chưa có thùng nào ra lò chờ đóng lô')

  // ---- closed on another machine while the bales of its last trolleys are being counted
  for (const id of ['r', 's']) documents.update(`${LINE_RECORDS}/${id}`, { nganClosed: true })
  // Changes from other machines reach the cards through `takeOthers`, so it is repeated until the
  // closing has arrived.
  await vi.waitFor(() => {
    takeOthers()
    drawNow()
    expect(document.querySelector('[data-ngan=n1]')?.textContent).toContain('đã đóng')
  })
  // Trolleys left the oven on the day in view, so the closed compartment keeps its full card and
  // the fields for counting.
  expect(document.querySelectorAll('[data-ngan=n1] [data-count]').length).toBeGreaterThan(0)
})
