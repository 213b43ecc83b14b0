// Puts a check-in and its photo into the company's stores, once each however often it is tried.
import { showToast } from '#diemdanh/page'
import { type Checkin, CHECKINS } from '#records/checkins'
import { db, doc, getDocFromServer, serverTimestamp, setDoc } from '#utils/db'
import { getDownloadURL, ref, storage, uploadBytes } from '#utils/files'

/** The server was reached, and said no. */
export const isRefused = (error: unknown) =>
  /unauthorized|permission-denied/.test((error as { code?: string }).code ?? '')

/** Nobody replaces a photo: the answer to a former attempt may have been lost. */
export async function upload(path: string, photo: Blob) {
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
  upload(`checkin_evidence/evidence_${at.getTime()}_${id}.jpg`, photo)

/**
 * Photo first: a record never points to one that is not there. `taken`: a check-in of earlier. What the server does not
 * let count at once (a device's clock that is days wrong, a face taken out meanwhile) is kept for a reviewer.
 */
export async function sendCheckin(id: string, record: Checkin, photo: Blob | undefined, at: Date, taken = true) {
  const evidencePhotoUrl = photo ? await uploadEvidence(photo, id, at) : ''
  const store = (state = record.adminVerifiedStatus) =>
    storeCheckin(id, { ...record, evidencePhotoUrl, adminVerifiedStatus: state }, taken ? at : undefined)
  try {
    await store()
  } catch (error) {
    if (!isRefused(error) || record.adminVerifiedStatus !== 'APPROVED') throw error
    await store('PENDING')
    showToast(`Điểm danh của ${record.employeeName ?? ''} chờ quản lý duyệt.`, 'warning')
  }
}

/** Without `taken` the server says the time. */
function storeCheckin(id: string, record: Checkin, taken?: Date) {
  const now = serverTimestamp() as unknown as Date
  return storeOnce(CHECKINS, id, { ...record, checkinTime: taken ?? now, createdAt: now }, 'teamLeaderId')
}

/** Nobody replaces a record either: refused, and there under the same name in the field `by`, it has arrived before. */
export async function storeOnce<Stored extends object>(
  collection: string,
  id: string,
  record: Stored,
  by: keyof Stored & string,
) {
  const place = doc(db, collection, id)
  try {
    await setDoc(place, record)
  } catch (error) {
    if (!isRefused(error)) throw error
    const stored = await getDocFromServer(place).catch(() => undefined)
    if (!stored?.exists() || stored.get(by) !== record[by]) throw error
  }
}

/** A photo may take its time on a weak network, but nobody waits longer for it. */
const PATIENCE = 15_000
const RETRY = 60_000

/** Sends now; what the network does not take is kept, and `sendKept` tries again. A refusal is thrown. */
export async function sendOrKeep(
  send: () => Promise<unknown>,
  keep: () => Promise<unknown>,
  sendKept: () => unknown,
): Promise<'stored' | 'kept'> {
  if (navigator.onLine) {
    const late = new Promise<'late'>((done) => setTimeout(() => done('late'), PATIENCE))
    try {
      if ((await Promise.race([send(), late])) !== 'late') return 'stored'
    } catch (error) {
      if (isRefused(error)) throw error
      console.warn('[send]', error)
    }
    setTimeout(sendKept, RETRY)
  }
  await keep()
  return 'kept'
}
