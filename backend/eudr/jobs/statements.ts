// A filed statement keeps the plots that it declares as they were: its papers and the buyers' page are made from them,
// whatever becomes of the garden.
import { isDeepStrictEqual } from 'node:util'
import { withPlotsOfNow } from '#backend/eudr/trace/plots'
import { readOne } from '#backend/eudr/trace/records'
import { departing, departureOf, plotsToKeep } from '#backend/eudr/trace/departures'
import type { Backend } from '#backend/services'
import { filedPlots, type Statement, STATEMENTS } from '#records/statements'
import { assessPlots, checklistOf, containersOf, declaredPlots, goodsOf } from '#eudr/dds/core/statement'
import { operatorOf } from '#eudr/operator'
import { hasLeft, isFiled } from '#eudr/settled'
import { EUDR_SETTINGS, type EudrOperator } from '#records/channels'
import { type Container, CONTAINERS } from '#records/containers'
import { departures, shippedPlots } from '#records/departures'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { APP_SETTINGS } from '#records/garden-map'
import { INSTRUCTIONS, type Order, ORDERS } from '#records/orders'
import { TOLL_PARTNERS } from '#records/toll'
import { addDays, dayOf, today } from '#utils/dates'
import { daily, onWrite } from '#backend/jobs/index'

/** Notes which containers the statement covers: what comes into the contract later is another statement's. */
function keepContainers({ documents }: Backend, id: string, statement: Omit<Statement, 'id'>) {
  const all = documents.list(CONTAINERS).map(({ id: own, data }) => ({ ...data, id: own }))
  const order = statement.orderId && documents.get<Order>(`${ORDERS}/${statement.orderId}`)
  const ofOthers = new Set(documents.list(STATEMENTS).flatMap(({ data }) => (data.diId ? [data.diId] : [])))
  // Some were packed after the filing, within a month.
  const last = addDays(dayOf(statement.submittedAt ?? statement.createdAt) || today(), 31)
  const found = containersOf(statement, all, (order && order.containerIds) || []).filter(
    ({ containerCode, diId, date = '' }) =>
      containerCode && (statement.diId || (date <= last && !(diId && ofOthers.has(diId)))),
  )
  documents.update(`${STATEMENTS}/${id}`, { containerIds: found.map((one) => one.id) })
}

type FindPlot = Parameters<Parameters<typeof withPlotsOfNow>[1]>[0]

const keepPlots = (
  { documents }: Backend,
  id: string,
  { plotCodes = [], tollPartnerId }: Omit<Statement, 'id'>,
  findPlot: FindPlot,
) =>
  documents.commit(
    plotsToKeep(plotCodes, tollPartnerId, findPlot).map(([plotId, data]) => ({
      set: `${filedPlots(id)}/${plotId}`,
      data,
    })),
  )

/** Risk and goods, which buyers go by, are reckoned from plots, lots, contract and settings: not taken from the page. */
function keepRiskAndGoods({ documents }: Backend, id: string, statement: Omit<Statement, 'id'>, findPlot: FindPlot) {
  const { plotCodes = [], tollPartnerId, diId, orderId, operatorName } = statement
  if (!diId) return // from before statements were assessed
  const packed = documents
    .list(CONTAINERS, { where: [['diId', '==', diId]] })
    .flatMap(({ data }) => (data.containerCode ? data : []))
  const lotById = (lot: string) => ({ ...documents.get<FinishedLot>(`${FINISHED_LOTS}/${lot}`), id: lot })
  const plotOf = (code: string) => {
    const pieces = findPlot(code, tollPartnerId)
    return pieces?.[0] && { ...pieces[0], outlines: pieces.flatMap(({ geometry }) => geometry ?? []) }
  }
  const { geoLocation, ...risk } = assessPlots(plotCodes, plotOf, declaredPlots(packed, lotById).silent.length)
  const partner = readOne(documents, TOLL_PARTNERS, tollPartnerId)
  // A partner that files for itself does not know the company's settings.
  const isOwn = !!partner && operatorName === partner.name
  const order = readOne(documents, ORDERS, orderId)
  const operator = operatorOf(isOwn ? null : documents.get<EudrOperator>(`${APP_SETTINGS}/${EUDR_SETTINGS}`))
  const countries = plotCodes.flatMap((code) => {
    const [plot] = findPlot(code, tollPartnerId) ?? []
    if (!plot) return []
    return readOne(documents, TOLL_PARTNERS, plot.tollPartnerId)?.country || operator.country
  })
  const goods = goodsOf({
    instruction: readOne(documents, INSTRUCTIONS, diId) ?? {},
    order,
    partner,
    tollPartnerId,
    operator,
    countries,
  })
  const facts = { ...risk, ...goods, containerCount: packed.length }
  const checklist = checklistOf({ ...statement, ...facts }, order, geoLocation)
  if (!isDeepStrictEqual({ ...statement, ...facts, checklist }, statement))
    documents.update(`${STATEMENTS}/${id}`, { ...facts, checklist })
}

