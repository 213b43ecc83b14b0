// From a code on a label back to the garden. Strangers ask here too: what the company withholds does not leave the server.
import { senderOf } from '#backend/http'
import { Pace } from '#backend/pace'
import { staff } from '#backend/rules/people'
import type { Backend } from '#backend/services'
import { splitLot } from '#eudr/lots/core/packages'
import { plotsOf } from '#eudr/toll/core/partner-plots'
import { linesOf } from '#eudr/containers/core/shipped'
import { kindsFor } from '#eudr/blending/core/fills'
import { isCompartment } from '#eudr/blending/core/tanks'
import {
  _lotDeliveryRange,
  _lotReceptionDate,
  type TraceAnswer,
  type TracedContainer,
  type TracedLot,
  type TracedPlot,
  type TracedPoint,
  type TracedResult,
  type TracedTank,
  type TracedTrip,
  type Trip,
  tripsOf,
} from '#eudr/trace/core/way-back'
import { teamCatalog, truckList } from '#eudr/trucks/core/truck-days'
import type { CatalogLot, CatalogUnit } from '#eudr/plots/lot-matching'
import { gardenPlots, type Overrides, partnerPlots } from '#eudr/plots/plot-records'
import { gardenSearch } from '#eudr/plots/plot-search'
import { BLENDING, type BlendingTank, type Tank } from '#records/blending'
import { EUDR_SETTINGS, type EudrOperator, OPERATOR } from '#records/channels'
import { type Container, CONTAINERS } from '#records/containers'
import { gradeKey, sameFactory } from '#records/factories'
import { EUDR_DOCUMENTS, type EudrDocument } from '#records/eudr-documents'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { COL } from '#records/garden'
import { APP_SETTINGS, GARDEN_MAP, type GardenMap, type GardenMapDocument } from '#records/garden-map'
import { type Handover, HANDOVERS } from '#records/handovers'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { type Order, ORDERS } from '#records/orders'
import { type Package, PACKAGES } from '#records/packages'
import { type Plot, PLOT_OVERRIDES, type PlotOverride } from '#records/plots'
import { MATERIAL_SOURCES, type MaterialSource } from '#records/material-sources'
import { LOT_RESULTS, type LotResult } from '#records/quality-reports'
import { GARDEN_SCREENING, PARTNER_PLOTS, PARTNER_SCREENING, type ScreeningDocument } from '#records/screening'
import { type FiledPlot, filedPlots, type Statement, STATEMENTS } from '#records/statements'
import {
  type PartnerPlotsDocument,
  TOLL_PARTNERS,
  TOLL_RECEIPTS,
  TOLL_SHIPMENTS,
  TOLL_TRANSSHIPMENTS,
  type TollPartner,
  type TollReceipt,
  type TollShipment,
  type TollTransshipment,
} from '#records/toll'
import type { ReceptionPoint, Unit } from '#records/units'
import { type FreshKg, type Loai, type Weighing, WEIGHINGS } from '#records/weighings'
import { partsOf } from '#utils/geo'
import { readNumber } from '#utils/numbers'
import { isDocumentId, normCode } from '#utils/text'
import { everybody, FunctionError, plain, text } from './registry'

type Documents = Backend['documents']
type Where = Parameters<Documents['list']>[1]

const COMPANY = 'NORTANE Dorvan'

const all = <Data extends object>(documents: Documents, name: string, where?: Where) =>
  documents.list<Data>(name, where).map(({ id, data }) => ({ ...data, id }))
const one = <Data extends object>(documents: Documents, name: string, id: string | undefined) => {
  const data = id && isDocumentId(id) ? documents.get<Data>(`${name}/${id}`) : null
  return data ? { ...data, id: id! } : undefined
}
const same = (code: unknown, asked: string) =>
  String(code ?? '')
    .trim()
    .toUpperCase() === asked.toUpperCase()
const isLive = ({ deletedAt }: { deletedAt?: unknown }) => !deletedAt
const sourcePlots = ({ declaredSource }: FinishedLot) => declaredSource?.plotCodes ?? []

// ---- plots: the garden is put together at most once a minute

