// Processing partners: outside firms across the border and the gardens that supply them.
import { codeOf, withCodes, type PartnerFeature } from '#eudr/toll/core/partner-plots'
import { compartmentTotals, drcOf } from '#eudr/blending/core/tanks'
import { allocateStock, companyVehicles, dryKgOf, plotsOf, stockRows, totalKg } from '#eudr/toll/core/toll-flow'
import { BLENDING, type BlendingTank, type Fill } from '#records/blending'
import { APP_SETTINGS } from '#records/garden-map'
import { MATERIAL_SOURCES, type MaterialSource } from '#records/material-sources'
import { PARTNER_PLOTS } from '#records/screening'
import {
  type CompanyVehicle,
  type PartnerPlotsDocument,
  type Phase,
  PHASES,
  TOLL_PARTNERS,
  TOLL_POINTS,
  TOLL_RECEIPTS,
  TOLL_SHIPMENTS,
  TOLL_TRANSSHIPMENTS,
  type TollCategory,
  type TollOutput,
  type TollPartner,
  type TollPoint,
  type TollReceipt,
  type TollShipment,
  type TollTransshipment,
} from '#records/toll'
import { addDays, today } from '#utils/dates'
import { round, sum } from '#utils/numbers'
import { settings } from '#utils/settings'
import { dice } from '#backend/seed/dice'
import type { SampleRecords } from '#backend/seed/index'

/**
 * The order counts: the first partner is the one that gets receipts, shipments and a compartment,
 * and the position also places the fields on the map. The number of plots only steers the sample;
 * it is taken out before the partner is stored and saved as plotCount.
 */
const partners: Record<string, TollPartner & { plots: number }> = {
  'doitac-1': {
    name: 'Cao su Hưng Thịnh',
    code: 'HT',
    eori: 'KH0012345678',
    address: 'Huyện Snuol, tỉnh Kratié',
    country: 'Campuchia',
    defaultPlantYear: '2012',
    ddsRole: 'dorvan',
    materialSuffix: 'HT',
    materialSourceId: 'hungthinh',
    materialSourceName: 'Hưng Thịnh',
    deforestationFree: true,
    plots: 48,
  },
  'doitac-2': {
    name: 'Nông trại Sông Xanh',
    code: 'SX',
    country: 'Campuchia',
    note: 'Mới ký hợp đồng, đang gom giấy tờ.',
    ddsRole: 'dorvan',
    plots: 9,
  },
}

/**
 * The link to a partner is kept on both sides: partnerId here and materialSourceId there must name
 * each other, and the suffix is the same as the partner's materialSuffix.
 */
const sources: MaterialSource[] = [
  { id: 'congty', name: 'Công ty', suffix: '', partnerId: '' },
  { id: 'thumua', name: 'Thu mua', suffix: 'TM', partnerId: '' },
  { id: 'hungthinh', name: 'Hưng Thịnh', suffix: 'HT', partnerId: 'doitac-1' },
]

/** Fields side by side, north of the company's land; partners' files have little more than outlines. */
function fields(count: number, row: number): PartnerFeature[] {
  const roll = dice(500 + row)
  // Each partner starts 0.06 degrees further east. Eight fields side by side take about 0.034
  // degrees, so the blocks of two partners do not run into each other.
  const [lng, lat] = [settings.centre.lng + 0.1 + row * 0.06, settings.centre.lat + 0.45]
  // The sines bend the grid a little so that it does not look drawn with a ruler. The shift
  // depends only on the position in the grid, and the result is longitude before latitude, as
  // GeoJSON wants it.
  const corner = (x: number, y: number) => [
    round(lng + x * 0.0042 + Math.sin(y * 1.3 + row) * 0.0007, 6),
    round(lat + y * 0.0036 + Math.sin(x * 0.9) * 0.0006, 6),
  ]
  return Array.from({ length: count }, (_, at) => {
    // Eight fields to a row: field 10 stands in column 2 of row 1.
    const [x, y] = [at % 8, Math.floor(at / 8)]
    // A field stops short of the next whole number, which leaves a narrow strip between
    // neighbours.
    const [w, h] = [x + 0.94, y + 0.93]
    // The first corner is repeated at the end, because a GeoJSON ring must be closed.
    const ring = [corner(x, y), corner(w, y), corner(w, h), corner(x, h), corner(x, y)]
    // Fields without a planting year get null for their properties, so readers of these features
    // must cope with that. The second roll happens only for fields that have a year.
    const properties = roll() < 0.6 ? { NAMTRONG: 2008 + Math.floor(roll() * 9) } : null
    return { type: 'Feature', properties, geometry: { type: 'Polygon', coordinates: [ring] } }
  })
}

/**
 * Counted back from the last day, which is included: the loop in flow runs over 41 days.
 */
