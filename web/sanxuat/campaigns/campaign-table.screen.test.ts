/*
 * Plays the campaign sheet through in the page itself, against a test backend whose documents the
 * tests also change directly, as another machine would. Typing goes through the real input fields,
 * saving through `saveCampaigns`, and the outcome is read from the stored records, the toasts and
 * `troubles`. The first test is one long story: each step builds on the trolleys and the draft
 * that the step before left, so steps cannot be reordered or taken out alone. The second begins
 * with records of its own and looks at a save that overtakes the reading of the shift plans.
 */
import { nothing } from 'lit-html'
import { afterAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { forget } from '#components/page/drawing'
import { drawNow, show } from '#components/screens'
import { LINE_RECORDS, type DryingTrolley, type LineRecord } from '#records/line-records'
import '#sanxuat/page'
import '#sanxuat/bales/day-tanks'
import { forgetCompartmentBalances } from '#sanxuat/compartments/compartment-balance'
import { closeCompartment, reopenCompartment } from '#sanxuat/compartments/compartment-close'
import { openSheets, sheetsRead } from '#sanxuat/processing/day-sheets'
import { lineRecords, processing } from '#sanxuat/processing/processing-state'
import { TabMES } from '#sanxuat/processing/processing'
import { liveLists } from '#sanxuat/processing/processing-state'
import { absoluteMinutes } from '#utils/dates'
import { modules, publish } from '#utils/modules'
import { minuteChip } from './campaign-oven-card'
import { campaignLines, campaignDraft, trolleyRows } from './campaign-block'
import { saveCampaigns, troubles } from './campaign-save'
import { addTrolley } from './campaign-steps'
import { open, view } from './campaign-table'

/**
 * The tests publish their own factory, user and toast over these shared members, so the former
 * ones are kept here and put back at the end.
 */
const before = {
  currentFactory: modules.currentFactory,
  currentUser: modules.currentUser,
  showToast: modules.showToast,
}
// Lists, records and the chosen day live in modules and outlast a test. The record array is
// emptied in place because others hold the same array.
afterAll(() => {
  forget('sayTabRec')
  for (const list of Object.values(liveLists)) list?.stop()
  lineRecords.length = 0
  Object.assign(processing, { date: '', stage: 'xulymu' })
  publish(before)
})

const shift = (code: string, startTime: string, endTime: string, prodDate: string) => ({
  code,
  name: code,
  startTime,
  endTime,
  prodDate,
})
/**
 * The night shift of a plan works for the next production day: the plan of 2026-03-09 has SX-3
 * from 18:00 to 06:00 with `prodDate` 2026-03-10.
 */
const plan = (day: string, next: string) => ({
  [`shiftSchedules/A4_${day}`]: {
    lineSchedules: { muTap: [shift('SX-1', '06:00', '18:00', day), shift('SX-3', '18:00', '06:00', next)] },
  },
})
/**
 * `entryAbs` is reckoned on the calendar day of `date`. A trolley that went in on the evening
 * before its production day needs its own value through `more`.
 */
const trolley = (trolleyNo: number, date: string, timeIn: string, more?: Partial<DryingTrolley>): DryingTrolley => ({
  trolleyNo,
  date,
  timeIn,
  timeOut: '',
  entryAbs: absoluteMinutes(date, timeIn)!,
  ...more,
})
/**
 * With two trolleys in the oven, the entry of a third pushes the first out. The exits expected
 * below follow from that.
 */
const campaign = (bin: string, date: string, trolleyDrying: DryingTrolley[], more?: object) => ({
  factory: 'A4',
  productionLine: 'MT1',
  lineGroup: 'muTap',
  date,
  shiftStartDate: date,
  taodongDate: date,
  storageCompartment: bin,
  storageBinLabel: bin,
  currentStage: 'say',
  stageData: { say: { updatedAt: '2026-03-09T10:00:00Z', ovenTrolleys: 2, exitInterval: 20, trolleyDrying } },
  ...more,
})

/**
 * Counts from the end when negative: -1 is the lowest row, where a trolley just added stands.
 */
const entry = (at: number) => [...document.querySelectorAll<HTMLInputElement>('[data-col=in] input')].at(at)!
/**
 * Sends both events, as a browser does when a field is typed in and then left, and draws at once
 * so that the next line sees the result.
 */
function type(field: HTMLInputElement, text: string) {
  field.value = text
  field.dispatchEvent(new Event('input', { bubbles: true }))
  field.dispatchEvent(new Event('change', { bubbles: true }))
  drawNow()
}

// Trolleys #7 and #8 lie in the oven from the day before, in two compartments, one of them closed.
// The sheet of 2026-03-10 then gets entries from this page and from elsewhere.
test('trolleys of all compartments push each other; what another machine enters meanwhile is reckoned in', async () => {
  const { documents } = await withBackend({
    ...plan('2026-03-08', '2026-03-09'),
    ...plan('2026-03-09', '2026-03-10'),
    ...plan('2026-03-10', '2026-03-11'),
    'eudrBlending/n1': { materialType: 'coagulum', factory: 'A4', status: 'done', date: '2026-03-01' },
    'eudrBlending/n2': { materialType: 'coagulum', factory: 'A4', status: 'processing', date: '2026-03-01' },
    // Closed, and its last trolley is still in the oven.
    [`${LINE_RECORDS}/old`]: campaign('n1', '2026-03-08', [trolley(7, '2026-03-09', '17:00:00')], { nganClosed: true }),
    [`${LINE_RECORDS}/now`]: campaign('n2', '2026-03-09', [trolley(8, '2026-03-09', '17:20:00')]),
  })
  const said: string[] = []
  publish({
    currentFactory: 'A4',
    currentUser: { id: 'tester', role: 'admin', hoTen: 'Lê Văn Ca' } as never,
    showToast: (message: unknown) => void said.push(String(message)),
  })
  modules._invalidateSchedDoc?.()
  Object.assign(processing, { date: '2026-03-10', stage: 'say', workspace: 'muTap' })
  document.body.innerHTML = '<div id="sayTabRec"></div>'
  await TabMES.loadLineRecords()
  expect(minuteChip('MT1', 0, processing.date, 'vào')).toBe(nothing) // its plans are not read yet
  await open()
  await vi.waitFor(() => expect(sheetsRead()).toBe(true))
  show('sayTabRec', view)

  // From 18:00 on the shift works for the next day.
  vi.useFakeTimers({ now: new Date('2026-03-10T18:30+07:00'), toFake: ['Date'] })
  // Only `Date` is faked, so the timers that waiting and saving depend on go on running.
  drawNow()
  expect(document.body.textContent).toContain('Ca đang làm thuộc ngày sản xuất 11/03/2026')
  vi.useRealTimers()

  addTrolley('MT1')
  type(entry(-1), '193015') // in the evening before
  entry(-1).focus()
  entry(-1).dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }))
  expect(campaignDraft().added.map(({ begun }) => begun)).toEqual([false, true]) // no trolley until somebody types in it
  drawNow()
  // The first row is #7 of the closed compartment: the entries are 17:00, 17:20 and 19:30:15, so
  // the third pushes it out at 19:30:15. The trolley of the night shift will change that to 18:40.
  expect(entry(0).closest('tr')!.querySelector<HTMLInputElement>('[data-col=out] input')!.value).toBe('19:30:15')

  // Meanwhile the night shift has entered another one, which is number 1 now.
  const theirs = [
    trolley(8, '2026-03-09', '17:20:00'),
    trolley(1, '2026-03-10', '18:40:00', { entryAbs: absoluteMinutes('2026-03-09', '18:40')! }),
  ]
  documents.update(`${LINE_RECORDS}/now`, {
    'stageData.say.trolleyDrying': theirs,
    'stageData.say.updatedAt': '2026-03-10T01:00:00Z',
  })
  // Who has overlooked it at 20:00 would have written the evening before.
  vi.useFakeTimers({ now: new Date('2026-03-10T20:00+07:00'), toFake: ['Date'] })
  const saving = saveCampaigns()
  const box = () => document.querySelector('[role=alertdialog]')!
  // The row is still #1 here, because the colleague's trolley is taken in only after the question
  // has been answered.
  await vi.waitFor(() => expect(box().textContent).toContain('Thùng #1 (19:30): sẽ ghi là tối 09/03'))
  ;[...box().querySelectorAll('button')].find(({ textContent }) => textContent.includes('Xem lại'))!.click()
  await saving
  vi.useRealTimers()
  const storing = saveCampaigns()
  // The new rows go with the save: nobody types into them meanwhile.
  await vi.waitFor(() => expect(document.querySelector('.k-veil')).not.toBeNull(), { interval: 1 })
  await storing
  drawNow()
  // Puts a trolley on one line: number, entry, day of entry, exit, production day and shift, with
  // days cut to two digits and missing members left out.
  const stored = (id: string) =>
    documents
      .get<LineRecord>(`${LINE_RECORDS}/${id}`)!
      .stageData!.say!.trolleyDrying!.map(({ trolleyNo, timeIn, dateIn, timeOut, ngaySanXuat, raLoCa }) =>
        [trolleyNo, timeIn, dateIn?.slice(8), timeOut, ngaySanXuat?.slice(8), raLoCa].filter(Boolean).join(' '),
      )
  // #7 left at 18:40 on the 9th, when the colleague's trolley went in, but counts for the 10th,
  // since the night shift SX-3 works for that day.
  expect(stored('old')).toEqual(['7 17:00:00 09 18:40:00 10 SX-3'])
  // #8 goes out with the second entry of the evening. #1 did not change and is stored as the
  // colleague wrote it, hence without a day of entry.
  expect(stored('now')).toEqual(['8 17:20:00 09 19:30:15 10 SX-3', '1 18:40:00', '2 19:30:15 09'])
  expect(said.pop()).toContain('thùng bạn thêm nay là #2')

  // The row that Enter had begun gives its number to the next trolley.
  addTrolley('MT1')
  expect(campaignDraft().added.map(({ begun }) => begun)).toEqual([false])

  // Packed on another machine meanwhile: it stays, with all else that was typed.
  const packed = {
    packedTrolleys: [{ recId: 'now', trolleyNo: '2', date: '2026-03-10' }],
    sourceLineRecordIds: ['now'],
  }
  documents.set('eudrFinishedLots/lot', { code: '5', ...packed })
  const [place] = trolleyRows(campaignLines()[0]!).flatMap((row) => (row.trolleyNo === 2 ? row.place : []))
  // The draft is filled by hand in place of `removeTrolley`, so that the lot is first noticed
  // during the save. No entry time is noted, so `takeBack` leaves the removal alone.
  campaignDraft().removed.add(place!)
  campaignDraft().leaving.set(place!, { record: 'now', date: '2026-03-10', trolleyNo: 2 })
  await saveCampaigns()
  expect(said.pop()).toContain('thùng #2 ngày 10/03 vừa vào lô 5, nên đã trở lại bảng')
  // The removal is undone, the row that was added stays, and the record still has its three
  // trolleys.
  expect([campaignDraft().removed.size, campaignDraft().added.length, stored('now').length]).toEqual([0, 1, 3])
  campaignDraft().added.length = 0
  drawNow()

  // Two people copied the same paper.
  addTrolley('MT1')
  type(entry(-1), '193015')
  await saveCampaigns()
  expect(troubles()).toEqual(['Thùng vào lò 19:30:15 đã có người ghi (#2), nên không ghi lần nữa.'])
  expect([campaignDraft().added.length, stored('now').length]).toEqual([0, 3])
  drawNow()

  // A colleague has corrected the same entry.
  const corrected = (timeIn: string) =>
    documents
      .get<LineRecord>(`${LINE_RECORDS}/now`)!
      .stageData!.say!.trolleyDrying!.map((one) => (one.trolleyNo === 2 ? { ...one, timeIn } : one))
  type(entry(-1), '193500')
  // The stamp is renewed along with the trolley; without it `versionOf` would see no change made
  // elsewhere.
  documents.update(`${LINE_RECORDS}/now`, {
    'stageData.say.trolleyDrying': corrected('19:33:00'),
    'stageData.say.updatedAt': new Date().toISOString(),
  })
  await saveCampaigns()
  // What was typed here is stored, and the colleague's 19:33:00 is named in the message instead of
  // vanishing silently.
  expect(stored('now')[2]).toContain('2 19:35:00')
  expect(troubles().join()).toMatch(/người khác cũng vừa ghi: .*19:33:00 \(bạn nhập 19:35:00\)/)

  // Corrected since somebody took it out: it stays.
  const last = trolleyRows(campaignLines()[0]!).find((row) => row.trolleyNo === 2)!
  campaignDraft().removed.add(last.place)
  // Notes 19:33:00 as the time seen when it was taken out, while 19:35:00 is stored by now; the
  // difference brings the trolley back.
  campaignDraft().leaving.set(last.place, { record: 'now', date: '2026-03-10', trolleyNo: 2, timeIn: '19:33:00' })
  await saveCampaigns()
  expect([troubles().join(), stored('now').length]).toEqual([expect.stringContaining('Không xóa thùng #2'), 3])

  // One person types an exit, and then the trolley that pushes it out by the page's own reckoning.
  const exits = () => [...document.querySelectorAll<HTMLInputElement>('[data-col=out] input')]
  const inside = exits().findIndex(({ value, readOnly }) => !value && !readOnly)
  type(exits()[inside]!, '195500')
  addTrolley('MT1')
  type(entry(-1), '200500')
  await saveCampaigns()
  // The typed exit of 19:55 holds, although the entry at 20:05 would by itself give a later one,
  // and the save has nothing to complain about.
  expect([troubles(), exits()[inside]!.value]).toEqual([[], '19:55:00'])

  // A compartment changes together with its campaigns.
  const agree = async (work: Promise<void>) => {
    // The click fails while no dialog is there, and `waitFor` repeats it until the button exists.
    await vi.waitFor(() => document.querySelector<HTMLButtonElement>('[role=alertdialog] .btn-primary')!.click())
    await work
  }
  const state = () => [
    documents.get<{ status: string }>('eudrBlending/n2')!.status,
    documents.get<LineRecord>(`${LINE_RECORDS}/now`)!.nganClosed,
  ]
  documents.update(`${LINE_RECORDS}/now`, { storageInfo: { dry: 50_000 } })
  forgetCompartmentBalances()
  // Not awaited yet, because it goes on only once the question about the loss has been answered.
  const closing = closeCompartment('n2')
  await vi.waitFor(() =>
    expect(document.querySelector('[role=alertdialog]')?.textContent).toContain('vượt định mức hao hụt 5%'),
  )
  await agree(closing)
  expect(state()).toEqual(['done', true])
  await agree(reopenCompartment('n2'))
  // Reopening leaves the blend at "full", not at "processing" as it was before the closing.
  expect(state()).toEqual(['full', false])
})

