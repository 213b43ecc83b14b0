/*
 * Plays the work of the day books through their forms and cells, and checks what ends up in the
 * stored documents. A test first fills the backend, then opens the day, opens a form or draws the
 * machine book, types and presses. Saving is asynchronous, so the checks wait for a message or for
 * the stored day. Changes by a colleague are made directly on the documents, behind the page's
 * back. Two helpers, freeOf and placeOf, are also called directly with small lists.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow, show } from '#components/screens'
import type { Truck } from '#eudr/trucks/trucks'
import { BLENDING } from '#records/blending'
import { HARVEST } from '#records/harvest'
import { type MachineRun, WORKBOOK_DAYS, type WorkbookDay } from '#records/latex-workbook'
import { fillIn, leaveDay, openDay, press, said } from '#sanxuat/lytam/testing'
import { TabLyTam } from '#sanxuat/lytam/workbook'
import { moHo } from './ho'
import { placeOf, view } from './may'
import { moXe } from './xe'
import { freeOf } from './xe-wex'

const day = '2026-03-02'
/**
 * The key of a day's workbook is the factory and the day, joined by an underscore.
 */
const path = `${WORKBOOK_DAYS}/A2_${day}`
const wex = { id: 'w1', soXe: '61H-1', ngay: day, trip: 1, dvcs: 'A01', soCt: '', thuMua: false }
/**
 * A truck as the weighbridge import leaves it: it carries wex and plotCodes but no weighings. The
 * first test expects both to survive an edit by hand.
 */
const imported = { stt: 1, xe: '61H-1', nhan: 3000, drc: 30, ho: '2', wex, plotCodes: ['VA01'] }

// Leaves the opened day after each test, so that the next one does not start from it.
afterEach(leaveDay)

test('a truck: weighings with thousands dots, and an imported one keeps its origin', async () => {
  const { documents } = await withBackend({ [path]: { factory: 'A2', ngay: day, xe: { x1: imported } } })
  await openDay(day)
  moXe('x1')
  // The dot separates thousands, so this is 12,500 kg. With one weighing only, nothing can be
  // subtracted and the save is refused.
  fillIn({ xCan1: '12.500' })
  await press('Lưu')
  await vi.waitFor(() => expect(said()).toContain('Nhập đủ Cân lần 1 và Cân lần 2'))
  // A DRC of 0 stays refused even after the question has been answered with "Vẫn lưu".
  fillIn({ xCan2: '2.300', xDrc: '0' })
  await press('Lưu')
  await press('Vẫn lưu')
  await vi.waitFor(() => expect(said()).toContain('DRC phải trong khoảng 0–100%'))
  // The comma is the decimal sign: 31.5%.
  fillIn({ xDrc: '31,5' })
  await press('Lưu')
  // Received is the difference of the weighings, 12,500 - 2,300 = 10,200 kg, and replaces the
  // imported 3,000.
  await vi.waitFor(() =>
    expect(documents.get<WorkbookDay>(path)!.xe!.x1).toMatchObject({
      ...imported,
      nhan: 10_200,
      can1: 12_500,
      drc: 31.5,
    }),
  )
})

test('a truck that was taken over from the weighbridge is written down by hand only as another trip', async () => {
  const { documents } = await withBackend({ [path]: { factory: 'A2', ngay: day, xe: { x1: imported } } })
  await openDay(day)
  moXe()
  // The plate is typed in small letters and must still be recognised as the imported 61H-1.
  fillIn({ xXe: '61h-1', xCan1: '5.300', xCan2: '2.300' })
  await press('Lưu')
  await press('Xem lại')
  // Going back from the question must leave the book as it was, with x1 alone.
  expect(Object.keys(documents.get<WorkbookDay>(path)!.xe!)).toEqual(['x1'])
  await press('Lưu')
  await press('Chuyến khác, ghi')
  await vi.waitFor(() => expect(Object.keys(documents.get<WorkbookDay>(path)!.xe!)).toHaveLength(2))
})

test('two people mend the two weighings of a truck: what was received follows from both', async () => {
  const weighed = { stt: 1, xe: '61H-1', can1: 12_500, can2: 2500, nhan: 10_000 }
  const { documents } = await withBackend({ [path]: { factory: 'A2', ngay: day, xe: { x1: weighed } } })
  await openDay(day)
  moXe('x1')
  fillIn({ xCan1: '12.600' })
  // The colleague's second weighing makes 12,500 - 2,600 = 9,900 kg. This page still believes in
  // 2,500.
  documents.update(path, { 'xe.x1.can2': 2600, 'xe.x1.nhan': 9900 }) // the page has not heard of it yet
  await press('Lưu')
  // The stored figure must be 12,600 - 2,600 = 10,000. Working from the page's old values would
  // give 10,100, and keeping the colleague's would leave 9,900.
  await vi.waitFor(() =>
    expect(documents.get<WorkbookDay>(path)!.xe!.x1).toMatchObject({ can1: 12_600, can2: 2600, nhan: 10_000 }),
  )
})

