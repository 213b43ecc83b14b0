// Is a device still right between two calibrations? Each reading of a control sample is judged by the sample's mean and
// deviation, and the last five readings together.
import type { ControlReading, ControlSample, ControlSheet, ControlSnapshot } from '#records/laboratory-registers'
import { showDay, today } from '#utils/dates'
import { round, showNumber } from '#utils/numbers'
import { readingsInOrder } from '#chatluong/frame/core/readings'

export const USUAL_STEP = 0.1

type Sample = Partial<Pick<ControlSample, 'mean' | 'S' | 'buoc' | 'u' | 'shc'>>
const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)

export const displayStep = ({ buoc }: Sample) => (buoc && buoc > 0 ? buoc : USUAL_STEP)
const decimalsOf = (step: number) => String(step).split('.')[1]?.length ?? 0
export const toStep = (value: number, step: number) => round(round(value / step) * step, decimalsOf(step))
/** With as many decimals as the step has. */
export const showValue = (value: number | null | undefined, sample: Sample) =>
  isNumber(value) ? showNumber(value, decimalsOf(displayStep(sample))) : ''

export interface ControlLimits {
  mean: number
  /** Mean ± one deviation, and ± two. */
  low: number
  high: number
  min: number
  max: number
  u: number
  shc: number
}
/** None without a mean and a deviation. */
export function controlLimits(sample: Sample): ControlLimits | undefined {
  const { mean, S, u, shc } = sample
  if (!isNumber(mean) || !isNumber(S) || S <= 0) return undefined
  const at = (times: number) => toStep(mean + times * S, displayStep(sample))
  return {
    mean: at(0),
    low: at(-1),
    high: at(1),
    min: at(-2),
    max: at(2),
    u: isNumber(u) && u > 0 ? u : 0,
    shc: isNumber(shc) ? shc : 0,
  }
}

/** 48.2 + 0.3 is a trifle more than 48.5 for a computer. */
const ROUNDING = 1e-9
const within = (value: number, from: number, to: number) => value >= from - ROUNDING && value <= to + ROUNDING

export type Conclusion = { ma: '' | 'dat' | 'canhbao' | 'khongdat'; chu: string }

export function conclude(value: unknown, sample: Sample): Conclusion {
  const limits = controlLimits(sample)
  if (!limits || !isNumber(value)) return { ma: '', chu: '' }
  const { low, high, min, max, u } = limits
  if (within(value, low + u, high - u)) return { ma: 'dat', chu: 'Tiếp tục sử dụng' }
  if (within(value, min + u, max - u)) return { ma: 'canhbao', chu: 'Tiếp tục sử dụng, báo nhân viên bảo trì' }
  return { ma: 'khongdat', chu: 'NGỪNG SỬ DỤNG, báo nhân viên bảo trì' }
}

/** "Po" by its key, or as a word of its own in the name. */
export const isPlasticity = ({ chiTieu, chiTieuTen = '' }: Partial<ControlSnapshot>) =>
  chiTieu === 'Po' || /(^|[^a-z])(po|p0|p₀)(?![a-z])/i.test(chiTieuTen)

/** The indicator by which the frequency of controls is counted, of a sample's name; '' for all but two. */
export function controlledBy(name = '') {
  if (isPlasticity({ chiTieuTen: name })) return 'Po'
  return /mooney/i.test(name) || /\bML\b/.test(name) ? 'ML' : '' // "50 ml" is a volume
}

export interface RunRule {
  ma: '5-cung-phia' | '4-tren-5' | '5-ngau-nhien'
  muc: 'do' | 'vang'
  chu: string
}

/** What the last five readings say together; `readings` in the order of time. */
export function runRules(readings: readonly Pick<ControlReading, 'giaTri'>[], ts: ControlSnapshot): RunRule[] {
  const limits = controlLimits(ts)
  const last = readings.slice(-5)
  if (!limits || last.length < 5) return []
  const { low, high, u } = limits
  const sides = last.map(({ giaTri }) => (giaTri > high - u + ROUNDING ? 1 : giaTri < low + u - ROUNDING ? -1 : 0))
  const outside = sides.filter(Boolean).length
  const together = outside === 5 && sides.every((side) => side === sides[0])
  const rules: RunRule[] = []
  if (together)
    rules.push({
      ma: '5-cung-phia',
      muc: 'do',
      chu: '5 ngày liên tục lệch về cùng một phía ngoài ±SD — hiệu chuẩn lại máy',
    })
  if (outside >= 4 && !isPlasticity(ts))
    rules.push({
      ma: '4-tren-5',
      muc: 'do',
      chu: `${outside}/5 ngày gần nhất nằm ngoài ±SD — kiểm tra lại mẫu kiểm soát và hiệu chuẩn lại máy`,
    })
  if (outside === 5 && !together)
    rules.push({
      ma: '5-ngau-nhien',
      muc: 'vang',
      chu: '5 ngày ngoài ±SD nhưng ngẫu nhiên hai phía — theo thủ tục vẫn dùng tiếp, nhưng nên theo dõi sát',
    })
  return rules
}

