/*
 * Checks when latex may leave a storage lot, and that slips, lots and samples agree after each
 * write. The first tests call the rules directly with lots built here; the others write to a test
 * backend, and some of them work through the page's forms and questions. The backend is filled
 * first, then the day is opened, and a test waits for the page's own copy before it uses a form
 * that depends on it. Changes by a colleague are played by writing to the documents directly, past
 * the page.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID } from '#records/factory-rights'
import { LATEX_SAMPLES } from '#records/laboratory'
import { EXPORT_SLIPS, type ExportSlip, STORAGE_LOTS, type StorageLot } from '#records/latex-workbook'
import { flagsOf } from '#sanxuat/core/rights'
import { checkRows, gateOf, slipDoubts } from '#sanxuat/lytam/exports'
import { removeSlip, saveSlip } from '#sanxuat/lytam/slips'
import { fillIn, leaveDay, openDay, press, said } from '#sanxuat/lytam/testing'
import { operation, TabLyTam } from '#sanxuat/lytam/workbook'
import { db, doc, setDoc } from '#utils/db'
import './bon'
import { changeEntry } from './bon-forms'
import { meansOf } from '#sanxuat/lytam/quality-results'
import { sendSample } from './bon-qlcl'
import { moXuat } from './xuat'

const day = '2026-03-02'
/**
 * A full set of results that passes. Tests spoil one value of it, mostly `vfa`, to get a lot that
 * fails.
 */
const good = { ngay: day, tsc: 61.5, drc: 60.2, nh3: 0.7, vfa: 0.02, koh: 0.5, mst: 700 }
/**
 * Everything in the lot came in on `day`, and nothing has left. `more` is spread last and replaces
 * whole fields: a `kn` given there takes the place of the passing test and is not added to it. The
 * id is built for tanks of one digit.
 */
const lot = (bon: number, kg: number, more: Partial<StorageLot> = {}): StorageLot => ({
  id: `A2_2026_B0${bon}_1`,
  factory: 'A2',
  bon,
  loai: 'HA',
  nam: 2026,
  lan: 1,
  code: `${bon}.1`,
  status: 'day',
  ngayBatDau: day,
  nhap: { [day]: { kg, lit: kg, n: 1 } },
  xuat: {},
  kn: { k1: good },
  ...more,
})
/**
 * The id moves out of the data and into the path.
 */
const stored = (...lots: StorageLot[]) =>
  Object.fromEntries(lots.map(({ id, ...data }) => [`${STORAGE_LOTS}/${id}`, data]))
const header = (so: string) => ({ so, ngay: day }) as Parameters<typeof saveSlip>[1]
/**
 * `loId` has to be built just as `lot` builds its id, or the row points to no lot.
 */
const row = (id: string, bon: number, kg: number) => ({ id, loId: `A2_2026_B0${bon}_1`, kg })

afterEach(leaveDay)

// The third column is a part of the reason expected; an empty one means that the latex may leave.
// The cases show that the date decides and not the order of the keys, and that each value counts
// by its own last measurement: ammonia measured later does not clear a failed VFA, a new VFA does.
test.each<[string, Partial<StorageLot>, string]>([
  ['filling', { status: 'nap' }, 'đang nạp'],
  ['without a test', { kn: {} }, 'chưa có kết quả kiểm nghiệm'],
  ['the latest test failed', { kn: { a: good, b: { ...good, ngay: '2026-03-09', vfa: 0.2 } } }, '09/03/2026 chưa đạt'],
  ['a newer one passed', { kn: { a: { ...good, ngay: '2026-03-01', vfa: 0.2 }, b: good } }, ''],
  ['the latest says nothing of the condition', { kn: { a: { ngay: day, ph: 10 } } }, ''],
  [
    'ammonia alone was measured since',
    { kn: { a: { ...good, vfa: 0.2 }, b: { ngay: '2026-03-09', nh3: 0.7, ph: 10 } } },
    '02/03/2026 chưa đạt',
  ],
  [
    'what had failed was measured again',
    { kn: { a: { ...good, vfa: 0.2 }, b: { ngay: '2026-03-09', vfa: 0.02 } } },
    '',
  ],
])('what leaves a lot: %s', (_, more, reason) => {
  // The gate is asked on behalf of slip p, which has taken 400 kg itself. That amount counts as
  // available to it, so 1,000 kg are expected and not 600.
  const gate = gateOf(lot(3, 1000, { xuat: { p: { ngay: day, kg: 400 } }, ...more }), 'p')
  expect(gate).toMatchObject({ ok: !reason, con: 1000 })
  // Any text contains the empty string, so for the open cases the check that counts is `ok`.
  expect(gate.lyDo).toContain(reason)
})

