// `rubberGardens`: gardens of other owners that sell latex to the factory. The company's own gardens that others tap are
// in `outside-gardens`.
import type { StoredDate } from './values'

export const SUPPLIER_GARDENS = 'rubberGardens'

export interface SupplierGarden {
  code: string
  /** Hectares. */
  area: number
  ownerName: string
  ownerPhone: string
  address: string
  location: { lat: number; lng: number } | null
  /** "compliant", "pending" or another verdict: everything but the first counts as pending. */
  eudrStatus: string
  /** `YYYY-MM-DD` */
  eudrCertDate: string | null
  createdAt?: StoredDate
  createdBy?: string | null
  updatedAt?: StoredDate
  updatedBy?: string | null
}