test('the DRC of a truck that was emptied into two tanks is corrected for both parts, its own readings stay', async () => {
  // The second part has the same plate and the same wex as the first, but its own tank, mass and
  // pH.
  const rest = { ...imported, stt: 2, nhan: 1200, ho: '3', ph: 10 }
  const { documents } = await withBackend({ [path]: { factory: 'A2', ngay: day, xe: { x1: imported, x2: rest } } })
  await openDay(day)
  moXe('x1')
  // The DRC belongs to the whole truck and goes to both rows. The pH of 9.8 stays with x1, while
  // x2 keeps its 10.
  fillIn({ xHo: '2', xDrc: '28,5', xPh: '9,8' })
  await press('Lưu')
  await press('Sửa cả xe')
  await vi.waitFor(() =>
    expect(documents.get<WorkbookDay>(path)!.xe).toMatchObject({
      x1: { ...imported, drc: 28.5, ph: 9.8 },
      x2: { ...rest, drc: 28.5 },
    }),
  )
})

test('trucks of the weighbridge: never more than is free, and nothing of an import with a mistake', async () => {
  const record = { importDate: day, soXe: '61H-1', donVi: 'Veloa', muNuoc: 3000, drc: 0, wexDvcs: 'A01', source: 'WEX' }
  // Another factory has already used 500 kg of truck w2, which leaves 3,000 - 500 = 2,500 kg.
  const poured = { deliveryId: 'w2', soXe: '61H-2', ngay: day, tripNo: 1, allocatedKg: 500, wexDvcs: 'A01' }
  const { documents } = await withBackend({
    [`${HARVEST}/w1`]: record,
    [`${HARVEST}/w2`]: { ...record, soXe: '61H-2' },
    // The weighbridge has put it on this day since.
    [`${HARVEST}/w3`]: { ...record, soXe: '61H-3' },
    [`${WORKBOOK_DAYS}/A2_2026-03-01`]: { xe: { x: { nhan: 3000, wex: { ...wex, id: 'w3', ngay: '2026-03-01' } } } },
    [`${BLENDING}/h1`]: { date: day, factory: 'A1', code: 'H1/1', allocations: [poured] },
  })
  await openDay(day)
  TabLyTam.moWex?.()
  await vi.waitFor(() => expect(document.getElementById('wexKg1')).toBeTruthy())
  // The third truck, w3, was taken whole by the book of the day before: 3,000 of 3,000 kg. Nothing
  // is free, so it cannot be ticked.
  expect((document.getElementById('wexChon2') as HTMLInputElement).disabled).toBe(true)
  for (const at of [0, 1]) (document.getElementById(`wexChon${at}`) as HTMLInputElement).checked = true
  // The first truck is 0.4 kg over its free 3,000 and is let through; the second is 0.6 kg over
  // its 2,500 and is refused, shown rounded as 2.501.
  fillIn({ wexKg0: '3.000,4', wexKg1: '2.500,6' })
  await press('Nạp xe đã chọn')
  await vi.waitFor(() => expect(said()).toContain('Xe 61H-2: 2.501 kg > phần còn lại 2.500 kg'))
  // The first truck alone would have been fine, but one mistake holds back the whole import, and
  // not even the day's document is created.
  expect(documents.get(path)).toBeNull()
  fillIn({ wexKg1: '1.000', wexHo1: '3' })
  await press('Nạp xe đã chọn')
  await vi.waitFor(() => expect(said()).toContain('Đã nạp 2 xe từ WEX'))
  // Sorted by stt, because the keys of the rows promise no order.
  const rows = Object.values(documents.get<WorkbookDay>(path)!.xe!).sort((a, b) => a.stt! - b.stt!)
  // The weighbridge's DRC of 0 arrives as null, meaning not measured, and a tank that was left
  // blank is null too.
  expect(rows).toMatchObject([
    { stt: 1, nhan: 3000.4, drc: null, ho: null, wex: { id: 'w1' } },
    { stt: 2, nhan: 1000, ho: '3', wex: { id: 'w2' } },
  ])
})

test('what rows have taken of a truck counts, also under a new id of its record', () => {
  const truck = (id: string, soXe: string, _tripNo = 1) => ({ id, soXe, _tripNo, ngay: day, muNuoc: 3000 }) as Truck
  // The first truck has a new id, but plate, day and trip agree with the row of w1. The third has
  // the same plate on trip 2 and must not be taken for it.
  const trucks = [truck('new', '61H-1'), truck('w2', '61H-2'), truck('w3', '61H-1', 2)]
  const rows = [{ nhan: 1000, wex }, { nhan: 500, wex: { ...wex, id: 'w2', soXe: 'x' } }, { nhan: 700 }]
  // 3,000 - 1,000 for the first; 3,000 - 500 for the second, found by its id although the plate
  // differs; the third is untouched. The 700 kg row has no wex and takes from none of them.
  expect(freeOf(trucks, rows).map(({ con }) => con)).toEqual([2000, 2500, 3000])
})