const KEEP = 60_000
type Find = (code: string) => Plot[] | undefined
let garden: { of: Documents; until: number; find: Find; overrides: Overrides } | undefined

function piecesBy(plots: readonly Plot[], keyOf: (plot: Plot) => string) {
  const pieces = new Map<string, Plot[]>()
  for (const plot of plots) pieces.set(keyOf(plot), [...(pieces.get(keyOf(plot)) ?? []), plot])
  return pieces
}

function companyPlots(documents: Documents) {
  if (garden && garden.of === documents && garden.until > Date.now()) return garden
  const stored = documents.get<GardenMapDocument>(`${APP_SETTINGS}/${GARDEN_MAP}`)
  const overrides = Object.fromEntries(all<PlotOverride>(documents, PLOT_OVERRIDES).map(({ id, ...own }) => [id, own]))
  const [lots, units] = [all<CatalogLot>(documents, COL.lo), all<CatalogUnit>(documents, COL.doi)]
  const plots = gardenPlots({
    map: JSON.parse(stored?.data ?? '{"features":[]}') as GardenMap,
    lots,
    units,
    points: all<ReceptionPoint>(documents, COL.to),
    overrides,
    verdicts: documents.get<ScreeningDocument>(`${APP_SETTINGS}/${GARDEN_SCREENING}`)?.results ?? {},
  })
  const pieces = piecesBy(plots, ({ id }) => id)
  const search = gardenSearch(plots, lots, units)
  garden = { of: documents, until: Date.now() + KEEP, find: (code) => pieces.get(search(code)?.id ?? ''), overrides }
  return garden
}

/** Partners write their maps: one that cannot be read is that partner's trouble. */
function plotsOfPartner(documents: Documents, id: string): Map<string, Plot[]> {
  try {
    return readPlotsOf(documents, id)
  } catch (error) {
    console.warn(`[trace] the map of ${id}:`, (error as Error).message)
    return new Map()
  }
}

function readPlotsOf(documents: Documents, id: string): Map<string, Plot[]> {
  const stored = one<PartnerPlotsDocument>(documents, APP_SETTINGS, PARTNER_PLOTS + id)
  const partner = one<TollPartner>(documents, TOLL_PARTNERS, id)
  if (!stored || !partner) return new Map()
  const features = (stored.geojson ? JSON.parse(stored.geojson) : (stored.features ?? [])) as Parameters<
    typeof plotsOf
  >[0]
  const verdicts = one<ScreeningDocument>(documents, APP_SETTINGS, PARTNER_SCREENING + id)?.results
  const plots = partnerPlots(plotsOf(features, partner, verdicts), id, companyPlots(documents).overrides)
  return piecesBy(plots, ({ code }) => normCode(code))
}

/** The pieces of the plot that goods of this partner, or of the company, name: the owner's own come first. */
function plotFinder(documents: Documents) {
  const { find } = companyPlots(documents)
  const read = new Map<string, Map<string, Plot[]>>()
  const ofPartner = (id: string, code: string) => {
    if (!read.has(id)) read.set(id, plotsOfPartner(documents, id))
    return read.get(id)!.get(normCode(code))
  }
  let partners: string[] | undefined
  const located = (plots: Plot[] | undefined) => !!plots?.some(({ geometry }) => geometry)
  return (code: string, owner = ''): Plot[] | undefined => {
    const near = [owner ? ofPartner(owner, code) : undefined, find(code)]
    const known = near.find(located)
    if (known) return known
    partners ??= documents.list(TOLL_PARTNERS).map(({ id }) => id)
    const others = partners.map((id) => ofPartner(id, code))
    return others.find(located) ?? [...near, ...others].find((plots) => plots?.length)
  }
}

/** For what is kept for good: the garden is read anew, and for this alone. */
export function withPlotsOfNow(documents: Documents, work: (find: ReturnType<typeof plotFinder>) => void) {
  garden = undefined
  try {
    work(plotFinder(documents))
  } finally {
    garden = undefined
  }
}

