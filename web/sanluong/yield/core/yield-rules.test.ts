/*
 * Runs weighings, hand-overs and factory tickets through the yield code and compares the kilograms
 * that come out per lot, worker or vehicle with fixed figures. The builders `weighing`, `handover`
 * and `truck` share a day and a vehicle by default, so a case spells out only what differs.
 * Records usually pass through `joinPeriod` and then one allocator; two cases use the engine on a
 * fake database, and one balances a simulated season. The shared factors, areas and date are tied
 * to the expected numbers: changing one shifts results in several cases.
 */
import { expect, test, vi } from 'vitest'
import { makeSeason } from '#backend/sanluong/seed/season'
import { type Handover, HANDOVERS } from '#records/handovers'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import type { Panel } from '#records/panels'
import { type Weighing, WEIGHINGS } from '#records/weighings'
import {
  allocateToLots,
  allocateToPaid,
  allocateToWorkers,
  missedPay,
  joinPeriod,
  type LotIndex,
} from './yield-allocate'
import { officialOf } from './accepted'
import { withOwnDays } from './night-trucks'
import { createYieldEngine, type YieldSource } from './yield-engine'
import { fieldRules } from './yield-factors'
import { gardenLookup } from './yield-outside'

/**
 * One name is the beginning of the other, so a ticket that names `Đội sản xuất 1` has to be
 * matched on the whole name to reach K and not J.
 */
const teams = [
  { idphongban: 'J', ten_doi: 'Đội sản xuất 10' },
  { idphongban: 'K', ten_doi: 'Đội sản xuất 1' },
]
/**
 * The TSC factor stays at its default, and the figures below rely on it being 0.9: 100 kg at TSC
 * 30 are 27 kg dry.
 */
const factors = fieldRules([
  { loai_mu: 'chen', heso_drc: 50 },
  { loai_mu: 'chen', idphongban: 'J', heso_drc: 60, ngay_hethieuluc: '2026-03-31' },
  { loai_mu: 'dong', heso_drc: 40 },
])
/**
 * The last day on which J's factor of 60 holds. One day later 10 kg of `chen` would count as 5 kg
 * dry instead of 6.
 */
const day = '2026-03-31'
const lots: LotIndex = { L1: { ten_lo: '1', dienTich: 2 }, L2: { ten_lo: '2', dienTich: 6 } }

/**
 * Worker and lot come from the panel: `L1_A1` gives worker `CN L1_A1` and lot `L1`. An empty panel
 * leaves the lot empty too.
 */
const weighing = (panel: string, more: Partial<Weighing>): Weighing => ({
  ngay: day,
  idphongban: 'J',
  idbophan: 'J.1',
  idnhanvien: `CN ${panel}`,
  idvc_phancao: panel,
  idvc_danhmuc_lo: panel.slice(0, 2),
  ...more,
})
/**
 * `9a` here and `1-9A` in `truck` are one vehicle in two spellings; cases that use both defaults
 * depend on the join seeing that.
 */
const handover = (more: Partial<Handover>): Handover => ({
  ngay: day,
  idphongban: 'J',
  idbophan: 'J.1',
  vehicleNo: '9a',
  nuoc: 100,
  ...more,
})
const truck = (more: Partial<HarvestRecord>): HarvestRecord => ({
  importDate: day,
  month: day.slice(0, 7),
  source: 'WEX',
  soXe: '1-9A',
  ...more,
})

/**
 * Reduces the result to what the cases compare: kilograms per lot, rounded because shares come out
 * of divisions, and the unallocated entries without their day.
 */
function allocate(weighings: Weighing[], harvest: HarvestRecord[], handovers: Handover[], gardens = gardenLookup([])) {
  const { lots: found, ...left } = allocateToLots(
    joinPeriod(weighings, harvest, handovers, gardens),
    lots,
    teams,
    factors,
  )
  const dry = Object.fromEntries(found.map(({ code, qk }) => [code, Math.round(qk * 100) / 100]))
  return { ...left, dry, reasons: left.unallocList.map(({ doi, loai, kg, reason }) => [doi, loai, kg, reason]) }
}

