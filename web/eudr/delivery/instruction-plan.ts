// What an open delivery instruction takes from the stock and from its contract, and into how many containers it goes.
import { html, nothing } from 'lit-html'
import type { Choice } from '#components/choices'
import { failure, redraw } from '#components/screens'
import type { Instruction } from '#records/orders'
import { containerBook } from '#eudr/containers/container-store'
import { balesPerContainer, containerCount } from '#eudr/containers/core/container-plan'
import { tonsLeft } from '#eudr/delivery/core/contract-share'
import { type GradeStock, noStock } from '#eudr/delivery/core/grade-stock'
import { TOLERANCE } from '#eudr/delivery/core/instruction'
import { EudrFactories } from '#eudr/factories'
import type { Settled } from '#utils/documents/settled'
import { lotBook } from '#eudr/lots/lot-store'
import { orderBook } from '#eudr/orders/contract-store'
import { round, showNumber } from '#utils/numbers'
import { breathe } from '#utils/page/slices'
import { compareText } from '#utils/text'
import { reasonOf } from '#utils/reason'
import { availableByProduct, instructionBook } from './instruction-store'

export interface DeliveryForm extends Instruction {
  /** It was declared, or its goods have left. */
  settled?: Settled
  /** Lots and containers have come: before them the stock would be nothing, or what has left long ago. */
  stockRead?: boolean
  stockProblem?: string
  /** As the form first showed it. */
  stored?: Instruction
  shown?: Partial<Instruction>
}
export let form: DeliveryForm | undefined
/** Of the factory in the form; reckoned anew when it changes. */
let stock = new Map<string, GradeStock>()

/** Without a form none is open. */
export function show(next?: DeliveryForm) {
  form = next
  stock = new Map()
}

export const orderNow = () => orderBook.byId(form?.orderId)
export const isLatex = () => EudrFactories.isLatexLine(form?.factory ?? '')
export const stockNow = () => stock.get(form?.product ?? '') ?? noStock()
export const tonsText = (kg: number) => `${showNumber(round(kg / 1000, 3))} tấn`

/** Counts what the form's factory has in stock; where no product is chosen it takes the first of them. */
export function offerStock(preferred = form?.product ?? '') {
  stock = availableByProduct(form?.factory ?? '')
  const first = [...stock.keys()].sort(compareText)[0] ?? ''
  form!.product = preferred || first
}

export async function readStock(mine: DeliveryForm) {
  mine.stockProblem = ''
  try {
    await Promise.all([lotBook, containerBook, orderBook, instructionBook].map((one) => one.ensureLoaded()))
    await breathe() // the form stands before ten years of lots are counted
    mine.stockRead = true
  } catch (error) {
    mine.stockProblem = reasonOf(error)
  }
  if (form !== mine) return
  const { product, shown } = mine
  offerStock()
  if (!product && shown) shown.product = mine.product // nobody has typed it
  redraw()
}

export function gradeChoices(): Choice[] {
  const chosen = form!.product
  if (!form!.stockRead) return [{ value: chosen ?? '', label: chosen || '— Chưa đọc tồn —' }]
  const found = [...stock]
    .sort(([one], [other]) => compareText(one, other))
    .map(([value, { kg }]): Choice => ({ value, label: `${value} (${tonsText(kg)})` }))
  if (chosen && !stock.has(chosen)) found.unshift({ value: chosen, label: `${chosen} (chưa có tồn)` })
  return found.length ? found : [{ value: '', label: '— Chưa có tồn —' }]
}

/** Units are kilograms at a latex factory, also while it has no stock. */
export const unitWeight = () => (isLatex() ? 1 : stockNow().baleWeight)

export function packingPlan() {
  const weight = unitWeight()
  const bales = weight ? Math.round(((form!.tons ?? 0) * 1000) / weight) : 0
  const balesPerCont = balesPerContainer(form!.contTons, weight)
  return { bales, balesPerCont, soCont: containerCount(bales, balesPerCont) }
}
export function planText() {
  const { bales, balesPerCont, soCont } = packingPlan()
  if (!soCont || isLatex()) return ''
  const last = bales - balesPerCont * (soCont - 1)
  const note = last > 0 && last !== balesPerCont ? ` (cont cuối ${showNumber(last)} bành)` : ''
  return `${showNumber(soCont)} container × ${showNumber(balesPerCont)} bành${note}`
}

export function stockLine() {
  const { stockRead, stockProblem } = form!
  if (stockProblem) return failure('Không đọc được tồn kho.', stockProblem, () => form && void readStock(form))
  if (!stockRead) return html`<span class="text-secondary">· Đang đọc tồn kho…</span>`
  const { kg, bales, lots } = stockNow()
  const [available, wanted] = [kg / 1000, form!.tons ?? 0]
  const left = available - wanted
  if (left < -TOLERANCE)
    return html`<span class="text-danger">· Tồn ${tonsText(kg)} · ⚠ VƯỢT ${tonsText(-left * 1000)}</span>`
  const units = isLatex() ? `${showNumber(bales)} kg` : `${showNumber(bales)} bành`
  return html`<span class=${wanted ? 'text-success' : 'text-info-emphasis'}
    >· Tồn ${tonsText(kg)} (${units}, ${lots} lô) → còn lại sau giao: ${tonsText(Math.max(0, left) * 1000)}</span
  >`
}

/** Where a contract is delivered in parts: what it still has, and what stood here before it was changed. */
export function contractLine() {
  const { stored, tons: wanted = 0 } = form!
  const order = orderNow()
  const left = tonsLeft(order, form!, instructionBook.rows)
  if (!order?.tons || left === undefined) return nothing
  const others = order.tons - left
  const before = stored?.orderId === order.id ? stored.tons : undefined
  const isOver = others > 0 && wanted - left > TOLERANCE
  const words = [
    `Hợp đồng ${tonsText(order.tons * 1000)}`,
    others > 0 && `chỉ thị khác ${tonsText(others * 1000)}`,
    isOver && `⚠ VƯỢT hợp đồng ${tonsText((wanted - left) * 1000)}`,
    before !== undefined && before !== wanted && `chỉ thị này đang lưu ${tonsText(before * 1000)}`,
  ].filter(Boolean)
  return words.length > 1
    ? html`<div class=${isOver ? 'text-danger' : 'text-secondary'}>· ${words.join(' · ')}</div>`
    : nothing
}