test('what was tested before more latex came says little of the lot', () => {
  // The full test is from the day before the latex came in; on the day itself only VFA was
  // measured. The lot may still leave, but the other values are listed as missing.
  const { ok, thieu } = gateOf(
    lot(3, 1000, { kn: { a: { ...good, ngay: '2026-03-01' }, b: { ngay: day, vfa: 0.02 } } }),
    '',
  )
  expect([ok, thieu]).toEqual([true, ['TSC', 'DRC', 'Non-rubber', 'NH₃', 'KOH', 'MST']])
})

test('a slip whose lot has failed since is still corrected, and takes no more of it', () => {
  const failed = lot(3, 1000, { xuat: { p: { ngay: day, kg: 400 } }, kn: { a: { ...good, vfa: 0.2 } } })
  // Slip p already holds 400 kg of the failed lot. Asking for 400 again takes nothing more; 500
  // would take 100 more and is refused, although the stock would cover it.
  const faults = (kg: number) => checkRows([row('a', 3, kg)], () => failed, 'p').loi
  expect(faults(400)).toEqual([])
  expect(faults(500)[0]).toContain('chưa đạt')
})

test('a slip that somebody lowered by mistake is put right, also when its lot has failed since', async () => {
  const { documents, settled } = await withBackend(stored(lot(3, 6000)))
  await openDay(day)
  // Read anew at each call, so that every save starts from the slip as it stands then.
  const shown = () => ({ ...documents.get<ExportSlip>(`${EXPORT_SLIPS}/p`)!, id: 'p' })
  const path = `${STORAGE_LOTS}/${lot(3, 0).id}`
  // Saves the slip with one row, waits for the writes to finish, and gives the weight that the lot
  // itself has noted for it.
  const takes = async (kg: number, before = shown()) => {
    await saveSlip('p', header('XH1'), [row('a', 3, kg)], before)
    await settled()
    return documents.get<StorageLot>(path)!.xuat!.p!.kg
  }
  documents.set(`${EXPORT_SLIPS}/p`, { factory: 'A2', ...header('XH1'), rows: [row('a', 3, 10)] })
  await takes(5000)
  await takes(500)
  // The failing test comes after the slip was lowered from 5,000 to 500 kg. Going back up to 5,000
  // must work, as that much had been taken before; 5,001 must not, though the lot holds 6,000.
  documents.update(path, { 'kn.k2': { ...good, ngay: '2026-03-03', vfa: 0.2 } })
  await expect(takes(5001)).rejects.toThrow('chưa đạt')
  expect(await takes(5000)).toBe(5000)
})

