// What has become of the coagulum of a storage compartment: dry rubber that is in lots, that is being worked, and the rest; its
// bales in lots beside those that the shifts have counted.
import { gradeKey } from '#records/factories'
import type { FinishedLot } from '#records/finished-lots'
import type { LineRecord } from '#records/line-records'
import { dayOf } from '#utils/dates'
import { round } from '#utils/numbers'
import { compartmentBales, wholeNumber } from '#sanxuat/bales/core/bales'
import { lotGrade } from '#sanxuat/lots/core/finished-lots'
import { partsOf } from '#sanxuat/lots/core/lot-parts'
import { joined } from '#sanxuat/lots/core/top-up'
import { dryingTrolleys } from '#sanxuat/lines/core/line-days'
import { dryWeights } from '#sanxuat/lots/core/lot-planner'

/** Kilograms of dry rubber. */
export interface CompartmentBalance {
  /** Filled in. */
  A: number
  /** In finished lots. */
  B: number
  /** On trolleys that are in no lot yet; 0 once the compartment is closed. */
  C: number
  /** Still expected, negative when more came out than was filled in; of a closed compartment its loss. */
  D: number
  /** Loss in percent; null while the compartment is open. */
  hh: number | null
  /** Lots that hold rubber of it. */
  lots: number
  /** The day on which it was closed; '' where older campaigns do not tell. */
  closedOn?: string
}

/** `dryIn`: what a compartment weighed dry; undefined where its campaigns know it. */
export function compartmentBalances(
  lots: readonly FinishedLot[],
  records: readonly LineRecord[],
  dryIn: (id: string) => number | undefined = () => undefined,
): Record<string, CompartmentBalance> {
  const campaigns = new Map<string, LineRecord[]>()
  for (const record of records)
    if (record.storageCompartment && !record.deletedAt)
      campaigns.set(record.storageCompartment, [...(campaigns.get(record.storageCompartment) ?? []), record])
  const compartmentOf = new Map([...campaigns].flatMap(([id, of]) => of.map((record) => [record.id, id] as const)))

  const out = new Map<string, { kg: number; lots: number }>()
  const packed = new Set<string>()
  for (const lot of lots) {
    if (lot.deletedAt) continue
    const trolleys = (lot.packedTrolleys ?? []).flatMap(({ recId, trolleyNo, date = '' }) => {
      packed.add(trolleyKey(recId, trolleyNo, date))
      return compartmentOf.get(recId) ?? []
    })
    for (const [id, kg] of weightsOf(lot, trolleys, (ref) => campaigns.has(ref))) {
      const before = out.get(id) ?? { kg: 0, lots: 0 }
      out.set(id, { kg: before.kg + kg, lots: before.lots + 1 })
    }
  }

  const balances: Record<string, CompartmentBalance> = {}
  for (const [id, of] of campaigns) {
    const A = dryIn(id) ?? of.map(({ storageInfo }) => storageInfo?.dry).find(Boolean) ?? 0
    const { kg = 0, lots: count = 0 } = out.get(id) ?? {}
    // Closing leaves out older campaigns, which name no group; a compartment that was opened again gets a new one.
    const isOpen = of.some(({ lineGroup, nganClosed }) => lineGroup === 'muTap' && !nganClosed)
    const closed = !isOpen && of.some(({ nganClosed }) => nganClosed)
    const C = closed ? 0 : of.reduce((sum, record) => sum + inWork(record, packed), 0)
    const D = A - kg - C
    balances[id] = {
      A,
      B: round(kg, 2),
      C: round(C, 2),
      D: round(D, 2),
      hh: closed && A > 0 ? round((D / A) * 100, 1) : null,
      lots: count,
      ...(closed && {
        closedOn: of
          .map(({ nganClosedAt }) => dayOf(nganClosedAt))
          .sort()
          .at(-1)!,
      }),
    }
  }
  return balances
}

/** Kilograms of a lot by compartment. What several gave together they share by their trolleys, in older lots in equal parts. */
function weightsOf(lot: FinishedLot, trolleys: readonly string[], isCompartment: (id: string) => boolean) {
  const weights = new Map<string, number>()
  for (const { from, kg } of partsOf({ ...lot, blendingRefs: joined(lot.blendingRefs, trolleys) })) {
    const shares = [
      ...trolleys.filter((id) => from.includes(id)),
      ...from.filter((id) => isCompartment(id) && !trolleys.includes(id)),
    ]
    for (const id of shares) weights.set(id, (weights.get(id) ?? 0) + kg / shares.length)
  }
  return weights
}

// ---- bales

/** Of a lot by compartment. What several gave together, and nobody counted, they gave in equal parts. */
export function balesBySource(lot: FinishedLot): Record<string, number> {
  const sources: Record<string, number> = {}
  for (const { from, bales } of partsOf(lot))
    for (const [at, id] of from.entries()) sources[id] = (sources[id] ?? 0) + Math.floor((bales + at) / from.length)
  return sources
}

export interface GradeBales {
  grade: string
  lots: number
  /** In these lots. */
  banh: number
  /** By the shifts that pressed them. */
  counted: number
}

/** What was counted and is in no lot waits; lots may also hold more than the shifts have counted so far. */
export function balesByGrade(
  compartment: string,
  campaigns: readonly LineRecord[],
  lots: readonly FinishedLot[],
): GradeBales[] {
  const grades = new Map<string, GradeBales>()
  const of = (grade: string) => {
    const key = gradeKey(grade)
    const known = grades.get(key) ?? { grade, lots: 0, banh: 0, counted: 0 }
    grades.set(key, known)
    return known
  }
  for (const lot of lots) {
    const bales = balesBySource(lot)[compartment]
    if (lot.deletedAt || bales === undefined || !lotGrade(lot)) continue
    of(lotGrade(lot)).lots++
    of(lotGrade(lot)).banh += bales
  }
  const { main, ca, extra } = compartmentBales(campaigns)
  const usual = main?.product || [...grades.values()][0]?.grade || ''
  for (const count of Object.values(ca)) of(usual).counted += wholeNumber(count)
  for (const { grade, count } of extra) of(grade || usual).counted += wholeNumber(count)
  return [...grades.values()].sort((one, other) => (one.grade < other.grade ? -1 : 1))
}

/** Numbers begin again every day of a campaign; older lots did not note the day. */
const trolleyKey = (record: string, number: unknown, day: string) => [record, Number(number), day].join('|')

function inWork(record: LineRecord, packed: ReadonlySet<string>) {
  const trolleys = dryingTrolleys(record).filter(({ trolleyNo }) => trolleyNo)
  const weights = dryWeights(record, [], () => undefined)
  const days = trolleys.map(({ date }) => date || record.shiftStartDate || record.date || '')
  return trolleys.reduce((sum, { trolleyNo }, at) => {
    const isPacked = [days[at]!, ''].some((day) => packed.has(trolleyKey(record.id, trolleyNo, day)))
    return isPacked ? sum : sum + (weights[at]?.dryKg ?? 0)
  }, 0)
}
