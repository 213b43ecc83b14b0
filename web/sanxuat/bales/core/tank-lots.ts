// The way of a tank's bales into lots: what is packed of each grade and what is left, which tanks are packed together, and
// which trolleys the next bales came from.
import { gradeKey } from '#records/factories'
import type { FinishedLot } from '#records/finished-lots'
import type { ProductionBatch } from '#records/production-batches'
import { balesByTrolley, balesLeft, balesOf, wholeNumber } from './bales'
import { lotBales, lotCode, lotGrade } from '#sanxuat/lots/core/finished-lots'
import { partsOf } from '#sanxuat/lots/core/lot-parts'
import type { TrolleyBales } from '#sanxuat/lots/core/lot-planner'
import type { ShiftGroup } from './tank-balance'
import { expectedTrolleys, homeLine, type TankTrolley, type TankTrolleys } from './tank-trolleys'
import { batchDay, troughsOf } from '#sanxuat/rolling/core/troughs'
import { sum } from '#utils/numbers'

// ---- packed and left

export interface HeldBales {
  lot: FinishedLot
  bales: number
}

/**
 * What live lots hold of each tank. Lots of the traceability page name the blending tanks behind the `batches`, and nobody has
 * counted their bales: each tank gave what it had left, and those that are not asked for gave their part.
 */
export function lotsOfTanks(lots: readonly FinishedLot[], batches: readonly Counted[] = []): Map<string, HeldBales[]> {
  const tanks = new Map<string, HeldBales[]>()
  const put = (lot: FinishedLot, counts: Readonly<Record<string, unknown>> = {}) => {
    for (const [tank, count] of Object.entries(counts)) {
      const bales = wholeNumber(count)
      if (bales > 0) tanks.set(tank, [...(tanks.get(tank) ?? []), { lot, bales }])
    }
  }
  const live = lots.filter(({ deletedAt }) => !deletedAt)
  for (const lot of live) put(lot, lot.hoBanh)
  const madeOf = new Map<string, Counted[]>()
  for (const batch of batches) {
    const { sourceTankId: id } = batch
    if (id) madeOf.set(id, [...(madeOf.get(id) ?? []), batch])
  }
  for (const lot of live) {
    if (!lot.blendingRefs?.some((id) => madeOf.has(id))) continue
    const uncounted = (lotBales(lot) ?? 0) - sum(Object.values(lot.hoBanh ?? {}).map(wholeNumber))
    for (const { from, bales } of uncounted > 0 ? partsOf(lot) : []) {
      const known = from.flatMap((id) => (madeOf.has(id) ? [madeOf.get(id)!] : []))
      const left = known.flat().map((batch) => ({ id: batch.id, left: leftOf(batch, tanks.get(batch.id)) }))
      put(lot, sharedByTanks(Math.round((Math.min(bales, uncounted) * known.length) / from.length), left))
    }
  }
  return tanks
}
type Counted = Parameters<typeof baleLines>[0] & Pick<ProductionBatch, 'id' | 'sourceTankId'>

/** Bales of a tank that lie in no lot. */
export const leftOf = (batch: Parameters<typeof baleLines>[0], held?: readonly HeldBales[]) =>
  sum(baleLines(batch, held).map(({ remain }) => remain))

/** Bales of one grade and type out of a tank. */
export interface BaleLine {
  grade: string
  baleTypeId: string
  banh: number
  packed: number
  remain: number
  /** Lots with bales of it. */
  lots: { id: string; code: string; banh: number; lot: FinishedLot }[]
  /** Counts by shift; '' for a total without one. */
  counts: Map<string, number>
}

/**
 * What a tank has given, by grade and type. Every bale in a lot is counted once: for the line that it fits, else for another
 * one with room (a lot may have got another grade since).
 */