test('the treatment of a feed tank follows the cells, and a second batch of the same day asks', async () => {
  const { documents } = await withBackend({
    [path]: { factory: 'A2', ngay: day, ho: { h1: { hoSo: '1', loai: 'HA', ngayLT: '2026-03-03' } } },
  })
  await openDay(day)
  moHo()
  fillIn({ hKg: '10.000', hTl_drc: '38', hTl_nh3: '0,2' })
  fillIn({ hDrcMuc: '32' })
  // Water to bring 10,000 kg from 38% down to 32%: 10,000 × 38 / 32 - 10,000 = 1,875. It is there
  // as soon as the cells are filled, before any button is pressed.
  expect(document.getElementById('hVN')!.textContent).toBe('1.875')
  await press('↓ Điền vào hóa chất thêm')
  await press('Lưu')
  // The book already has a batch in tank 1, so the save asks before it adds another.
  await press('Ghi thêm mẻ')
  // With the water the mass is 11,875 kg. At 0.5% it needs 59.4 kg of ammonia, of which 10,000 ×
  // 0.2% = 20 kg is already in it, leaving 39.4.
  await vi.waitFor(() =>
    expect(Object.values(documents.get<WorkbookDay>(path)!.ho!)).toContainEqual(
      expect.objectContaining({
        kgMu: 10_000,
        hc: { nuoc: 1875, nh3: 39.4, dahp: null, tmtd: null },
        calc: { drcMuc: 32, nh3Muc: 0.5 },
      }),
    ),
  )
})

test('the place of a cycle in a list that another shift changed', () => {
  // placeOf gets the list as it is now, the list as the page knew it, and a place in the latter.
  // It answers with the place in the present list, or -1 when that cycle is gone. In the last case
  // the start is unchanged, so the cycle is still found although its end differs.
  const [a, b, c]: MachineRun[] = [{ bd: '06:00', kt: '08:00' }, { bd: '08:30', kt: null }, { bd: '11:00' }]
  expect(placeOf([a!, b!, c!], [a!, b!], 1)).toBe(1) // one more
  expect(placeOf([b!], [a!, b!], 1)).toBe(0) // the first was removed
  expect(placeOf([a!], [a!, b!], 1)).toBe(-1) // this one was
  expect(placeOf([b!, c!], [a!, b!], 1)).toBe(0) // the first was removed, and another one came
  expect(placeOf([a!, c!], [a!, b!], 1)).toBe(-1) // the same of this one
  expect(placeOf([a!, { ...b!, kt: '10:00' }], [a!, b!], 1)).toBe(1) // its end was typed meanwhile
})

test('a time that is typed while a colleague takes out an earlier cycle stays with its own', async () => {
  const [a, b, c]: MachineRun[] = [
    { bd: '06:00', kt: '08:00' },
    { bd: '08:30', kt: null },
    { bd: '23:00', kt: null },
  ]
  const { documents } = await withBackend({ [path]: { factory: 'A2', ngay: day, may: { 3: { cyc: [a, b, c] } } } })
  await openDay(day)
  document.body.innerHTML = '<div id="book"></div>'
  show('book', view)
  drawNow()
  // The id holds machine, place and field: the end of the second cycle of machine 3, the one that
  // began at 08:30.
  const cell = document.getElementById('may3-1-kt') as HTMLInputElement
  cell.focus()
  cell.value = '11:00'
  documents.update(path, { 'may.3.cyc': [b, c] })
  // The change event must come after the page has the shorter list; otherwise the shift of places
  // would not be tested.
  await vi.waitFor(() => expect(TabLyTam._doc.may![3]!.cyc).toHaveLength(2))
  cell.dispatchEvent(new Event('change', { bubbles: true }))
  // Place 1 now belongs to the cycle of 23:00. The typed end has to follow its own cycle to place
  // 0 and leave the other alone.
  await vi.waitFor(() => expect(documents.get<WorkbookDay>(path)!.may![3]!.cyc).toEqual([{ ...b, kt: '11:00' }, c]))
})

test('start and end of a cycle, typed one after the other before the page hears of the first, are both stored', async () => {
  const { documents } = await withBackend({
    [path]: { factory: 'A2', ngay: day, may: { 3: { cyc: [{ bd: '14:04' }] } } },
  })
  await openDay(day)
  document.body.innerHTML = '<div id="book"></div>'
  show('book', view)
  drawNow()
  // Both changes are sent without any waiting between them, so the second is made while the first
  // is still on its way.
  for (const [field, time] of [
    ['bd', '08:00'],
    ['kt', '11:30'],
  ]) {
    const cell = document.getElementById(`may3-0-${field}`) as HTMLInputElement
    cell.focus()
    cell.value = time!
    cell.dispatchEvent(new Event('change', { bubbles: true }))
  }
  // If the second save started from the list as first loaded, the start would fall back to 14:04.
  await vi.waitFor(() => expect(documents.get<WorkbookDay>(path)!.may![3]!.cyc).toEqual([{ bd: '08:00', kt: '11:30' }]))
})
