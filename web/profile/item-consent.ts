// The answers to the single questions on sensitive data: one member of the consent record each, and the whole history.
import { CONSENTS, type ConsentAction, type ConsentItem, type Consents, DELETION_REQUESTS } from '#records/consents'
import { FACES, type FaceEnrolment, holdsFace } from '#records/faces'
import { auth } from '#utils/server/backend'
import { collection, db, doc, getDoc, getDocFromServer, serverTimestamp, writeBatch } from '#utils/db'
import { me } from '#utils/me'
import { settings } from '#utils/settings'

function account() {
  const { currentUser } = auth
  if (!currentUser) throw new Error('Phiên đăng nhập hết hạn — đăng nhập lại.')
  return currentUser
}

export async function readConsents(uid = account().uid): Promise<Consents> {
  return ((await getDoc(doc(db, CONSENTS, uid))).data({ serverTimestamps: 'estimate' }) ?? {}) as Consents
}

/** Where nobody can say, there are some: a request too many is better than one that is lost. */
async function hasFaceData(uid: string) {
  if (globalThis.navigator?.onLine === false) return true
  try {
    return holdsFace((await getDocFromServer(doc(db, FACES, uid))).data() as FaceEnrolment | undefined)
  } catch (error) {
    // Partners and drivers are nobody's staff: none of them was ever enrolled, and their no counts like everybody's.
    if ((error as { code?: string }).code === 'permission-denied') return false
    console.warn('[consent]', error)
    return true
  }
}

/** Withdrawing the face consent asks the administrators to delete what is stored of the face. */
export async function saveItemConsent(item: ConsentItem, action: ConsentAction, label = 'web') {
  const { uid, email, displayName } = account()
  const app = label.slice(0, 60)
  const yeuCauXoa = item === 'khuonMat' && action === 'withdraw' && (await hasFaceData(uid))
  const answer = { action, at: serverTimestamp(), version: settings.policyVersion, app }
  const own = doc(db, CONSENTS, uid)
  const batch = writeBatch(db)
  batch.set(own, { [item]: answer }, { merge: true })
  batch.set(doc(collection(own, 'history')), { muc: item, ...answer, ua: navigator.userAgent })
  if (yeuCauXoa)
    batch.set(doc(collection(db, DELETION_REQUESTS)), {
      uid,
      ten: me.name || displayName || email || uid,
      loai: 'xoa_khuon_mat',
      at: serverTimestamp(),
      trangThai: 'moi',
      app,
    })
  await batch.commitLater()
  return { yeuCauXoa }
}
