/*
 * Runs the rules of the latex workbook against a seeded backend, through the same client calls
 * that pages use. The first test asks who may do what: each row of rights gets a fresh backend,
 * tries the writes in turn, and the accepted names are compared with its list. The second asks
 * what a record may hold, whoever writes it: refusals are told apart mostly by their message, and
 * accepted writes change the state that later steps start from.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID, type FactoryRights } from '#records/factory-rights'
import { HARVEST } from '#records/harvest'
import { EXPORT_SLIPS, STORAGE_LOTS, WORKBOOK_DAYS, WORKBOOK_SETTINGS } from '#records/latex-workbook'
import { flagsOf } from '#sanxuat/core/rights'
import { db, deleteField, doc, FieldPath, setDoc, updateDoc, writeBatch } from '#utils/db'

/**
 * The id has to be the factory and the day of the document, or mayWriteDay refuses; the last of
 * the writes tries this with the id x.
 */
const day = `${WORKBOOK_DAYS}/A2_2026-03-02`
const lot = `${STORAGE_LOTS}/A2_2026_B03_1`

/**
 * Has to equal the end of the lot's path: takenBy counts only slip rows with this id.
 */
const loId = 'A2_2026_B03_1'
function ship(slip: string, kg: number) {
  // Slip and lot go in one commit because each rule reads the other document as it will be
  // afterwards. Written alone, either is refused, as d3 and d4 show.
  const batch = writeBatch(db)
  batch.set(doc(db, EXPORT_SLIPS, slip), { ngay: '2026-03-02', so: slip, rows: [{ loId, kg }] })
  batch.update(doc(db, lot), new FieldPath('xuat', slip), { ngay: '2026-03-02', kg })
  return batch.commit()
}

/**
 * Order matters: an accepted write stays for the next ones. Once d1 has taken 300 of the 900 kg,
 * 600 are left, so 901 for d2 is too much.
 */
const writes = {
  'adds a truck': () => setDoc(doc(db, day), { xe: { x2: { xe: '7B' } } }, { merge: true }),
  'changes a truck': () => updateDoc(doc(db, day), { 'xe.x1.nhan': 1 }),
  'brings a reading into a truck': () => updateDoc(doc(db, day), { 'xe.x1.drc': 30 }),
  'adds a transfer': () => updateDoc(doc(db, day), { 'tc.t1': { kg: 1 } }),
  'writes the result of the day': () => updateDoc(doc(db, day), { 'clNgay.HA': { drc: 60 } }),
  'counts a fill into a lot': () =>
    updateDoc(doc(db, lot), new FieldPath('nhap', '2026-03-02'), { kg: 900, lit: 957, n: 1 }),
  'counts latex that never came': () =>
    updateDoc(doc(db, lot), new FieldPath('nhap', '2026-03-02'), { kg: 901, lit: 957, n: 1 }),
  'moves a transfer without its lot': () => updateDoc(doc(db, day), { 'tc.t0.kg': 1 }),
  'ships with a slip': () => ship('d1', 300),
  'ships more than the lot holds': () => ship('d2', 901),
  'ships without a slip': () => updateDoc(doc(db, lot), { 'xuat.d3': { kg: 1 } }),
  'writes a slip that takes nothing of its lot': () =>
    setDoc(doc(db, EXPORT_SLIPS, 'd4'), { ngay: '2026-03-02', rows: [{ loId, kg: 1 }] }),
  'adds a test result to a lot': () => updateDoc(doc(db, lot), { 'kn.k1': { drc: 60 } }),
  "writes the factory laboratory's result into a lot": () =>
    updateDoc(doc(db, lot), { 'kn.ptn_20260302': { drc: 60 } }),
  'changes a test result': () => updateDoc(doc(db, lot), { 'kn.k0.drc': 61 }),
  'removes a test result': () => updateDoc(doc(db, lot), { 'kn.k0': deleteField() }),
  'finishes a lot': () => updateDoc(doc(db, lot), { status: 'het' }),
  'changes the kind of a lot': () => updateDoc(doc(db, lot), { loai: 'LA' }),
  'writes a slip': () => setDoc(doc(db, EXPORT_SLIPS, 's'), { ngay: '2026-03-02' }),
  'changes limits': () => setDoc(doc(db, WORKBOOK_SETTINGS, 'A2'), { TY_TRONG: 0.9 }),
  'makes a day under another name': () => setDoc(doc(db, WORKBOOK_DAYS, 'x'), { factory: 'A2', ngay: '2026-03-02' }),
}

