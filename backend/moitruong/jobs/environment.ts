// The waste-water stations, quarter of an hour by quarter of an hour: their readings are stored, and whoever is in charge
// hears when a station passes from normal to a violation.
import { setImmediate as breathe } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import type { Operation } from '#backend/documents/admin'
import { deleteField } from '#backend/documents/plain'
import { sendMail } from '#backend/outside/mail'
import { cameraPicture, stationCameras } from '#backend/outside/station-cameras'
import { NotConnected } from '#backend/outside/stand-ins'
import { stationReadings } from '#backend/outside/water-stations'
import type { Backend } from '#backend/services'
import { oneByOne } from '#backend/threads/index'
import { stations } from '#moitruong/constants'
import { checkSince, type Finding, lateFindings, type RawReading, type StationState } from '#moitruong/core/alert-check'
import { judgeBy, lastDue, standardOf } from '#moitruong/core/limits'
import {
  ENV_ALERTS,
  ENV_CONFIG,
  type EnvAlert,
  PARAM_KEYS,
  type ParamKey,
  type ReadingDay,
  type ReadingPoint,
  READINGS,
  type Recipients,
  SNAPSHOTS,
  STATION_STATES,
  type StationSettings,
  type StoredThresholds,
} from '#records/environment'
import { addDays, dayOf, daysBetween, daysFrom, showDayTime, timeOf, today } from '#utils/dates'
import { documentId, fileName } from '#utils/text'
import { daily, every } from '#backend/jobs/index'

/** Days that "what is new" looks back at most, after a time without readings. */
const MAX_DAYS_BACK = 7
/** Minutes before the first check that it looks at. */
const FIRST_MINUTES = 60

type StoredState = StationState & { tag: string }
/** A state that does not say of which station, or how far the check came counts as none: the next check writes it anew. */
const storedStates = (documents: Backend['documents']) =>
  documents
    .list<StoredState>(STATION_STATES)
    .flatMap(({ data }) => (data.tag && typeof data.to === 'string' ? data : []))

/** The day from which there may be readings that no check has seen. */
function firstNew(states: StationState[], now = Date.now()) {
  const day = today(new Date(now))
  const last = [addDays(day, -1), ...states.map(({ to }) => to.slice(0, 10))].sort()[0]!
  return last > addDays(day, -MAX_DAYS_BACK) ? last : addDays(day, -MAX_DAYS_BACK)
}

const dayPath = (tag: string, date: string) => `${READINGS}/${documentId(`${tag}_${date}`)}`
const wallClock = (at: Date) => `${dayOf(at)} ${timeOf(at)}`

/** A station may send 10:00 at once and 10:00:00 with its history: one minute, counted once. */
const atMinute = (point: ReadingPoint): ReadingPoint => ({ ...point, t: point.t.replace(/^(\d\d:\d\d):00$/, '$1') })

/**
 * What the source sends replaces the same minute; a minute that it no longer sends stays, and so does what was measured
 * where it now sends the state of a sensor.
 */
function merged(stored: readonly ReadingPoint[], sent: readonly ReadingPoint[]) {
  const points = new Map(stored.map((point) => [point.t, point]))
  let written = 0
  for (const point of sent.map(atMinute)) {
    const before = points.get(point.t)
    const next = { ...before, ...point }
    for (const p of PARAM_KEYS) if (typeof before?.[p] === 'number' && typeof next[p] !== 'number') next[p] = before[p]
    if (before && isDeepStrictEqual(before, next)) continue
    points.set(point.t, next)
    written++
  }
  return { written, points: [...points.values()].sort((a, b) => (a.t < b.t ? -1 : 1)) }
}

const judgeOf = (documents: Backend['documents']) =>
  judgeBy(standardOf(documents.get<StoredThresholds>(`${ENV_CONFIG}/thresholds`)))
const timed = (date: string, points: readonly ReadingPoint[]) =>
  points.filter(Boolean).map((point): RawReading => ({ ...point, ts: `${date} ${point.t}` }))

/** What arrived too late for the check; its letter goes with the next one. */
function tellLate({ documents }: Backend, { tag, date, points }: ReadingDay, known: readonly ReadingPoint[]) {
  const to = storedStates(documents).find((state) => state.tag === tag)?.to
  if (!to || `${date} ${points[0]?.t}` > to) return
  const before = new Map(known.map((point) => [point.t, point]))
  const isNew = ({ t, ts }: RawReading, p: ParamKey) => ts.startsWith(date) && typeof before.get(t)?.[p] !== 'number'
  // What goes on over midnight is one exceedance.
  const readings = [addDays(date, -1), date, addDays(date, 1)].flatMap((day) =>
    timed(day, documents.get<ReadingDay>(dayPath(tag, day))?.points ?? []),
  )
  const now = Date.now()
  for (const found of lateFindings(to, readings, isNew, judgeOf(documents))) {
    const { path, data } = alertOf(tag, found, now)
    if (!documents.get(path)) documents.set(path, { ...data, letter: 'waiting' } satisfies EnvAlert)
  }
}

/** Fetches what is new, or so many past days, and gives the number of readings that it stored. */
export async function syncReadings(backend: Backend, days = 0, tellsLate = !days): Promise<number> {
  const { documents } = backend
  const day = today()
  const from = days ? addDays(day, -days) : firstNew(storedStates(documents))
  let written = 0
  for (let date = from; date <= day; date = addDays(date, 1))
    for (const sent of await stationReadings(backend, date, date)) {
      await breathe()
      const path = dayPath(sent.tag, sent.date)
      const known = (documents.get<ReadingDay>(path)?.points ?? [])
        .filter((point) => typeof point?.t === 'string')
        .map(atMinute)
      const { written: more, points } = merged(known, sent.points)
      if (!more) continue
      const stored: ReadingDay = { tag: sent.tag, date: sent.date, points }
      documents.set(path, stored)
      // Days that somebody asks for are the past of before there were alerts.
      if (tellsLate) tellLate(backend, stored, known)
      written += more
    }
  return written
}

