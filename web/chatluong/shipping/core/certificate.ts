// What a quality certificate says of its lots: one row for each indicator, with the limit of the grade.
import type { SvrSample } from '#records/laboratory-samples'
import type { GradeSpec, JudgedIndicator, LatexSpec } from '#records/laboratory-standards'
import type {
  LatexCertificate,
  PrintedCertificate,
  PrintedIndicator,
  ShippingOrder,
  SvrCertificate,
} from '#records/quality-shipping'
import type { LatexLot } from '#chatluong/sheets/core/latex'
import { type LotKey, lotNames } from '#chatluong/terms/core/lot-identity'
import { round, showNumber } from '#utils/numbers'
import { methodOf } from '#chatluong/terms/core/methods'
import {
  boundsOf,
  emptyLot,
  statistics,
  type Statistics,
  type SvrLot,
  valuesOf,
} from '#chatluong/verdicts/core/evaluate'

interface Indicator {
  key: 'CB' | 'TRO' | 'NITO' | 'BH' | 'Po' | 'PRI' | 'MAU' | 'ML'
  name: string
  second?: string
  unit: string
  specKey: keyof GradeSpec
  specType: 'max' | 'min' | 'range'
  /** Shown as its mean, with the smallest and largest below. */
  hasSubRows?: boolean
}

const CERTIFICATE_INDICATORS: readonly Indicator[] = [
  { key: 'CB', name: 'Dirt content', unit: '% wt', specKey: 'dirtMax', specType: 'max' },
  { key: 'TRO', name: 'Ash content', unit: '% wt', specKey: 'ashMax', specType: 'max' },
  { key: 'NITO', name: 'Nitrogen content', unit: '% wt', specKey: 'nitrogenMax', specType: 'max' },
  { key: 'BH', name: 'Volatile matter', unit: '% wt', specKey: 'volatileMax', specType: 'max' },
  {
    key: 'Po',
    name: 'Initial plasticity',
    second: '(Po)',
    unit: '',
    specKey: 'poMin',
    specType: 'min',
    hasSubRows: true,
  },
  {
    key: 'PRI',
    name: 'Plasticity retention',
    second: 'index (PRI)',
    unit: '',
    specKey: 'priMin',
    specType: 'min',
    hasSubRows: true,
  },
  { key: 'MAU', name: 'Lovibond colour', unit: 'index', specKey: 'lovibondMax', specType: 'max' },
  {
    key: 'ML',
    name: 'Mooney viscosity',
    second: 'ML(1+4) 100°C',
    unit: '',
    specKey: 'mooneyTarget',
    specType: 'range',
    hasSubRows: true,
  },
]

const places = { CB: 3, TRO: 2, NITO: 2, BH: 2, Po: 0, PRI: 0, MAU: 1, ML: 0 } as const
const meanAndSpread = new Set(['CB', 'TRO'])

/** "0.50 max", "60.0 min", "60 +/- 5"; '' without a limit. Certificates are in English. */
export function limitText({ specKey, specType }: Pick<Indicator, 'specKey' | 'specType'>, specs: GradeSpec) {
  const limit = specs[specKey]
  if (limit === null || limit === undefined) return ''
  if (specType === 'max') return `${limit < 1 ? limit.toFixed(2) : limit} max`
  if (specType === 'min') return `${limit.toFixed(1)} min`
  return `${limit} +/- ${specs.mooneyTolUp || specs.mooneyTolerance || 5}`
}

const listOf = (lot: SvrLot, key: Indicator['key']) =>
  key === 'Po' ? lot.PRI_po : key === 'PRI' ? lot.PRI_pri : lot[key]

/** What stands in the lot's column. */
export function certificateValue(lot: SvrLot, { key, hasSubRows }: Pick<Indicator, 'key' | 'hasSubRows'>): string {
  const digits = places[key]
  const values = listOf(lot, key)
  const text = (value: number | undefined) => (value === undefined ? '-' : round(value, digits).toFixed(digits))
  if (!values.length) return hasSubRows ? '-\n-' : '-'
  const [low, high] = [Math.min(...values), Math.max(...values)]
  const mean = values.reduce((sum, one) => sum + one, 0) / values.length
  if (hasSubRows) return `${text(mean)}\n${text(low)}   ${text(high)}`
  // From the figures by which the lot was judged: rounded once more, it still keeps the limit.
  return text(meanAndSpread.has(key) ? statistics(values, 3)?.upper : high)
}

export const certificateRows = (lots: readonly SvrLot[], specs: GradeSpec): PrintedIndicator[] =>
  CERTIFICATE_INDICATORS.map((one, at) => ({
    name: `${at + 1}. ${one.name}${one.hasSubRows ? `\n   ${one.second ?? ''}` : ''}`,
    values: lots.map((lot) => certificateValue(lot, one)),
    limit: limitText(one, specs),
    method: methodOf(one.key),
    beside: one.hasSubRows ? ['Mean', 'Min-Max'] : one.unit ? [one.unit] : [],
  }))

