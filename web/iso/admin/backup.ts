// A copy of all data of the management system in one file, and the way back. Stored files are not in it, only their places.
import { showAlert, showConfirm } from '#components/dialog'
import { isIsoAdmin } from '#iso/page'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { STATUS_LABELS } from '#iso/constants'
import { codeOf } from '#iso/documents/core/codes'
import { ROUND_FIELDS } from '#iso/documents/core/signatures'
import { VERSION_FILES } from '#iso/documents/core/workflow'
import { noteStep } from '#iso/documents/history'
import { fileNumber, keepFile } from '#iso/records/versions/replace'
import { EXTERNAL_STANDARDS } from '#records/external-standards'
import { ISO_AUDIT_PLANS, QUESTION_SETS } from '#records/iso-audits'
import {
  ISO_DOCUMENTS,
  ISO_FOLDERS,
  ISO_READ_ACKS,
  ISO_STEPS,
  ISO_VERSIONS,
  type IsoDocument,
} from '#records/iso-documents'
import {
  ISO_RECORD_STEPS,
  ISO_RECORD_TEMPLATES,
  ISO_RECORD_VERSIONS,
  ISO_RECORDS,
  type IsoRecord,
} from '#records/iso-records'
import { ISO_NCRS } from '#records/shared-register'
import { inTransactionsThatGo } from '#utils/documents/batches'
import { showDayTime, thisMoment } from '#utils/dates'
import { collection, db, deleteField, doc, Timestamp, type WriteBatch } from '#utils/db'
import { publish } from '#utils/modules'
import { saveFile } from '#utils/papers/save-file'
import { readMany } from '#utils/lists/whole-collection'

/** In the order in which they come back: first what others point to. */
export const ISO_BACKUP_COLLECTIONS = [
  QUESTION_SETS.split('/')[0]!,
  EXTERNAL_STANDARDS,
  ISO_DOCUMENTS,
  ISO_VERSIONS,
  ISO_STEPS,
  ISO_READ_ACKS,
  ISO_RECORD_TEMPLATES,
  ISO_RECORDS,
  ISO_RECORD_VERSIONS,
  ISO_RECORD_STEPS,
  ISO_AUDIT_PLANS,
  ISO_NCRS,
  ISO_FOLDERS,
]

/** Who asked for the disposal of a record, who approved it, and when it was done. */
const DISPOSITION = [
  'dispositionRequestedBy',
  'dispositionRequestedAt',
  'dispositionReason',
  'dispositionApprovedBy',
  'dispositionApprovedAt',
  'disposedAt',
]
/**
 * What stands or falls with the state that comes back: a later approval or signature would stand for a file that it never
 * saw. Entries that lack one of these had none.
 */
const OF_ITS_STATE: Record<string, readonly string[]> = {
  [ISO_DOCUMENTS]: [
    ...VERSION_FILES,
    ...ROUND_FIELDS,
    'drafterUid',
    'reviewerUid',
    'pendingFor',
    'changeNote',
    'mergedFromRevision',
    'mergedInto',
    'mergedAt',
  ],
  [ISO_RECORDS]: ['versionCount', 'lastUpdatedNote', 'lastUpdatedBy', 'lastUpdatedAt', ...DISPOSITION],
  [ISO_AUDIT_PLANS]: ['conclusion', 'completedAt', 'completedBy'],
  [ISO_NCRS]: ['effectiveness', 'verifyNote', 'verifiedBy', 'verifiedAt', 'verifiedAtStr'],
}
/**
 * The deletions come first and the saved fields after them, so a field in the backup wins. An NCR
 * saved without `verifyNote` loses a later note, while one saved with it gets the saved text.
 */
const withoutLater = (name: string, fields: object) => ({
  ...Object.fromEntries((OF_ITS_STATE[name] ?? []).map((field) => [field, deleteField()])),
  ...fields,
})

/** By these a document is in force, and with what. */
const IN_FORCE = ['status', 'currentVersion', 'pdfUrl', 'softUrl'] as const

