// Who may read and write which branch of the real-time tree.
import type { LiveAsk, LiveRules } from '#backend/live/contract'
import { isAdmin, staff } from './people'

const leading = ['quản lý', 'quan ly', 'đội trưởng', 'doi truong', 'trưởng phòng', 'giám đốc']

/** Managers, supervisors and the administrators of attendance follow the guards. */
function watches(ask: LiveAsk) {
  const person = staff(ask)
  if (!person) return false
  const roles = person.appRolesCache?.diemdanh?.roles ?? []
  if (isAdmin(ask) || person.role === 'auditor' || roles.some((role) => /admin|manager|supervisor/.test(role)))
    return true
  const position = person.position && ask.get(`categoryPositions/${person.position}`)?.name
  const positions = [position, ...(person.assignments ?? []).map(({ positionName }) => positionName)]
  return positions.some((name) => typeof name === 'string' && leading.some((word) => name.toLowerCase().includes(word)))
}

const isOwn = (ask: LiveAsk) => !!staff(ask) && ask.rest[0] === ask.caller?.uid

/** By account: everybody writes the own entry only. */
const reports = { read: (ask: LiveAsk) => isOwn(ask) || watches(ask), write: isOwn }

export const liveRules: LiveRules = {
  /** Positions and signs of life of the guards. */
  security_gps: reports,
  /** The installed version of the field application. */
  apk_devices: reports,
}