function tracedPlot({ documents }: Source, asked: string, pieces: readonly Plot[] | undefined): TracedPlot {
  const [plot] = pieces ?? []
  if (!plot) return { code: asked, team: '', area: 0, year: null, status: 'pending', unknown: true }
  const { area, year, certificate, status = 'pending' } = plot
  const partner = one<TollPartner>(documents, TOLL_PARTNERS, plot.tollPartnerId)
  const team = plot.team || (partner ? `🤝 ${partner.name}` : '')
  const geometry: Plot['geometry'] =
    pieces!.length > 1
      ? { type: 'MultiPolygon', coordinates: pieces!.flatMap((piece) => partsOf(piece.geometry)) }
      : plot.geometry
  return { code: plot.code || plot.loCode || asked, team, area, year, certificate, geometry, status }
}

// ---- the chain

interface Source {
  documents: Documents
  containers: Container[]
  plots: ReturnType<typeof plotFinder>
  lotById: (id: string) => FinishedLot | undefined
  tankById: (id: string) => Tank | undefined
}

function sourceOf(documents: Documents): Source {
  const lots = new Map<string, FinishedLot | undefined>()
  const tanks = new Map<string, Tank | undefined>()
  const kept = <Value>(held: Map<string, Value>, id: string, read: () => Value) => {
    if (!held.has(id)) held.set(id, read())
    return held.get(id)
  }
  return {
    documents,
    containers: all<Container>(documents, CONTAINERS),
    plots: plotFinder(documents),
    lotById: (id) =>
      kept(lots, id, () => {
        const lot = one<Omit<FinishedLot, 'id'>>(documents, FINISHED_LOTS, id)
        return lot && isLive(lot) ? lot : undefined
      }),
    tankById: (id) => kept(tanks, id, () => one<Omit<Tank, 'id'>>(documents, BLENDING, id)),
  }
}

const holds = (container: Container, lot: string) =>
  linesOf(container, () => undefined).some(({ lotId }) => lotId === lot)

interface Owned {
  tollPartnerId?: string
}
/** A partner speaks for its own records, the company for all. */
const speaksFor = ({ tollPartnerId }: Owned, about: Owned) => !tollPartnerId || tollPartnerId === about.tollPartnerId
/** What the company calls by a code goes before what a partner calls so. */
const companyFirst = <One extends Owned>(list: One[]) =>
  list.sort((one, other) => Number(!!one.tollPartnerId) - Number(!!other.tollPartnerId))

const liveLots = (documents: Documents) => all<Omit<FinishedLot, 'id'>>(documents, FINISHED_LOTS).filter(isLive)

/** Plots of a lot stay with the company as soon as any container that holds it withholds them. */
const isWithheld = ({ containers }: Source, lot: FinishedLot) =>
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
      ? liveLots(source.documents)
          .filter((lot) => !lot.tollPartnerId && sourcePlots(lot).some((code) => asked.has(code)))
          .flatMap((lot) => (isWithheld(source, lot) ? [] : sourcePlots(lot)))
      : [],
  )
  return [...found.values()]
    .filter(({ code, foreign }) => !foreign || shown.has(code))
    .map(({ code, pieces }) => tracedPlot(source, code, pieces))
}

const lotOf = (lot: FinishedLot, { tankById }: Source): TracedLot => ({
  id: lot.id,
  code: lot.code || String(lot.batchNM ?? ''),
  factory: lot.factory ?? '',
  product: lot.product ?? '',
  productionDate: lot.productionDate ?? '',
  receptionDate: _lotReceptionDate(lot, tankById),
  totalBales: Number(lot.totalBales) || 0,
  totalWeight: Number(lot.totalWeight) || 0,
  latex: !!lot.latexStorage,
})

