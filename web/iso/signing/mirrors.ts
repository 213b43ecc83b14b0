// The person's own signature and the signing settings, followed while the page is open.
import { me } from '#iso/page'
import { redraw } from '#components/screens'
import {
  currentEndpoint,
  SIGNER_IDENTITY,
  type SignerIdentity,
  SIGNING_SETTINGS,
  type SigningSettings,
  USER_SIGNATURES,
  type UserSignature,
} from '#records/signing'
import { db, doc, getDoc, onSnapshot } from '#utils/db'
import { modules, publish } from '#utils/modules'

publish({ userSignatureData: null, signerIdentity: {}, apiSignConfig: null })

export function subscribeUserSignature() {
  const uid = me()
  if (!uid) return
  modules.unsubUserSig?.()
  getDoc(doc(db, SIGNER_IDENTITY, uid)).then(
    (found) => publish({ signerIdentity: found.data() ?? {} }),
    (error: unknown) => console.error('isoSignerIdentity error:', error),
  )
  const follow = onSnapshot(
    doc(db, USER_SIGNATURES, uid),
    (found) => {
      publish({ userSignatureData: found.exists() ? { ...found.data(), uid: found.id } : null })
      redraw()
    },
    (error) => console.error('userSignatures error:', error),
  )
  publish({ unsubUserSig: follow })
}

export function subscribeApiConfig() {
  modules.unsubApiCfg?.()
  const follow = onSnapshot(
    doc(db, SIGNING_SETTINGS),
    (found) => {
      const settings = found.data() as SigningSettings | undefined
      publish({ apiSignConfig: settings ? { ...settings, endpoint: currentEndpoint(settings.endpoint ?? '') } : null })
      redraw()
    },
    (error) => console.error('appConfig error:', error),
  )
  publish({ unsubApiCfg: follow })
}

publish({ subscribeUserSignature, subscribeApiConfig })
declare module '#utils/modules' {
  interface Modules {
    /** Null: the person has put no signature here yet. */
    userSignatureData: UserSignature | null
    signerIdentity: SignerIdentity
    apiSignConfig: SigningSettings | null
    unsubUserSig: () => void
    unsubApiCfg: () => void
  }
}
