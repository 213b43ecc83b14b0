/*
 * Checks that the same goods cannot leave twice, whichever papers tell of them: containers, export
 * slips or store vouchers. Writes through `db` are the ones judged, and a refusal is recognised by
 * a part of its message; `documents` puts stored states in place and reads them back. Within a
 * test the steps build on each other, since each accepted write changes what is left for the next.
 * The first test follows a storage lot of latex and its finished copy, the second bales that were
 * returned, the third two lots with the same number.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { CONTAINERS } from '#records/containers'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID } from '#records/factory-rights'
import { FINISHED_LOTS } from '#records/finished-lots'
import { EXPORT_SLIPS, STORAGE_LOTS, WORKBOOK_DAYS } from '#records/latex-workbook'
import { INSTRUCTIONS } from '#records/orders'
import { flagsOf } from '#sanxuat/core/rights'
import { db, deleteField, doc, FieldPath, setDoc, updateDoc, writeBatch } from '#utils/db'

const date = '2026-03-02'
/**
 * The storage lot and its finished copy are tied by this id alone: the copy has it behind `LT_`,
 * and the rules get from one to the other by that prefix.
 */
const loId = 'A2_2026_B03_1'
const lot = `${STORAGE_LOTS}/${loId}`
const copy = `${FINISHED_LOTS}/LT_${loId}`
const day = `${WORKBOOK_DAYS}/A2_${date}`
const at = (path: string) => doc(db, path)
const by = { suaBoi: 'an' }

/**
 * Bales and weight are the same figure because the copy has a `baleWeight` of 1, so a unit of
 * latex is a kilogram.
 */
const container = (diId: string, kg: number) => ({
  diId,
  lotIds: [`LT_${loId}`],
  lotEntries: [{ lotId: `LT_${loId}`, bales: kg, weight: kg }],
})
/**
 * Gives back a function, so that a container in the list of steps is written when its turn comes
 * and not when the list is built.
 */
const pack = (id: string, diId: string, kg: number) => () => setDoc(at(`${CONTAINERS}/${id}`), container(diId, kg))
/** A slip with what its lot says of it; `kg` 0 takes it away. */
function ship(id: string, chiThi: string, kg: number, beside = writeBatch(db)) {
  const rows = [{ id: 'd', loId, loai: 'HA', code: '3.1', kg }]
  if (kg)
    beside.set(at(`${EXPORT_SLIPS}/${id}`), { factory: 'A2', ngay: date, so: id, chiThi, rows, ...by, taoBoi: 'an' })
  else beside.delete(at(`${EXPORT_SLIPS}/${id}`))
  // The slip and its entry in the lot go into one commit. A caller may hand in a batch that
  // already holds other writes, to have them judged together. FieldPath takes the id as one key,
  // whatever characters it has.
  beside.update(at(lot), new FieldPath('xuat', id), kg ? { ngay: date, kg, so: id } : deleteField())
  return beside.commit()
}
/**
 * The row of the day and the lot's `nhap` for that date change together, as the day's rules
 * compare the two.
 */
function pumped(kg: number) {
  const batch = writeBatch(db)
  batch.update(at(day), { 'tc.t.kg': kg, 'tc.t.kgTay': kg, 'tc.t.suaBoi': 'an' })
  batch.update(at(lot), new FieldPath('nhap', date, 'kg'), kg)
  return batch.commit()
}

