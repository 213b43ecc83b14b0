// Who may read and write which branch of the real-time tree.
import type { LiveRules } from '#backend/live/contract'

export const liveRules: LiveRules = {}