// Works as a ledger: official kilograms are entered per day and team, then whatever was given to
// lots, left unallocated or is still waiting is taken off, and each account must end at zero. A
// single grand total would hide weight booked on the wrong day or team.
test('over a season, old rules and new ones, every accepted kilogram of each day and team is accounted for', () => {
  const panels: Panel[] = []
  for (const team of ['J', 'K'])
    for (let i = 0; i < 48; i++)
      panels.push({
        idvc_phancao: `${team}${i % 12}_${'ABCD'[i % 4]}${i}`,
        idphongban: team,
        idbophan: `${team}.${i % 3}`,
        idphiencao: 'ABCD'[i % 4],
        idnhanvien: `CN${i >> 2}`,
      })
  const gardens = [{ ma: 'VĐ4', idphongban: 'J', idbophan: 'J.1', lo: ['J1', 'J2'] }]
  const season = makeSeason({ from: '2025-12-01', to: '2026-02-08', teams, panels, gardens })
  // What goes wrong in a season: hand-overs never sent or without a team, a point without weighings, odd totals.
  const handovers = season.handovers.map(({ data }) => data).filter((_, i) => i % 29 && i % 31 > 2)
  // Positions count in the list already thinned out above. Four in every 41 lose their team, and
  // in every second such group the point goes as well.
  for (const [i, one] of handovers.entries())
    if (i % 41 < 4) {
      delete one.idphongban
      if (i % 82 < 4) delete one.idbophan
    }
  const weighings = season.weighings
    .map(({ data }) => data)
    .filter((one) => !/[58]$/.test(one.ngay) || one.idbophan !== 'K.1')
  const harvest = season.harvest.map(({ data }) => data)
  // Raises the ticket's total but none of its kinds, so 1.5 kg belong to no kind and must still
  // turn up in the balance.
  for (const [i, one] of harvest.entries()) if (i % 17 === 0) one.tongQKho! += 1.5

  const period = joinPeriod(
    weighings,
    harvest,
    handovers,
    gardenLookup(gardens.map((data) => ({ id: data.ma, data: data }))),
  )
  const balance = new Map<string, number>()
  // An absent account is opened on first use, so kilograms given on a day or to a team without
  // official weight show up as a negative balance.
  const add = (day: string, team: string, kg: number) =>
    balance.set(`${day} ${team}`, (balance.get(`${day} ${team}`) ?? 0) + kg)
  for (const one of harvest) if (one.source === 'WEX') add(one.importDate, one.maKH!, officialOf(one))
  const official = new Map(balance)
  const result = allocateToLots(period, {}, teams, factors, (_lot, _kind, kg, at) => add(at.day, at.team, -kg))
  for (const { ngay, doi, kg } of result.unallocList) add(ngay, doi, -kg)
  const waiting = period.trucks.filter((one) => one.waiting)
  // Waiting trucks are neither given to lots nor listed as unallocated; without this step their
  // weight would look lost.
  for (const { record } of waiting) add(record.importDate, record.maKH!, -officialOf(record))

  // 70 days from 1 December to 8 February, times two teams: no account is missing from the ledger.
  expect(official.size).toBe(140)
  expect([...balance].filter(([, kg]) => Math.abs(kg) > 0.005)).toEqual([])
  // This check and the next guard the data: if the season produced no waiting trucks or fewer
  // reasons, the balance could hold without having tested those paths.
  expect(waiting.length).toBeGreaterThan(0)
  expect(new Set(result.unallocList.map(({ reason }) => reason)).size).toBe(4)
})