export function baleLines(
  batch: Pick<ProductionBatch, 'product' | 'baleTypeId' | 'hoBanhExtra' | 'soBanhByCa' | 'soBanhThucTe'>,
  held: readonly HeldBales[] = [],
): BaleLine[] {
  const { product, baleTypeId: own = '', hoBanhExtra = [], soBanhByCa = {} } = batch
  const found = new Map<string, BaleLine>()
  const add = (grade: string, baleTypeId: string, bales: number, counts: readonly (readonly [string, unknown])[]) => {
    if (!bales || !grade) return
    const key = `${gradeKey(grade)}|${baleTypeId}`
    const line = found.get(key) ?? { grade, baleTypeId, banh: 0, packed: 0, remain: 0, lots: [], counts: new Map() }
    found.set(key, line)
    line.banh += bales
    for (const [shift, count] of counts)
      line.counts.set(shift, (line.counts.get(shift) ?? 0) + Math.max(0, wholeNumber(count)))
  }
  const total = balesOf(batch)
  const byShift = Object.entries(soBanhByCa)
  add(product, own, total, byShift.length ? byShift : [['', total]])
  for (const { grade, baleTypeId, count, key } of hoBanhExtra)
    add(grade || product, baleTypeId || own, wholeNumber(count), [[key, count]])

  const lines = [...found.values()]
  const left = held.map((one) => ({ ...one }))
  const fits = [
    (line: BaleLine, lot: FinishedLot) =>
      gradeKey(line.grade) === gradeKey(lotGrade(lot)) && line.baleTypeId === lot.baleTypeId,
    (line: BaleLine, lot: FinishedLot) => gradeKey(line.grade) === gradeKey(lotGrade(lot)),
    () => true,
  ]
  const put = (line: BaleLine, lot: FinishedLot, banh: number) => {
    const known = line.lots.find(({ id }) => id === lot.id)
    if (known) known.banh += banh
    else line.lots.push({ id: lot.id, code: lotCode(lot), banh, lot })
  }
  for (const fit of fits)
    for (const one of left)
      for (const line of lines) {
        const taken = Math.min(one.bales, line.banh - line.packed)
        if (taken <= 0 || !fit(line, one.lot)) continue
        line.packed += taken
        one.bales -= taken
        put(line, one.lot, taken)
      }
  // The count was lowered after the bales had been packed.
  for (const { lot, bales } of left) {
    const line = bales > 0 && (lines.find((one) => fits[1]!(one, lot)) ?? lines[0])
    if (line) put(line, lot, bales)
  }
  for (const line of lines) line.remain = line.banh - line.packed
  return lines
}

/**
 * Bales that were taken out of a lot stay with it here, as they may have gone into another one; but not those that the tank
 * never gave: its count was lowered, too.
 */
export function heldOf(batch: Parameters<typeof baleLines>[0], held: readonly HeldBales[] = []): HeldBales[] {
  const given = sum(baleLines(batch).map(({ banh }) => banh))
  let more = given && sum(held.map(({ bales }) => bales)) - given
  return held.map(({ lot, bales }) => {
    const out = sum(Object.values(lot.hoBanh ?? {}).map(wholeNumber)) - (lotBales(lot) ?? Infinity)
    const gone = Math.max(0, Math.min(more, bales, out))
    more -= gone
    return { lot, bales: bales - gone }
  })
}

/** Each tank gives what it has left; what nobody has counted yet belongs to the last one. */
export function sharedByTanks(bales: number, tanks: readonly { id: string; left: number }[]): Record<string, number> {
  const shares: Record<string, number> = {}
  for (const [at, { id, left }] of tanks.entries()) {
    const share = at === tanks.length - 1 ? bales : Math.min(bales, Math.max(0, left))
    if (share > 0) shares[id] = share
    bales -= share
  }
  return shares
}

// ---- what is packed together