test('latex leaves a tank once, by slips and in containers, which are the same trucks under one delivery', async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  const size = { totalKg: 25_000, totalBales: 25_000, totalWeight: 25_000, baleWeight: 1 }
  const good = { ngay: date, tsc: 61.5, drc: 60.2, nh3: 0.7, vfa: 0.02, koh: 0.5, mst: 700 }
  const { documents } = await withBackend(
    {
      [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: {
        users: { an: { tabs: { lytam: flagsOf('CRUD') }, factories: ['A2'] } },
      },
      ...Object.fromEntries(['1', '2', '3'].map((one) => [`${INSTRUCTIONS}/d${one}`, { diCode: `CT-${one}` }])),
      [day]: { factory: 'A2', ngay: date, tc: { t: { kg: 25_000, kgTay: 25_000, loai: 'HA', bonTT: '3', loId } } },
      [copy]: { latexStorage: true, factory: 'A2', code: '3.1', status: 'done', product: 'LatexHA', ...size },
      [lot]: {
        factory: 'A2',
        bon: 3,
        loai: 'HA',
        nam: 2026,
        lan: 1,
        code: '3.1',
        status: 'xuat',
        ngayBatDau: date,
        kn: { a: good },
        nhap: { [date]: { kg: 25_000, lit: 0, n: 1 } },
      },
    },
    { as: { uid: 'an', role: 'user' } },
  )
  // 5,000 kg are left at that point. The container or the slip alone would fit; together they ask
  // for 10,000, which shows only if the commit is judged as a whole.
  const both = () => {
    const batch = writeBatch(db)
    batch.set(at(`${CONTAINERS}/c2`), container('d2', 5000))
    return ship('S2', 'CT-3', 5000, batch)
  }
  // The copy says 'done' all along; it is the status of the storage lot that refuses even 10 kg.
  documents.update(lot, { status: 'nap' })
  await expect(pack('c1', 'd1', 10)()).rejects.toThrow('Bồn 3.1 đang nạp')
  documents.update(lot, { status: 'xuat' })
  // Covers the whole 25,000 kg while no slip does, so all of it counts as gone beside the
  // containers.
  const voucher = {
    type: 'out',
    product: 'LatexHA',
    factory: 'A2',
    batchNo: '3.1',
    quantity: 25_000,
    date: new Date(date),
  }
  documents.set('warehouseItems/v', voucher)
  await expect(pack('c1', 'd1', 10)()).rejects.toThrow('chỉ còn 0 trong kho')
  documents.delete('warehouseItems/v')
  // Numbers of earlier years come again.
  documents.set(`${EXPORT_SLIPS}/S0`, { factory: 'A2', ngay: date, so: 'S0', chiThi: 'CT-1', khachHang: 'Cty An Phát' })
  documents.update(lot, { 'xuat.S0': { ngay: date, kg: 25_000, so: 'S0' } })
  // The slip names CT-1 but another customer than the delivery's buyer, so it tells of other
  // trucks: its 25,000 kg do not cover the container and nothing is left.
  documents.update(`${INSTRUCTIONS}/d1`, { buyerName: 'Công ty Bình Tân' })
  await expect(pack('c1', 'd1', 10)()).rejects.toThrow('hoặc ghi khách khác')
  // Accents and the form of the company make no difference: now the slip and the container are the
  // same trucks, and the 10 kg are not taken a second time.
  documents.update(`${INSTRUCTIONS}/d1`, { buyerName: 'An Phat Co., Ltd' })
  await pack('c1', 'd1', 10)()
  documents.delete(`${CONTAINERS}/c1`)
  documents.update(lot, { xuat: {} })
  await pack('c1', 'd1', 10)()
  const gone = () => updateDoc(at(`${CONTAINERS}/c1`), { status: 'shipped', containerCode: 'C1' })
  // One bad result is enough to hold the container back, though `kn.a` stays good.
  documents.update(lot, { 'kn.b': { ...good, suaLuc: '1', vfa: 0.2 } })
  await expect(gone(), 'by no slip either').rejects.toThrow('chưa đạt TCVN 6314:2013 (VFA 0,200')
  documents.update(lot, { 'kn.b': { ...good, suaLuc: '1' } })
  await gone()
  documents.delete(`${CONTAINERS}/c1`)
  const told = () => [documents.get(copy)!.leftBeside, documents.get(lot)!.packed]
  // Order matters: refused steps leave nothing behind, accepted ones stay. S1 takes 20,000 of
  // 25,000 kg; the container for d1 is the same latex, as 'ct- 1' and CT-1 are read as one number.
  // Container c2 then takes the last 5,000, and S2 under CT-2 only confirms it. With S1 withdrawn,
  // 20,000 in c1 and 5,000 under S2 are still out, so S3 would bring it to 45,000.
  const steps: [what: string, write: () => Promise<unknown>, words?: string][] = [
    ['a slip takes most of it', () => ship('S1', 'ct- 1', 20_000)],
    ['a container of another delivery', pack('c1', 'd2', 5001), 'chỉ còn 5.000 trong kho (20.000 đã xuất theo phiếu'],
    ['that of the slip', pack('c1', 'd1', 20_000)],
    ['it goes to another delivery', () => updateDoc(at(`${CONTAINERS}/c1`), { diId: 'd2' }), 'chỉ còn 5.000'],
    ['so does its slip', () => updateDoc(at(`${EXPORT_SLIPS}/S1`), { chiThi: null }), 'đã lấy 40.000 kg'],
    ['the rest twice in one write', both, 'chỉ còn 0 trong kho (5.000 đã xuất'],
    ['the rest in a container', pack('c2', 'd2', 5000)],
    ['and by a slip', () => ship('S2', 'CT-3', 2), 'Cùng một chuyến thì ghi cùng số chỉ thị'],
    ['by its own slip', () => ship('S2', 'CT-2', 5000)],
    ['less came than has left', () => pumped(24_000), 'Lô 3.1 có 24.000 kg'],
    ['a slip is withdrawn, its container stays', () => ship('S1', '', 0)],
    ['its latex leaves for somebody else', () => ship('S3', 'CT-3', 20_000), 'đã lấy 45.000 kg'],
  ]
  // Success and refusal both become text, so one comparison serves for both; steps without words
  // must give 'ok'.
  for (const [what, write, words = 'ok'] of steps)
    expect(
      await write().then(
        () => 'ok',
        ({ message }: Error) => message,
      ),
      what,
    ).toContain(words)
  // S2 is covered by c2, so nothing left beside the containers. No slip covers c1 any more, hence
  // its 20,000 under CT-1.
  expect(told(), 'pages offer the same').toEqual([[], [{ delivery: 'CT-1', units: 20_000 }]])
})