test('trucks keep their own trip only where both sides show the same trips; corrections count once', () => {
  const weighings = [
    weighing('L1_A1', { nuoc: 100, nuoc_tsc: 30 }),
    weighing('L2_A1', { nuoc: 100, nuoc_tsc: 30, idbophan: 'J.2' }),
  ]
  // Version 10 beats version 2 despite its earlier `updatedAt`, so versions must compare as
  // numbers. The deletion removes J.1's trip 2, which leaves 100 kg of J.1 on trip 1 and 300 kg of
  // J.2 on trip 2.
  const handovers = [
    handover({ tripNo: 1, nuoc: 900, version: 2, updatedAt: '2026-03-31T09' }),
    handover({ tripNo: 1, nuoc: 100, version: 10, updatedAt: '2026-03-31T08' }),
    handover({ tripNo: 2, nuoc: 300, idbophan: 'J.2' }),
    handover({ tripNo: 2, nuoc: 50, version: 1 }),
    handover({ tripNo: 2, nuoc: 50, version: 2, deleted: 1 }),
  ]
  const second = truck({ soXe: '1-9A-2', qkMuNuoc: 80 })
  // Each ticket stays with its own trip. Pooled, the 120 kg would be divided 100 to 300 into 30
  // and 90.
  expect(allocate(weighings, [truck({ qkMuNuoc: 40 }), second], handovers).dry).toEqual({ L1: 40, L2: 80 })
  // One ticket against two trips: the trip number is not relied on, and the 80 kg go by the handed
  // 100 to 300, hence 20 and 60.
  expect(allocate(weighings, [second], handovers).dry).toEqual({ L1: 20, L2: 60 })
  // The trip may stand behind the vehicle's letter, and a weighing writes its lot in its own way.
  const lettered = truck({ soXe: '1-9A2-2-100P', qkMuNuoc: 80 })
  const written = [weighings[0]!, { ...weighings[1]!, idvc_danhmuc_lo: 'l-2' }]
  expect(allocate(written, [truck({ qkMuNuoc: 40 }), lettered], handovers).dry).toEqual({ L1: 40, L2: 80 })
})

test('a hand-over whose truck and kilograms were corrected together is on one truck, and a second trip stays', () => {
  const weighings = [
    weighing('L1_A1', { nuoc: 150, nuoc_tsc: 30 }),
    weighing('L2_A1', { nuoc: 100, nuoc_tsc: 30, idbophan: 'J.2' }),
  ]
  const harvest = [truck({ qkMuNuoc: 30 }), truck({ soXe: '1-8A', qkMuNuoc: 45 })]
  const other = handover({ idbophan: 'J.2' })
  // J.1 weighed 150 kg in all. The corrected 150.5 kg on 8A already cover that, so the 100 kg of
  // version 1 are no trip of their own and 9A is left to J.2.
  const corrected = handover({ vehicleNo: '8A', nuoc: 150.5, version: 2 })
  expect(allocate(weighings, harvest, [handover({ version: 1 }), other, corrected]).dry).toEqual({ L1: 45, L2: 30 })
  // Corrected in its kilograms alone a hand-over leaves nothing behind: the other truck had its own share.
  const both = [handover({ version: 1 }), other, { ...corrected, nuoc: 50 }]
  // 100 kg on 9A and 50 kg on 8A add up to the 150 weighed, so both count: 9A's 30 kg are halved
  // between the points, 8A's 45 kg go to J.1, which makes 60 and 15.
  expect(allocate(weighings, harvest, both).dry).toEqual({ L1: 60, L2: 15 })
})

test('mixed rubber goes to the panel it was tapped on, and what nobody weighed to all who weighed there', () => {
  // The deleted weighing must not count: with it L1 would get 2.97 kg of the unweighed `dong`
  // instead of 2.7.
  const weighings = [
    weighing('L1_A1', { nuoc: 100, nuoc_tsc: '30', chen: 10, idvc_phancao_tap: 'L2_B1' }),
    weighing('L1_A2', { nuoc: 100, nuoc_tsc: 30, deleted: true }),
  ]
  const handovers = [handover({ chen: 10, dong: 5 })]
  // Nobody weighed `dong`, so its 3.3 kg follow the field figures 27 to 6: 2.7 to L1 and 0.6 to
  // L2, on top of 30 and 6.
  const found = allocate(weighings, [truck({ qkMuNuoc: 30, qkMuChen: 6, qkMuDong: 3.3 })], handovers)
  // Field dry rubber: 27 kg of latex, 6 kg of cup lump.
  expect(found.dry).toEqual({ L1: 32.7, L2: 6.6 })
  expect(found.unallocList).toEqual([])
  const workers: Record<string, number> = {}
  const period = joinPeriod(weighings, [truck({ qkMuChen: 6 })], handovers, gardenLookup([]))
  allocateToWorkers(period, teams, factors, (pair, _kind, kg) => (workers[pair] = kg))
  expect(workers).toEqual({ 'CN L1_A1~~L2_B1': 6 })
})