function containerOf(container: Container, source: Source, own: boolean): TracedContainer {
  const { documents, lotById } = source
  const operator = one<EudrOperator>(documents, APP_SETTINGS, EUDR_SETTINGS)
  const lines = linesOf(container, lotById)
  const found = lines.flatMap((line) => {
    const lot = lotById(line.lotId)
    return lot ? [{ ...lotOf(lot, source), bales: line.bales, weight: line.weight, partial: !!line.partial }] : []
  })
  // Whose it is says its owner's id, which the server checks, and not what the record calls its origin.
  const partner = one<TollPartner>(documents, TOLL_PARTNERS, container.tollPartnerId)
  return {
    containerCode: container.containerCode,
    company: operator?.operatorName || (own ? OPERATOR : COMPANY),
    partner: partner?.name ?? '',
    billNo: container.billNo ?? '',
    containerNo: container.containerNo ?? '',
    sealCode: container.sealCode ?? '',
    destination: container.destination ?? '',
    totalBales: container.totalBales ?? 0,
    totalWeight: container.totalWeight ?? 0,
    latex: found.some(({ latex }) => latex),
    count: lines.length,
    lots: found,
  }
}

const isIn = (container: Container, order: Order) =>
  !!order.containerIds?.includes(container.id) || (container.orderId === order.id && speaksFor(container, order))

function contractOf(documents: Documents, container: Container) {
  const order = one<Omit<Order, 'id'>>(documents, ORDERS, container.orderId)
  return order && isIn(container, order) ? order : undefined
}

type Filed = Omit<Statement, 'id'> & { deletedAt?: unknown }

/**
 * The contract may still name a statement that was deleted. Each delivery has a statement of its own: a container shows
 * that of its instruction or of the whole contract, never that of another delivery.
 */
function storedStatement(documents: Documents, order: Order, container?: Container) {
  const fits = ({ diId }: Statement) => !container?.diId || !diId || diId === container.diId
  const found = [
    one<Filed>(documents, STATEMENTS, order.ddsId),
    ...all<Filed>(documents, STATEMENTS, { where: [['orderId', '==', order.id]] }),
  ].filter((statement) => !!statement && isLive(statement) && speaksFor(statement, order) && fits(statement))
  return found.find((statement) => !!container?.diId && statement!.diId === container.diId) ?? found[0]
}

/** What a filed statement declares is shown as it was filed; the other plots as they are now. */
function asFiled({ documents, plots }: Source, statement: Filed & { id: string }): Source['plots'] {
  const filed = new Map(
    all<FiledPlot>(documents, filedPlots(statement.id)).map(({ named, outlines, ...plot }) => {
      const pieces = (JSON.parse(outlines) as Plot['geometry'][]).map((geometry) => ({ ...plot, geometry }) as Plot)
      return [named, pieces.length ? pieces : [plot as Plot]]
    }),
  )
  return (code, owner) => filed.get(code) ?? plots(code, owner)
}

function statementOf(stored: Record<string, any> | undefined): TraceAnswer['statement'] {
  if (!stored) return undefined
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
      ? all<Omit<EudrDocument, 'id'>>(documents, EUDR_DOCUMENTS, { where: [['refId', '==', id]] }).map(
          ({ name, url }) => ({ name, url }),
        )
      : [],
  )

const vehicles = (trips: Iterable<Trip>) => [...trips].map(({ ngay, xe }) => ({ ngay, xe }))

function tanksOf(lots: readonly FinishedLot[], { tankById }: Source): TracedTank[] {
  const storage = lots.flatMap((lot): TracedTank[] => {
    if (lot.blendingRefs?.length || !lot.vehicleRefs?.length) return []
    return [
      {
        kind: 'latex',
        code: lot.code ?? '',
        date: lot.date ?? '',
        lastDate: lot.lastFillDate ?? '',
        category: '',
        tankNo: String(lot.tankNo ?? ''),
        plots: (lot.declaredSource?.plotCodes ?? lot.plotCodes ?? []).length,
        vehicles: lot.vehicleRefs.map(({ ngay = '', soXe = '' }) => ({ ngay, xe: soXe })),
      },
    ]
  })
  const ids = [...new Set(lots.flatMap(({ blendingRefs = [] }) => blendingRefs))]
  const tanks = ids.flatMap((id): TracedTank[] => {
    const tank = tankById(id)
    if (!tank) return []
    const bin = isCompartment(tank)
    return [
      {
        kind: bin ? 'bin' : 'tank',
        code: bin ? `${tank.binNumber ?? '?'}/${tank.binCycle ?? 1}` : tank.code || tank.id,
        date: tank.date,
        lastDate: '',
        category: tank.binCategory ?? '',
        tankNo: String(tank.tankNo ?? ''),
        plots: tank.plotCodes?.length ?? 0,
        vehicles: vehicles(tripsOf([tank]).values()),
      },
    ]
  })
  return [...storage, ...tanks]
}