/** The file of a record that was disposed of is gone: what an earlier state says of both does not come back. */
const OF_DISPOSAL = ['status', 'fileUrl', 'filePath', ...DISPOSITION]
const without = (fields: object, names: readonly string[]) =>
  Object.fromEntries(Object.entries(fields).filter(([name]) => !names.includes(name)))

/**
 * A newer file and confirmations that came since are nowhere else: the file stays among the versions, they stay. The file that
 * comes back is the next one by its number: each number is one file's.
 */
function keepNewer(write: WriteBatch, stored: IsoRecord, back: Partial<IsoRecord>, reason: string) {
  // Records without confirmations count as having an empty list.
  const { signatures = [], filePath, versionCount } = stored
  // Both paths must be there and differ. If either side has no file, there is nothing to move
  // among the versions.
  const isOther = !!filePath && !!back.filePath && back.filePath !== filePath
  // Goes into the same write as the record, so the newer file is noted as a version together with
  // the change that takes it off the record.
  if (isOther) keepFile(write, stored, back.filePath!, reason)
  // If the stored file has number 2, the returning one becomes 3. On a repeated restore the paths
  // are equal and the stored count stays as it is.
  const number = isOther ? fileNumber(stored) + 1 : versionCount
  // Confirmations of the backup that the record no longer has, compared by uid and time. If the
  // backup has none, this is undefined, the field is not written and the merge leaves the stored
  // ones alone.
  const earlier = back.signatures?.filter((one) => !signatures.some(({ uid, at }) => uid === one.uid && at === one.at))
  // `versionCount` comes after `back` on purpose: `withoutLater` has put a deletion there, which
  // the number must override.
  return {
    ...back,
    ...(filePath && number && { versionCount: number }),
    ...(earlier && { signatures: [...signatures, ...earlier] }),
  }
}

type Entry = Record<string, unknown> & { _id: string }
type Backup = Record<string, unknown> & { _meta?: { createdAt?: string } }

/**
 * Applies `change` one level down; `encoded` and `decoded` pass themselves in and so reach any
 * depth. Texts, numbers, booleans, null and undefined come back as they are.
 */
const mapped = (value: unknown, change: (one: unknown) => unknown): unknown =>
  Array.isArray(value)
    ? value.map(change)
    : value && typeof value === 'object'
      ? Object.fromEntries(Object.entries(value).map(([key, one]) => [key, change(one)]))
      : value

/**
 * The time is caught before `mapped` sees it, which would take it apart like an ordinary object.
 * It is kept to the millisecond.
 */
const encoded = (value: unknown): unknown =>
  value instanceof Timestamp ? { _ts: value.toDate().toISOString() } : mapped(value, encoded)

function decoded(value: unknown): unknown {
  const time = (value as { _ts?: unknown } | null)?._ts
  // An object counts as a time only if `_ts` is its single key; with other keys beside it, it is
  // ordinary data and is walked through.
  if (!time || Object.keys(value as object).length > 1) return mapped(value, decoded)
  const instant = new Date(time as string)
  // An unreadable text such as "soon" would give an invalid date. The error makes the restore
  // count this one entry as failed and go on.
  if (Number.isNaN(+instant)) throw new Error(`Thời điểm không hợp lệ: ${String(time)}`)
  return Timestamp.fromDate(instant)
}

