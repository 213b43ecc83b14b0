// Puts a check-in and its photo into the company's stores, once each however often it is tried.
import { type Checkin, CHECKINS } from '#records/checkins'
import { db, doc, getDocFromServer, serverTimestamp, setDoc } from '#utils/db'
import { getDownloadURL, ref, storage, uploadBytes } from '#utils/files'

/** The server was reached, and said no. */
export const isRefused = (error: unknown) =>
  /unauthorized|permission-denied/.test((error as { code?: string }).code ?? '')

/** Nobody replaces a photo: the answer to a former attempt may have been lost. */
async function upload(path: string, photo: Blob) {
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

/** Photo first: a record never points to one that is not there. `taken`: a check-in of earlier. */
export async function sendCheckin(id: string, record: Checkin, photo: Blob | undefined, at: Date, taken = true) {
  const evidencePhotoUrl = photo ? await uploadEvidence(photo, id, at) : ''
  await storeCheckin(id, { ...record, evidencePhotoUrl }, taken ? at : undefined)
}

/** Without `taken` the server says the time. */
async function storeCheckin(id: string, record: Checkin, taken?: Date) {
  const now = serverTimestamp() as unknown as Date
  const place = doc(db, CHECKINS, id)
  try {
    await setDoc(place, { ...record, checkinTime: taken ?? now, createdAt: now })
  } catch (error) {
    if (!isRefused(error)) throw error
    const stored = (await getDocFromServer(place).catch(() => undefined))?.data() as Checkin | undefined
    if (stored?.teamLeaderId !== record.teamLeaderId) throw error
  }
}
