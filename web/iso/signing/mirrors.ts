// The person's own signature and the signing settings, followed while the page is open.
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
import { me } from '#utils/me'
import { modules, publish } from '#utils/modules'
import { reasonOf } from '#utils/reason'

publish({ userSignatureData: null, signerIdentity: {} })
/** Why the signing settings could not be read. */
export const signingSettings = { problem: '' }

export function subscribeUserSignature() {
  const uid = me.id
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
  signingSettings.problem = ''
  const follow = onSnapshot(
    doc(db, SIGNING_SETTINGS),
    { includeMetadataChanges: true }, // else nobody says that the server has none, either
    (found) => {
      if (!found.exists() && found.metadata.fromCache) return
      const settings = found.data() as SigningSettings | undefined
      publish({ apiSignConfig: settings ? { ...settings, endpoint: currentEndpoint(settings.endpoint ?? '') } : null })
      redraw()
    },
    (error) => {
      console.error('appConfig error:', error)
      signingSettings.problem = reasonOf(error)
      redraw()
    },
  )
  publish({ unsubApiCfg: follow })
}

publish({ subscribeUserSignature, subscribeApiConfig })
declare module '#utils/modules' {
  interface Modules {
    /** Null: the person has put no signature here yet. */
    userSignatureData: UserSignature | null
    signerIdentity: SignerIdentity
    /** Null: nobody has entered any. */
    apiSignConfig: SigningSettings | null
    unsubUserSig: () => void
    unsubApiCfg: () => void
  }
}
