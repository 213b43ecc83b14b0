// Who may read and write which branch of the real-time tree.
import type { LiveAsk, LiveRules } from '#backend/live/contract'
import { LIVE_GUARDS, type LiveGuard } from '#records/guards'
import { mayReport, watchesOver } from './attendance'
import { staff } from './people'

const isOwn = (ask: LiveAsk) => !!staff(ask) && ask.rest[0] === ask.caller?.uid

/** By account: everybody writes the own entry only. */
const reports = { read: (ask: LiveAsk) => isOwn(ask) || watchesOver(ask, ask.rest[0]), write: isOwn }

export const liveRules: LiveRules = {
  /** Positions and signs of life of the guards. */
  [LIVE_GUARDS]: {
    ...reports,
    takes: (ask, next) => mayReport(ask, ask.doc as LiveGuard | null, next as LiveGuard | null),
  },
  /** The installed version of the field application. */
  apk_devices: reports,
}