test('the yield of panels that keep the former code of their lot is that lot’s, with its team and area', () => {
  const period = joinPeriod(
    [weighing('L1_A1', { chen: 10 })],
    [truck({ qkMuChen: 6 })],
    [handover({ chen: 10 })],
    gardenLookup([]),
  )
  // The weighing still says `L1`; through `maCu` its 6 kg arrive at L9, and 6 over the area of 2
  // gives the yield of 3.
  const renamed = { L9: { maCu: ['L1'], dienTich: 2, idphongban: 'J' } }
  const [lot, ...others] = allocateToLots(period, renamed, teams, factors).lots
  expect(others).toEqual([])
  expect(lot).toMatchObject({ code: 'L9', idphongban: 'J', qk: 6, nangsuat: 3 })
})

test('everybody is paid for what he weighed, also without a panel; what was rinsed from the buckets is not in it', () => {
  const latex = { nuoc: 100, nuoc_tsc: 30 }
  const rinsed = { ...latex, nuoc: 10, idnhanvien: 'DD1', idvc_phancao: '', nguon: 'trangthung' }
  const weighings = [
    weighing('L1_A1', latex),
    weighing('', { ...latex, idnhanvien: 'CN 2' }),
    weighing('', rinsed),
    weighing('', { ...rinsed, idnhanvien: '' }),
  ]
  const paid: Record<string, number> = {}
  const period = joinPeriod(weighings, [truck({ qkMuNuoc: 44 })], [handover({})], gardenLookup([]))
  allocateToPaid(period, teams, factors, (worker, _kind, kg) => (paid[worker] = Math.round(kg * 100) / 100))
  // Rinsed latex takes its share but is paid to nobody: 44 × 100 / 220 = 20 for each tapper. Left
  // out of the division, it would raise that to 22.
  expect(paid).toEqual({ 'CN L1_A1': 20, 'CN 2': 20 })
})

test('latex stays with the tappers of its point, also where a weighing or a hand-over names another team', () => {
  const latex = { nuoc: 100, nuoc_tsc: 30 }
  const [a, b, c] = ['L1_A1', 'L1_A2', 'L1_A3'].map((panel) => weighing(panel, latex)) as [Weighing, Weighing, Weighing]
  const elsewhere = weighing('L2_A1', { ...latex, idphongban: 'K', idbophan: 'K.1' })
  const paid = (weighings: Weighing[], handovers: Handover[]) => {
    const found: Record<string, number> = {}
    const period = joinPeriod(weighings, [truck({ qkMuNuoc: 90 })], handovers, gardenLookup([]))
    allocateToPaid(period, teams, factors, (worker, _kind, kg) => (found[worker] = Math.round(kg)))
    return found
  }
  const all = { 'CN L1_A1': 30, 'CN L1_A2': 30, 'CN L1_A3': 30 }
  // `a` names team K but point J.1, so it still shares the 90 kg with `b` and `c`. K.1 weighed as
  // much, but handed nothing over and gets nothing.
  expect(paid([{ ...a, idphongban: 'K' }, b, c, elsewhere], [handover({})])).toEqual(all)
  expect(paid([a, b, c, elsewhere], [handover({ idphongban: 'K' })])).toEqual(all)
  // Without a team it would leave its latex to the truck's other point.
  const ofK = handover({ idphongban: 'K', idbophan: 'K.1', nuoc: 100 })
  const both = paid([a, elsewhere], [handover({ idphongban: undefined, nuoc: 100 }), ofK])
  expect(both).toEqual({ 'CN L1_A1': 45, 'CN L2_A1': 45 })
})