const kgOf = (record: FreshKg, kinds: ReadonlySet<Loai>) =>
  [...kinds].reduce((sum, kind) => sum + (readNumber(record[kind]) ?? 0), 0)

/**
 * What the reception points handed to the trucks that went into the lots' tanks, and how often they weighed. A partner may
 * name any truck: what the company weighed stands only behind the company's own records.
 */
function tripsOfLots(lots: readonly FinishedLot[], teams: ReadonlySet<string>, source: Source): TracedTrip[] {
  const { documents, tankById } = source
  const tanks = [...new Set(lots.flatMap(({ blendingRefs = [] }) => blendingRefs))].flatMap((id) => tankById(id) ?? [])
  const stored = lots.flatMap(({ vehicleRefs = [], tollPartnerId }) =>
    vehicleRefs.map(({ ngay, soXe, deliveryId }) => ({
      date: ngay ?? '',
      vehicleRefs: [{ ngay, vehicleNo: soXe, deliveryId }],
      tollPartnerId,
    })),
  )
  const trips = new Map<string, Trip & { kinds: Set<Loai> }>()
  for (const tank of companyFirst<BlendingTank>([...tanks, ...stored]))
    for (const [key, trip] of tripsOf([tank])) {
      const known = trips.get(key) ?? { ...trip, kinds: new Set() }
      const kinds: readonly Loai[] = isCompartment(tank) ? kindsFor(tank.binCategory ?? '') : ['nuoc']
      if (!tank.tollPartnerId) for (const kind of kinds) known.kinds.add(kind)
      trips.set(key, known)
    }
  const units = all<Unit>(documents, COL.doi)
  const catalog = teamCatalog(units as never)
  const points = new Map(
    all<ReceptionPoint>(documents, COL.to).map((point) => [point.idbophan || point.id, point.ten_to]),
  )
  const nameOf = (team = '') => catalog.nameOf(team) ?? team
  const ofDay = <Data extends object>(name: string, field: string, day: string) =>
    all<Data>(documents, name, { where: [[field, '==', day]] })

  const answer = (
    ngay: string,
    xe: string,
    team: string,
    at: Iterable<string> = [],
    weighed: readonly number[] = [],
  ) => ({
    ngay,
    xe,
    team: nameOf(team),
    points: [...at].flatMap((point) => points.get(point) ?? []),
    weighings: weighed.length,
    kg: weighed.reduce((sum, kg) => sum + kg, 0),
  })

  if (!trips.size) {
    const range = _lotDeliveryRange(lots.map((lot) => _lotReceptionDate(lot, tankById)))
    if (!range || !teams.size) return []
    const handovers = all<Handover>(documents, HANDOVERS, {
      where: [
        ['ngay', '>=', range.from],
        ['ngay', '<=', range.to],
      ],
    })
    return handovers
      .filter(({ deleted, idphongban = '' }) => !deleted && teams.has(idphongban))
      .map((one) => answer(one.ngay, one.vehicleNo ?? '', one.idphongban ?? '', [one.idbophan ?? '']))
  }
  const days = new Map<string, (Trip & { kinds: Set<Loai> })[]>()
  for (const trip of trips.values()) days.set(trip.ngay, [...(days.get(trip.ngay) ?? []), trip])
  return [...days]
    .sort(([one], [other]) => (one < other ? -1 : 1))
    .flatMap(([day, ofThisDay]) => {
      const handovers = ofDay<Handover>(HANDOVERS, 'ngay', day).filter(({ deleted }) => !deleted)
      const weighings = ofDay<Weighing>(WEIGHINGS, 'ngay', day).filter(({ deleted }) => !deleted)
      const { rows } = truckList({ harvest: ofDay<HarvestRecord>(HARVEST, 'importDate', day), handovers }, catalog)
      return ofThisDay.map(({ id, xe, doi, kinds }) => {
        if (!kinds.size) return answer(day, xe, doi)
        const truck = rows.find((row) => row.id === id)
        const code = truck?._doiCode ?? ''
        const at = new Set(truck?._points ?? [])
        const weighed = code
          ? weighings
              .filter(({ idphongban, idbophan = '' }) => idphongban === code && at.has(idbophan))
              .map((one) => kgOf(one, kinds))
              .filter((kg) => kg > 0)
          : []
        return answer(day, xe, code || doi, at, weighed)
      })
    })
}