test('goods that came back are packed again, and no more than came', async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  const goods = { factory: 'A1', product: 'SVR3L', baleWeight: 35, totalBales: 100, totalWeight: 3500 }
  const box = (bales: number) => ({ lotIds: ['l'], lotEntries: [{ lotId: 'l', bales, weight: bales * 35 }] })
  // 60 bales shipped and 40 still being packed use up all 100.
  const { documents } = await withBackend({
    [`${FINISHED_LOTS}/l`]: { ...goods, code: '7', productionDate: date },
    [`${CONTAINERS}/gone`]: { containerCode: 'C1', status: 'shipped', ...box(60) },
    [`${CONTAINERS}/here`]: { containerCode: 'C2', status: 'packing', ...box(40) },
  })
  const voucher = { type: 'in', product: 'SVR3L', factory: 'A1', batchNo: '7', createdBy: 'tester' }
  const again = (bales: number) => setDoc(at(`${CONTAINERS}/again`), box(bales))
  await expect(again(1)).rejects.toThrow('chỉ còn 0')
  const comeBack = (bales: number) =>
    setDoc(at('warehouseItems/v'), { ...voucher, date: new Date('2026-04-01'), quantity: bales * 35 })
  // Only the 60 bales of the shipped container can return; 70 would include some of those still
  // here.
  await expect(comeBack(70), 'the others never left').rejects.toThrow('nhập lại nhiều hơn đã xuất')
  await comeBack(60)
  // Less than nothing left beside the containers: this is what makes room for packing again.
  expect(documents.get(`${FINISHED_LOTS}/l`)!.leftBeside).toEqual([{ units: -60 }])
  // 350 kg at 35 kg a bale is 10 bales, so the eleventh is refused below.
  await updateDoc(at('warehouseItems/v'), { quantity: 350, updatedBy: 'tester' })
  await expect(again(11)).rejects.toThrow('chỉ còn 10')
  await again(10)
  // If this container had not left, its bales could not have come back, yet 10 of them are packed
  // again already.
  const repacked = updateDoc(at(`${CONTAINERS}/gone`), { status: 'packing' })
  await expect(repacked, 'the same bales would leave twice').rejects.toThrow('Lô 7 đã nhập lại kho theo phiếu kho')
  const topUps = [{ addBales: 1, prev: { totalBales: 100, totalWeight: 3500, productionDate: date } }]
  const filledUp = updateDoc(at(`${FINISHED_LOTS}/l`), { totalBales: 101, totalWeight: 3535, topUps })
  await expect(filledUp, 'buyers read where the others came from').rejects.toThrow('Phải giữ nguyên: container C1')
  // Older ones have no lines: all of the lot is out.
  documents.set(`${FINISHED_LOTS}/whole`, { ...goods, code: '8', productionDate: date })
  // The container ships and the lot's date changes in the same commit, so the lot has to be judged
  // with the container as it will be.
  const leaving = writeBatch(db)
    .set(at(`${CONTAINERS}/new`), { containerCode: 'C9', status: 'shipped', lotIds: ['whole'] })
    .update(at(`${FINISHED_LOTS}/whole`), { productionDate: '2026-01-01' })
  await expect(leaving.commit(), 'what leaves in this moment has left').rejects.toThrow('Phải giữ nguyên: container C9')
  documents.set(`${CONTAINERS}/older`, { containerCode: 'C0', status: 'shipped', lotIds: ['whole'] })
  // Without lines the container holds the whole lot; a line of one bale would put the other 99
  // back in stock.
  const one = { lotEntries: [{ lotId: 'whole', bales: 1, weight: 35 }] }
  await expect(updateDoc(at(`${CONTAINERS}/older`), one)).rejects.toThrow('Phải giữ nguyên: container C0')
})

test('lot numbers begin again: a voucher for last year’s lot takes nothing from this year’s', async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  const goods = { factory: 'A1', product: 'SVR3L', baleWeight: 35, totalBales: 100, totalWeight: 3500, code: '7' }
  const backend = await withBackend({
    [`${FINISHED_LOTS}/old`]: { ...goods, productionDate: '2025-12-20', year: 2025 },
  })
  const voucher = { type: 'out', product: 'SVR3L', factory: 'A1', batchNo: '7', quantity: 3500, createdBy: 'tester' }
  const give = (id: string, more: object) => setDoc(at(`warehouseItems/${id}`), { ...voucher, ...more })
  // 3,500 kg is the whole old lot, given out by number only. The job then ties the voucher to the
  // lot's id, while no other lot bears that number.
  await give('v', { date: new Date(date) })
  await backend.runJob('leftBeside') // it had the number alone
  expect(backend.documents.get('warehouseItems/v')).toMatchObject({ lotId: 'old' })
  await setDoc(at(`${FINISHED_LOTS}/new`), { ...goods, batchNM: '7', productionDate: date, year: 2026 })
  await expect(give('w', { date: new Date(date), lotId: 'old' })).rejects.toThrow('chỉ còn 0 kg')
  // All 100 bales of the new lot must still fit; the write going through is the check.
  await setDoc(at(`${CONTAINERS}/c`), { lotIds: ['new'], lotEntries: [{ lotId: 'new', bales: 100, weight: 3500 }] })
})
