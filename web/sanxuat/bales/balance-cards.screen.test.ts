/*
 * Runs the balance cards against a test backend, from the stored documents through the drawn
 * fields and back to the store. The first test follows one tank through its whole life: counts by
 * shift, a colleague's writes in between, a line of another grade, and the closing. Its steps
 * build on each other, so their order matters. The second test checks only that the view is held
 * while a packing run is going on. Both share the published user, factory and toast list, which
 * are put back at the end.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { forget } from '#components/page/drawing'
import { drawNow, show } from '#components/screens'
import type { LineRecord } from '#records/line-records'
import type { ProductionBatch } from '#records/production-batches'
import '#sanxuat/page'
import { loadPackaging } from '#sanxuat/lots/lot-book'
import { processing } from '#sanxuat/processing/processing-state'
import { TabMES } from '#sanxuat/processing/processing'
import { liveLists } from '#sanxuat/processing/processing-state'
import { viewHeld } from '#sanxuat/view-held'
import { modules, publish } from '#utils/modules'
import { QCache } from '#sanxuat/qcache'
import { open, view } from './balance-cards'
import { saveHoChot, saveHoExtra } from './balance-save'
import { packButton } from './packing-groups'

/**
 * The day in view. The tank coagulated the day before, so its trolleys leave on a later day than
 * the one its record is dated.
 */
const day = '2026-03-04'
const shift = (code: string, startTime: string, endTime: string) => ({ code, name: code, startTime, endTime })
/**
 * Shift 3 runs past midnight, which is what makes the late trolley below belong to the next day.
 */
const plan = [shift('1', '06:00', '14:00'), shift('2', '14:00', '22:00'), shift('3', '22:00', '06:00')]
const trolley = (trolleyNo: number, timeIn: string, timeOut: string) => ({
  trolleyNo,
  muongNos: [1],
  dateIn: day,
  timeIn,
  timeOut,
})
/**
 * Holds one count in the older form, under the bare code `1`, and one with its day, of a shift two
 * days before the day in view.
 */
const batch: Omit<ProductionBatch, 'id'> = {
  factory: 'A1',
  batchNo: 'H1',
  date: '2026-03-03',
  product: 'SVR3L',
  processStage: 'taodong',
  status: 'taodong_done',
  createdAt: new Date('2026-03-03'),
  soBanhByCa: { 1: 7, '2026-03-02|2': 1 },
}
/**
 * Trolley 1 leaves at 11:00, within shift 1. Trolley 2 leaves at 23:30, within shift 3, so its
 * bales go under `2026-03-05|3`.
 */
const record: Omit<LineRecord, 'id'> = {
  factory: 'A1',
  productionLine: 'MN1',
  date: day,
  taodongDate: '2026-03-03',
  linkedBatches: [{ batchId: 'h', batchNo: 'H1', muongs: [1] }],
  stageData: { say: { trolleyDrying: [trolley(1, '07:00', '11:00'), trolley(2, '20:00', '23:30')] } },
}
const toasts: string[] = []
/**
 * What was published before the tests, to be put back after them.
 */
const before = {
  currentFactory: modules.currentFactory,
  currentUser: modules.currentUser,
  showToast: modules.showToast,
}

beforeAll(() => {
  publish({
    currentFactory: 'A1',
    currentUser: { id: 'tester', role: 'admin' },
    showToast: (text: string) => toasts.push(text),
  })
})
// Each test starts without toasts and without cached reads, so that `toasts.at(-1)` can only be
// its own.
beforeEach(() => {
  toasts.length = 0
  QCache.drop()
})
// The live lists would go on listening after the tests, so they are stopped before the old values
// are published again.
afterAll(() => {
  for (const list of Object.values(liveLists)) list?.stop()
  forget('cards')
  processing.date = ''
  QCache.drop()
  publish(before)
})

/**
 * Draws first, so the field is looked up in the page as the present state has it. Null when the
 * shift has no cell.
 */
const field = (key: string) => {
  drawNow()
  return document.querySelector<HTMLInputElement>(`[data-key="${key}"] input`)
}
/**
 * The field is looked up again for the event, because each lookup draws and may replace the
 * element.
 */
function type(key: string, text: string) {
  field(key)!.value = text
  field(key)!.dispatchEvent(new Event('change', { bubbles: true }))
}

