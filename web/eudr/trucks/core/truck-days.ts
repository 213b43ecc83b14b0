// The trucks of a day at the factories: records of the weighbridge with the hand-overs that they carried, purchases apart.
import { type Handover, HANDOVERS } from '#records/handovers'
import { FACTORY_RECEIPTS, type FactoryReceipt } from '#records/factory-receipts'
import { HARVEST, type HarvestRecord, weighedPlate } from '#records/harvest'
import type { Unit } from '#records/units'
import { type Weighing, WEIGHINGS } from '#records/weighings'
import { teamsByUnit } from '#sanluong/core/unit-team'
import { handoverCode } from '#sanluong/handovers/core/handover-code'
import { isNewerVersion, newestHandovers, tripNumber, weighingsFor } from '#sanluong/handovers/core/newest-handovers'
import { readWexVehicle, vehicleOfHarvest } from '#sanluong/transport/core/wex-vehicle'
import { withOwnDays } from '#sanluong/yield/core/night-trucks'
import { joinTrucks } from '#sanluong/yield/core/yield-trucks'
import { addDays } from '#utils/dates'
import { compareText, unaccented, normCode } from '#utils/text'
import { round, showNumber } from '#utils/numbers'
import { withSlips } from './typed-slips'

type Stored<Data> = Data & { id: string }

/** Weights in kg: fresh (`mu…`) and dry (`qk…`). */
export interface Truck {
  /** The record's id; of all small purchases of a day and area together one that begins with "TDIEN|". */
  id: string
  ngay: string
  /** As the weighbridge writes it; of purchases the seller's code. */
  soXe: string
  /** Name of the team or seller. */
  donVi: string
  soCt: string
  muNuoc: number
  qkMuNuoc: number
  /** In percent. */
  drc: number
  muChen: number
  qkMuChen: number
  muDong: number
  qkMuDong: number
  muDay: number
  qkMuDay: number
  tongQKho: number
  /** Receiving area: "A01", "A02", "ALL", a factory, or empty. */
  wexDvcs: string
  source: string
  /** A purchase that was typed in. */
  manual: boolean
  /** None of the small purchases that count as one truck. */
  apart?: boolean
  /** Weighed without the weighbridge's system, whose record may have come since. */
  byHand?: boolean
  /** The newest hand-over it carried; all the reception points that handed it something. */
  _delivery?: Stored<Handover>
  _points?: string[]
  _doiCode?: string
  _tripNo?: number
  /** No hand-over was found. */
  _noCanSL?: boolean
  _isThuMua?: boolean
  _isTieuDien?: boolean
  /** The how-manieth purchase of the day by arrival. */
  _stt?: number
}

/** Areas where every seller has a row, also the small ones. */
const ONE_BY_ONE: ReadonlySet<string> = new Set(['A01'])
const SMALLHOLDERS = 'Thu mua tiểu điền'
/** Rows that add up others: "Tổng", "Cộng ngày 12/3", "Tổng cộng nhà máy". */
const TOTAL = /^(tong|cong|tong cong)( (ngay|thang|nha may|nm|khu vuc)\b.*)?$/

export const isTotalRow = ({ soXe, donVi }: Pick<Truck, 'soXe' | 'donVi'>) =>
  [soXe, donVi].some((one) => TOTAL.test(unaccented(one)))

const number = (value: unknown) => Number(value) || 0
const text = (value: unknown) => String(value ?? '').trim()

export function readTruck(record: Stored<Partial<HarvestRecord> & Pick<Truck, 'byHand'>>): Truck {
  return {
    id: record.id,
    ngay: text(record.importDate || record.ngay || record.date).slice(0, 10),
    soXe: text(weighedPlate(record)),
    donVi: text(record.donVi || record.idphongban),
    soCt: text(record.soCt),
    muNuoc: number(record.muNuoc),
    qkMuNuoc: number(record.qkMuNuoc),
    drc: number(record.drc),
    muChen: number(record.muChen),
    qkMuChen: number(record.qkMuChen),
    muDong: number(record.muDong),
    qkMuDong: number(record.qkMuDong),
    muDay: number(record.muDay),
    qkMuDay: number(record.qkMuDay),
    tongQKho: number(record.tongQKho),
    wexDvcs: text(record.wexDvcs).toUpperCase(),
    source: text(record.source).toUpperCase(),
    manual: record.manual === true,
    ...(record.apart && { apart: true }),
    ...(record.byHand && { byHand: true }),
  }
}

// ---- teams

export interface TeamCatalog {
  /**
   * The catalog's name and code of a team as the weighbridge called it ("Veloa") on a day: teams get new names, and pass old
   * ones on. A name that it lacks stays.
   */
  named: (name: string, day?: string) => { name: string; code: string }
  nameOf: (code: string) => string | undefined
}

