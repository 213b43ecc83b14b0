// What has been packed for the sample contracts: two containers that wait for their due-diligence statement, and an older
// delivery whose statement was made for the whole contract, as it used to be. And the latex that waits in storage tanks.
import { shipmentFields, unitsOf } from '#eudr/containers/core/shipped'
import { firstDayFrom, sumFills } from '#eudr/latex-storage/core/storage-tanks'
import { assessPlots, declaredPlots, netMass } from '#eudr/dds/core/statement'
import { gardenPlots } from '#eudr/plots/plot-records'
import { plotSearch } from '#eudr/plots/plot-search'
import { BLENDING, type BlendingTank, type Tank } from '#records/blending'
import { EUDR_SETTINGS, type EudrOperator } from '#records/channels'
import { type Container, CONTAINERS, type LotEntry } from '#records/containers'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { APP_SETTINGS, GARDEN_MAP, type GardenMap, type GardenMapDocument } from '#records/garden-map'
import { type Instruction, INSTRUCTIONS, type Order, ORDERS } from '#records/orders'
import { GARDEN_SCREENING, type ScreeningDocument } from '#records/screening'
import { type Statement, STATEMENTS } from '#records/statements'
import type { Backend } from '#backend/services'
import { addDays, today } from '#utils/dates'
import { round } from '#utils/numbers'
import type { SampleRecords } from '#backend/seed/index'

type Documents = Backend['documents']
const stamps = { createdAt: new Date(), updatedAt: new Date(), createdBy: 'mẫu' }
/**
 * Without "as const" the origin and the channel would widen to plain strings and no longer fit the
 * container's type.
 */
const shared = { origin: 'company', tollPartnerId: '', channel: 'eudr', publicTraceGeo: true } as const

/**
 * The statement below takes its EORI number and country from here, so it agrees with the stored
 * settings.
 */
const operator = {
  eori: 'FR83920417500061',
  address: 'Belrath Province, Cambodia',
  country: 'Cambodia',
  certificate: 'PEFC',
} satisfies Partial<EudrOperator>

/**
 * All three parts read what other samples have stored: contracts, lots, tanks, the garden map and
 * its screening. Those have to be there first, since a part that lacks what it needs adds nothing.
 * The parts write to different paths, so their order does not matter.
 */
export const sample = ({ documents }: Backend): SampleRecords => ({
  [`${APP_SETTINGS}/${EUDR_SETTINGS}`]: operator,
  ...packed(documents),
  ...delivered(documents),
  ...centrifuged(documents),
})

/** Lots of the last weeks in the first two of the containers that the instruction asks for. */
function packed(documents: Documents): SampleRecords {
  const order = documents.get<Order>(`${ORDERS}/hop-dong-1`)
  const instruction = documents.get<Instruction>(`${INSTRUCTIONS}/chi-thi-1`)
  // The containers carry this date and take only lots with an earlier production date, so none
  // holds rubber younger than itself.
  const date = addDays(today(), -8)
  // Only lots that name the tanks they came from are taken, because the origin is traced through
  // them. The newest come first and are packed first.
  const lots = documents
    .list<Omit<FinishedLot, 'id'>>(FINISHED_LOTS)
    .map(({ id, data }): FinishedLot => ({ ...data, id }))
    .filter(({ factory, product, blendingRefs, productionDate = '' }) => {
      return factory === 'A1' && product === order?.product && blendingRefs?.length && productionDate < date
    })
    .sort((one, other) => (one.productionDate! < other.productionDate! ? 1 : -1))
  // Also stops when the bales per container are missing or zero, as there would be nothing to fill
  // up to.
  if (!order || !instruction?.balesPerCont || !lots.length) return {}

  // Shared by both containers: the second goes on with what the first has left.
  const left = new Map(lots.map((lot) => [lot.id, unitsOf(lot)]))
  const containers = [1, 2].map((contSeq): Container => {
    const lotEntries: LotEntry[] = []
    let room = instruction.balesPerCont!
    for (const lot of lots) {
      // With room for 600 bales and lots of 250, the first container takes 250, 250 and 100, and
      // the second begins with the 150 that remain of the third lot.
      const bales = Math.min(room, left.get(lot.id)!)
      // Nothing to take means that the container is full or the lot used up; either way the lot
      // gets no entry.
      if (!bales) continue
      const weight = round(bales * (lot.baleWeight ?? 0), 2)
      // Measured against the whole lot, not against what was left of it: in a lot split between
      // two containers, both entries are partial. A whole lot does not get the field at all.
      lotEntries.push({ lotId: lot.id, bales, weight, ...(bales < unitsOf(lot) && { partial: true }) })
      left.set(lot.id, left.get(lot.id)! - bales)
      room -= bales
    }
    // A container is recorded even when the lots run out, then with fewer bales or none.
    return {
      ...shared,
      id: `cont-hd1-${contSeq}`,
      containerCode: `CONT-HD1-${contSeq}`,
      containerNo: `MSKU${7310452 + contSeq * 617}`,
      sealCode: `VN${880140 + contSeq}`,
      destination: 'Hamburg',
      status: 'sealed',
      lotEntries,
      lotIds: lotEntries.map(({ lotId }) => lotId),
      totalBales: lotEntries.reduce((sum, { bales }) => sum + bales, 0),
      totalWeight: round(
        lotEntries.reduce((sum, { weight }) => sum + weight, 0),
        2,
      ),
      diId: 'chi-thi-1',
      contSeq,
      orderId: 'hop-dong-1',
      orderCode: order.orderCode,
      compliance: { ok: true, badCount: 0 },
      date,
    }
  })
  const containerIds = containers.map(({ id }) => id)
  // Only after both containers are complete, because a lot may lie in the two of them and its
  // shipping fields are worked out from the whole list.
  const used = lots.filter(({ id }) => containers.some(({ lotIds }) => lotIds?.includes(id)))
  // The contract and the instruction appear with only the fields that packing changes; the rest
  // stands in the records read above.
  return {
    ...Object.fromEntries(
      containers.map(({ id, ...container }) => [`${CONTAINERS}/${id}`, { ...container, ...stamps }]),
    ),
    ...Object.fromEntries(used.map((lot) => [`${FINISHED_LOTS}/${lot.id}`, shipmentFields(lot, containers)])),
    [`${ORDERS}/hop-dong-1`]: { containerIds, compliance: { ok: true, badCount: 0 }, status: 'producing' },
    [`${INSTRUCTIONS}/chi-thi-1`]: { status: 'packing' },
  }
}

