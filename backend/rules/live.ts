// Who may read and write which branch of the real-time tree.
import type { Live, LiveAsk, LiveRule } from '#backend/live/contract'
import { LIVE_GUARDS, type LiveGuard } from '#records/guards'
import { mayReport, watchesOver } from '#backend/diemdanh/rules/attendance'
import { gated } from './gate'
import { isOfKind } from './kinds'

const isOwn = ({ caller, rest }: LiveAsk) => rest[0] === caller!.uid

/** Letters of an entry. */
const MAX_LENGTH = 5000
/** The boards of those who watch show all entries: one odd value would stop them. */
const isReadable = (branch: string, next: Live | null) =>
  next === null || (typeof next === 'object' && JSON.stringify(next).length <= MAX_LENGTH && isOfKind(branch, next))

/** By account: everybody writes the own entry only. */
const reports = (branch: string): LiveRule => ({
  read: (ask) => isOwn(ask) || watchesOver(ask, ask.rest[0]),
  write: isOwn,
  auditorsToo: true,
  takes: (_, next) => isReadable(branch, next),
})
const APK_DEVICES = 'apk_devices'

export const liveRules = gated<LiveAsk, LiveRule>({
  /** Positions and signs of life of the guards. */
  [LIVE_GUARDS]: {
    ...reports(LIVE_GUARDS),
    takes: (ask, next) =>
      isReadable(LIVE_GUARDS, next) && mayReport(ask, ask.doc as LiveGuard | null, next as LiveGuard | null),
  },
  /** The installed version of the field application. */
  [APK_DEVICES]: reports(APK_DEVICES),
})
