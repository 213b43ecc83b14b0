// Ways from the sheets of production into the book of finished lots.
import { readTyped } from '#components/fields/number-field'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'

/** The book is loaded after the first tab; somebody may need it before. */
async function lotBook() {
  try {
    return (await import('./lot-book-module')).TabFinishedLots
  } catch (error) {
    console.error('[lots]', error)
    notify('Chưa tải module Lô Thành Phẩm', 'error')
    return undefined
  }
}

const failed = (error: unknown) => notify(`Không mở được lô: ${(error as Error).message}`, 'error')

export async function openFinishedLot(id: string) {
  const book = await lotBook()
  try {
    await book?.openLotModal(id)
  } catch (error) {
    failed(error)
  }
}

const valueOf = (id: string) => (document.getElementById(id) as HTMLInputElement | HTMLSelectElement | null)?.value
const labelOf = (id: string) => (document.getElementById(id) as HTMLSelectElement | null)?.selectedOptions[0]?.label

/** A new lot out of the packing stage of the open line record. */
export async function createFinishedLotFromBaogoi() {
  // Read first: opening the lot may close the form.
  const record = valueOf('lineRecordId')
  const known = {
    product: valueOf('batchProduct'),
    materialSource: valueOf('batchMaterialSource'),
    baleTypeId: valueOf('crateBaleType'),
    wrapTypeId: valueOf('crateWrapType'),
    palletTypeId: valueOf('cratePalletType'),
    bales: readTyped(valueOf('paramSoLuongBanh') ?? '', { decimals: 0 }),
    grade: valueOf('paramPhanHang'),
    viTriKho: valueOf('crateWarehouse') ? labelOf('crateWarehouse') : valueOf('paramViTriKho'),
  }
  const fillsUp = !!document.querySelector('#cratePlan [data-fills]')
  const book = await lotBook()
  if (!book) return
  try {
    await book.openLotModal(undefined, known)
  } catch (error) {
    return failed(error)
  }
  try {
    if (record) book.setSourceRecords?.([record])
  } catch (error) {
    console.error('[donggoi]', error)
  }
  if (fillsUp)
    notify('Kế hoạch lấp lô dở trước. Phiếu này mở lô mới; muốn lấp lô dở thì xếp ở bước Ép bành.', 'warning')
}

publish({ _hoLotGoLot: openFinishedLot, createFinishedLotFromBaogoi })
