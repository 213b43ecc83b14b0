// The page's lists follow their collections; screens, counts and the bell read the lists and ask the back end for nothing.
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { DEPARTMENTS } from '#records/departments'
import { EXTERNAL_STANDARDS, type ExternalStandard } from '#records/external-standards'
import { ISO_AUDIT_PLANS } from '#records/iso-audits'
import { ISO_DOCUMENTS, ISO_FOLDERS, ISO_READ_ACKS, ISO_VERSIONS } from '#records/iso-documents'
import { ISO_RECORD_TEMPLATES, ISO_RECORDS, type IsoRecord } from '#records/iso-records'
import { PERSONNEL } from '#records/personnel'
import { ISO_NCRS } from '#records/shared-register'
import { CatalogCache } from '#utils/catalog-cache'
import { collection, db, query, where, type FirestoreError, type Query } from '#utils/db'
import { liveList } from '#utils/live-list'
import { modules, publish } from '#utils/modules'
import { byText } from '#utils/text'
import { personLabel } from './names'
import {
  allAuditPlans,
  allDepartments,
  allDocs,
  allExternalStandards,
  allFolders,
  allNCRs,
  allPersonnel,
  allReadAcks,
  allRecords,
  allTemplates,
  allVersions,
  failed as lost,
  hasIsoRole,
  loaded,
  me,
  readAcks,
} from './page'

type Name = typeof loaded extends Set<infer One> ? One : never
const stops = new Map<Name, () => void>()

const changed = (name: Name, fromCache: boolean) => {
  if (!fromCache) loaded.add(name)
  void modules.updateNotifications?.()
  redraw()
}

/** A whole list; called again it starts anew. */
function follow<Row extends { id: string }>(
  name: Name,
  source: Query,
  rows: Row[],
  failed = (error: FirestoreError) => console.error(`[${name}]`, error),
  order?: (a: Row, b: Row) => number,
) {
  stops.get(name)?.()
  lost.delete(name)
  const list = liveList<Row>(source, {
    rows,
    order,
    changed: () => changed(name, list?.fromCache ?? true),
    failed(error) {
      lost.add(name)
      failed(error)
    },
  })
  stops.set(name, list.stop)
}

export const subscribeDocs = () =>
  follow('docs', collection(db, ISO_DOCUMENTS), allDocs, (error) => {
    console.error('[docs]', error)
    showToast(`Lỗi tải tài liệu: ${error.message}`, 'error')
  })
export const subscribeVersions = () => follow('versions', collection(db, ISO_VERSIONS), allVersions)
export const subscribeFolders = () => follow('folders', collection(db, ISO_FOLDERS), allFolders)
export const subscribeTemplates = () => follow('templates', collection(db, ISO_RECORD_TEMPLATES), allTemplates)

export const subscribeNCRs = () =>
  follow('ncrs', collection(db, ISO_NCRS), allNCRs, (error) => console.error('isoNCRs error:', error))
export const subscribeAuditPlans = () =>
  follow('plans', collection(db, ISO_AUDIT_PLANS), allAuditPlans, (error) =>
    console.error('isoAuditPlans error:', error),
  )

export const subscribeExternalStandards = () =>
  follow(
    'standards',
    collection(db, EXTERNAL_STANDARDS),
    allExternalStandards,
    (error) => console.error('isoExternalStandards error:', error),
    byText<ExternalStandard>(({ code }) => code),
  )

/** Everybody's for the administration and the secretary, who count the readers; else the person's own. */
export function subscribeReadAcks() {
  readAcks.full = !!modules.isAdmin || hasIsoRole('iso_owner')
  const all = collection(db, ISO_READ_ACKS)
  follow('acks', readAcks.full ? all : query(all, where('userId', '==', me())), allReadAcks)
}

/** Whatever the device has kept of earlier people, too. */
const mayRead = ({ isConfidential, createdBy, filledBy }: IsoRecord) =>
  !!modules.isAdmin || !isConfidential || createdBy === me() || filledBy === me()

/**
 * All records, or, where the server refuses them as a whole because some are confidential, the others and the person's
 * own: three queries, whose results come together.
 */
export function subscribeRecords() {
  stops.get('records')?.()
  lost.delete('records')
  const all = collection(db, ISO_RECORDS)
  const parts: { rows: IsoRecord[]; stop: () => void }[] = []
  const answered = new Set<unknown>()
  const stop = () => parts.splice(0).forEach((part) => part.stop())
  const fill = () => {
    const records = new Map(parts.flatMap(({ rows }) => rows.filter(mayRead).map((row) => [row.id, row])))
    allRecords.length = 0
    for (const record of records.values()) allRecords.push(record)
    changed('records', answered.size < parts.length)
  }
  const fail = (error: FirestoreError) => {
    console.error('[records]', error)
    lost.add('records')
    redraw()
  }
  const add = (source: Query, failed = fail) => {
    const part = { rows: [] as IsoRecord[], stop: () => {} }
    parts.push(part)
    const list = liveList<IsoRecord>(source, {
      rows: part.rows,
      changed: () => {
        if (!parts.includes(part)) return
        if (list && !list.fromCache) answered.add(part)
        fill()
      },
      failed,
    })
    part.stop = list.stop
  }
  add(all, (error) => {
    if (error.code !== 'permission-denied') return fail(error)
    stop()
    add(query(all, where('isConfidential', '==', false)))
    add(query(all, where('createdBy', '==', me())))
    add(query(all, where('filledBy', '==', me())))
  })
  stops.set('records', stop)
}

/** People and departments, once; a failure leaves what there was. */
export async function loadPersonnel() {
  try {
    const [people, departments] = await Promise.all([
      CatalogCache.list<(typeof allPersonnel)[number]>(db, PERSONNEL),
      CatalogCache.list<(typeof allDepartments)[number]>(db, DEPARTMENTS),
    ])
    allPersonnel.splice(0, Infinity, ...people.sort(byText(personLabel)))
    allDepartments.splice(0, Infinity, ...departments)
    loaded.add('people')
  } catch (error) {
    console.error('[personnel]', error)
  }
  redraw()
}

publish({
  subscribeDocs,
  subscribeFolders,
  subscribeVersions,
  subscribeTemplates,
  subscribeReadAcks,
  subscribeRecords,
  subscribeNCRs,
  subscribeAuditPlans,
  subscribeExternalStandards,
  loadPersonnel,
})
