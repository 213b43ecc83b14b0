/*
 * Saves workbook rows late, twice or over somebody else's change, and checks what the stored day
 * keeps. Work reaches the books in two ways: straight through saveRow and deleteRow, or as an
 * entry given to lateWork.save, as a device sends it once it is connected again. An entry that
 * contradicts the books is refused first, and goes through when the same entry is sent again. The
 * books are imported without names, purely for what they do on loading.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { STORAGE_LOTS, type StorageLot, WORKBOOK_DAYS, type WorkbookDay } from '#records/latex-workbook'
import './books/may'
import './books/ptn'
import './books/tc'
import './books/xe'
import { lateWork } from '#sanxuat/late-entry'
import { leaveDay, openDay } from './testing'
import { saveRow, deleteRow } from './rows'
import { findRow } from './workbook'

const day = '2026-03-02'
const path = `${WORKBOOK_DAYS}/A2_${day}`
const truck = { stt: 1, xe: '61H-1', can1: 12_500, can2: 4500, nhan: 8000 }
const stamps = { suaLuc: '2026-03-02T01:00:00.000Z', suaBoi: 'tester' }

afterEach(() => {
  leaveDay()
  vi.restoreAllMocks()
})

test('a row typed without a network goes by what others have stored meanwhile', async () => {
  const { documents } = await withBackend({ [path]: { factory: 'A2', ngay: day, xe: { x1: truck } } })
  await openDay(day)
  const stored = () => documents.get<WorkbookDay>(path)!.xe!.x1
  // Taken before the others write: the save compares this row with the stored one to tell whose
  // change is whose.
  const shown = findRow('xe', 'x1')!
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  documents.update(path, { 'xe.x1.can2': 4300, 'xe.x1.nhan': 8200 })
  await saveRow('xe', 'x1', { can1: 12_600, nhan: 8100 }, day, shown) // as its form reckons
  // The net weight is reckoned again from both people's weighings, 12,600 − 4,300 = 8,300. Neither
  // the 8,100 of this form nor the stored 8,200 would fit them.
  expect(stored()).toMatchObject({ can1: 12_600, can2: 4300, nhan: 8300 })

  // The row shown still has 12,500, the stored one 12,600 and the new value is 12,700: the same
  // cell was changed twice, so nothing is written.
  await expect(saveRow('xe', 'x1', { can1: 12_700 }, day, shown)).rejects.toThrow('Cân lần 1 12.600 (bạn nhập 12.700)')
  await vi.waitFor(() => expect(findRow('xe', 'x1')).toMatchObject({ can1: 12_600 }))
  // Sent again on purpose, it goes over the other one.
  const entry = {
    work: 'dong',
    args: { book: 'xe', day, rows: { x1: { can1: 12_700 } }, shown: { x1: shown } },
    stamps,
  }
  // Fills the object it is given instead of making a new one, so both tries below are the same
  // waiting entry, with anything the refused try noted on it.
  const send = (at: object) => lateWork.save(Object.assign(at, { ...entry, shows: {} }), { title: '' })
  const waits = {}
  await expect(send(waits)).rejects.toThrow('12.600')
  await send(waits)
  expect(stored()).toMatchObject({ can1: 12_700 })
  documents.update(path, { 'xe.x1.can1': 12_600 })
  await vi.waitFor(() => expect(findRow('xe', 'x1')).toMatchObject({ can1: 12_600 }))
  // Not awaited yet, so that the other person's change lands while the removal is under way. The
  // removal must then give way and leave the row with its new drc.
  const removed = deleteRow('xe', 'x1', day)
  documents.update(path, { 'xe.x1.drc': 31 })
  await expect(removed).rejects.toThrow('vừa được người khác sửa')
  expect(stored()).toMatchObject({ can1: 12_600, drc: 31 })
})

test('what arrives a second time changes nothing', async () => {
  const { documents } = await withBackend({ [path]: { factory: 'A2', ngay: day } })
  await openDay(day)
  const send = (work: string, args: object) => lateWork.save({ work, args, stamps, shows: {} }, { title: '' })
  const row = { loai: 'HA', lit: 1000, bonTT: '7' }
  const works = [
    ['dong', { book: 'xe', day, rows: { x1: truck } }],
    ['chuKy', { machine: '3', day, seen: [], at: 0, times: { bd: '06:00', kt: null } }],
    ['tc', { id: 't1', row, day, lots: [] }],
  ] as const
  for (const [work, args] of works) await send(work, args)
  // Others go on working with the rows after the first arrival. The second one must not put the
  // rows back to how they were sent.
  documents.update(path, { 'xe.x1.drc': 31, 'tc.t1.nh3L1': 0.2 })
  // Nor does a machine run twice because two people wrote down its start.
  const start = { machine: '3', day, seen: [], at: 0, times: { bd: '06:05', kt: null } }
  // The entry saw no cycle, but the machine has one by now with another start, so it is not added
  // as a second cycle.
  await expect(send('chuKy', start)).rejects.toThrow('chu kỳ bắt đầu 06:00 (bạn nhập 06:05)')
  const before = documents.get(path)
  for (const [work, args] of works) await send(work, args)
  expect(documents.get(path)).toEqual(before)
  // 1,000 litres × 0.94 = 940 kg. The row keeps the stamps of the entry, not the time at which it
  // arrived.
  expect(before).toMatchObject({ may: { 3: { cyc: [{ bd: '06:00' }] } }, tc: { t1: { kg: 940, ...stamps } } })
  // Tank 7 had no lot, so the filling opened the first of its year. After two arrivals it still
  // counts once: 940 kg and n 1, not 1,880 and 2.
  expect(documents.get<StorageLot>(`${STORAGE_LOTS}/A2_2026_B07_1`)!.nhap).toMatchObject({ [day]: { kg: 940, n: 1 } })
})

test('a load or a filling that the desk has copied from the same paper is not added a second time by the tablet unasked', async () => {
  const filling = { loai: 'HA', lit: 1000, bonTT: '7', bonTC: '1', gioDay: '07:00' } as const
  const { documents } = await withBackend({
    [path]: { factory: 'A2', ngay: day, xe: { desk: truck }, tc: { desk: { ...filling, kg: 940 } } },
  })
  const copies = [
    ['dong', { book: 'xe', day, rows: { x2: truck } }],
    ['tc', { id: 't2', row: filling, day, lots: [] }],
  ] as const
  // The ids differ from those of the desk, so only the content can show that it is the same load.
  // The first try must leave the book untouched.
  for (const [work, args] of copies) {
    const entry = { work, args, stamps, shows: {} }
    const before = documents.get(path)
    await expect(lateWork.save(entry, { title: '' })).rejects.toThrow('đã có trong sổ')
    expect(documents.get(path)).toEqual(before)
    await lateWork.save(entry, { title: '' }) // it was another one
    expect(documents.get(path)).not.toEqual(before)
  }
})
