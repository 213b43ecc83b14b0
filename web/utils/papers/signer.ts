// What a person signs with on every page: the picture of the own signature, and the number of the identity card.
import { PERSONNEL, type PersonnelPrivate } from '#records/personnel'
import { USER_SIGNATURES } from '#records/signing'
import { db, doc, getDoc, serverTimestamp, setDoc } from '#utils/db'
import { shrinkPicture } from '#utils/offline/evidence'
import { fileToBase64 } from '#utils/server/base64'
import { getDownloadURL, ref, storage, uploadBytesResumable } from '#utils/server/files'

/** All its 12 digits, or ''. The signing service asks some signers for it. */
export async function cardNumber(uid: string): Promise<string> {
  const card = await getDoc(doc(db, PERSONNEL, uid, 'private', 'info')).catch(() => undefined)
  const digits = (card?.data() as PersonnelPrivate | undefined)?.cccd?.replace(/\D/g, '') ?? ''
  return digits.length === 12 ? digits : ''
}

const endings: Record<string, string> = { 'image/png': 'png', 'image/jpeg': 'jpg' }
const MAX_BYTES = 1_048_576

export const signatureProblem = ({ type, size }: Pick<File, 'type' | 'size'>) =>
  !endings[type] ? 'type' : size > MAX_BYTES ? 'size' : undefined

/** A record holds 1 MB in all, and base64 is a third longer than its bytes. */
async function fitting(file: File): Promise<Blob> {
  const MOST = 600_000
  let picture: Blob = file
  for (const longest of [1400, 900, 500]) {
    if (picture.size <= MOST) break
    picture = await shrinkPicture(file, { longest, type: file.type })
  }
  return picture
}

interface Keep {
  uid: string
  userName: string
  /** The share that has been sent, 0 to 1. */
  progress?: (share: number) => void
  /** Goes on when only the file could not be stored: pages sign with the record. */
  withoutFile?: boolean
}

/** Puts a PNG or JPEG in the place of the person's signature. */
export async function storeSignature(file: File, { uid, userName, progress, withoutFile }: Keep) {
  const signatureImageBase64 = await fileToBase64(await fitting(file))
  const place = ref(storage, `${USER_SIGNATURES}/${uid}/signature.${endings[file.type]}`)
  const upload = async () => {
    const { task, sent } = uploadBytesResumable(place, file, { contentType: file.type })
    task.on('state_changed', ({ bytesTransferred, totalBytes }) => progress?.(bytesTransferred / (totalBytes || 1)))
    await sent
    return { signatureImageUrl: await getDownloadURL(place), signaturePath: place.fullPath }
  }
  const stored = await upload().catch((error: unknown) => {
    if (!withoutFile) throw error
    console.warn('[signature]', error)
    return { signatureImageUrl: '', signaturePath: '' }
  })
  const record = { ...stored, signatureImageBase64, mimeType: file.type, uid, userName }
  await setDoc(doc(db, USER_SIGNATURES, uid), { ...record, updatedAt: serverTimestamp() }, { merge: true })
}
