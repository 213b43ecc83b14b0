// Trucks received at a factory: the weighbridge's records of its reception area, then the receipts that were typed in; and
// how the field's DRC of a load compares with the factory's.
import type { DeliveryNote } from '#records/delivery-notes'
import type { FactoryReceipt } from '#records/factory-receipts'
import { type HarvestRecord, weighedPlate } from '#records/harvest'
import type { StoredDate } from '#records/values'
import { isSameName } from '#sanluong/core/unit-team'
import { dayOf, instantOf } from '#utils/dates'
import { mean, round, sum } from '#utils/numbers'
import { normCode } from '#utils/text'

/** What a factory works: centrifuged latex, coagulum, or field latex. */
export function factoryKind(products: readonly string[]) {
  const makes = (...codes: string[]) => codes.some((code) => products.includes(code))
  if (makes('LatexHA', 'LatexLA')) return 'latex'
  return makes('SVR10', 'SVR20', 'RSS') ? 'mutap' : 'munuoc'
}

/**
 * A truck brings what it lost between its weighings, less where water or bins were taken off; and never more than it weighed
 * when it came, also while nobody has weighed it empty.
 */
export const mostNet = ({ grossWeight, tareWeight }: { grossWeight?: number | null; tareWeight?: number | null }) =>
  grossWeight ? round(grossWeight - (tareWeight ?? 0), 2) : Infinity

type Typed = { id?: string; receiptNo?: string; date?: StoredDate; vehicleNo?: string; netWeight?: number | null }
/** Two people type in one load from the same ticket, and its seller would be paid twice: says so, or ''. */
export function typedTwice({ id, date, vehicleNo, netWeight }: Typed, receipts: readonly Typed[]): string {
  const plate = normCode(vehicleNo)
  const isSame = (one: Typed) =>
    one.id !== id && dayOf(one.date) === dayOf(date) && normCode(one.vehicleNo) === plate && one.netWeight === netWeight
  const twin = plate && netWeight ? receipts.find(isSame) : undefined
  return twin ? `Xe ${twin.vehicleNo} đã có phiếu ${twin.receiptNo} với cùng khối lượng` : ''
}

/** Weights in kg, fresh (`mu…`) and dry (`qk…`). */
export interface Receipt {
  id: string
  /** Running number of the day. */
  stt: number
  receiptNo: string
  date: string
  vehicleNo: string
  plantation: string
  materialType: string
  netWeight: number
  drcPercent: number
  dryWeight: number
  muNuoc?: number
  qkMuNuoc?: number
  muChen?: number
  qkMuChen?: number
  muDay?: number
  qkMuDay?: number
  muDong?: number
  qkMuDong?: number
  tongQKho?: number
  source: 'WEX' | 'MANUAL'
  wexDvcs?: string
  status: string
  assignedTo: string
  grossWeight?: number
  tareWeight?: number
  miscSubType?: string
  /** When somebody typed it, ms: a purchase that was typed later is no record of the same load. */
  typedAt?: number
  /** Of a typed receipt: the running number of the weighbridge's own record of this load, which came later. */
  weighedAs?: number
}

type Stored<Data> = Partial<Data> & { id: string }

export const typedAt = ({ createdAt }: { createdAt?: StoredDate }) => +(instantOf(createdAt) ?? 0)

const COAGULUM = ['muChen', 'muDay', 'muDong'] as const
/** What a slip may tell of a truck: it has one kind of latex, or all coagulum as one. */
const partsFor = ({ materialType }: Receipt) =>
  materialType === 'misc' ? [COAGULUM, ...COAGULUM.map((kind) => [kind])] : [['muNuoc'] as const]

/** The weighbridge has half kilograms, and whoever types a slip rounds up or down. */
const ROUNDING_KG = 1

/** The weighbridge calls vehicles by codes of its own: a load is known by its kilograms and by who sent or brought it. */
function partOf(weighed: Receipt, typed: Receipt) {
  const plate = normCode(typed.vehicleNo)
  const isSameTruck =
    isSameName(typed.plantation, weighed.plantation) || (!!plate && normCode(weighed.vehicleNo).includes(plate))
  if (!isSameTruck || !(typed.netWeight > 0) || weighed.typedAt! > typed.typedAt!) return undefined
  return partsFor(typed).find(
    (kinds) => Math.abs(sum(kinds.map((kind) => weighed[kind])) - typed.netWeight) < ROUNDING_KG,
  )
}

