// Materials, norms and outputs of the settlement. Norms are kilograms (litres for oil) per tonne of output; all of them are
// the company's to confirm, and can be changed on the page.
import { foldKeepingD } from './numbers'
import { settings } from '#utils/settings'

export const DONG_CTY = settings.companyName.toUpperCase()
export const DONG_NM = 'NHÀ MÁY VELOA – LY TÂM'

/** Outputs that are entered, in tonnes: of the company's own latex (NT) and of bought latex (TM). */
export const OUTPUTS = [
  { k: 'cv50NT', t: 'SVR CV50 – mủ nông trường' },
  { k: 'cv60NT', t: 'SVR CV60 – mủ nông trường' },
  { k: 'cv50TM', t: 'SVR CV50 – mủ thu mua' },
  { k: 'cv60TM', t: 'SVR CV60 – mủ thu mua' },
  { k: 'lNT', t: 'SVR L, 3L – mủ nông trường' },
  { k: 'lTM', t: 'SVR L, 3L – mủ thu mua' },
  { k: 'ha', t: 'Latex ly tâm Zudor AD (HA)' },
  { k: 'la', t: 'Latex ly tâm LA' },
] as const
export type Output = (typeof OUTPUTS)[number]['k']

const cvNT = ['cv50NT', 'cv60NT'] as const
const cvTM = ['cv50TM', 'cv60TM'] as const
const l = ['lNT', 'lTM'] as const
/** Sums of outputs, on which norms can be based, too. */
export const OUTPUT_SUMS = {
  cvNT,
  cvTM,
  cv50: ['cv50NT', 'cv50TM'],
  cv60: ['cv60NT', 'cv60TM'],
  cv: [...cvNT, ...cvTM],
  l,
  sx: [...cvNT, ...cvTM, ...l],
  lt: ['ha', 'la'],
} as const satisfies Record<string, readonly Output[]>
export type NormBase = Output | keyof typeof OUTPUT_SUMS

/** What a norm is "per tonne of". */
export const normBaseName = (base: string) =>
  ({
    cvNT: 'SVR CV – mủ nông trường',
    cvTM: 'SVR CV – mủ thu mua',
    cv50: 'SVR CV50',
    cv60: 'SVR CV60',
    cv: 'SVR CV',
    l: 'SVR L, 3L',
    sx: 'mủ cốm SVR',
    lt: 'latex ly tâm',
  })[base] ??
  OUTPUTS.find(({ k }) => k === base)?.t ??
  base

export interface Section {
  k: string
  /** By these titles exported sheets are read back: a Roman numeral, and what `sectionOfHeading` looks for. */
  t: string
  g: readonly (readonly [key: string, title: string])[]
}
export const SEC: readonly Section[] = [
  {
    k: 'VA',
    t: 'I/ Dây chuyền mủ cốm Veloa',
    g: [
      ['hc', '1/ Hóa chất'],
      ['nl', '2/ Nhiên liệu'],
    ],
  },
  {
    k: 'LT',
    t: 'II/ Dây chuyền mủ ly tâm',
    g: [
      ['hc', '1/ Hóa chất'],
      ['nl', '2/ Nhiên liệu'],
    ],
  },
  { k: 'XL', t: 'III/ Hệ thống xử lý nước thải', g: [['hc', '']] },
  { k: 'CT', t: 'IV/ Công tác khác', g: [['ct', '']] },
]
/** The group of a row that names none. */
export const SEC_G0: Readonly<Record<string, string>> = Object.fromEntries(SEC.map(({ k, g }) => [k, g[0]![0]]))

