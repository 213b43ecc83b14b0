// The mark in the lists of containers and contracts: how many of their lots may not go under the deforestation regulation.
// The back end judges them, whatever a page says. A contract names its containers, and none that was deleted.
import { isDeepStrictEqual } from 'node:util'
import type { Backend } from '#backend/services'
import { forgetPlots, plotFinder } from '#backend/eudr/trace/plots'
import { readAll, readOne } from '#backend/eudr/trace/records'
import { speaksFor } from '#backend/eudr/trace/source'
import { codesOf, contractCompliance, judgeLot } from '#eudr/containers/core/eligible'
import { linesOf } from '#eudr/containers/core/shipped'
import { hasLeft } from '#eudr/settled'
import { type Container, CONTAINERS } from '#records/containers'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { APP_SETTINGS, GARDEN_MAP } from '#records/garden-map'
import { ORDERS } from '#records/orders'
import { GARDEN_SCREENING, PARTNER_PLOTS, PARTNER_SCREENING } from '#records/screening'
import { isDocumentId } from '#utils/text'
import { gathered, onChange, onWrite } from '#backend/jobs/index'

/** The mark stays: the garden is read anew, once for all containers of a commit. */
const judgeAll = gathered(({ documents }, ids) => {
  forgetPlots()
  const plotsOf = plotFinder(documents)
  const known = new Map<string, boolean>()
  const lotById = (id: string) =>
    isDocumentId(id) ? (documents.get<FinishedLot>(`${FINISHED_LOTS}/${id}`) ?? undefined) : undefined
  const isEligible = (id: string) => {
    const lot = lotById(id)
    const locate = (code: string) => plotsOf(code, lot?.tollPartnerId)?.find(({ geometry }) => geometry)
    if (!known.has(id)) known.set(id, !!lot && judgeLot(lot, locate).ok)
    return known.get(id)!
  }
  const contracts = new Set<string>()
  for (const id of ids) {
    const container = readOne(documents, CONTAINERS, id)
    if (!container) continue
    const barred = linesOf(container, lotById).filter(({ lotId, bales }) => bales > 0 && !isEligible(lotId))
    const compliance = { ok: !barred.length, badCount: barred.length }
    if (isDeepStrictEqual(container.compliance, compliance)) continue
    documents.update(`${CONTAINERS}/${id}`, { compliance })
    if (container.orderId) contracts.add(container.orderId)
  }
  tellContracts(documents, [...contracts])
})

function tellContracts(documents: Backend['documents'], ids: readonly string[]) {
  for (const id of ids) {
    const order = readOne(documents, ORDERS, id)
    const packed = readAll(documents, CONTAINERS, { where: [['orderId', '==', id]] })
    if (!order) continue
    // Pages say so, too, but nobody does when a delivery takes its containers to another contract.
    const isOurs = (one: string) => {
      const container = documents.get<Container>(`${CONTAINERS}/${one}`)
      return container && (container.orderId || id) === id
    }
    const own = packed.filter((one) => speaksFor(one, order)).map((one) => one.id)
    const containerIds = [...new Set([...(order.containerIds ?? []).filter(isOurs), ...own])]
    const now = {
      compliance: contractCompliance(packed),
      ...((order.containerIds || containerIds.length) && { containerIds }),
    }
    if (!isDeepStrictEqual({ ...order, ...now }, order)) documents.update(`${ORDERS}/${id}`, now)
  }
}
const tellAll = gathered(({ documents }, ids) => tellContracts(documents, ids))

onWrite(CONTAINERS, ({ backend, id, before, after, judged }) => {
  const told = (one: Container | null) => [one?.compliance, one?.lotIds, one?.lotEntries, one?.orderId]
  // The back end itself moves containers with their delivery.
  if ((!judged && before?.orderId === after?.orderId) || isDeepStrictEqual(told(before), told(after))) return undefined
  // Goods that have left were judged then: a seal that is written down later says nothing of their gardens.
  const stays =
    before?.compliance && after && hasLeft(before) && hasLeft(after) && isDeepStrictEqual(before.lotIds, after.lotIds)
  if (stays) backend.documents.update(`${CONTAINERS}/${id}`, { compliance: before.compliance })
  return Promise.all([after && !stays && judgeAll(backend, [id]), tellAll(backend, [before?.orderId, after?.orderId])])
})

const gardens = [GARDEN_MAP, GARDEN_SCREENING]
const ofPartners = [PARTNER_PLOTS, PARTNER_SCREENING]
/** Plots fail the screening or are cleared, and boundaries change, while goods wait: whoever ships them goes by the mark. */
onWrite(APP_SETTINGS, ({ backend, id }) => {
  if (!gardens.includes(id) && !ofPartners.some((prefix) => id.startsWith(prefix))) return undefined
  const waiting = readAll(backend.documents, CONTAINERS, { where: [['status', 'in', ['packing', 'sealed']]] })
  return judgeAll(
    backend,
    waiting.map((one) => one.id),
  )
})

/** Trucks are put into another tank, or a tank is left without any, while its lots wait. */
onChange(
  FINISHED_LOTS,
  (lot) => [codesOf(lot), lot.tracing?.outside ?? 0],
  ({ backend, id }) => {
    const holding = readAll(backend.documents, CONTAINERS, { where: [['lotIds', 'array-contains', id]] })
    const waiting = holding.filter((one) => !hasLeft(one)).map((one) => one.id)
    return waiting.length ? judgeAll(backend, waiting) : undefined
  },
)

onWrite(ORDERS, ({ backend, id, before, after, judged }) =>
  judged && after && !isDeepStrictEqual(before?.compliance, after.compliance) ? tellAll(backend, [id]) : undefined,
)
