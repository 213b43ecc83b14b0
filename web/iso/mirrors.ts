// The page's lists follow their collections; screens, counts and the bell read the lists and ask the back end for nothing.
import { redraw } from '#components/screens'
import { list } from '#components/tables/list'
import { showToast, takeBackMessages } from '#components/toast'
import { isIsoAdmin } from '#iso/page'
import type { FollowedName } from '#records/followed-names'
import { DEPARTMENTS } from '#records/departments'
import { EXTERNAL_STANDARDS, type ExternalStandard } from '#records/external-standards'
import { ISO_AUDIT_PLANS } from '#records/iso-audits'
import { ISO_DOCUMENTS, ISO_FOLDERS, ISO_READ_ACKS, ISO_VERSIONS } from '#records/iso-documents'
import { ISO_RECORD_TEMPLATES, ISO_RECORDS } from '#records/iso-records'
import { PERSONNEL } from '#records/personnel'
import { ISO_NCRS } from '#records/shared-register'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { collection, db, query, where, type FirestoreError, type Query } from '#utils/db'
import { keptCollection } from '#utils/lists/kept-collection'
import { networkIsAway, whenNetworkReturns } from '#utils/network'
import { liveList } from '#utils/lists/live-list'
import type { AnyOf, Conditions } from '#utils/lists/whole-collection'
import { me } from '#utils/me'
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
  isKnown,
  loaded,
  readAcks,
  seesAllRecords,
} from './page'

type Name = typeof loaded extends Set<infer One> ? One : never
const stops = new Map<Name, () => void>()
/** Reads a list anew, as it was asked for last. */
const starts = new Map<Name, () => unknown>()
whenNetworkReturns(() => [...starts].forEach(([name, start]) => !isKnown(name) && start()))

const changed = (name: Name, fromCache: boolean) => {
  if (!fromCache) loaded.add(name)
  void modules.updateNotifications?.()
  redraw()
}

/** A whole list; called again it starts anew. Answers when the first rows are there. */
function follow<Row extends { id: string }>(
  name: Name,
  source: Query,
  rows: Row[],
  failed = (error: FirestoreError) => console.error(`[${name}]`, error),
  order?: (a: Row, b: Row) => number,
) {
  stops.get(name)?.()
  starts.set(name, () => follow(name, source, rows, failed, order))
  lost.delete(name)
  const followed = liveList<Row>(source, {
    rows,
    order,
    changed: () => changed(name, followed?.fromCache ?? true),
    failed(error) {
      lost.add(name)
      failed(error)
    },
  })
  stops.set(name, followed.stop)
  return followed.ready
}

const UNREAD = 'Lỗi tải tài liệu'
/** The same for what grows by thousands, which the device keeps. Answers when the first rows are there, or cannot be had. */
async function followWhole<Row extends { id: string }>(
  name: Name,
  path: FollowedName,
  rows: Row[],
  newest: string,
  part?: AnyOf,
) {
  stops.get(name)?.()
  starts.set(name, () => followWhole(name, path, rows, newest, part))
  lost.delete(name)
  const renewed = () => {
    if (source.fresh && lost.delete(name) && name === 'docs') takeBackMessages(UNREAD)
    changed(name, !source.fresh)
  }
  const source = list<Row>(path, { rows, newest, part, follow: true, renewed })
  stops.set(name, source.stop)
  const whole = source.load().then(async (isRead) => {
    // Without a network the device's rows serve.
    await source.showCopy()
    const isLost = !isRead && !(rows.length && networkIsAway())
    if (isLost) lost.add(name)
    if (isLost && name === 'docs') showToast(`${UNREAD}: ${source.problem}`, 'error')
    renewed()
  })
  await Promise.race([whole, source.showCopy()])
}

let docsShown = Promise.resolve()
/** The first documents are there: what follows does not hold them up. */
export const whenDocsShown = () => docsShown
export const subscribeDocs = () => {
  docsShown = followWhole('docs', ISO_DOCUMENTS, allDocs, 'updatedAt')
}
export const subscribeVersions = () => void followWhole('versions', ISO_VERSIONS, allVersions, 'createdAt')
export const subscribeFolders = () => void follow('folders', collection(db, ISO_FOLDERS), allFolders)
export const subscribeTemplates = () => void follow('templates', collection(db, ISO_RECORD_TEMPLATES), allTemplates)

export const subscribeNCRs = () => void followWhole('ncrs', ISO_NCRS, allNCRs, 'createdAt')
export const subscribeAuditPlans = () =>
  void follow('plans', collection(db, ISO_AUDIT_PLANS), allAuditPlans, (error) =>
    console.error('isoAuditPlans error:', error),
  )

export const subscribeExternalStandards = () =>
  void follow(
    'standards',
    collection(db, EXTERNAL_STANDARDS),
    allExternalStandards,
    (error) => console.error('isoExternalStandards error:', error),
    byText<ExternalStandard>(({ code }) => code),
  )

/** Everybody's for the administration and the secretary, who count the readers; else the person's own. */
export function subscribeReadAcks() {
  readAcks.full = isIsoAdmin() || hasIsoRole('iso_owner')
  if (readAcks.full) void followWhole('acks', ISO_READ_ACKS, allReadAcks, 'readAt')
  else {
    void keptCollection(ISO_READ_ACKS).forget() // the person may have had the right before
    void follow('acks', query(collection(db, ISO_READ_ACKS), where('userId', '==', me.id)), allReadAcks)
  }
}

/** All records for administrators and auditors; for others those that are not confidential, and their own. */
export function subscribeRecords() {
  const open: Conditions = [
    ['isConfidential', '==', false],
    ['createdBy', '==', me.id],
    ['filledBy', '==', me.id],
  ]
  const seesAll = seesAllRecords()
  if (!seesAll) void keptCollection(ISO_RECORDS).forget() // the person may have had the right before
  void followWhole('records', ISO_RECORDS, allRecords, 'createdAt', seesAll ? undefined : { any: open })
}

/** People and departments, once; a failure leaves what there was. */
export async function loadPersonnel() {
  starts.set('people', loadPersonnel)
  lost.delete('people')
  try {
    const [people, departments] = await Promise.all([
      CatalogCache.list<(typeof allPersonnel)[number]>(db, PERSONNEL),
      CatalogCache.list<(typeof allDepartments)[number]>(db, DEPARTMENTS),
    ])
    const names = new Map(people.map((one) => [one, personLabel(one)])) // sorting two thousand asks for each twenty times
    allPersonnel.splice(0, Infinity, ...people.sort(byText((one) => names.get(one))))
    allDepartments.splice(0, Infinity, ...departments)
    loaded.add('people')
  } catch (error) {
    console.error('[personnel]', error)
    lost.add('people')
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