test('accepted latex that no tapper is paid for is found, and the points whose latex no accepted vehicle took', () => {
  const latex = { nuoc: 100, nuoc_tsc: 30 }
  const weighings = [weighing('L1_A1', latex), weighing('L1_A2', { ...latex, idbophan: 'J.3' })]
  const misread = handover({ vehicleNo: '9B', idbophan: 'J.2' })
  // The weights 10, 11 and 12 differ so that a sum tells which tickets were missed: 23 can only be
  // 11 + 12.
  const harvest = ['1-9A', '1-77A', '1-9A-2-10OP'].map((soXe, at) => truck({ soXe, qkMuNuoc: 10 + at }))
  // Its slips came under the code of another point.
  const unweighed = handover({ idbophan: 'J.4', nuoc: 50 })
  const period = joinPeriod(weighings, harvest, [handover({}), misread, unweighed], gardenLookup([]))
  // J.2's hand-over names 9B, which no ticket carries; J.3 weighed latex but has no hand-over, so
  // only its day and point can be given.
  const points = [misread, { ngay: day, idbophan: 'J.3' }]
  expect(missedPay(period, teams, factors)).toEqual({ kg: 23, points, unweighed: [unweighed], unlike: [] })
})

test('latex that changed the truck on its way is found: the points of the other truck would be paid for it', () => {
  const latex = (point: string, vehicleNo: string, tripNo: number) =>
    handover({ idbophan: point, vehicleNo, tripNo, nuoc: 4000 })
  const brought = (soXe: string, muNuoc: number) => truck({ soXe, muNuoc, qkMuNuoc: muNuoc * 0.3 })
  const unlike = (harvest: HarvestRecord[], handovers: Handover[]) =>
    missedPay(joinPeriod([], harvest, handovers, gardenLookup([])), teams, factors).unlike
  const handovers = [latex('J.1', '9A', 1), latex('J.2', '9A', 2), latex('K.1', '8A', 1)]
  // 9A was handed 8000 kg and weighed 7980 over two trips; small differences like this are not
  // reported.
  expect(unlike([brought('1-9A', 3900), brought('1-9A-2', 4080), brought('1-8A', 4000)], handovers)).toEqual([])
  const changed = [brought('1-9A', 3900), brought('1-8A', 4000), brought('1-8A-2', 4080)]
  expect(unlike(changed, handovers)).toEqual([
    { ngay: day, vehicleNo: '9A', handed: 8000, weighed: 3900 },
    { ngay: day, vehicleNo: '8A', handed: 4000, weighed: 8080 },
  ])
  // Once the point has corrected the hand-over all is well.
  expect(unlike(changed, [...handovers.filter((one) => one.idbophan !== 'J.2'), latex('J.2', '8A', 2)])).toEqual([])
})

test('a truck waits for the TSC of its points; one without hand-overs is left to the team that it names', () => {
  const weighings = [weighing('L1_A1', { nuoc: 100 }), weighing('L2_A1', { nuoc: 10, nuoc_tsc: 30 })]
  // One weighing of the point lacks its TSC. Dividing now would give all 30 kg to L2 for its 10 kg
  // of latex, so the truck waits, and waiting does not count as unallocated.
  expect(allocate(weighings, [truck({ qkMuNuoc: 30 })], [handover({})])).toMatchObject({
    dry: { L1: 0, L2: 0 },
    unalloc: 0,
  })
  const slip = [weighing('L1_A1', { nuoc: 100, nuoc_tsc: 313 }), weighings[1]!]
  expect(allocate(slip, [truck({ qkMuNuoc: 30 })], [handover({})]).dry).toEqual({ L1: 0, L2: 0 })
  const lost = truck({ soXe: '1-77A', donVi: 'Đội sản xuất 1', qkMuNuoc: 30 })
  expect(allocate(weighings, [lost], []).reasons).toEqual([['K', 'nuoc', 30, 'không có phiếu giao xe khớp']])
  const before = { ngay: '2025-12-31' }
  const old = [weighing('L1_A1', { nuoc: 9, nuoc_tsc: 30, idphongban: 'K', ...before })]
  // At the end of 2025 the same kind of ticket is divided among the named team's weighings instead
  // of being left over.
  expect(allocate(old, [{ ...lost, importDate: before.ngay }], []).dry).toEqual({ L1: 30 })
})