export async function backupIsoData() {
  if (!isIsoAdmin()) return showToast('Chỉ quản trị ISO được sao lưu', 'error')
  const question = [
    'Sao lưu toàn bộ dữ liệu ISO ra tệp JSON?',
    'Gồm: tài liệu, lần soát xét, hồ sơ, nhật ký, xác nhận đã đọc, kế hoạch đánh giá, sự không phù hợp, tiêu chuẩn ngoài, cấu hình.',
    'Lưu ý: tệp thật (PDF, Word) trong kho lưu trữ KHÔNG nằm trong sao lưu — chỉ có đường dẫn.',
  ]
  if (!(await showConfirm(question.join('\n\n')))) return
  showToast('Đang sao lưu, vui lòng chờ...', 'info')
  try {
    const now = thisMoment()
    const errors: Record<string, string> = {}
    // The collections are read side by side, each with its own catch. One that cannot be read
    // gives an empty list and an entry in `errors`, so the others are still saved and the file
    // itself says what it lacks.
    const found = await Promise.all(
      ISO_BACKUP_COLLECTIONS.map(async (name): Promise<[string, Entry[]]> => {
        try {
          const all = await readMany<object>(collection(db, name))
          return [name, all.map(({ id, data }) => ({ _id: id, ...(encoded(data) as object) }))]
        } catch (error) {
          errors[name] = (error as Error).message
          return [name, []]
        }
      }),
    )
    const unread = Object.keys(errors)
    const _meta = {
      version: 2,
      createdAt: now.toISOString(),
      createdBy: me.id,
      appVersion: 'iso-hoso-v2',
      collections: [...ISO_BACKUP_COLLECTIONS],
      ...(unread.length && { errors }),
    }
    // `_meta` stands first in the file; the restore refuses a file without it.
    const backup = { _meta, ...(Object.fromEntries(found) as Record<string, Entry[]>) }
    // `toISOString` writes UTC, so seven hours are added beforehand: 20:30 UTC becomes 03:30 of
    // the next day. This shifted clock is for the file name only, while `createdAt` keeps the true
    // instant. Colons are replaced because some systems do not allow them in file names.
    const clock = new Date(+now + 7 * 3_600_000).toISOString() // Vietnam's
    const name = `iso-backup-${clock.slice(0, 10)}_${clock.slice(11, 19).replaceAll(':', '-')}.json`
    saveFile(name, JSON.stringify(backup, null, 2), 'application/json')
    // Unread collections are in `found` too, with an empty list, so each listed name has its pair
    // and the lookup cannot miss.
    const count = (of: string) => found.find(([one]) => one === of)![1].length
    const total = found.reduce((sum, [, entries]) => sum + entries.length, 0)
    const missing = unread.length ? ` (không đọc được: ${unread.join(', ')})` : ''
    showToast(
      `✅ Sao lưu xong: ${count(ISO_DOCUMENTS)} tài liệu, ${count(ISO_RECORDS)} hồ sơ, ${count(ISO_NCRS)} NCR — tổng ${total} bản ghi${missing}`,
      unread.length ? 'warning' : 'success',
    )
  } catch (error) {
    console.error(error)
    showToast(`Lỗi sao lưu: ${reasonOf(error)}`, 'error')
  }
}

export async function onRestoreIsoFilePicked({ target }: Event) {
  const field = target as HTMLInputElement
  const file = field.files?.[0]
  if (!file) return
  try {
    let data: Backup
    // Has its own catch, so that only a parsing error is reported as invalid JSON and not
    // something that goes wrong later in the restore.
    try {
      data = JSON.parse(await file.text()) as Backup
    } catch (error) {
      return showToast(`Tệp JSON không hợp lệ: ${(error as Error).message}`, 'error')
    }
    await restoreIsoData(data)
  } finally {
    // Browsers fire no change event if the value stays the same. Being in `finally`, this also
    // runs after invalid JSON or a cancelled question.
    field.value = '' // the same file can be chosen again
  }
}

/** An id names one document of its collection, and nothing below or beside it. */
const isId = (id: unknown): id is string =>
  typeof id === 'string' && !!id && !/^\.\.?$|\/|^__.*__$/.test(id) && new TextEncoder().encode(id).length <= 1500

type State = Pick<IsoDocument, (typeof IN_FORCE)[number]>
/**
 * Gives for instance "lần 00, Hiệu lực". A missing part is left out with its comma, and a status
 * without a label appears as it is stored.
 */
const stateOf = ({ status, currentVersion }: Partial<State>) =>
  [currentVersion && `lần ${currentVersion}`, status && (STATUS_LABELS[status] ?? status)].filter(Boolean).join(', ')

