// Records made under the documents of the management system. A confidential one reaches only who made or filled it, and the
// administrators.
import { isDeepStrictEqual } from 'node:util'
import { mayDeleteRecord, ownsRecord } from '#iso/records/core/rights'
import {
  ISO_RECORD_STEPS,
  ISO_RECORD_TEMPLATES,
  ISO_RECORD_VERSIONS,
  ISO_RECORDS,
  type IsoRecord,
  type IsoRecordStep,
  type IsoRecordVersion,
  RECORD_FIELDS,
} from '#records/iso-records'
import type { Ask, Rules } from '#backend/rules/index'
import { type Asker, changed, colleagues, isAdmin, isJustNow, isLately } from '#backend/rules/people'
import { isoDocument, isNow, isOwnName } from './iso-traces'
import { isOwnFile, isSameFile } from '#backend/rules/own-files'
import { noteUnless } from '#backend/rules/refusal'
import { type NumberBook, runsOn } from '#backend/rules/running-numbers'
import { isIsoAdmin, isProven, seesAll, TRACES, uidOf } from './iso'

export const isOpenTo = (ask: Asker, record: () => Partial<IsoRecord> | null) =>
  seesAll(ask) ||
  isProven(
    () => record()?.isConfidential === false,
    () => record()?.createdBy === uidOf(ask),
    () => record()?.filledBy === uidOf(ask),
  )

type Confirmation = NonNullable<IsoRecord['signatures']>[number]
const RECORD_FILE = ['fileUrl', 'filePath', 'fileName', 'fileType', 'fileSize']
const NEW_FILE = [...RECORD_FILE, 'versionCount', 'lastUpdatedNote', 'lastUpdatedBy', 'lastUpdatedAt']
const DISPOSAL = ['status', 'dispositionRequestedBy', 'dispositionRequestedAt', 'dispositionReason']

/** Its file lies in its own folder: who disposes of a record removes what it names. */
const foldersOf = (id: string, { documentId }: IsoRecord) => [`iso/${documentId}/records/${id}/`, `iso/records/${id}/`]
export const namesOwnFile = (id: string, record: IsoRecord) =>
  !record.filePath || foldersOf(id, record).some((folder) => record.filePath!.startsWith(folder))
const filePlace = (record: IsoRecord | null) => ({ url: record?.fileUrl, path: record?.filePath })

/** Days that a confirmation may wait on a device without a network. */
const LONGEST_WAIT = 31

/** Confirmations are added in one's own name, which prints carry; those that there are stay. */
function confirms(ask: Ask, { signatures: before = [] }: IsoRecord, { signatures: now = [] }: IsoRecord) {
  const [added, ...more] = now.slice(before.length)
  const kept = JSON.stringify(now.slice(0, before.length)) === JSON.stringify(before)
  if (!kept || !added || more.length) return false
  return added.uid === uidOf(ask) && !!added.name && isOwnName(ask, added.name) && isLately(added.at, LONGEST_WAIT)
}

/** Administrators confirm for nobody else, either. A backup brings earlier confirmations. */
function keepsConfirmations(ask: Ask) {
  const [before, now] = [ask.doc, ask.next].map(
    (one) => (one as IsoRecord | null)?.signatures ?? [],
  ) as Confirmation[][]
  const added = now!.filter((one) => !before!.some((other) => isDeepStrictEqual(one, other)))
  const isOwn = ({ uid, name }: Confirmation) => uid === uidOf(ask) && isOwnName(ask, name)
  return noteUnless(
    added.every((one) => isOwn(one) || (isAdmin(ask) && !isJustNow(new Date(one.at ?? 0)))),
    'confirmed in the name of somebody else',
  )
}

/** Codes as pages propose them, "BM-05_202612_003": after the last one that they can read there would be no next. */
const recordBook: NumberBook = {
  name: ISO_RECORDS,
  placeOf({ recordCode }) {
    const [, series, number] = /^(.+_\d{6}_)(\d{1,5})$/.exec(String(recordCode ?? '')) ?? []
    return series ? [series, Number(number)] : undefined
  },
  ofSeries: (series) => ['attachmentCode', '==', series.slice(0, -'_202612_'.length)],
  begins: 999,
}

/** What happens to a record later, each by whose step it is. */
const LATER = ['signatures', 'dispositionApprovedBy', 'dispositionApprovedAt', 'disposedAt', ...DISPOSAL.slice(1)]

/** Others may have confirmed it with the file that it had: that stays among its versions. */
const keepsFile = ({ id, stored }: Ask, { fileUrl, filePath }: IsoRecord, next: IsoRecord) =>
  !fileUrl ||
  !filePath ||
  (fileUrl === next.fileUrl && filePath === next.filePath) ||
  (stored(ISO_RECORD_VERSIONS) as Partial<IsoRecordVersion>[]).some(
    ({ parentRecordId, pdfUrl, pdfPath }) => parentRecordId === id && pdfUrl === fileUrl && pdfPath === filePath,
  )

/** The trail outlives the record, and says who deleted it. */
const isTold = ({ id, stored }: Ask) =>
  (stored(ISO_RECORD_STEPS) as Partial<IsoRecordStep>[]).some(
    ({ recordId, action }) => recordId === id && action === 'delete',
  )

