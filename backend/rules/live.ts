// Who may read and write which branch of the real-time tree.
import type { LiveAsk, LiveRules } from '#backend/live/contract'
import { leads } from '#diemdanh/core/roles'
import { POSITIONS } from '#records/departments'
import { isAdmin, staff } from './people'

/** Managers, supervisors and the administrators of attendance follow the guards, by the rule of their page. */
function watches(ask: LiveAsk) {
  const person = staff(ask)
  if (!person) return false
  const roles = person.appRolesCache?.diemdanh?.roles ?? []
  const position = person.position && ask.get(`${POSITIONS}/${person.position}`)?.name
  const positions = [position, ...(person.assignments ?? []).map(({ positionName }) => positionName)]
  const admin = isAdmin(ask) || person.role === 'auditor'
  return [undefined, ...positions].some((name) => leads({ admin, roles, positionName: String(name ?? '') }))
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
