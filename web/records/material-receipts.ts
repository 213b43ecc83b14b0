// `materialReceipts`: raw latex that the factory took in from a garden, one receipt for each delivery.
import type { Declaration } from './declaration'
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

const weight = { is: 'number', unit: 'kg', min: 0, max: 80_000 } as const
/** A truck weighs more when it arrives than when it leaves. */
export const MATERIAL_RECEIPT_HELD: Declaration<MaterialReceipt> = {
  name: MATERIAL_RECEIPTS,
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