const DAYS = 40
/** Trucks of the partner to the border gate, and those from there to the company. */
const [ITS_TRUCKS, OUR_TRUCKS] = [
  ['2A-4471', '2A-4518', '2C-0936'],
  ['93H-021.17', '93H-024.55', '93C-118.02'],
]

/** Some weeks of one partner, up to this day: the factory has weighed what came until the day before yesterday. */
function flow(tollPartnerId: string, codes: readonly string[], to: string): SampleRecords {
  const roll = dice(77)
  // Both lists grow during the loop, newest first, and are read again on later days: for the stock
  // of a point, and for the loads that left the day before.
  const [receipts, shipments]: [TollReceipt[], TollShipment[]] = [[], []]
  const records: SampleRecords = {}
  const fills: Fill[] = []
  // The id goes into the path and not into the record. The hour is written as "10:30"; seconds and
  // offset are added here.
  const store = (name: string, { id, ...record }: { id: string }, day: string, hour: string) => {
    const at = new Date(`${day}T${hour}:00+07:00`)
    const stamps = { createdAt: at, updatedAt: at, createdBy: 'doitac' }
    records[`${name}/${id}`] = { tollPartnerId, ...record, ...stamps }
  }

  const points = ['Điểm Snuol', 'Điểm Chhlong'].map((name, row): TollPoint => {
    // The points share the partner's plots by even and odd position, so no plot delivers to both.
    const own = codes.filter((_, at) => at % 2 === row)
    // Each phase takes every fourth plot of the point. With 48 codes a point has 24 and a phase
    // six; the second phase of the first point gets the codes at 2, 10, 18 and so on.
    const phases = Object.fromEntries(
      PHASES.map((phase, nth) => [phase, own.filter((_, at) => at % 4 === nth)]),
    ) as Record<Phase, string[]>
    const point = { id: `${tollPartnerId}-diem-${row + 1}`, tollPartnerId, code: `D${row + 1}`, name, phases }
    return { ...point, location: `Kho ${row + 1}`, note: '', active: true }
  })
  // Dated on the first day at 07:00, before the first receipt at 10:30.
  for (const point of points) store(TOLL_POINTS, point, addDays(to, -DAYS), '07:00')

  for (let nth = 0; nth <= DAYS; nth++) {
    const day = addDays(to, nth - DAYS)
    // The phases take turns by the day, so four days in a row bring in all plots of a point once.
    const phase = PHASES[nth % 4]!
    for (const [row, point] of points.entries()) {
      const head = { tollPartnerId, ngay: day, receptionPointId: point.id, receptionPointName: point.name }
      // One receipt per point and day. The kind is 'day' when nth is 5, 14, 23 or 32, otherwise
      // 'chen' on odd and 'dong' on even days. The plots are those of the day's phase at this
      // point.
      const receipt: TollReceipt = {
        ...head,
        id: `${tollPartnerId}-${day}-${row + 1}`,
        receiptNo: `PN${day.slice(2).replaceAll('-', '')}-${row + 1}`,
        subtype: nth % 9 === 5 ? 'day' : nth % 2 ? 'chen' : 'dong',
        phase,
        freshKg: 1400 + 20 * Math.floor(roll() * 40),
        drc: 0,
        dryKg: 0,
        plotCodes: point.phases[phase],
      }
      // Has to come before the stock is counted below, so that a truck can also load what came in
      // on the same day.
      receipts.unshift(receipt)
      store(TOLL_RECEIPTS, receipt, day, `1${row}:30`)
      // A truck leaves each point on every fourth day, when all four phases have delivered: nth 3,
      // 7, 11 and so on up to 39.
      if (nth % 4 !== 3) continue

      const category: TollCategory = 'dongchen'
      // Earlier shipments are passed in next to the receipts, for this one point, so the shipment
      // made below must be in the list before the next count.
      const { entries } = allocateStock(stockRows({ receipts, shipments, category, pointId: point.id }), 4800)
      const receiptRefs = entries.map(({ receiptId }) => receiptId)
      // One truck, that of the second point on day 19, goes elsewhere ('khac'). The transshipment
      // of day 20 therefore has a single load.
      const shipment: TollShipment = {
        ...head,
        id: `${tollPartnerId}-xe-${day}-${row + 1}`,
        vehicleNo: ITS_TRUCKS[(nth + row) % ITS_TRUCKS.length]!,
        category,
        exportType: nth === 19 && row ? 'khac' : 'congty',
        allocations: entries,
        receiptRefs,
        freshKg: totalKg(entries),
        plotCodes: plotsOf(receiptRefs, receipts),
      }
      shipments.unshift(shipment)
      store(TOLL_SHIPMENTS, shipment, day, `1${row + 5}:00`)
    }
    // Goods change trucks the day after they left the points, so this finds something only when
    // nth is 4, 8, 12 and so on up to 40.
    const loads = shipments.filter(({ ngay, exportType }) => ngay === addDays(day, -1) && exportType === 'congty')
    if (!loads.length) continue
    // The loads are shared equally by two of the company's trucks.
    const kg = loads.reduce((sum, { freshKg }) => sum + freshKg, 0) / 2
    const inputShipmentIds = loads.map(({ id }) => id)
    const outputs = [0, 1].map((row): TollOutput => {
      const vehicleNo = OUR_TRUCKS[(nth + row) % OUR_TRUCKS.length]!
      // The factor and the tenfold together give 95 % of the load and a little more, in whole
      // tens. With 4,800 kg and a roll of 0.5: 4,800 × 0.097 is 465.6, rounded to 466, hence 4,660
      // kg.
      const weighedKg = 10 * Math.round(kg * (0.095 + roll() * 0.004))
      const drc = round(52 + roll() * 6, 1)
      // The transshipments of days 36 and 40 have only the truck's number, as their weights are
      // not in yet.
      return nth > DAYS - 6 ? { vehicleNo } : { vehicleNo, weighedKg, drc, dryKg: dryKgOf(weighedKg, drc) }
    })
    const transship: TollTransshipment = {
      id: `${tollPartnerId}-sang-${day}`,
      tollPartnerId,
      ngay: day,
      category: 'dongchen',
      inputShipmentIds,
      outputs,
      plotCodes: plotsOf(inputShipmentIds, shipments),
    }
    store(TOLL_TRANSSHIPMENTS, transship, day, '09:00')
    const arrived = companyVehicles(transship, shipments).filter(({ accepted }) => accepted)
    // The compartment takes goods from the second half of the time only. The test for an empty
    // list is needed because intake reads the first vehicle.
    if (arrived.length && nth > DAYS / 2) fills.push(intake(arrived))
  }
  // The path is fixed, so a second partner with a flow of its own would replace this compartment.
  records[`${BLENDING}/ngan-A4-12`] = compartment(tollPartnerId, fills)
  return records
}

