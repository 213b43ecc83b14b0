// The arithmetic of the workbook: records in, figures out. Days are `YYYY-MM-DD`, times `HH:MM`; null: nothing to say.
import type {
  Amount,
  ByProduct,
  Cycle,
  FeedBatch,
  Fill,
  Indicator,
  Indicators,
  LatexKind,
  Limit,
  LimitSet,
  LotResult,
  StorageLot,
  TransferRow,
  TruckRow,
  WorkbookDay,
} from '#records/latex-workbook'
import { addDays, daysBetween, daysFrom, isDay } from '#utils/dates'
import { readAmount, readNumber, round, showNumber, sum } from '#utils/numbers'
import { conditionOf, CORRECTED, NONG_DO_LAURAT, NONG_DO_TMTD, specOf, TEN_CT, TY_TRONG } from './specification'

// ---- numbers

/**
 * A stored or typed number. In cells of mass or volume a point parts thousands ("12.500" is 12500), in those of indicators
 * it is the decimal sign.
 */
export const so = (value: unknown, mass = false): Amount => (mass ? readAmount : readNumber)(value)

/** "12.500,50" with fixed decimals; '' for no value. */
export const fmt = (value: Amount | undefined, decimals = 0) => showNumber(value ?? null, decimals)
/** Whole kilograms. */
export const fmtKg = (value: Amount | undefined) => fmt(value, 0)
/** A number as it stands in a text: as many decimals as it has. */
export const plain = (value: Amount | undefined) => showNumber(value ?? null)
export const tron = round

// ---- limits

/** Null: not measured. */
export function datCT(value: unknown, limit: Limit | undefined): boolean | null {
  const number = so(value)
  if (number === null) return null
  const { min, max, minEx, maxEx } = limit ?? {}
  if (min !== undefined && (minEx ? number <= min : number < min)) return false
  return max === undefined || (maxEx ? number < max : number <= max)
}

/** "0,25 – 0,29", "≥ 60", "< 0,06". */
export function textCT({ min, max, minEx, maxEx }: Limit = {}): string {
  const low = min === undefined ? '' : `${minEx ? '>' : '≥'} ${plain(min)}`
  const high = max === undefined ? '' : `${maxEx ? '<' : '≤'} ${plain(max)}`
  if (low && high && !minEx && !maxEx) return `${plain(min)} – ${plain(max)}`
  return [low, high].filter(Boolean).join(' và ')
}

export interface Verdict {
  /** Null: nothing was measured. */
  dat: boolean | null
  /** What fails, in words. */
  loi: string[]
  /** How many were measured, and how many not. */
  du: number
  chua: number
}

/** Only what was measured in full tells that latex is of a kind. */
export const isComplete = ({ dat, chua }: Verdict) => dat === true && !chua

export function kiemBo(values: Indicators | null | undefined, limits: LimitSet): Verdict {
  const verdict: Verdict = { dat: null, loi: [], du: 0, chua: 0 }
  for (const [key, limit] of Object.entries(limits) as [Indicator, Limit][]) {
    const passes = datCT(values?.[key], limit)
    if (passes === null) verdict.chua++
    else verdict.du++
    if (passes === false) verdict.loi.push(`${TEN_CT[key] ?? key} ${fmt(so(values![key]), 3)} (${textCT(limit)})`)
  }
  if (verdict.du) verdict.dat = !verdict.loi.length
  return verdict
}

/** Solids that are no rubber; null when TSC or DRC is missing. */
export function nonRubber(values: Indicators | null | undefined): Amount {
  const [tsc, drc] = [so(values?.tsc), so(values?.drc)]
  return tsc === null || drc === null ? null : round(tsc - drc, 6)
}

// ---- treatment of a feed tank

export interface Treatment {
  /** '' without readings; `db` is the special case. */
  ma: '' | 'a' | 'b' | 'c' | 'db'
  moTa: string
  /** DRC after dilution: from, to. */
  drcMuc: readonly [number, number] | null
  phaLoang: boolean
  /** Neutralise magnesium. */
  dap: boolean
}

