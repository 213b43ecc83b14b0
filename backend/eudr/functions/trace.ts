// From a code on a label back to the garden. Strangers ask here too: what the company withholds does not leave the server.
import { senderOf } from '#backend/http'
import { Pace } from '#backend/pace'
import { staff } from '#backend/rules/people'
import { pointsOf, receptionOf, resultsOfLot, tanksOf, tripsOfLots } from '#backend/eudr/trace/journey'
import { departureOf } from '#backend/eudr/trace/departures'
import { type Filed, filedAbout, keepTo } from '#backend/eudr/trace/kept'
import { lotsNow, readLots } from '#backend/eudr/trace/lots'
import { readAll, type Documents, readOne } from '#backend/eudr/trace/records'
import {
  companyFirst,
  isLive,
  type Owned,
  type Source,
  sourceOf,
  sourcePlots,
  speaksFor,
} from '#backend/eudr/trace/source'
import { linesOf } from '#eudr/containers/core/shipped'
import { splitLot } from '#eudr/lots/core/packages'
import { isFiled } from '#eudr/settled'
import type { TraceAnswer, TracedContainer, TracedLot, TracedPlot } from '#eudr/trace/core/way-back'
import { EUDR_SETTINGS, type EudrOperator } from '#records/channels'
import type { Container } from '#records/containers'
import { EUDR_DOCUMENTS, type EudrDocument } from '#records/eudr-documents'
import type { FinishedLot } from '#records/finished-lots'
import { APP_SETTINGS } from '#records/garden-map'
import { type Order, ORDERS } from '#records/orders'
import { type Package, PACKAGES } from '#records/packages'
import type { Plot } from '#records/plots'
import { type Statement, STATEMENTS } from '#records/statements'
import { TOLL_PARTNERS, type TollPartner } from '#records/toll'
import { outlineParts } from '#utils/map/geo'
import { round, sum } from '#utils/numbers'
import { settings } from '#utils/settings'
import { byText, codeKey, normCode } from '#utils/text'
import { everybody, FunctionError, plainRequest, sentText } from '#backend/functions/registry'

const same = (code: unknown, asked: string) => !!codeKey(asked) && codeKey(code) === codeKey(asked)

function tracedPlot({ documents, partners }: Source, asked: string, pieces: readonly Plot[] | undefined): TracedPlot {
  const [plot] = pieces ?? []
  if (!plot) return { code: asked, team: '', area: 0, year: null, status: 'pending', unknown: true }
  const { area, year, certificate, status = 'pending' } = plot
  const { tollPartnerId = '' } = plot
  const partner = partners.get(tollPartnerId) || readOne<TollPartner>(documents, TOLL_PARTNERS, tollPartnerId)?.name
  const team = plot.team || (partner ? `🤝 ${partner}` : '')
  const geometry: Plot['geometry'] =
    pieces!.length > 1
      ? { type: 'MultiPolygon', coordinates: pieces!.flatMap((piece) => outlineParts(piece.geometry)) }
      : plot.geometry
  return { code: plot.code || plot.loCode || asked, team, area, year, certificate, geometry, status }
}

const holds = (container: Container, lot: string) =>
  linesOf(container, () => undefined).some(({ lotId }) => lotId === lot)

/** Plots of a lot stay with the company as soon as any container that holds it withholds them. */
const isWithheld = ({ containers }: Source, lot: Pick<FinishedLot, 'id' | 'tollPartnerId'>) =>
  containers.some(
    (container) => container.publicTraceGeo === false && holds(container, lot.id) && speaksFor(container, lot),
  )

/** Where the lots come from. To strangers a partner's lot shows of others' plots only what the company's own lots show. */
function plotsOfLots(lots: readonly FinishedLot[], source: Source, own: boolean): TracedPlot[] {
  const found = new Map<string, { code: string; pieces?: Plot[]; foreign: boolean }>()
  for (const lot of lots)
    for (const code of sourcePlots(lot).filter(Boolean)) {
      const pieces = source.plots(code, lot.tollPartnerId)
      const [plot] = pieces ?? []
      const key = `${plot?.tollPartnerId ?? ''}/${code}`
      const foreign = !own && !!plot && !speaksFor(lot, plot)
      if (!found.has(key) || !foreign) found.set(key, { code, pieces, foreign })
    }
  const asked = new Set([...found.values()].flatMap(({ code, foreign }) => (foreign ? [code] : [])))
  const shown = new Set(
    asked.size
      ? lotsNow(source.documents)
          .filter((lot) => !lot.tollPartnerId && lot.origin.codes.some((code) => asked.has(code)))
          .flatMap((lot) => (isWithheld(source, lot) ? [] : lot.origin.codes))
      : [],
  )
  return [...found.values()]
    .filter(({ code, foreign }) => !foreign || shown.has(code))
    .map(({ code, pieces }) => tracedPlot(source, code, pieces))
}

