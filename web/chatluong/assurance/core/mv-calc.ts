// The statistics behind the validation of test methods: precision after ISO 5725-2, uncertainty after ISO 21748, with the
// laboratory's own conventions. Nothing here shows, stores or reads anything.
import { publish } from '#utils/modules'

/** Not the rounded 2,8. */
export const LIMIT_FACTOR = 2 * Math.SQRT2

type Results = readonly unknown[]
const numbersIn = (list: Results) =>
  list.filter((one): one is number => typeof one === 'number' && Number.isFinite(one))
const total = (list: readonly number[]) => list.reduce((sum, one) => sum + one, 0)
const numberOf = (value: unknown) =>
  value === null || value === undefined || value === '' ? Number.NaN : Number(value)

/** Mean. */
export function mean(list: Results) {
  const numbers = numbersIn(list)
  return numbers.length ? total(numbers) / numbers.length : Number.NaN
}

/** The computer's own error: three times 0,1 has a mean of 0,10000000000000002. */
const NOISE = 1e-12

/** Standard deviation of a sample. */
function sampleDeviation(list: Results) {
  const numbers = numbersIn(list)
  if (numbers.length < 2) return Number.NaN
  const middle = mean(numbers)
  const spread = Math.sqrt(total(numbers.map((one) => (one - middle) ** 2)) / (numbers.length - 1))
  return spread > NOISE * Math.abs(middle) ? spread : 0
}

// ---- special functions

const LANCZOS = [
  76.18009172947146, -86.5053203294167, 24.01409824083091, -1.231739572450155, 0.1208650973866179e-2,
  -0.5395239384953e-5,
]

function lnGamma(x: number) {
  const shifted = x + 5.5
  const series = LANCZOS.reduce((sum, one, at) => sum + one / (x + at + 1), 1.000000000190015)
  return -(shifted - (x + 0.5) * Math.log(shifted)) + Math.log((Math.sqrt(2 * Math.PI) * series) / x)
}

const TINY = 1e-300
const notZero = (value: number) => (Math.abs(value) < TINY ? TINY : value)

/** Continued fraction of the incomplete beta function. */
function betaFraction(a: number, b: number, x: number) {
  let c = 1
  let d = 1 / notZero(1 - ((a + b) * x) / (a + 1))
  let value = d
  for (let m = 1; m <= 300; m++) {
    const even = (m * (b - m) * x) / ((a + 2 * m - 1) * (a + 2 * m))
    d = 1 / notZero(1 + even * d)
    c = notZero(1 + even / c)
    value *= d * c
    const odd = (-(a + m) * (a + b + m) * x) / ((a + 2 * m) * (a + 2 * m + 1))
    d = 1 / notZero(1 + odd * d)
    c = notZero(1 + odd / c)
    value *= d * c
    if (Math.abs(d * c - 1) < 1e-15) break
  }
  return value
}

function incompleteBeta(x: number, a: number, b: number) {
  if (x <= 0) return 0
  if (x >= 1) return 1
  const front = Math.exp(lnGamma(a + b) - lnGamma(a) - lnGamma(b) + a * Math.log(x) + b * Math.log(1 - x))
  return x < (a + 1) / (a + b + 2) ? (front * betaFraction(a, b, x)) / a : 1 - (front * betaFraction(b, a, 1 - x)) / b
}

/** Where a rising function reaches a level. */
function bisect(of: (x: number) => number, level: number) {
  let [low, high] = [0, 1e7]
  for (let turn = 0; turn < 200; turn++) {
    const middle = (low + high) / 2
    if (of(middle) < level) low = middle
    else high = middle
  }
  return (low + high) / 2
}

/** Two-tailed inverse of Student's t. */
export const inverseT = (probability: number, df: number) =>
  bisect((t) => -incompleteBeta(df / (df + t * t), df / 2, 0.5), -probability)

/** x with P(F ≤ x) = q. */
export const inverseF = (q: number, d1: number, d2: number) =>
  bisect((x) => incompleteBeta((d1 * x) / (d1 * x + d2), d1 / 2, d2 / 2), q)

// ---- critical values

export function grubbsTra(p: number, alpha: number) {
  if (!(p >= 3)) return Number.NaN
  const t2 = inverseT(alpha / p, p - 2) ** 2
  return ((p - 1) / Math.sqrt(p)) * Math.sqrt(t2 / (p - 2 + t2))
}

export function cochranTra(p: number, n: number, alpha: number) {
  if (!(p >= 2 && n >= 2)) return Number.NaN
  return 1 / (1 + (p - 1) / inverseF(1 - alpha / p, n - 1, (p - 1) * (n - 1)))
}