/** Centrifuged latex, with the decimals of each method. */
export function latexRows(lots: readonly LatexLot[], specs: LatexSpec): PrintedIndicator[] {
  const limit = (text: string, value: number | null | undefined) => (value ? `${value} ${text}` : '')
  const alkalinity = limit('min', specs.alkalinityMin) || limit('max', specs.alkalinityMax)
  const lines = [
    ['Total solids content (TSC), %', 'tsc', 2, limit('min', specs.tscMin), 'TSC'],
    ['Dry rubber content (DRC), %', 'drc', 2, limit('min', specs.drcMin), 'DRC'],
    ['Alkalinity (NH3), %', 'nh3', 2, alkalinity, 'NH3'],
    ['Volatile fatty acid number', 'vfa', 3, '', 'VFA'],
    ['KOH number', 'koh', 2, limit('max', specs.kohMax), 'KOH'],
    ['Mechanical stability, s', 'mst', 0, limit('min', specs.mstMin), 'MST'],
    ['Viscosity, cP', 'viscosity', 0, '', 'Viscosity'],
  ] as const
  return lines.map(([name, key, places, bound, method]) => ({
    name,
    values: lots.map(({ [key]: value }) => (value === undefined ? '-' : round(value, places).toFixed(places))),
    limit: bound,
    method: methodOf(method),
    beside: [],
  }))
}

/** The lots of a delivery in its order; one that nobody has tested is empty. */
export function deliveredLots(
  keys: readonly LotKey[],
  results: ReadonlyMap<LotKey, SvrLot>,
  sampleOf: (key: LotKey) => SvrSample | undefined,
  grade: string,
): SvrLot[] {
  const names = lotNames(keys)
  return keys.map((key, at) => {
    const { batchNM = '', materialSuffix = '' } = sampleOf(key) ?? {}
    const lot = { ...(results.get(key) ?? emptyLot('', { key })), lot: names[at]! }
    return { ...lot, nm: `${batchNM}${materialSuffix}`, grade: lot.grade || grade }
  })
}
export const deliveredLatex = (
  numbers: readonly string[],
  results: ReadonlyMap<string, LatexLot>,
  grade: string,
): LatexLot[] =>
  numbers.map((lot) => {
    const tested = results.get(lot)
    return { ...tested, lot, grade: tested?.grade || grade }
  })

export const LATEX_STANDARD = 'TCCS 114'
/** The laboratory's number over the factory's. */
export const overColumn = ({ lot, nm }: Pick<SvrLot, 'lot' | 'nm'>) => [lot, nm].filter(Boolean).join('\n')

type Issued = Omit<SvrCertificate, 'id'> | Omit<LatexCertificate, 'id'>

/** Typed text may arrange the lots, "57, 58; rời: 59", but not head their results with another lot's number. */
function namesOnly(text: string, lots: readonly string[]) {
  const numbers: readonly string[] = text.match(/[\p{L}\d/.-]*\d[\p{L}\d/-]*/gu) ?? []
  return lots.every((one) => numbers.includes(one)) && numbers.every((one) => lots.includes(one))
}

/** The paper of a line of the books. `results`: its table, with what stands over each column; `made`: the factory's numbers of latex. */
export function printedCertificate(
  row: Issued,
  order: Omit<ShippingOrder, 'id'>,
  results: Pick<PrintedCertificate, 'standard' | 'columns' | 'rows'>,
  made: readonly string[] = [],
): PrintedCertificate {
  const latex = 'productType' in row
  const { lotNamePallet, lotNameLoose } = latex ? order : row
  const named = [lotNamePallet, lotNameLoose].filter(Boolean).join('; ')
  const own = lotNames(row.selectedLots ?? order.selectedLots)
  return {
    orderNo: order.orderNo,
    certNo: (latex ? row.certNo : order.certNo) || '',
    contract: (latex ? row.contractRef : order.contract) || '',
    product: (latex ? row.productType : row.svrType) || order.productType,
    names: own.length && !namesOnly(named, own) ? own.join(', ') : named,
    // By these the goods are known, also where nobody typed them.
    ...(latex && {
      factoryLots: made.length && !namesOnly(row.lotNM ?? '', made) ? made.join(', ') : row.lotNM || '',
    }),
    ...results,
  }
}

// ---- on the screen: the value of each indicator that decides about the delivery

export interface DecidingValue {
  /** '' without results. */
  text: string
  /** Within the limit of the grade, also where it has none; undefined: nothing to judge. */
  kept?: boolean
  /** Shown beside it; '' where the grade has none. */
  limit?: string
}
const deciding: readonly (readonly [JudgedIndicator, 'upper' | 'max' | 'min', decimals: number])[] = [
  ['CB', 'upper', 3],
  ['TRO', 'upper', 3],
  ['BH', 'max', 2],
  ['NITO', 'max', 2],
  ['P0', 'min', 0],
  ['PRI', 'min', 0],
  ['MAU', 'max', 1],
  ['ML', 'max', 1],
] satisfies readonly (readonly [JudgedIndicator, keyof Statistics, number])[]

export const decidingValues = (lot: SvrLot, specs: GradeSpec): DecidingValue[] =>
  deciding.map(([key, figure, places]) => {
    const bounds = boundsOf(specs, key)
    const limit = key === 'CB' || key === 'TRO' ? (bounds ? `${showNumber(bounds.max!)} max` : '') : undefined
    const value = statistics(valuesOf(lot, key), places)?.[figure]
    if (value === undefined) return { text: '', limit }
    const { min = -Infinity, max = Infinity } = bounds ?? {}
    const unjudged = !bounds && (key === 'MAU' || key === 'ML')
    return { text: showNumber(value, places), limit, ...(!unjudged && { kept: value >= min && value <= max }) }
  })