export interface Material {
  id: string
  s: string
  g: string
  t: string
  dv: string
  /** Norms of decision "QĐ 868": base and amount per tonne. */
  d?: readonly (readonly [NormBase, number])[]
}
export const MATERIALS: readonly Material[] = [
  {
    id: 'va_formic',
    s: 'VA',
    g: 'hc',
    t: 'Axit formic 85%',
    dv: 'kg',
    d: [
      ['cv', 4.2],
      ['l', 3.8],
    ],
  },
  {
    id: 'va_hns',
    s: 'VA',
    g: 'hc',
    t: 'Hydroxylamine (HNS)',
    dv: 'kg',
    d: [
      ['cv50', 1.8],
      ['cv60', 1.5],
    ],
  },
  {
    id: 'va_meta',
    s: 'VA',
    g: 'hc',
    t: 'Natri metabisunfit',
    dv: 'kg',
    d: [
      ['cv', 0.4],
      ['l', 0.6],
    ],
  },
  { id: 'va_nh3', s: 'VA', g: 'hc', t: 'Amoniac (NH3)', dv: 'kg', d: [['sx', 0.8]] },
  { id: 'va_pe', s: 'VA', g: 'hc', t: 'Bao PE bọc bành', dv: 'kg', d: [['sx', 1.5]] },
  { id: 'va_do', s: 'VA', g: 'nl', t: 'Dầu DO sấy mủ', dv: 'lít', d: [['sx', 32]] },
  { id: 'va_xe', s: 'VA', g: 'nl', t: 'Dầu DO xe nâng', dv: 'lít', d: [['sx', 1.2]] },
  {
    id: 'lt_nh3',
    s: 'LT',
    g: 'hc',
    t: 'Amoniac (NH3)',
    dv: 'kg',
    d: [
      ['ha', 16],
      ['la', 11.5],
    ],
  },
  {
    id: 'lt_laurat',
    s: 'LT',
    g: 'hc',
    t: 'Axit lauric',
    dv: 'kg',
    d: [
      ['ha', 0.35],
      ['la', 0.45],
    ],
  },
  {
    id: 'lt_tmtd',
    s: 'LT',
    g: 'hc',
    t: 'TMTD',
    dv: 'kg',
    d: [
      ['ha', 0.1],
      ['la', 0.25],
    ],
  },
  {
    id: 'lt_zno',
    s: 'LT',
    g: 'hc',
    t: 'Kẽm oxit (ZnO)',
    dv: 'kg',
    d: [
      ['ha', 0.1],
      ['la', 0.25],
    ],
  },
  { id: 'lt_dap', s: 'LT', g: 'hc', t: 'DAP', dv: 'kg', d: [['lt', 1.2]] },
  { id: 'lt_koh', s: 'LT', g: 'hc', t: 'Kali hydroxit (KOH)', dv: 'kg', d: [['lt', 0.15]] },
  { id: 'lt_h2so4', s: 'LT', g: 'hc', t: 'Axit sunfuric đánh đông skim', dv: 'kg', d: [['lt', 9]] },
  { id: 'lt_do', s: 'LT', g: 'nl', t: 'Dầu DO', dv: 'lít', d: [['lt', 2.5]] },
  {
    id: 'xl_pac',
    s: 'XL',
    g: 'hc',
    t: 'PAC',
    dv: 'kg',
    d: [
      ['sx', 1.1],
      ['lt', 1.6],
    ],
  },
  {
    id: 'xl_polymer',
    s: 'XL',
    g: 'hc',
    t: 'Polymer',
    dv: 'kg',
    d: [
      ['sx', 0.05],
      ['lt', 0.08],
    ],
  },
  {
    id: 'xl_voi',
    s: 'XL',
    g: 'hc',
    t: 'Vôi bột',
    dv: 'kg',
    d: [
      ['sx', 1.5],
      ['lt', 2.2],
    ],
  },
  { id: 'xl_men', s: 'XL', g: 'hc', t: 'Men vi sinh', dv: 'kg' },
  { id: 'ct_phatdien', s: 'CT', g: 'ct', t: 'Dầu DO máy phát điện', dv: 'lít' },
  { id: 'ct_nhot', s: 'CT', g: 'ct', t: 'Nhớt bôi trơn', dv: 'lít' },
  { id: 'ct_mobo', s: 'CT', g: 'ct', t: 'Mỡ bò', dv: 'kg' },
]
export const DM_BY: Readonly<Record<string, Material>> = Object.fromEntries(MATERIALS.map((item) => [item.id, item]))

/** Other names by which the factory's own workbooks call an item, by its id. */
const otherNames: Readonly<Record<string, readonly string[]>> = {
  va_formic: ['Axit formic', 'Acid formic', 'Acid formic 85%'],
  va_hns: ['HNS', 'Hydroxylamine'],
  va_meta: ['Na2S2O5', 'Metabisunfit'],
  va_nh3: ['NH3', 'Amoniac'],
  va_do: ['Dầu DO'],
  lt_nh3: ['NH3', 'Amoniac'],
  lt_laurat: ['Acid lauric', 'Axit laurat'],
  lt_zno: ['ZnO', 'Oxit kẽm'],
  lt_koh: ['KOH'],
  lt_h2so4: ['H2SO4', 'Axit sunfuric', 'Acid sulfuric'],
  xl_voi: ['Vôi'],
}
/** The id of a row by its section and name: "LT|nh3". */
export const aliasMap: ReadonlyMap<string, string> = new Map(
  MATERIALS.flatMap(({ id, s, t }) =>
    [t, ...(otherNames[id] ?? [])].map((name) => [`${s}|${foldKeepingD(name)}`, id] as const),
  ),
)