test('latex that the factory accepts after midnight is that of the day before, whatever period is asked for', async () => {
  const on = (ngay: string, who: string) => weighing(who, { ngay, nuoc: 100, nuoc_tsc: 30 })
  const days = ['2026-12-10', '2026-12-11', '2026-12-12', '2026-12-31']
  // The 11th has one company trip but two company tickets, and the lower number, 261211001,
  // belongs to the 10th.
  const stored: Record<string, object[]> = {
    [WEIGHINGS]: ['L1_A', 'L2_A', 'L1_B', 'L2_B'].map((panel, at) => on(days[at]!, panel)),
    // The vehicle also brings latex of an outside garden, which has tickets of its own.
    [HANDOVERS]: days.flatMap((ngay) => [handover({ ngay }), handover({ ngay, ma_vuon: 'VĐ4', nuoc: 9 })]),
    [HARVEST]: [
      ...days.map((importDate) => truck({ importDate, soCt: 'v', soXe: '1-9A-VD4', muNuoc: 9 })),
      ...[
        ['2026-12-11', '261211001', 33],
        ['2026-12-11', '261211002', 40],
        ['2026-12-12', '261212001', 50],
        ['2027-01-01', '270101001', 60], // nobody taps on that day
      ].map(([importDate, soCt, dry]) =>
        truck({ importDate, soCt, muNuoc: 100, qkMuNuoc: dry } as Partial<HarvestRecord>),
      ),
    ],
  }
  // Imitates the store's range query: ISO dates compare correctly as text, and any operator but
  // `>=` is taken as `<=`.
  const list = async (name: string, where: [string, string, string][] = []) =>
    (stored[name] ?? [])
      .filter((row) =>
        where.every(([field, how, value]) => {
          const own = (row as Record<string, string>)[field]!
          return how === '>=' ? own >= value : own <= value
        }),
      )
      .map((data) => ({ id: '', data }))
  // One engine answers all the requests below, so what it keeps from one period must not change
  // the answer for another.
  const engine = createYieldEngine()
  engine.init({ db: { list, get: async () => undefined } as unknown as YieldSource })
  const paid = async (from: string, to: string) =>
    (await engine.allocateForWorker(from, to, teams)).map(({ idnhanvien, qk }) => [idnhanvien, qk])
  const all = [
    ['CN L1_A', 33],
    ['CN L2_A', 40],
    ['CN L1_B', 50],
    ['CN L2_B', 60],
  ]
  // The 60 kg carry a ticket of 1 January, so the engine has to read past the end of the period.
  expect(await paid('2026-12-01', '2026-12-31')).toEqual(all)
  expect(await paid('2026-12-10', '2026-12-10')).toEqual(all.slice(0, 1))
  expect(await paid('2026-12-11', '2026-12-11')).toEqual(all.slice(1, 2))
  // Seen from January alone the ticket must still be recognised as December's, which takes records
  // from before the period.
  expect(await paid('2027-01-01', '2027-01-31')).toEqual([])
  engine.setCutoff('2027-01-01')
  const { period } = await engine.fetchPeriod('2027-01-01', '2027-01-31')
  expect(period.harvest, 'latex of the former cycle').toEqual([])
})

