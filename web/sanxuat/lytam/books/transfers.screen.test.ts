/*
 * Drives the forms as a person would: a test puts documents into a backend, opens a day, types
 * into cells, presses buttons by their labels and looks at what is stored. Two places are watched,
 * the stored documents and the copy in TabLyTam. The forms work from the copy, which follows
 * later, so a step that builds on the one before has to wait for it. One test leaves the forms out
 * and runs transactions side by side. The day, its path and the maker of lots are shared by the
 * tests.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { STORAGE_LOTS, type StorageLot, WORKBOOK_DAYS, type WorkbookDay } from '#records/latex-workbook'
import { findOrMakeLot, changeDay, storeLot } from '#sanxuat/lytam/fills'
import { rowWrite } from '#sanxuat/lytam/rows'
import { fillIn, leaveDay, openDay, press, said } from '#sanxuat/lytam/testing'
import { operation, TabLyTam } from '#sanxuat/lytam/workbook'
import { db, runTransaction } from '#utils/db'
import { moTC } from './tc-form'
import './cl'
import './phu-pham'

const day = '2026-03-02'
const path = `${WORKBOOK_DAYS}/A2_${day}`
/**
 * Gives the first lot of 2026 of a tank with one digit, under its id. What is passed as more comes
 * last and replaces the fields, but the id stays, so a lot of another year or number needs a key
 * of its own.
 */
const lot = (bon: number, more: object = {}) => ({
  [`${STORAGE_LOTS}/A2_2026_B0${bon}_1`]: {
    factory: 'A2',
    bon,
    loai: 'HA',
    nam: 2026,
    lan: 1,
    code: `${bon}.1`,
    status: 'nap',
    ngayBatDau: day,
    nhap: {},
    ...more,
  },
})

// TabLyTam is shared by the tests, so each one leaves its day behind.
afterEach(leaveDay)

test('fillings open a lot, count into it, move to another one and leave it', async () => {
  // Makes lot 6 hold latex of the other kind. Lot 8 has that kind too, but is empty, and so may
  // still change it.
  const before = { '2026-03-01': { kg: 5, lit: 5, n: 1 } }
  const { documents } = await withBackend({
    ...lot(4),
    ...lot(5, { status: 'day' }),
    ...lot(6, { loai: 'LA', nhap: before }),
    ...lot(8, { loai: 'LA' }), // all that it held went to another tank
  })
  const fillsOf = (tank: number) => documents.get<StorageLot>(`${STORAGE_LOTS}/A2_2026_B0${tank}_1`)?.nhap
  await openDay(day)
  moTC()
  // The time is typed without a colon and the litres with a dot for thousands. Tank 5 is refused
  // because its lot has the status of a full one.
  fillIn({ tGio: '740', tLit: '11.000', tBonTT: '5' })
  await press('Lưu')
  await vi.waitFor(() => expect(said()).toContain('Lô 5.1 ở bồn 5 đã đầy bồn — không nạp thêm.'))
  fillIn({ tBonTT: '6' })
  await press('Lưu')
  await vi.waitFor(() => expect(said()).toContain('KHÔNG được bơm Zudor AD vào'))
  // Two refusals have left no book for the day, and the form has stayed open for the next try.
  expect(documents.get(path)).toBeNull()
  fillIn({ tBonTT: '7' })
  await press('Lưu')
  // Tank 7 has no lot yet, so opening one must be confirmed.
  await press('Mở lô mới')
  // 11.000 litres × 0,94 kg = 10.340 kg.
  await vi.waitFor(() => expect(fillsOf(7)).toEqual({ [day]: { kg: 10_340, lit: 11_000, n: 1, drc: null, tsc: null } }))

  // The id is taken from this copy further down. Before the row arrives it would be undefined, and
  // moTC would open a new filling.
  await vi.waitFor(() => expect(Object.keys(TabLyTam._doc.tc ?? {})).toHaveLength(1))
  // Its kind was mistyped: the lot, which holds nothing else, gets the other one, too.
  const stored = () => documents.get<StorageLot>(`${STORAGE_LOTS}/A2_2026_B07_1`)!.loai
  // The lot starts as HA, so LA and then HA changes it twice and leaves it as it was for the steps
  // below.
  for (const kind of ['LA', 'HA'] as const) {
    // The form must open with the kind that is stored now, or the second change would be judged by
    // the old one.
    await vi.waitFor(() => expect(TabLyTam._lots.find(({ bon }) => bon === 7)?.loai).toBe(stored()))
    moTC(Object.keys(TabLyTam._doc.tc!)[0])
    fillIn({ tLoai: kind, tBonTT: '7' })
    await press('Lưu')
    await press('Đổi lô')
    await vi.waitFor(() => expect(stored()).toBe(kind))
    await vi.waitFor(() => expect(Object.values(TabLyTam._doc.tc!)[0]!.loai).toBe(kind))
  }
  moTC()
  fillIn({ tKg: '500', tBonTT: '7' })
  await press('Lưu')
  // The weighed 500 kg count as they are: 10.340 + 500 = 10.840 kg in two fillings.
  await vi.waitFor(() => expect(fillsOf(7)).toMatchObject({ [day]: { kg: 10_840, n: 2 } }))

  // The day's result reaches the lots of its kind.
  operation('moCL')?.('HA')
  // A DRC of 62 is above the TSC of 61,5 and gets refused; 60,2 is below it and goes through.
  fillIn({ cTsc: '61,5', cDrc: '62' })
  await press('Lưu')
  await vi.waitFor(() => expect(said()).toContain('DRC không thể lớn hơn TSC'))
  fillIn({ cDrc: '60,2' })
  await press('Lưu')
  await vi.waitFor(() => expect(fillsOf(7)).toMatchObject({ [day]: { kg: 10_840, drc: 60.2, tsc: 61.5 } }))
  // Lot 6 is of the other kind, so the result for HA must not touch it.
  expect(fillsOf(6)).toEqual(before)

  // Sorted by falling mass: the first is the filling of 10.340 kg, the second the one of 500 kg.
  const [first, second] = Object.entries(documents.get<WorkbookDay>(path)!.tc!).sort(([, a], [, b]) => b.kg! - a.kg!)
  moTC(first![0])
  fillIn({ tBonTT: '4' })
  await press('Lưu')
  await vi.waitFor(() => expect(fillsOf(4)).toMatchObject({ [day]: { kg: 10_340, n: 1 } }))
  // Not waited for: once tank 4 has the filling, tank 7 must already be without it, 10.840 −
  // 10.340 = 500 kg.
  expect(fillsOf(7)).toMatchObject({ [day]: { kg: 500, n: 1 } })
  await vi.waitFor(() => expect(TabLyTam._doc.tc?.[first![0]]?.bonTT).toBe('4'))
  operation('xoaTC')?.(second![0])
  await press('Xoá')
  // With its last filling gone the lot remains, but holds no day.
  await vi.waitFor(() => expect(fillsOf(7)).toEqual({}))
  expect(Object.keys(documents.get<WorkbookDay>(path)!.tc!)).toEqual([first![0]])
  await vi.waitFor(() => expect(Object.keys(TabLyTam._doc.tc!)).toEqual([first![0]])) // else the next one is its twin

  moTC()
  fillIn({ tKg: '500', tLoai: 'HA', tBonTT: '8' })
  await press('Lưu')
  await press('Đổi lô')
  await vi.waitFor(() => expect(fillsOf(8)).toMatchObject({ [day]: { kg: 500, n: 1 } }))
  expect(documents.get<StorageLot>(`${STORAGE_LOTS}/A2_2026_B08_1`)!.loai).toBe('HA')
})

