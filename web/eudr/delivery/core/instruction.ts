// What speaks against a delivery instruction before it is stored.
import type { Instruction, Order } from '#records/orders'
import { showDay } from '#utils/dates'
import { round, showNumber } from '#utils/numbers'
import { codeKey } from '#utils/text'

/** Why it cannot be stored; '' when it can. */
export function problemOf({ diCode, orderId, factory }: Partial<Instruction>) {
  if (!diCode) return 'Nhập số chỉ thị'
  if (!orderId) return 'Chọn hợp đồng trước'
  return factory ? '' : 'Chọn nhà máy giao hàng'
}

/** Tonnes of a rounding. */
export const TOLERANCE = 0.0005

/** The question about a delivery of more than there is; '' for none. */
export const beyondStock = ({ tons = 0, product }: Partial<Instruction>, stock: number) =>
  tons - stock > TOLERANCE
    ? `⚠ Khối lượng giao (${showNumber(tons)} tấn) VƯỢT tồn còn lại (${showNumber(round(stock, 3))} tấn) của ${product}.

Vẫn lưu?`
    : ''

/** What can be, but hardly is: of what was changed in the instruction with this id. */
export function doubtsOf(
  { diCode, deliveryDate }: Partial<Instruction>,
  id: string,
  instructions: readonly Instruction[],
  { contractDate }: Pick<Order, 'contractDate'> = {},
) {
  // Everybody speaks of a delivery by its number.
  const twin = diCode && instructions.find((one) => one.id !== id && codeKey(one.diCode) === codeKey(diCode))
  const doubts = twin ? [`Đã có chỉ thị ${twin.diCode} của hợp đồng ${twin.orderCode ?? ''}`] : []
  if (deliveryDate && contractDate && deliveryDate < contractDate)
    doubts.push(`Ngày giao ${showDay(deliveryDate)} trước ngày hợp đồng ${showDay(contractDate)}.`)
  return doubts
}