test('who saves before the shifts of the day are read is not asked about the evening before', async () => {
  const { documents } = await withBackend({
    ...plan('2026-04-08', '2026-04-09'),
    ...plan('2026-04-09', '2026-04-10'),
    ...plan('2026-04-10', '2026-04-11'),
    'eudrBlending/n2': { materialType: 'coagulum', factory: 'A4', status: 'processing', date: '2026-04-01' },
    [`${LINE_RECORDS}/now`]: campaign('n2', '2026-04-09', []),
  })
  publish({ currentFactory: 'A4', currentUser: { id: 'tester', role: 'admin', hoTen: 'Lê Văn Ca' } as never })
  modules._invalidateSchedDoc?.()
  Object.assign(processing, { date: '2026-04-10', stage: 'say', workspace: 'muTap' })
  document.body.innerHTML = '<div id="sayTabRec"></div>'
  await TabMES.loadLineRecords()
  // Reads only the sheets. `open` follows together with the save, so the two entries are typed
  // while the plans are still unknown.
  await openSheets()
  await vi.waitFor(() => expect(sheetsRead()).toBe(true))
  show('sayTabRec', view)
  for (const time of ['231500', '010000']) {
    addTrolley('MT1')
    drawNow()
    type(entry(-1), time)
  }
  // Both start without waiting for each other, so the save has to wait for the plans by itself.
  void open()
  void saveCampaigns()
  const stored = () => documents.get<LineRecord>(`${LINE_RECORDS}/now`)!.stageData!.say!.trolleyDrying!
  // 23:15 belongs to the evening of the 9th, 01:00 to the 10th. Nobody answers a dialog here, so a
  // question would keep the trolleys from being stored and the wait would run out.
  await vi.waitFor(() => expect(stored().map(({ dateIn }) => dateIn)).toEqual(['2026-04-09', '2026-04-10']), 10_000)
})