test('a filling in the wrong book goes to its own day, also when its lot has left since', async () => {
  // All 500 kg of this lot have left it again, so taking the filling out for good would leave less
  // than nothing. The move to another day must still go through.
  const filling = { kg: 500, kgTay: 500, lit: 532, loai: 'HA', bonTT: '4', loId: 'A2_2026_B04_1' }
  const { documents } = await withBackend({
    ...lot(4, { status: 'xuat', nhap: { [day]: { kg: 500, lit: 532, n: 1 } }, xuat: { s: { ngay: day, kg: 500 } } }),
    [path]: { factory: 'A2', ngay: day, tc: { t: filling } },
  })
  await openDay(day)
  // The form needs the lot of the filling, so it opens only after the lots have come.
  await vi.waitFor(() => expect(TabLyTam._lots).toHaveLength(1))
  moTC('t')
  fillIn({ tNgay: '2026-03-01', tBonTT: '4' })
  await press('Lưu')
  await vi.waitFor(() => expect(documents.get<WorkbookDay>(path)!.tc).toEqual({}))
  expect(documents.get(`${WORKBOOK_DAYS}/A2_2026-03-01`)).toMatchObject({ tc: { t: filling } })
  const { nhap, ngayBatDau } = documents.get<StorageLot>(`${STORAGE_LOTS}/A2_2026_B04_1`)!
  // The lot's fillings and its first day both go along to the new date.
  expect([Object.keys(nhap!), ngayBatDau]).toEqual([['2026-03-01'], '2026-03-01'])
})

