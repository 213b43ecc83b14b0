// The factories of the company; what is stored names them by their code. Products, ovens and shifts are the company's to
// confirm: a change here changes what all factory screens offer.
import { company, type Factory } from './company'

export type { Factory }
export const { areas, factories } = company
export type FactoryCode = keyof typeof factories

export const isFactory = (code: string): code is FactoryCode => Object.hasOwn(factories, code)

const codes = Object.keys(factories) as FactoryCode[]
export const byFactory = <Value>(make: (factory: FactoryCode) => Value) =>
  Object.fromEntries(codes.map((factory) => [factory, make(factory)])) as Record<FactoryCode, Value>

export const isCentrifuge = (code: string) => isFactory(code) && factories[code].line === 'centrifuge'
/** The factory that works coagulum, out of storage compartments; '' where the company has none. */
export const COAGULUM_FACTORY = codes.find((code) => factories[code].line === 'coagulum') ?? ''

/** Older records of the laboratory name a site, with all of its factories; its daily reports are made by site. */
const sites: Record<string, Factory['area']> = { NM1: 'A01', NMVALT: 'A01', NMMO: 'A02' }
const inArea = (area: Factory['area']) => codes.filter((code) => factories[code].area === area)
/** "Veloa – Ly Tâm", "Morith" */
export const siteName = (area: Factory['area']) =>
  [areas[area], ...inArea(area).flatMap((code) => (isCentrifuge(code) ? factories[code].shortName : []))].join(' – ')

/** The factories that a stored code means: "A3" is one, "NMMO" two. Empty for a code that is none of ours. */
export const factoriesOf = (code: string | undefined = ''): readonly FactoryCode[] =>
  isFactory(code) ? [code] : Object.hasOwn(sites, code) ? inArea(sites[code]!) : []

/** The name of a factory or site; '' for a code that is none of ours. */
export const placeName = (code: string) =>
  isFactory(code) ? factories[code].name : Object.hasOwn(sites, code) ? siteName(sites[code]!) : ''

/** Do two stored codes mean a factory in common? */
export const sameFactory = (one = '', other = '') =>
  one === other || factoriesOf(one).some((code) => factoriesOf(other).includes(code))

// ---- products

export const products = {
  SVR3L: { name: 'SVR 3L', tccs: '101' },
  SVR5: { name: 'SVR 5', tccs: '101' },
  SVRL: { name: 'SVR L', tccs: '118' },
  SVRCV40: { name: 'SVR CV40', tccs: '103' },
  SVRCV50: { name: 'SVR CV50', tccs: '103' },
  SVRCV60: { name: 'SVR CV60', tccs: '103' },
  SVR10: { name: 'SVR 10', tccs: '102' },
  SVR20: { name: 'SVR 20', tccs: '102' },
  'SVR20*': { name: 'SVR 20*', tccs: '102' },
  RSS: { name: 'RSS', tccs: '101' },
  LatexHA: { name: 'Latex HA', tccs: '107' },
  LatexLA: { name: 'Latex LA', tccs: '107' },
} as const satisfies Record<string, { name: string; tccs: string }>

export type ProductCode = keyof typeof products

/** As people write it: "SVR 3L"; a code that is none of ours as it stands. */
export const productName = (code = ''): string =>
  (Object.hasOwn(products, code) && products[code as ProductCode].name) || code

/** The key under which grades compare: the laboratory writes "SVR 10", the factories "SVR10". */
export const gradeKey = (grade: unknown) =>
  String(grade ?? '')
    .replace(/\s/g, '')
    .toUpperCase()

const BY_LINE: Record<Factory['line'], readonly ProductCode[]> = {
  'field-latex': ['SVR3L', 'SVR5', 'SVRL', 'SVRCV40', 'SVRCV50', 'SVRCV60'],
  centrifuge: ['LatexHA', 'LatexLA'],
  coagulum: ['SVR10', 'SVR20', 'SVR20*'],
}

/** What the factory makes, the usual product first; empty for no factory. */
export const productsOf = (factory: string): readonly ProductCode[] =>
  factory in factories ? BY_LINE[factories[factory as FactoryCode].line] : []

// ---- lines, ovens, shifts

/** Lines that follow one shift plan. `muTap` marks the lines that work coagulum. */
export interface LineGroup {
  id: 'muNuoc' | 'muTap' | 'lyTam'
  name: string
  desc: string
}

/** A processing line ("dây chuyền"). */
export interface ProcessingLine {
  /** Part of the codes of its line records: "MN1". */
  id: string
  name?: string
  lineGroup: LineGroup['id']
  /** The oven that alone serves the line. */
  ovenId?: string
}

export interface Oven {
  id: string
  name: string
  /** The line as it is shown beside the name. */
  line: string
  /** Drying trolleys it holds. */
  capacity: number
  /** Places before its entry. */
  waitingSlots?: number
}

export interface ShiftDefinition {
  code: string
  name: string
  /** `HH:MM`: what a new plan proposes. */
  defaultStart?: string
  defaultEnd?: string
}

/** What each kind of factory works with; its lines' ids and names. */
const kinds: Record<Factory['line'], { group: LineGroup; id: string; name: string }> = {
  'field-latex': { group: { id: 'muNuoc', name: 'Mủ nước', desc: 'SVR 3L, 5, L, CV' }, id: 'MN', name: 'Dây chuyền' },
  centrifuge: { group: { id: 'lyTam', name: 'Ly tâm', desc: 'Latex HA, LA' }, id: 'LT', name: 'Dây chuyền ly tâm' },
  coagulum: { group: { id: 'muTap', name: 'Mủ tạp', desc: 'SVR 10, 20' }, id: 'MT', name: 'Dây chuyền mủ tạp' },
}
const kindOf = (factory: FactoryCode) => kinds[factories[factory].line]

export const lineGroups = byFactory((factory): readonly LineGroup[] => [kindOf(factory).group])

export const processingLines = byFactory((factory): readonly ProcessingLine[] => {
  const { group, id, name } = kindOf(factory)
  const own: readonly string[] = factories[factory].ovens
  const line = (at: number) => ({
    id: `${id}${at + 1}`,
    name: own.length > 1 ? `${name} ${at + 1}` : name,
    lineGroup: group.id,
  })
  return own.length ? own.map((ovenId, at) => ({ ...line(at), ovenId })) : [line(0)]
})

export const ovens = byFactory((factory): readonly Oven[] =>
  processingLines[factory].flatMap(({ ovenId, name = '' }, at) =>
    ovenId ? { id: ovenId, name: `Lò ${at + 1}`, line: name, capacity: 24, waitingSlots: 4 } : [],
  ),
)

/** A drying trolley has so many boxes ("hộc"), numbered from 1. */
export const BOXES_OF_TROLLEY = 22

/** Where the factory administration has defined no shifts: those that receive latex, and those of the lines. */
export const shifts: Record<'tiepnhan' | 'sanxuat', readonly ShiftDefinition[]> = {
  tiepnhan: [
    { code: 'TN-1', name: 'Tiếp nhận 1', defaultStart: '06:00', defaultEnd: '14:00' },
    { code: 'TN-2', name: 'Tiếp nhận 2', defaultStart: '14:00', defaultEnd: '22:00' },
  ],
  sanxuat: [
    { code: 'SX-1', name: 'Ca 1', defaultStart: '06:00', defaultEnd: '14:00' },
    { code: 'SX-2', name: 'Ca 2', defaultStart: '14:00', defaultEnd: '22:00' },
    { code: 'SX-3', name: 'Ca 3', defaultStart: '22:00', defaultEnd: '06:00' },
  ],
}