export function teamCatalog(units: readonly (Partial<Unit> & { id: string })[]): TeamCatalog {
  const teams = units.filter(({ ten_doi }) => ten_doi)
  const codeOf = ({ id, idphongban }: (typeof teams)[number]) => idphongban || id
  const names = new Map(teams.map((team) => [codeOf(team), team.ten_doi!]))
  const teamOf = teamsByUnit(teams)
  return {
    named(name, day) {
      const found = teamOf(name, day)
      return found ? { name: found.ten_doi!, code: codeOf(found) } : { name, code: '' }
    },
    nameOf: (code) => names.get(code),
  }
}

// ---- the list

export interface TruckList {
  rows: Truck[]
  /** What the list leaves out, for those who check it. */
  excluded: Truck[]
}

export interface DayRecords {
  harvest: readonly Stored<Partial<HarvestRecord>>[]
  handovers: readonly Stored<Handover>[]
  /** Of the points where a hand-over may have been corrected. */
  weighings?: readonly Weighing[]
  /** The day before: what the factory accepts after midnight was handed over on it. */
  before?: DayRecords
}

/** What is stored of a day; `on` finds a collection's documents whose field has this day. */
export function recordsOfDay(day: string, on: (name: string, field: string, day: string) => object[]): DayRecords {
  const of = (date: string) => {
    const handovers = on(HANDOVERS, 'ngay', date) as Stored<Handover>[]
    return {
      harvest: withSlips(
        on(HARVEST, 'importDate', date) as Stored<HarvestRecord>[],
        on(FACTORY_RECEIPTS, 'date', date) as Stored<FactoryReceipt>[],
      ),
      handovers,
      weighings: weighingsFor(handovers, () => on(WEIGHINGS, 'ngay', date) as Weighing[]),
    }
  }
  return { ...of(day), before: of(addDays(day, -1)) }
}

/** With it begins the id of all small purchases of a day and area together. */
export const SMALL_PURCHASES = 'TDIEN|'
export const smallPurchasesOf = ({ ngay, wexDvcs }: Truck) => `${SMALL_PURCHASES}${ngay}|${wexDvcs}`
/** Is it one of them? So is whatever names no vehicle. */
export function isSmallPurchase({ source, soXe, wexDvcs, manual, apart }: Truck): boolean {
  if (manual || apart) return false
  if (source !== 'WEX_PURCHASE') return !readWexVehicle(soXe).plate
  return !soXe || (soXe.toUpperCase().startsWith('N') && !ONE_BY_ONE.has(wexDvcs))
}

/** `purchases`: bought latex has rows, too; it has no garden lots. */
export function truckList(records: DayRecords, teams: TeamCatalog, purchases = true): TruckList {
  const list: TruckList = { rows: [], excluded: [] }
  const small = new Map<string, Truck[]>()
  const addSmall = (truck: Truck) => {
    if (!purchases || truck.muNuoc <= 0) return void list.excluded.push(truck)
    const id = smallPurchasesOf(truck)
    small.set(id, [...(small.get(id) ?? []), truck])
  }
  const carried = handoversOf(records)

  for (const record of records.harvest) {
    if (record.replaced) continue
    const truck = readTruck(record)
    const isBought = truck.source === 'WEX_PURCHASE'
    if (!isBought && isTotalRow(truck)) continue
    if (isSmallPurchase(truck) || (isBought && !purchases)) addSmall(truck)
    else if (isBought) list.rows.push({ ...truck, ...soldBy(truck, teams), _isThuMua: true, _noCanSL: true })
    else {
      const own = carried.get(record.id) ?? []
      const newest = own.reduce<Stored<Handover> | undefined>((a, b) => (a && !isNewerVersion(b, a) ? a : b), undefined)
      if (!newest) list.rows.push({ ...truck, ...named(truck, teams), _noCanSL: true })
      else
        list.rows.push({
          ...truck,
          donVi: teams.nameOf(newest.idphongban ?? '') ?? truck.donVi,
          _delivery: newest,
          _points: [...new Set(own.map(({ idbophan }) => idbophan ?? '').filter(Boolean))].sort(),
          _doiCode: newest.idphongban || teams.named(truck.donVi, truck.ngay).code,
          _tripNo: tripNumber(newest),
        })
    }
  }
  for (const [id, trucks] of small) list.rows.push(together(id, trucks))
  numberPurchases(list.rows)
  return list
}

function named({ donVi, ngay }: Truck, teams: TeamCatalog) {
  const { name, code } = teams.named(donVi, ngay)
  return { donVi: name, _doiCode: code }
}

/** Sellers are people: "An" is no team that has these letters somewhere in its name. */
function soldBy(truck: Truck, teams: TeamCatalog) {
  const team = named(truck, teams)
  return ` ${unaccented(team.donVi)}`.endsWith(` ${unaccented(truck.donVi)}`) ? team : {}
}

/** Bought latex comes from no garden of the company, whoever sold it. */
export const hasGardens = ({ _isThuMua }: Pick<Truck, '_isThuMua'>) => !_isThuMua