test('a tank that stands empty with an open lot: its next latex begins the lot, and in a new year a lot of that year', async () => {
  const emptied = { nhap: {}, ngayBatDau: '2026-02-20' }
  // The helper would file this lot under 2026 as number 1, so only its values are taken and put
  // under the id for 2025, number 4.
  const last = Object.values(lot(3, { ...emptied, nam: 2025, lan: 4, code: '3.4', ngayBatDau: '2025-12-31' }))[0]!
  const { documents } = await withBackend({ ...lot(2, emptied), [`${STORAGE_LOTS}/A2_2025_B03_4`]: last })
  const stored = (id: string) => documents.get<StorageLot>(`${STORAGE_LOTS}/A2_${id}`)
  await openDay(day)
  for (const tank of ['2', '3']) {
    moTC()
    fillIn({ tKg: `${tank}00`, tBonTT: tank })
    await press('Lưu')
    // Tank 2 goes on with its open lot without a question. The lot of tank 3 is from the year
    // before, so a new one has to be confirmed.
    if (tank === '3') await press('Mở lô mới')
    // One row after tank 2, two after tank 3.
    await vi.waitFor(() => expect(Object.keys(TabLyTam._doc.tc ?? {})).toHaveLength(Number(tank) - 1))
  }
  expect(stored('2026_B02_1')).toMatchObject({ ngayBatDau: day, nhap: { [day]: { kg: 200 } } })
  expect(stored('2026_B03_1')).toMatchObject({ ngayBatDau: day, code: '3.1', nhap: { [day]: { kg: 300 } } })
  // The lot of the old year is closed, though it is empty.
  expect(stored('2025_B03_4')).toMatchObject({ status: 'het', nhap: {} })
})

test('a forgotten filling does not go into the lot that began when the one it was pumped into had left', async () => {
  // Lot 3.1 was in the tank from 25/02 to 04/03, and 3.2 began on 05/03. A filling of 02/03 falls
  // into the time of the first, which is finished, so it must not be counted into the second.
  const { documents } = await withBackend({
    ...lot(3, {
      status: 'het',
      ngayBatDau: '2026-02-25',
      nhap: { '2026-02-25': { kg: 900, lit: 957, n: 1 } },
      xuat: { s: { ngay: '2026-03-04', kg: 900 } },
    }),
    [`${STORAGE_LOTS}/A2_2026_B03_2`]: {
      ...Object.values(lot(3))[0],
      lan: 2,
      code: '3.2',
      ngayBatDau: '2026-03-05',
      nhap: { '2026-03-05': { kg: 5, lit: 5, n: 1 } },
    },
  })
  await openDay(day)
  moTC()
  fillIn({ tLit: '1.000', tBonTT: '3' })
  await press('Lưu')
  await vi.waitFor(() =>
    expect(said()).toContain('Ngày 02/03/2026 bồn 3 còn chứa lô trước (3.1, 25/02/2026 – 04/03/2026)'),
  )
  expect(documents.get(path)).toBeNull()
})

test('two who pump into an empty tank at once share its lot; of another kind the second is refused', async () => {
  const { documents } = await withBackend()
  // Goes round the form, so that two transactions can run at the same time with nobody to answer
  // questions.
  const open = (kind: 'HA' | 'LA', row: string) =>
    runTransaction(db, (transaction) =>
      changeDay(transaction, day, async (book) => {
        const { lot: made, isNew } = await findOrMakeLot(transaction, 7, kind, day, [])
        const filling = { loId: made.id, kg: 100, kgTay: 100, loai: kind, bonTT: '7' }
        const after = { ...book, tc: { ...book.tc, [row]: filling } }
        // Handed back to changeDay instead of being run here, so the lot is looked up and the new
        // book worked out before anything is written.
        const write = () => {
          transaction.set(...rowWrite('tc', row, filling, day))
          // Only a lot made here is stored by this; one that was found is named to changeDay
          // through the list of lots.
          if (isNew) storeLot(transaction, made, after, day)
        }
        return { book: after, lots: [made.id], write }
      }),
    )
  // Whichever comes second has to find the lot of the first, and the list at the end shows that
  // there is just one.
  await Promise.all([open('HA', 'a'), open('HA', 'b')])
  await expect(open('LA', 'c')).rejects.toThrow('Bồn 7 vừa được người khác mở lô 7.1 (Zudor AD)')
  expect(documents.list(STORAGE_LOTS).map(({ id }) => id)).toEqual(['A2_2026_B07_1'])
})

test('by-products: masses with a thousands dot, and the other section stays as somebody else left it', async () => {
  const { documents } = await withBackend({
    [path]: { factory: 'A2', ngay: day, phuPham: { dong: { nKg: 5, tKg: 9 } } },
  })
  await openDay(day)
  TabLyTam.moPP?.()
  // Somebody else changes the mass while the form is open and still shows 5. That cell is not
  // touched here, so the 7 must survive the save.
  documents.update(path, { 'phuPham.dong.nKg': 7 })
  // The emptied cell is a change of its own and is stored as null, not left at 9.
  fillIn({ pp_skim_nKg: '1.250', pp_skim_nDrc: '32,5', pp_dong_tKg: '' })
  await press('Lưu')
  await press('Vẫn lưu') // the emptied stock
  await vi.waitFor(() =>
    expect(documents.get<WorkbookDay>(path)!.phuPham).toMatchObject({
      skim: { nKg: 1250, nDrc: 32.5 },
      dong: { nKg: 7, tKg: null },
    }),
  )
})
