// How rubber is packed. Factory and traceability offer the types that are in use here.
import { BALE_TYPES, type BaleType, PALLET_TYPES, type PackingType, WRAP_TYPES } from '#records/packaging'
import { publish } from '#utils/modules'
import { labList } from '#chatluong/frame/lists'

/** Their copies on the device are those that other pages start from. */
const options = { order: 'code', ascending: true }
export const baleList = labList<BaleType>(BALE_TYPES, options)
export const wrapList = labList<PackingType>(WRAP_TYPES, options)
export const palletList = labList<PackingType>(PALLET_TYPES, options)

export const lotWeightTon = (baleWeight: number, balesPerPackage: number, packagesPerLot: number) =>
  (baleWeight * balesPerPackage * packagesPerLot) / 1000

publish({
  baleTypes: baleList.rows,
  wrapTypes: wrapList.rows,
  palletTypes: palletList.rows,
  loadBaleTypes: () => baleList.load(),
  loadWrapTypes: () => wrapList.load(),
  loadPalletTypes: () => palletList.load(),
  lotWeightTon,
})
