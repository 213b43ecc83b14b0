// Ways from the sheets of production into the book of finished lots.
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

export async function _hoLotGoLot(id: string) {
  const book = await lotBook()
  try {
    await book?.openLotModal(id)
  } catch (error) {
    failed(error)
  }
}

/** Fields of the open line record, and those of the lot that take their values. */
const taken = {
  batchProduct: 'flProduct',
  batchMaterialSource: 'flMaterialSource',
  crateBaleType: 'flBaleType',
  crateWrapType: 'flWrapType',
  cratePalletType: 'flPalletType',
  paramSoLuongBanh: 'flSoBanh',
  paramViTriKho: 'flViTriKho',
  paramPhanHang: 'flGrade',
}
const field = (id: string) => document.getElementById(id) as HTMLInputElement | HTMLSelectElement | null

/** A new lot out of the packing stage of the open line record. */
export async function createFinishedLotFromBaogoi() {
  // Read first: opening the lot may close the form.
  const record = field('lineRecordId')?.value
  const store = field('crateWarehouse')
  const values = Object.entries(taken).map(([from, to]) => [to, field(from)?.value] as const)
  if (store?.value) values.push(['flViTriKho', (store as HTMLSelectElement).selectedOptions[0]?.label])
  const fillsUp = !!document.querySelector('#cratePlan [data-fills]')
  const book = await lotBook()
  if (!book) return
  try {
    await book.openLotModal()
  } catch (error) {
    return failed(error)
  }
  try {
    if (record) book.setSourceRecords?.([record])
  } catch (error) {
    console.error('[donggoi]', error)
  }
  // A busy device draws the form later.
  for (let tries = 0; tries < 50 && !(tries && field('flProduct')); tries++)
    await new Promise((later) => setTimeout(later, 60))
  for (const [id, value] of values) {
    const input = field(id)
    if (!value || !input) continue
    input.value = value
    for (const event of ['input', 'change']) input.dispatchEvent(new Event(event, { bubbles: true }))
  }
  book.updateLotCodePreview?.()
  if (fillsUp)
    notify('Kế hoạch lấp lô dở trước. Phiếu này mở lô mới; muốn lấp lô dở thì xếp ở bước Ép bành.', 'warning')
}

const names = { _hoLotGoLot, createFinishedLotFromBaogoi }
publish(names)
type Names = typeof names
declare module '#utils/modules' {
  interface Modules extends Names {}
}
