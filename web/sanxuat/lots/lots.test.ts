/*
 * Tests how bales are shared out over finished lots. The first tests hand plain lots to the
 * planner and check which unfinished lots are filled, which new ones begin, and in which package
 * each trolley lies. The later ones store lots through `createAutoLots` on a test backend, where
 * numbers, gardens and tank bales have to be right even when several calls run at once. There the
 * lots and the packaging are loaded first, because planning reads both from the book.
 */
import { beforeEach, expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { MATERIAL_SOURCES } from '#records/material-sources'
import { modules } from '#utils/modules'
import { renumberedBy, yearAfter } from './core/finished-lots'
import { packageCells, packInOrder, planLots } from './core/lot-planner'
import { reserveLotNumbers, loadLots, loadPackaging } from './lot-book'
import { createAutoLots } from './lot-making'
import { type CreateOptions, oddNumber, planAutoLots } from './lots'

/**
 * A full lot has 36 times 4, that is 144 bales. The 36 is text here, and so is the 200 in `ask`:
 * the planner must take typed values as numbers.
 */
const baleType = { id: 'b', baleWeight: 33.33, balesPerPackage: '36', packagesPerLot: 4 }
const lot = (id: string, batchNM: string, totalBales: number, more: Partial<FinishedLot> = {}): FinishedLot => ({
  id,
  batchNM,
  totalBales,
  factory: 'A1',
  baleTypeId: 'b',
  product: 'SVR10',
  year: 2026,
  ...more,
})
const ask = { baleType, factory: 'A1', product: 'SVR10', productionLine: 'DC1', firstNumber: 41, soBanh: '200' }

test('bales fill up unfinished lots of the line, then begin new ones', () => {
  // Nobody would test what joins them.
  const told = [lot('told', '8', 50, { published: true }), lot('tested', '9', 50, { sampled: { until: '' } })]
  const book = [lot('own', '7', 100), lot('other', '6', 30, { productionLine: 'DC2' }), lot('full', '5', 144), ...told]
  const plan = planLots(book, ask)
  // Lot `own` has room for 44 of the 200 bales. The other 156 make one full lot of 144 and begin
  // another with 12.
  expect(plan.topUps).toMatchObject([{ lot: { id: 'own' }, cur: 100, add: 44, newBales: 144 }])
  expect(plan.newLots).toEqual([
    { nm: '41', bales: 144 },
    { nm: '42', bales: 12 },
  ])
  // The list to choose from also has the unfinished lot of line DC2, which is not filled unless
  // somebody picks it. Full, published and sampled lots are not in it.
  expect(plan.incompletesAll?.map(({ id }) => id)).toEqual(['other', 'own'])
  expect(planLots(book, { ...ask, topUpMode: 'none' }).newLots.map(({ bales }) => bales)).toEqual([144, 56])
  // Bales without known gardens must not join a lot that declares its own, so `untraced` leaves no
  // lot to fill up.
  const traced = book.map((lot) => ({ ...lot, declaredSource: { plotCodes: ['VA1'] } }))
  expect(
    [planLots(traced, ask), planLots(traced, { ...ask, untraced: true })].map(({ topUps }) => topUps.length),
  ).toEqual([1, 0])
  expect(planLots(book, { ...ask, topUpMode: 'other', soBanh: 10 }).topUps).toMatchObject([{ add: 10, newBales: 40 }])
  // Number 716 is higher than 7 but belongs to the year before. The year is compared first, so the
  // older lot is filled first.
  const old = lot('old', '716', 100, { year: 2025 })
  expect(
    planLots([...book, old], ask).topUps.map(({ lot: { id } }) => id),
    'after New Year',
  ).toEqual(['old', 'own'])
})

test('a lot goes on in the package where its last bale lies, and a trolley may lie in two lots', () => {
  const plan = planLots([lot('half', '7', 30)], ask)
  // The lot has 30 bales and takes 114 more: all 100 of trolley 12 and 14 of trolley 9. The other
  // 86 of trolley 9 go into new lot 41.
  const packed = packInOrder(plan, [
    { trolleyNo: 12, bales: 100, muongNos: [3] },
    { trolleyNo: 9, bales: 100 },
  ])
  // Package A already holds 30, so trolley 12 adds 6 there, fills B and C and puts 22 into D,
  // where 14 of trolley 9 make it 36. Rows are ordered by trolley number, not by packing order.
  expect(packageCells(packed.get('topup:half')!, { 9: [4] })).toEqual([
    { trolleyNo: '9', muongNos: [4], D: 14 },
    { trolleyNo: '12', muongNos: [3], A: 6, B: 36, C: 36, D: 22 },
  ])
  expect(packageCells(packed.get('new:41')!)).toEqual([{ trolleyNo: '9', muongNos: [], A: 36, B: 36, C: 14 }])
})

const tanks = {
  'eudrBlending/h1': { date: '2026-03-01', plotCodes: ['P1', 'P2'], coc: 'PEFC', materialType: 'latex' },
  'eudrBlending/h2': { date: '2026-02-27', plotCodes: ['P2', 'P3'], coc: 'CS', materialType: 'latex' },
  'productionBatches/m1': { sourceTankId: 'h1', product: 'SVR10', factory: 'A1' },
  'productionBatches/m2': { sourceTankId: 'h2', product: 'SVR10', factory: 'A1' },
  'productionLineRecords/r': {
    factory: 'A1',
    date: '2026-03-02',
    linkedBatches: [{ batchId: 'm1' }, { batchId: 'm2' }],
  },
  'baleTypes/b': baleType,
  [`${MATERIAL_SOURCES}/default`]: { sources: [{ id: 'cty', name: 'Công ty', suffix: 'K' }] },
}
/**
 * Packs the given number of bales from one trolley, with defaults that `more` can override.
 */
const run = (bales: number, more: Partial<CreateOptions> = {}) =>
  createAutoLots({
    baleTypeId: 'b',
    soBanh: bales,
    product: 'SVR10',
    materialSource: 'cty',
    productionLine: 'DC1',
    trolleys: [{ trolleyNo: 1, bales }],
    sourceLineRecordIds: ['r'],
    dayOfTrolley: { 1: '2026-03-03' },
    ...more,
  })

beforeEach(async () => {
  modules.currentFactory = 'A1'
})

test('a lot carries the gardens of its tanks; what is added later is added to them', async () => {
  await withBackend(tanks)
  await Promise.all([loadLots(), loadPackaging(), modules.EudrBlending?.load()]) // another file may have left its tanks
  // The lot draws on both tanks through record `r`. It lists garden P2 once, takes the earlier
  // reception day of the two, and weighs 100 times 33.33.
  const [first] = await run(100)
  expect(first).toMatchObject({
    code: '1K',
    productionDate: '2026-03-03',
    totalWeight: 3333,
    declaredSource: { plotCodes: ['P1', 'P2', 'P3'] },
    coc: 'CS',
    receptionDate: '2026-02-27',
  })
  const after = await run(50)
  expect(after.map(({ code, totalBales }) => [code, totalBales])).toEqual([
    ['1K', 144],
    ['2K', 6],
  ])
  // The lot keeps what it was before the top-up, 100 bales, beside the 44 added.
  expect(after[0]!.topUps).toMatchObject([{ addBales: 44, prev: { totalBales: 100 } }])
})

test('bales packed over New Year begin the new year with number 1', async () => {
  const old = { ...lot('old', '240', 144, { year: 2025, materialSource: 'cty' }), code: '240K' }
  const date = '2025-12-30'
  const latex = ['h1', 'h2'].map((id) => [`eudrBlending/${id}`, { date, plotCodes: ['P2'], materialType: 'latex' }])
  await withBackend({ ...tanks, ...Object.fromEntries(latex), [`${FINISHED_LOTS}/old`]: old })
  await Promise.all([loadLots(), loadPackaging()])
  // The day each trolley was packed decides the year of its lot: the first 144 bales belong to
  // 2025, the other 156 to 2026.
  const bales = {
    trolleys: [1, 2, 3].map((trolleyNo) => ({ trolleyNo, bales: trolleyNo < 3 ? 144 : 12 })),
    dayOfTrolley: { 1: '2025-12-31', 2: '2026-01-01', 3: '2026-01-01' },
  }
  const common = { product: 'SVR10', materialSource: 'cty' }
  // Planned before anything is made, since `run` uses up the numbers. Plan and result must agree.
  const plan = planAutoLots({ baleTypeId: 'b', soBanh: 300, ...common, ...bales })
  const made = await run(300, bales)
  for (const lots of [plan.newLots.map(({ nm, year }) => ({ batchNM: nm, year })), made])
    expect(lots.map(({ year, batchNM }) => `${year} ${batchNM}`)).toEqual(['2025 241', '2026 1', '2026 2'])
  // What is left of the old year goes on with its numbers: no digit too many.
  const isOdd = (...numbers: string[]) => {
    const rows = numbers.map((nm) => ({ nm, bales: 144 }))
    return !!oddNumber({ baleTypeId: 'b', soBanh: 288, sourceLineRecordIds: [], rows, ...common, ...bales })
  }
  // After 241 and 2 the next numbers are 242 for the old year and 3 for the new one. 2420 is too
  // far off, and so is 243 for a lot of 2026.
  expect([isOdd('242', '3'), isOdd('2420', '3'), isOdd('242', '243')]).toEqual([false, true, true])
})

test('lots made at the same moment share no number and hold no bale too many', async () => {
  const backend = await withBackend(tanks)
  await Promise.all([loadLots(), loadPackaging()])
  // Six packings and a reservation of two numbers run at once. The bales come to 420, and none may
  // be lost or counted twice while the calls compete for the same unfinished lot.
  const [, held] = await Promise.all([
    Promise.all([70, 100, 30, 144, 56, 20].map((bales) => run(bales))),
    reserveLotNumbers('A1', 2026, 2, 0, '', 'SVR10', 'cty'),
  ])
  const stored = backend.documents.list<FinishedLot>(FINISHED_LOTS).map(({ data }) => data)
  const numbers = [...stored.map(({ batchNM }) => Number(batchNM)), ...held]
  expect(new Set(numbers).size).toBe(numbers.length)
  expect(stored.reduce((sum, { totalBales = 0 }) => sum + totalBales, 0)).toBe(420)
  expect(Math.max(...stored.map(({ totalBales = 0 }) => totalBales))).toBeLessThanOrEqual(144)
})

test('so do factories that share a store, for lots of one grade', async () => {
  await withBackend()
  const reserve = (factory: string) => reserveLotNumbers(factory, 2026, 2, 0, '', 'SVR10', 'cty')
  const numbers = (await Promise.all(['A3', 'A4'].map(reserve))).flat()
  // Two numbers for each of two factories, all four different.
  expect(new Set(numbers).size).toBe(4)
})

test('two machines that pack the bales of a tank at the same moment do not both get them', async () => {
  const counted = { ...tanks['productionBatches/m1'], batchNo: 'H1', soBanhByCa: { '2026-03-02|1': 100 } }
  const backend = await withBackend({ ...tanks, 'productionBatches/m1': counted })
  await Promise.all([loadLots(), loadPackaging()])
  // The tank has 100 bales and both calls want 60. `allSettled` is needed because one of them must
  // fail; its message tells the 40 left after the other.
  const results = await Promise.allSettled([60, 60].map((bales) => run(bales, { hoBanh: { m1: bales } })))
  expect(results.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
  const failed = results.find((result) => result.status === 'rejected')
  expect(String(failed?.reason)).toContain('Hồ H1 chỉ còn 40 bành')
  const [lot, ...others] = backend.documents.list<FinishedLot>(FINISHED_LOTS).map(({ data }) => data)
  // Record `r` links both tanks, but the bales are said to come from `m1` alone, so the gardens of
  // `h2` stay out.
  expect(lot).toMatchObject({ hoBanh: { m1: 60 }, declaredSource: { plotCodes: ['P1', 'P2'] } })
  expect(others).toEqual([])

  // Meanwhile the traceability page made a lot of its latex, where nobody counts bales by tank.
  backend.documents.set(`${FINISHED_LOTS}/traced`, { blendingRefs: ['h1'], totalBales: 30, grade: 'SVR10' })
  // 100 counted, less 60 packed and 30 in the lot made from the latex, leaves 10, and 20 are asked
  // for.
  await expect(run(20, { hoBanh: { m1: 20 } })).rejects.toThrow('Hồ H1 chỉ còn 10 bành')
})

test('a lot of December that is dated in January takes its number along only when somebody says so', () => {
  const lot = { id: 'a', code: '197', batchNM: '197', year: 2026, productionDate: '2026-12-31' }
  // Within the same year nothing has to be asked, and the answer is empty. A date in the next year
  // gives the text of the question.
  expect(renumberedBy('2026-12-30', lot)).toBe('')
  expect(renumberedBy('2027-01-02', lot)).toContain('thành lô 197 của năm 2027')
  // Filled up over New Year it has the day of its last bales, whose correction leaves the number where it was.
  const filled = { ...lot, productionDate: '2027-01-02', topUps: [{ addBales: 28, prev: {} }] }
  // The top-up is what tells this lot from one that was merely dated wrong: its year stays 2026
  // although its day lies in 2027.
  expect([yearAfter(filled, '2027-01-03'), renumberedBy('2027-01-03', filled)]).toEqual([2026, ''])
})
