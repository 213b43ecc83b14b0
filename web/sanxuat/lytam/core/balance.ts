// The balance of the centrifuges, in dry kg: feed tanks against latex and by-products. Records in, figures out.
import type { EnteredAmount, ByProduct, FeedBatch, AmmoniaKind, TruckRow, WorkbookDay } from '#records/latex-workbook'
import { addDays, daysFrom } from '#utils/dates'
import { sum } from '#utils/numbers'
import { transferMass, dryMass, trucksOfTank } from './masses'
import { toNumber } from './numbers'

export type DaysByDate = Readonly<Record<string, WorkbookDay | null | undefined>>
const values = <Value>(map: Record<string, Value> | null | undefined) => Object.values(map ?? {})
type PerKind = Record<AmmoniaKind, number>

export interface BalanceRow {
  ngay: string
  soHo: number
  kgNL: number
  qkNL: number
  /** Feed tanks whose dry kg nobody knows. */
  hoThieuQk: number
  kg: PerKind
  qk: PerKind
  drc: Record<AmmoniaKind, EnteredAmount>
  /** Kinds without a DRC of the day. */
  thieuDRC: AmmoniaKind[]
  qkLatex: number
  qkSkim: number
  qkDong: number
  qkTP: number
  /** Null, as the rates, while something is missing: latex in process, or without a DRC yet, is no loss. */
  chenh: EnteredAmount
  thuHoi: EnteredAmount
  thuHoiLatex: EnteredAmount
}
/** Difference and rates are those of the complete days. */
export type BalanceTotal = Omit<BalanceRow, 'ngay' | 'hoThieuQk' | 'qk' | 'drc' | 'thieuDRC'>
/** The day cannot be balanced yet. */
export const isOpen = ({ chenh }: BalanceRow) => chenh === null

const share = (part: number, whole: number): EnteredAmount => (whole ? (part / whole) * 100 : null)
const outcome = ({ qkNL, qkLatex, qkTP }: Pick<BalanceRow, 'qkNL' | 'qkLatex' | 'qkTP'>) => ({
  chenh: qkNL - qkTP,
  thuHoi: share(qkTP, qkNL),
  thuHoiLatex: share(qkLatex, qkNL),
})
const unknown = { chenh: null, thuHoi: null, thuHoiLatex: null }
const received = (entry: ByProduct | undefined) => dryMass(entry?.nKg, entry?.nDrc) ?? 0

/** Latex and dry kg of a feed tank, from what was typed, its trucks, or its DRC. */
export function feedMass({ hoSo, kgMu, qkMu, tl }: FeedBatch, trucks: Iterable<TruckRow>) {
  const poured = trucksOfTank(trucks, hoSo)
  const kg = kgMu ?? (poured.n ? poured.kg : null)
  return { kg, qk: qkMu ?? poured.qk ?? dryMass(kg, tl?.drc), trucks: poured }
}

/** Its latex or its dry rubber was not typed. */
export const restsOnTrucks = ({ kgMu, qkMu }: FeedBatch) => kgMu == null || qkMu == null
/**
 * Feed tanks that were filled again, with a batch that still counts all their trucks: what came once would seem to have
 * come twice. `counts`: which batches are looked at.
 */
export function tanksCountedTwice(
  { ho, xe }: WorkbookDay,
  counts: (batch: FeedBatch) => boolean = () => true,
): string[] {
  const all = values(ho)
  const tanks = all.filter(
    (batch) =>
      restsOnTrucks(batch) &&
      counts(batch) &&
      all.some((other) => other !== batch && String(other.hoSo) === String(batch.hoSo)) &&
      trucksOfTank(values(xe), batch.hoSo).n,
  )
  return [...new Set(tanks.map(({ hoSo }) => String(hoSo)))]
}

/** Trucks that were poured into a feed tank of which the day's book knows nothing: their latex would be in no balance. */
export const trucksOfNoBatch = ({ ho, xe }: WorkbookDay): TruckRow[] => {
  const known = new Set(values(ho).map(({ hoSo }) => String(hoSo)))
  return values(xe).filter((truck) => !!truck.ho && !known.has(String(truck.ho)))
}

/** `days` hold the documents from two days before `from` up to `to`. */
export function canDoi(days: DaysByDate, from: string, to: string) {
  const rows: BalanceRow[] = []
  for (const date of daysFrom(from, to)) {
    const day = days[date]
    const fed = [-2, -1, 0].flatMap((before) => {
      const { xe, ho } = days[addDays(date, before)] ?? {}
      return values(ho)
        .filter(({ ngayLT }) => ngayLT === date)
        .map((batch) => feedMass(batch, values(xe)))
    })
    const kg: PerKind = { HA: 0, LA: 0 }
    for (const row of values(day?.tc)) kg[row.loai === 'LA' ? 'LA' : 'HA'] += transferMass(row)
    const drc = { HA: toNumber(day?.clNgay?.HA?.drc), LA: toNumber(day?.clNgay?.LA?.drc) }
    const qk: PerKind = { HA: dryMass(kg.HA, drc.HA) ?? 0, LA: dryMass(kg.LA, drc.LA) ?? 0 }
    if (!fed.length && !kg.HA && !kg.LA) continue
    const qkNL = sum(fed.map((one) => one.qk))
    const qkLatex = qk.HA + qk.LA
    const qkSkim = received(day?.phuPham?.skim)
    const qkDong = received(day?.phuPham?.dong)
    const qkTP = qkLatex + qkSkim + qkDong
    const hoThieuQk = fed.filter((one) => one.qk === null).length
    const thieuDRC = (['HA', 'LA'] as const).filter((kind) => kg[kind] > 0 && drc[kind] === null)
    const whole = fed.length && !hoThieuQk && (kg.HA || kg.LA) && !thieuDRC.length
    rows.push({
      ngay: date,
      soHo: fed.length,
      kgNL: sum(fed.map((one) => one.kg)),
      qkNL,
      hoThieuQk,
      kg,
      qk,
      drc,
      thieuDRC,
      qkLatex,
      qkSkim,
      qkDong,
      qkTP,
      ...(whole ? outcome({ qkNL, qkLatex, qkTP }) : unknown),
    })
  }
  type Summed = 'soHo' | 'kgNL' | 'qkNL' | 'qkLatex' | 'qkSkim' | 'qkDong' | 'qkTP'
  const total = (key: Summed, of = rows) => sum(of.map((row) => row[key]))
  const done = rows.filter((row) => !isOpen(row))
  const ofDone = { qkNL: total('qkNL', done), qkLatex: total('qkLatex', done), qkTP: total('qkTP', done) }
  const tong: BalanceTotal = {
    soHo: total('soHo'),
    kgNL: total('kgNL'),
    qkNL: total('qkNL'),
    kg: { HA: sum(rows.map(({ kg }) => kg.HA)), LA: sum(rows.map(({ kg }) => kg.LA)) },
    qkLatex: total('qkLatex'),
    qkSkim: total('qkSkim'),
    qkDong: total('qkDong'),
    qkTP: total('qkTP'),
    ...(done.length ? outcome(ofDone) : unknown),
  }
  const xeChuaHo = daysFrom(addDays(from, -1), to).flatMap((day) =>
    values(days[day]?.xe).filter(({ ho }) => !ho),
  ).length
  return { rows, tong, xeChuaHo }
}
