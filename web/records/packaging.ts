// How rubber is packed: catalogs kept by the quality laboratory, read by factory and traceability.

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
