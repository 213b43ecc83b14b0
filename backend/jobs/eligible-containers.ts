// The mark in the lists of containers and contracts: how many of their lots may not go under the deforestation regulation.
// The back end judges them, whatever a page says.
import { isDeepStrictEqual } from 'node:util'
import type { Backend } from '#backend/services'
import { forgetPlots, plotFinder } from '#backend/trace/plots'
import { all } from '#backend/trace/records'
import { contractCompliance, judgeLot } from '#eudr/containers/core/eligible'
import { linesOf } from '#eudr/containers/core/shipped'
import { type Container, CONTAINERS } from '#records/containers'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { type Order, ORDERS } from '#records/orders'
import { isDocumentId } from '#utils/text'
import { onWrite } from './index'

/** The mark stays: the garden is read anew, once for all containers of a commit. */
let reading: ReturnType<typeof plotFinder> | undefined
function gardenNow(documents: Backend['documents']) {
  if (reading) return reading
  queueMicrotask(() => (reading = undefined))
  forgetPlots()
  return (reading = plotFinder(documents))
}

function judge({ documents }: Backend, container: Container): Container['compliance'] {
  const plotsOf = gardenNow(documents)
  const lotById = (id: string) =>
    isDocumentId(id) ? (documents.get<FinishedLot>(`${FINISHED_LOTS}/${id}`) ?? undefined) : undefined
  const barred = linesOf(container, lotById).filter(({ lotId, bales }) => {
    const lot = lotById(lotId)
    const locate = (code: string) => plotsOf(code, lot?.tollPartnerId)?.find(({ geometry }) => geometry)
    return bales > 0 && !(lot && judgeLot(lot, locate).ok)
  })
  return { ok: !barred.length, badCount: barred.length }
}

function tellContract({ documents }: Backend, id: string) {
  const order = documents.get<Order>(`${ORDERS}/${id}`)
  const packed = all<Container>(documents, CONTAINERS, { where: [['orderId', '==', id]] })
  const compliance = contractCompliance(packed)
  if (order && !isDeepStrictEqual(order.compliance, compliance)) documents.update(`${ORDERS}/${id}`, { compliance })
}

onWrite(CONTAINERS, ({ backend, id, before, after, judged }) => {
  const [was, is] = [before, after] as [Container | null, Container | null]
  const told = (one: Container | null) => [one?.compliance, one?.lotIds, one?.lotEntries, one?.orderId]
  if (!judged || isDeepStrictEqual(told(was), told(is))) return
  const compliance = is && judge(backend, is)
  if (is && !isDeepStrictEqual(is.compliance, compliance))
    backend.documents.update(`${CONTAINERS}/${id}`, { compliance })
  for (const order of new Set([was?.orderId, is?.orderId]))
    if (order && isDocumentId(order)) tellContract(backend, order)
})

onWrite(ORDERS, ({ backend, id, before, after, judged }) => {
  if (judged && after && !isDeepStrictEqual(before?.compliance, after.compliance)) tellContract(backend, id)
})