/** Of which kind of latex a typed receipt tells; '': of all coagulum as one. */
export const latexKindOf = ({ materialType, miscSubType = '' }: Partial<FactoryReceipt>) =>
  materialType === 'misc' ? miscSubType : 'latex'

/** A typed receipt is of one kind of latex. That from the ground has no column of its own. */
export function weightsByKind({ materialType, miscSubType, netWeight, dryWeight }: Partial<Typed & Receipt>) {
  const tongQKho = dryWeight
  if (materialType !== 'misc') return { muNuoc: netWeight, qkMuNuoc: dryWeight, tongQKho }
  if (miscSubType === 'chen') return { muChen: netWeight, qkMuChen: dryWeight, tongQKho }
  if (miscSubType === 'day') return { muDay: netWeight, qkMuDay: dryWeight, tongQKho }
  if (miscSubType === 'dong') return { muDong: netWeight, qkMuDong: dryWeight, tongQKho }
  return { tongQKho }
}

/** One day's list. `isHere` tells whether a record belongs to the factory's reception area. */
export function receiptsOf(
  day: string,
  harvest: readonly Stored<HarvestRecord>[],
  typed: readonly Stored<FactoryReceipt>[],
  isHere: (record: Stored<HarvestRecord>) => boolean,
): Receipt[] {
  const list: Receipt[] = []
  const seen = new Set<string>()
  for (const record of harvest) {
    const ticket = record.soCt || record.id
    if (record.source === 'WEX_PURCHASE' || record.replaced || !isHere(record) || seen.has(ticket)) continue
    seen.add(ticket)
    const stt = list.length + 1
    const { muNuoc = 0, drc = 0, qkMuNuoc = 0, muChen = 0, qkMuChen = 0, muDay = 0, qkMuDay = 0 } = record
    const { muDong = 0, qkMuDong = 0, tongQKho = 0, assignedTo = '', wexDvcs = '' } = record
    const weights = { muNuoc, qkMuNuoc, muChen, qkMuChen, muDay, qkMuDay, muDong, qkMuDong, tongQKho }
    list.push({
      id: record.id,
      stt,
      receiptNo: `WEX-${day.replaceAll('-', '')}-${stt}`,
      date: day,
      vehicleNo: weighedPlate(record) || '-',
      plantation: record.donVi || '',
      materialType: muNuoc > 0 ? 'latex' : 'misc',
      netWeight: muNuoc,
      drcPercent: drc,
      dryWeight: tongQKho,
      ...weights,
      source: 'WEX',
      wexDvcs,
      ...(record.manual && { typedAt: typedAt(record) }),
      status: assignedTo ? 'assigned' : 'weighed',
      assignedTo,
    })
  }
  /** With what no slip tells of: a truck that brought several kinds has a slip for each, and another may weigh the same. */
  const weighed = list.map((one) => ({ ...one }))
  for (const record of typed) {
    const { id, receiptNo = '', vehicleNo = '', plantation = '', materialType = 'latex', miscSubType = '' } = record
    const { grossWeight = 0, tareWeight = 0, netWeight = 0, drcPercent = 0, dryWeight = 0 } = record
    const { status = 'weighed', assignedTo = '' } = record
    const weights = { grossWeight, tareWeight, netWeight, drcPercent, dryWeight }
    const texts = { receiptNo, vehicleNo, plantation, materialType, miscSubType, status, assignedTo }
    const own = { id, stt: list.length + 1, date: day, typedAt: typedAt(record) }
    const receipt: Receipt = { ...own, ...texts, ...weights, source: 'MANUAL' }
    // What is known to be another slip's is no equal load's.
    const isOthers = ({ id }: Receipt) =>
      typed.some((slip) => slip.ticket === id && latexKindOf(slip) === latexKindOf(record))
    const ticket =
      weighed.find((one) => one.id === record.ticket) ?? weighed.find((one) => partOf(one, receipt) && !isOthers(one))
    if (ticket) {
      receipt.weighedAs = ticket.stt
      for (const kind of partOf(ticket, receipt) ?? partsFor(receipt)[0]!) ticket[kind] = 0
    } else Object.assign(receipt, weightsByKind(receipt))
    list.push(receipt)
  }
  return list
}