test('of two tests of one day the later one counts, whichever is corrected last', async () => {
  const [morning, noon] = ['2026-03-02T01:00:00Z', '2026-03-02T05:00:00Z']
  // Both tests have the same date, so only the time in `suaLuc` tells them apart. In tank 3 the
  // later one fails; in `treated`, for tank 4, the later one passes.
  const kn = { a: { ...good, suaLuc: morning }, b: { ...good, vfa: 0.25, suaLuc: noon } }
  const treated = { a: kn.b, b: { ...good, suaLuc: '2026-03-02T09:00:00Z' } }
  const { documents } = await withBackend(stored(lot(3, 6000, { kn }), lot(4, 6000, { kn: treated })))
  await openDay(day)
  // The entry is read from the store before each correction, so `shown` matches what is there and
  // the second correction is not taken for a clash.
  const correct = (bon: number, change: object) => {
    const { id, kn } = { ...documents.get<StorageLot>(`${STORAGE_LOTS}/${lot(bon, 0).id}`)!, id: lot(bon, 0).id }
    return changeEntry({ lot: id, map: 'kn', id: 'a', row: { ...kn!.a!, ...change }, shown: kn!.a })
  }
  // Corrects the passing morning test twice, after the failing one was entered. This must not make
  // it the newer of the two.
  for (const ghiChu of ['mẫu lấy 7 giờ', 'mẫu lấy 8 giờ']) await correct(3, { ghiChu })
  await correct(4, { mst: 701 })
  // Tank 3 stays closed in spite of the corrections. Tank 4 lets its latex go although its failed
  // test was touched last; the save has no expectation around it because a rejection would fail
  // the test.
  await expect(saveSlip('', header('XH1'), [row('a', 3, 1000)])).rejects.toThrow('chưa đạt')
  await saveSlip('', header('XH2'), [row('b', 4, 1000)])
})

test('one load in two slips is asked about, and latex that left before it was tested', () => {
  const load = (kg: number, soXe = '61H-111.22') => ({ ...row('a', 3, kg), soXe })
  const slips = [{ id: 'p', so: 'XH1', ngay: day, rows: [load(400)] }] as ExportSlip[]
  // With an id the slip is an edit, and its stored form is handed over as well; without one it is
  // new.
  const doubts = (id: string, ngay: string, ...rows: ReturnType<typeof load>[]) =>
    slipDoubts({ id, ngay, rows }, slips, () => lot(3, 1000), id ? slips[0] : undefined)
  // The same plate written in another way still counts as the same truck.
  expect(doubts('', day, load(400, '61h 11122'))).toEqual([expect.stringContaining('đã có ở phiếu XH1')])
  // Two equal loads within one slip give a single doubt. Together they are 1,000 kg, just what the
  // lot holds, so no doubt about the stock is added.
  expect(doubts('', day, load(500), load(500))).toHaveLength(1)
  // A day earlier the lot had neither a test nor any latex, which makes two doubts. The load in
  // XH1 adds none, being of another day.
  expect(doubts('', '2026-03-01', load(400))).toEqual([
    expect.stringContaining('kiểm lần đầu ngày 02/03/2026'),
    expect.stringContaining('lô 3.1 mới có 0 kg'),
  ])
  // Another weight is another load, and an edited slip is not compared with itself.
  expect([...doubts('', day, load(500)), ...doubts('p', day, load(400))]).toEqual([])
})

test('latex that came a day after the slip is asked about: that day would end with less than nothing', () => {
  const nhap = { [day]: { kg: 3000, lit: 3000, n: 1 }, '2026-03-03': { kg: 4000, lit: 4000, n: 1 } }
  const rows = [row('a', 3, 5000)]
  // The lot ends up with 7,000 kg, enough for the 5,000 of the slip. Counted by days, only 3,000
  // are there on the first day, which gives the doubt; on the second the 7,000 are, and it is
  // gone.
  const doubts = (ngay: string) => slipDoubts({ id: '', ngay, rows }, [], () => lot(3, 0, { nhap }))
  expect(doubts(day)).toEqual([expect.stringContaining('mới có 3.000 kg, phiếu lấy 5.000 kg')])
  expect(doubts('2026-03-03')).toEqual([])
})