/** Storage tanks of centrifuged latex: one that is complete, and one that is being filled. */
function centrifuged(documents: Documents): SampleRecords {
  // Only finished tanks can have fed the storage. They are put in order of their day, oldest
  // first, because the slices below count from the end.
  const feeders = documents
    .list<Omit<BlendingTank, 'id'>>(BLENDING, { where: [['factory', '==', 'A2']] })
    .map(({ id, data }): Tank => ({ ...data, id }))
    .filter(({ status }) => status === 'done')
    .sort((one, other) => (one.date < other.date ? -1 : 1))
  // The three newest feeders go to the second tank and up to six before them to the first. With
  // five feeders the first tank gets two; with three or fewer it is left out, and the other one
  // still has number 2.
  return Object.fromEntries(
    [feeders.slice(-9, -3), feeders.slice(-3)].flatMap((drawn, at) => {
      if (!drawn.length) return []
      // Example: 3,000 kg dry, less a tenth, are 2,700 kg, and at 60 % that makes 4,500 kg of
      // latex. A feeder without a dry weight counts as zero.
      const dailyFills = drawn.map((feeder) => ({
        date: firstDayFrom(feeder),
        feedingId: feeder.id,
        feedingCode: feeder.code ?? '',
        kg: Math.round(((feeder.inputDryKg ?? 0) * 0.9) / 0.6), // of 60 % latex, after the skim
        emptied: true,
      }))
      const { totalKg, plotCodes, first, last } = sumFills(dailyFills, (id) => drawn.find((feeder) => feeder.id === id))
      // The year is that of the first fill, so a tank filled across New Year stays in the old one.
      const [tankNo, binYear] = [at + 1, Number(first.slice(0, 4))]
      // Latex has no bales: with a bale weight of 1 each kilo counts as one, so whatever reckons
      // in bales works here, too.
      const tank: Omit<FinishedLot, 'id'> = {
        latexStorage: true,
        factory: 'A2',
        origin: 'company',
        tollPartnerId: '',
        code: `${tankNo}.1`,
        tankNo,
        batchNM: tankNo,
        cycle: 1,
        binYear,
        product: 'LatexHA',
        dailyFills,
        totalKg,
        totalWeight: totalKg,
        totalBales: Math.round(totalKg),
        baleWeight: 1,
        plotCodes,
        declaredSource: { plotCodes },
        date: first,
        lastFillDate: last,
        productionDate: first,
        status: at ? 'open' : 'done',
      }
      // The outer brackets are for flatMap, which removes one level and leaves the pair of path
      // and record that fromEntries needs.
      return [[`${FINISHED_LOTS}/bon-A2-${binYear}-${tankNo}-1`, { ...tank, ...stamps }]]
    }),
  )
}

/**
 * Builds a fourth contract backwards from a container that is already stored. Its lots give the
 * plots, the plots give the risk and the locations, and all of it goes into one statement for the
 * contract. Without the container or the garden map nothing is added.
 */
