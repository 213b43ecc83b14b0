// Where the latex of a storage lot came from: its days, transfers, machines, feed tanks, trucks and garden lots; and the
// lot as traceability sees it.
import type { FinishedLot } from '#records/finished-lots'
import { FAC, type FeedBatch, type StorageLot, type TransferRow, type TruckRow } from '#records/latex-workbook'
import { addDays } from '#utils/dates'
import { round } from '#utils/numbers'
import type { DaysByDate } from './core/balance'
import { truckMass } from './core/masses'
import { ngaySinhNhat, tonLo } from './core/stock'
import { tongMay } from './core/times'

/** Latex is centrifuged at most so many days after it arrived. */
export const REST_DAYS = 2

export interface OriginDay {
  ngay: string
  /**
   * Kilograms pumped into the lot on this day, from the lot's own record and not added up from
   * `tc`.
   */
  kgVaoLo: number
  tc: TransferRow[]
  /** Machines that ran, with their minutes. */
  may: { k: string; hd: number }[]
  /**
   * `_ngay` is the day of the book that holds the batch, which can be earlier than the day it was
   * centrifuged.
   */
  ho: (FeedBatch & { _ngay: string; _xe: TruckRow[] })[]
  xe: (TruckRow & { _ngay: string })[]
}
export interface Origin {
  ngays: OriginDay[]
  /** Received kg by team. */
  doi: Record<string, number>
  plotCodes: string[]
  vehicleRefs: NonNullable<FinishedLot['vehicleRefs']>
  /**
   * Trucks without any garden lot; such a truck can count among the strangers as well.
   */
  xeThieuLo: number
  /** Trucks that were bought or typed in, and feed tanks without trucks: from gardens that nobody knows. */
  strangers: number
  /**
   * Days of filling for which no feed tank was found, also because a book was missing.
   */
  ngayThieuHo: string[]
}

/**
 * Dates written year first sort correctly as text.
 */
const fillDays = ({ nhap }: Pick<StorageLot, 'nhap'>) => Object.keys(nhap ?? {}).sort()

/** The days whose books tell about a lot. */
export const daysOfOrigin = (lot: Pick<StorageLot, 'nhap'>) =>
  [...new Set(fillDays(lot).flatMap((day) => [-REST_DAYS, -1, 0].map((before) => addDays(day, before))))].sort()

/**
 * Goes from each day of filling back to the feed tanks centrifuged on it, and from those to their
 * trucks, while `count` gathers the totals over all days. `days` should hold the books named by
 * daysOfOrigin; a missing one counts as empty and raises no error.
 */