test('two slips at once never take more than the lot holds, nor the same number', async () => {
  const { documents } = await withBackend(stored(lot(3, 6000), lot(4, 500)))
  // Each slip would fit alone, but 8,000 kg is more than the 6,000 in the lot. allSettled is
  // needed because one of them has to fail.
  const tries = await Promise.allSettled([
    saveSlip('', header('XH1'), [row('a', 3, 4000)]),
    saveSlip('', header('XH2'), [row('b', 3, 4000)]),
  ])
  // Sorted, since either of the two may come first. The message names 2,000 kg, so the loser was
  // checked against the stock after the winner's 4,000.
  expect(tries.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
  expect(String((tries.find((one) => one.status === 'rejected') as PromiseRejectedResult).reason)).toContain(
    'Lô 3.1: xuất 4.000 kg > tồn 2.000 kg',
  )
  // The rows come from different lots with enough in both, so the shared number is the only thing
  // that can stop one of them.
  const same = await Promise.allSettled([
    saveSlip('', header('XH9'), [row('c', 3, 500)]),
    saveSlip('', header('XH9'), [row('d', 4, 500)]),
  ])
  expect(same.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
  const [slip, ...more] = documents.list<ExportSlip>(EXPORT_SLIPS).filter(({ data }) => data.so === 'XH9')
  expect(more).toEqual([])
  // A row that was taken out takes nothing, also when a colleague has corrected it meanwhile.
  const seen = slip!.data
  // The colleague's change comes after `seen` was read, so the next save starts from an outdated
  // row of 500 kg.
  documents.update(`${EXPORT_SLIPS}/${slip!.id}`, { rows: seen.rows!.map((one) => ({ ...one, kg: 400 })) })
  await saveSlip(slip!.id, header('XH9'), [row('e', 4, 100)], { ...seen, id: slip!.id })
  expect(documents.get<ExportSlip>(`${EXPORT_SLIPS}/${slip!.id}`)!.rows).toMatchObject([{ id: 'e', kg: 100 }])
})

test('a slip moves to another lot, keeps what somebody else wrote, and gives back what it took', async () => {
  const { documents } = await withBackend(stored(lot(3, 6000), lot(4, 6000)))
  await openDay(day)
  const lotOf = (bon: number) => documents.get<StorageLot>(`${STORAGE_LOTS}/A2_2026_B0${bon}_1`)!
  // The form works with the lots the page has loaded, so it is opened only once both are there.
  await vi.waitFor(() => expect(TabLyTam._lots).toHaveLength(2))
  moXuat()
  // The number is typed in small letters with a space behind it, and the weight in Vietnamese
  // notation: 6.000,4 is 6000.4.
  fillIn({ x_so: 'xh2603-01 ', x_lo0: 'A2_2026_B03_1', x_kg0: '6.000,4', x_khach: 'Lộc Thành' })
  await press('Lưu')
  await vi.waitFor(() => expect(said()).toContain('Lô 3.1 đã xuất hết'))
  const [slip] = documents.list<ExportSlip>(EXPORT_SLIPS)
  // The slip keeps the weight as typed, while the lot books 6,000 whole kilograms. So 0.4 kg over
  // the stock is no obstacle, and the lot ends at exactly nothing.
  expect(slip!.data).toMatchObject({ so: 'XH2603-01', rows: [{ kg: 6000.4, code: '3.1', baoBi: 'flexi' }] })
  expect(lotOf(3)).toMatchObject({ status: 'xuat', xuat: { [slip!.id]: { kg: 6000, khach: 'Lộc Thành' } } })

  await vi.waitFor(() => expect(TabLyTam._xuat).toHaveLength(1))
  moXuat(slip!.id)
  // Written while the form is open and does not know of it. The save must leave this field
  // standing.
  documents.update(`${EXPORT_SLIPS}/${slip!.id}`, { chiThi: 'CT-7' })
  fillIn({ x_lo0: 'A2_2026_B04_1', x_kg0: '5.000' })
  await press('Lưu')
  await vi.waitFor(() => expect(lotOf(4).xuat).toMatchObject({ [slip!.id]: { kg: 5000 } }))
  // The old lot must lose its entry when the row moves; otherwise the same latex would have left
  // two lots.
  expect(lotOf(3).xuat).toEqual({})
  expect(documents.get<ExportSlip>(`${EXPORT_SLIPS}/${slip!.id}`)).toMatchObject({
    chiThi: 'CT-7',
    khachHang: 'Lộc Thành',
  })
  // Without a network, a slip that somebody has corrected meanwhile stays.
  const line = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  const seen = documents.get<ExportSlip>(`${EXPORT_SLIPS}/${slip!.id}`)!
  // The page's copy has to be up to date before the colleague's change, so that the refusal comes
  // from that change and not from late loading.
  await vi.waitFor(() => expect(TabLyTam._xuat[0]!.suaLuc).toBe(seen.suaLuc))
  documents.update(`${EXPORT_SLIPS}/${slip!.id}`, { suaLuc: '2026-03-02T09:00:00Z' })
  const remove = () => removeSlip({ ...seen, id: slip!.id })
  await expect(remove()).rejects.toThrow('vừa được người khác sửa')
  // With the old time back in place the slip is again the one that was seen, and the same removal
  // goes through without a network.
  documents.update(`${EXPORT_SLIPS}/${slip!.id}`, { suaLuc: seen.suaLuc })
  await remove()
  line.mockRestore()
  expect(documents.list(EXPORT_SLIPS)).toEqual([])
  // The latex is back, but the lot keeps the status it got from the slip.
  expect([lotOf(4).status, lotOf(4).xuat]).toEqual(['xuat', {}])
})

test('a lot is finished when it is empty, and stays so while its tank has another one', async () => {
  const second = { ...lot(3, 0, { status: 'nap', lan: 2, code: '3.2' }), id: 'A2_2026_B03_2' }
  const { documents } = await withBackend(stored(lot(3, 100), lot(4, 0, { status: 'het' })))
  await openDay(day)
  const first = `${STORAGE_LOTS}/A2_2026_B03_1`
  await vi.waitFor(() => expect(TabLyTam._lots).toHaveLength(2))
  // 100 kg are still in the lot, so it is not finished; the message names the treatment that has
  // to be booked first.
  operation('doiTTLo')?.('A2_2026_B03_1', 'het')
  await vi.waitFor(() => expect(said()).toContain('skim: −100 kg'))
  operation('moXL')?.('A2_2026_B03_1')
  // Weights are taken to the whole kilogram: −100.6 goes beyond the 100 kg in stock and is
  // refused, −100.4 is accepted below.
  fillIn({ xl_kg: '−100,6', xl_noiDung: 'Đáy bồn chuyển skim' })
  await press('Lưu')
  await vi.waitFor(() => expect(said()).toContain('vượt tồn của lô (100 kg)'))
  fillIn({ xl_kg: '−100,4' })
  await press('Lưu')
  // The second attempt to finish the lot needs the page to know of the treatment.
  await vi.waitFor(() => expect(TabLyTam._lots[0]!.xuLy).toBeTruthy())
  operation('doiTTLo')?.('A2_2026_B03_1', 'het')
  await press('Đồng ý')
  await vi.waitFor(() => expect(documents.get(first)).toMatchObject({ status: 'het', ngayKetThuc: day }))

  // The page does not know yet of the lot that somebody opened in the tank.
  await vi.waitFor(() => expect(TabLyTam._lots[0]!.status).toBe('het'))
  operation('doiTTLo')?.('A2_2026_B03_1', 'xuat')
  // The other lot appears while the question is still open, so the refusal has to come from a
  // check made after the answer.
  documents.commit(Object.entries(stored(second)).map(([set, data]) => ({ set, data })))
  await press('Đồng ý')
  await vi.waitFor(() => expect(said()).toContain('Bồn 3 đang có lô 3.2 — không mở lại lô cũ được.'))
  expect(documents.get(first)).toMatchObject({ status: 'het' })
})

test('latex that a deleted slip gives back opens its finished lot again, also beside the next one', async () => {
  const second = { ...lot(3, 900, { status: 'nap', lan: 2, code: '3.2' }), id: 'A2_2026_B03_2' }
  // All 6,000 kg left with slip p, so deleting that slip brings the whole lot back.
  const empty = lot(3, 6000, { status: 'het', xuat: { p: { ngay: day, kg: 6000 } } })
  const slip = { factory: 'A2', ...header('XH1'), rows: [row('a', 3, 6000)] }
  // The user has rights for the slips' stage and none listed for the tanks', yet deleting the slip
  // must be able to change the lot.
  const { documents } = await withBackend(
    {
      ...stored(empty, second),
      [`${EXPORT_SLIPS}/p`]: slip,
      [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: {
        users: { an: { tabs: { lytam: flagsOf('V') }, stages: { xuat: flagsOf('VCED') }, factories: ['A2'] } },
      },
    },
    { as: { uid: 'an', role: 'user' } },
  )
  await openDay(day)
  await vi.waitFor(() => expect([TabLyTam._lots.length, TabLyTam._xuat.length]).toEqual([2, 1]))
  operation('xoaXuat')?.('p')
  // The user is told before the deletion that the latex returns to a lot whose tank already has
  // the next one.
  await vi.waitFor(() => expect(document.body.textContent).toContain('6.000 kg về lại lô 3.1, mà bồn 3 đang có lô 3.2'))
  await press('Xoá')
  await vi.waitFor(() => expect(documents.list(EXPORT_SLIPS)).toEqual([]))
  // The lot goes from finished back to 'xuat', although lot 3.2 is still in the tank.
  expect(documents.get(`${STORAGE_LOTS}/${empty.id}`)).toMatchObject({ status: 'xuat', xuat: {} })
})

test('samples get numbers of their own, also from who may only work in the factory', async () => {
  const { documents } = await withBackend(
    {
      ...stored(lot(3, 100)),
      'appPermissions/chatluong_department_access': { departments: ['phong-kn'] },
      [`${LATEX_SAMPLES}/old`]: { batchPKN: 'LTX260302-007', sampleDate: day },
      [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: {
        users: { an: { tabs: { lytam: flagsOf('V') }, stages: { bon: flagsOf('VC') }, factories: ['A2'] } },
      },
    },
    { as: { uid: 'an', role: 'user' } },
  )
  const sample = { ngay: day, loaiMau: 'xuat', viscosity: false, note: null } as const
  // Both are sent at once, which would give the same number twice if each just took the next free
  // one it had read. The stored sample ends in 007, so 008 and 009 are due.
  const numbers = await Promise.all([1, 2].map(() => sendSample('A2_2026_B03_1', sample)))
  expect(numbers.sort()).toEqual(['LTX260302-008', 'LTX260302-009'])
  expect(Object.keys(documents.get<StorageLot>(`${STORAGE_LOTS}/A2_2026_B03_1`)!.mauQLCL!)).toHaveLength(2)
  // Writes past sendSample, straight to the database. Both writes must be refused there: one
  // brings a result along with a new sample, the other falls on a sample that exists.
  const write = (id: string, data: object) => setDoc(doc(db, LATEX_SAMPLES, id), data)
  await expect(write('x', { nguon: 'lytam', status: 'pending', batchPKN: 'x', result: 'Đạt' })).rejects.toThrow()
  await expect(write('old', { nguon: 'lytam', status: 'pending', batchPKN: 'old' })).rejects.toThrow()
})

test('the means of a sample leave out other samples and readings for practice', () => {
  // The mean of the three is 61.4. With the generated 99 it would be 70.8, and with the reading of
  // the other lot 61.35, so either slip would show.
  const rows = [61.2, 61.4, 61.6].map((result) => ({ lot: 'L1', sampleNo: 1, result }))
  const means = meansOf(
    [
      { indicator: 'TSC', rows: [...rows, { ...rows[0]!, result: 99, generated: true }, { ...rows[0]!, lot: 'L2' }] },
      { indicator: 'NH3_PH', rows: [{ lot: 'L1', sampleNo: 1, result: 0.7, pH: '10,2' }] },
      { indicator: 'ASH', rows },
    ],
    'L1',
  )
  // The pH comes as text with a decimal comma and must turn into a number. An indicator without
  // readings gives null and not 0.
  expect(means).toMatchObject({ nh3: 0.7, ph: 10.2, drc: null })
  expect(means.tsc).toBeCloseTo(61.4)
})
