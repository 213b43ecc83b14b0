// Order lines: what makes two of them the same product, sums, and what an edit changed.
import { merge } from '#utils/together/merge'
import type { LineChanges, OrderLine, SupplyOrder } from '#records/supplies'
import { showNumber } from '#utils/numbers'
import { byText, unaccented } from '#utils/text'
import { SAME_UNITS } from '#vpp/constants'

/** The product id of a line that the catalogue does not have: the same name is the same product. */
export const outsideId = (name: string) => `ngoai:${unaccented(name)}`

const nameOf = ({ productName, name }: Partial<OrderLine>) => productName || name || ''
export const lineKey = (line: Partial<OrderLine>) => line.productId || nameOf(line)

const unitKey = ({ unit }: { unit?: string }) => {
  const key = unaccented(unit || 'Cái')
  return SAME_UNITS[key] ?? key
}
/** The catalogue may count a product by boxes since. */
export const hasSameUnit = (one: { unit?: string }, other: { unit?: string }) => unitKey(one) === unitKey(other)

/** The sum of the quantities. */
export const countOf = (items: readonly Partial<OrderLine>[] = []) =>
  items.reduce((sum, { quantity }) => sum + (Number(quantity) || 0), 0)

export function calculateItemChanges(before: readonly OrderLine[], after: readonly OrderLine[]) {
  const [old, now] = [before, after].map((lines) => new Map(lines.map((line) => [lineKey(line), line])))
  const changes: Required<Omit<LineChanges, 'itemsChanged'>> = { added: [], removed: [], modified: [] }
  const short = ({ name, quantity, unit }: OrderLine) => ({ name, quantity, unit })
  for (const [key, line] of now!) {
    const was = old!.get(key)
    if (!was) changes.added.push(short(line))
    else if (was.quantity !== line.quantity || !hasSameUnit(was, line))
      changes.modified.push({
        name: line.name,
        oldQuantity: was.quantity,
        newQuantity: line.quantity,
        unit: line.unit,
      })
  }
  for (const [key, line] of old!) if (!now!.has(key)) changes.removed.push(short(line))
  return changes
}

type Ordered = Partial<Pick<SupplyOrder, 'items'>>
/** Whoever approves, hands out or receives an order goes by the lines that he was shown. */
export const hasSameLines = ({ items: shown = [] }: Ordered, { items = [] }: Ordered) =>
  Object.values(calculateItemChanges(shown, items)).every(({ length }) => !length)

/**
 * What was changed in an opened copy, on the lines as they are stored by now: of each product the edit wins, and what
 * the edit left alone stays as stored.
 */
export function mergeLines(shown: readonly OrderLine[], mine: readonly OrderLine[], stored: readonly OrderLine[]) {
  const has = (lines: readonly OrderLine[], line: OrderLine) => lines.some((one) => lineKey(one) === lineKey(line))
  const merged = merge({ shown, mine, stored }, { key: lineKey }) as OrderLine[]
  return merged.filter((line) => has(mine, line) || !has(shown, line))
}

export interface ProductSum {
  /** The product's id, or its name when the lines have none. */
  key: string
  productId: string
  productName: string
  /** Where the catalogue counts by another one since: how many of each, "20 Cây + 6 Hộp". */
  unit: string
  totalQuantity: number
}

/** Empty where all lines count alike. */
function mixedUnits(counted: ReadonlyMap<string, number>): string {
  const units: { unit: string; quantity: number }[] = []
  for (const [unit, quantity] of counted) {
    // Older lines have no unit: they counted as the others did then.
    const same = units.find((one) => !unit || !one.unit || hasSameUnit(one, { unit }))
    if (same) Object.assign(same, { unit: same.unit || unit, quantity: same.quantity + quantity })
    else if (quantity) units.push({ unit, quantity })
  }
  return units.length > 1 ? units.map(({ unit, quantity }) => `${showNumber(quantity)} ${unit}`).join(' + ') : ''
}

/** One line per product over all orders, in the order in which they are met. */
export function sumProducts(orders: readonly Partial<Pick<SupplyOrder, 'items'>>[]): ProductSum[] {
  const sums = new Map<string, ProductSum & { counted: Map<string, number> }>()
  for (const line of orders.flatMap(({ items }): Partial<OrderLine>[] => items ?? [])) {
    const { productId = '', unit = '' } = line
    const quantity = Number(line.quantity) || 0
    const key = lineKey(line)
    let sum = sums.get(key)
    if (!sum) {
      const productName = nameOf(line) || 'Không xác định'
      sum = { key, productId, productName, unit: unit || 'Cái', totalQuantity: 0, counted: new Map() }
      sums.set(key, sum)
    }
    sum.totalQuantity += quantity
    sum.counted.set(unit, (sum.counted.get(unit) ?? 0) + quantity)
  }
  return [...sums.values()].map(({ counted, ...sum }) => ({ ...sum, unit: mixedUnits(counted) || sum.unit }))
}

/** The same by name. */
export const getAggregatedItemsForDept = (orders: Parameters<typeof sumProducts>[0]) =>
  sumProducts(orders).sort(byText(({ productName }) => productName))
