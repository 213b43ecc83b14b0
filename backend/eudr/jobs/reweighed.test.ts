/*
 * Checks that whatever holds a truck's rubber (tanks, bins, the centrifuge's daily book, a line's
 * storage record) follows later corrections of that truck. The tests seed the holders, then alter
 * the source: a weighbridge ticket in harvestData, a typed slip in factoryReceipts, a team's
 * delivery or a partner's trip. Where they await settled(), the correction may come after the
 * write; elsewhere the holder is read at once. Holders whose lots have shipped must stay as they
 * were, and kilograms that no truck covers appear as excessKg.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { readAll } from '#backend/eudr/trace/records'
import { importHarvest } from '#backend/sanluong/jobs/harvest'
import type { BlendingTank } from '#records/blending'
import type { WorkbookDay } from '#records/latex-workbook'
import { receiptsOf, trucksOf } from '#sanxuat/reception/core/receipts'
import { db, doc, setDoc, updateDoc } from '#utils/db'

test('a tank follows the weighing and the DRC of its trucks, until its rubber has left', async () => {
  const day = '2026-03-05'
  const truck = { importDate: day, source: 'WEX', muNuoc: 8000, drc: 0, qkMuNuoc: 0 }
  // The truck's id serves as its plate here, too.
  const part = (deliveryId: string, allocatedKg: number) => ({ deliveryId, allocatedKg, soXe: deliveryId, ngay: day })
  const { documents, settled } = await withBackend({
    'harvestData/a': truck,
    'harvestData/b': { ...truck, muNuoc: 2000, drc: 25, qkMuNuoc: 500 },
    'eudrBlending/whole': { date: day, totalWeight: 10_000, allocations: [part('a', 8000), part('b', 2000)] },
    'eudrBlending/shared': { date: day, totalWeight: 3000, allocations: [part('a', 3000)] },
    'eudrBlending/left': { date: day, totalWeight: 8000, allocations: [part('a', 8000)] },
    'eudrFinishedLots/l': { code: '1', blendingRefs: ['left'], totalBales: 9 },
    'eudrContainers/c': {
      containerCode: 'C',
      lotIds: ['l'],
      lotEntries: [{ lotId: 'l', bales: 9 }],
      status: 'shipped',
    },
  })
  // The truck loses 500 kg and gets its first DRC: 30 % of 7500 is 2250 kg dry.
  documents.update('harvestData/a', { muNuoc: 7500, drc: 30, qkMuNuoc: 2250 })
  const tank = (id: string) => {
    const { totalWeight, inputDryKg, drc } = documents.get(`eudrBlending/${id}`)!
    return [totalWeight, inputDryKg, drc]
  }
  // This tank had the whole truck, so its part shrinks with it: 7500 + 2000 = 9500 kg, 2250 + 500
  // = 2750 kg dry, which makes 28.9 %.
  expect(tank('whole')).toEqual([9500, 2750, 28.9])
  // A tank with only part of the truck keeps its 3000 kg, since nobody can tell whose rubber was
  // less. Its DRC is known now: 900 kg dry.
  expect(tank('shared')).toEqual([3000, 900, 30])
  // Its lot has been shipped, so not even the missing DRC is filled in.
  expect(tank('left')).toEqual([8000, undefined, undefined])
  const excess = (id: string) => documents.get<BlendingTank>(`eudrBlending/${id}`)!.allocations![0]!.excessKg
  // The three tanks hold 7500 + 3000 + 8000 = 18,500 kg of a truck that brought 7500, which is
  // 11,000 too much. The tank that has left counts in the sum but is not told.
  expect([excess('left'), excess('shared')], 'only who can correct it is asked').toEqual([undefined, 11_000])
  // Less rubber in the tank would be less of a loss on its way into bales.
  await updateDoc(doc(db, 'eudrBlending/shared'), { inputDryKg: 700, drc: 23.3 })
  await settled()
  // The 700 kg typed by the page give way to 30 % of 3000.
  expect(tank('shared')).toEqual([3000, 900, 30])
  // Poured by a page that had read the truck before its result came.
  const old = { ...part('a', 2000), drc: 0 }
  // The page sends a part with DRC 0, although the truck has 30 by now. Both the part and the
  // totals are put right: 30 % of 2000 is 600.
  await updateDoc(doc(db, 'eudrBlending/shared'), { allocations: [old], totalWeight: 2000, inputDryKg: 0, drc: 0 })
  await settled()
  expect(tank('shared')).toEqual([2000, 600, 30])
  expect(documents.get<BlendingTank>('eudrBlending/shared')!.allocations![0]!.drc).toBe(30)
})

test('a truck that was typed in is poured once, keeps its gardens, and is the weighbridge’s record once that has come', async () => {
  const day = '2026-03-05'
  // The slip has the number plate, the ticket below the fleet's number 1-10A. They must be
  // recognised as one truck although these differ.
  const slip = { date: day, factory: 'A1', vehicleNo: '61C-123.45', materialType: 'latex', netWeight: 8000 }
  const ticket = { importDate: day, source: 'WEX', wexDvcs: 'A01', soCt: '7', soXe: '1-10A', drc: 30, qkMuNuoc: 2400 }
  const part = (deliveryId: string, allocatedKg: number) => ({ deliveryId, allocatedKg, soXe: '61C-123.45', ngay: day })
  // The team is written in three ways, here, on the slip and on the ticket. Its weighing of that
  // day gives the garden VA1.
  const { documents, settled } = await withBackend({
    'cansanluong_doi/V': { idphongban: 'V', ten_doi: 'Đội sản xuất Veloa' },
    'cansanluong_weighings/v': { ngay: day, idphongban: 'V', idvc_phancao: 'VA1_01', nuoc: 5 },
  })
  documents.set('factoryReceipts/s', { ...slip, plantation: 'Đội Veloa', drcPercent: 25, dryWeight: 2000 })
  // This plantation matches no team, so the tank that gets its latex has to say that it cannot be
  // traced.
  documents.set('factoryReceipts/b', { ...slip, plantation: 'Vườn ông An', vehicleNo: '93C-1', netWeight: 900 })
  const tank = (id: string) => documents.get<BlendingTank>(`eudrBlending/${id}`)!
  const pour = (id: string, ...allocations: object[]) =>
    setDoc(doc(db, `eudrBlending/${id}`), { date: day, factory: 'A1', tankNo: 1, status: 'filling', allocations })
  await pour('t', part('s', 8000))
  await settled()
  expect(tank('t')).toMatchObject({ inputDryKg: 2000, plotCodes: ['VA1'] })
  expect(tank('t').noTrace).toBeFalsy()
  // Tank t has taken all 8000 kg of the slip, so even 100 more are refused.
  await expect(pour('u', part('s', 100))).rejects.toThrow('chỉ còn 0 kg')
  await pour('u', { ...part('b', 900), soXe: '93C-1' })
  await settled()
  expect(tank('u').noTrace).toBe(true)

  // Until a ticket comes, the slip is the truck's record, and the tank follows it: 24 % of 7500 is
  // 1800.
  documents.update('factoryReceipts/s', { netWeight: 7500, drcPercent: 24, dryWeight: 1800 })
  expect(tank('t')).toMatchObject({ totalWeight: 7500, inputDryKg: 1800 })
  documents.set('harvestData/h', { ...ticket, donVi: 'Veloa', muNuoc: 7500, drc: 0, qkMuNuoc: 0 })
  await settled()
  expect(tank('t').inputDryKg, 'as typed, until it is tested').toBe(1800)
  // 30 % of 7500 would be 2250. The tank is expected to take the 2400 kg dry that the ticket
  // itself states.
  documents.update('harvestData/h', { drc: 30, qkMuNuoc: 2400 })
  await settled()
  expect(tank('t')).toMatchObject({ totalWeight: 7500, inputDryKg: 2400, plotCodes: ['VA1'] })
  // The part now points to the ticket and bears its vehicle number; the slip is no longer what the
  // tank refers to.
  expect(tank('t').allocations).toMatchObject([{ deliveryId: 'h', soXe: '1-10A' }])
  // Weighed anew, it is still one truck.
  documents.update('harvestData/h', { muNuoc: 7400 })
  await settled()
  expect(tank('t').totalWeight).toBe(7400)
  // Reads what the reception page would list for a day: tickets and slips together, with one entry
  // for a truck that has both.
  const trucksOn = (date: string) => {
    const on = (name: string, field: string) =>
      readAll<{ id: string }>(documents, name, { where: [[field, '==', date]] })
    const receipts = receiptsOf(date, on('harvestData', 'importDate'), on('factoryReceipts', 'date'), () => true)
    return trucksOf(receipts).map(({ id }) => id)
  }
  // Slip s is covered by ticket h, while b has no ticket and stands for itself.
  expect(trucksOn(day)).toEqual(['h', 'b'])
  documents.update('harvestData/h', { importDate: '2026-03-04' })
  await settled()
  // The ticket moved to the day before, but slip s is still dated the 5th. It must not turn up
  // there as a second truck.
  expect([trucksOn('2026-03-04'), trucksOn(day)]).toEqual([['h'], ['b']])
  documents.delete('factoryReceipts/s') // as the page advises
  documents.delete('factoryReceipts/b')
  await settled()
  // Tank t holds the ticket and does not miss its slip. Tank u had nothing but slip b, so all its
  // 900 kg are uncovered.
  expect(['t', 'u'].map((id) => tank(id).allocations![0]!.excessKg)).toEqual([undefined, 900])
})

test('a truck that was typed in twice is its ticket to a tank once the slips are deleted, whichever it held', async () => {
  const day = '2026-03-05'
  // Both slips are the same truck and the same 4444 kg; the tank happens to hold the second.
  const slip = { date: day, factory: 'A1', vehicleNo: '61C-123.45', materialType: 'latex', netWeight: 4444 }
  const { documents, settled } = await withBackend({
    'factoryReceipts/s': slip,
    'factoryReceipts/t': slip,
    'eudrBlending/tank': { date: day, factory: 'A1', allocations: [{ deliveryId: 't', allocatedKg: 4444, ngay: day }] },
  })
  documents.set('harvestData/h', { importDate: day, source: 'WEX', wexDvcs: 'A01', soXe: '61C-123.45', muNuoc: 4444 })
  await settled()
  // Each deletion is settled before the next, so the tank has to be right at every step and not
  // just after both.
  for (const id of ['s', 't']) {
    documents.delete(`factoryReceipts/${id}`)
    await settled()
  }
  const [held] = documents.get<BlendingTank>('eudrBlending/tank')!.allocations!
  // With both slips gone the ticket alone covers the 4444 kg, so nothing is in excess.
  expect([held!.deliveryId, held!.excessKg]).toEqual(['h', undefined])
})

test('latex and coagulum of one truck have a slip each, and together one ticket, until that is cancelled', async () => {
  const day = '2026-03-05'
  const slip = { date: day, factory: 'A3', vehicleNo: '61C-123.45', plantation: 'Veloa', netWeight: 7000 }
  const misc = { ...slip, factory: 'A4', materialType: 'misc' }
  // The kind of coagulum stands in the fill's subtype, which corresponds to miscSubType on the
  // slip.
  const fill = (subtype: string, deliveryId: string) => ({ date: day, subtype, vehicleRefs: [{ deliveryId }] })
  const { documents, settled } = await withBackend({
    'factoryReceipts/latex': slip,
    'factoryReceipts/cup': { ...misc, miscSubType: 'chen', netWeight: 300 },
    'factoryReceipts/scrap': { ...misc, miscSubType: 'day', netWeight: 20 },
    'eudrBlending/tank': { date: day, factory: 'A3', allocations: [{ deliveryId: 'latex', allocatedKg: 7000 }] },
    'eudrBlending/bin': {
      materialType: 'coagulum',
      factory: 'A4',
      lastInputDate: day,
      fills: [fill('chen', 'cup'), fill('day', 'scrap')],
    },
  })
  // Gives the ids in a fixed order: the tank's latex first, then the bin's two fills.
  const held = async () => {
    await settled()
    const [tank, bin] = ['tank', 'bin'].map((id) => documents.get<BlendingTank>(`eudrBlending/${id}`)!)
    const parts = [...tank!.allocations!, ...bin!.fills!.flatMap(({ vehicleRefs = [] }) => vehicleRefs)]
    return parts.map(({ deliveryId }) => deliveryId)
  }
  const ticket = { importDate: day, source: 'WEX', wexDvcs: 'A02', soXe: '1-10A', donVi: 'Veloa' }
  // One ticket carries the weights of all three slips: 7000 of latex, 300 and 20 of the two kinds
  // of coagulum.
  documents.set('harvestData/h', { ...ticket, muNuoc: 7000, muChen: 300, muDay: 20 })
  expect(await held()).toEqual(['h', 'h', 'h'])
  documents.delete('harvestData/h')
  // Without the ticket, each part has to find the slip of its own kind again, not just any slip of
  // that truck.
  expect(await held()).toEqual(['latex', 'cup', 'scrap'])
})

test('coagulum that was typed in as one is in its bin by the slip again, whatever kinds its ticket had', async () => {
  const day = '2026-03-05'
  const slip = { date: day, factory: 'A4', vehicleNo: '61C-123.45', plantation: 'Veloa', materialType: 'misc' }
  const ticket = { importDate: day, source: 'WEX', wexDvcs: 'A02', soXe: '1-10A', donVi: 'Veloa' }
  const fills = ['chen', 'day'].map((subtype) => ({ date: day, subtype, vehicleRefs: [{ deliveryId: 'h' }] }))
  // The slip is tied to the ticket already. Its 320 kg are the ticket's 300 and 20 together.
  const { documents, settled } = await withBackend({
    'factoryReceipts/s': { ...slip, miscSubType: '', netWeight: 320, ticket: 'h' },
    'harvestData/h': { ...ticket, muChen: 300, muDay: 20 },
    'eudrBlending/bin': { materialType: 'coagulum', factory: 'A4', lastInputDate: day, fills },
  })
  documents.delete('harvestData/h')
  await settled()
  const held = documents.get<BlendingTank>('eudrBlending/bin')!.fills!.flatMap(({ vehicleRefs = [] }) => vehicleRefs)
  // Two fills of different kinds go back to one slip, as there is no separate slip for either
  // kind.
  expect(held.map(({ deliveryId }) => deliveryId)).toEqual(['s', 's'])
})

test('what a small seller brought while the weighbridge was down is none of the day’s small purchases', async () => {
  const day = '2026-03-05'
  // The slip names the seller as its plantation. The ticket that comes later has the same name and
  // weight, but another vehicle number.
  const slip = { date: day, factory: 'A3', vehicleNo: '61C-123.45', plantation: 'Lê Văn Chín', netWeight: 1800 }
  const bought = { importDate: day, source: 'WEX_PURCHASE', wexDvcs: 'A02' }
  const { documents, settled } = await withBackend({ 'factoryReceipts/s': slip })
  const pour = (id: string, deliveryId: string, allocatedKg: number) => {
    const allocations = [{ deliveryId, soXe: 'x', ngay: day, allocatedKg }]
    return setDoc(doc(db, `eudrBlending/${id}`), {
      date: day,
      factory: 'A3',
      tankNo: 1,
      status: 'filling',
      allocations,
    })
  }
  // All of the slip is poured before any ticket exists.
  await pour('one', 's', 1800)
  documents.set('harvestData/h', { ...bought, soXe: 'N0099', donVi: 'Lê Văn Chín', muNuoc: 1800 })
  documents.set('harvestData/i', { ...bought, soXe: 'N0098', donVi: 'Trần Dậu', muNuoc: 600 })
  documents.set('harvestData/j', { ...bought, soXe: 'N0097', donVi: 'Hồ Tuất', muNuoc: 400 })
  await settled()
  const held = documents.get<BlendingTank>('eudrBlending/one')!.allocations
  // The tank now holds the seller's own ticket with all 1800 kg, not a share of the day's
  // purchases.
  expect(held).toMatchObject([{ deliveryId: 'h', soXe: 'N0099', doi: 'Lê Văn Chín', allocatedKg: 1800 }])
  // Small purchases of a day and area are poured together under this key. Without h they are 600 +
  // 400 = 1000 kg, so 1001 are refused and 1000 accepted.
  const others = `TDIEN|${day}|A02`
  await expect(pour('two', others, 1001)).rejects.toThrow('chỉ còn 1.000 kg')
  await pour('two', others, 1000)
  // Nor does any of it come back with the slip, or with one that is typed when all is poured.
  documents.delete('factoryReceipts/s')
  // This late slip repeats a purchase of 400 kg that was poured with the others. It must not make
  // that latex available again.
  documents.set('factoryReceipts/late', { ...slip, plantation: 'Hồ Tuất', netWeight: 400 })
  await settled()
  for (const truck of ['h', others]) await expect(pour('three', truck, 1)).rejects.toThrow('chỉ còn 0 kg')
  // A ticket that belongs to the day's purchases cannot be poured by its own id.
  await expect(pour('three', 'j', 1)).rejects.toThrow('không có trong số cân của ngày')
  // Tested and weighed anew, as any other truck.
  documents.update('harvestData/i', { drc: 30, qkMuNuoc: 180 })
  documents.update('harvestData/j', { muNuoc: 300, drc: 30, qkMuNuoc: 90 })
  await settled()
  // The purchases are now 600 + 300 = 900 kg with 180 + 90 = 270 dry. The tank still holds 1000,
  // hence the 100 in excess.
  expect(documents.get('eudrBlending/two')).toMatchObject({
    inputDryKg: 270,
    allocations: [{ drc: 30, excessKg: 100 }],
  })
})

test('a truck that came after midnight keeps the gardens of the evening, whatever is corrected of it', async () => {
  const [evening, night] = ['2026-03-05', '2026-03-06']
  // The same team tapped VA1 in the evening and VA2 on the next day, so the gardens show which day
  // was used.
  const weighed = (ngay: string, lot: string) => ({ ngay, idphongban: 'V', idvc_phancao: `${lot}_01`, nuoc: 5 })
  const { documents, settled } = await withBackend({
    'cansanluong_doi/V': { idphongban: 'V', ten_doi: 'Đội sản xuất Veloa' },
    'cansanluong_weighings/1': weighed(evening, 'VA1'),
    'cansanluong_weighings/2': weighed(night, 'VA2'),
  })
  const slip = { date: night, factory: 'A1', vehicleNo: '61C-123.45', materialType: 'latex', netWeight: 8000 }
  documents.set('factoryReceipts/s', { ...slip, plantation: 'Đội Veloa' })
  const allocations = [{ deliveryId: 's', soXe: slip.vehicleNo, ngay: night, allocatedKg: 8000 }]
  // The tank is dated the evening, its truck the next day. By the truck's own date it would get
  // VA2.
  await setDoc(doc(db, 'eudrBlending/t'), { date: evening, factory: 'A1', tankNo: 1, status: 'filling', allocations })
  const gardens = async () => {
    await settled()
    return documents.get<BlendingTank>('eudrBlending/t')!.plotCodes
  }
  expect(await gardens()).toEqual(['VA1'])
  // A corrected plate makes the tank look at its truck again, which must not bring in the gardens
  // of the truck's date.
  documents.update('factoryReceipts/s', { vehicleNo: '61C-123.46' })
  expect(await gardens()).toEqual(['VA1'])
  const ticket = { importDate: night, source: 'WEX', wexDvcs: 'A01', soCt: '7', soXe: '61C-123.46', donVi: 'Veloa' }
  documents.set('harvestData/h', { ...ticket, muNuoc: 8000 })
  expect(await gardens()).toEqual(['VA1'])
  const held = () => documents.get<BlendingTank>('eudrBlending/t')!.allocations![0]!
  expect(held().deliveryId).toBe('h')
  // The ticket is cancelled: nobody pours the slip's latex once more.
  documents.delete('harvestData/h')
  expect(await gardens()).toEqual(['VA1'])
  // The part returns to the slip with the plate as corrected meanwhile and all its 8000 kg.
  expect(held()).toMatchObject({ deliveryId: 's', soXe: '61C-123.46', allocatedKg: 8000 })
  expect(held().excessKg).toBeUndefined()
})

test('whoever holds a truck that was typed in is found by its id alone, and has its weight, gardens and ticket', async () => {
  const day = '2026-03-05'
  const at = { ngay: day, soXe: '1-10A', tripNo: 1, plotCodes: ['VA1'] }
  const held = (deliveryId: string, allocatedKg: number) => ({ ...at, deliveryId, doi: 'Veloa', allocatedKg, drc: 25 })
  // A row of the centrifuge's book: nhan is what it took, kgGiao what the whole truck brought. wex
  // names the truck, as deliveryId does in a tank.
  const row = (id: string, nhan: number) => ({ ...at, xe: '1-10A', nhan, kgGiao: 7000, drc: 25, wex: { ...at, id } })
  const truck = { importDate: day, source: 'WEX', wexDvcs: 'A01', soXe: '1-10A', donVi: 'Veloa', drc: 30 }
  // As a field is called, as another truck's ticket, and as all small purchases.
  for (const [slip, isItsOwn] of [
    ['soXe', true],
    ['deliveryId', true],
    ['other', false],
    [`TDIEN|${day}|A01`, false],
  ] as const) {
    // Each id gets a backend of its own, so that nothing corrected in one round reaches the next.
    const { documents, settled } = await withBackend({
      'harvestData/other': { ...truck, soXe: '1-11A', muNuoc: 500 },
      [`factoryReceipts/${slip}`]: { date: day, factory: 'A1', plantation: 'Veloa', netWeight: 7000, drcPercent: 25 },
      'eudrBlending/own': { date: day, allocations: [held(slip, 7000), held('x', 5)] },
      'eudrBlending/late': { date: '2026-03-12', allocations: [held(slip, 10)], deletedAt: day },
      'eudrBlending/bin': {
        materialType: 'coagulum',
        lastInputDate: day,
        fills: [{ date: day, vehicleRefs: [{ deliveryId: slip, vehicleNo: '61C' }, { deliveryId: 'x' }] }],
      },
      [`latexLyTamNgay/A2_${day}`]: {
        xe: {
          a: row(slip, 7000),
          part: row(slip, 9),
          own: { ...row(slip, 7000), can1: 9000, can2: 2000 },
          soXe: row('x', 7000),
        },
      },
    })
    const holders = () => [
      ...['own', 'late', 'bin'].map((id) => documents.get(`eudrBlending/${id}`)),
      documents.get(`latexLyTamNgay/A2_${day}`),
    ]
    const before = holders()
    // The truck becomes lighter first, and then its ticket comes with 6500 kg and 30 % DRC.
    documents.update(`factoryReceipts/${slip}`, { netWeight: 6500 })
    documents.set('harvestData/ticket', { ...truck, muNuoc: 6500, qkMuNuoc: 1950 })
    await settled()
    // Otherwise whole parts go from 7000 to 6500, and the tank's total with the other 5 kg to
    // 6505. Small parts keep their 10 and 9 kg, and even the deleted tank is corrected. The row
    // that was weighed by itself, 9000 − 2000, keeps its 7000. The row whose key is soXe holds
    // another truck and stays.
    if (!isItsOwn) expect(holders()).toEqual(before)
    else
      expect(holders()).toMatchObject([
        { allocations: [{ ...held('ticket', 6500), drc: 30 }, held('x', 5)], totalWeight: 6505 },
        { allocations: [held('ticket', 10)] },
        { fills: [{ vehicleRefs: [{ deliveryId: 'ticket', vehicleNo: '1-10A' }, { deliveryId: 'x' }] }] },
        {
          xe: {
            a: { ...row('ticket', 6500), kgGiao: 6500, drc: 30 },
            part: { ...row('ticket', 9), kgGiao: 6500, drc: 30 },
            own: { nhan: 7000 },
            soXe: row('x', 7000),
          },
        },
      ])
  }
})

test('tanks that share a truck say so when it brought less than they hold, until somebody has put it right', async () => {
  const day = '2026-12-26'
  const tank = (allocatedKg: number) => ({
    date: day,
    allocations: [{ deliveryId: 'a', soXe: '1-10A', ngay: day, allocatedKg }],
  })
  // The two tanks share the truck's 8000 kg exactly, so nothing is in excess at first.
  const { documents } = await withBackend({
    'harvestData/a': { importDate: day, muNuoc: 8000, drc: 30 },
    'eudrBlending/one': tank(5000),
    'eudrBlending/other': tank(3000),
  })
  const told = () =>
    ['one', 'other'].map((id) => documents.get<BlendingTank>(`eudrBlending/${id}`)!.allocations![0]!.excessKg)
  documents.update('harvestData/a', { muNuoc: 7406 })
  // 8000 − 7406 = 594. Both tanks get the whole excess, since either may be the one to correct.
  expect(told()).toEqual([594, 594])
  documents.update('eudrBlending/one', { allocations: tank(4800).allocations })
  // 4800 + 3000 − 7406 = 394: a correction in one tank also changes what the other says.
  expect(told()).toEqual([394, 394])
  // The centrifuge got a part, too.
  documents.set(`latexLyTamNgay/A2_${day}`, { xe: { x: { nhan: 100, wex: { id: 'a', soXe: '1-10A', ngay: day } } } })
  expect(told()).toEqual([494, 494])
  documents.update('eudrBlending/other', { allocations: tank(2506.7).allocations })
  // 4800 + 2506.7 + 100 are 7406.7 kg, still 0.7 above the truck. So small a difference is not
  // reported, and the mark goes from both.
  expect(told()).toEqual([undefined, undefined])
})

test('a truck that the weighbridge puts on another day, or finds to be another team’s, stays the one that a tank holds', async () => {
  const [day, next] = ['2026-12-31', '2027-01-01']
  const truck = { source: 'WEX', wexDvcs: 'A01', soCt: '7', soXe: '1-10A', donVi: 'Veloa', muNuoc: 8000, drc: 30 }
  const held = { deliveryId: 'a', allocatedKg: 8000, soXe: '1-10A', doi: 'Veloa', ngay: day, plotCodes: ['VA1'] }
  const weighed = (idphongban: string, lot: string) => ({ ngay: next, idphongban, idvc_phancao: `${lot}_01`, nuoc: 5 })
  // The record a and the ticket t have the same number 7 but different days, as if the weighbridge
  // had moved the ticket into the new year.
  const backend = await withBackend({
    'cansanluong_doi/V': { idphongban: 'V', ten_doi: 'Veloa' },
    'cansanluong_doi/U': { idphongban: 'U', ten_doi: 'Ubrel' },
    'cansanluong_weighings/v': weighed('V', 'VA1'),
    'cansanluong_weighings/u': weighed('U', 'UB1'),
    'harvestData/a': { ...truck, importDate: day, qkMuNuoc: 2400 },
    'wexTickets/t': { ...truck, importDate: next, qkMuNuoc: 2400 },
    'eudrBlending/tank': { date: day, plotCodes: ['VA1'], allocations: [held] },
    [`latexLyTamNgay/A2_${day}`]: {
      xe: { x: { xe: '1-10A', nhan: 9, wex: { id: 'a', soXe: '1-10A', ngay: day, trip: 1 }, plotCodes: ['VA1'] } },
    },
  })
  const { documents } = backend
  // During the day only the last tickets are asked for: those of the old year come with them when one may have moved.
  const synchronise = () => importHarvest(backend, { from: next, to: next, clear: 'answered', around: day })
  await synchronise()
  // The moved ticket updates the record under its old id. A second record would leave the tank
  // with a truck that is gone.
  expect(documents.list('harvestData')).toMatchObject([{ id: 'a', data: { importDate: next } }])
  expect(documents.get('eudrBlending/tank')).toMatchObject({ allocations: [{ ...held, ngay: next }] })

  // Now vehicle and team change as well. The gardens must come from the other team's weighing,
  // UB1.
  documents.update('wexTickets/t', { soXe: '1-12A', donVi: 'Ubrel' })
  await synchronise()
  const gardens = { plotCodes: ['UB1'] }
  const allocations = [{ ...held, ...gardens, ngay: next, soXe: '1-12A', doi: 'Ubrel' }]
  expect(documents.get('eudrBlending/tank')).toMatchObject({ ...gardens, allocations })
  const row = { xe: '1-12A', nhan: 9, wex: { id: 'a', soXe: '1-12A', ngay: next }, ...gardens }
  // The book stays under its own day and keeps the 9 kg taken; only what describes the truck is
  // replaced.
  expect(documents.get(`latexLyTamNgay/A2_${day}`)).toMatchObject({ xe: { x: row } })

  // The book has no DRC until the ticket does; what the crew measured itself stays.
  expect(documents.get<WorkbookDay>(`latexLyTamNgay/A2_${day}`)!.xe!.x!.drc).toBeUndefined()
  documents.update('harvestData/a', { drc: 0 })
  // The second value shows that the book goes on following while its DRC is still the one that the
  // ticket gave.
  for (const [drc, then] of [
    [29.5, 29.5],
    [31, 31],
  ]) {
    documents.update('harvestData/a', { drc })
    expect(documents.get<WorkbookDay>(`latexLyTamNgay/A2_${day}`)!.xe!.x!.drc).toBe(then)
  }
  // The crew's 30.2 is not the ticket's 31, so the ticket's next change to 30 leaves it alone.
  documents.update(`latexLyTamNgay/A2_${day}`, { 'xe.x.drc': 30.2 })
  documents.update('harvestData/a', { drc: 30 })
  expect(documents.get<WorkbookDay>(`latexLyTamNgay/A2_${day}`)!.xe!.x!.drc).toBe(30.2)

  // Its next load comes on the day that it leaves.
  documents.set('wexTickets/next', { ...documents.get('wexTickets/t'), soCt: '8', muNuoc: 5000 })
  // Ticket 7 goes back to the old year while ticket 8, of the same vehicle and team, stays on the
  // next day. Record a must follow its own number: 8000 kg, not 5000.
  documents.update('wexTickets/t', { importDate: day })
  await synchronise()
  expect(documents.get('harvestData/a')).toMatchObject({ importDate: day, muNuoc: 8000 })
})

test('a tank says so when the ticket of a truck that it holds is cancelled, and not when it is only issued again', async () => {
  const day = '2026-12-29'
  const truck = { importDate: day, source: 'WEX', wexDvcs: 'A01', soXe: '1-10A-2', donVi: 'Veloa', muNuoc: 7000 }
  // The part keeps vehicle, trip, day and area of its truck, so the tank can still tell which
  // truck it meant when the id is gone.
  const held = { deliveryId: 'a', soXe: '1-10A-2', tripNo: 1, ngay: day, wexDvcs: 'A01', allocatedKg: 7000 }
  const { documents } = await withBackend({
    'harvestData/a': truck,
    'harvestData/b': truck,
    'eudrBlending/a': { date: day, allocations: [held] },
    'eudrBlending/b': { date: day, allocations: [{ ...held, deliveryId: 'b' }] },
  })
  const excess = (id: string) => documents.get<BlendingTank>(`eudrBlending/${id}`)!.allocations![0]!.excessKg
  // Deletion and new ticket come in one commit. The data are the same, so the truck still covers
  // the 7000 kg.
  documents.commit([{ delete: 'harvestData/a' }, { set: 'harvestData/again', data: truck }])
  expect(excess('a')).toBeUndefined()
  // It turned round to a factory of the other area, which has weighed it anew.
  documents.commit([
    { delete: 'harvestData/again' },
    { delete: 'harvestData/b' },
    { set: 'harvestData/turned', data: { ...truck, wexDvcs: 'A02' } },
  ])
  // The new ticket differs in its area, A02 instead of A01. It does not stand in for b, and all
  // 7000 kg are uncovered.
  expect(excess('b')).toBe(7000)
})

test('latex that changed the truck on its way is of its own gardens in the tank, once the point has corrected the hand-over', async () => {
  const ngay = '2026-12-28'
  const of = (team: string) => ({ ngay, idphongban: team, idbophan: `${team}.1`, nuoc: 5000 })
  const truck = { importDate: ngay, source: 'WEX', muNuoc: 5000, drc: 30, qkMuNuoc: 1500 }
  // The tank takes the latex for that of team Jalvo, with garden JV1, although the ticket of truck
  // a says Veloa.
  const held = {
    deliveryId: 'a',
    allocatedKg: 5000,
    soXe: '1-14A-2',
    doi: 'Jalvo',
    ngay,
    tripNo: 1,
    plotCodes: ['JV1'],
  }
  // A fill of an earlier day with another vehicle, to show that the correction leaves it and its
  // garden X alone.
  const other = { date: '2026-12-01', vehicleRefs: [{ deliveryId: 'earlier' }], plotCodes: ['X'] }
  // The same contents are seeded twice. The lot of one of these tanks has been shipped, so the two
  // must end differently.
  const tank = { date: ngay, plotCodes: ['JV1'], allocations: [held], totalWeight: 5000, inputDryKg: 1500, drc: 30 }
  const { documents, settled } = await withBackend({
    'cansanluong_doi/V': { idphongban: 'V', ten_doi: 'Veloa' },
    'cansanluong_doi/J': { idphongban: 'J', ten_doi: 'Jalvo' },
    'cansanluong_weighings/v': { ...of('V'), idvc_phancao: 'VA1_01' },
    'cansanluong_weighings/j': { ...of('J'), idvc_phancao: 'JV1_01' },
    'cansanluong_deliveries/j': { ...of('J'), vehicleNo: '14A', tripNo: 1, version: 1 },
    'cansanluong_deliveries/v': { ...of('V'), vehicleNo: '10A', tripNo: 1, version: 1 },
    'harvestData/a': { ...truck, soXe: '1-14A-2', donVi: 'Veloa' },
    'harvestData/b': { ...truck, soXe: '1-14A', donVi: 'Jalvo' },
    'eudrBlending/tank': tank,
    'eudrBlending/left': tank,
    'eudrBlending/bin': {
      materialType: 'coagulum',
      lastInputDate: ngay,
      plotCodes: ['JV1', 'X'],
      fills: [{ date: ngay, vehicleRefs: [{ deliveryId: 'a' }], plotCodes: ['JV1'] }, other],
    },
    'eudrFinishedLots/l': { code: '1', blendingRefs: ['left'], totalBales: 9 },
    'eudrContainers/c': { lotIds: ['l'], lotEntries: [{ lotId: 'l', bales: 9 }], status: 'shipped' },
  })
  // The corrected hand-over says that team V's latex went on vehicle 14A, as its second trip.
  documents.set('cansanluong_deliveries/new', { ...of('V'), vehicleNo: '14A', tripNo: 2, version: 2 })
  await settled()
  // Team, trip and garden of the part change together, and the tank's own list with them.
  expect(documents.get('eudrBlending/tank')).toMatchObject({
    plotCodes: ['VA1'],
    allocations: [{ ...held, doi: 'Veloa', tripNo: 2, plotCodes: ['VA1'] }],
  })
  expect(documents.get('eudrBlending/left')).toMatchObject(tank)
  // The bin's list is put together again from its fills: VA1 for the corrected one, X for the
  // other.
  expect(documents.get('eudrBlending/bin')).toMatchObject({
    plotCodes: ['VA1', 'X'],
    fills: [{ plotCodes: ['VA1'] }, other],
  })
})

test('a compartment, and its campaign, follow what the factory corrects of the vehicles of a partner', async () => {
  const outputs = [
    { vehicleNo: 'a', weighedKg: 4650, drc: 50, dryKg: 2325 },
    { vehicleNo: 'b', weighedKg: 4000, drc: 50, dryKg: 2000 },
  ]
  // 4650 + 4000 = 8650 kg, of which half is dry. The references name both vehicles by their place
  // in outputs.
  const fill = { freshKg: 8650, drc: 50, dryKg: 4325, shipmentRefs: ['t#0', 't#1'] }
  const other = { freshKg: 100, drc: 50, dryKg: 50, shipmentRefs: ['u#0'] }
  const { documents } = await withBackend({
    'eudrTollTransship/t': { tollPartnerId: 'p', outputs },
    'eudrBlending/bin': { tollPartnerId: 'p', materialType: 'coagulum', fills: [fill, other], totalWeight: 8750 },
    'productionLineRecords/r': { storageCompartment: 'bin', storageInfo: { binId: 'bin', weight: 8750, drc: 5 } },
  })
  // Vehicle a loses 1000 kg, so the fill becomes 7650 with 3825 dry. With the other fill's 100 and
  // 50 the bin has 7750 and 3875.
  documents.update('eudrTollTransship/t', { outputs: [{ ...outputs[0], weighedKg: 3650, dryKg: 1825 }, outputs[1]] })
  expect(documents.get('eudrBlending/bin')).toMatchObject({
    fills: [{ freshKg: 7650, dryKg: 3825 }, other],
    totalWeight: 7750,
    inputDryKg: 3875,
  })
  // The line's record copies the bin's totals, so it is corrected in turn, and its old DRC of 5
  // becomes the bin's 50.
  const storageInfo = { binId: 'bin', weight: 7750, dry: 3875, drc: 50 }
  expect(documents.get('productionLineRecords/r')).toMatchObject({ storageInfo })
})
