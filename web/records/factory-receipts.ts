// `factoryReceipts`: trucks that the factory weighed in without the weighbridge system; somebody typed their receipt.
import type { Declaration } from './declaration'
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

const weight = { is: 'number', unit: 'kg', min: 0, max: 80_000 } as const
/** A truck weighs more when it arrives than when it leaves. */
export const FACTORY_RECEIPT_HELD: Declaration<FactoryReceipt> = {
  name: FACTORY_RECEIPTS,
  holds: {
    date: { is: 'day', label: 'Ngày', from: '2010-01-01', ahead: 0 },
    grossWeight: { ...weight, label: 'Cân vào' },
    tareWeight: { ...weight, label: 'Cân ra' },
    netWeight: { ...weight, label: 'Khối lượng ròng' },
    drcPercent: { is: 'number', label: 'DRC', unit: '%', min: 0, max: 100, usual: [10, 80] },
    dryWeight: { ...weight, label: 'Quy khô' },
  },
  rising: [['tareWeight', 'grossWeight']],
}
