// Every reading of a period that broke a limit or came close to it, by station and parameter, and its episodes.
import { PARAM_KEYS, type ParamKey, type ReadingDay } from '#records/environment'
import { EP_GAP_MIN } from '#moitruong/constants'
import { flatten, type Judge, plausible, tsMs } from './limits'

export interface Hit {
  ts: string
  v: number
}

export interface SummaryItem {
  /** `s|station|parameter|kind` */
  key: string
  tag: string
  param: ParamKey
  kind: 'exceed' | 'prealarm'
  hits: Hit[]
  count: number
  worst: Hit
  /** Hits below the lower limit. */
  under: number
  last: Hit
}

export function buildSummary(docs: readonly ReadingDay[], judge: Judge): SummaryItem[] {
  const items: SummaryItem[] = []
  const byTag = [...flatten(docs)].sort(([a], [b]) => (a < b ? -1 : 1))
  for (const [tag, readings] of byTag)
    for (const param of PARAM_KEYS) {
      const limit = judge.THRESHOLDS[param]
      if (!limit) continue
      const { min, max } = limit
      const hits: Record<SummaryItem['kind'], Hit[]> = { exceed: [], prealarm: [] }
      for (const { ts, [param]: v } of readings) {
        if (v === null || !plausible(param, v)) continue
        if (judge.evalParam(param, v) === 'bad') hits.exceed.push({ ts, v })
        else if (judge.preAlarm(param, v)) hits.prealarm.push({ ts, v })
      }
      for (const kind of ['exceed', 'prealarm'] as const) {
        const own = hits[kind]
        if (!own.length) continue
        const score = ({ v }: Hit) => (kind === 'prealarm' || (max !== null && v > max) ? v : -v)
        items.push({
          key: `s|${tag}|${param}|${kind}`,
          tag,
          param,
          kind,
          hits: own,
          count: own.length,
          worst: own.reduce((worst, hit) => (score(hit) > score(worst) ? hit : worst)),
          under: min === null ? 0 : own.filter(({ v }) => v < min).length,
          last: own.at(-1)!,
        })
      }
    }
  return items
}

export interface Episode {
  start: string
  end: string
  from: number
  to: number
  n: number
  mx: number
  mn: number
  /** Minutes; a single hit counts as one. */
  dur: number
}

export function episodes(hits: readonly Hit[]): Episode[] {
  const all: Episode[] = []
  for (const { ts, v } of hits) {
    const at = tsMs(ts)
    const now = all.at(-1)
    if (now && at - now.to <= EP_GAP_MIN * 60_000) {
      const dur = (at - now.from) / 60_000 + 1
      Object.assign(now, { end: ts, to: at, n: now.n + 1, mx: Math.max(now.mx, v), mn: Math.min(now.mn, v), dur })
    } else all.push({ start: ts, end: ts, from: at, to: at, n: 1, mx: v, mn: v, dur: 1 })
  }
  return all
}
