// What the fertiliser programme reckons from its records: doses, official quantities, what was applied, and the areas and
// allocations that plans must keep to. Plain rules, asked through `SanluongBonPhan._calc` as well.
import {
  type DiaryRow,
  type DoseRow,
  type FertiliserAmounts,
  type GardenClass,
  type GardenGroup,
  type HistoryChange,
  type LotPlan,
  MOST_PER_HECTARE,
  type WorkItem,
  type YearConfig,
} from '#records/fertiliser'
import type { Lot } from '#records/lots'
import { lotKeyOf, lotMeant } from '#sanluong/core/lot-key'
import { round, showNumber } from '#utils/numbers'
import { documentId } from '#utils/text'
import { BAG_KG, DON_GIA_MD, WORK_ITEMS, KHONG_BON, TEN, DEFAULT_SHARE } from './constants'

const KINDS = [0, 1, 2, 3] as const

/** Exactly four numbers, whatever is stored. */
export const amountsByKind = (list: unknown): number[] =>
  KINDS.map((kind) => {
    const value = Array.isArray(list) ? Number(list[kind]) : 0
    return Number.isFinite(value) ? value : 0
  })
/** What was typed over what the form first showed, on top of what is stored by now. */
export const mergedAmounts = (shown: unknown, typed: unknown, stored: unknown) => {
  const [old, mine, now] = [amountsByKind(shown), amountsByKind(typed), amountsByKind(stored)]
  return KINDS.map((kind) => (mine[kind] === old[kind] ? now[kind]! : mine[kind]!))
}
export const addAmounts = (one: FertiliserAmounts, other: FertiliserAmounts) =>
  KINDS.map((kind) => one[kind]! + other[kind]!)
export const scaleAmounts = (list: FertiliserAmounts, factor: number) => KINDS.map((kind) => list[kind]! * factor)
export const hasAmount = (list: FertiliserAmounts, kinds: readonly number[] = KINDS) =>
  kinds.some((kind) => list[kind]! > 0)
const NONE: FertiliserAmounts = [0, 0, 0, 0]

export const gardenGroupOf = ({ vc }: Pick<LotPlan, 'vc'>): GardenGroup => (vc === 'KD' ? 'KD' : 'KTCB')
/** Any number but 2 is the first application. */
export const applicationNumber = (lan: unknown): 1 | 2 => (Number(lan) === 2 ? 2 : 1)

/** Methods are many, but balances know work by hand and by machine. */
export function mainMethod(method: string | undefined): string {
  const text = (method ?? '').trim()
  if (/^thủ công/i.test(text)) return 'Thủ công'
  return /^cơ giới/i.test(text) ? 'Cơ giới' : text
}

export const isFertilised = ({ cocau }: Pick<LotPlan, 'cocau'>) => !!cocau?.trim() && cocau !== KHONG_BON

// ---- a lot's plan

/** Hectares that get fertiliser. */
export const dtBon = (plan: Pick<LotPlan, 'cocau' | 'dt' | 'dtGiam'>) =>
  isFertilised(plan) ? Math.max(0, round((Number(plan.dt) || 0) - (Number(plan.dtGiam) || 0), 4)) : 0

export function dlRow(config: YearConfig | null | undefined, plan: LotPlan): DoseRow | undefined {
  if (!isFertilised(plan)) return undefined
  const rows = config?.dinhLuong ?? []
  if (plan.vc === 'KD') return rows.find(({ vc, cocau }) => vc === 'KD' && cocau === plan.cocau)
  if (plan.vc !== 'KTCB' && plan.vc !== 'TM-TC') return undefined
  const year = `${plan.namTrong ?? ''}${plan.bienThe ?? ''}`
  return rows.find(({ vc, namTrong }) => vc !== 'KD' && String(namTrong ?? '') === year)
}

export interface Applications {
  l1: number[]
  l2: number[]
}

