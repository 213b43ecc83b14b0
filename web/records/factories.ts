// The four factories of the company; what is stored names them by their code. Lines, ovens, products and shifts are the
// company's to confirm: a change here changes what all factory screens offer.
export interface Factory {
  name: string
  shortName: string
  /** Reception area at the outside ERP. */
  area: 'A01' | 'A02'
  /** What it makes of what: block rubber of field latex, centrifuged latex, block rubber of coagulum. */
  line: 'field-latex' | 'centrifuge' | 'coagulum'
}

export const factories = {
  A1: { name: 'Nhà máy Veloa', shortName: 'Veloa', area: 'A01', line: 'field-latex' },
  A2: { name: 'Nhà máy Ly Tâm Veloa', shortName: 'Ly Tâm', area: 'A01', line: 'centrifuge' },
  A3: { name: 'Nhà máy Morith – mủ nước', shortName: 'Morith mủ nước', area: 'A02', line: 'field-latex' },
  A4: { name: 'Nhà máy Morith – mủ tạp', shortName: 'Morith mủ tạp', area: 'A02', line: 'coagulum' },
} as const satisfies Record<string, Factory>

export type FactoryCode = keyof typeof factories

export const isFactory = (code: string): code is FactoryCode => Object.hasOwn(factories, code)

/** Older records of the laboratory name a site, with both of its factories; its daily reports are made by site. */
const sites: Record<string, readonly FactoryCode[]> = { NM1: ['A1', 'A2'], NMVALT: ['A1', 'A2'], NMMO: ['A3', 'A4'] }
/** The places where they stand, by reception area. */
export const areas: Record<Factory['area'], string> = { A01: 'Veloa', A02: 'Morith' }
const both = `${areas.A01} – Ly Tâm`
const siteNames: Record<string, string> = { NM1: both, NMVALT: both, NMMO: areas.A02 }

/** The factories that a stored code means: "A3" is one, "NMMO" two. Empty for a code that is none of ours. */
export const factoriesOf = (code: string | undefined = ''): readonly FactoryCode[] =>
  isFactory(code) ? [code] : (Object.hasOwn(sites, code) && sites[code]) || []

/** The name of a factory or site; '' for a code that is none of ours. */
export const placeName = (code: string) =>
  isFactory(code) ? factories[code].name : (Object.hasOwn(siteNames, code) && siteNames[code]) || ''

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

const groups = {
  muNuoc: { id: 'muNuoc', name: 'Mủ nước', desc: 'SVR 3L, 5, L, CV' },
  lyTam: { id: 'lyTam', name: 'Ly tâm', desc: 'Latex HA, LA' },
  muTap: { id: 'muTap', name: 'Mủ tạp', desc: 'SVR 10, 20' },
} as const satisfies Record<LineGroup['id'], LineGroup>

export const lineGroups: Record<FactoryCode, readonly LineGroup[]> = {
  A1: [groups.muNuoc],
  A2: [groups.lyTam],
  A3: [groups.muNuoc],
  A4: [groups.muTap],
}

/** Each line with an oven of its own. */
const twoLines = (...ovenIds: [string, string]): readonly ProcessingLine[] => [
  { id: 'MN1', name: 'Dây chuyền 1', lineGroup: 'muNuoc', ovenId: ovenIds[0] },
  { id: 'MN2', name: 'Dây chuyền 2', lineGroup: 'muNuoc', ovenId: ovenIds[1] },
]
export const processingLines: Record<FactoryCode, readonly ProcessingLine[]> = {
  A1: twoLines('LO1', 'LO2'),
  A2: [{ id: 'LT1', name: 'Dây chuyền ly tâm', lineGroup: 'lyTam' }],
  A3: twoLines('LO3', 'LO4'),
  A4: [{ id: 'MT1', name: 'Dây chuyền mủ tạp', lineGroup: 'muTap', ovenId: 'LO5' }],
}

const oven = (id: string, name: string, line: string): Oven => ({ id, name, line, capacity: 24, waitingSlots: 4 })
/** No two ovens of the company share an id: their days are stored by it. */
export const ovens: Record<FactoryCode, readonly Oven[]> = {
  A1: [oven('LO1', 'Lò 1', 'Dây chuyền 1'), oven('LO2', 'Lò 2', 'Dây chuyền 2')],
  A2: [],
  A3: [oven('LO3', 'Lò 1', 'Dây chuyền 1'), oven('LO4', 'Lò 2', 'Dây chuyền 2')],
  A4: [oven('LO5', 'Lò 1', 'Dây chuyền mủ tạp')],
}

/** A drying trolley has so many boxes ("hộc"), numbered from 1. */
export const BOXES = 22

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
