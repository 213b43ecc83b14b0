// What all screens of the management system's page read: its lists, filled by listeners, and who the person is there.
import type { Department } from '#records/departments'
import type { IsoDocument, IsoVersion } from '#records/iso-documents'
import type { IsoRecord } from '#records/iso-records'
import type { Personnel } from '#records/personnel'
import { modules, publish } from '#utils/modules'

export interface IsoPerson extends Personnel {
  id: string
  /** Rights of older accounts. */
  roles?: string[]
  isoRoles?: string[]
}

export const allDocs: IsoDocument[] = []
export const allVersions: IsoVersion[] = []
/** Those that the person may read. */
export const allRecords: IsoRecord[] = []
/** Everybody, also who has left, by name. */
export const allPersonnel: IsoPerson[] = []
export const allDepartments: (Department & { id: string })[] = []

publish({ allDocs, allVersions, allRecords, allPersonnel, allDepartments })

declare module '#utils/modules' {
  interface Modules {
    /** The signed-in person's record; its id is the account. */
    userData: IsoPerson
    /** An administrator of the management system. */
    isAdmin: boolean
  }
}

/** The application under which the rights of this page are stored. */
export const ISO_APP = 'iso-hoso'
export type IsoRole = 'iso_owner' | 'iso_admin'

/** The older lists count only for who has no entry of the rights administration. */
export function hasIsoRole(role: string, person: IsoPerson | undefined = modules.userData): boolean {
  if (!person) return false
  if (person.role === 'admin') return true
  const entry = person.appRolesCache?.[ISO_APP]
  return (entry ? (entry.roles ?? []) : (person.roles ?? person.isoRoles ?? [])).includes(role)
}

export const docOf = (id: string | null | undefined) => (id ? allDocs.find((doc) => doc.id === id) : undefined)
export const me = () => modules.userData?.id ?? ''
