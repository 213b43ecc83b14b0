// What all screens of the management system's page read: its lists, filled by listeners, and who the person is there.
import type { Department } from '#records/departments'
import type { ExternalStandard } from '#records/external-standards'
import type { AuditPlan, Nonconformity } from '#records/iso-audits'
import type { IsoDocument, IsoFolder, IsoVersion, ReadAck } from '#records/iso-documents'
import { ISO_RECORDS, type IsoRecord, type IsoRecordTemplate } from '#records/iso-records'
import { lostRows } from '#utils/documents/lost-numbers'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import type { IsoPerson } from './core/roles'

export const allDocs: IsoDocument[] = []
export const allVersions: IsoVersion[] = []
export const allFolders: IsoFolder[] = []
/** Those that the person may read. */
export const allRecords: IsoRecord[] = []
export const lostRecords = lostRows<IsoRecord>(ISO_RECORDS)
export const allTemplates: IsoRecordTemplate[] = []
/** The whole register, the laboratory's entries among them. */
export const allNCRs: Nonconformity[] = []
export const allAuditPlans: AuditPlan[] = []
/** By code. */
export const allExternalStandards: ExternalStandard[] = []
/** Everybody's only where `readAcks.full`, else the person's own. */
export const allReadAcks: (ReadAck & { id: string })[] = []
export const readAcks = { full: false }
/** Everybody, also who has left, by name. */
export const allPersonnel: IsoPerson[] = []
export const allDepartments: (Department & { id: string })[] = []
/** Lists that the server has answered; before that they are unknown, not empty. */
export const loaded = new Set<
  'docs' | 'folders' | 'versions' | 'records' | 'templates' | 'acks' | 'people' | 'ncrs' | 'plans' | 'standards'
>()
/** Lists that could not be followed: what they show may be old. */
export const failed = new Set<typeof loaded extends Set<infer One> ? One : never>()

publish({
  allDocs,
  allFolders,
  allVersions,
  allRecords,
  allTemplates,
  allNCRs,
  allAuditPlans,
  allExternalStandards,
  allReadAcks,
  allPersonnel,
  allDepartments,
})

declare module '#utils/modules' {
  interface Modules {
    /** After every change of documents, records or acknowledgements. */
    updateNotifications: () => unknown
  }
}

/** `iso_admin`, `iso_owner` (the secretary). */
export const hasIsoRole = (role: string) => me.may(`role.iso-hoso.${role}`)
/** An administrator of the management system; the access rules ask the same. */
export const isIsoAdmin = () => hasIsoRole('iso_admin')
/** Thousands of rows ask for theirs. Lists are refilled in place: where a row stood is looked at before it is believed. */
function finder<Row extends { id: string }>(rows: readonly Row[]) {
  let places = new Map<string, number>()
  return (id: string | null | undefined): Row | undefined => {
    if (!id) return undefined
    const known = rows[places.get(id) ?? -1]
    if (known?.id === id) return known
    const found = rows.find((one) => one.id === id)
    if (found) places = new Map(rows.map((one, at) => [one.id, at]))
    return found
  }
}
export const docOf = finder(allDocs)
export const recordOf = finder(allRecords)
export const personOf = finder(allPersonnel)
export const ncrOf = (id: string | null | undefined) => (id ? allNCRs.find((one) => one.id === id) : undefined)
export const planOf = (id: string | null | undefined) => (id ? allAuditPlans.find((one) => one.id === id) : undefined)
/** A document that was just made comes with the next answer of the list. */
export async function whenListed(id: string) {
  for (let tries = 0; !docOf(id) && tries < 50; tries++) await new Promise((done) => setTimeout(done, 100))
}
/** The whole list comes a moment after its newest documents; false when it does not. */
export async function whenAllListed(name: typeof loaded extends Set<infer One> ? One : never = 'docs', seconds = 5) {
  for (let tries = 0; !loaded.has(name) && !failed.has(name) && tries < seconds * 10; tries++)
    await new Promise((done) => setTimeout(done, 100))
  return loaded.has(name)
}
/** The secretary and the administrators. */
export const isOwner = () => isIsoAdmin() || hasIsoRole('iso_owner')
/** Lists that a report needs: false while one of them is not known, or no longer followed. */
export const isKnown = (...names: (typeof loaded extends Set<infer One> ? One : never)[]) =>
  names.every((name) => loaded.has(name) && !failed.has(name))
/** Also the confidential ones of others. */
export const seesAllRecords = () => isIsoAdmin() || !me.writes
