// `warehouseItems`: goods that the store takes in or gives out beside the finished-lot book.
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

export const WAREHOUSE_VOUCHERS = 'warehouseItems'

export const voucherTypes = { in: 'Nhập kho', out: 'Xuất kho' } as const

export interface WarehouseVoucher {
  code: string
  type: keyof typeof voucherTypes
  /** A day, stored as its midnight UTC; text in older vouchers. */
  date: StoredDate
  product: string
  /** Lot number. They begin again each year. */
  batchNo?: string
  /** The lot that has this number; '' for none. */
  lotId?: string
  /** Kilograms. */
  quantity: number
  location?: string
  notes?: string
  /** Older vouchers have none: they belong to every factory. */
  factory?: string
  createdAt?: StoredDate
  createdBy?: string | null
  updatedAt?: StoredDate
  updatedBy?: string | null
}

export const VOUCHER_FIELDS: Declaration<WarehouseVoucher> = {
  name: WAREHOUSE_VOUCHERS,
  holds: {
    code: { is: 'code', label: 'Mã phiếu' },
    batchNo: { is: 'code', label: 'Số lô' },
    date: { is: 'day', label: 'Ngày', from: '2010-01-01', ahead: 0, usualPast: 60 },
    quantity: { is: 'number', label: 'Số lượng', unit: 'kg', min: 0.001, max: 2_000_000, usual: [10, 200_000] },
    type: { is: 'choice', label: 'Loại phiếu', of: ['in', 'out'] },
  },
}