export interface PackedTank extends BaleLine {
  id: string
  name: string
  /** Of coagulation. */
  date: string
  /** Trolleys out of the oven, and all that are expected. */
  out: number
  expected: number
  closed: boolean
}
export interface PackingGroup {
  key: string
  grade: string
  source: string
  baleTypeId: string
  /** Home line of its tanks. */
  line: string
  /** Nobody knows all gardens of its latex: it is packed apart. */
  untraced: boolean
  hos: PackedTank[]
  banh: number
  packed: number
  remain: number
}

export interface TankInWork {
  batch: ProductionBatch
  tank: TankTrolleys
  name: string
  out: number
  /** Asked of tanks with bales that wait. */
  isUntraced?: () => boolean
}

/** `keep` leaves out what the day in view is not about. */
export function packingGroups(
  tanks: readonly TankInWork[],
  lots: readonly FinishedLot[],
  keep: (tank: PackedTank) => boolean = () => true,
): Map<string, PackingGroup> {
  const held = lotsOfTanks(
    lots,
    tanks.map(({ batch }) => batch),
  )
  const groups = new Map<string, PackingGroup>()
  for (const { batch, tank, name, out, isUntraced } of tanks) {
    const line = homeLine(tank)
    const source = batch.materialSource ?? ''
    const named = { id: batch.id, name, out, date: batchDay(batch), closed: !!batch.hoChot }
    for (const of of baleLines(batch, held.get(batch.id))) {
      const entry: PackedTank = { ...of, ...named, expected: expectedTrolleys(tank) }
      if (!keep(entry)) continue
      const { grade, baleTypeId } = of
      const untraced = of.remain > 0 && !!isUntraced?.()
      const key = [grade, source, baleTypeId, line, ...(untraced ? ['untraced'] : [])].join('|')
      const about = { key, grade, source, baleTypeId, line, untraced }
      const group = groups.get(key) ?? { ...about, hos: [], banh: 0, packed: 0, remain: 0 }
      groups.set(key, group)
      group.hos.push(entry)
      for (const sum of ['banh', 'packed', 'remain'] as const) group[sum] += entry[sum]
    }
  }
  return groups
}

// ---- which trolleys the bales came from

/** The counts of the shifts, shared over the trolleys that left in them, by their dry rubber and in their order. */
function balesOfTrolleys(
  { counts }: Pick<BaleLine, 'counts'>,
  { thungs }: TankTrolleys,
  groups: readonly ShiftGroup[],
  batch: ProductionBatch,
) {
  const all = Object.values(thungs)
  const left = all.filter(({ raLo }) => raLo)
  const dry = new Map(
    troughsOf(batch).map(({ muong, klKho }) => {
      const shared = all.filter(({ muongs }) => muongs.includes(Number(muong))).length
      return [Number(muong), (Number(klKho) || 0) / (shared || 1)]
    }),
  )
  const bales = new Map<TankTrolley, number>()
  for (const [shift, count] of counts) {
    const own = groups.find(({ key }) => key === shift)?.trolleys ?? []
    const from = own.length ? own : left.length ? left : all
    const shares = balesByTrolley(
      from.map(({ trolleyNo, muongs }) => ({
        trolleyNo,
        dryKg: muongs.reduce((sum, trough) => sum + (dry.get(trough) ?? 0), 0),
      })),
      count,
    )
    for (const [at, trolley] of from.entries()) bales.set(trolley, (bales.get(trolley) ?? 0) + shares[at]!.bales)
  }
  return [...bales]
    .map(([trolley, count]) => ({ trolley, bales: count }))
    .sort((one, other) => (one.trolley.raLoAbs ?? Infinity) - (other.trolley.raLoAbs ?? Infinity))
}