export function huongXuLyHo(values: Indicators | null | undefined, kind?: LatexKind | null): Treatment {
  const [drc, vfa, koh, mg] = [so(values?.drc), so(values?.vfa), so(values?.koh), so(values?.mg)]
  const none: Treatment = { ma: '', moTa: '', drcMuc: null, phaLoang: false, dap: false }
  if (drc === null && vfa === null && koh === null)
    return { ...none, moTa: 'Chưa có kết quả kiểm tra hồ tiếp liệu (2A).' }
  const { xlVFA, xlKOH, dbVFA, dbKOH, dbDRC } = specOf(kind)
  const above = (vfaLimit: number, kohLimit: number) => (vfa ?? 0) > vfaLimit || (koh ?? 0) > kohLimit
  const low = kind === 'LA'
  const treatment = above(dbVFA, dbKOH)
    ? ({
        ma: 'db',
        moTa: `Trường hợp đặc biệt (VFA > ${fmt(dbVFA, 3)} hoặc KOH > ${fmt(dbKOH, 2)}): pha loãng hạ DRC còn ${dbDRC[0]}% – ${dbDRC[1]}%${low ? ', hoặc xin ý kiến lãnh đạo NM chuyển sang sản xuất zudor AD.' : '.'}`,
        drcMuc: dbDRC,
      } as const)
    : above(xlVFA, xlKOH)
      ? ({
          ma: 'a',
          moTa: `(a) VFA > ${fmt(xlVFA, 3)} hoặc KOH > ${fmt(xlKOH, 1)}: pha loãng bằng nước${low ? ' + dd NH₄OH 10%' : ''} đạt DRC 22% – 34% tùy mùa, sạc NH₃ đạt 0,4% – 0,6%.`,
          drcMuc: [22, 34],
        } as const)
      : (drc ?? 0) > 34
        ? ({
            ma: 'b',
            moTa: '(b) DRC > 34%: pha loãng bằng nước + dd NH₄OH 10% đạt DRC 30% – 34%.',
            drcMuc: [30, 34],
          } as const)
        : ({
            ma: 'c',
            moTa: `(c) DRC ≤ 34%, VFA ≤ ${fmt(xlVFA, 3)}, KOH ≤ ${fmt(xlKOH, 1)}: chỉ sạc NH₃ (ga hoặc dd NH₄OH 10%) đạt 0,4% – 0,6%.`,
            drcMuc: null,
          } as const)
  const dap = (mg ?? 0) > 50
  const settle = dap ? ' (d) Mg > 50 ppm: pha DAP 5% trung hòa Mg (HD-NMVA-18), để lắng ≥ 8 giờ.' : ''
  return { ...treatment, moTa: treatment.moTa + settle, phaLoang: treatment.drcMuc !== null, dap }
}

/** Litres of water that bring so many kg from one DRC down to another; 0 where there is nothing to dilute. */
export function nuocPhaLoang(kg: Amount, drcNow: Amount, drcWanted: Amount): Amount {
  if (kg === null || drcNow === null || !drcWanted) return null
  return Math.max(0, (kg * (drcNow - drcWanted)) / drcWanted)
}

/** Kilograms of NH₃ to charge; 0 where the latex has enough. `water`: litres added by dilution. */
export function nh3CanSac(kg: Amount, wanted: Amount, measured: Amount | undefined, water = 0): Amount {
  if (kg === null || wanted === null) return null
  return Math.max(0, (kg * (wanted - (measured ?? 0)) + water * wanted) / 100)
}

/** The amount of a solution of `strength` % that gives `share` % of active matter on the latex. */
export const ddTheoTyLe = (kg: Amount, share: Amount, strength: number): Amount =>
  kg === null || share === null ? null : (kg * share) / strength
/** The share, in %, that an amount of solution gives. */
export const tyLeTuDd = (kg: Amount, amount: Amount, strength: number): Amount =>
  !kg || amount === null ? null : (amount * strength) / kg

/** A decimal point was left out, or a digit. */
const SLIPPED = 5
const A_LITTLE = 5
/** An amount that is far from what the latex needs, in words; '' where it can be, or nobody can say. */
export function farFromNeeded(name: string, unit: string, given: Amount, needed: Amount): string {
  if (given === null || needed === null || Math.abs(given - needed) <= A_LITTLE) return ''
  if (given <= needed * SLIPPED && given >= needed / SLIPPED) return ''
  return `${name} ${fmt(given, 1)} ${unit}, theo tính toán cần ${fmt(needed, 1)} ${unit}`
}

