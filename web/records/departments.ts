// The company's organisation: `categoryDepartments` and `categoryPositions`.
import type { StoredDate } from './values'

export const DEPARTMENTS = 'categoryDepartments'
export const POSITIONS = 'categoryPositions'

export interface Department {
  name?: string
  /** The name in older records. */
  tenPhongBan?: string
  /** Of a production shift: the code of the shift. */
  code?: string
  /** Within a factory: production shift, reception shift, management. */
  type?: 'ca_sx' | 'ca_tn' | 'quan_ly'
  description?: string
  /** The factory that it belongs to. */
  factory?: string
  /** The department above it. */
  parentId?: string | null
  order?: number
  createdAt?: StoredDate
  updatedAt?: StoredDate
}

export interface Position {
  name?: string
  code?: string
  /** 1 is the highest. */
  level?: number | null
  description?: string
  createdAt?: StoredDate
  updatedAt?: StoredDate
}