/** What the history says of a document that gets another state, or had been deleted. An empty store is only filled. */
function comesBack(stored: Partial<State> | undefined, fields: Partial<State>, isInUse: boolean) {
  // In a store that already has documents, an absent one was deleted since the backup and gets a
  // note. In an empty store the result is false and nothing is noted.
  if (!stored) return isInUse && `Đã xoá → ${stateOf(fields)}`
  // Missing, null and empty count as equal, so a field that was merely never set does not look
  // like a change of state.
  const isSame = IN_FORCE.every((name) => (fields[name] ?? '') === (stored[name] ?? ''))
  return !isSame && `${stateOf(stored)} → ${stateOf(fields)}`
}

/** What was deleted or withdrawn does not come into force beside a document that has got its code since. The codes by their ids. */
function replacedSince(stored: Map<string, object>, entries: unknown) {
  // Codes of all stored documents in force, brought to one form by `codeOf` so that they can be
  // compared.
  const inForce = new Set(
    [...stored.values()].flatMap((one: Partial<IsoDocument>) => (one.status === 'active' ? [codeOf(one.docCode)] : [])),
  )
  // A document still in force in the store is no rival to itself; it is overwritten like any
  // other.
  const stands = (id: string) => (stored.get(id) as Partial<IsoDocument> | undefined)?.status === 'active'
  // All must hold: the entry has a code, is active in the backup, is not in force now, and its
  // code is in force on another document. If HD-KT-01 was deleted and created again under a new
  // id, the old one is caught here.
  const isReplaced = (one: Entry | null) =>
    !!one?.docCode && one.status === 'active' && !stands(one._id) && inForce.has(codeOf(one.docCode))
  const found = Array.isArray(entries) ? (entries as (Entry | null)[]).filter(isReplaced) : []
  return new Map(found.map((one) => [one!._id, codeOf(one!.docCode)]))
}