// ---- times

/** "6", "6h30", "630", "06.30" → `HH:MM`; '' for what is no time. */
export function gioChuan(typed: unknown): string {
  const text = String(typed ?? '')
    .toLowerCase()
    .replace(/\s/g, '')
  const [, hours, minutes = ''] = /^(\d{1,2})(?:[:h.](\d{0,2}))?$/.exec(text) ?? /^(\d{1,2})(\d{2})$/.exec(text) ?? []
  if (!hours || +hours > 23 || +minutes > 59) return ''
  return `${hours.padStart(2, '0')}:${minutes.padStart(2, '0')}`
}

/** Minutes since midnight; null for what is no time. */
function phutTuGio(time: string | null | undefined): Amount {
  const [hours, minutes] = gioChuan(time).split(':').map(Number)
  return minutes === undefined ? null : hours! * 60 + minutes
}

/** A duration: 390 → "6 giờ 30". */
export function gioTuPhut(minutes: Amount | undefined): string {
  if (minutes === null || minutes === undefined) return ''
  const whole = Math.round(minutes)
  return `${Math.floor(whole / 60)} giờ ${String(whole % 60).padStart(2, '0')}`
}

const HALF_DAY = 720
const DAY = 1440

/** Minutes from start to end, over midnight where the end comes earlier; null while the machine runs. */
export function cycleLength({ bd, kt }: Cycle): Amount {
  const [from, to] = [phutTuGio(bd), phutTuGio(kt)]
  return from === null || to === null ? null : (to - from + DAY) % DAY
}

/** A centrifuge is cleaned every 2 to 4 hours: so long a cycle is a slip of the pen, and counts for nothing. */
export const isSlip = (cycle: Cycle) => (cycleLength(cycle) ?? 0) > HALF_DAY

/** A machine runs one cycle at a time: this one begins before the one above it has ended. */
export function beginsTooEarly(cycle: Cycle, above?: Cycle) {
  const [from, start] = [phutTuGio(cycle.bd), phutTuGio(above?.bd)]
  if (!above || from === null || start === null || isSlip(above)) return false
  return (from - start + DAY) % DAY < (cycleLength(above) ?? 0)
}

/** Minutes of work (hd) and of cleaning stops between the cycles (vs); n cycles that have ended. */
export function tongMay(cycles: readonly Cycle[] | null | undefined) {
  const total = { hd: 0, vs: 0, n: 0 }
  let offset = 0
  let last: number | undefined
  for (const cycle of cycles ?? []) {
    const [from, to] = [phutTuGio(cycle.bd), phutTuGio(cycle.kt)]
    if (from === null || to === null || isSlip(cycle)) continue
    let start = from + offset
    if (last !== undefined && last - start > HALF_DAY) {
      offset += DAY
      start += DAY
    }
    let end = to + offset
    while (end < start) {
      end += DAY
      offset += DAY
    }
    if (last !== undefined && start > last) total.vs += start - last
    total.hd += end - start
    total.n++
    last = end
  }
  return total
}

// ---- trucks and transfers

const dry = (kg: Amount | undefined, drc: Amount | undefined): Amount => {
  const [mass, percent] = [so(kg), so(drc)]
  return mass === null || percent === null ? null : (mass * percent) / 100
}

/** Received and dry kg of a truck. */
export function _xeTinh({ nhan, can1, can2, drc }: TruckRow): { nhan: Amount; qk: Amount } {
  const received = nhan ?? (can1 == null || can2 == null ? null : can1 - can2)
  return { nhan: received, qk: dry(received, drc) }
}

/** The trucks that were emptied into a feed tank: how many, received kg, dry kg. These are known when every truck has them. */
export function trucksOfTank(trucks: Iterable<TruckRow>, tank: string | number | null | undefined) {
  const poured = [...trucks].filter(({ ho }) => !!ho && String(ho) === String(tank ?? '')).map(_xeTinh)
  const known = poured.map(({ qk }) => qk).filter((qk) => qk !== null)
  return {
    n: poured.length,
    kg: sum(poured.map(({ nhan }) => nhan)),
    qk: known.length && known.length === poured.length ? sum(known) : null,
  }
}