const nameOf = (settings: StationSettings | null, tag: string) => settings?.names?.[tag] || stations[tag]?.name || tag

export const alertOf = (tag: string, { key, ...found }: Finding, createdAtMs: number) => ({
  path: `${ENV_ALERTS}/${documentId(`${tag} ${key}`)}`,
  data: { ...found, tag, status: 'open', createdAtMs } satisfies EnvAlert,
})

/** Looks at all readings since the last check. Gives the alerts that it raised. */
export async function checkStations(backend: Backend, now = Date.now()): Promise<EnvAlert[]> {
  const { documents } = backend
  const judge = judgeOf(documents)
  const latest = lastDue(now)
  const readings = new Map<string, RawReading[]>()
  await documents.ready(READINGS, { where: [['date', '==', '']] })
  for (const date of daysFrom(firstNew(storedStates(documents), now), latest.slice(0, 10))) {
    for (const { data } of documents.list<ReadingDay>(READINGS, { where: [['date', '==', date]] })) {
      if (!data.tag) continue
      if (!readings.has(data.tag)) readings.set(data.tag, [])
      readings.get(data.tag)!.push(...timed(date, data.points ?? []))
    }
    await breathe()
  }
  // Another check may have looked at them meanwhile.
  const states = new Map(storedStates(documents).map((state) => [state.tag, state]))
  const operations: Operation[] = []
  const raised: EnvAlert[] = []
  for (const tag of new Set([...Object.keys(stations), ...readings.keys(), ...states.keys()])) {
    const before = states.get(tag) ?? { to: wallClock(new Date(now - FIRST_MINUTES * 60_000)) }
    const fresh = (readings.get(tag) ?? []).filter(({ ts }) => ts > before.to && ts <= latest)
    const { state, found } = checkSince(before, fresh, judge, now)
    operations.push({ set: `${STATION_STATES}/${documentId(tag)}`, data: { ...state, tag } satisfies StoredState })
    for (const { path, data } of found.map((one) => alertOf(tag, one, now))) {
      if (documents.get(path)) continue
      operations.push({ set: path, data: { ...data, letter: 'waiting' } satisfies EnvAlert })
      raised.push(data)
    }
  }
  documents.commit(operations)
  await sendLetters(backend)
  return raised
}

/** Also those of earlier checks, when the mail server was away. */
const sendLetters = oneByOne(async (backend: Backend) => {
  const { documents } = backend
  const settings = documents.get<StationSettings>(`${ENV_CONFIG}/stations`)
  const recipients = documents.get<Recipients>(`${ENV_CONFIG}/alertRecipients`)
  const { emails = [], byStation = {}, enabled = true } = recipients ?? {}
  const waiting = documents.list<EnvAlert>(ENV_ALERTS, { where: [['letter', '==', 'waiting']] })
  for (const tag of new Set(waiting.map(({ data }) => data.tag ?? ''))) {
    const alerts = waiting.filter(({ data }) => data.tag === tag)
    const to = [...new Set([...emails, ...(byStation[tag] ?? [])])]
    const name = nameOf(settings, tag)
    const lines = alerts.map(({ data: { message, since } }) => `• ${showDayTime(since)}: ${message}`)
    const text = `${name}\n\n${lines.join('\n')}\n\nXem chi tiết và ghi nhận xử lý trên trang Môi trường, thẻ Cảnh báo.`
    try {
      if (enabled && to.length) await sendMail(backend, { to, subject: `Cảnh báo nước thải – ${name}`, text })
      documents.commit(alerts.map(({ path }) => ({ update: path, data: { letter: deleteField() } })))
    } catch (error) {
      console.error('[environment] mail:', error) // the next check sends it
    }
  }
})

every('waterStations', 15, async (backend) => {
  try {
    await syncReadings(backend)
  } catch (error) {
    if (!(error instanceof NotConnected)) await checkStations(backend) // a source that does not answer makes the stations silent
    throw error
  }
  await checkStations(backend)
})

/** A station whose network was down for days sends the newest first, and the days before when it gets to them. */
daily('waterBacklog', '02:40', async (backend) => {
  const { documents } = backend
  await documents.ready(READINGS, { where: [['date', '==', '']] })
  const day = today()
  // Not the past of before the company had its stations here.
  const first = daysFrom(addDays(day, -MAX_DAYS_BACK), day).find((date) =>
    documents.count(READINGS, { where: [['date', '==', date]] }),
  )
  if (first && first < day) await syncReadings(backend, daysBetween(first, day), true)
})

/** A picture of each camera; one that does not answer holds up no other. */
every('stationCameras', 5, async ({ files, documents }) => {
  const failed: string[] = []
  for (const camera of await stationCameras()) {
    const { tag, cam } = camera
    try {
      const { bytes, type } = await cameraPicture(camera)
      const at = new Date()
      const path = `${SNAPSHOTS}/${fileName(tag)}/${fileName(cam)}`
      await files.put(path, bytes, type)
      documents.set(`${SNAPSHOTS}/${documentId(`${tag}_${cam}`)}`, { path, date: dayOf(at), t: timeOf(at) })
    } catch (error) {
      failed.push(`${tag} ${cam}: ${String(error)}`)
    }
  }
  if (failed.length) throw new Error(failed.join('; '))
})
