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
