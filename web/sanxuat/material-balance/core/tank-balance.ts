// Raw material and product of blending tanks, day by day. Page and server reckon with the same functions, so that a stored
// day and one that is reckoned on the spot agree.
import type { BalanceDay, BalanceRow } from '#records/balance-days'
import type { Tank } from '#records/blending'
import type { FinishedLot } from '#records/finished-lots'
import type { ProductionBatch } from '#records/production-batches'
import { plateOfTruck, isCompartment, keyOfAllocation, keyOfRef, ofFactory } from '#eudr/blending/core/tanks'
import { balesOf, wholeNumber } from '#sanxuat/bales/core/bales'
import { heldOf, lotsOfTanks } from '#sanxuat/bales/core/tank-lots'
import { baleWeightOfLot } from '#sanxuat/lots/core/finished-lots'
import { partsOf } from '#sanxuat/lots/core/lot-parts'
import { addDays, daysFrom, today } from '#utils/dates'
import { readNumber } from '#utils/numbers'
import { compareText } from '#utils/text'

// ---- bales

interface Weighed {
  id: string
  baleWeight?: unknown
}
/** Where no type says more. */
const SOME_BALE = 35
const weightIn = (type: Weighed | undefined) => Math.max(0, Number(type?.baleWeight) || 0)

/** Kilograms of a bale: by its type, by the usual one, or as most bales weigh; never 0. */
export const baleWeights =
  (types: readonly Weighed[], usual?: Weighed) =>
  (id: string | undefined): number =>
    weightIn(types.find((type) => type.id === id)) || weightIn(usual) || SOME_BALE

// ---- the tanks of some days

/** "H03/02_05/03/26" is made from the tank "H3/2-05/03/26"; null for a number of another kind. */
export function tankCodeOf(batchNo: string | undefined): string | null {
  const [, tank, run, day] = /^H(\d+)\/(\d+)_(\d\d\/\d\d\/\d\d)$/.exec(batchNo?.trim() ?? '') ?? []
  return day ? `H${Number(tank)}/${Number(run)}-${day}` : null
}

/**
 * Where their batches lie: dated as the tank or a little later, as a text or as a time. A query finds only values of one
 * kind.
 */
export function batchSpans(from: string, to: string) {
  const [first, last] = [addDays(from, -1), addDays(to, 7)]
  return [
    [first, last],
    [new Date(first), new Date(last)],
  ] as const
}

export interface BalanceSources {
  factory: string
  from: string
  to: string
  /** Of these days; batches of `batchSpans`; all lots that may hold rubber of them. */
  tanks: readonly Tank[]
  batches: readonly ProductionBatch[]
  lots: readonly FinishedLot[]
  baleWeight: (type: string | undefined) => number
}

export interface BalanceFound {
  days: (BalanceDay & { date: string; rows: BalanceRow[] })[]
  /** Tanks that do not belong here: those of other factories by their names, compartments by their number. */
  others: string[]
  compartments: number
  /** Batches whose link was broken and that were found by the tank's code. */
  rescued: { batchNo: string; code: string; kg: number }[]
}

const dryOf = (tank: Tank & { totalDryWeight?: unknown }) =>
  readNumber(tank.inputDryKg === undefined ? tank.totalDryWeight : tank.inputDryKg) ?? 0

export function balanceOfDays({ factory, from, to, tanks, batches, lots, baleWeight }: BalanceSources): BalanceFound {
  const inRange = tanks.filter(({ date, deletedAt }) => !deletedAt && date >= from && date <= to)
  const others = inRange.filter((tank) => !ofFactory(tank, factory))
  const here = inRange.filter((tank) => ofFactory(tank, factory))
  const own = here.filter((tank) => !isCompartment(tank))

  const held = lotsOfTanks(lots)
  const rows = new Map(own.map((tank) => [tank.id, rowOf(tank)]))
  const byCode = new Map(own.flatMap(({ id, code }) => (code ? [[code, rows.get(id)!] as const] : [])))
  /** Kilograms by tank: in lots by its batches, in lots that name it alone, and in bales as the shifts counted them. */
  const made = new Map([...rows.values()].map((row) => [row, { packed: 0, named: 0, counted: 0 }]))
  const rescued: BalanceFound['rescued'] = []

  for (const batch of batches) {
    if (batch.deletedAt || !ofFactory(batch, factory)) continue
    const linked = rows.get(batch.sourceTankId ?? '')
    const code = batch.sourceTankCode || tankCodeOf(batch.batchNo) || ''
    const row = linked ?? byCode.get(code)
    if (!row) continue
    const { baleTypeId, hoBanhExtra = [] } = batch
    const extra = hoBanhExtra.reduce(
      (kg, one) => kg + Math.max(0, wholeNumber(one.count)) * baleWeight(one.baleTypeId),
      0,
    )
    const counted = balesOf(batch) * baleWeight(baleTypeId) + extra
    const packed = heldOf(batch, held.get(batch.id)).reduce(
      (kg, { lot, bales }) => kg + bales * baleWeightOfLot(lot),
      0,
    )
    row.pb!++
    row.source ||= batch.materialSource ?? ''
    const sum = made.get(row)!
    sum.counted += counted
    sum.packed += packed
    if (!linked && (counted || packed)) rescued.push({ batchNo: batch.batchNo, code, kg: counted || packed })
  }
  for (const { from, kg } of lots.flatMap(partsOf))
    for (const id of from) {
      const row = rows.get(id)
      const sum = row && made.get(row)
      // Of several tanks each gave an equal part, unless the shifts counted its bales.
      if (sum && (from.length === 1 || !sum.counted)) sum.named += kg / from.length
    }
  for (const [row, { packed, named, counted }] of made) {
    const inLots = packed ? Math.max(packed, Math.min(packed + named, counted)) : named
    Object.assign(row, { tp: inLots || counted, tpSrc: inLots ? 'lo' : counted ? 'ho' : '' })
  }

  return {
    days: daysFrom(from, to).map((date) => ({
      date,
      nXe: trucksOf(own.filter((tank) => tank.date === date)),
      rows: [...rows.values()].filter((row) => row.date === date),
    })),
    others: others.map(({ code, id, factory: of }) => `${code || id}: NM ${of || '?'}`),
    compartments: here.length - own.length,
    rescued,
  }
}

