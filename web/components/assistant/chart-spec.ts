// What a chart in an answer holds, whatever the model wrote, and the scale of its values.
import { readNumber, round, showNumber } from '#utils/numbers'

export type ChartKind = 'cot' | 'cot_ngang' | 'duong'
/** `cot`: bars, `cot_ngang`: a ranking, `duong`: lines. */
const KINDS: readonly unknown[] = ['cot', 'cot_ngang', 'duong'] satisfies ChartKind[]
const MAX_LABELS = 60
/** Colours of the series, in this order: the suite's, and two more. As they stand: the image has no style sheet. */
const COLOURS = ['#1b7f49', '#2f6fb7', '#c77700', '#8a4fb0', '#b23a48', '#5b6b62', '#0f8b8d', '#7a5c2e']

export interface Series {
  name: string
  /** One value for each label; null where there is none. */
  values: (number | null)[]
  colour: string
}
export interface ChartData {
  kind: ChartKind
  title: string
  unit: string
  labels: string[]
  series: Series[]
}

const text = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? String(value) : '')
const isRecord = (value: unknown): value is Record<string, unknown> =>
  !!value && typeof value === 'object' && !Array.isArray(value)

/** Fails, in words for the person, where there is nothing to draw. */
export function readChart(spec: unknown): ChartData {
  if (!isRecord(spec)) throw new Error('không đọc được dữ liệu biểu đồ')
  const labels = (Array.isArray(spec.nhan) ? spec.nhan : []).slice(0, MAX_LABELS).map(text)
  const series = (Array.isArray(spec.day) ? (spec.day as unknown[]) : [])
    .filter((one): one is { ten?: unknown; so: unknown[] } => isRecord(one) && Array.isArray(one.so))
    .slice(0, COLOURS.length)
    .map(({ ten, so }, at) => ({
      name: text(ten) || `Dãy ${at + 1}`,
      values: labels.map((_, label) => readNumber(so[label])),
      colour: COLOURS[at]!,
    }))
  if (!labels.length || !series.length) throw new Error('biểu đồ thiếu nhãn hoặc số liệu')
  const kind = KINDS.includes(spec.loai) ? (spec.loai as ChartKind) : 'cot'
  return { kind, title: text(spec.tieuDe), unit: text(spec.donVi), labels, series }
}

/** The next of 1, 2, 2.5 and 5 with its zeros. */
export function buocDep(rough: number) {
  if (!(rough > 0) || !Number.isFinite(rough)) return 0
  const unit = 10 ** Math.floor(Math.log10(rough))
  return ([1, 2, 2.5, 5, 10].find((nice) => nice * unit >= rough * 0.999999) ?? 10) * unit
}

/** From where to where the axis of the values runs, with its ticks. Bars stand on 0; a narrow band of lines need not. */
export function axisScale(least: number, most: number, isLine: boolean) {
  const max = most > least ? most : least + 1
  const lifted = isLine && least > 0 && max - least < max / 2
  const start = lifted ? least : Math.min(0, least)
  const end = Math.max(0, max)
  const step = buocDep((end - start) / 4) || 1
  const steps = (value: number) => round(value / step, 6) // 0.3 / 0.1 is not quite 3
  const lo = Math.floor(steps(start)) * step
  const top = Math.ceil(steps(end)) * step
  const hi = top > lo ? top : lo + step
  const ticks: number[] = []
  for (let tick = lo; tick <= hi + step / 2; tick += step) ticks.push(round(tick, 6))
  return { lo, hi, ticks }
}

/** "1.234,56": at most two decimals. */
export const soDu = (value: number) => showNumber(round(value, 2))

/** Beside bars and ticks, where little room is: "1,2 tr", "350k", "12.345". */
export function shortNumber(value: number) {
  const size = Math.abs(value)
  if (size >= 1e9) return `${showNumber(round(value / 1e9, 1))} tỷ`
  if (size >= 1e6) return `${showNumber(round(value / 1e6, 1))} tr`
  if (size >= 1e5) return `${showNumber(round(value / 1e3))}k`
  return showNumber(round(value, size < 10 ? 2 : size < 1000 ? 1 : 0))
}