/** Kilograms by the doses, in whole bags for the lot. */
export function thamKhao(config: YearConfig | null | undefined, plan: LotPlan): Applications {
  const row = dlRow(config, plan)
  const area = dtBon(plan)
  if (!row || !area) return { l1: [...NONE], l2: [...NONE] } // most lots, and all of them are added up at each drawing
  const bags = (dose: FertiliserAmounts | undefined) =>
    scaleAmounts(amountsByKind(dose), area).map((kg) => Math.round(round(kg / BAG_KG, 6)) * BAG_KG)
  return { l1: bags(row.l1), l2: bags(row.l2) }
}

export interface Official extends Applications {
  /** Of the year. */
  ofYear: number[]
  byDose: Applications
}

/** What all totals, balances and documents rest on: the doses with the team's adjustments. Never less than nothing. */
export function chinhThuc(config: YearConfig | null | undefined, plan: LotPlan): Official {
  const byDose = thamKhao(config, plan)
  const adjusted = (kg: FertiliserAmounts, bags: unknown) =>
    addAmounts(kg, scaleAmounts(amountsByKind(bags), BAG_KG)).map((one) => Math.max(0, one))
  const [l1, l2] = [adjusted(byDose.l1, plan.cd1), adjusted(byDose.l2, plan.cd2)]
  return { l1, l2, ofYear: addAmounts(l1, l2), byDose }
}

export const hangMuc = ({ l1, l2, ofYear }: Pick<Official, 'l1' | 'l2' | 'ofYear'>): WorkItem[] =>
  WORK_ITEMS.filter(({ key, kinds }) => hasAmount({ vc1: l1, vc2: l2, hcvs: ofYear }[key], kinds)).map(({ key }) => key)

export const fertiliserPrices = (config: YearConfig | null | undefined): FertiliserAmounts =>
  config?.donGia?.length ? amountsByKind(config.donGia) : DON_GIA_MD

/** Đồng. */
export const chiPhi = (kg: FertiliserAmounts, prices: FertiliserAmounts = DON_GIA_MD) =>
  KINDS.reduce<number>((sum, kind) => sum + kg[kind]! * prices[kind]!, 0)

// ---- what the lot catalogue says of it

/** Of the year and the lot. */
export const fertiliserPlanId = (year: number, lotKey: string) => `${year}__${documentId(lotKey, '_')}`

/** The structure that the company plans for a lot, as the next year's plan takes it over. */
export const companyStructure = (plan: Pick<LotPlan, 'cocau' | 'cocauKH'> | null | undefined) =>
  plan?.cocauKH || plan?.cocau || ''

/**
 * Under which a tapped lot counts for the company. What was planned for it as a young garden says nothing any more; its team
 * cannot take that out.
 */
export const tappedStructure = ({ cocau = '', cocauKH }: Pick<LotPlan, 'cocau' | 'cocauKH'>) =>
  cocauKH && cocauKH !== 'KTCB' ? cocauKH : cocau

/** Gardens to be cut down are still tapped ones. */
const groupInCatalog = ({ loaiVuon }: Pick<Lot, 'loaiVuon'>): GardenGroup | undefined =>
  /^(KD|TL)/i.test(loaiVuon ?? '') ? 'KD' : /^(KTCB|TM|TC)/i.test(loaiVuon ?? '') ? 'KTCB' : undefined

/** The class of a lot that no plan has named yet. */
export function classInCatalog(lot: Pick<Lot, 'loaiVuon'>): GardenClass {
  if (groupInCatalog(lot) !== 'KTCB') return 'KD'
  return /^KTCB/i.test(lot.loaiVuon ?? '') ? 'KTCB' : 'TM-TC'
}

/** Hectares by which two writings of one area differ. */
const ROUNDING_HA = 0.01

/**
 * Where a plan goes beyond the catalogue: what a team may fertilise is a share of its lots' areas, by garden group. '' :
 * nowhere. A smaller area is the team's own loss.
 */