/** Where partners took in what went into the lots' compartments. A partner's compartment tells of that partner alone. */
function pointsOf(lots: readonly FinishedLot[], { documents, tankById }: Source): TracedPoint[] {
  // Compartments name company vehicles: the transshipment and the place there. Older ones name shipments.
  const reloaded = (id: string) =>
    one<Omit<TollTransshipment, 'id'>>(documents, TOLL_TRANSSHIPMENTS, id.split('#')[0])?.inputShipmentIds ?? []
  const receipts = new Map<string, TollReceipt>()
  for (const tank of new Set(lots.flatMap(({ blendingRefs = [] }) => blendingRefs.map(tankById)))) {
    const vehicles = (tank?.fills ?? []).flatMap(({ shipmentRefs = [] }) => shipmentRefs)
    const shipments = new Set(vehicles.flatMap((id) => (id.includes('#') ? reloaded(id) : [id])))
    for (const shipment of shipments)
      for (const id of one<Omit<TollShipment, 'id'>>(documents, TOLL_SHIPMENTS, shipment)?.receiptRefs ?? []) {
        const receipt = receipts.has(id) ? undefined : one<Omit<TollReceipt, 'id'>>(documents, TOLL_RECEIPTS, id)
        if (receipt && speaksFor(tank!, receipt)) receipts.set(id, receipt)
      }
  }
  const groups = new Map<string, TracedPoint>()
  for (const { receptionPointName: name = '', ngay, vehicleNo = '', subtype, freshKg } of receipts.values()) {
    const group = groups.get(name) ?? { name, receipts: [] }
    group.receipts.push({ ngay, vehicleNo, subtype, freshKg })
    groups.set(name, group)
  }
  return [...groups.values()]
}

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

/** Older stock lists have ranges of lots; none is longer. */
const LONGEST = 100