/**
 * Needs at least one vehicle. Day, kind and plots are read from the first, which is enough because
 * the caller passes the vehicles of a single transshipment; only the weights are added up.
 */
function intake(vehicles: readonly CompanyVehicle[]): Fill {
  const [freshKg, dryKg] = [sum(vehicles.map((one) => one.freshKg)), round(sum(vehicles.map((one) => one.dryKg)), 2)]
  return {
    date: vehicles[0]!.ngay,
    subtype: vehicles[0]!.category,
    freshKg,
    dryKg,
    drc: drcOf(freshKg, dryKg, 2),
    plotCodes: vehicles[0]!.plotCodes,
    vehicleRefs: [],
    shipmentRefs: vehicles.map(({ id }) => id),
    transportVehicle: vehicles.map(({ vehicleNo }) => vehicleNo).join(', '),
    origin: 'toll',
  }
}

/** Where the factory keeps what the partner has brought. */
function compartment(tollPartnerId: string, fills: Fill[]): BlendingTank {
  const { subtypes: _kinds, ...held } = compartmentTotals(fills)
  // The source is the partner's materialSourceId, which is why only a partner that has one can be
  // given a compartment. The record is created on the day of the first fill and updated on that of
  // the last.
  return {
    materialType: 'coagulum',
    code: '12/1',
    date: held.lastInputDate,
    factory: 'A4',
    status: 'filling',
    binNumber: 12,
    binCycle: 1,
    binYear: Number(held.lastInputDate.slice(0, 4)),
    binCategory: 'dongchen',
    sourceType: partners[tollPartnerId]!.materialSourceId,
    origin: 'toll',
    tollPartnerId,
    noTrace: false,
    fills,
    ...held,
    coc: null,
    createdBy: 'sanxuat@dorvan.example',
    createdAt: new Date(`${held.startDate}T11:00:00+07:00`),
    updatedAt: new Date(`${held.lastInputDate}T11:00:00+07:00`),
  }
}

export function sample(): SampleRecords {
  const records: SampleRecords = { [`${MATERIAL_SOURCES}/default`]: { sources } }
  for (const [row, [id, { plots, ...partner }]] of Object.entries(partners).entries()) {
    // The codes are put into the features before these are written to text, so the stored file and
    // the receipts speak of the same plots.
    const features = withCodes(fields(plots, row), { prefix: partner.code!, stored: [], used: [] })
    const file: PartnerPlotsDocument = { geojson: JSON.stringify(features), count: plots, updatedAt: new Date() }
    records[`${TOLL_PARTNERS}/${id}`] = { ...partner, plotCount: plots, createdAt: new Date() }
    records[`${APP_SETTINGS}/${PARTNER_PLOTS}${id}`] = file
    const codes = features.map((feature, at) => codeOf(feature, at, partner.code!))
    // Only the partner in the first place has a flow; the other one is left with its plots alone.
    if (!row) Object.assign(records, flow(id, codes, today()))
  }
  return records
}