/** Adds and overwrites field by field; no document is deleted. */
export async function restoreIsoData(data: Backup | null) {
  if (!isIsoAdmin()) return showToast('Chỉ quản trị ISO được phục hồi', 'error')
  if (!data?._meta) return showToast('Tệp sao lưu không đúng định dạng', 'error')
  // Goes by the fixed list and not by the keys of the file: the order stays right, and unknown
  // collections in the file are never written.
  const parts = ISO_BACKUP_COLLECTIONS.flatMap((name) => {
    const entries = data[name]
    return Array.isArray(entries) ? [{ name, entries: entries as (Entry | null)[] }] : []
  })
  const total = parts.reduce((sum, { entries }) => sum + entries.length, 0)
  const question = [
    `⚠️ Phục hồi từ sao lưu ngày ${data._meta.createdAt ?? '?'}`,
    parts.map(({ name, entries }) => `${name}: ${entries.length}`).join('\n'),
    `Tổng: ${total} bản ghi.`,
    'Cách làm: ghi đè nếu trùng mã. KHÔNG xoá dữ liệu hiện có mà tệp sao lưu không có.',
    'Tiếp tục?',
  ]
  // Nothing is written until both questions have been answered with yes.
  if (!(await showConfirm(question.join('\n\n')))) return
  const again =
    'XÁC NHẬN LẦN 2: Phục hồi có thể ghi đè dữ liệu hiện tại. Đã sao lưu dữ liệu hiện tại ra tệp trước chưa?'
  if (!(await showConfirm(again))) return
  showToast('Đang phục hồi, vui lòng chờ...', 'info')
  let before: Record<string, Map<string, object>>
  try {
    // The present state of documents and records is read before the first write, since the
    // decisions below compare with it. If that fails, the restore stops with nothing changed.
    before = Object.fromEntries(
      await Promise.all(
        [ISO_DOCUMENTS, ISO_RECORDS].map(async (name) => {
          const all = await readMany<object>(collection(db, name))
          return [name, new Map(all.map(({ id, data }) => [id, data]))] as const
        }),
      ),
    )
  } catch (error) {
    return showToast(`Chưa phục hồi gì, không đọc được dữ liệu hiện tại: ${reasonOf(error)}`, 'error')
  }
  // Worked out from the state before the restore, so documents that the restore itself brings back
  // do not count as rivals.
  const replaced = replacedSince(before[ISO_DOCUMENTS]!, data[ISO_DOCUMENTS])
  const of = showDayTime(data._meta.createdAt) || '?'
  // `failures` runs over all collections, while `failed` starts again for each one and feeds the
  // notes of the final toast.
  let [restored, failures] = [0, 0]
  const notes: string[] = []
  for (const { name, entries } of parts) {
    const all: { id: string; fields: object }[] = []
    let failed = 0
    const fail = (id: unknown, error: unknown) => {
      failed++
      console.error('[restore]', name, id, error)
    }
    for (const entry of entries) {
      // An entry without an id raises the total but not the count of its collection, so the total
      // can exceed the sum of the numbers in brackets.
      if (!entry?._id) {
        failures++
        continue
      }
      // The id is split off here, because it names the document and must not be written as one of
      // its fields.
      const { _id: id, ...fields } = entry
      try {
        // Id and times are checked inside the try, so a bad entry is counted and left out before
        // any transaction and does not hold up the others.
        if (!isId(id)) throw new Error('Mã bản ghi không hợp lệ')
        const isReplaced = name === ISO_DOCUMENTS && replaced.has(id)
        // The status is set after the decoded fields and so overrides the "active" of the backup.
        all.push({ id, fields: { ...(decoded(fields) as object), ...(isReplaced && { status: 'expired' }) } })
      } catch (error) {
        fail(id, error)
      }
    }
    const { written, refused } = await inTransactionsThatGo(
      db,
      all,
      (batch, { id, fields }) => {
        // Undefined for new documents and for collections that were not read beforehand; only
        // documents and records have a map in `before`.
        const stored = before[name]?.get(id) as Partial<State> | undefined
        const isGone = name === ISO_RECORDS && (stored as Partial<IsoRecord>)?.status === 'disposed'
        // A disposed record keeps its disposal and gets no deletions either, because those would
        // wipe out who disposed of it and when.
        const back = isGone ? without(fields, OF_DISPOSAL) : withoutLater(name, fields)
        // Comes after `withoutLater`, so that the version number found by `keepNewer` replaces the
        // deletion. The id is added because the stored data does not contain it.
        const whole =
          name === ISO_RECORDS && stored
            ? keepNewer(batch, { ...stored, id } as IsoRecord, back, `Phục hồi từ sao lưu ${of}`)
            : back
        // With `merge`, fields that the entry does not name stay as they are, and the deletions
        // take out single fields. Without it the stored document would be replaced as a whole.
        batch.set(doc(db, name, id), whole, { merge: true })
        // The check of the name comes first and protects `before[name]!`, which does not exist for
        // most collections.
        const comment = name === ISO_DOCUMENTS && comesBack(stored, fields, before[name]!.size > 0)
        // Written in the same batch as the document, so a change of state and its history entry go
        // through or fail together.
        if (comment) noteStep(batch, { documentId: id, step: 'restore', comment: `${comment} (sao lưu ${of})` })
      },
      { singly: true },
    )
    restored += written
    // Refused writes join the unreadable entries of this collection, and must do so before
    // `failed` is added to the total on the next line.
    for (const { item, error } of refused) fail(item.id, error)
    failures += failed
    if (failed) notes.push(`${name} ${failed}`)
  }
  const where = notes.length ? ` (${notes.join(', ')})` : ''
  showToast(
    `✅ Phục hồi xong: ${restored} thành công, ${failures} lỗi${where}. Đang tải lại trang...`,
    failures ? 'warning' : 'success',
  )
  // Awaited before the timer starts, so the reload cannot take the notice away while it is being
  // read.
  if (replaced.size)
    await showAlert(
      `Mã ${[...replaced.values()].join(', ')} đã có tài liệu khác đang hiệu lực: bản phục hồi nằm trong Lưu trữ.`,
    )
  // The reload makes all screens start from the restored data; the three seconds leave the result
  // on the screen for a while.
  setTimeout(() => location.reload(), 3000)
}

publish({ ISO_BACKUP_COLLECTIONS, backupIsoData, restoreIsoData, onRestoreIsoFilePicked })
