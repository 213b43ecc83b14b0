// Puts a check-in and its photo into the company's stores, once each however often it is tried.
import { showToast } from '#components/toast'
import { type Checkin, CHECKINS } from '#records/checkins'
import { db, doc, type DocumentReference, getDocFromServer, runTransaction, serverTimestamp } from '#utils/db'
import { getDownloadURL, ref, storage, uploadBytes } from '#utils/server/files'
import { whileNetworkHolds } from '#utils/network'
import { sentAgain } from '#utils/documents/once'
import { rightNow } from '#utils/server/server-clock'

/** The server was reached, and said no. */
export const isRefused = (error: unknown) =>
  /unauthorized|permission-denied/.test((error as { code?: string }).code ?? '')

/** Nobody replaces a photo: the answer to a former attempt may have been lost. */
export async function storePhoto(path: string, photo: Blob) {
  const place = ref(storage, path)
  try {
    await uploadBytes(place, photo, { contentType: 'image/jpeg' })
  } catch (error) {
    if (!isRefused(error)) throw error
    return getDownloadURL(place).catch(() => {
      throw error
    })
  }
  return getDownloadURL(place)
}

/** Answers the photo's address. `id` is the check-in's, `at` when it was taken. */
export const uploadEvidence = (photo: Blob, id: string, at: Date) =>
  storePhoto(`checkin_evidence/evidence_${at.getTime()}_${id}.jpg`, photo)

/** Milliseconds. A photo may take its time on a weak network, but nobody waits longer for it. */
export const PHOTO_TIMEOUT = 15_000
/** While the network keeps everybody waiting: thirty people stand in line. */
const SHORT_TIMEOUT_MS = 2500
const RETRY_MS = 60_000

/** The server's time for what happens now; what was under way for longer keeps the device's. */
export const momentOf = (at: Date) => (rightNow() - +at < PHOTO_TIMEOUT ? (serverTimestamp() as unknown as Date) : at)

/** Why a reviewer has it. */
const NOT_AT_ONCE =
  'Người đã nghỉ việc hoặc của đơn vị khác, khuôn mặt không còn được dùng, hoặc ngày của máy sai: cần người duyệt'

/** Of one sending, ms apart at most. */
const ONE_SENDING_MS = 10_000
const waiting = { names: [] as string[], at: 0 }
/** One message names them all: the next would cover the one before. */
function tellWaiting(name = '') {
  if (Date.now() - waiting.at > ONE_SENDING_MS) waiting.names = []
  waiting.names.push(name)
  waiting.at = Date.now()
  showToast(
    `Điểm danh của ${waiting.names.join(', ')} chờ duyệt: người, đơn vị hoặc ngày của máy chưa khớp.`,
    'warning',
  )
}

/**
 * Photo first: a record never points to one that is not there. `now`: it has not waited. What the server does not let
 * count at once (a device's clock that is days wrong, a face taken out meanwhile) is kept for a reviewer: then it
 * answers "waits".
 */
export async function sendCheckin(id: string, record: Checkin, photo: Blob | undefined, at: Date, now = false) {
  const evidencePhotoUrl = photo ? await uploadEvidence(photo, id, at) : ''
  const store = (adminVerifiedStatus = record.adminVerifiedStatus, why?: string) => {
    const made = () => {
      const times = { checkinTime: now ? momentOf(at) : at, createdAt: serverTimestamp() as unknown as Date }
      return { ...record, evidencePhotoUrl, adminVerifiedStatus, ...(why && { offlineSyncNote: why }), ...times }
    }
    return storeEvidence(CHECKINS, id, made, 'teamLeaderId')
  }
  try {
    await store()
    return 'counts' as const
  } catch (error) {
    if (!isRefused(error) || record.adminVerifiedStatus !== 'APPROVED') throw error
    await store('PENDING', NOT_AT_ONCE)
    tellWaiting(record.employeeName)
    void import('#diemdanh/enrolment/device-faces').then(({ dropTakenBack }) => dropTakenBack()).catch(console.warn)
    return 'waits' as const
  }
}

/** Now or not at all: what the SDK holds until the network is back would get the server's time of then. */
const sendNow = (place: DocumentReference, record: () => object) =>
  sentAgain(() => runTransaction(db, async (transaction) => void transaction.set(place, record())))

/** Nobody replaces a record either: refused, and there under the same name in the field `by`, it has arrived before. */
export async function storeEvidence<Stored extends object>(
  collection: string,
  id: string,
  record: () => Stored,
  by: keyof Stored & string,
  write: (place: DocumentReference, record: () => Stored) => Promise<unknown> = sendNow,
) {
  const place = doc(db, collection, id)
  try {
    await write(place, record)
  } catch (error) {
    if (!isRefused(error)) throw error
    const stored = await getDocFromServer(place).catch(() => undefined)
    if (!stored?.exists() || stored.get(by) !== record()[by]) throw error
  }
}

let patience = PHOTO_TIMEOUT

/**
 * On the device first, so that a battery that dies meanwhile loses nothing; then it is sent. `keep` answers how it is
 * taken off the device again once it has arrived; until then `sendKept` tries anew. A refusal is thrown.
 */
export async function sendOrKeep(
  send: () => Promise<unknown>,
  keep: () => Promise<() => Promise<unknown>>,
  sendKept: () => unknown,
  wait = patience,
): Promise<'stored' | 'kept'> {
  const kept = await keep().then(
    (forget) => ({ forget }),
    (problem: unknown) => ({ problem }), // such a device needs the network
  )
  const forget = async () => 'forget' in kept && kept.forget()
  if ('problem' in kept && navigator.onLine) {
    await whileNetworkHolds(send())
    return 'stored'
  }
  if (navigator.onLine) {
    const late = new Promise<'late'>((done) => setTimeout(() => done('late'), wait))
    const sending = send().then(() => {
      patience = PHOTO_TIMEOUT
      return forget()
    })
    try {
      if ((await Promise.race([sending, late])) !== 'late') return 'stored'
      patience = SHORT_TIMEOUT_MS
    } catch (error) {
      if (isRefused(error)) {
        await forget()
        throw error
      }
      console.warn('[send]', error)
    }
    setTimeout(sendKept, RETRY_MS)
  }
  if ('problem' in kept) throw kept.problem
  return 'kept'
}
