// What was found in the lots of the whole company: visits, the condition at an inventory, and what changed to the next.
import type { FertiliserMinutes } from '#records/field-minutes'
import type { LotCondition } from '#records/lot-conditions'
import type { LotVisit } from '#records/lot-visits'
import { diffRec, type FieldChange } from '#sanluong/conditions/core/condition-rules'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import type { MergedLot } from '#sanluong/lots/core/merged-lots'
import { readNumber } from '#utils/numbers'
import { byText } from '#utils/text'

export interface ListedLot {
  code: string
  ten: string
  /** Codes of team and reception point. */
  doi: string
  to: string
}
/** By lot key. */
export type ListedLots = ReadonlyMap<string, ListedLot>

export const listedLots = (merged: ReadonlyMap<string, MergedLot>): ListedLots =>
  new Map(
    [...merged].map(([key, { _code, ten_lo = '', idphongban = '', idbophan = '' }]) => [
      key,
      { code: _code, ten: ten_lo, doi: idphongban, to: idbophan },
    ]),
  )

// ---- visits

export interface VisitChoice {
  from: string
  to: string
  team: string
  point: string
  result: string
  topic: string
  search: string
}
export type VisitRow<Visit = LotVisit> = Visit & { lot?: ListedLot }

const joined = new WeakMap<readonly LotVisit[], { lots: ListedLots; rows: readonly VisitRow[] }>()
/** Minutes name the team that the lot was of then. */
function lotThen(
  { loCode, idphongban, idbophan }: LotVisit & Partial<Pick<FertiliserMinutes, 'idphongban' | 'idbophan'>>,
  lots: ListedLots,
) {
  const lot = lots.get(lotKeyNow(loCode))
  return lot && idphongban && idphongban !== lot.doi ? { ...lot, doi: idphongban, to: idbophan ?? '' } : lot
}
/** Once for all drawings: there are thousands. */
function withLots<Visit extends LotVisit>(visits: readonly Visit[], lots: ListedLots) {
  let known = joined.get(visits)
  if (known?.lots !== lots) {
    known = { lots, rows: visits.map((visit) => ({ ...visit, lot: lotThen(visit, lots) })) }
    joined.set(visits, known)
  }
  return known.rows as readonly VisitRow<Visit>[]
}

export function visitRows<Visit extends LotVisit>(
  visits: readonly Visit[],
  lots: ListedLots,
  { from, to, team, point, result, topic, search }: VisitChoice,
): VisitRow<Visit>[] {
  const wanted = search.toLowerCase()
  return withLots(visits, lots).filter(
    ({ ngay, lot, ketLuan, topics, loCode, noiDung, createdByName }) =>
      (!from || ngay >= from) &&
      (!to || ngay <= to) &&
      (!team || lot?.doi === team) &&
      (!point || lot?.to === point) &&
      (!result || ketLuan === result) &&
      (!topic || topics.includes(topic)) &&
      (!wanted || `${loCode} ${noiDung} ${createdByName}`.toLowerCase().includes(wanted)),
  )
}

// ---- the condition at an inventory

const byPeriod = new WeakMap<readonly LotCondition[], ReadonlyMap<string, LotCondition[]>>()
/** Sorted once: there are tens of thousands, and each drawing asks several times. */
function periodsIn(conditions: readonly LotCondition[]) {
  const known = byPeriod.get(conditions)
  if (known) return known
  const periods = new Map<string, LotCondition[]>()
  for (const one of conditions) {
    const period = String(one.asOf ?? '').slice(0, 10)
    const same = periods.get(period)
    if (same) same.push(one)
    else periods.set(period, [one])
  }
  byPeriod.set(conditions, periods)
  return periods
}

/** Closing days, the newest first. A year may have several. */
export const periodsOf = (conditions: readonly LotCondition[]) =>
  [...periodsIn(conditions).keys()].filter(Boolean).sort().reverse()

/** The inventories of the garden, the newest first: a few lots that somebody counted since then are none. */
export const wholeInventories = (conditions: readonly LotCondition[], lots: number) =>
  periodsOf(conditions).filter((period) => conditionsAt(conditions, period).size * 2 >= lots)
/** The same; before the first one whatever was counted. */
export function inventoriesOf(conditions: readonly LotCondition[], lots: number) {
  const whole = wholeInventories(conditions, lots)
  return whole.length ? whole : periodsOf(conditions)
}

/** By lot key. */
export type Conditions = ReadonlyMap<string, LotCondition>

export const conditionsAt = (conditions: readonly LotCondition[], period: string): Conditions =>
  new Map(
    periodsIn(conditions)
      .get(period)
      ?.map((one) => [lotKeyNow(one.loCode || one.loKey), one]),
  )

export interface ConditionRow extends ListedLot {
  condition?: LotCondition
}