const lotOf = (lot: FinishedLot, source: Source): TracedLot => ({
  id: lot.id,
  code: lot.code || String(lot.batchNM ?? ''),
  factory: lot.factory ?? '',
  product: lot.product ?? '',
  productionDate: lot.productionDate ?? '',
  receptionDate: receptionOf(lot, source),
  totalBales: Number(lot.totalBales) || 0,
  totalWeight: Number(lot.totalWeight) || 0,
  latex: !!lot.latexStorage,
})

function containerOf(container: Container, source: Source, own: boolean, filed: readonly Filed[]): TracedContainer {
  const { documents, lotById } = source
  const operator = readOne<EudrOperator>(documents, APP_SETTINGS, EUDR_SETTINGS)
  const lines = linesOf(container, lotById)
  const found = lines.flatMap((line) => {
    const lot = lotById(line.lotId)
    return lot ? [{ ...lotOf(lot, source), bales: line.bales, weight: line.weight, partial: !!line.partial }] : []
  })
  // Whose it is says its owner's id, which the server checks, and not what the record calls its origin.
  const partner = readOne<TollPartner>(documents, TOLL_PARTNERS, container.tollPartnerId)
  const declared = filed.find(({ containerIds }) => containerIds?.includes(container.id))
  const left = departureOf(documents, container.id)
  return {
    containerCode: container.containerCode,
    company:
      (left ?? { company: operator?.operatorName }).company || (own ? settings.operatorName : settings.brandName),
    partner: (container.tollPartnerId && (declared?.tollPartnerName || left?.partner)) || (partner?.name ?? ''),
    billNo: container.billNo ?? '',
    containerNo: container.containerNo ?? '',
    sealCode: container.sealCode ?? '',
    destination: container.destination ?? '',
    totalBales: sum(lines.map(({ bales }) => bales)),
    totalWeight: round(sum(lines.map(({ weight }) => weight)), 2),
    latex: found.some(({ latex }) => latex),
    count: lines.length,
    lots: found,
  }
}

/** Older containers are named by their contract alone. */
const isIn = (container: Container, order: Order) =>
  (!!order.containerIds?.includes(container.id) && (!container.orderId || container.orderId === order.id)) ||
  (container.orderId === order.id && speaksFor(container, order))

function contractOf(documents: Documents, container: Container) {
  const order = readOne<Omit<Order, 'id'>>(documents, ORDERS, container.orderId)
  return order && isIn(container, order) ? order : undefined
}

const standing = ({ status }: Statement) => (status === 'approved' ? 2 : status === 'submitted' ? 1 : 0)

/**
 * The contract may still name a statement that was deleted. Each delivery has a statement of its own: a container shows
 * that of its instruction or of the whole contract, never that of another delivery.
 */
function storedStatement(documents: Documents, order: Order, container?: Container) {
  // Filed about an empty delivery, it says nothing of the contract's goods; nor of a container that it was not filed with.
  const fits = ({ diId, orderId, netMassKg, containerIds }: Statement) =>
    (!diId || netMassKg !== 0) &&
    (orderId ? orderId === order.id : !diId) &&
    (!container?.diId || !diId || diId === container.diId) &&
    (!container || !containerIds || containerIds.includes(container.id))
  const found = [
    readOne<Filed>(documents, STATEMENTS, order.ddsId),
    ...readAll<Filed>(documents, STATEMENTS, { where: [['orderId', '==', order.id]] }),
  ]
    .filter((statement) => !!statement && isLive(statement) && speaksFor(statement, order) && fits(statement))
    // A draft hides no filed statement.
    .sort((one, other) => standing(other!) - standing(one!))
  return found.find((statement) => !!container?.diId && statement!.diId === container.diId) ?? found[0]
}

