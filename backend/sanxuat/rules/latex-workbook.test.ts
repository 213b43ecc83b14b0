/*
 * Runs writes against a backend filled with a few documents and checks which of them the rules let
 * through. First a table of named writes is tried under several sets of rights, and the names that
 * succeed are compared with a list. Two longer tests then follow lots through filling, testing and
 * shipping with the clock set to 12 March 2026; each step builds on what earlier ones left, so
 * their order matters. The last test needs no backend and asks tankOf directly. The helpers put a
 * slip and its lot, or a transfer and its fill, into one batch, because the rules compare both
 * sides as the commit leaves them.
 */
import type { Find } from '#backend/documents/typed'
import { expect, onTestFinished, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID, type FactoryRights } from '#records/factory-rights'
import { BLENDING } from '#records/blending'
import { HARVEST } from '#records/harvest'
import { EXPORT_SLIPS, STORAGE_LOTS, WORKBOOK_DAYS, WORKBOOK_SETTINGS } from '#records/latex-workbook'
import { flagsOf } from '#sanxuat/core/rights'
import { db, deleteField, doc, FieldPath, getDoc, setDoc, updateDoc, writeBatch } from '#utils/db'
import { tankOf } from '#backend/chatluong/rules/tanks-of-samples'

const date = '2026-03-02'
const day = `${WORKBOOK_DAYS}/A2_${date}`
const lot = `${STORAGE_LOTS}/A2_2026_B03_1`
/**
 * The tests sign in with the uid 'an', and isOwnName accepts the uid as a signature.
 */
const by = { suaBoi: 'an' }

const loId = 'A2_2026_B03_1'
/**
 * `more` comes last and replaces what stands before it, such as the rows or the signature.
 */
const slipOf = (slip: string, kg: number, more: object = {}) => {
  const rows = [{ id: 'd', loId, loai: 'HA', code: '3.1', kg }]
  return { factory: 'A2', ngay: date, so: slip.toUpperCase(), rows, ...by, taoBoi: 'an', ...more }
}
/** `told`: what the lot says otherwise than the slip. */
function ship(slip: string, kg: number, { more, told }: { more?: object; told?: object } = {}) {
  // Slip and lot go in one batch, since either of them alone is refused by the rule that compares
  // them. `told` touches the lot's entry only.
  const batch = writeBatch(db)
  batch.set(doc(db, EXPORT_SLIPS, slip), slipOf(slip, kg, more))
  batch.update(doc(db, lot), new FieldPath('xuat', slip), { ngay: date, kg, so: slip.toUpperCase(), ...told })
  return batch.commit()
}
/** A transfer with the fill of its lot, which may be a new one. */
function pump(row: string, tank: string, { into = `A2_2026_B0${tank}_1`, more = {}, lot: made = {} } = {}) {
  // The amounts fit together: 1000 litres at 0.94 make 940 kg. `more` changes the transfer but not
  // the fill, so with kg 9400 the book and the lot disagree.
  const batch = writeBatch(db)
  const mass = { kg: 940, lit: 1000 }
  const transfer = { ...mass, tyTrong: 0.94, loai: 'HA', bonTT: tank, loId: into, ...by, ...more }
  batch.update(doc(db, day), { [`tc.${row}`]: transfer })
  const fill = { nhap: { [date]: { ...mass, n: 1 } } }
  // With merge the same call creates a lot or adds to one, and fills of other days stay.
  batch.set(doc(db, STORAGE_LOTS, into), { ...fill, ...made }, { merge: true })
  return batch.commit()
}
/**
 * The code follows from tank and number: newLot(6, 2) is lot 6.2. Its status 'nap' means that it
 * is still open for filling.
 */
const newLot = (bon: number, lan = 1) => ({
  factory: 'A2',
  bon,
  loai: 'HA',
  nam: 2026,
  lan,
  code: `${bon}.${lan}`,
  status: 'nap',
  ngayBatDau: date,
  taoBoi: 'an',
})

/**
 * The order counts, as the writes run one after the other on the same documents. The result of the
 * day, for one, comes before the fill that reads its drc: the laboratory then copies 60, while the
 * shift, which may not write that result, copies null.
 */