export function catalogExcess({ dt, vc }: Pick<LotPlan, 'dt' | 'vc'>, lot: Lot | null | undefined): string {
  const area = Number(lot?.dienTich) || 0
  if (area > 0 && dt > area + ROUNDING_HA)
    return `DT lô ${showNumber(dt, 2)} ha lớn hơn ${showNumber(area, 2)} ha trong danh mục lô`
  const group = lot && groupInCatalog(lot)
  return group && group !== gardenGroupOf({ vc }) ? `Vườn cây ${vc} khác danh mục lô (${lot.loaiVuon})` : ''
}

// ---- what was applied

export interface Applied extends Applications {
  ofYear: number[]
  /** Hectares by work item. */
  ha: Record<WorkItem, number>
  /** Records, and the day of the last one. */
  n: number
  cuoi: string
}
export const nothingApplied = (): Applied => ({
  l1: [...NONE],
  l2: [...NONE],
  ofYear: [...NONE],
  ha: { vc1: 0, vc2: 0, hcvs: 0 },
  n: 0,
  cuoi: '',
})

/** What is said to be spread, and lies there no more; '' if so much can be. */
export function overdose({ bao, dtBon }: Pick<DiaryRow, 'bao' | 'dtBon'>): string {
  const most = Math.round((MOST_PER_HECTARE * (Number(dtBon) || 0)) / BAG_KG)
  const kind = amountsByKind(bao).findIndex((bags) => bags > most)
  return kind < 0
    ? ''
    : `${TEN[kind]}: ${showNumber(amountsByKind(bao)[kind]!)} bao cho ${showNumber(Number(dtBon) || 0, 2)} ha, nhiều nhất ${showNumber(most)} bao.`
}

/** By lot key, up to a day. */
export function thucHien(rows: readonly DiaryRow[], until = ''): Record<string, Applied> {
  const lots: Record<string, Applied> = {}
  for (const row of rows) {
    if (until && row.ngay > until) continue
    const key = row.loKey || lotKeyOf(row.loCode)
    const lot = (lots[key] ??= nothingApplied())
    const bags = amountsByKind(row.bao)
    const kg = scaleAmounts(bags, BAG_KG)
    const second = applicationNumber(row.lan) === 2
    if (second) lot.l2 = addAmounts(lot.l2, kg)
    else lot.l1 = addAmounts(lot.l1, kg)
    lot.ofYear = addAmounts(lot.ofYear, kg)
    const area = Number(row.dtBon) || 0
    const add = (item: WorkItem) => (lot.ha[item] = round(lot.ha[item] + area, 4))
    if (hasAmount(bags, [0, 1, 2])) add(second ? 'vc2' : 'vc1')
    if (hasAmount(bags, [3])) add('hcvs')
    lot.n++
    if (row.ngay > lot.cuoi) lot.cuoi = row.ngay
  }
  return lots
}

// ---- what plans must keep to

/** Percent of a team's area that may be fertilised. */
export const tyLeDuyet = (config: YearConfig | null | undefined, team: string, group: GardenGroup) =>
  config?.duyet?.[team]?.[group] ?? DEFAULT_SHARE

export interface ApprovedArea {
  tongDt: number
  /** Hectares that the plans fertilise, and in how many lots. */
  chon: number
  nLo: number
  tyLe: number
  dieuChuyen: number
  duocBon: number
  conLai: number
  vuot: boolean
}

/** Plans and limits differ by no more than this, in hectares. */
const SAME_AREA = 0.005