/** Buyers of what has left go on reading the gardens of a statement that is withdrawn. */
function leavePlotsToBuyers(
  { documents }: Backend,
  id: string,
  { containerIds = [], plotCodes = [] }: Omit<Statement, 'id'>,
) {
  const plots = documents.list(filedPlots(id))
  for (const container of plots.length ? containerIds : []) {
    const kept = departureOf(documents, container)
    if (!kept || kept.plotCodes) continue
    documents.commit(plots.map((plot) => ({ set: `${shippedPlots(container)}/${plot.id}`, data: plot.data })))
    documents.update(`${departures(container)}/kept`, { plotCodes })
  }
}

onWrite(STATEMENTS, ({ backend, id, before, after }) => {
  if (after && isFiled(after) && !(before && isFiled(before))) {
    // Filed a second time, it speaks of what is there now.
    keepContainers(backend, id, { ...after, containerIds: undefined })
    return withPlotsOfNow(backend.documents, (findPlot) => {
      keepPlots(backend, id, after, findPlot)
      keepRiskAndGoods(backend, id, after, findPlot)
    })
  }
  if (before && isFiled(before) && !(after && isFiled(after) && !('deletedAt' in after && after.deletedAt)))
    leavePlotsToBuyers(backend, id, before)
  if (after) return
  const { documents } = backend
  documents.commit(documents.list(filedPlots(id)).map((plot) => ({ delete: `${filedPlots(id)}/${plot.id}` })))
})

function forgetDeparture({ documents }: Backend, container: string) {
  const kept = [departures(container), shippedPlots(container)]
  documents.commit(kept.flatMap((name) => documents.list(name).map(({ id }) => ({ delete: `${name}/${id}` }))))
}

/** Also without a statement goods stay for buyers what they were when they left. */
async function keepDeparture(backend: Backend, container: string) {
  const { departure, plots } = await departing(backend, container)
  const { documents } = backend
  const now = documents.get<Container>(`${CONTAINERS}/${container}`)
  if (!departure || !now || !hasLeft(now)) return
  documents.commit([
    { set: `${departures(container)}/kept`, data: departure },
    ...plots.map(([plotId, data]) => ({ set: `${shippedPlots(container)}/${plotId}`, data })),
  ])
}

onWrite(CONTAINERS, ({ backend, id, before, after }) => {
  const [was, is] = [before, after].map((one) => !!one && hasLeft(one))
  if (was === is) return undefined
  return is ? keepDeparture(backend, id) : forgetDeparture(backend, id)
})

/** What was filed before statements kept containers and plots of their own: from now on theirs stay, too. */
daily('filedPlots', '03:40', (backend) => {
  const { documents } = backend
  for (const { id, data } of documents.list(CONTAINERS)) {
    // Containers of a lot are looked up by `lotIds`, which older ones lack.
    const named = data.lotEntries?.map(({ lotId }) => lotId) ?? []
    if (named.some((lot) => !data.lotIds?.includes(lot)))
      documents.update(`${CONTAINERS}/${id}`, { lotIds: [...new Set([...(data.lotIds ?? []), ...named])] })
  }
  for (const { id, data } of documents.list(STATEMENTS)) {
    if (!isFiled(data)) continue
    if (!data.containerIds) keepContainers(backend, id, data)
    if (data.plotCodes?.length && !documents.count(filedPlots(id), { limit: 1 }))
      withPlotsOfNow(documents, (findPlot) => keepPlots(backend, id, data, findPlot))
  }
})

/** Those that left before this was kept. */
daily('departures', '03:50', async (backend) => {
  const { documents } = backend
  for (const { id, data } of documents.list(CONTAINERS)) {
    if (hasLeft(data) && !departureOf(documents, id)) await keepDeparture(backend, id)
  }
})
