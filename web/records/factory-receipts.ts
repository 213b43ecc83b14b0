// `factoryReceipts`: trucks that the factory weighed in without the weighbridge system; somebody typed their receipt.
import type { Declaration } from './declaration'
import { WEIGHED_TRUCK } from './rubber'
import type { StoredDate } from './values'

export const FACTORY_RECEIPTS = 'factoryReceipts'

/** Weights in kg. */
export interface FactoryReceipt {
  receiptNo: string
  /** Business day, `YYYY-MM-DD`. */
  date: string
  vehicleNo: string
  /** Delivering unit. */
  plantation: string
  /** Code of the company's team that the unit is; empty: the latex was bought. */
  team?: string
  /** Id of the weighbridge's own record of this load, once it has come: either weight may be corrected later. */
  ticket?: string
  factory: string
  materialType: 'latex' | 'misc'
  /** Kind of miscellaneous latex; empty for field latex. */
  miscSubType: string
  grossWeight: number
  tareWeight: number
  netWeight: number
  /** In percent. */
  drcPercent: number
  dryWeight: number
  source: 'MANUAL'
  status: string
  assignedTo: string
  createdAt?: StoredDate
  createdBy?: string | null
  updatedAt?: StoredDate
  updatedBy?: string | null
}

/** A truck weighs more when it arrives than when it leaves, and its latex more than the rubber in it. */
export const FACTORY_RECEIPT_FIELDS: Declaration<FactoryReceipt> = {
  name: FACTORY_RECEIPTS,
  orderedBy: 'createdAt',
  holds: WEIGHED_TRUCK,
  server: ['team', 'ticket'],
  rising: [
    ['tareWeight', 'grossWeight'],
    ['dryWeight', 'netWeight'],
  ],
}