/** What came on trucks together. The mean DRC is that of the tested ones: latex without a test is not without rubber. */
export function truckTotals(trucks: Iterable<TruckRow>) {
  const found = [...trucks].map(_xeTinh)
  const tested = found.filter(({ qk }) => qk !== null)
  const weighed = sum(tested.map(({ nhan }) => nhan))
  const qk = sum(tested.map((truck) => truck.qk))
  return {
    n: found.length,
    kg: sum(found.map(({ nhan }) => nhan)),
    qk,
    drc: weighed > 0 ? (qk / weighed) * 100 : null,
    /** Trucks without a DRC yet. */
    chuaDRC: found.length - tested.length,
  }
}

/** The mass that counts: weighed, else from the litres. */
export function _tcKg({ kg, kgTay, lit, tyTrong }: TransferRow): number {
  return kg ?? kgTay ?? (lit == null ? 0 : Math.round(lit * (tyTrong ?? TY_TRONG)))
}

/** What a day's transfers of a kind make together; `pLau`, `pTm`: active matter of the chemicals on the latex, %. */
export function transferTotals(rows: Iterable<TransferRow>, kind: LatexKind) {
  const own = [...rows].filter(({ loai }) => loai === kind)
  const kg = sum(own.map(_tcKg))
  return {
    kg,
    lit: sum(own.map(({ lit }) => lit)),
    pLau: tyLeTuDd(kg, sum(own.map(({ laurat }) => laurat)), NONG_DO_LAURAT),
    pTm: tyLeTuDd(kg, sum(own.map(({ tmtd }) => tmtd)), NONG_DO_TMTD),
    bon: [...new Set(own.flatMap(({ bonTT }) => bonTT ?? []))].sort((a, b) => Number(a) - Number(b)),
  }
}

/** What the day's transfers brought into a lot, with the day's result of its kind; null without any. */
export function fillOf({ tc, clNgay }: WorkbookDay, { id, loai }: Pick<StorageLot, 'id' | 'loai'>): Fill | null {
  const rows = values(tc).filter(({ loId }) => loId === id)
  if (!rows.length) return null
  const { drc = null, tsc = null } = clNgay?.[loai] ?? {}
  return {
    kg: Math.round(sum(rows.map(_tcKg))),
    lit: Math.round(sum(rows.map(({ lit }) => lit))),
    n: rows.length,
    drc,
    tsc,
  }
}

// ---- storage lots

const until = (day: string | undefined, last?: string) => !last || (isDay(day) && day <= last)
const values = <Value>(map: Record<string, Value> | null | undefined) => Object.values(map ?? {})

/** What a lot received, shipped and holds, up to the end of a day or altogether. */
export function tonLo({ nhap, xuat, xuLy }: Pick<StorageLot, 'nhap' | 'xuat' | 'xuLy'>, last?: string) {
  const total = {
    nhap: sum(Object.entries(nhap ?? {}).map(([day, { kg }]) => (until(day, last) ? kg : 0))),
    xuat: sum(values(xuat).map(({ ngay, kg }) => (until(ngay, last) ? kg : 0))),
    dieuChinh: sum(values(xuLy).map(({ ngay, kgThayDoi }) => (until(ngay, last) ? kgThayDoi : 0))),
  }
  return { ...total, ton: total.nhap + total.dieuChinh - total.xuat }
}

export type StoredResult = LotResult & { id: string }

/** Of two tests of one day the one that was entered later is the newer one, whichever was corrected last. */
export const enteredAt = ({ taoLuc, suaLuc = '' }: LotResult) => taoLuc ?? suaLuc
/** Test results, the latest first. */
export const resultsOf = ({ kn }: Pick<StorageLot, 'kn'>): StoredResult[] =>
  Object.entries(kn ?? {})
    .map(([id, result]) => ({ ...result, id }))
    .sort((a, b) => compare(b.ngay, a.ngay) || compare(enteredAt(b), enteredAt(a)) || compare(b.id, a.id))
const compare = (a = '', b = '') => (a < b ? -1 : +(a > b))
/** Those of its own latex. */
const ownResults = (lot: Pick<StorageLot, 'kn'>) => resultsOf(lot).filter(({ cuaLoKhac }) => !cuaLoKhac)