/** By team and garden group. `instead`: as it would be with this plan in the place of the stored one. */
export function duyetDT(
  config: YearConfig | null | undefined,
  plans: readonly LotPlan[],
  instead?: { id: string; p: LotPlan },
): Record<string, Partial<Record<GardenGroup, ApprovedArea>>> {
  const teams: Record<string, Partial<Record<GardenGroup, ApprovedArea>>> = {}
  for (const stored of plans) {
    const plan = instead && stored.id === instead.id ? instead.p : stored
    const team = plan.doi || '—'
    const group = gardenGroupOf(plan)
    const area = ((teams[team] ??= {})[group] ??= {
      tongDt: 0,
      chon: 0,
      nLo: 0,
      tyLe: tyLeDuyet(config, team, group),
      dieuChuyen: 0,
      duocBon: 0,
      conLai: 0,
      vuot: false,
    })
    const fertilised = dtBon(plan)
    area.tongDt += Number(plan.dt) || 0
    area.chon += fertilised
    if (fertilised > 0) area.nLo++
  }
  for (const { tu, den, nhom, ha } of config?.dieuChuyenDT ?? []) {
    if (!tu || !den || tu === den || !(Number(ha) > 0)) continue
    const group: GardenGroup = nhom === 'KTCB' ? 'KTCB' : 'KD'
    const [giver, taker] = [teams[tu]?.[group], teams[den]?.[group]]
    if (giver) giver.dieuChuyen -= Number(ha)
    if (taker) taker.dieuChuyen += Number(ha)
  }
  for (const area of Object.values(teams).flatMap((groups) => Object.values(groups))) {
    area.tongDt = round(area.tongDt, 4)
    area.chon = round(area.chon, 4)
    area.dieuChuyen = round(area.dieuChuyen, 2)
    area.duocBon = round((area.tongDt * area.tyLe) / 100 + area.dieuChuyen, 2)
    area.conLai = round(area.duocBon - area.chon, 2)
    area.vuot = area.chon > area.duocBon + SAME_AREA
  }
  return teams
}

export interface AllocationRow {
  key: 'thucong' | 'cogioi'
  pp: 'Thủ công' | 'Cơ giới'
  /** Kilograms that the company gives, and those of the team's plans. */
  cty: number[]
  doi: number[]
}

export const canDoi = (
  config: YearConfig | null | undefined,
  plans: readonly LotPlan[],
  team: string,
): AllocationRow[] =>
  (
    [
      ['thucong', 'Thủ công'],
      ['cogioi', 'Cơ giới'],
    ] as const
  ).map(([key, pp]) => ({
    key,
    pp,
    cty: amountsByKind(config?.phanBo?.[team]?.[key]),
    doi: plans
      .filter((plan) => plan.doi === team && mainMethod(plan.pp) === pp)
      .reduce((sum, plan) => addAmounts(sum, chinhThuc(config, plan).ofYear), [...NONE]),
  }))

// ---- the history

/** How a value reads in the history, and by which quantities are compared. */
export const historyText = (value: unknown): string =>
  Array.isArray(value) ? value.join('/') : value === null || value === undefined ? '' : String(value as string)

export const historyChanges = (
  fields: readonly string[],
  old: object | null | undefined,
  now: object,
): HistoryChange[] =>
  fields.flatMap((k) => {
    const text = (record: object | null | undefined) => {
      const value = (record as Record<string, unknown> | null | undefined)?.[k]
      // Plans of before the adjustments have none: the same as zeros.
      return /^cd[12]$/.test(k) ? historyText(amountsByKind(value)) : historyText(value)
    }
    const [tu, den] = [text(old), text(now)]
    return tu === den ? [] : [{ k, tu, den }]
  })

/** The code of the planned lot that somebody means. A former year's plan keeps the one of then: people type that of today. */
export function plannedLot(
  typed: string,
  plans: readonly Pick<LotPlan, 'loCode' | 'loKey'>[],
  lots: ReadonlyMap<string, Pick<Lot, 'idvc_danhmuc_lo'>>,
): string {
  const of = (codes: ReadonlyMap<string, string>) => codes.get(lotKeyOf(lotMeant(typed, [...codes.keys()])))
  const then = new Map(plans.map(({ loCode }) => [lotKeyOf(loCode), loCode]))
  const now = () => new Map(plans.map(({ loCode, loKey }) => [lotKeyOf(lots.get(loKey)?.idvc_danhmuc_lo), loCode]))
  return of(then) ?? of(now()) ?? typed.trim().toUpperCase()
}