/** Readings are ordered by it. */
export const dayOf = ({ ngay }: ControlReading) => ngay

export interface JudgedControl {
  d: ControlReading
  i: number
  kl: Conclusion
  vp: RunRule[]
}
export function judgedControls({ dongDo, ts }: Pick<ControlSheet, 'dongDo' | 'ts'>): JudgedControl[] {
  const readings = readingsInOrder(dongDo, dayOf)
  return readings.map((d, i) => ({ d, i, kl: conclude(d.giaTri, ts), vp: runRules(readings.slice(0, i + 1), ts) }))
}

export const warningCounts = (readings: readonly JudgedControl[]) => ({
  do: readings.filter(({ kl }) => kl.ma === 'khongdat').length,
  vang: readings.filter(({ kl }) => kl.ma === 'canhbao').length,
  chuoi: readings.filter(({ vp }) => vp.some(({ muc }) => muc === 'do')).length,
})

/** The period ends with its last day. */
export const controlEnded = ({ ts }: Pick<ControlSheet, 'ts'>, today: string) => !!ts.hanDung && ts.hanDung < today

const conditionsOf = (ts: ControlSnapshot) =>
  JSON.stringify([ts.tbTheoDoiId || '', ts.hanDung || '', controlLimits(ts) ?? '', isPlasticity(ts)])
/**
 * Has the sample another standard, another last day or other limits by now? An open sheet keeps those with which it began, so
 * that a new one takes its place. `now`: what that one copies.
 */
export const controlOutdated = ({ ts }: Pick<ControlSheet, 'ts'>, now: ControlSnapshot) =>
  conditionsOf(ts) !== conditionsOf(now)

export const begunAt = ({ ngayBatDau, createdAt }: ControlSheet) => `${ngayBatDau} ${createdAt ?? ''}`

/** Has a later sheet of the device with the same sample taken its place? */
export const controlFollowed = (sheet: ControlSheet, sheets: readonly ControlSheet[]) =>
  sheets.some(
    (other) =>
      other.thietBiId === sheet.thietBiId && other.ts?.mauId === sheet.ts.mauId && begunAt(other) > begunAt(sheet),
  )

/** The sheet's last day; one that gave way to another before the sample's ended with its last reading. */
export function controlUntil(sheet: ControlSheet, sheets: readonly ControlSheet[]) {
  if (!controlFollowed(sheet, sheets)) return sheet.ts.hanDung
  return sheet.dongDo.reduce((last, { ngay }) => (ngay > last ? ngay : last), sheet.ngayBatDau)
}

/** "KS-20260601-ML01": a label, no key. */
export const controlCode = (day: string, device: string) => `KS-${day.replaceAll('-', '')}-${device.replace(/\W/g, '')}`

export function snapshotOf(sample: ControlSample & { id: string }): ControlSnapshot {
  const { id, maMau, chiTieu, mean, S } = sample
  const { shc = 0, u = 0 } = controlLimits(sample) ?? {}
  return {
    mauId: id,
    maMau,
    // Older samples lack some of these.
    chiTieuTen: sample.chiTieuTen || '',
    ...(chiTieu && { chiTieu }),
    donVi: sample.donVi || '',
    buoc: displayStep(sample),
    hanDung: sample.hanDung || '',
    mean,
    S,
    shc,
    u,
    tbTheoDoiId: sample.tbTheoDoiId || '',
  }
}

export const correctedValue = (read: number, ts: ControlSnapshot) => round(read + (ts.shc || 0), 6)

/** Why a reading cannot go on the sheet. */
export function controlRefusal(
  sheet: ControlSheet,
  reading: ControlReading,
): [message: string, kind: 'warning' | 'error'] | undefined {
  const { ngay, giaTri, xuLy } = reading
  const { hanDung } = sheet.ts
  const day = showDay(ngay)
  if (!ngay) return ['Chọn ngày', 'warning']
  if (!isNumber(giaTri)) return ['Nhập số liệu đo được', 'warning']
  if (ngay > today()) return [`Ngày ${day} chưa tới — chỉ ghi số đã đo`, 'warning']
  if (hanDung && ngay > hanDung)
    return [
      `Ngày ${day} đã quá hạn sử dụng của mẫu (${showDay(hanDung)}) — số liệu này không dùng để kết luận được`,
      'error',
    ]
  if (ngay < sheet.ngayBatDau)
    return [`Ngày ${day} trước ngày bắt đầu kiểm soát (${showDay(sheet.ngayBatDau)})`, 'warning']
  if (sheet.dongDo.some((one) => one.ngay === ngay))
    return [`Đã có số liệu ngày ${day} — xóa dòng cũ nếu muốn nhập lại`, 'warning']
  const rules = runRules(readingsInOrder([...sheet.dongDo, reading], dayOf), sheet.ts)
  const serious = conclude(giaTri, sheet.ts).ma === 'khongdat' || rules.some(({ muc }) => muc === 'do')
  if (serious && !xuLy) return ['Phải ngừng sử dụng hoặc vi phạm chuỗi — ghi rõ đã xử lý thế nào', 'warning']
}
