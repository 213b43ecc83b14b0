// How the suite signs: the settings that all pages share.
import type { StoredDate } from './values'

export const SIGNING_SETTINGS = 'appConfig/openApiSign'

/** Written by the administrators of the ISO page, as a whole. Requests go through the server, which has the credentials. */
export interface SigningSettings {
  /** The company's name at the signing service. */
  clientUsername?: string
  /** The service's operation `openApiSign`; the others lie beside it. */
  endpoint?: string
  useProxy?: boolean
  /** Only in documents stored long ago; for the server alone. */
  apiKey?: string
  clientPassword?: string
  updatedAt?: StoredDate
  updatedBy?: string
}

/** The service moved to another region; addresses stored before still name the old one. */
export const currentEndpoint = (endpoint: string) =>
  endpoint.replace(/^(https?:\/\/[^/]*)us-central1/, '$1asia-southeast1')

/** What a signature is for: "isoDocuments/d1 reviewer". It counts for this step of this record alone. */
export const signingPurpose = (collection: string, id: string, step: string) => `${collection}/${id} ${step}`

/** A handwritten signature, by the account id. Only its owner puts it there. */
export const USER_SIGNATURES = 'userSignatures'

export interface UserSignature {
  /** With or without the prefix of a data address; older records have the picture under one of the other names. */
  signatureImageBase64?: string
  imageBase64?: string
  dataUrl?: string
  image?: string
  signatureBase64?: string
  mimeType?: string
  uid?: string
  userName?: string
  signatureImageUrl?: string
  signaturePath?: string
  updatedAt?: StoredDate
}

/** The picture as it was stored; '' for none. */
export const signatureImage = (signature: UserSignature | null | undefined) =>
  signature?.signatureImageBase64 ||
  signature?.imageBase64 ||
  signature?.dataUrl ||
  signature?.image ||
  signature?.signatureBase64 ||
  ''
/** Without the prefix of a data address, as the signing service takes it. */
export const bareSignature = (signature: UserSignature | null | undefined) =>
  signatureImage(signature).replace(/^data:[^,]*,/, '')

/** How the signing service knows a person, by the account id; without it the person's own telephone and mail address. */
export const SIGNER_IDENTITY = 'isoSignerIdentity'

export interface SignerIdentity {
  phone?: string
  email?: string
  updatedAt?: StoredDate
}

/** Documents of `appConfig` with a stamp of the company, in the order in which they are taken. */
export const COMPANY_STAMPS = [
  'companyStamp_hanhchinh',
  'companyStamp',
  'companyStamp_dang',
  'companyStamp_congdoan',
  'companyStamp_doantn',
]

export interface CompanyStamp {
  imageBase64?: string
  mimeType?: string
}

/** A stored picture as a data address; '' for none. */
export const pictureUrl = (picture = '', type = 'image/png') =>
  !picture || picture.startsWith('data:') ? picture : `data:${type};base64,${picture}`