/** A truck that was typed in and has come from the weighbridge since is one truck. */
export const trucksOf = (receipts: readonly Receipt[]) => receipts.filter(({ weighedAs }) => !weighedAs)

/** Fresh kg of all that is no field latex. */
export const miscKg = (receipts: readonly Receipt[]) =>
  sum(
    trucksOf(receipts).map(({ source, materialType, netWeight, muChen = 0, muDay = 0, muDong = 0 }) =>
      source === 'MANUAL' && materialType === 'misc' ? netWeight : muChen + muDay + muDong,
    ),
  )

/** Below it field latex does not suffice. */
export const LEAST_DRC = 20

/** The DRC of the field latex that came in; null without any. */
export function latexCheck(receipts: readonly Receipt[]) {
  const latex = receipts.filter(({ muNuoc = 0, drcPercent }) => muNuoc > 0 && drcPercent > 0)
  if (!latex.length) return null
  const values = latex.map(({ drcPercent }) => drcPercent)
  return { mean: mean(values)!, low: values.filter((drc) => drc < LEAST_DRC).length, count: latex.length }
}

// ---- the field's DRC beside the factory's

export interface DrcPair {
  id: string
  day: string
  vehicle: string
  team: string
  field: number
  /** Null: the factory has no DRC of this vehicle on that day. */
  factory: number | null
  /** Field less factory, to one decimal. */
  difference: number | null
}

/** Which receipt is of which note: a truck may bring several loads on a day, and each is weighed once. */
function weighedLoads(notes: readonly Stored<DeliveryNote>[], receipts: readonly Receipt[]) {
  const fits = notes.flatMap((note) => {
    const day = dayOf(note.createdAt)
    return receipts
      .filter(({ vehicleNo, date, drcPercent }) => vehicleNo === note.vehicleNo && date === day && drcPercent > 0)
      .map((receipt) => ({ note, receipt, gap: Math.abs(receipt.netWeight - (note.grossWeight ?? 0)) }))
  })
  const found = new Map<string, Receipt>()
  const taken = new Set<Receipt>()
  for (const { note, receipt } of fits.sort((one, other) => one.gap - other.gap)) {
    if (found.has(note.id) || taken.has(receipt)) continue
    found.set(note.id, receipt)
    taken.add(receipt)
  }
  return found
}

/** Notes of field latex of a month (`YYYY-MM`), in their order, with the receipt of the same vehicle and day. */
export function drcPairs(
  notes: readonly Stored<DeliveryNote>[],
  receipts: readonly Receipt[],
  month: string,
): DrcPair[] {
  const ofLatex = notes.filter(
    ({ createdAt, materialType, drcPercent = 0 }) =>
      !!month && dayOf(createdAt).startsWith(month) && materialType === 'latex' && drcPercent > 0,
  )
  const weighed = weighedLoads(ofLatex, receipts)
  return ofLatex.map(({ id, createdAt, drcPercent: field = 0, vehicleNo, deliveryNo, team }) => {
    const factory = weighed.get(id)?.drcPercent ?? null
    const difference = factory === null ? null : round(field - factory, 1)
    const vehicle = vehicleNo || deliveryNo || ''
    return { id, day: dayOf(createdAt), vehicle, team: team || '-', field, factory, difference }
  })
}

export function drcMeans(pairs: readonly DrcPair[]) {
  const matched = pairs.filter(({ factory }) => factory !== null)
  return {
    matched: matched.length,
    field: mean(matched.map(({ field }) => field)) ?? 0,
    factory: mean(matched.map(({ factory }) => factory)) ?? 0,
    difference: mean(matched.map(({ difference }) => difference)) ?? 0,
  }
}

/** How far the two readings may lie apart: a little, and so far that somebody has to look at it. */
export const drcGap = (difference: number | null) => {
  if (difference === null) return 'none'
  const gap = Math.abs(difference)
  return gap > 2 ? 'wide' : gap > 1 ? 'some' : 'close'
}
