// How rubber is packed: catalogs kept by the quality laboratory, read by factory and traceability.

import type { Declaration } from './declaration'
import { BALE_KG } from './rubber'

export interface PackingType {
  id: string
  code?: string
  name?: string
  /** "inactive" hides it from the choices. */
  status?: string
}
export interface BaleType extends PackingType {
  /** Kilograms. */
  baleWeight?: number | string
  balesPerPackage?: number | string
  packagesPerLot?: number | string
}
export const BALE_TYPES = 'baleTypes'
export const WRAP_TYPES = 'wrapTypes'
export const PALLET_TYPES = 'palletTypes'

const count = { is: 'number', texts: true, min: 1, whole: true } as const
export const BALE_TYPE_FIELDS: Declaration<BaleType> = {
  name: BALE_TYPES,
  holds: {
    baleWeight: { ...BALE_KG, texts: true, min: 1 },
    balesPerPackage: { ...count, label: 'Số bành một kiện', max: 500, usual: [1, 60] },
    packagesPerLot: { ...count, label: 'Số kiện một lô', max: 500, usual: [1, 12] },
  },
}
