// `coagulumStorage`: the trough in which a line group gathers the froth and tank bottoms of its batches, until there is
// enough for a batch of their own.
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

export const COAGULUM_STORAGE = 'coagulumStorage'
export const coagulumStorageId = (factory: string, lineGroup: string) => `${factory}_${lineGroup}`

export interface CoagulumStorage {
  factory: string
  lineGroup: string
  /** Gathering, or full; nothing writes `day` any more. */
  status: 'tich_luy' | 'day'
  /** Changed by increments. Below 0 after the deletion of a batch whose froth has been used since. */
  totalKl: number
  /** ISO times. */
  createdAt?: StoredDate
  updatedAt?: string
  updatedBy?: string | null
}

export const FROTH_FIELDS: Declaration<CoagulumStorage> = {
  name: COAGULUM_STORAGE,
  holds: {
    status: { is: 'choice', label: 'Trạng thái', of: ['tich_luy', 'day'] },
    totalKl: { is: 'number', label: 'Mương tích lũy', unit: 'kg', min: -100_000, max: 1_000_000 },
  },
}