// ---- precision of one grade

export type ResultVerdict = 'Đạt' | '*' | 'số lạc' | 'Không đạt' | '—'
const limits = ['r', 'rPct', 'R', 'RPct'] as const
type Limit = (typeof limits)[number]
export type PrecisionLimits = Partial<Record<Limit, unknown>>

/** How many results he has, their mean and standard deviation. */
export interface Analyst {
  n: number
  tb: number
  s: number
}
/**
 * Limits of repeatability (`r`) and reproducibility (`R`), also in percent of the mean `m`. `tra` (`tra5`) and `tra1` are the
 * critical values at 5 % and 1 %, `danhGia` the verdicts.
 */
export interface Precision extends Record<Limit, number> {
  grubbs: { Gp: number; Gp1: number; tra5: number; tra1: number; danhGia: ResultVerdict }
  cochran: { C: number; n: number; tra: number; tra1: number; danhGia: ResultVerdict }
  T: Record<'T1' | 'T2' | 'T3' | 'T4' | 'T5', number>
  /** Variances: of repeated results, between analysts, and of both together. */
  s2r: number
  s2L: number
  s2R: number
  /** The variance between analysts came out negative, and counts as 0. */
  s2Lam: boolean
  m: number
  sr: number
  sR: number
  danhGia: Record<Limit, ResultVerdict>
}
/** `p` analysts (`knv`) have results; `loi` says why nothing can be reckoned. */
export type PrecisionResult = { p: number; knv: Analyst[]; loi?: undefined } & Precision
export type NoPrecision = { p: number; knv: Analyst[]; loi: string }

function grubbs(means: readonly number[]): Precision['grubbs'] {
  const middle = mean(means)
  const spread = sampleDeviation(means)
  const Gp = (Math.max(...means) - middle) / spread
  const Gp1 = (middle - Math.min(...means)) / spread
  const limit5 = grubbsTra(means.length, 0.05)
  const tra1 = grubbsTra(means.length, 0.01)
  const g = Math.max(Gp, Gp1)
  const judge = (): ResultVerdict => {
    if (!spread || Number.isNaN(limit5)) return '—'
    return g < limit5 ? 'Đạt' : g < tra1 ? '*' : 'số lạc'
  }
  return { Gp, Gp1, tra5: limit5, tra1, danhGia: judge() }
}

/** The count of results that most analysts have; of equally frequent ones the smallest. */
function usualCount(analysts: readonly Analyst[]) {
  const often = new Map<number, number>()
  for (const { n } of analysts) often.set(n, (often.get(n) ?? 0) + 1)
  return [...often].sort(([n, times], [other, otherTimes]) => otherTimes - times || n - other)[0]![0]
}

function cochran(analysts: readonly Analyst[], fixed: unknown): Precision['cochran'] {
  const variances = analysts.filter(({ s }) => !Number.isNaN(s)).map(({ s }) => s * s)
  const sum = total(variances)
  const C = sum ? Math.max(...variances) / sum : Number.NaN
  const n = usualCount(analysts)
  const given = numberOf(fixed)
  const limit = Number.isFinite(given) ? given : cochranTra(analysts.length, n, 0.05)
  const limit1 = cochranTra(analysts.length, n, 0.01)
  const judge = (): ResultVerdict => {
    if (Number.isNaN(C) || Number.isNaN(limit)) return '—'
    if (C <= limit) return 'Đạt'
    if (Number.isNaN(limit1)) return '—'
    return C <= limit1 ? '*' : 'số lạc'
  }
  return { C, n, tra: limit, tra1: limit1, danhGia: judge() }
}

