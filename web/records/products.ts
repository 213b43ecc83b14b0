// `categoryProducts`: the grades that the company makes, kept by the laboratory; the factory offers those in use.
import type { StoredDate } from './values'

export interface Product {
  id: string
  /** The grade without blanks: "SVR10". */
  code?: string
  /** "SVR" or "Latex". */
  group?: string
  /** The grade as the standards name it: "SVR 10". */
  name?: string
  /** Standards of an SVR grade: "TCCS112,TCVN3769". */
  tccs?: string
  status?: 'active' | 'inactive'
  note?: string
  /** Codes of the tests that apply. */
  indicators?: string[]
  createdAt?: StoredDate
  updatedAt?: StoredDate
  updatedBy?: string | null
}
