// What the reports say of the other books: the feed tanks that wait for the centrifuges, and the stock movement of a day.
import type {
  EnteredAmount,
  ExportSlip,
  FeedBatch,
  AmmoniaKind,
  StorageLot,
  TruckRow,
  WorkbookDay,
} from '#records/latex-workbook'
import { addDays, showDay } from '#utils/dates'
import { sum } from '#utils/numbers'
import { type DaysByDate, feedMass, trucksOfNoBatch } from './core/balance'
import { drcLo } from './core/lot-tests'
import { transferTotals, truckTotals } from './core/masses'
import { showRounded, toNumber } from './core/numbers'
import { tonLo } from './core/stock'
import { NO_BATCH } from './parts'
import { LATEX_KINDS, tenLoai } from './specification'
import type { BookKey } from './workbook'

// ---- feed tanks

export interface FeedTank {
  /** The day its latex arrived. */
  ngay: string
  hoSo: string
  loai: AmmoniaKind
  ngayLT: string
  kg: number
  /**
   * Null while the dry mass cannot be told, unlike `kg`, which then still holds what is known.
   */
  qk: EnteredAmount
  tgLang: EnteredAmount
  tt: string
  /**
   * True when the tank has no centrifuge day, or when that day has passed without latex of its
   * kind. A tank due today or later is no error.
   */
  loi: boolean
}
export interface Task {
  so: BookKey
  /**
   * The day of the book to be mended, which for a missing transfer tank is the centrifuge day and
   * not the day of arrival.
   */
  ngay: string
  text: string
}
/**
 * A tank is in `cho` or in `dang`, or in neither once it was centrifuged on an earlier day. Tasks
 * come on top of that.
 */
export interface Overview {
  cho: FeedTank[]
  dang: FeedTank[]
  viec: Task[]
}

/**
 * An unknown mass becomes 0 so that `kg` is always a number, while `qk` stays null: an unknown dry
 * mass must not look like none.
 */
function massOfBatch(batch: FeedBatch, trucks: Iterable<TruckRow>): { kg: number; qk: EnteredAmount } {
  const { kg, qk } = feedMass(batch, trucks)
  return { kg: kg ?? 0, qk }
}

/** Hours that a feed tank settles at least. */
const SETTLING_HOURS = 8

/** `today`: the chosen day, which is in `days`, too. */
export function feedTanks(days: DaysByDate, today: string): Overview {
  const overview: Overview = { cho: [], dang: [], viec: [] }
  // A day that is not in `days` counts as one on which nothing was made. So `days` must also hold
  // the centrifuge days of its tanks, or finished ones would be reported as overdue.
  const wasMade = (day: string, kind: AmmoniaKind) => transferTotals(Object.values(days[day]?.tc ?? {}), kind).kg > 0
  // Dates written as year, month, day sort as text in the order of time.
  for (const dates of Object.keys(days).sort()) {
    const { ho, xe, clNgay } = days[dates] ?? {}
    const lost = dates < today ? trucksOfNoBatch({ ho, xe }) : [] // today's tanks are written down after their trucks
    for (const truck of lost) overview.viec.push({ so: 'xe', ngay: dates, text: NO_BATCH(truck) })
    for (const kind of LATEX_KINDS)
      if (wasMade(dates, kind) && toNumber(clNgay?.[kind]?.drc) === null)
        overview.viec.push({
          so: 'cl',
          ngay: dates,
          text: `Ngày ${showDay(dates)} chưa có DRC mẫu ngày của ${tenLoai(kind)}`,
        })
    for (const batch of Object.values(ho ?? {})) {
      const { ngayLT = '', tgLangGio = null } = batch
      // A tank whose kind was not entered counts as HA, here and in the test whether its latex was
      // made.
      const type = batch.loai || 'HA'
      const dossier = batch.hoSo ?? ''
      const tank = {
        ngay: dates,
        hoSo: dossier,
        loai: type,
        ngayLT,
        ...massOfBatch(batch, Object.values(xe ?? {})),
        tgLang: tgLangGio,
      }
      const wait = (tt: string, loi = false) => overview.cho.push({ ...tank, tt, loi })
      const task = (so: BookKey, day: string, text: string) => overview.viec.push({ so, ngay: day, text })
      if (!ngayLT) {
        wait('Chưa ghi ngày ly tâm', true)
        task('ho', dates, `Hồ ${dossier} (sổ ${showDay(dates)}) chưa ghi "Ngày ly tâm"`)
        continue
      }
      // The order of the cases matters: a day still to come waits whatever its book says, and only
      // then does a transfer tank of the same kind decide. That proof is by day and kind, not by
      // tank, so one transfer tank of HA settles all HA tanks of its day.
      if (ngayLT > today) wait(`Chờ ly tâm ${showDay(ngayLT)}`)
      else if (wasMade(ngayLT, type)) {
        // Leaving here also skips the check of the settling time, which is of use only before
        // centrifuging.
        if (ngayLT === today) overview.dang.push({ ...tank, tt: 'Đang ly tâm hôm nay', loi: false })
        continue
      } else if (ngayLT === today) wait('Ly tâm hôm nay — chưa có bồn trung chuyển')
      else {
        const kind = tenLoai(type)
        wait(`Quá ngày ly tâm ${showDay(ngayLT)} — chưa có bồn trung chuyển ${kind}`, true)
        task(
          'tc',
          ngayLT,
          `Hồ ${dossier}: ngày ly tâm ${showDay(ngayLT)} nhưng sổ bồn trung chuyển ngày đó chưa có ${kind}`,
        )
      }
      // Only tanks due by tomorrow, overdue ones included, are worth a task, since later ones may
      // still settle long enough. Exactly 8 hours will do, and hours that were not entered raise
      // nothing.
      if (tgLangGio !== null && tgLangGio < SETTLING_HOURS && ngayLT <= addDays(today, 1))
        task(
          'ho',
          dates,
          `Hồ ${dossier} mới lắng ${showRounded(tgLangGio, 1)} giờ (< ${SETTLING_HOURS}) — chưa được ly tâm`,
        )
    }
  }
  return overview
}

