// Processing partners: outside firms across the border and the gardens that supply them.
import { withCodes, type PartnerFeature } from '#eudr/core/partner-plots'
import { APP_SETTINGS } from '#records/garden-map'
import { MATERIAL_SOURCES, type MaterialSource } from '#records/material-sources'
import { PARTNER_PLOTS } from '#records/screening'
import { TOLL_PARTNERS, type PartnerPlotsDocument, type TollPartner } from '#records/toll'
import { round } from '#utils/numbers'
import { settings } from '#utils/settings'
import { dice } from './dice'
import type { SampleRecords } from './index'

/**
 * `plots` is no field of the stored partner: it sets how many fields are drawn and is saved as
 * `plotCount`. Each entry needs a `code`, which becomes the prefix of its plot codes.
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
 * Has to agree with `partners`: the id, name and suffix of `hungthinh` are repeated there in the
 * material fields of `doitac-1`. The company's own source has neither suffix nor partner.
 */
const sources: MaterialSource[] = [
  { id: 'congty', name: 'Công ty', suffix: '', partnerId: '' },
  { id: 'hungthinh', name: 'Hưng Thịnh', suffix: 'HT', partnerId: 'doitac-1' },
]

/** Fields side by side, north of the company's land; partners' files have little more than outlines. */
function fields(count: number, row: number): PartnerFeature[] {
  const roll = dice(500 + row)
  // Each partner starts 0.06 degrees further east. Eight columns of 0.0042 take about 0.034, so
  // the lands of two partners do not touch.
  const [lng, lat] = [settings.centre.lng + 0.1 + row * 0.06, settings.centre.lat + 0.45]
  // The bend depends on the place in the grid alone: the sideways shift follows y, the upward one
  // x. Fields next to each other therefore bend together and keep their gap.
  const corner = (x: number, y: number) => [
    round(lng + x * 0.0042 + Math.sin(y * 1.3 + row) * 0.0007, 6),
    round(lat + y * 0.0036 + Math.sin(x * 0.9) * 0.0006, 6),
  ]
  return Array.from({ length: count }, (_, at) => {
    // Eight to a row: field 10 lies in column 2 of row 1.
    const [x, y] = [at % 8, Math.floor(at / 8)]
    const [w, h] = [x + 0.94, y + 0.93]
    // GeoJSON wants a ring to end on its first position, hence the fifth corner.
    const ring = [corner(x, y), corner(w, y), corner(w, h), corner(x, h), corner(x, y)]
    // The year needs a second roll, so a field takes one or two of them; a change here shifts the
    // draws for the fields after it.
    const properties = roll() < 0.6 ? { NAMTRONG: 2008 + Math.floor(roll() * 9) } : null
    return { type: 'Feature', properties, geometry: { type: 'Polygon', coordinates: [ring] } }
  })
}

export function sample(): SampleRecords {
  const records: SampleRecords = { [`${MATERIAL_SOURCES}/default`]: { sources } }
  // `row` follows the order of `partners` and decides both place and dice, so a new partner
  // belongs at the end if the others are to keep their land.
  for (const [row, [id, { plots, ...partner }]] of Object.entries(partners).entries()) {
    const features = withCodes(fields(plots, row), { prefix: partner.code!, stored: [], used: [] })
    const file: PartnerPlotsDocument = { geojson: JSON.stringify(features), count: plots, updatedAt: new Date() }
    records[`${TOLL_PARTNERS}/${id}`] = { ...partner, plotCount: plots, createdAt: new Date() }
    records[`${APP_SETTINGS}/${PARTNER_PLOTS}${id}`] = file
  }
  return records
}