const writes = {
  'adds a truck': () => setDoc(doc(db, day), { xe: { x2: { xe: '7B', ...by } } }, { merge: true }),
  'takes out a truck that it entered twice': () => updateDoc(doc(db, day), { 'xe.own': deleteField() }),
  "takes out a colleague's truck": () => updateDoc(doc(db, day), { 'xe.x1': deleteField() }),
  'changes a truck': () => updateDoc(doc(db, day), { 'xe.x1.nhan': 1 }),
  'brings a reading into a truck': () => updateDoc(doc(db, day), { 'xe.x1.drc': 30 }),
  'adds a transfer': () => pump('t1', '4'),
  'pumps into a lot that was emptied': () => pump('t5', '5', { lot: { ngayBatDau: date } }),
  'finishes what stood empty since last year': () =>
    updateDoc(doc(db, STORAGE_LOTS, 'A2_2025_B08_4'), { status: 'het', ngayKetThuc: date }),
  'writes the result of the day': () => updateDoc(doc(db, day), { 'clNgay.HA': { drc: 60, ...by } }),
  'counts a fill into a lot': () =>
    getDoc(doc(db, day)).then((book) =>
      updateDoc(doc(db, lot), new FieldPath('nhap', date), {
        kg: 900,
        lit: 957,
        n: 1,
        drc: (book.get('clNgay.HA.drc') as number | undefined) ?? null,
      }),
    ),
  'counts latex that never came': () =>
    updateDoc(doc(db, lot), new FieldPath('nhap', '2026-03-02'), { kg: 901, lit: 957, n: 1 }),
  'moves a transfer without its lot': () => updateDoc(doc(db, day), { 'tc.t0.kg': 1 }),
  'ships with a slip': () => ship('d1', 300),
  'ships more than the lot holds': () => ship('d2', 901),
  'ships without a slip': () => updateDoc(doc(db, lot), { 'xuat.d3': { kg: 1 } }),
  'names a slip that is not there': () => updateDoc(doc(db, lot), { 'xuat.d3': {} }),
  'has a lot begin before its latex': () =>
    updateDoc(doc(db, lot), new FieldPath('nhap', '2026-02-01'), { kg: 0, lit: 0, n: 0 }),
  'writes a slip that takes nothing of its lot': () => setDoc(doc(db, EXPORT_SLIPS, 'd4'), slipOf('d4', 1)),
  'adds a test result to a lot': () => updateDoc(doc(db, lot), { 'kn.k1': { ngay: date, drc: 60, ...by } }),
  "writes the factory laboratory's result into a lot": () =>
    updateDoc(doc(db, lot), { 'kn.ptn_20260302': { ngay: date, nguon: 'PTN nhà máy', drc: 60, ...by } }),
  'changes a test result': () => updateDoc(doc(db, lot), { 'kn.k0.drc': 61, 'kn.k0.suaBoi': 'an' }),
  'removes a test result': () => updateDoc(doc(db, lot), { 'kn.k0': deleteField() }),
  'finishes a lot': () => updateDoc(doc(db, lot), { status: 'het' }),
  'changes the kind of a lot': () => updateDoc(doc(db, lot), { loai: 'LA' }),
  'writes a slip': () => setDoc(doc(db, EXPORT_SLIPS, 's'), slipOf('s', 0, { rows: [] })),
  'changes limits': () => setDoc(doc(db, WORKBOOK_SETTINGS, 'A2'), { TY_TRONG: 0.9, ...by }),
  'makes a day under another name': () => setDoc(doc(db, WORKBOOK_DAYS, 'x'), { factory: 'A2', ngay: '2026-03-02' }),
}