/** The next bales: the rest of a trolley that is partly packed, then trolleys that are in no lot yet. */
function nextBales(shares: readonly { trolley: TankTrolley; bales: number }[], line: BaleLine, count: number) {
  const packed = new Set(
    line.lots.flatMap(({ lot }) =>
      (lot.packedTrolleys ?? []).map(({ recId, trolleyNo }) => `${recId}|${wholeNumber(trolleyNo)}`),
    ),
  )
  const isPacked = ({ trolley }: (typeof shares)[number]) => packed.has(`${trolley.recordId}|${trolley.trolleyNo}`)
  let left = count
  const take = (one: (typeof shares)[number]) => {
    const bales = Math.min(left, one.bales)
    left -= bales
    return { ...one, bales }
  }
  const fresh = shares.filter((one) => !isPacked(one)).map(take)
  const rest = shares.filter(isPacked).reverse().map(take).reverse()
  return [...rest, ...fresh].filter(({ bales }) => bales > 0)
}

/** What the making of lots is told about the trolleys of a run. */
export interface TrolleysOfRun {
  trolleys: TrolleyBales[]
  recordOfTrolley: Record<string, string>
  dayOfTrolley: Record<string, string>
  sourceLineRecordIds: string[]
  hoBanh: [tank: string, bales: number][]
}
export interface BalesTaken {
  work: TankInWork
  line: BaleLine
  groups: readonly ShiftGroup[]
  bales: number
}

/** Bales taken from tanks one after the other. Trolley numbers begin again every day: "73~0213" is that of 13 February. */
export function trolleysOfRun(taken: readonly BalesTaken[]): TrolleysOfRun {
  const run: TrolleysOfRun = {
    trolleys: [],
    recordOfTrolley: {},
    dayOfTrolley: {},
    sourceLineRecordIds: [],
    hoBanh: taken.map(({ work, bales }) => [work.batch.id, bales]),
  }
  const names = new Map<string, string>()
  const nameOf = ({ recordId, trolleyNo, sheetDay, dc }: TankTrolley) => {
    const same = `${recordId}|${trolleyNo}`
    const day = `${trolleyNo}~${sheetDay.slice(5).replace('-', '')}`
    const free = [`${trolleyNo}`, day, `${day}~${dc}`].find((name) => !(name in run.recordOfTrolley))
    const name = names.get(same) ?? free ?? `${day}~${recordId}`
    names.set(same, name)
    return name
  }
  /** A tank may give bales several times in a run. */
  const waiting = new Map<BaleLine, ReturnType<typeof nextBales>>()
  for (const { work, line, groups, bales } of taken) {
    const shares =
      waiting.get(line) ??
      nextBales(balesOfTrolleys(line, work.tank, groups, work.batch), line, Math.max(line.remain, bales))
    waiting.set(line, shares)
    let left = bales
    for (const share of shares) {
      const count = Math.min(left, share.bales)
      if (!count) continue
      share.bales -= count
      left -= count
      const { trolley } = share
      const name = nameOf(trolley)
      const day = groups.find(({ trolleys }) => trolleys.includes(trolley))?.day
      run.trolleys.push({ trolleyNo: name, bales: count, muongNos: trolley.muongs })
      run.recordOfTrolley[name] = trolley.recordId
      run.dayOfTrolley[name] = day || trolley.ngaySanXuat || trolley.dateOut
      if (!run.sourceLineRecordIds.includes(trolley.recordId)) run.sourceLineRecordIds.push(trolley.recordId)
    }
    // Nothing tells their trolley: they keep their place.
    if (left) run.trolleys.push({ trolleyNo: '', bales: left })
  }
  return run
}

// ---- lots that are filled by hand

export interface MappingRow {
  /** "new", or an unfinished lot. */
  lot: string
  /** Number of a new lot. */
  num: string
  hoId: string
  banh: string
  wrapTypeId: string
  palletTypeId: string
}
/** Where the rows of a group may lead. */
export interface LotTargets {
  /** Bales of a lot; 0: the type does not say. */
  cap: number
  open: readonly { id: string; cur: number; code: string }[]
  /** Numbers that the book has. */
  isTaken: (number: string) => boolean
}

