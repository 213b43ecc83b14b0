// The sample guards' telephones report once a minute, as real ones do by themselves. Only where the sample company is.
import { reportOf } from '#backend/outside/guards'
import { namesOf, sampleGuards } from '#backend/seed/guards'
import type { Backend } from '#backend/services'
import { GUARD_STATUS, LIVE_GUARDS } from '#records/guards'
import { every } from './index'

const guards = sampleGuards()

every('guards', 1, ({ documents, live }: Backend) => {
  for (const [number, guard] of guards.entries()) {
    if (!documents.get(`${GUARD_STATUS}/${guard.uid}`)) continue
    const report = { ...namesOf(guard), ...reportOf(number, guard.way, Date.now()) }
    live.set(`${LIVE_GUARDS}/${guard.uid}`, report)
  }
})
