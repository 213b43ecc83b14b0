// Who is who on the attendance page, by rights and by the words in a position's name. The access rules ask the same.

/** What is known of a person: page and server fill it in. */
export interface Known {
  /** Global administrator. */
  admin?: boolean
  /** Roles in the attendance application. */
  roles?: readonly string[]
  /** Those roles reach some departments only. */
  limited?: boolean
  positionName?: string
  /** Position as a name or id, where there is no name. */
  position?: string
}

const leading = ['quản lý', 'quan ly', 'đội trưởng', 'doi truong', 'trưởng phòng', 'giám đốc', 'phó giám đốc']
const seeing = ['quản lý', 'quan ly', 'giám đốc', 'giam doc', 'trưởng', 'truong']
const guarding = ['bảo vệ', 'bao ve', 'security']

const holds = (name: string | undefined, words: readonly string[]) => {
  // The farm in "Bảo vệ nông trường" is no rank.
  const text = (name ?? '').toLowerCase().replace(/nông trường|nong truong/g, '')
  return words.some((word) => text.includes(word))
}
const hasRole = ({ admin, roles = [] }: Known, kind: RegExp) => !!admin || roles.some((role) => kind.test(role))

export const administersAttendance = (who: Known) => hasRole(who, /admin/i)
/** Administrators of attendance manage it, too. */
export const managesAttendance = (who: Known) => hasRole(who, /admin|manager|supervisor/i)
/** May approve at once and watch the guards. */
export const leads = (who: Known) => managesAttendance(who) || holds(who.positionName, leading)
/** Sees review and reports. */
export const reviews = (who: Known) => managesAttendance(who) || holds(who.positionName || who.position, seeing)
export const guards = (who: Known) => holds(who.positionName, guarding)
/** Directors and those who keep the attendance; heads of units see their own people. */
export const seesEverybody = (who: Known) =>
  !!who.admin || (managesAttendance(who) && !who.limited) || holds(who.positionName, ['giám đốc', 'giam doc'])