/** `sets`: the results of each analyst. */
export function tinhDoChum(
  sets: readonly Results[],
  allowed: PrecisionLimits = {},
  options: { cochranTra?: unknown } = {},
): PrecisionResult | NoPrecision {
  const knv = sets
    .map(numbersIn)
    .filter(({ length }) => length)
    .map((numbers) => ({ n: numbers.length, tb: mean(numbers), s: sampleDeviation(numbers) }))
  const p = knv.length
  if (p < 2) return { p, knv, loi: 'Cần ít nhất 2 kiểm nghiệm viên có số liệu' }
  const T1 = total(knv.map((one) => one.n * one.tb))
  const T2 = total(knv.map((one) => one.n * one.tb ** 2))
  const T3 = total(knv.map(({ n }) => n))
  const T4 = total(knv.map(({ n }) => n * n))
  const T5 = total(knv.map(({ n, s }) => (n < 2 ? 0 : (n - 1) * s * s)))
  const s2r = T5 / (T3 - p)
  const ofMeans = sampleDeviation(knv.map((one) => one.tb)) && (T2 * T3 - T1 ** 2) / (T3 * (p - 1))
  const between = ((ofMeans - s2r) * T3 * (p - 1)) / (T3 ** 2 - T4)
  const s2Lam = between < 0
  const s2L = s2Lam ? 0 : between
  const s2R = s2r + s2L
  const m = T1 / T3
  const sr = Math.sqrt(s2r)
  const sR = Math.sqrt(s2R)
  const found = {
    r: LIMIT_FACTOR * sr,
    rPct: ((LIMIT_FACTOR * sr) / m) * 100,
    R: LIMIT_FACTOR * sR,
    RPct: ((LIMIT_FACTOR * sR) / m) * 100,
  }
  const judge = (key: Limit): ResultVerdict => {
    const limit = numberOf(allowed[key])
    return Number.isFinite(limit) ? (limit > found[key] ? 'Đạt' : 'Không đạt') : '—'
  }
  return {
    p,
    knv,
    grubbs: grubbs(knv.map((one) => one.tb)),
    cochran: cochran(knv, options.cochranTra),
    T: { T1, T2, T3, T4, T5 },
    s2r,
    s2L,
    s2R,
    s2Lam,
    m,
    sr,
    sR,
    ...found,
    danhGia: { r: judge('r'), rPct: judge('rPct'), R: judge('R'), RPct: judge('RPct') },
  }
}

// ---- uncertainty

export interface UncertaintyInput {
  /** Published precision, with its results per laboratory and laboratories. */
  SR?: unknown
  Sr?: unknown
  n?: unknown
  p?: unknown
  /** Assigned value of the proficiency test, and the laboratory's own result. */
  ganDinh?: unknown
  ptn?: unknown
  /** The bias, in place of the two. */
  d?: unknown
}
export interface Uncertainty {
  /** The bias, and how uncertain it is. */
  d: number
  uDelta: number
  /** Combined, and expanded: twice as much. */
  uc: number
  U: number
  biasPct: number | null
  /** Below the root of `uDelta` stood a negative number, which counts as 0. */
  amTrongCan: boolean
  loi?: undefined
}

export function tinhU(given: UncertaintyInput): Uncertainty | { loi: string } {
  const [SR, Sr, n, p] = [given.SR, given.Sr, given.n, given.p].map(numberOf) as [number, number, number, number]
  const assigned = numberOf(given.ganDinh)
  const own = numberOf(given.d)
  const d = Number.isNaN(own) ? assigned - numberOf(given.ptn) : own
  if (![SR, Sr, n, p, d].every(Number.isFinite) || n <= 0 || p <= 0) return { loi: 'Thiếu SR, Sr, n, p hoặc độ chệch' }
  const radicand = SR ** 2 - (1 - 1 / n) * Sr ** 2
  const uDelta = Math.sqrt(Math.max(0, radicand) / p)
  const uc = Math.sqrt(SR ** 2 + uDelta ** 2 + d ** 2)
  const biasPct = Number.isFinite(assigned) && assigned ? (d / assigned) * 100 : null
  return { d, uDelta, uc, U: 2 * uc, biasPct, amTrongCan: radicand < 0 }
}

// ---- cells pasted from a spreadsheet

export type PastedCell = number | string | null

function cellOf(text: string): PastedCell {
  if (!text) return null
  let plain = text
  if (/^-?\d{1,3}(\.\d{3})+,\d+$/.test(text) || /^-?\d{1,3}(\.\d{3}){2,}$/.test(text))
    plain = text.replaceAll('.', '').replace(',', '.')
  else if (/^-?\d+,\d+$/.test(text)) plain = text.replace(',', '.')
  const number = Number(plain)
  return Number.isFinite(number) ? number : text
}

export const docDan = (text: string): PastedCell[][] =>
  text
    .replaceAll('\r', '')
    .split('\n')
    .filter((line) => line.trim())
    .map((line) => line.split('\t').map((cell) => cellOf(cell.trim())))

export const QlclMvCalc = {
  tb: mean,
  dlc: sampleDeviation,
  ibeta: incompleteBeta,
  tinv: inverseT,
  finv: inverseF,
  grubbsTra,
  cochranTra,
  tinhDoChum,
  tinhU,
  docDan,
  K: LIMIT_FACTOR,
}
publish({ QlclMvCalc })