test('a vehicle whose trips the points numbered wrongly keeps its days', () => {
  const [one, next] = ['2026-12-10', '2026-12-11']
  const handovers = [handover({ ngay: one }), handover({ ngay: one, idbophan: 'J.2', tripNo: 2 })]
  const both = ['J.1', 'J.2'].map((idbophan) => handover({ ngay: next, idbophan }))
  // One ticket for two trips, then two tickets for one, resembles acceptance after midnight. The
  // weights decide: 200 kg were handed over and accepted on both days, and moving a ticket would
  // make that 300 and 100.
  const tickets = [
    truck({ importDate: one, soCt: '261210001', muNuoc: 200 }),
    truck({ importDate: next, soCt: '261211001', muNuoc: 100 }),
    truck({ importDate: next, soCt: '261211002', muNuoc: 100 }),
  ]
  expect(withOwnDays(tickets, [...handovers, ...both])).toEqual(tickets)
})

test('trucks of outside gardens go to the lots of the garden', () => {
  // Without `ma` the id serves as code. `TLL` is another name of VĐ4 and also a garden's own code;
  // the own code wins, even for a stopped garden.
  const gardens = gardenLookup([
    { id: 'VĐ4', data: { lo: ['L1', 'L2'], idphongban: 'J', maWexKhac: ['TLL', 'X'] } },
    { id: 'TLL', data: { lo: [], active: false } },
  ])
  const fromGarden = { idnhanvien: 'VN_VD4', nguon: 'vuonngoai' }
  const harvest = [truck({ soXe: '1-9A-VD4', qkMuNuoc: 40 }), truck({ soXe: '1-9A-X', qkMuChen: 8 })]
  const weighings = [weighing('L2', { ...fromGarden, nuoc: 10 }), weighing('L1', { ...fromGarden, nuoc: 30 })]
  // Latex goes by fresh latex, 30 to 10. Nobody weighed `chen`, so its 8 kg fall through to the
  // sum of fresh kilograms, again 30 to 10: 30 + 6 and 10 + 2.
  expect(allocate(weighings, harvest, [], gardens).dry).toEqual({ L1: 36, L2: 12 }) // no TSC yet: by fresh kg
  // Areas 2 and 6 divide 40 kg into 10 and 30, and 8 kg into 2 and 6.
  expect(allocate([], harvest, [], gardens).dry).toEqual({ L1: 12, L2: 36 }) // by area
  const unknown = ['TLL', 'ABC'].map((garden) => truck({ soXe: `1-9A-${garden}`, qkMuNuoc: 5 }))
  expect(allocate([], unknown, [], gardens).reasons).toEqual([
    ['', 'nuoc', 5, 'không có phiếu con, lô trong danh mục chưa có diện tích'],
    ['', 'nuoc', 5, 'không có phiếu con và chưa khai danh mục vườn'],
  ])
})

test('factors: the team before the company, the last day included, none is nothing', () => {
  const drc = (team: string, on: string) => factors.getDrc('chen', team, on)
  expect([drc('J', day), drc('J', '2026-04-01'), drc('K', day), factors.getDrc('day', 'J', day)]).toEqual([
    60, 50, 50, 0,
  ])
})

test('a source that cannot be read is named and not remembered as empty', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  let broken = true
  const db: YieldSource = {
    async list<T>(collection: string) {
      if (collection === 'harvestData' && broken) throw new Error('mất mạng')
      return (collection === 'harvestData' ? [{ id: 'a', data: truck({ tongQKho: 7 }) }] : []) as {
        id: string
        data: T
      }[]
    },
    get: async () => undefined,
  }
  const engine = createYieldEngine()
  engine.init({ db, cutoff: '2026-01-01' })
  await expect(engine.load(day, day)).rejects.toThrow('Không đọc được nghiệm thu của nhà máy: mất mạng')
  broken = false
  // Same engine, same days: a failure remembered as an empty answer would show no harvest here.
  expect(await engine.load(day, day)).toEqual({ weighings: 0, harvest: 1, deliveries: 0 })
  // The ticket has a total and no kinds; the total alone makes the official 7 kg.
  expect(engine.totalOfficial()).toBe(7)
})
