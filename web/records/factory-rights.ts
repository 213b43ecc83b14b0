// One document: what each person may do on the factory page, tab by tab and stage by stage. And the page's change log.

export const FACTORY_RIGHTS = 'sanxuatRights'
export const FACTORY_RIGHTS_ID = 'users'

/** Entries as `eudr/audit-entry` makes them. */
export const FACTORY_AUDIT = 'sanxuatAuditLog'

export const RIGHT_FLAGS = ['v', 'c', 'e', 'd'] as const
/** View, create, edit, delete. */
export type RightFlag = (typeof RIGHT_FLAGS)[number]
export type RightFlags = Record<RightFlag, 0 | 1>

export interface FactoryRights {
  /** By tab key. A tab without an entry is closed, or follows another one. */
  tabs?: Record<string, Partial<RightFlags>>
  /** By production stage, or by book of the centrifuge workbook: goes before the tab's entry. */
  stages?: Record<string, Partial<RightFlags>>
  /** Codes of the factories that the person works in. */
  factories?: string[]
  /** The preset that the entry was built from; `custom` once a flag was changed by hand. */
  role?: string
}

export interface FactoryRightsDocument {
  /** By account id. */
  users?: Record<string, FactoryRights>
  /** Account ids, user names or e-mail addresses of people who may do everything on the factory page. */
  superAdmins?: string[]
  /** ISO time. */
  updatedAt?: string
  updatedBy?: string
}

/** Whoever was given anything at the factories finds their page, whatever his department. */
export const isAtFactories = (stored: FactoryRightsDocument | null, uid: string) => {
  const { tabs, stages } = stored?.users?.[uid] ?? {}
  return Object.values({ ...tabs, ...stages }).some((flags) => RIGHT_FLAGS.some((flag) => !!flags?.[flag]))
}
