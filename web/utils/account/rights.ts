// What somebody may do, in the words that pages, access rules and server functions ask with. `backend/rules/rights-of`
// gathers them for each person.

/** "people.keep:chat-luong/to-1": whoever holds "people.keep:chat-luong", "people.keep" or "*" holds it, too. */
export type Rights = ReadonlySet<string>
export const ALL = '*'

/** Behind a right that reaches some places only: the id of a department, a unit, a team. ":*" asks for any of them. */
type Place = '' | `:${string}`

/** A new word gets its line here and in `kinds`, and its source in `rightsOf`. */
export type Right =
  /** Administrator of the suite. */
  | typeof ALL
  /** Works here now. */
  | 'staff'
  /** Holds a position of this level or a higher one: 1 is the highest. */
  | `rank.${number}`
  /** Finds the application in the menu. */
  | `open.${string}`
  /** What roles, positions and the person's own grants allow in an application: "vpp.order:edit". */
  | `${'nhansu' | 'vpp' | 'itam' | 'eudr' | 'iso-hoso' | 'sanluong' | 'diemdanh' | 'nortanegreen'}.${string}`
  /** The role itself, where an application asks for it by name: "role.iso-hoso.iso_owner". */
  | `role.${string}.${string}`
  /** Keeps people's records; places them; keeps departments, positions and teams. */
  | `people.${'keep' | 'place' | 'organise'}${Place}`
  /** Administers the attendance; follows the guards and people of a unit; decides on their check-ins; sees review and reports; all units. */
  | `attendance${'' | '.admin' | `.${'lead' | 'decide' | 'review'}${Place}` | '.all'}`
  /** Whose faces the device keeps; `list`: of a head without a unit, who looks for his people in all of them. */
  | `faces${'.list' | Place}`
  | 'own.guard'
  | `assistant.${'congty' | 'donvi'}`
  /** Administrator of the factories; one flag of one tab: "factory:mes/e". */
  | `factory${Place}`
  | `quality.${'approve' | 'compile'}`
  /** `work`: has any task there; `tests:CB`: it is his indicator; `enters:CB`: enters its results; else what the assignment allows. */
  | `laboratory${'' | `.${string}`}`
  | `fuel${'' | '.manage' | '.see' | '.see.station'}`
  /** Reads the list of the company's computers: no role brings it, only the console's own list of viewers. */
  | 'computers.see'
  /** Personnel files of workers, and their personal part. */
  | `files.${'keep' | 'private'}${Place}`
  /** Deletes for good; keeps everything; keeps the catalogues; sees all teams; is in charge of a team, of a point. */
  | `garden${'' | '.manage' | '.edit' | '.see' | '.grantTeams' | `.doi${Place}` | `.to${Place}`}`
  | `planning${'' | '.see'}`
  | 'supervision.see'
  /** Keeps who signs for a department, by its code. */
  | `procurement.defaults${Place}`

interface Kind {
  /** Sets somebody above his colleagues, so it opens once nobody else knows his password. Of roles their names say it. */
  leads?: boolean
  /** Who keeps people gives it: with a place in the company, or by the roles that come with a position. */
  with?: 'place' | 'role'
}
type Word<R extends string> = R extends `${infer W}:${string}` ? Word<W> : R extends `${infer W}.${string}` ? W : R
const everybody: Kind = { leads: false, with: 'place' }
const leaders: Kind = { leads: true, with: 'place' }
const chosen: Kind = { leads: true }
const ofRoles: Kind = { with: 'role' }

/** By the longest beginning; ":*" stands for any place. */
const kinds: Record<Word<Right>, Kind> & Record<string, Kind> = {
  '*': chosen,
  see: chosen,
  staff: everybody,
  own: everybody,
  open: everybody,
  rank: everybody,
  'rank.1': chosen,
  'rank.2': chosen,
  'rank.3': leaders,
  'rank.4': leaders,
  people: chosen,
  files: chosen,
  attendance: chosen,
  'attendance.lead:*': leaders,
  'attendance.decide:*': leaders,
  'attendance.review:*': leaders,
  faces: leaders,
  'faces:*': everybody,
  assistant: chosen,
  'assistant.donvi': leaders,
  supervision: everybody,
  planning: { leads: true, with: 'role' },
  'planning.see': everybody,
  garden: { leads: true, with: 'role' },
  'garden.see': { leads: false, with: 'role' },
  factory: chosen,
  'factory:*': { leads: false },
  quality: chosen,
  laboratory: { leads: false },
  'laboratory.canApprove': chosen,
  'laboratory.canManageHR': chosen,
  fuel: chosen,
  'fuel.see.station': everybody,
  computers: chosen,
  procurement: everybody,
  role: ofRoles,
  nhansu: ofRoles,
  vpp: ofRoles,
  itam: ofRoles,
  eudr: ofRoles,
  'iso-hoso': ofRoles,
  sanluong: ofRoles,
  diemdanh: ofRoles,
  nortanegreen: ofRoles,
}

/** What kind of right it is, denied or not. */
export function rightKind(right: string): Required<Pick<Kind, 'leads'>> & Kind {
  let name = right.replace(/^!/, '').replace(/:.*/, ':*')
  while (!Object.hasOwn(kinds, name) && /[.:]/.test(name)) name = name.replace(/[.:][^.:]*$/, '')
  const kind = kinds[name] ?? chosen
  const isWhole = kind === ofRoles && right === name // of an application
  return { leads: isWhole || /approve|admin|manage|quan_tri/i.test(right), ...kind }
}

export type May = (right: Right) => boolean
/** What a caller may do, for the rules of stored files and live values. */
export type MayOf = (caller: { uid: string; claims: Record<string, unknown> } | null, reading: boolean) => May

/** `reading`: auditors see everything but personal data, and change nothing. They are no administrators. */
export const hasRight = (rights: Rights, right: string, reading = false): boolean =>
  rights.has(ALL) ||
  (reading && rights.has('see') && right !== ALL && !right.includes('private')) ||
  covers(rights, right)

/** The places that a right reaches, as in "attendance.lead:doi-veloa"; undefined: everywhere. */
export const placesOfRight = (rights: Rights, right: string): string[] | undefined =>
  hasRight(rights, right, true)
    ? undefined
    : [...rights].flatMap((one) => (one.startsWith(`${right}:`) ? one.slice(right.length + 1) : []))

function covers(rights: Rights, right: string): boolean {
  if (right.endsWith(':*')) {
    const wide = right.slice(0, -1)
    return covers(rights, wide.slice(0, -1)) || [...rights].some((one) => one.startsWith(wide))
  }
  if (rights.has(`!${right}`)) return false // denied to the person himself, whatever his roles say
  if (rights.has(right)) return true
  const cut = right.search(/[.:/][^.:/]*$/)
  return cut > 0 && covers(rights, right.slice(0, cut))
}