// ---- stock movement

/** Fresh kg, DRC and dry kg: made (n), shipped (x), in stock (t). */
export interface Movement {
  nKg: EnteredAmount
  nDrc: EnteredAmount
  nQk: EnteredAmount
  xKg: EnteredAmount
  xDrc: EnteredAmount
  xQk: EnteredAmount
  tKg: EnteredAmount
  tQk: EnteredAmount
}
export type Product = AmmoniaKind | 'skim' | 'dong'
export type StockMovement = Record<Product, Movement> & {
  nl: { lit: number } & ReturnType<typeof truckTotals>
}
export const PRODUCTS: readonly (readonly [Product, string])[] = [
  ['HA', 'ZUDOR AD'],
  ['LA', 'LATEX LA'],
  ['skim', 'MỦ SKIM'],
  ['dong', 'MỦ ĐÔNG'],
]

/**
 * Null, too, for 0 kg with an unknown DRC. 200 kg at 45% give 90.
 */
const dry = (kg: EnteredAmount | undefined, drc: EnteredAmount | undefined): EnteredAmount =>
  kg == null || drc == null ? null : (kg * drc) / 100
/** None as soon as one is missing. */
const allOf = (values: readonly EnteredAmount[]): EnteredAmount => (values.includes(null) ? null : sum(values))

interface Sources {
  day: string
  book: WorkbookDay
  /** The day on which the latex of this centrifuge day arrived. */
  arrival: WorkbookDay
  /**
   * Must include every lot that the day's slips name, or the dry weight shipped stays open.
   */
  lots: readonly StorageLot[]
  slips: readonly ExportSlip[]
}

export function stockMovement({ day, book, arrival, lots, slips }: Sources): StockMovement {
  // Three sources meet here: what was made comes from the transfer tanks, what was shipped from
  // the slips, and the stock from the lots. They are not balanced against each other.
  const latex = (kind: AmmoniaKind): Movement => {
    const nKg = transferTotals(Object.values(book.tc ?? {}), kind).kg
    // The DRC of the day's sample, not of a lot, so it may be there even when nothing was made.
    const nDrc = book.clNgay?.[kind]?.drc ?? null
    const shipped = slips
      .filter(({ ngay }) => ngay === day)
      .flatMap(({ rows }) => rows ?? [])
      .filter(({ loai }) => loai === kind)
    const xKg = sum(shipped.map(({ kg }) => kg))
    // One row without a known lot or DRC makes the whole sum null, rather than a total that is
    // silently too low. The DRC is that of the lot as of `day`.
    const xQk = allOf(
      shipped.map(({ kg, loId }) => {
        const lot = lots.find(({ id }) => id === loId)
        return dry(kg ?? 0, lot ? drcLo(lot, day) : null)
      }),
    )
    // Rests below half a kilo are dropped before both sums, so that a nearly empty lot without a
    // DRC does not leave `tQk` open. The absolute value keeps lots that are overdrawn by half a
    // kilo or more in the total.
    const stock = lots
      .filter(({ loai }) => loai === kind)
      .map((lot) => ({ lot, kg: tonLo(lot, day).ton }))
      .filter(({ kg }) => Math.abs(kg) >= 0.5)
    // `xDrc` is the mean weighted by mass: 30 dry of 50 kg give 60. With nothing shipped it is
    // null instead of a division by zero.
    return {
      nKg,
      nDrc,
      nQk: dry(nKg, nDrc),
      xKg,
      xDrc: xQk === null || !xKg ? null : (xQk / xKg) * 100,
      xQk,
      tKg: sum(stock.map(({ kg }) => kg)),
      tQk: allOf(stock.map(({ lot, kg }) => dry(kg, drcLo(lot, day)))),
    }
  }
  // By-products have no lots or slips: their figures are taken as entered, the dry stock too, and
  // only the dry weights made and shipped are reckoned. What was not entered is null, not 0.
  const byProduct = (key: 'skim' | 'dong'): Movement => {
    const { nKg = null, nDrc = null, xKg = null, xDrc = null, tKg = null, tQk = null } = book.phuPham?.[key] ?? {}
    return { nKg, nDrc, nQk: dry(nKg, nDrc), xKg, xDrc, xQk: dry(xKg, xDrc), tKg, tQk }
  }
  // The trucks are those of the arrival day, since latex may be centrifuged on a later day than it
  // came.
  const trucks = Object.values(arrival.xe ?? {})
  return {
    HA: latex('HA'),
    LA: latex('LA'),
    skim: byProduct('skim'),
    dong: byProduct('dong'),
    nl: { lit: sum(trucks.map(({ lit }) => lit)), ...truckTotals(trucks) },
  }
}