const measured = (result: LotResult) => (Object.keys(TEN_CT) as Indicator[]).some((key) => so(result[key]) !== null)

/** The latest test that measured something. */
const knGanNhat = (lot: Pick<StorageLot, 'kn'>): StoredResult | null => ownResults(lot).find(measured) ?? null

/** '' for a lot that does not say when its first latex came. */
export const firstDayOf = ({ ngayBatDau, nhap }: Pick<StorageLot, 'ngayBatDau' | 'nhap'>) =>
  [ngayBatDau, ...Object.keys(nhap ?? {})].filter((day) => isDay(day)).sort()[0] ?? ''

/** All that came into a lot, in kg. */
export const receivedBy = ({ nhap, xuLy }: Pick<StorageLot, 'nhap' | 'xuLy'>) =>
  sum(values(nhap).map(({ kg }) => kg)) + sum(values(xuLy).map(({ kgThayDoi }) => Math.max(0, kgThayDoi ?? 0)))

type Filling = Pick<StorageLot, 'nhap' | 'xuLy' | 'mauQLCL' | 'tested'>
/**
 * Has other latex joined what this sample was taken from? Then it tells nothing of the tank any more. `pkn`: its number at the
 * quality laboratory, which may have prepared it days later.
 */
export function hasJoined(lot: Filling, { id = '', ngay, pkn }: Pick<StoredResult, 'ngay' | 'pkn'> & { id?: string }) {
  const [sample, sent] = Object.entries(lot.mauQLCL ?? {}).find(([, one]) => !!pkn && one.pkn === pkn) ?? []
  const taken = sent?.ngay && sent.ngay < ngay ? sent.ngay : ngay
  const held = lot.tested?.[sample ?? id] ?? Infinity
  return Object.keys(lot.nhap ?? {}).some((day) => day > taken) || receivedBy(lot) > held * CORRECTED
}

/**
 * What the tests say of the lot's export condition; null without a test. Of each indicator the newest reading counts: a
 * test of ammonia alone says nothing new of the rest. `test` is the latest one, or the latest of those that fail.
 */
export function exportCheck(lot: Filling & Pick<StorageLot, 'kn' | 'loai'>, limits: LimitSet = conditionOf(lot.loai)) {
  const tests = ownResults(lot).map((test) => ({
    test,
    values: { ...test, non: nonRubber(test) } as Indicators,
    isOld: hasJoined(lot, test),
  }))
  const latest = knGanNhat(lot)
  if (!latest) return null
  const newest: Indicators = {}
  const missing: string[] = []
  const failing = new Set<StoredResult>()
  for (const key of Object.keys(limits) as Indicator[]) {
    const found = tests.find(({ values }) => so(values[key]) !== null)
    if (!found || found.isOld) missing.push(TEN_CT[key])
    if (!found) continue
    newest[key] = found.values[key]
    if (datCT(newest[key], limits[key]) === false) failing.add(found.test)
  }
  return {
    test: tests.find(({ test }) => failing.has(test))?.test ?? latest,
    verdict: kiemBo(newest, limits),
    /** Names of what no test has measured since the last latex came in. */
    thieu: missing,
    /** Nothing at all was measured since. */
    isOld: tests.every(({ test, isOld }) => isOld || !measured(test)),
  }
}

/** DRC by the latest test, else by the fills; null when neither is known. */
export function drcLo(lot: Pick<StorageLot, 'kn' | 'nhap'>, last?: string): Amount {
  const tested = ownResults(lot).find(({ ngay, drc }) => so(drc) !== null && until(ngay, last))
  if (tested) return so(tested.drc)
  const fills = Object.entries(lot.nhap ?? {}).flatMap(([day, { kg, drc }]) =>
    until(day, last) && kg > 0 && so(drc) !== null ? [{ kg, drc: so(drc)! }] : [],
  )
  return fills.length ? sum(fills.map(({ kg, drc }) => kg * drc)) / sum(fills.map(({ kg }) => kg)) : null
}

/** A tank's lot that is not finished. */
export const openLot = <Lot extends Pick<StorageLot, 'bon' | 'status' | 'ngayBatDau' | 'lan'>>(
  lots: readonly Lot[],
  tank: number | string | null | undefined,
): Lot | undefined =>
  lots
    .filter(({ bon, status }) => String(bon) === String(tank ?? '') && status !== 'het')
    .sort((a, b) => compare(b.ngayBatDau, a.ngayBatDau) || b.lan - a.lan)[0]