/** What the laboratory has published of a lot: the factory's number, of the same product, source and year. */
function resultsOfLot(documents: Documents, lot: FinishedLot): TracedResult[] {
  const {
    product,
    grade,
    productionDate = '',
    materialSource = '',
    latexStorage,
    isRange,
    batchNM,
    tollPartnerId,
  } = lot
  const { sources = [] } = documents.get<{ sources?: MaterialSource[] }>(`${MATERIAL_SOURCES}/default`) ?? {}
  // A partner writes its lots itself: of the laboratory's results only those of its own material are about them.
  if (tollPartnerId && !sources.some((one) => one.id === materialSource && one.partnerId === tollPartnerId)) return []
  const year = productionDate.slice(0, 4) || String(lot.year ?? '')
  if (latexStorage || !year) return []
  const first = Number(lot.fromBatchNM ?? batchNM)
  const count = Math.min(Number(lot.toBatchNM) - first + 1 || 0, LONGEST)
  const numbers = isRange ? Array.from({ length: Math.max(0, count) }, (_, at) => String(first + at)) : [batchNM]
  return numbers
    .flatMap((number) =>
      number ? documents.list<LotResult>(LOT_RESULTS, { where: [['batchNM', '==', String(number)]] }) : [],
    )
    .map(({ data }) => data)
    .filter(
      (one) =>
        one.productionDate.startsWith(year) &&
        sameFactory(one.factory, lot.factory) &&
        [product, grade].some((name) => !!name && gradeKey(one.grade) === gradeKey(name)) &&
        one.materialSource === materialSource,
    )
    .map((one) => ({
      lotCode: one.lotCode,
      grade: one.grade,
      productionDate: one.productionDate,
      testDate: one.testDate,
      standard: one.standard,
      status: one.status,
      statusText: one.statusText,
      certNumber: one.certNumber,
      publishedAt: one.publishedAt,
      indicators: one.indicators,
    }))
}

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

  const order = lotId
    ? undefined
    : companyFirst(all<Order>(documents, ORDERS).filter(({ orderCode }) => same(orderCode, code)))[0]
  const found = order
    ? source.containers.filter((container) => isIn(container, order))
    : lotId
      ? []
      : companyFirst(source.containers.filter(({ containerCode }) => same(containerCode, code))).slice(0, 1)
  if (order || found.length) {
    const contract = order ?? contractOf(documents, found[0]!)
    if (contract) {
      const { orderCode = '', buyerName = '', buyerCountry = '' } = contract
      answer.order = { orderCode, buyerName, buyerCountry }
      const statement = storedStatement(documents, contract, order ? undefined : found[0])
      answer.statement = statementOf(statement)
      if (statement) source.plots = asFiled(source, statement)
      traced.push(statement?.id, contract.id)
      if (own) answer.documents = (contract.documents ?? []).map(({ type, url }) => ({ name: type, url }))
    }
    answer.containers = found.map((container) => containerOf(container, source, own))
    lots = unionOf(answer.containers.map((one) => one.lots.map(({ id }) => id))).flatMap(
      (id) => source.lotById(id) ?? [],
    )
  } else {
    const named = lotId
      ? [source.lotById(lotId)].filter((lot) => !!lot)
      : liveLots(documents).filter((lot) => same(lot.code, code))
    if (named.length > 1) {
      const choices = named
        .map((lot) => lotOf(lot, source))
        .sort((one, other) => one.factory.localeCompare(other.factory) || one.product.localeCompare(other.product))
      return { ...answer, kind: 'choose', choices }
    }
    const [lot] = named
    if (lot) {
      lots = [lot]
      const packages = splitLot(lot)
      const letter = packages.some((one) => one.letter === pkg) ? pkg : undefined
      const stored = letter && one<Omit<Package, 'id'>>(documents, PACKAGES, `${lot.id}-${letter}`)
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
  const shown = own ? lots : lots.filter((lot) => !isWithheld(source, lot))
  if (shown.length || !lots.length) answer.plots = plotsOfLots(shown, source, own)
  const { find } = companyPlots(documents)
  const declared = unionOf(lots.filter(({ tollPartnerId }) => !tollPartnerId).map(sourcePlots))
  const teams = new Set(declared.flatMap((one) => find(one)?.[0]?.idphongban || []))
  answer.trips = tripsOfLots(lots, teams, source)
  return answer
}

/** Strangers see a plot by its code only where a lot that they may follow names it. */
function plotAlone(source: Source, answer: TraceAnswer, own: boolean): TraceAnswer {
  const key = normCode(answer.code)
  const pieces = key ? source.plots(answer.code) : undefined
  const published = (plot: Plot) =>
    liveLots(source.documents).some(
      (lot) =>
        speaksFor(lot, plot) && sourcePlots(lot).some((one) => normCode(one) === key) && !isWithheld(source, lot),
    )
  if (!pieces?.length || !(own || published(pieces[0]!))) return answer
  return { ...answer, kind: 'found', plots: [tracedPlot(source, answer.code, pieces)] }
}

/** A buyer scans some codes; who tries thousands looks for what he was not given. */
const bySender = new Pace(60, 1000)

plain('truyXuatEudr', everybody, (call) => {
  const { url, caller, backend, request } = call
  const of = (name: string) => text(url.searchParams.get(name), 200)
  const own = !!staff({ caller, get: (path) => backend.documents.get(path) })
  if (!own && !bySender.take(senderOf(request)))
    throw new FunctionError('RESOURCE_EXHAUSTED', 'Too many codes at once: try again in a minute.')
  const asked = { code: of('code'), lot: of('lot'), pkg: of('pkg'), own }
  return asked.code || asked.lot ? trace(backend.documents, asked) : nothing('')
})
