// The waste-water stations of the sample company: a week of readings and the alerts that came of them.
import { alertOf, syncReadings } from '#backend/moitruong/jobs/environment'
import type { Backend } from '#backend/services'
import { checkStation, type RawReading, type StationState } from '#moitruong/core/alert-check'
import { judgeBy, standardOf, tsMs } from '#moitruong/core/limits'
import {
  ENV_CONFIG,
  type ReadingDay,
  READINGS,
  type Recipients,
  STATION_STATES,
  type StoredThresholds,
} from '#records/environment'
import { addDays, today } from '#utils/dates'
import { settings } from '#utils/settings'
import type { SampleRecords } from '#backend/seed/index'

/** Minutes between two checks. */
const CHECK_MINUTES = 15

export async function sample(backend: Backend, small: boolean): Promise<SampleRecords> {
  const days = small ? 1 : 7
  const thresholds: StoredThresholds = { coef: { Kq: 0.9, Kf: 1.1 }, preAlarmPct: 0.85 }
  const recipients: Recipients = { emails: [`moitruong@${settings.mailDomain}`], enabled: true, byStation: {} }
  const records: SampleRecords = {
    [`${ENV_CONFIG}/thresholds`]: thresholds,
    [`${ENV_CONFIG}/alertRecipients`]: recipients,
  }
  // A day count above zero switches off the late alerts of syncReadings, so the alerts come from
  // the loop below.
  await syncReadings(backend, days)
  await backend.runJob('stationCameras')

  const judge = judgeBy(standardOf(thresholds))
  const byTag = new Map<string, RawReading[]>()
  // Days come in order and each day's points were sorted when stored, so a station's list runs
  // forward in time; the windows below depend on it.
  for (const { data } of backend.documents.list<ReadingDay>(READINGS, { orderBy: 'date' }))
    byTag.set(data.tag, [
      ...(byTag.get(data.tag) ?? []),
      ...data.points.map((point) => ({ ...point, ts: `${data.date} ${point.t}` })),
    ])
  const recent = addDays(today(), -1)
  for (const [tag, readings] of byTag) {
    let state: StationState = { to: readings[0]!.ts }
    const start = tsMs(state.to)
    for (let from = 0; from < readings.length;) {
      // End of the quarter-hour, counted from the station's first reading, that holds the next
      // reading: from 00:00, one at 00:20 gives floor(20 / 15) + 1 = 2, so 00:30; one at exactly
      // 00:15 also goes to 00:30. The end lies after that reading, so each round takes at least
      // one and empty quarters are skipped.
      const until =
        start + (Math.floor((tsMs(readings[from]!.ts) - start) / (CHECK_MINUTES * 60_000)) + 1) * CHECK_MINUTES * 60_000
      let to = from
      while (to < readings.length && tsMs(readings[to]!.ts) < until) to++
      const checked = checkStation(state, readings.slice(from, to), judge, until)
      for (const found of checked.found) {
        const { path, data } = alertOf(tag, found, until)
        // Alerts from before yesterday come out resolved, 90 minutes after their check; later ones
        // stay open.
        const isOld = today(new Date(until)) < recent
        const handled = {
          status: 'resolved',
          resolvedAt: new Date(until + 90 * 60_000),
          resolvedBy: 'Nguyễn Thị Ca',
          resolvedNote: 'Đã kiểm tra tại trạm, số liệu trở lại bình thường',
        }
        // Carries no `letter: 'waiting'`, so sendLetters does not mail it.
        records[path] = isOld ? { ...data, ...handled } : data
      }
      state = checked.state
      from = to
    }
    // checkStations goes on from the `to` kept here.
    records[`${STATION_STATES}/${tag}`] = { ...state, silent: false, tag }
  }
  return records
}
