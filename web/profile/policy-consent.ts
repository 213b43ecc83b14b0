// That somebody has read the policy on personal data: stored with the account, and remembered on the device.
import { CONSENTS, type ConsentAction, type Consents } from '#records/consents'
import { collection, db, doc, getDoc, serverTimestamp, writeBatch } from '#utils/db'
import { keepOnDevice } from '#utils/device-store'
import { settings } from '#utils/settings'

/** The version that this account agreed to, as far as this device knows. */
export const policyKey = (uid: string) => `pdpConsent:${uid}`

export async function savePolicyConsent(
  uid: string,
  { action = 'agree', app, ua = navigator.userAgent }: { action?: ConsentAction; app: string; ua?: string },
) {
  const { policyVersion: version } = settings
  const record = { version, action, loai: 'doc_chinh_sach', at: serverTimestamp(), ua, app }
  const own = doc(db, CONSENTS, uid)
  const batch = writeBatch(db)
  batch.set(own, record, { merge: true })
  batch.set(doc(collection(own, 'history')), { ...record, muc: 'chung' })
  await batch.commitLater()
  keepOnDevice(policyKey(uid), action === 'agree' ? version : '')
}

/** After a sign-in with the box ticked: stored once for each version of the policy. */
export async function confirmPolicy(uid: string, app: string) {
  const { action, version } = ((await getDoc(doc(db, CONSENTS, uid))).data() ?? {}) as Consents
  if (action === 'agree' && version === settings.policyVersion) keepOnDevice(policyKey(uid), version)
  else await savePolicyConsent(uid, { app, ua: navigator.userAgent.slice(0, 180) })
}