// The lists follow the order of the writes, since toEqual compares arrays by position.
test.each<[who: string, rights: FactoryRights | undefined, may: (keyof typeof writes)[]]>([
  ['somebody without an entry', undefined, []],
  ['who may only add trucks', { tabs: { lytam: flagsOf('V') }, stages: { xe: flagsOf('VC') } }, ['adds a truck']],
  [
    'the laboratory',
    { tabs: { lytam: flagsOf('V') }, stages: { ptn: flagsOf('VCE') } },
    [
      'brings a reading into a truck',
      'writes the result of the day',
      'counts a fill into a lot',
      "writes the factory laboratory's result into a lot",
    ],
  ],
  [
    'the shift at the transfer tanks',
    { tabs: { lytam: flagsOf('V') }, stages: { tc: flagsOf('VCE') } },
    ['adds a transfer', 'counts a fill into a lot'],
  ],
  [
    'who may only add to the storage book',
    { tabs: { lytam: flagsOf('V') }, stages: { bon: flagsOf('VC') } },
    ['adds a test result to a lot', "writes the factory laboratory's result into a lot"],
  ],
  [
    'who ships',
    { tabs: { lytam: flagsOf('V') }, stages: { xuat: flagsOf('CRUD') } },
    ['ships with a slip', 'writes a slip'],
  ],
])('%s', async (_, rights, may) => {
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(console, 'warn').mockReturnValue()
  // The lot's fill agrees with transfer t0 in kg, lit and n, which are all that alike compares.
  // Its additional drc makes writing the same 900 kg a real change, so that the right to it is
  // asked for.
  await withBackend(
    {
      [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: { users: rights ? { an: { ...rights, factories: ['A2'] } } : {} },
      [day]: {
        factory: 'A2',
        ngay: '2026-03-02',
        xe: { x1: { xe: '12A' } },
        tc: { t0: { loId, kg: 900, lit: 957 } },
      },
      [lot]: {
        factory: 'A2',
        loai: 'HA',
        status: 'day',
        kn: { k0: { drc: 60 } },
        nhap: { '2026-03-02': { kg: 900, lit: 957, n: 1, drc: 1 } },
      },
    },
    { as: { uid: 'an', role: 'user' } },
  )
  const done: string[] = []
  // One after the other, never at once; a refusal only keeps the name off the list.
  for (const [name, write] of Object.entries(writes))
    await write().then(
      () => done.push(name),
      () => {},
    )
  expect(done).toEqual(may)
})

test('books take what can be, and latex leaves a lot that has not failed', async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  const good = { ngay: '2026-03-02', tsc: 61.5, drc: 60.2, nh3: 0.7, vfa: 0.2, koh: 0.5, mst: 700 }
  // The lit of -1 stands there from the start: later writes to the truck pass with it, as a row is
  // judged against what it held before.
  const { documents } = await withBackend({
    [`${HARVEST}/w1`]: { muNuoc: 8469 },
    'qualityLatexSamples/s': { batchPKN: 'L9', sampleDate: '2026-03-09' },
    'qualityTestsLatex/t': { indicator: 'TSC', testDate: '2026-03-09', rows: [{ lot: 'L9', result: 61.437 }] },
    [day]: { factory: 'A2', ngay: '2026-03-02', xe: { x1: { xe: '12A', nhan: 8469, lit: -1, wex: { id: 'w1' } } } },
    [lot]: {
      factory: 'A2',
      loai: 'HA',
      status: 'day',
      code: '3.1',
      kn: { a: good, b: { ngay: '2026-03-09', nh3: 0.7 } },
      nhap: { '2026-03-02': { kg: 900, lit: 957, n: 1 } },
    },
  })
  const set = (path: string, field: string, value: unknown) => updateDoc(doc(db, path), { [field]: value })
  await expect(set(day, 'xe.x1.can1', 185_000)).rejects.toThrow('Cân lần 1: từ 0 đến 60.000 kg')
  await expect(set(day, 'xe.x1.nhan', 20_000)).rejects.toThrow('phiếu cân WEX chỉ có 8.469 kg')
  // 31 kg above the receipt's 8469 lies within the margin for weighing anew, while 20,000 does
  // not.
  await set(day, 'xe.x1.nhan', 8500)
  await expect(set(day, 'xe.x1.suaBoi', 'Ai đó')).rejects.toThrow('Người ghi không phải là bạn')
  await expect(set(day, 'ho.h1', { ngayLT: '2026-03-01' })).rejects.toThrow('trước ngày sản xuất')
  await expect(set(day, 'ho.h1', { tl: { drc: 324 } })).rejects.toThrow('DRC: từ 0 đến 100 %')
  await expect(set(day, 'xe.x1', { drc: 62, tsc: 33 })).rejects.toThrow('TSC: nhỏ hơn DRC')
  await expect(set(lot, 'kn.c', { ...good, ngay: '2062-03-02' })).rejects.toThrow('Ngày kiểm')
  // Stopped by the lot's first fill on 2026-03-02; the year 2062 passes that check and fails as a
  // day after tomorrow.
  await expect(set(lot, 'kn.c', { ...good, ngay: '2016-03-09' })).rejects.toThrow('trước khi lô bắt đầu nạp')
  // Result b is later but has no vfa, so the 0.2 of a still decides.
  await expect(ship('d1', 300)).rejects.toThrow('VFA 0,200')
  // Under the laboratory's number stands what it measured.
  const taken = { ngay: '2026-03-09', pkn: 'L9', nguon: 'QLCL', tsc: 61.44, drc: null }
  // The sheet's 61.437 is taken over as 61.44, so 61.9 is not what was measured.
  await expect(set(lot, 'kn.c', { ...taken, tsc: 61.9 })).rejects.toThrow()
  // A value that no sheet has is refused as well; the null drc in taken counts as absent.
  await expect(set(lot, 'kn.c', { ...taken, vfa: 0.01 })).rejects.toThrow()
  await set(lot, 'kn.c', taken)
  // Replaces c whole: its number goes, and a later vfa of 0.02 takes the place of 0.2 in the
  // check.
  documents.update(lot, { 'kn.c': { ngay: '2026-03-10', vfa: 0.02 } })
  // The same slip can be sent again, as the refused commit stored neither of its parts.
  await ship('d1', 300)
})
