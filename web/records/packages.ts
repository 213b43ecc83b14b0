// `eudrBales`: the packages of a finished lot, each with a label of its own. Document id: the lot's id, "-", the letter.
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

export const PACKAGES = 'eudrBales'

/** Bales of one drying trolley in the package. */
export interface TrolleyShare {
  trolleyNo: string | number
  soBanh: number
  muongNos: number[]
  recordId: string | null
}

export interface Package {
  id: string
  kienId: string
  lotId: string
  lotCode: string
  /** Its letter. */
  package: string
  seq: number
  bales: number
  weight: number
  baleWeight: number
  product: string
  coc: string | null
  materialType: string
  productionDate: string
  plotCodes: string[]
  trolleyAllocations?: TrolleyShare[]
  /** Hidden together with its lot. */
  deletedAt?: StoredDate
}

const bales = { is: 'number', label: 'Số bành', min: 0, max: 1_000_000, whole: true } as const
export const PACKAGE_FIELDS: Declaration<Package> = {
  name: PACKAGES,
  holds: {
    bales,
    trolleyAllocations: { is: 'rows', label: 'Thùng', by: ['trolleyNo', 'recordId'], of: { soBanh: bales } },
  },
  lists: ['plotCodes'],
}