/** On which day a truck's latex was weighed in the gardens. */
export const tappedOn = ({ _delivery, ngay = '' }: { _delivery?: { ngay?: string }; ngay?: string }) =>
  _delivery?.ngay || ngay

/** A slip has the vehicle's plate, hand-overs its number: only people know whether the latex is of the day before. */
export const mayBeOfEvening = ({ byHand, _noCanSL }: Pick<Truck, 'byHand' | '_noCanSL'>) => !!byHand && !!_noCanSL

/** The hand-overs that each record's vehicle carried: of its trip, and of an outside garden only that garden's. */
function handoversOf(records: DayRecords) {
  const days = [...(records.before ? [records.before] : []), records]
  const current = days.flatMap(({ handovers, weighings }) => newestHandovers(handovers, weighings))
  const accepted = days
    .flatMap(({ harvest }) => harvest)
    .filter(({ source, replaced }) => source !== 'WEX_PURCHASE' && !replaced)
    .map((record) => ({ ...record, importDate: readTruck(record).ngay }) as Stored<HarvestRecord>)
  return new Map(
    joinTrucks(withOwnDays(accepted, current), current, []).map(({ record, own }) => {
      const { garden } = vehicleOfHarvest(record)
      const fitting = own.filter(({ ma_vuon }) => normCode(ma_vuon) === garden)
      return [(record as Stored<HarvestRecord>).id, (fitting.length ? fitting : own) as Stored<Handover>[]]
    }),
  )
}

function together(id: string, trucks: Truck[]): Truck {
  const sum = (field: 'muNuoc' | 'qkMuNuoc') =>
    round(
      trucks.reduce((total, truck) => total + truck[field], 0),
      2,
    )
  const [muNuoc, qkMuNuoc] = [sum('muNuoc'), sum('qkMuNuoc')]
  const { ngay, wexDvcs } = trucks[0]!
  return {
    ...readTruck({ id, ngay, wexDvcs, muNuoc, qkMuNuoc, source: 'WEX_PURCHASE' }),
    soXe: SMALLHOLDERS,
    donVi: `${trucks.length} phiếu`,
    drc: round((qkMuNuoc / muNuoc) * 100, 2),
    tongQKho: qkMuNuoc,
    _isTieuDien: true,
    _isThuMua: true,
    _noCanSL: true,
  }
}

/** The weigh tickets alone tell who came first. */
function numberPurchases(rows: Truck[]) {
  const groups = new Map<string, Truck[]>()
  for (const truck of rows)
    if (truck._isThuMua && !truck._isTieuDien && ONE_BY_ONE.has(truck.wexDvcs)) {
      const key = `${truck.ngay}|${truck.wexDvcs}`
      groups.set(key, [...(groups.get(key) ?? []), truck])
    }
  for (const group of groups.values()) {
    group.sort(
      (a, b) =>
        Number(!a.soCt) - Number(!b.soCt) || (a.soCt < b.soCt ? -1 : a.soCt > b.soCt ? 1 : compareText(a.soXe, b.soXe)),
    )
    group.forEach((truck, at) => (truck._stt = at + 1))
  }
}

/** May this factory take the truck in: by its material and by the area where it was weighed? */
export function fitsFactory(truck: Truck, { coagulum, area }: { coagulum: boolean; area: string }) {
  const kg = coagulum ? truck.muChen + truck.muDay + truck.muDong : truck.muNuoc
  if (kg <= 0) return false
  const open = (one: string) => !one || one === 'ALL'
  return open(area) || open(truck.wexDvcs) || truck.wexDvcs === area
}

/** The vehicle of a truck that the weighbridge names none for, by its hand-over. */
export function codeOfHandover({ _delivery: handover, ngay }: Pick<Truck, '_delivery' | 'ngay'>): string {
  return handover ? handoverCode(handover, ngay) : ''
}

const sameText = (one: string, other: string) => one.trim().toUpperCase() === other.trim().toUpperCase()

/** Why a truck that somebody types in is one that stands there already; '' if it is not. */
export function typedTwice(trucks: readonly Truck[], typed: Pick<Truck, 'ngay' | 'soXe' | 'donVi' | 'muNuoc'>): string {
  const { soXe, donVi, muNuoc } = typed
  const twin = trucks.find(
    (truck) =>
      truck.manual &&
      truck.ngay === typed.ngay &&
      sameText(truck.soXe, soXe) &&
      sameText(truck.donVi, donVi) &&
      round(Math.abs(truck.muNuoc - muNuoc), 4) < 0.05,
  )
  if (!twin) return ''
  const known = `Đã có xe ${soXe} · ${donVi} · ${showNumber(muNuoc)} kg ngày này (DRC ${showNumber(twin.drc)}).`
  return `${known} Nếu nhập sai, XOÁ phiếu cũ trước rồi nhập lại; nếu là chuyến khác, ghi số xe kèm chuyến (vd ${soXe}-2).`
}
