/*
 * Checks the rules of finished lots on two levels. Some tests hand small made-up lots to pure
 * functions for planning, numbering, shipping, filtering and storage tanks, and compare the
 * results. The others fill a test backend, refresh the page's lists from it, and then save through
 * the form, read the view or pass on a grade. Those lists and the form live in their modules and
 * outlast a single test, so a backend test has to refresh what it reads before it acts.
 */
import { beforeEach, expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import type { Container } from '#records/containers'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { MATERIAL_SOURCES } from '#records/material-sources'
import { modules } from '#utils/modules'
import { emptyFilter, filterLots, lotsAsCsv } from './core/lot-filter'
import { nextNumber, planLots, suggestedNumber } from './core/lot-plan'
import { nextCycle, sumFills, tooEarly } from '#eudr/latex-storage/core/storage-tanks'
import { shipmentFields, shippedOf, unitsByHand, unitsInContainers } from '#eudr/containers/core/shipped'
import { EudrBlending } from '#eudr/blending/blending'
import { containerBook } from '#eudr/containers/container-store'
import { EudrLots } from './lots'
import '#eudr/toll/toll'
import { lotsInView } from './lot-filters'
import { form, lotForm } from './lot-form'
import { saveLot } from './lot-save'
import { lotBook } from './lot-store'

/**
 * A lot of factory A1 without year or production date. Its packing makes 4 × 36 = 144 bales a full
 * lot, which decides below whether a lot still has room. Fields in `more` win over the defaults.
 */
const lot = (batchNM: number, totalBales: number, more: Partial<FinishedLot> = {}): FinishedLot => ({
  id: `l${batchNM}`,
  batchNM: String(batchNM),
  code: String(batchNM),
  totalBales,
  factory: 'A1',
  product: 'SVR3L',
  materialSource: 'cty',
  materialSuffix: '',
  baleTypeId: 'b',
  baleWeight: 35,
  balesPerPackage: 36,
  packagesPerLot: 4,
  ...more,
})

test('typed bales fill up incomplete lots, then take the next numbers of the series', () => {
  const lots = [lot(12, 100), lot(15, 144), lot(20, 100, { factory: 'A3' })] // the last one lies elsewhere
  const series = { suffix: '', factory: 'A1', product: 'SVR3L' }
  const plan = (typed: string) =>
    planLots(lots, {
      total: 400,
      balesPerPackage: 36,
      packagesPerLot: 4,
      baleWeight: 35,
      baleTypeId: 'b',
      materialSource: 'cty',
      typed,
      series,
    })!
  // Lot 12 holds 100 of 144 bales and takes 44. Lot 15 is full, and lot 20 belongs to A3, so
  // neither is topped up.
  expect(plan('').topUps).toMatchObject([{ lot: { id: 'l12' }, cur: 100, add: 44, newBales: 144 }])
  // Of 400 bales 356 are left after the top-up: two full lots of 144 and a last one of 68.
  // Numbering goes on after 15, the highest in A1; the 20 of A3 does not count.
  expect(plan('').newLots.map(({ batchNM, bales }) => [batchNM, bales])).toEqual([
    ['16', 144],
    ['17', 144],
    ['18', 68],
  ])
  // A typed number above the series is where the new lots start. One that the series has already
  // passed, such as 5, gives way to the next number, 16.
  expect(plan('30').newLots[0]!.batchNM).toBe('30')
  expect(plan('5').newLots[0]!.batchNM).toBe('16')
  // The unfinished lot 12 is suggested before a new number. With 'other' as third argument it no
  // longer fits, and the next number comes instead.
  expect(suggestedNumber(lots, series)).toBe('12')
  expect(suggestedNumber(lots, series, 'other')).toBe('16')
  expect(nextNumber(lots, { ...series, factory: 'A3' })).toBe(21)
})

test('numbers go on over New Year, until the factory has begun the year at 1', () => {
  const [old, unfinished] = [lot(195, 144, { year: 2026 }), lot(196, 100, { year: 2026 })]
  const series = { suffix: '', factory: 'A1', product: 'SVR3L', year: 2027 }
  // No lot of 2027 exists yet, so the count runs on from 196. Once lot 1 of 2027 is there, each
  // year counts for itself: 197 for 2026 and 2 for 2027.
  expect(nextNumber([old, unfinished], series)).toBe(197)
  const begun = [old, unfinished, lot(1, 50, { year: 2027 })]
  expect([2026, 2027].map((year) => nextNumber(begun, { ...series, year }))).toEqual([197, 2])
  // Lots 196 and 1 both have room, but the one from the old year is suggested, although the series
  // asks for 2027.
  expect(suggestedNumber(begun, series)).toBe('196')
})

test('what stands in a container or was shipped by hand has left; written twice it stays the same', () => {
  const one = lot(1, 144, { shippedBales: 5, eudrShippedBales: 0 })
  const containers: Container[] = [
    { id: 'c1', containerCode: 'C1', status: 'packing', lotEntries: [{ lotId: 'l1', bales: 20, weight: 700 }] },
    { id: 'c2', containerCode: 'C2', status: 'shipped', lotIds: ['l2'] },
  ]
  // A container that is still being packed counts as well: its 20 bales have left the stock.
  expect(shippedOf(one, containers)).toMatchObject({ ct: 20, ctKg: 700, ma: ['C1 (đang gom)'] })
  // Container c2 names its lot without a number of bales, so the whole lot counts, all 144.
  expect(unitsInContainers(containers, (id) => (id === 'l2' ? lot(2, 144) : undefined)).get('l2')).toBe(144)
  // `shippedBales` is the sum of both ways out, 5 by hand + 20 in containers = 25, and
  // `eudrShippedBales` keeps the container part. The difference gives back the 5 by hand, so that
  // writing again does not add the 20 twice, and emptying the containers returns to 5.
  const written = { ...one, ...shipmentFields(one, containers) }
  expect(written).toMatchObject({ shippedBales: 25, eudrShippedBales: 20 })
  expect(unitsByHand(written)).toBe(5)
  expect(shipmentFields(written, containers)).toEqual(shipmentFields(one, containers))
  expect(shipmentFields(written, [])).toMatchObject({ shippedBales: 5, eudrShippedBales: 0, shipments: [] })
  // A shipment that has only a weight is turned into bales: 700 kg / 35 kg = 20.
  expect(unitsByHand(lot(3, 144, { shipments: [{ weight: 700 }] }))).toBe(20)
})

test('a lot without a day is found only while no day is asked for; an export holds no formulas', () => {
  const odd = lot(1, 10, { notes: '=HYPERLINK("x")', coc: 'CS' })
  const all = { ...emptyFilter(), stock: '' }
  expect(filterLots([odd], all, {})).toHaveLength(1)
  expect(filterLots([odd], { ...all, from: '2026-01-01' }, {})).toHaveLength(0)
  const csv = lotsAsCsv([odd], { source: () => 'Công ty', partner: () => '', shipped: () => 0 })
  // The apostrophe before the equals sign makes a spreadsheet read the note as text. Quotes inside
  // a field are doubled, as CSV demands.
  expect(csv).toContain(`"'=HYPERLINK(""x"")"`)
  expect(csv).toContain('"XP"')
})

const tank = { status: 'full', factory: 'A1', grade: 'SVR3L', coc: 'PEFC', materialType: 'latex', sourceType: 'cty' }
const stored = {
  'eudrBlending/h1': { ...tank, date: '2026-03-01', plotCodes: ['P1', 'P2'], inputDryKg: 7000, totalWeight: 25_000 },
  'eudrBlending/h2': { ...tank, date: '2026-03-02', plotCodes: ['P3'], inputDryKg: 4000, totalWeight: 14_000 },
  'baleTypes/b': { code: 'B35', baleWeight: 35, balesPerPackage: 36, packagesPerLot: 4 },
  [`${MATERIAL_SOURCES}/default`]: { sources: [{ id: 'cty', name: 'Công ty', suffix: 'K' }] },
}
const dialog = { problem: '' } as never

// One test below switches to factory A4; this puts A1 back before the next one.
beforeEach(() => {
  modules.getEudrFactory = () => 'A1'
})

/**
 * Enters a new lot as a user would: empty form, source tanks, bale type, number of bales, save.
 * The form is one shared object, so `fill` comes first to clear what an earlier call left in it.
 */
async function make(bales: number, tanks: string[]) {
  lotForm.fill()
  for (const id of tanks) lotForm.tick(id, true)
  lotForm.onBaleChange('b')
  lotForm.onBales(bales)
  await saveLot(dialog)
}

test('a lot carries the gardens of its tanks; another person’s top-up is planned anew', async () => {
  // An office without rights at the factory, which was given its lots
  const appRolesCache = { eudr: { customPermissions: { granted: ['lots:*'] } } }
  const backend = await withBackend(stored, { as: { role: 'vpp', appRolesCache } as never })
  await Promise.all([
    lotBook.refresh(),
    EudrBlending.taiMayChu(), // earlier files may have left theirs
    EudrLots.loadBaleTypes(),
    EudrLots.loadMatSources(),
  ])
  // 100 bales × 35 kg = 3500 kg, which is 50 % of the 7000 kg dry input of tank h1. The K in the
  // code is the suffix of the material source.
  await make(100, ['h1'])
  const [first] = backend.documents.list<FinishedLot>(FINISHED_LOTS)
  expect(first!.data).toMatchObject({
    code: '1K',
    totalWeight: 3500,
    declaredSource: { plotCodes: ['P1', 'P2'] },
    coc: 'PEFC',
    massBalance: { inputDryKg: 7000, yieldPct: 50 },
  })
  // Saving the lot also closes its tank, which went in as 'full'.
  expect(backend.documents.get('eudrBlending/h1')).toMatchObject({ status: 'done' })

  // Another machine has added 40 bales that this page does not know of.
  backend.documents.commit([{ set: `${FINISHED_LOTS}/${first!.id}`, data: { ...first!.data, totalBales: 140 } }])
  // The page still believes that 1K holds 100 bales and has room for 44, so all 10 would go there.
  // Stored are 140, so only 4 fit and the other 6 open lot 2K.
  await make(10, ['h2'])
  const lots = backend.documents.list<FinishedLot>(FINISHED_LOTS).map(({ data }) => data)
  expect(Object.fromEntries(lots.map(({ code, totalBales }) => [code, totalBales]))).toEqual({ '1K': 144, '2K': 6 })
  // The 4 bales of the top-up came from h2, so its garden P3 joins those of h1.
  expect(lots.find(({ code }) => code === '1K')!.declaredSource!.plotCodes).toEqual(['P1', 'P2', 'P3'])

  // Lots that were bought in together keep their numbers.
  const run = {
    code: '20–23K',
    lotCode: '20–23K',
    fromBatchNM: '20',
    toBatchNM: '23',
    isRange: true,
    origin: 'external',
  }
  // One record stands for four lots, 20 to 23: 4 × 144 = 576 bales. Changing only the note must
  // not turn its code or its range into those of a single lot.
  backend.documents.set(`${FINISHED_LOTS}/run`, {
    ...lot(20, 576),
    ...run,
    materialSuffix: 'K',
    productionDate: '2026-03-01',
  })
  // The record was set directly in the backend; the form can open it by id only after the list has
  // been read again.
  await lotBook.refresh()
  lotForm.fill('run')
  form!.notes = 'Kho 2'
  await saveLot(dialog)
  expect(backend.documents.get(`${FINISHED_LOTS}/run`)).toMatchObject({ ...run, notes: 'Kho 2', batchNM: '20' })
})

test('a factory’s book holds the lots that were typed in or bought there, too', async () => {
  modules.getEudrFactory = () => 'A4'
  await withBackend({
    [`${FINISHED_LOTS}/made`]: { factory: 'A4', materialType: 'coagulum' },
    [`${FINISHED_LOTS}/bought`]: { factory: 'A4', origin: 'external' },
    [`${FINISHED_LOTS}/latex`]: { factory: 'A1' },
  })
  await lotBook.refresh()
  expect(lotsInView().map(({ id }) => id)).toEqual(['bought', 'made'])
})

// The tank is now SVR3L while its lots still say SVR10. Only `free` may follow. `packed` lies in a
// container, `seventh` would become a second lot 7 of SVR3L beside `other`, and `reported` has a
// published result: its sample links batch 8 to number 9, and 9 is in the published list.
test('a new grade of a tank passes to its lots, but for those in containers, reported ones and those whose number it has given already', async () => {
  const made = { blendingRefs: ['h1'], product: 'SVR10' }
  const ofNumber = { factory: 'A1', code: '7', year: 2026 }
  const backend = await withBackend({
    'eudrBlending/h1': { ...tank, date: '2026-03-01' },
    [`${FINISHED_LOTS}/packed`]: made,
    [`${FINISHED_LOTS}/free`]: { ...made, grade: 'SVR 10' },
    [`${FINISHED_LOTS}/seventh`]: { ...made, ...ofNumber },
    [`${FINISHED_LOTS}/other`]: { ...ofNumber, product: 'SVR3L' },
    'eudrContainers/c': { lotIds: ['packed'] },
    [`${FINISHED_LOTS}/reported`]: { ...made, ...ofNumber, code: '8', batchNM: '8', productionDate: '2026-03-02' },
    'qualitySamples/s': { factory: 'A1', batchNM: '8', batchPKN: '9', grade: 'SVR 10', sampleDate: '2026-03-02' },
    'qualityPublishedLots/2026': { lots: { 9: { report: '2026-03-02' } } },
  })
  await Promise.all([lotBook.refresh(), containerBook.refresh(), EudrBlending.taiMayChu()])
  const why = 'giữ hạng SVR 10: kết quả đã công bố. Sai thì nhờ Phòng QLCL sửa ở đó trước.'
  const kept = new Map([
    ['đã vào container: giữ nguyên hạng.', ['packed']],
    [why, ['8']],
  ])
  expect(await EudrLots.cascadeGradeFromBlend('h1')).toEqual({ updated: 1, skipped: 1, doubles: ['7'], kept })
  const grade = (id: string) => (backend.documents.get(`${FINISHED_LOTS}/${id}`) as FinishedLot).product
  expect(['packed', 'free', 'seventh'].map(grade)).toEqual(['SVR10', 'SVR3L', 'SVR10'])
  // The grade is held in two fields, `product` and `grade`; both have to change together.
  expect(backend.documents.get(`${FINISHED_LOTS}/free`)).toMatchObject({ grade: 'SVR3L' })
})

test('a storage tank takes the next cycle and the gardens of all its feeders, also of those that are used up', () => {
  const tanks = [1, 2].map((cycle) => lot(3, 0, { tankNo: 3, cycle, binYear: cycle === 1 ? 2026 : '2026' }))
  // Tank numbers and years match whether stored as text or as numbers: two cycles in 2026 lead to
  // 3. Another tank or a new year begins at 1.
  expect([nextCycle(tanks, '3', 2026), nextCycle(tanks, 4, 2026), nextCycle(tanks, 3, 2027)]).toEqual([3, 1, 1])
  const feeder = (plotCodes: string[]) => ({ id: 'f', date: '2026-05-10', status: 'done' as const, plotCodes })
  const fills = [
    { date: '2026-05-12', feedingId: 'a', kg: 1200.46 },
    { date: '2026-05-11', feedingId: 'b', kg: 800.5 },
  ]
  // Gardens are merged without repeats, so P2 appears once. First and last day follow the dates,
  // not the order of the fills.
  expect(sumFills(fills, (id) => feeder(id === 'a' ? ['P1', 'P2'] : ['P2', 'P3']))).toEqual({
    totalKg: 2000.96,
    plotCodes: ['P1', 'P2', 'P3'],
    first: '2026-05-11',
    last: '2026-05-12',
  })
  // A fill on 9 May cannot come from a feeder dated 10 May.
  expect(tooEarly('2026-05-09', feeder([]))).toBe(true)
})
