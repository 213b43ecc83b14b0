// `materialReceipts`: raw latex that the factory took in from a garden, one receipt for each delivery.
import type { Declaration } from './declaration'
import { WEIGHED_TRUCK } from './rubber'
import type { StoredDate } from './values'

export const MATERIAL_RECEIPTS = 'materialReceipts'

/** Weights in kg. */
export interface MaterialReceipt {
  receiptNo: string
  /** Midnight UTC of the day. */
  date?: StoredDate
  /** Id of a supplier's garden, or the name of a team of the garden map. */
  gardenId: string
  /** The supplier's code; empty for a team. */
  gardenCode: string
  vehicleNo: string
  grossWeight: number
  tareWeight: number
  netWeight: number
  drcPercent: number
  dryWeight: number
  /** Only read, on some older records. */
  factory?: string
  createdAt?: StoredDate
  createdBy?: string | null
  updatedAt?: StoredDate
  updatedBy?: string | null
}

/** A truck weighs more when it arrives than when it leaves, and its latex more than the rubber in it. */
export const MATERIAL_RECEIPT_FIELDS: Declaration<MaterialReceipt> = {
  name: MATERIAL_RECEIPTS,
  orderedBy: 'createdAt',
  holds: WEIGHED_TRUCK,
  rising: [
    ['tareWeight', 'grossWeight'],
    ['dryWeight', 'netWeight'],
  ],
}
