// Waste-water stations for their page: readings on demand, the cameras' latest pictures and live links.
import { setTimeout as pause } from 'node:timers/promises'
import { checkStations, syncReadings } from '#backend/moitruong/jobs/environment'
import {
  sampleFilm,
  FILM_LASTS,
  sampleFrame,
  FRAME_LASTS,
  liveLink,
  mayWatch,
  stationCameras,
} from '#backend/outside/station-cameras'
import type { Backend } from '#backend/services'
import { oneByOne } from '#backend/threads/index'
import { spendTime } from '#backend/turns'
import { usesEnvironment } from '#backend/moitruong/rules/environment'
import { type LiveLink, SNAPSHOTS, type StationCamera } from '#records/environment'
import { addDays, today } from '#utils/dates'
import { documentId } from '#utils/text'
import { everybody, FunctionError, only, plainRequest } from '#backend/functions/registry'

/**
 * Both guards ask the same rule and differ only in what a refused person is told.
 */
const readers = only(usesEnvironment, 'Bạn chưa được mở ứng dụng Môi trường.')
const workers = only(usesEnvironment, 'Bạn không có quyền đồng bộ số liệu quan trắc.')
const MOST_DAYS = 60
/** Days for which a picture counts as the latest. */
const RECENT_DAYS = 2

const reasonOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

/** Two months of readings take seconds: one person's after the other's, and each from his own time. */
const refresh = oneByOne(async (backend: Backend, days: number, uid: string) => {
  // The clock starts when this run gets its turn, so waiting for another person's refresh is not
  // charged to the caller.
  const start = performance.now()
  try {
    // checkStations is handed no readings, so the new ones have to be stored before it runs; if
    // fetching throws, the check is left out.
    const written = await syncReadings(backend, days)
    await checkStations(backend)
    return written
  } finally {
    // A run that failed is charged as well.
    spendTime(uid, performance.now() - start)
  }
})

plainRequest('envMonitoringRefresh', workers, async ({ url, backend, caller }) => {
  // A missing or empty parameter counts as 0, while "1.5" and "abc" fail the integer test below.
  const days = Number(url.searchParams.get('days') || 0)
  if (!Number.isInteger(days) || days < 0 || days > MOST_DAYS)
    throw new FunctionError('INVALID_ARGUMENT', `Số ngày từ 0 đến ${MOST_DAYS}.`)
  try {
    return { success: true, written: await refresh(backend, days, caller.uid) }
  } catch (error) {
    // A failed refresh is still answered normally, with its reason for the page, unlike a bad
    // number of days, which is thrown above.
    console.error('[environment]', error)
    return { success: false, written: 0, error: reasonOf(error) }
  }
})

plainRequest('envCamSnap', readers, async ({ url, backend, base }) => {
  const tag = url.searchParams.get('tag') ?? ''
  const here = (await stationCameras()).filter((one) => one.tag === tag)
  if (url.searchParams.get('live')) {
    const links = await Promise.allSettled(here.map((one) => liveLink(one)))
    // Rejected links and empty ones both drop out. If one of two cameras rejects, the other's link
    // is returned; if both do, the first reason is thrown below.
    const cams = links.flatMap((one): LiveLink[] => (one.status === 'fulfilled' && one.value ? [one.value] : []))
    const lost = links.find((one) => one.status === 'rejected')
    if (lost && !cams.length) throw lost.reason // one dead camera darkens no other
    return { cams, host: cams[0] ? new URL(cams[0].url, base).host : '' }
  }
  // The oldest day still counts: on 2026-03-10 it is 2026-03-08, and dates in this form compare
  // correctly as text.
  const oldest = addDays(today(), -RECENT_DAYS)
  const cams = here.map(({ cam, name, web }): StationCamera => {
    const taken = backend.documents.get<Pick<StationCamera, 'path' | 'date' | 't'>>(
      `${SNAPSHOTS}/${documentId(`${tag}_${cam}`)}`,
    )
    // A picture that is missing or too old leaves path undefined, so the camera stays in the list
    // without one.
    const { path, date, t } = taken?.date && taken.date >= oldest ? taken : {}
    return { cam, name, ...(web && { web }), ...(path && { path, date, t }) }
  })
  return { cams }
})

/** The stand-in's live pictures. */
plainRequest('envCamLive', everybody, async ({ url, response, signal }) => {
  // Everybody may call this, so the ticket decides, and it has to be checked before the 200 goes
  // out.
  const ticket = mayWatch(url.searchParams.get('ticket') ?? '')
  if (!ticket) throw new FunctionError('PERMISSION_DENIED', 'Đường dẫn xem trực tiếp đã hết hạn.')
  const { until, isFilm } = ticket
  const type = isFilm ? 'video/webm; codecs="vp8"' : 'multipart/x-mixed-replace; boundary=frame'
  response.writeHead(200, { 'content-type': type, 'cache-control': 'no-store' })
  while (!signal.aborted && Date.now() < until) {
    // Who does not take in what is sent gets nothing more until he does: it would fill the memory.
    if (!response.writableNeedDrain) {
      const picture = isFilm ? sampleFilm() : sampleFrame()
      // The multipart type needs a boundary and a length before each picture; pieces of film are
      // written bare.
      const head = `--frame\r\nContent-Type: image/png\r\nContent-Length: ${picture.length}\r\n\r\n`
      response.write(isFilm ? picture : Buffer.concat([Buffer.from(head), picture, Buffer.from('\r\n')]))
    }
    // The pause also comes when nothing was written; without it a slow reader would keep this loop
    // spinning.
    await pause(isFilm ? FILM_LASTS : FRAME_LASTS)
  }
})