// Each list holds all that may succeed, in the order of `writes`. A name that is left out is
// thereby expected to be refused.
test.each<[who: string, rights: FactoryRights | undefined, may: (keyof typeof writes)[]]>([
  ['somebody without an entry', undefined, []],
  [
    'who may only add trucks',
    { tabs: { lytam: flagsOf('V') }, stages: { xe: flagsOf('VC') } },
    ['adds a truck', 'takes out a truck that it entered twice'],
  ],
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
    [
      'adds a transfer',
      'pumps into a lot that was emptied',
      'finishes what stood empty since last year',
      'counts a fill into a lot',
    ],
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
  // Truck x1 bears no signature and `own` that of the caller, which tells apart the two ways of
  // taking a truck out. The fill of lot 3.1 starts with drc 1, so that writing 60 or null later is
  // a real change.
  await withBackend(
    {
      [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: { users: rights ? { an: { ...rights, factories: ['A2'] } } : {} },
      [day]: {
        factory: 'A2',
        ngay: '2026-03-02',
        xe: { x1: { xe: '12A' }, own: { xe: '12A', ...by } },
        tc: { t0: { loId, kg: 900, lit: 957 } },
      },
      [`${STORAGE_LOTS}/A2_2026_B04_1`]: newLot(4),
      [`${STORAGE_LOTS}/A2_2026_B05_1`]: { ...newLot(5), ngayBatDau: '2026-02-20' },
      [`${STORAGE_LOTS}/A2_2025_B08_4`]: { ...newLot(8, 4), nam: 2025 },
      [lot]: {
        ...newLot(3),
        status: 'day',
        kn: { k0: { ngay: date, drc: 60 } },
        nhap: { '2026-03-02': { kg: 900, lit: 957, n: 1, drc: 1 } },
      },
    },
    { as: { uid: 'an', role: 'user' } },
  )
  const done: string[] = []
  // Each write is awaited before the next begins. A refusal is swallowed whatever its reason, so
  // only the list of names tells what happened.
  for (const [name, write] of Object.entries(writes))
    await write().then(
      () => done.push(name),
      () => {},
    )
  expect(done).toEqual(may)
})

test('books take what can be, and latex leaves a lot that has not failed', async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  vi.setSystemTime('2026-03-12T05:00:00Z')
  onTestFinished(() => void vi.useRealTimers()) // other files share this process
  // Good but for its vfa of 0.2, which later keeps the latex from leaving.
  const good = { ngay: date, tsc: 61.5, drc: 60.2, nh3: 0.7, vfa: 0.2, koh: 0.5, mst: 700 }
  // Two trucks have this weight. Of w2 a blending tank of another factory already holds 6000 kg,
  // which leaves 2469 for this one.
  const receipt = { importDate: date, source: 'WEX', soXe: '1-12A', donVi: 'Đội', muNuoc: 8469 }
  const wex = { id: 'w1', soXe: '1-12A', ngay: date }
  const { documents, settled } = await withBackend(
    {
      [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: {
        users: { an: { tabs: { lytam: flagsOf('CRUD') }, factories: ['A2'] } },
      },
      [`${HARVEST}/w1`]: receipt,
      [`${HARVEST}/w2`]: { ...receipt, soXe: '1-7B' },
      [`${BLENDING}/h`]: {
        date,
        factory: 'A3',
        allocations: [{ deliveryId: 'w2', soXe: '1-7B', ngay: date, allocatedKg: 6000 }],
      },
      'qualityLatexSamples/own': { batchPKN: 'L7', sampleDate: '2026-03-09', batchNM: '6.1' },
      'qualityLatexSamples/sent': {
        batchPKN: 'L5',
        sampleDate: '2026-03-09',
        batchNM: '9.1',
        lyTamLoId: 'A2_2026_B09_1',
      },
      'qualityCertRegisterLatex/c': { certNo: '9', selectedLots: ['L7', 'L5'] },
      [day]: { factory: 'A2', ngay: date, xe: { x1: { xe: '12A', nhan: 8469, lit: -1, wex } } },
      [`${STORAGE_LOTS}/A2_2026_B04_1`]: newLot(4),
      [`${STORAGE_LOTS}/A2_2026_B05_1`]: { ...newLot(5), loai: 'LA' },
      [`${STORAGE_LOTS}/A2_2026_B06_1`]: { ...newLot(6), status: 'het' },
      [`${STORAGE_LOTS}/A2_2026_B09_1`]: newLot(9),
      [lot]: {
        ...newLot(3),
        status: 'day',
        kn: { a: good, b: { ngay: '2026-03-09', nh3: 0.7 } },
        nhap: { [date]: { kg: 900, lit: 957, n: 1 } },
      },
    },
    { as: { uid: 'an', role: 'user' } },
  )
  /** `field` is a row, or a cell of one: both are signed. */
  const set = (path: string, field: string, value: unknown) => {
    // 'xe.x1.can1' names a cell, so its row is signed along with it. For a whole row the value
    // brings its own signature, and 'status' has neither row nor cell and is written plain.
    const [map, row, cell] = field.split('.')
    return updateDoc(doc(db, path), cell ? { [field]: value, [`${map}.${row}.suaBoi`]: 'an' } : { [field]: value })
  }
  // Without words any refusal will do. The writes have all been started by the time the list is
  // passed in, so none of them may depend on another.
  const refused = async (writes: [Promise<unknown>, string?][]) => {
    for (const [write, words] of writes) await expect(write).rejects.toThrow(words)
  }
  // The fourth write fails although it leaves the signature alone: a plate number is no reading,
  // and only readings may come into a row under the name of somebody else.
  await refused([
    [set(day, 'xe.x1.can1', 185_000), 'Cân lần 1: từ 0 đến 60.000 kg'],
    [set(day, 'xe.x3', { xe: '7B', nhan: 10, wex: { ...wex, id: 'w7' }, ...by }), 'không có phiếu cân WEX đó'],
    [updateDoc(doc(db, day), { 'xe.x1.suaBoi': 'Ai đó' }), 'Người ghi không phải là bạn'],
    [updateDoc(doc(db, day), { 'xe.x1.xe': '13A' }), 'Người ghi không phải là bạn'],
    [set(day, 'ho.h1', { tl: { drc: 324 }, ...by }), 'DRC: từ 0 đến 100 %'],
    [set(day, 'xe.x1', { drc: 62, tsc: 33, ...by }), 'TSC: nhỏ hơn DRC'],
  ])
  const later = { factory: 'A2', ngay: '2026-03-14' }
  const sheet = doc(db, WORKBOOK_DAYS, 'A2_2026-03-14')
  // With the clock at 12 March the 14th lies ahead: a truck cannot have come yet, but the pl1
  // entry below may be written in advance.
  await expect(setDoc(sheet, { ...later, xe: { x1: { xe: '7B', ...by } } })).rejects.toThrow('14/03/2026 chưa tới')
  await setDoc(sheet, { ...later, pl1: { chiThi: '7', ...by } })
  // 9100 kg is 631 more than the weighing slip says and still passes. So does the row's lit of -1,
  // which was there before and is not touched.
  await set(day, 'xe.x1.nhan', 9100) // rain came into it, or the scales differ
  const shared = (nhan: number) => ({ xe: '7B', nhan, wex: { ...wex, id: 'w2', soXe: '1-7B' }, ...by })
  await expect(set(day, 'xe.x3', shared(8469)), 'poured twice').rejects.toThrow('phiếu cân WEX chỉ còn 2.469 kg')
  // 31 kg above the 2469 that are left, a difference small enough to pass.
  await set(day, 'xe.x3', shared(2500))

  // A tank has its lots one after the other; latex goes into one that is filling, of its kind.
  await refused([
    [pump('t1', '3'), 'không nạp thêm'],
    [pump('t1', '5'), 'KHÔNG được bơm'],
    [pump('t1', '4', { more: { kg: 9400 } })],
    [pump('t1', '4', { into: 'A2_2026_B04_2', lot: newLot(4, 2) })],
    [pump('t1', '7', { into: 'A2_2026_B07_9', lot: newLot(7, 9) })],
    [set(`${STORAGE_LOTS}/A2_2026_B04_1`, 'code', '3.1'), 'đã dùng trong năm'],
    [set(`${STORAGE_LOTS}/A2_2026_B06_1`, 'code', '6.9'), 'giấy chứng nhận 9: giữ nguyên mã lô'],
    [set(`${STORAGE_LOTS}/A2_2026_B09_1`, 'code', '9.9'), 'giấy chứng nhận 9: giữ nguyên mã lô'],
    [set(lot, 'status', 'het'), 'còn tồn 900 kg'],
    [set(lot, 'xuLy.l', { ngay: date, kgThayDoi: -950, ...by }), 'Lô 3.1 có -50 kg'],
  ])
  await pump('t1', '7', { lot: newLot(7) })
  // Tank 6 may begin its second lot because the first is finished. For the same reason 6.1 cannot
  // be opened again afterwards.
  await pump('t2', '6', { into: 'A2_2026_B06_2', lot: newLot(6, 2) })
  await expect(set(`${STORAGE_LOTS}/A2_2026_B06_1`, 'status', 'xuat')).rejects.toThrow('đang có lô 6.2')

  // What is declared of a lot was centrifuged, not written down.
  await set(`${STORAGE_LOTS}/A2_2026_B07_1`, 'xuLy.l', { ngay: date, kgThayDoi: 5000, ...by })
  // The declared lot is written after the commit, so the test waits before it reads the documents.
  await settled()
  // The lot now holds 940 + 5000 = 5940 kg, but only the 940 that were pumped are declared, and
  // the message asks about a digit too many.
  expect(documents.get('eudrFinishedLots/LT_A2_2026_B07_1')).toMatchObject({ totalKg: 940 })
  const loi = expect.stringContaining('nạp 940 kg: thừa một chữ số?')
  expect(documents.get(`${STORAGE_LOTS}/A2_2026_B07_1`)).toMatchObject({ eudr: { loi } })

  // What failed stays, and so does that by which latex has left: what is measured anew is a result of its own.
  const failed = { ngay: '2026-03-09', pkn: 'L9', nguon: 'QLCL', drc: 55, ...by }
  // The second result has no vfa, so the 0.2 of the older one still counts and stops the slip.
  await refused([
    [set(lot, 'kn.c', { ...good, ngay: '2062-03-02', ...by }), 'Ngày kiểm'],
    [ship('d1', 300), 'VFA 0,200'],
  ])
  // A failed result can be entered, but from then on it can be neither removed nor passed over by
  // a slip.
  await set(lot, 'kn.c', failed)
  await expect(set(lot, 'kn.c', deleteField())).rejects.toThrow('Kết quả L9 của Phòng QLCL không đạt')
  await expect(ship('d1', 300)).rejects.toThrow('DRC 55,000')
  // A newer result with only drc and vfa is enough to free the lot; the other readings come from
  // the earlier ones.
  await set(lot, 'kn.d', { ngay: '2026-03-10', drc: 60.2, vfa: 0.02, ...by })
  await refused([
    [ship('d1', 300, { told: { ngay: '2026-03-05' } }), 'không khớp'],
    [ship('d1', 300, { more: { suaBoi: 'Ai đó' } }), 'Người ghi không phải là bạn'],
  ])
  // The id d1 is still free, since the refused batches wrote nothing.
  await ship('d1', 300)
  await expect(set(lot, 'kn.a.vfa', 0.01), 'by it latex has left').rejects.toThrow('không sửa kết quả cũ')
  // The slip is dated 2 March, the same day as result a, which is now held. Result d is of 10
  // March and can still be corrected.
  await set(lot, 'kn.d.vfa', 0.03)
  // 900 - 300 - 600 leaves 0 kg, and only then can the lot be finished.
  await set(lot, 'xuLy.m', { ngay: date, kgThayDoi: -600, ...by })
  await set(lot, 'status', 'het')
})

test('a result is of the latex that was sampled, not of what joins it later', async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  vi.setSystemTime('2026-03-12T05:00:00Z')
  onTestFinished(() => void vi.useRealTimers())
  const good = { ngay: '2026-03-12', tsc: 61.5, drc: 60.2, nh3: 0.7, vfa: 0.02, koh: 0.5, mst: 700, ...by }
  await withBackend(
    {
      [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: {
        users: { an: { tabs: { lytam: flagsOf('CRUD') }, factories: ['A2'] } },
      },
      [day]: { factory: 'A2', ngay: date, tc: { t0: { loId, kg: 900, lit: 957, bonTT: '3', loai: 'HA' } } },
      [lot]: { ...newLot(3), status: 'day', kn: { a: good }, nhap: { [date]: { kg: 900, lit: 957, n: 1 } } },
    },
    { as: { uid: 'an', role: 'user' } },
  )
  const change = (change: object) => updateDoc(doc(db, lot), change)
  // Nothing has left yet, so the closed lot may be filled on.
  await change({ status: 'nap' })
  // Written under a day before the test.
  const batch = writeBatch(db)
  const more = { kg: 940, lit: 1000, tyTrong: 0.94, loai: 'HA', bonTT: '3', loId, ...by }
  batch.update(doc(db, day), { 'tc.t1': more })
  // The fill is the sum of both transfers: 900 + 940 = 1840 kg, 957 + 1000 = 1957 litres, n 2.
  batch.update(doc(db, lot), new FieldPath('nhap', date), { kg: 1840, lit: 1957, n: 2 })
  await batch.commit()
  await change({ status: 'day' })
  // The new transfer stands under 2 March, ten days before the test, and still the result no
  // longer covers the lot.
  await expect(ship('d1', 300)).rejects.toThrow('nhận thêm mủ sau lần kiểm 12/03/2026')
  // The same readings under a new key are enough: what counts is that the lot was tested again
  // after the transfer.
  await change({ 'kn.b': good })
  await ship('d1', 300)
  // After 300 kg have left, the step back to 'nap' that worked above is refused.
  await expect(change({ status: 'nap' })).rejects.toThrow('đã xuất mủ — không nạp thêm')
})

test('a sample of January is of the tank that there was, also once the next one of its number has begun', () => {
  const tanks = [
    { id: 'old', code: '6.1', nam: 2026, ngayBatDau: '2026-12-10' },
    { id: 'new', code: '6.1', nam: 2027, ngayBatDau: '2027-01-20' },
  ]
  const from = { get: () => null, earlier: (() => tanks) as unknown as Find }
  const tankFor = (sampleDate: string) => tankOf(from, { id: 's', batchNM: '6.1', sampleDate })?.id
  // A sample from the day before 'old' began still goes to it, as no earlier lot exists. The first
  // day of 'new' already belongs to 'new'.
  expect(['2026-12-09', '2027-01-05', '2027-01-20', '2027-08-01'].map(tankFor)).toEqual(['old', 'old', 'new', 'new'])
})