/** The days of a lot's fills, averaged by their mass; '' without fills. */
export function ngaySinhNhat(received: StorageLot['nhap']): string {
  const fills = Object.entries(received ?? {}).filter(([day, { kg }]) => isDay(day) && kg > 0)
  const first = fills.map(([day]) => day).sort()[0]
  if (!first) return ''
  const weight = sum(fills.map(([, { kg }]) => kg))
  return addDays(first, Math.round(sum(fills.map(([day, { kg }]) => daysBetween(first, day) * kg)) / weight))
}

const WEEK = 7
/**
 * Checks fall on every seventh day after the birthday. One that came some days early or late stands for the nearest.
 */
function kyKiemKeTiep(birthday: string, lastTest?: string | null): string {
  if (!birthday) return ''
  const done = lastTest ? Math.round(daysBetween(birthday, lastTest) / WEEK) : 0
  return addDays(birthday, (Math.max(0, done) + 1) * WEEK)
}

/** Birthday, next check, whether it is late, age in days. */
export function checkState(lot: StorageLot, today: string) {
  const sn = ngaySinhNhat(lot.nhap)
  const waits = !sn || lot.status === 'nap' || lot.status === 'het'
  const nextDue = waits ? '' : kyKiemKeTiep(sn, knGanNhat(lot)?.ngay)
  return { sn, ke: nextDue, tre: !!nextDue && today > nextDue, tuoi: sn ? daysBetween(sn, today) : null }
}

// ---- the balance of the centrifuges, in dry kg

export type DaysByDate = Readonly<Record<string, WorkbookDay | null | undefined>>
type PerKind = Record<LatexKind, number>

export interface BalanceRow {
  ngay: string
  soHo: number
  kgNL: number
  qkNL: number
  /** Feed tanks whose dry kg nobody knows. */
  hoThieuQk: number
  kg: PerKind
  qk: PerKind
  drc: Record<LatexKind, Amount>
  /** Kinds without a DRC of the day. */
  thieuDRC: LatexKind[]
  qkLatex: number
  qkSkim: number
  qkDong: number
  qkTP: number
  /** Null, as the rates, while something is missing: latex in process, or without a DRC yet, is no loss. */
  chenh: Amount
  thuHoi: Amount
  thuHoiLatex: Amount
}
/** Difference and rates are those of the complete days. */
export type BalanceTotal = Omit<BalanceRow, 'ngay' | 'hoThieuQk' | 'qk' | 'drc' | 'thieuDRC'>
/** The day cannot be balanced yet. */
export const isOpen = ({ chenh }: BalanceRow) => chenh === null

const share = (part: number, whole: number): Amount => (whole ? (part / whole) * 100 : null)
const outcome = ({ qkNL, qkLatex, qkTP }: Pick<BalanceRow, 'qkNL' | 'qkLatex' | 'qkTP'>) => ({
  chenh: qkNL - qkTP,
  thuHoi: share(qkTP, qkNL),
  thuHoiLatex: share(qkLatex, qkNL),
})
const unknown = { chenh: null, thuHoi: null, thuHoiLatex: null }
const received = (entry: ByProduct | undefined) => dry(entry?.nKg, entry?.nDrc) ?? 0

/** Latex and dry kg of a feed tank, from what was typed, its trucks, or its DRC. */
export function feedMass({ hoSo, kgMu, qkMu, tl }: FeedBatch, trucks: Iterable<TruckRow>) {
  const poured = trucksOfTank(trucks, hoSo)
  const kg = kgMu ?? (poured.n ? poured.kg : null)
  return { kg, qk: qkMu ?? poured.qk ?? dry(kg, tl?.drc), trucks: poured }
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
    for (const row of values(day?.tc)) kg[row.loai === 'LA' ? 'LA' : 'HA'] += _tcKg(row)
    const drc = { HA: so(day?.clNgay?.HA?.drc), LA: so(day?.clNgay?.LA?.drc) }
    const qk: PerKind = { HA: dry(kg.HA, drc.HA) ?? 0, LA: dry(kg.LA, drc.LA) ?? 0 }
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
