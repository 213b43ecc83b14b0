// The sample guards' telephones report once a minute, as real ones do by themselves. Only where the sample company is.
import { reportOf, silenceOf } from '#backend/outside/guards'
import { isSample } from '#backend/outside/stand-ins'
import { namesOf, sampleGuards, wayBetween } from '#backend/diemdanh/seed/guards'
import type { Backend } from '#backend/services'
import { GUARD_POINTS, LIVE_GUARDS } from '#records/guards'
import { PERSONNEL } from '#records/personnel'
import { every } from '#backend/jobs/index'

const HOUR = 3_600_000
const DAY = 24 * HOUR
/** So long the sample company keeps their ways. */
const KEPT_MS = 5 * DAY

every('guards', 1, ({ documents, live }: Backend) => {
  if (!isSample()) return
  const now = Date.now()
  const last = documents.get<{ startedAt?: Date }>('backendJobs/guards')?.startedAt?.getTime() ?? now
  for (const [number, guard] of sampleGuards().entries()) {
    const { uid, way } = guard
    if (!documents.get(`${PERSONNEL}/${uid}`)) continue
    live.set(`${LIVE_GUARDS}/${uid}`, { ...namesOf(guard), ...reportOf(number, way, now) })
    // Their telephones went on while this machine was off.
    const silent = silenceOf(number)
    const walked = Object.entries(wayBetween(number, guard, Math.max(last, now - 3 * DAY) - silent, now - silent))
    const isNewHour = Math.floor(last / HOUR) < Math.floor(now / HOUR)
    const old = isNewHour
      ? documents.list(GUARD_POINTS, {
          where: [
            ['employeeId', '==', uid],
            ['timestamp', '<', new Date(now - KEPT_MS)],
          ],
        })
      : []
    if (walked.length || old.length)
      documents.commit([...walked.map(([set, data]) => ({ set, data })), ...old.map(({ path }) => ({ delete: path }))])
  }
})