/** What a draft says nobody has answered for yet: strangers learn only that there is one. */
function statementOf(statement: (Filed & { id: string }) | undefined, own: boolean): TraceAnswer['statement'] {
  if (!statement) return undefined
  const { code, status } = statement
  const stored = (own || isFiled(statement) ? statement : { code, status }) as Record<string, any>
  const of = (...names: string[]) => String(names.map((name) => stored[name]).find(Boolean) ?? '')
  return {
    code: of('code', 'ddsCode'),
    status: of('status'),
    euReferenceNumber: of('euReferenceNumber'),
    euVerificationNumber: of('euVerificationNumber'),
    riskLevel: of('riskLevel'),
    operatorName: of('operatorName'),
    eori: of('eori'),
    country: of('prodCountry', 'country'),
    commodity: of('commodity'),
    hsCode: of('hsCode'),
    netMassKg: Number(stored.netMassKg) || 0,
  }
}

/** What people have attached to these records. */
const attached = (documents: Documents, records: Iterable<string | undefined>) =>
  [...new Set(records)].flatMap((id) =>
    id
      ? readAll<Omit<EudrDocument, 'id'>>(documents, EUDR_DOCUMENTS, { where: [['refId', '==', id]] }).map(
          ({ name, url }) => ({ name, url }),
        )
      : [],
  )

const unionOf = (lists: Iterable<readonly string[]>) => [...new Set([...lists].flat())].filter(Boolean)
const nothing = (code: string): TraceAnswer => ({
  kind: 'none',
  code,
  containers: [],
  tanks: [],
  trips: [],
  points: [],
  results: [],
  documents: [],
})

/** By the day of packing; those of one delivery in the order of its plan. */
const asDelivered = byText(({ date = '', diId = '', contSeq = 0, containerCode }: Container) =>
  [date, diId, contSeq, containerCode].join(' '),
)

interface Asked {
  code: string
  lot: string
  pkg: string
  /** People of the company see all plots. */
  own: boolean
}