function rowOf(tank: Tank): BalanceRow {
  const { id, code, date, grade = '', sourceType = '', status = 'filling', allocations = [], vehicleRefs = [] } = tank
  const tankNo = Number.parseInt(String(tank.tankNo), 10) || 0
  const plates = allocations.length ? allocations.map(({ soXe }) => soXe) : vehicleRefs.map(plateOfTruck)
  const nl = dryOf(tank)
  return {
    id,
    label: code || `Hồ ${tankNo || '?'}`,
    date,
    tankNo,
    product: grade,
    source: sourceType,
    numXe: plates.length,
    xeList: [...new Set(plates.filter(Boolean))],
    trips: tripsOf(tank),
    nl,
    nlDay: nl,
    pb: 0,
    status,
  }
}

const tripsOf = ({ allocations = [], vehicleRefs = [] }: Tank) =>
  allocations.length ? allocations.map(keyOfAllocation) : vehicleRefs.map(keyOfRef)
/** A truck that was divided among tanks counts once. */
const trucksOf = (tanks: readonly Tank[]) => new Set(tanks.flatMap(tripsOf)).size

// ---- several days together

export interface MergedRow {
  id: string
  label: string
  date: string
  tankNo: number
  product: string
  source: string
  numXe: number
  xeList: string[]
  trips: string[]
  nl: number
  nlByDay: Record<string, number>
  tp: number
  tpSrc: 'lô' | 'hồ' | ''
  /** Null: the records do not tell. */
  pb: number | null
  status: string
  /** Product less raw material; negative: a loss. */
  diff: number
  /** Loss in percent; negative: a gain. */
  hh: number
}

const productFrom: Record<string, MergedRow['tpSrc']> = { lo: 'lô', ho: 'hồ' }
export const lossOf = (nl: number, tp: number) => (nl > 0 ? ((nl - tp) / nl) * 100 : 0)

/** Latex is dried and pressed within some days; older tanks stay open for want of a press on the button. */
const WORK_DAYS = 7

type Judged = Pick<MergedRow, 'nl' | 'tp' | 'status' | 'date'>
/** What is still worked, or has no DRC yet, is no loss. */
export const isInWork = ({ nl, tp, status, date }: Judged, now = today()) =>
  nl <= 0 || (tp < nl && status !== 'done' && date > addDays(now, -WORK_DAYS))

/** `nl` and `tp` of all; difference and loss only of tanks that are through. */
export function balanceOf(rows: readonly Judged[], now = today()) {
  const total = (name: 'nl' | 'tp', of = rows) => of.reduce((kg, row) => kg + row[name], 0)
  const through = rows.filter((row) => !isInWork(row, now))
  const [nl, tp] = [total('nl', through), total('tp', through)]
  return {
    nl: total('nl'),
    tp: total('tp'),
    through: through.length,
    diff: tp - nl,
    hh: lossOf(nl, tp),
    inWork: total('nl') - nl,
  }
}

/** One row for each tank. A tank that stands in several days has its highest figures. */
export function mergeDays(days: readonly { date: string; rows?: readonly BalanceRow[] }[]): MergedRow[] {
  const merged = new Map<string, MergedRow>()
  for (const day of days)
    for (const row of day.rows ?? []) {
      const {
        id = '',
        label,
        date,
        tankNo = 0,
        product = '',
        source = '',
        numXe = 0,
        xeList = [],
        trips = [],
        nl = 0,
      } = row
      const { nlDay = 0, tp = 0, tpSrc = '', pb, status = '' } = row
      const key = id || `${label}|${date}`
      const about = { id, label, date, tankNo, product, source, numXe, xeList: [...xeList], trips, tp, status }
      const one: MergedRow = merged.get(key) ?? {
        ...about,
        nl: 0,
        nlByDay: {},
        tpSrc: productFrom[tpSrc] ?? '',
        pb: null,
        diff: 0,
        hh: 0,
      }
      merged.set(key, one)
      one.nl = Math.max(one.nl, nl)
      one.tp = Math.max(one.tp, tp)
      one.numXe = Math.max(one.numXe, numXe)
      if (pb !== undefined) one.pb = Math.max(one.pb ?? 0, pb)
      const entered = day.date || date
      if (nlDay) one.nlByDay[entered] = (one.nlByDay[entered] ?? 0) + nlDay
    }
  for (const row of merged.values()) {
    if (!Object.keys(row.nlByDay).length) row.nlByDay[row.date] = row.nl
    row.diff = row.tp - row.nl
    row.hh = lossOf(row.nl, row.tp)
  }
  return [...merged.values()].sort(
    (a, b) => (a.date < b.date ? -1 : a.date > b.date ? 1 : 0) || a.tankNo - b.tankNo || compareText(a.label, b.label),
  )
}