function delivered(documents: Documents): SampleRecords {
  const stored = documents.get<Omit<Container, 'id'>>(`${CONTAINERS}/cont-1`)
  const map = documents.get<GardenMapDocument>(`${APP_SETTINGS}/${GARDEN_MAP}`)
  if (!stored || !map) return {}
  const container: Container = { ...stored, id: 'cont-1' }
  const lotById = (id: string) => {
    const lot = documents.get<Omit<FinishedLot, 'id'>>(`${FINISHED_LOTS}/${id}`)
    return lot ? { ...lot, id } : undefined
  }
  // Without a screening the verdicts are undefined, and the plots are built without them.
  const { results: verdicts } = documents.get<ScreeningDocument>(`${APP_SETTINGS}/${GARDEN_SCREENING}`) ?? {}
  const features = JSON.parse(map.data) as GardenMap
  const find = plotSearch(gardenPlots({ map: features, lots: [], units: [], points: [], overrides: {}, verdicts }))
  const { plotCodes } = declaredPlots([container], lotById)
  // The locations are split off because the statement keeps them in its checklist; the other
  // results are spread into the statement itself. A code that is not on the map is passed on as
  // not found, and a plot without a geometry has an empty list of outlines.
  const { geoLocation, ...risk } = assessPlots(plotCodes, (code) => {
    const plot = find(code)
    return plot && { ...plot, key: plot.id, outlines: plot.geometry ? [plot.geometry] : [] }
  })
  // All other days follow from the container's: the contract is 30 days older, the statement three
  // days older, and the delivery falls on the day itself.
  const day = container.date ?? today()
  // 03:00 UTC is ten in the morning at +07:00, so the day is the same in both.
  const at = new Date(`${addDays(day, -3)}T03:00:00Z`)
  const orderCode = `HD-EU-${addDays(day, -30).slice(2).replaceAll('-', '')}-MAU`
  const order: Omit<Order, 'id'> = {
    orderCode,
    channel: 'eudr',
    buyerName: 'Rheingummi Handels GmbH',
    buyerCountry: 'Đức',
    buyerEori: 'DE482913507261845',
    product: 'SVR3L',
    hsCode: '4001.22',
    tons: 20,
    contractDate: addDays(day, -30),
    deliveryDate: day,
    status: 'completed',
    origin: 'company',
    tollPartnerId: '',
    documents: [],
    containerIds: ['cont-1'],
    compliance: { ok: true, badCount: 0 },
  }
  // Points to the contract and not to a container. The net mass comes from the container's lots
  // through the same lookup as the plots, so both describe the same goods.
  const statement: Omit<Statement, 'id'> = {
    code: `DDS-${addDays(day, -3).slice(2).replaceAll('-', '')}-MAU`,
    status: 'submitted',
    orderId: 'hop-dong-4',
    orderCode,
    deliveryDate: day,
    containerCount: 1,
    origin: 'company',
    tollPartnerId: '',
    plotCodes,
    ...risk,
    checklist: { geoLocation },
    operatorName: 'Công ty TNHH PT Cao su Dorvan Belrath',
    eori: operator.eori,
    prodCountry: operator.country,
    commodity: 'Natural Rubber SVR 3L',
    hsCode: '4001.22',
    netMassKg: netMass([container], lotById),
    euReferenceNumber: '25FRMAU4810293',
    euVerificationNumber: 'K7Q2M9XA',
    createdAt: at,
    submittedAt: at,
    updatedAt: at,
    createdBy: 'mẫu',
  }
  // 576 bales of 33.33 kg are 19,198 kg, which stays under the 20 tons of the one container.
  const instruction: Omit<Instruction, 'id'> = {
    diCode: `CT${day.slice(2, 7).replace('-', '')}-MAU4`,
    orderId: 'hop-dong-4',
    orderCode,
    buyerName: order.buyerName,
    factory: 'A1',
    product: 'SVR3L',
    tons: 20,
    bales: 576,
    baleWeight: 33.33,
    contTons: 20,
    soCont: 1,
    deliveryDate: day,
    status: 'delivered',
    origin: 'company',
    tollPartnerId: '',
    channel: 'eudr',
  }
  // These ids must match the paths below; they tie the container to its contract and its
  // instruction.
  const names = { diId: 'chi-thi-4', contSeq: 1, orderId: 'hop-dong-4', orderCode }
  // The container gets only its ties and its verdict here, as its lots and weights were stored
  // before. The statement goes without the common stamps because it has its own, three days before
  // the delivery.
  return {
    [`${ORDERS}/hop-dong-4`]: { ...order, ...stamps },
    [`${INSTRUCTIONS}/chi-thi-4`]: { ...instruction, ...stamps },
    [`${CONTAINERS}/cont-1`]: { ...shared, ...names, compliance: order.compliance },
    [`${STATEMENTS}/dds-1`]: statement,
  }
}