export function trace(documents: Documents, { code, lot: lotId, pkg, own }: Asked): TraceAnswer {
  const source = sourceOf(documents)
  const answer = nothing(code)
  let lots: FinishedLot[] = []
  const traced: (string | undefined)[] = []

  const called = codeKey(code)
  const lotsCalled = () => (called ? lotsNow(documents).filter(({ key }) => key === called) : [])
  const isOurLot = () => lotsCalled().some(({ tollPartnerId }) => !tollPartnerId)
  // An empty contract or container takes no lot's place.
  const isServed = (order: Order) => source.containers.some((container) => isIn(container, order))
  const contracts = readAll<Order>(documents, ORDERS).filter(({ orderCode }) => same(orderCode, code))
  const [ordered] = companyFirst(contracts.filter((one) => isServed(one) || !isOurLot()))
  const boxes = source.containers.filter(({ containerCode }) => same(containerCode, code))
  const [packed] = companyFirst(boxes.filter((one) => linesOf(one, () => undefined).length || !isOurLot()))
  // A partner chooses its codes: none of them hides what the company calls so.
  const hides = (one: Owned | undefined, ...others: (Owned | undefined)[]) =>
    !!one?.tollPartnerId && (others.some((other) => other && !other.tollPartnerId) || isOurLot())
  const order = lotId || hides(ordered, packed) ? undefined : ordered
  const found = order
    ? source.containers.filter((container) => isIn(container, order)).sort(asDelivered)
    : lotId || !packed || hides(packed)
      ? []
      : [packed]
  if (order || found.length) {
    const filed = filedAbout(source, found)
    const contract = order ?? contractOf(documents, found[0]!)
    const declared = new Map<string, string>()
    if (contract) {
      const { orderCode = '', buyerName = '', buyerCountry = '' } = contract
      answer.order = { orderCode, buyerName, buyerCountry }
      const statement = storedStatement(documents, contract, order ? undefined : found[0])
      answer.statement = statementOf(statement, own)
      if (statement) filed.push(statement)
      traced.push(statement?.id, contract.id)
      const each = order ? found.map((container) => storedStatement(documents, contract, container)) : []
      if (each.some((one) => one?.id !== statement?.id)) {
        for (const [at, one] of each.entries()) declared.set(found[at]!.id, one?.code ?? '')
        const further = new Map(
          each.flatMap((one) => (one && one.id !== statement?.id ? [[one.id, one] as const] : [])),
        )
        answer.further = [...further.values()].flatMap((one) => statementOf(one, own) ?? [])
        traced.push(...further.keys())
      }
      if (own) answer.documents = (contract.documents ?? []).map(({ type, url }) => ({ name: type, url }))
    }
    keepTo(source, filed, found)
    answer.containers = found.map((container) => {
      const statement = declared.get(container.id)
      return { ...containerOf(container, source, own, filed), ...(statement !== undefined && { statement }) }
    })
    lots = unionOf(answer.containers.map((one) => one.lots.map(({ id }) => id))).flatMap(
      (id) => source.lotById(id) ?? [],
    )
  } else {
    const named = lotId
      ? [source.lotById(lotId)].filter((lot) => !!lot)
      : lotsCalled().flatMap(({ id }) => source.lotById(id) ?? [])
    if (named.length > 1) {
      const choices = named
        .map((lot) => lotOf(lot, source))
        .sort((one, other) => one.factory.localeCompare(other.factory) || one.product.localeCompare(other.product))
      return { ...answer, kind: 'choose', choices }
    }
    const [lot] = named
    if (lot) {
      lots = [lot]
      const holding = source.containers.filter((one) => holds(one, lot.id) && speaksFor(one, lot))
      keepTo(source, filedAbout(source, holding), holding)
      const packages = splitLot(lot)
      const letter = packages.some((one) => one.letter === pkg) ? pkg : undefined
      const stored = letter && readOne<Omit<Package, 'id'>>(documents, PACKAGES, `${lot.id}-${letter}`)
      answer.code = lot.code || lot.id
      answer.lot = {
        ...lotOf(lot, source),
        packages,
        ...(letter && { package: letter }),
        ...(stored && isLive(stored) && speaksFor(stored as Owned, lot) && { trolleys: stored.trolleyAllocations }),
      }
    } else return lotId ? answer : plotAlone(source, answer, own)
  }

  answer.kind = 'found'
  const records = [...traced, ...found.map(({ id }) => id), ...lots.map(({ id }) => id)]
  if (own) answer.documents.push(...attached(documents, records))
  answer.tanks = tanksOf(lots, source)
  answer.points = pointsOf(lots, source)
  answer.results = lots.flatMap((lot) => resultsOfLot(documents, lot))
  // What a container withholds, it withholds of all its lots: also of the company's beside a partner's.
  const open = found.filter((container) => container.publicTraceGeo !== false)
  const isOpen = (lot: FinishedLot) => !found.length || open.some((container) => holds(container, lot.id))
  const shown = own ? lots : lots.filter((lot) => isOpen(lot) && !isWithheld(source, lot))
  if (shown.length || !lots.length) answer.plots = plotsOfLots(shown, source, own)
  answer.trips = tripsOfLots(lots, source)
  return answer
}

/** Strangers see a plot by its code only where a lot that they may follow names it. */
function plotAlone(source: Source, answer: TraceAnswer, own: boolean): TraceAnswer {
  const key = normCode(answer.code)
  const pieces = key ? source.plots(answer.code) : undefined
  const published = (plot: Plot) =>
    lotsNow(source.documents).some(
      (lot) => speaksFor(lot, plot) && lot.origin.keys.has(key) && !isWithheld(source, lot),
    )
  if (!pieces?.length || !(own || published(pieces[0]!))) return answer
  return { ...answer, kind: 'found', plots: [tracedPlot(source, answer.code, pieces)] }
}

/** A buyer scans some codes; who tries thousands looks for what he was not given. */
const bySender = new Pace(60, 1000)

plainRequest('truyXuatEudr', everybody, async (call) => {
  const { url, caller, backend, request } = call
  const of = (name: string) => sentText(url.searchParams.get(name), 200)
  const own = !!staff({ caller, get: (path) => backend.documents.get(path) })
  if (!own && !bySender.take(senderOf(request)))
    throw new FunctionError('RESOURCE_EXHAUSTED', 'Too many codes at once: try again in a minute.')
  const asked = { code: of('code'), lot: of('lot'), pkg: of('pkg'), own }
  if (!asked.code && !asked.lot) return nothing('')
  await readLots(backend.documents)
  return trace(backend.documents, asked)
})