function begins(ask: Ask, next: IsoRecord) {
  const uid = uidOf(ask)
  return (
    next.createdBy === uid &&
    next.filledBy === uid &&
    isJustNow(next.createdAt) &&
    isJustNow(next.filledAt) &&
    next.status === 'active' &&
    typeof next.isConfidential === 'boolean' &&
    LATER.every((name) => ask.next![name] == null) &&
    !!isoDocument(ask, next.documentId) &&
    runsOn(ask, recordBook)
  )
}

interface Change {
  sets: readonly string[]
  may: (ask: Ask, doc: IsoRecord, next: IsoRecord) => boolean
}

/** What a record says is never rewritten. This is what happens to it later. */
const changes: Record<string, Change> = {
  'who may read it confirms it': {
    sets: ['signatures'],
    may: (ask, doc, next) => isOpenTo(ask, () => doc) && confirms(ask, doc, next),
  },
  'its people give it another file': {
    sets: NEW_FILE,
    may: (ask, doc, next) => ownsRecord(doc, uidOf(ask)) && keepsFile(ask, doc, next),
  },
  'its people propose its disposal': {
    sets: DISPOSAL,
    may: (ask, doc, next) =>
      ownsRecord(doc, uidOf(ask)) &&
      doc.status !== 'pending_disposal' &&
      next.status === 'pending_disposal' &&
      next.dispositionRequestedBy === uidOf(ask),
  },
}

function writesRecord(ask: Ask) {
  if (isIsoAdmin(ask)) return keepsConfirmations(ask)
  const [doc, next] = [ask.doc, ask.next] as [IsoRecord | null, IsoRecord | null]
  if (!next)
    return !!doc && mayDeleteRecord(doc, uidOf(ask)) && noteUnless(isTold(ask), 'without its entry in the trail')
  if (!isSameFile(filePlace(doc), filePlace(next)) && !isOwnFile(ask, foldersOf(ask.id, next), filePlace(next)))
    return false
  if (!doc) return begins(ask, next)
  const names = changed(ask).filter((name) => !TRACES.includes(name))
  return (
    doc.status !== 'disposed' &&
    Object.values(changes).some(({ sets, may }) => names.every((name) => sets.includes(name)) && may(ask, doc, next))
  )
}

const recordAt = (ask: Asker, id: unknown) =>
  id ? (ask.get(`${ISO_RECORDS}/${String(id)}`) as IsoRecord | null) : null

/** What tells of a record is as open as the record. That of a deleted one is the administration's. */
const tellsOf = (name: 'recordId' | 'parentRecordId') => (ask: Ask) =>
  isOpenTo(ask, () => recordAt(ask, ask.doc?.[name]))

/** Only added to: in one's own name, together with what it tells of. */
function adds(ask: Ask, fits: (before: IsoRecord, after: IsoRecord | null) => boolean) {
  if (!ask.next) return false
  if (isIsoAdmin(ask)) return !ask.doc || !changed(ask).length // a backup that is played back
  if (ask.doc) return false
  const entry = ask.next as Partial<IsoRecordStep & IsoRecordVersion>
  const { recordId, parentRecordId, fromUid, archivedBy } = entry
  const id = recordId ?? parentRecordId
  const before = recordAt(ask, id)
  return (
    (fromUid ?? archivedBy) === uidOf(ask) &&
    isOwnName(ask, entry.fromName) &&
    isNow(entry.timestamp ?? entry.archivedAt) &&
    !!before &&
    isOpenTo(ask, () => before) &&
    fits(before, ask.after(`${ISO_RECORDS}/${id}`) as IsoRecord | null)
  )
}

const writesRecordStep = (ask: Ask) =>
  adds(ask, (before, after) => {
    switch ((ask.next as unknown as IsoRecordStep).action) {
      case 'download':
        return !!after
      case 'delete':
        return !after
      case 'disposition_request':
        return before.status !== 'pending_disposal' && after?.status === 'pending_disposal'
      case 'file_update':
        return !!after && after.filePath !== before.filePath
      case 'esign':
        return (after?.signatures ?? []).length > (before.signatures ?? []).length
      default:
        return false
    }
  })

/** The file that the record leaves with this commit. */
const writesRecordVersion = (ask: Ask) =>
  adds(ask, (before, after) => {
    const { pdfUrl, pdfPath } = ask.next as unknown as IsoRecordVersion
    const isItsFile = !!pdfPath && isSameFile({ url: pdfUrl, path: pdfPath }, filePlace(before))
    return !!after && isItsFile && after.filePath !== before.filePath
  })

export const rules: Rules = {
  [ISO_RECORDS]: { holds: RECORD_FIELDS, read: (ask) => isOpenTo(ask, () => ask.doc), write: writesRecord },
  [ISO_RECORD_STEPS]: { read: tellsOf('recordId'), write: writesRecordStep },
  [ISO_RECORD_VERSIONS]: { read: tellsOf('parentRecordId'), write: writesRecordVersion },
  [ISO_RECORD_TEMPLATES]: { read: colleagues, write: isIsoAdmin },
}
