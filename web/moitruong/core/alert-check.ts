// When a station passes from normal to a violation: what the server's check finds in the readings that are new to it.
import { type AlertKind, type EnvAlert, PARAM_KEYS, type ParamKey, type ReadingPoint } from '#records/environment'
import { showNumber } from '#utils/numbers'
import { rightNow } from '#utils/server/server-clock'
import { SILENT } from './analytics'
import { durText, type Judge, PARAMS, plausible, tsMs, unitOf } from './limits'

export interface StationState {
  /** The latest reading that was checked, as `YYYY-MM-DD HH:MM`. */
  to: string
  /** What was violated then; `fault`: sensors that sent nonsense. */
  water?: Partial<Record<ParamKey, 'exceed' | 'prealarm'>>
  /** When that was measured last. */
  seen?: Partial<Record<ParamKey, string>>
  fault?: ParamKey[]
  silent?: boolean
}

/** An alert without what the store adds; `key` is the same whenever its cause is found again. */
export type Finding = Omit<EnvAlert, 'status' | 'createdAtMs' | 'tag' | 'station'> & { kind: AlertKind; key: string }

export type RawReading = ReadingPoint & { ts: string }

const rank = { exceed: 2, prealarm: 1 }
const iso = (ts: string) => new Date(tsMs(ts)).toISOString()

/** `fresh`: all readings since the last check, in the order of their times. */
export function checkStation(before: StationState, fresh: readonly RawReading[], judge: Judge, now = rightNow()) {
  const found: Finding[] = []
  const water = { ...before.water }
  const seen: StationState['seen'] = {}
  const fault = new Set(before.fault)
  for (const p of PARAM_KEYS) {
    const last = before.seen?.[p] ?? before.to
    if (water[p]) seen[p] = last
    const sent = fresh.flatMap(({ ts, [p]: v }) => (v === null || v === undefined || v === '' ? [] : [{ ts, v }]))
    if (!sent.length) continue
    const { label } = PARAMS[p]
    const measured = sent.filter((one): one is { ts: string; v: number } => typeof one.v === 'number' && plausible(p, one.v)) // prettier-ignore
    const wrong = sent.find((one) => typeof one.v !== 'number' || !plausible(p, one.v))
    if (wrong && !fault.has(p))
      found.push({
        key: `${p} sensor ${wrong.ts}`,
        kind: 'sensor',
        param: p,
        value: wrong.v,
        message: `Đầu đo ${label} gửi giá trị không hợp lệ: ${typeof wrong.v === 'number' ? showNumber(wrong.v) : wrong.v}`,
        since: iso(wrong.ts),
      })
    if (wrong) fault.add(p)
    else fault.delete(p)

    if (!measured.length) continue // a broken sensor says nothing of the water
    const bad = measured.find(({ v }) => judge.evalParam(p, v) === 'bad')
    const hit = bad ?? measured.find(({ v }) => judge.preAlarm(p, v))
    const kind = bad ? 'exceed' : 'prealarm'
    // Nobody knows what ran out while the sensor was silent: what it finds after that is told anew.
    const was = tsMs(measured[0]!.ts) - tsMs(last) > SILENT * 60_000 ? undefined : water[p]
    if (hit && rank[kind] > (was ? rank[was] : 0)) {
      const { min, max } = judge.THRESHOLDS[p]!
      const under = !!bad && min !== null && hit.v < min
      const [shown, limit] = [hit.v, under ? min : max].map((value) => `${showNumber(value, 2)}${unitOf(p)}`)
      const how = under ? 'thấp hơn giới hạn dưới' : bad ? 'vượt Cmax' : `đạt từ ${judge.prePct(p)}% Cmax`
      found.push({
        key: `${p} ${kind} ${hit.ts}`,
        kind,
        param: p,
        value: hit.v,
        threshold: under ? min : max,
        ...(under && { direction: 'under' as const }),
        message: `${label} = ${shown} ${how} ${limit}`,
        since: iso(hit.ts),
      })
    }
    if (hit) [water[p], seen[p]] = [kind, measured.at(-1)!.ts]
    else for (const known of [water, seen]) delete known[p]
  }
  const to = fresh.at(-1)?.ts ?? before.to
  const minutes = Math.floor((now - tsMs(to)) / 60_000)
  const silent = minutes > SILENT
  if (silent && !before.silent)
    found.push({
      key: `offline ${to}`,
      kind: 'offline',
      value: minutes,
      message: `Trạm không gửi số liệu đã ${durText(minutes)}`,
      since: new Date(now).toISOString(),
    })
  const state: StationState = { to, water, seen, fault: [...fault], silent }
  return { state, found }
}

const CHECKED_TOGETHER = 15 * 60_000

/**
 * All that came since the last check, also the days that a broken network held up: looked at quarter by quarter, as it would
 * have been then. Else a second exceedance would hide behind the first.
 */
export function checkSince(before: StationState, fresh: readonly RawReading[], judge: Judge, now = rightNow()) {
  let state = before
  const all: Finding[] = []
  for (let from = 0; from < fresh.length;) {
    const end = tsMs(fresh[from]!.ts) + CHECKED_TOGETHER
    let to = from + 1
    while (to < fresh.length && tsMs(fresh[to]!.ts) < end) to++
    const checked = checkStation(state, fresh.slice(from, to), judge, tsMs(fresh[to - 1]!.ts))
    state = checked.state
    all.push(...checked.found)
    from = to
  }
  const last = checkStation({ ...state, silent: before.silent }, [], judge, now)
  return { state: last.state, found: [...all, ...last.found] }
}

/**
 * Exceedances of a time that was checked already: analysers answer after the other sensors, and a station whose network was down
 * may send what is new first. `isNew`: nobody had this value before. One for each parameter, where no check saw a part of it.
 */
export function lateFindings(
  to: string,
  readings: readonly RawReading[],
  isNew: (reading: RawReading, p: ParamKey) => boolean,
  judge: Judge,
) {
  return PARAM_KEYS.flatMap((p) => {
    const runs: RawReading[][] = [[]]
    for (const reading of readings) {
      const value = reading[p]
      if (typeof value !== 'number' || !plausible(p, value)) continue
      if (judge.evalParam(p, value) === 'bad') runs.at(-1)!.push(reading)
      else runs.push([])
    }
    const unseen = runs.find((run) => run.length && run.every((one) => one.ts <= to && isNew(one, p)))
    if (!unseen) return []
    const [{ t, ts, [p]: value }] = unseen as [RawReading]
    return checkStation({ to }, [{ t, ts, [p]: value }], judge).found.filter(({ kind }) => kind === 'exceed')
  })
}