test('each shift counts its own bales of a tank, beside what other machines write', async () => {
  const { documents } = await withBackend({
    'productionBatches/h': batch,
    'productionLineRecords/r': record,
    [`shiftSchedules/A1_${day}`]: { lineSchedules: { muNuoc: plan } },
    'baleTypes/b': { name: 'Bành', baleWeight: 33.33 },
  })
  // Reads the backend's document and not the page's copy, which is changed ahead of it.
  const stored = () => documents.get<ProductionBatch>('productionBatches/h')!
  modules._invalidateSchedDoc?.()
  document.body.innerHTML = '<div id="cards"></div>'
  processing.date = day
  await Promise.all([TabMES.loadBatches(), TabMES.loadLineRecords(), loadPackaging()])
  show('cards', view)
  await open()
  // The night shift counts for the next day. The older count without a day can only be that of the first shift.
  await vi.waitFor(() => expect(field(`${day}|1`)).toHaveProperty('value', '7'))
  expect(field('2026-03-05|3')).toBeNull()
  // A shift of another day shows its count but cannot be changed from here.
  expect(field('2026-03-02|2')).toHaveProperty('disabled', true)

  // Another device counts the night shift while this page still shows the older state; the save
  // below must leave that 4 alone.
  documents.commit([{ set: 'productionBatches/h', data: { soBanhByCa: { '2026-03-05|3': 4 } }, merge: true }])
  type(`${day}|1`, 'hai')
  expect(toasts.at(-1)).toContain('không phải là số bành')
  type(`${day}|1`, '12')
  // The bare key `1` is gone: saving a count with its day takes away the older one of the same
  // shift. The other two entries stay as they were.
  await vi.waitFor(() =>
    expect(stored().soBanhByCa).toEqual({ [`${day}|1`]: 12, '2026-03-05|3': 4, '2026-03-02|2': 1 }),
  )
  expect(stored().soBanhByCaGhi).toHaveProperty([`${day}|1`, 'boiId'], 'tester')

  const line = { grade: 'SVR5', count: 0 } // as older lines are stored
  documents.commit([{ set: 'productionBatches/h', data: { hoBanhExtra: [line] }, merge: true }])
  await vi.waitFor(() => expect(modules.batches?.[0]?.hoBanhExtra).toHaveLength(1))
  await vi.waitFor(() => expect(document.querySelector('[aria-label="Số bành cấp hạng khác"]')).toBeTruthy())
  // Bales need a day and shift first, so the count is refused and nothing is written.
  expect(await saveHoExtra('h', 0, 'count', '5')).toBe(false)
  expect(toasts.at(-1)).toContain('Chọn NGÀY · CA')
  const other = { key: `${day}|1`, grade: 'SVRL', baleTypeId: '', count: 2 }
  // A colleague puts a line in front, so the line that the page showed as number 0 now stands at
  // number 1.
  documents.commit([{ set: 'productionBatches/h', data: { hoBanhExtra: [other, line] }, merge: true }])
  // Both calls start from the same shown line. The second has to find it as the first left it, or
  // one of the two changes would be lost.
  await Promise.all([saveHoExtra('h', 0, 'key', `${day}|1`), saveHoExtra('h', 0, 'grade', 'SVRCV60')])
  expect(stored().hoBanhExtra).toMatchObject([other, { key: `${day}|1`, grade: 'SVRCV60', count: 0 }])
  // On a slow network the page shows what stood there before the last change once more.
  modules.batches![0]!.hoBanhExtra = [other, { key: '', ...line }]
  // The page shows the line without key and grade again, two changes behind, and the count still
  // lands on the right one.
  expect(await saveHoExtra('h', 1, 'count', '5')).toBe(true)
  expect(stored().hoBanhExtra).toMatchObject([other, { key: `${day}|1`, grade: 'SVRCV60', count: 5 }])

  // The tank had no bale type, so closing also writes the usual one of the catalogue, here the
  // only one.
  await saveHoChot('h', true)
  expect(stored()).toMatchObject({ hoChot: true, baleTypeId: 'b' })
  await vi.waitFor(() => expect(field(`${day}|1`)).toHaveProperty('disabled', true))
})

test('while lots are made of the bales in view, no other day or factory comes into view', async () => {
  document.body.innerHTML = '<div id="pack"></div>'
  // Replaced by the resolver of the promise once the button calls `run`; calling it then ends the
  // work.
  let made = () => {}
  const run = () => new Promise<void>((done) => (made = done))
  show('pack', () => packButton('group', 'Xếp', run, false))
  drawNow()
  document.querySelector<HTMLElement>('#pack button')!.click()
  // The hold must begin with the click and last until `made` is called, not merely until the next
  // draw.
  await vi.waitFor(() => expect(viewHeld()).toBeDefined())
  made()
  await vi.waitFor(() => expect(viewHeld()).toBeUndefined())
  forget('pack')
})
