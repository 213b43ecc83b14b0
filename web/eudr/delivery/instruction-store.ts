// Delivery instructions for the whole page, and the stock that they are checked against.
import { type Instruction, INSTRUCTIONS } from '#records/orders'
import { EudrChannels } from '#eudr/channels'
import { packableOf, stockByGrade } from '#eudr/delivery/core/grade-stock'
import { EudrFactories } from '#eudr/factories'
import { sharedList } from '#eudr/shared-list'
import { inScope } from '#eudr/scope'
import { shippedStock } from '#eudr/containers/container-store'
import { storageTanks } from '#eudr/latex-storage/storage-store'
import { lots as allLots } from '#eudr/lots/lot-store'
import { orderBook } from '#eudr/orders/contract-store'

const newest = (one: Instruction, other: Instruction) =>
  (one.deliveryDate ?? '') < (other.deliveryDate ?? '')
    ? 1
    : (one.deliveryDate ?? '') > (other.deliveryDate ?? '')
      ? -1
      : 0
export const instructionBook = sharedList<Instruction>(INSTRUCTIONS, { order: newest })

/** The contract's, also after the contract was moved to another channel. */
export const channelOf = (instruction: Instruction) =>
  EudrChannels.channelOf(orderBook.byId(instruction.orderId) ?? instruction)

/** Older instructions have none: then the one factory that makes the grade. */
export function factoryOf({ factory, product }: Instruction): string {
  if (factory || !product) return factory ?? ''
  const makers = EudrFactories.all().filter((code) => EudrFactories.products(code).includes(product as never))
  return makers.length === 1 ? makers[0]! : ''
}

export function availableByProduct(factory: string) {
  const latex = EudrFactories.isLatexLine(factory)
  const lots = packableOf(allLots, storageTanks(), { factory, latex })
  return stockByGrade(lots.filter(inScope), {
    latex,
    remaining: shippedStock.lotRemainingBales,
    inContainers: (id) => shippedStock.lotShippedBales(id),
  })
}