export function conditionRows(
  lots: ListedLots,
  conditions: readonly LotCondition[],
  { period, team, onlyMissing }: { period: string; team: string; onlyMissing: boolean },
): ConditionRow[] {
  const known = conditionsAt(conditions, period)
  return [...lots]
    .map(([key, lot]) => ({ ...lot, condition: known.get(key) }))
    .filter(({ doi, condition }) => (!team || doi === team) && !(onlyMissing && condition))
    .sort(byText(({ code }) => code))
}

// ---- from one inventory to another

/** Which fields a kind of change is about. */
const kinds: Record<string, readonly string[]> = {
  dt: ['dienTich'],
  cocau: ['loaiVuon', 'hangDat', 'cheDoCao', 'nhomVuon'],
  cay: ['slcc', 'slchuac', 'slk1', 'slk2', 'caykk'],
}

export interface ChangedLot extends ListedLot {
  thayDoi: FieldChange[]
}
export interface Comparison {
  tu: string
  den: string
  A: Conditions
  B: Conditions
  /** Lots whose figures changed; that are new; that the later inventory has not; that were measured only now, or no more. */
  rows: ChangedLot[]
  moi: ListedLot[]
  mat: ListedLot[]
  moiDo: ChangedLot[]
}

/** Nothing without two different periods. A first measurement is no change, so that the size of a change has its meaning. */
export function compareInventories(
  lots: ListedLots,
  conditions: readonly LotCondition[],
  { from, to, team, kind }: { from: string; to: string; team: string; kind: string },
): Comparison | undefined {
  if (!from || !to || from === to) return undefined
  const [A, B] = [conditionsAt(conditions, from), conditionsAt(conditions, to)]
  const found: Comparison = { tu: from, den: to, A, B, rows: [], moi: [], mat: [], moiDo: [] }
  const fields = Object.hasOwn(kinds, kind) ? kinds[kind] : undefined
  for (const [key, lot] of lots) {
    if (team && lot.doi !== team) continue
    const [before, after] = [A.get(key), B.get(key)]
    if (!before && !after) continue
    if (!before) found.moi.push(lot)
    else if (!after) found.mat.push(lot)
    else {
      const all = diffRec(before, after).filter(({ k }) => !fields || fields.includes(k))
      const changed = all.filter(({ loai }) => loai === 'doi')
      if (changed.length) found.rows.push({ ...lot, thayDoi: changed })
      else if (all.length) found.moiDo.push({ ...lot, thayDoi: all })
    }
  }
  const byCode = byText<ListedLot>(({ code }) => code)
  found.rows.sort(byCode)
  found.moiDo.sort(byCode)
  return found
}

// ---- the same by production team

export const CAY = [
  { k: 'slcc', n: 'Cây cạo', c: '#16a34a' },
  { k: 'slchuac', n: 'Cây chưa cạo', c: '#2563eb' },
  { k: 'slk1', n: 'Cây khô miệng', c: '#f59e0b' },
  { k: 'slk2', n: 'Cây KHQ', c: '#dc2626' },
] as const
type Trees = Record<(typeof CAY)[number]['k'], number>

/** Hectares and counted trees of the earlier and the later period, tree groups of the later one. */
export interface TeamTotal extends Trees {
  ten: string
  dtA: number
  dtB: number
  cayA: number
  cayB: number
}

const NO_TEAM = '(chưa gán đội)'
const figure = (value: unknown) => readNumber(value) ?? 0

export function teamTotals(
  A: Conditions,
  B: Conditions,
  lots: ReadonlyMap<string, Pick<ListedLot, 'doi'>>,
  doiName?: (code: string) => string,
): TeamTotal[] {
  const teams = new Map<string, TeamTotal>()
  const totalOf = (key: string) => {
    const lot = lots.get(key)
    if (!lot) return undefined
    const { doi } = lot
    if (!teams.has(doi)) {
      const ten = (doi && (doiName?.(doi) || doi)) || NO_TEAM
      teams.set(doi, { ten, dtA: 0, dtB: 0, cayA: 0, cayB: 0, slcc: 0, slchuac: 0, slk1: 0, slk2: 0 })
    }
    return teams.get(doi)!
  }
  for (const [key, { dienTich, caykk }] of A) {
    const total = totalOf(key)
    if (!total) continue
    total.dtA += figure(dienTich)
    total.cayA += figure(caykk)
  }
  for (const [key, condition] of B) {
    const total = totalOf(key)
    if (!total) continue
    total.dtB += figure(condition.dienTich)
    total.cayB += figure(condition.caykk)
    for (const { k } of CAY) total[k] += figure(condition[k])
  }
  const size = ({ dtA, dtB }: TeamTotal) => dtB || dtA
  return [...teams.values()].sort((one, other) => size(other) - size(one))
}
