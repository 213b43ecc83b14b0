// `sanxuat_warehouses`: where a factory keeps its rubber.
import type { StoredDate } from './values'

export const WAREHOUSES = 'sanxuat_warehouses'

export interface Warehouse {
  id: string
  code: string
  name: string
  /** Finished goods, raw material, or between the two. */
  type?: 'thanh_pham' | 'nguyen_lieu' | 'trung_gian'
  note?: string
  /** Without one it belongs to every factory. */
  factory?: string
  status?: 'active'
  createdAt?: StoredDate
  updatedAt?: StoredDate
  deletedAt?: StoredDate
  deletedBy?: string | null
}