export function originOf(lot: StorageLot, days: DaysByDate): Origin {
  const teams = new Map<string, number>()
  const plots = new Set<string>()
  const vehicles = new Map<string, Origin['vehicleRefs'][number]>()
  let [xeThieuLo, strangers] = [0, 0]

  function count(truck: TruckRow, day: string) {
    const kg = truckMass(truck).nhan ?? 0
    const team = truck.doi || '?'
    teams.set(team, (teams.get(team) ?? 0) + kg)
    if (truck.plotCodes?.length) for (const code of truck.plotCodes) plots.add(code)
    else xeThieuLo++
    if (!truck.wex || truck.wex.thuMua) strangers++
    const { id, soXe, ngay, trip } = truck.wex ?? {}
    // Keyed by delivery, so one that is met again replaces its entry instead of adding a second.
    // Trucks without a delivery id still count for their team, but get no entry here.
    if (id) vehicles.set(id, { deliveryId: id, soXe: soXe || truck.xe || '', ngay: ngay || day, tripNo: trip || 1, kg })
  }

  const ngays = fillDays(lot).map((day): OriginDay => {
    const book = days[day]
    const one: OriginDay = {
      ngay: day,
      kgVaoLo: lot.nhap![day]!.kg,
      tc: Object.values(book?.tc ?? {}).filter(({ loId }) => loId === lot.id),
      may: Object.entries(book?.may ?? {})
        .map(([k, { cyc }]) => ({ k, hd: tongMay(cyc).hd }))
        .filter(({ hd }) => hd > 0),
      ho: [],
      xe: [],
    }
    // These are the days that daysOfOrigin asks for. Both lists name the day between by hand, so
    // they are complete only while REST_DAYS is 2.
    for (const before of [0, -1, -REST_DAYS]) {
      const _ngay = addDays(day, before)
      const { ho, xe } = days[_ngay] ?? {}
      for (const batch of Object.values(ho ?? {})) {
        // A batch has one day of centrifuging. That keeps it from counting twice when days of
        // filling lie close together: for fillings on the 10th and 11th the book of the 9th is
        // gone through twice. A batch without a kind suits either kind of lot.
        if (batch.ngayLT !== day || (batch.loai && batch.loai !== lot.loai)) continue
        // Compared as text, so a tank number 1 matches '1'. Trucks are sought only in the batch's
        // own book, as the numbers may come back on other days.
        const trucks = Object.values(xe ?? {}).filter((truck) => !!truck.ho && String(truck.ho) === String(batch.hoSo))
        one.ho.push({ ...batch, _ngay, _xe: trucks })
        if (!trucks.length) strangers++
        for (const truck of trucks) {
          one.xe.push({ ...truck, _ngay })
          count(truck, _ngay)
        }
      }
    }
    return one
  })
  return {
    ngays,
    doi: Object.fromEntries(teams),
    plotCodes: [...plots].sort(),
    vehicleRefs: [...vehicles.values()],
    xeThieuLo,
    strangers,
    ngayThieuHo: ngays.filter(({ ho }) => !ho.length).map(({ ngay }) => ngay),
  }
}

export const mirrorId = (lot: string) => `LT_${lot}`

/** All fields that the workbook writes; one bale is one kilogram. */
export function mirrorOf(
  lot: StorageLot,
  { plotCodes, vehicleRefs, xeThieuLo, strangers, ngayThieuHo }: Origin,
  now: string,
): Omit<FinishedLot, 'id'> {
  const days = fillDays(lot)
  const { nhap, dieuChinh, xuat } = tonLo(lot)
  // What was filled, with the adjustments; exports do not lower it but are given apart in
  // `kgDaXuatLyTam`. With 900 kg filled and an adjustment of −20 the total, the bales and the
  // weight are all 880.
  const kg = round(nhap + dieuChinh)
  // The fallback for the production date; without it `date` takes the first day of filling, and ''
  // for a lot that has none.
  const start = lot.ngayBatDau || ''
  return {
    latexStorage: true,
    nguon: 'lytam',
    lyTamLoId: lot.id,
    factory: FAC,
    origin: 'company',
    tankNo: Number(lot.bon),
    cycle: Number(lot.lan),
    binYear: String(lot.nam),
    code: lot.code,
    product: lot.loai === 'LA' ? 'LatexLA' : 'LatexHA',
    dailyFills: days.map((date) => ({
      date,
      feedingId: '',
      feedingCode: `Ly Tâm (${lot.nhap![date]!.n} lượt TC)`,
      kg: lot.nhap![date]!.kg || 0,
    })),
    totalKg: kg,
    totalBales: kg,
    totalWeight: kg,
    baleWeight: 1,
    batchNM: Number(lot.bon),
    plotCodes,
    declaredSource: { plotCodes },
    vehicleRefs,
    xeThieuLoVuon: xeThieuLo,
    tracing: { outside: strangers || ngayThieuHo.length ? 1 : 0, inside: plotCodes.length ? 1 : 0 },
    date: start || days[0] || '',
    lastFillDate: days.at(-1) ?? '',
    productionDate: ngaySinhNhat(lot.nhap) || start,
    status: lot.status === 'nap' ? 'open' : 'done',
    lyTamTrangThai: lot.status,
    kgDaXuatLyTam: round(xuat),
    dongBoLuc: now,
  }
}