const NO_LIMIT = 999_999
/** "055" is lot 55. */
export const plainNumber = (typed: string) => typed.trim().replace(/^0+(?=\d)/, '')
const targetOf = ({ lot, num }: MappingRow) => (lot === 'new' ? `new ${plainNumber(num)}` : lot)

const freeInTarget = (rows: readonly MappingRow[], at: number, { cap, open }: LotTargets) => {
  if (!cap) return NO_LIMIT
  const row = rows[at]!
  const inside = row.lot === 'new' ? 0 : (open.find(({ id }) => id === row.lot)?.cur ?? 0)
  const others = rows.reduce(
    (sum, one, place) => sum + (place !== at && targetOf(one) === targetOf(row) ? wholeNumber(one.banh) : 0),
    0,
  )
  // Without a number each row is a lot of its own.
  return Math.max(0, cap - inside - (row.lot === 'new' && !row.num.trim() ? 0 : others))
}

/** The most that a row can take. */
export function rowLimit(group: PackingGroup, rows: readonly MappingRow[], at: number, targets: LotTargets): number {
  const row = rows[at]
  if (!row?.hoId) return 0
  return Math.min(freeInTarget(rows, at, targets), balesLeft(group, rows, row.hoId, at))
}

/** Why a row cannot be packed; '' when it can. */
export function rowProblem(group: PackingGroup, rows: readonly MappingRow[], at: number, targets: LotTargets): string {
  const { lot, num, hoId, banh } = rows[at]!
  if (lot === 'new' && !/^\d+$/.test(num.trim())) return num.trim() ? 'Số lô chỉ gồm chữ số' : 'Chưa có số lô'
  if (lot === 'new' && targets.isTaken(num)) return 'Số lô đã có trong sổ'
  if (lot !== 'new' && !targets.open.some(({ id }) => id === lot)) return 'Lô này không còn nhận bành'
  if (!hoId) return 'Chưa chọn hồ'
  if (wholeNumber(banh) < 1) return 'Chưa có số bành'
  if (wholeNumber(banh) > balesLeft(group, rows, hoId, at)) return 'Hồ không còn đủ bành'
  if (wholeNumber(banh) > freeInTarget(rows, at, targets)) return 'Vượt sức chứa của lô'
  return ''
}

/** The rows after a change of one field; bales above the limit are cut down to it. */
export function rowsWith(
  group: PackingGroup,
  rows: readonly MappingRow[],
  at: number,
  field: keyof MappingRow,
  value: string,
  targets: LotTargets,
): MappingRow[] {
  const next = rows.map((row, place) => (place === at ? { ...row, [field]: value } : row))
  const row = next[at]
  if (!row) return next
  if (field === 'lot' && value !== 'new') row.num = ''
  if (field === 'banh') row.banh = String(wholeNumber(value.replace(/\D/g, '')) || '')
  if (field !== 'wrapTypeId' && field !== 'palletTypeId' && row.banh && row.hoId)
    row.banh = String(Math.min(wholeNumber(row.banh), rowLimit(group, next, at, targets)) || '')
  return next
}

export interface MappedLot {
  lot?: string
  nm?: string
  wrapTypeId?: string
  palletTypeId?: string
  bales: number
  from: MappingRow[]
}

/** The lots that rows stand for, unfinished ones first. Rows with one number fill one lot. */
export function mappedLots(rows: readonly MappingRow[]): MappedLot[] {
  const lots = new Map<string, MappedLot>()
  for (const row of rows) {
    const key = targetOf(row)
    const lot = lots.get(key) ?? {
      ...(row.lot === 'new' ? { nm: key.slice(4) } : { lot: row.lot }),
      bales: 0,
      from: [],
    }
    lots.set(key, lot)
    lot.wrapTypeId ||= row.wrapTypeId
    lot.palletTypeId ||= row.palletTypeId
    lot.bales += wholeNumber(row.banh)
    lot.from.push(row)
  }
  return [...lots.values()].sort((one, other) => Number(!one.lot) - Number(!other.lot))
}
