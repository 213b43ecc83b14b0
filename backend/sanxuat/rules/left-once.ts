// Goods leave once: what stands in the containers of a lot, and what the factory's own papers gave out of it, are one stock.
// The job `left-beside` writes these figures into the lots, so that pages offer what is judged by here.
import { surplusOver, isOtherCustomer, takenBeside } from '#eudr/containers/core/beside'
import { shippedOf, unitsInContainers, unitsOf, unitWeight } from '#eudr/containers/core/shipped'
import { hasLeft } from '#eudr/settled'
import { type ChannelConfig, CHANNELS } from '#records/channels'
import { type Container, CONTAINERS } from '#records/containers'
import { type Beside, FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { EXPORT_SLIPS, type ExportSlip, STORAGE_LOTS } from '#records/latex-workbook'
import { type Instruction, INSTRUCTIONS, ORDERS } from '#records/orders'
import { tonLo } from '#sanxuat/lytam/core/stock'
import { mirrorId } from '#sanxuat/lytam/origin'
import { TOLERANCE } from '#sanxuat/lytam/specification'
import { outByVouchers } from '#sanxuat/warehouse/core/stock'
import { showNumber } from '#utils/numbers'
import { codeKey, isDocumentId } from '#utils/text'
import { withCode } from '#backend/rules/codes'
import { namesakes } from './factory-goods'
import type { Ask } from '#backend/rules/index'
import { insist } from '#backend/rules/refusal'

/** Rules look at what a commit leaves, jobs at what is stored. */
export type Books = Pick<Ask, 'get' | 'find'>
export const afterCommit = ({ after, find }: Ask): Books => ({ get: after, find })

export const deliveryOf = ({ get }: Books, { diId }: Pick<Container, 'diId'>) =>
  diId && isDocumentId(diId) ? codeKey(get(`${INSTRUCTIONS}/${diId}`)?.diCode) : ''

/** Numbers are typed, and begin again: a slip for somebody else than the delivery's buyer tells of other trucks. */
function isForOther({ get }: Books, { khachHang }: Partial<ExportSlip>, { orderId, buyerName }: Partial<Instruction>) {
  const order = orderId ? get(`${ORDERS}/${orderId}`) : null
  return isOtherCustomer(khachHang, order?.buyerName ?? buyerName)
}
function deliveryOfSlip(books: Books, slip: Partial<ExportSlip>) {
  const named = withCode(books, INSTRUCTIONS, 'diCode', slip.chiThi)
  return named.length && named.every((one) => isForOther(books, slip, one)) ? '' : codeKey(slip.chiThi)
}

const holding = ({ find }: Books, lot: string) => find(CONTAINERS, 'lotIds', 'array-contains', lot)

/** What slips took of a storage lot, and what of it lies in containers, by delivery. */
export function latexOut(books: Books, id: string) {
  const lot = books.get(`${STORAGE_LOTS}/${id}`)
  const copy = { ...books.get(`${FINISHED_LOTS}/${mirrorId(id)}`), id: mirrorId(id) } as FinishedLot
  const slips = Object.entries(lot?.xuat ?? {}).map(([slip, { kg }]): Beside => {
    return { units: kg, delivery: deliveryOfSlip(books, books.get(`${EXPORT_SLIPS}/${slip}`) ?? {}) }
  })
  const containers = holding(books, copy.id).map((one): Beside => {
    const units = unitsInContainers([one], (other) => (other === copy.id ? copy : undefined)).get(copy.id) ?? 0
    return { units, delivery: deliveryOf(books, one) }
  })
  const { nhap, dieuChinh } = tonLo(lot ?? {})
  // A copy whose lot was taken away says itself what there is.
  return { code: lot?.code ?? id, slips, containers, made: lot ? nhap + dieuChinh : Infinity }
}

/** The storage lot that a finished lot is the copy of; '' for all others. */
export const storageOf = (lot: string) => (lot.startsWith(mirrorId('')) ? lot.slice(mirrorId('').length) : '')

/** Kilograms that the store's vouchers gave out; less than nothing came back. */
function givenOut(books: Books, lot: FinishedLot): number {
  const { globals } = (books.get(CHANNELS) ?? {}) as ChannelConfig
  // Where containers are no shipments for the store, its vouchers tell of the same goods.
  if (!lot.code || globals?.containerShipsWarehouse === false) return 0
  const { lots, vouchers } = namesakes(books, lot.code)
  return vouchers.length ? outByVouchers(lot, vouchers, lots) : 0
}

/** What left a lot beside its containers. Goods that came back in one that had left may be packed again. */
export function leftBeside(books: Books, lot: FinishedLot): Beside[] {
  const kg = givenOut(books, lot)
  if (lot.latexStorage) {
    const storage = storageOf(lot.id)
    const { slips = [], containers = [] } = storage ? latexOut(books, storage) : {}
    const rows = surplusOver(slips, containers)
    // The store writes vouchers of what left by slips, too.
    const units = Math.round(kg - takenBeside(rows))
    return units > 0 ? [...rows, { units }] : rows
  }
  // As containers weigh them: of heavier ones fewer would have left.
  const bale = unitWeight(lot)
  if (!kg || !bale) return []
  const bales = Math.floor(Math.abs(kg) / bale + 0.01)
  const units = kg < 0 ? -Math.min(bales, shippedOf(lot, holding(books, lot.id).filter(hasLeft)).ct) : bales
  return units ? [{ units }] : []
}

/** What a lot has to give. The copy of a storage lot may be older than its books. */
export function unitsThere(books: Books, lot: FinishedLot): number {
  const storage = storageOf(lot.id)
  return storage ? Math.min(unitsOf(lot), Math.round(latexOut(books, storage).made)) : unitsOf(lot)
}

/** Latex that nobody has tested yet, and more of other gardens may join it. */
export function isFilling({ get }: Books, { id, latexStorage, status }: FinishedLot): boolean {
  const storage = storageOf(id)
  return storage ? get(`${STORAGE_LOTS}/${storage}`)?.status === 'nap' : !!latexStorage && status === 'open'
}

/** Latex that is out, by slips and containers together, was there: no slip takes more, and no correction makes it less. */
export function leavesOnce(ask: Ask, id: string): boolean {
  const spare = (books: Books) => {
    const { code, slips, containers, made } = latexOut(books, id)
    const packed = surplusOver(containers, slips)
    const out = takenBeside(slips) + takenBeside(packed)
    return { code, made, out, packed: packed.length, left: made - out }
  }
  const now = spare(afterCommit(ask))
  // Slips have whole kilograms in their lots.
  if (now.left >= -2 * TOLERANCE) return true
  if (now.left >= spare({ get: ask.get, find: ask.earlier }).left) return true
  const words = `Lô ${now.code} có ${showNumber(now.made, 0)} kg, mà phiếu xuất và container đã lấy ${showNumber(now.out, 0)} kg.`
  const mend = now.packed
    ? ' Cùng một chuyến thì ghi cùng số chỉ thị giao hàng và tên khách; đổi khách thì văn phòng gỡ lô khỏi container trước.'
    : ''
  return insist(false, words + mend)
}
