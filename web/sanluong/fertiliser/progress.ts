// How far the year's applications are: area and kilograms planned against the diary, by work item, and day by day.
import type { DiaryRow, LotPlan, WorkItem, YearConfig } from '#records/fertiliser'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { daysFrom, isDay } from '#utils/dates'
import { round } from '#utils/numbers'
import { compareText } from '#utils/text'
import {
  amountsByKind,
  mainMethod,
  type Applied,
  chinhThuc,
  dtBon,
  hangMuc,
  applicationNumber,
  addAmounts,
  hasAmount,
  thucHien,
} from './calculations'
import { GARDEN_CLASSES, WORK_ITEMS } from './constants'

/**
 * A row gathers the lots of one work item that share class, team and method. Both kilogram lists
 * hold four amounts by kind, in the same positions, so rows can be added entry by entry.
 */
export interface ProgressRow {
  vc: string
  doi: string
  pp: string
  plannedHa: number
  appliedHa: number
  plannedKg: number[]
  appliedKg: number[]
  lots: number
  lotsDone: number
}
export interface ProgressItem {
  k: WorkItem
  ten: string
  loai: readonly number[]
  rows: ProgressRow[]
}
export interface Progress {
  hang: ProgressItem[]
  /** What the diary has and no plan: it counts nowhere above. */
  ngoai: { loKey: string; ly: string; t: Applied }[]
}

/**
 * Hectares that may be missing before an area counts as short: 2.496 ha applied on 2.5 ha is
 * complete, 2.49 ha is not.
 */
const SAME_AREA = 0.005
const ofItem = <Amounts extends { l1: number[]; l2: number[]; ofYear: number[] }>(amounts: Amounts, item: WorkItem) =>
  ({ vc1: amounts.l1, vc2: amounts.l2, hcvs: amounts.ofYear })[item]
/**
 * The other kinds become zero instead of being dropped, since the position in the list is what
 * tells the kind.
 */
const onlyKinds = (kg: number[], kinds: readonly number[]) => kg.map((one, kind) => (kinds.includes(kind) ? one : 0))
export const emptyProgressRow = (vc = '', doi = '', pp = ''): ProgressRow => ({
  vc,
  doi,
  pp,
  plannedHa: 0,
  appliedHa: 0,
  plannedKg: [0, 0, 0, 0],
  appliedKg: [0, 0, 0, 0],
  lots: 0,
  lotsDone: 0,
})
/**
 * A row with nothing planned is never done, even when its applied area is also zero.
 */
export const isDone = ({ plannedHa, appliedHa }: Pick<ProgressRow, 'plannedHa' | 'appliedHa'>) =>
  plannedHa > 0 && appliedHa >= plannedHa - SAME_AREA

export function tienDo(
  config: YearConfig | null,
  plans: readonly LotPlan[],
  diary: readonly DiaryRow[],
  until: string,
  team = '',
): Progress {
  const applied = thucHien(diary, until)
  const rows = new Map<string, ProgressRow>()
  const outside: Progress['ngoai'] = []
  const lines = WORK_ITEMS.map(({ key, label, kinds }): ProgressItem => ({ k: key, ten: label, loai: kinds, rows: [] }))
  // Built from all plans, before the team filter, so that a lot planned for another team is not
  // reported below as missing from the plan.
  const planned = new Set(plans.map(({ loKey }) => loKey))
  for (const plan of plans) {
    if (team && plan.doi !== team) continue
    const official = chinhThuc(config, plan)
    const items = hangMuc(official)
    const area = dtBon(plan)
    const done = applied[plan.loKey]
    for (const item of lines) {
      const { k, ten, loai } = item
      if (!items.includes(k)) {
        // Hectares recorded for an item that the lot's plan lacks go to the outside list and leave
        // the rows alone; otherwise they would raise the applied share without any planned area
        // against them.
        if (done && done.ha[k] > 0) outside.push({ loKey: plan.loKey, ly: `${ten} — kế hoạch không có`, t: done })
        continue
      }
      const [vc, team, pp] = [plan.vc || '—', plan.doi || '—', mainMethod(plan.pp)]
      const key = [k, vc, team, pp].join('|')
      let row = rows.get(key)
      if (!row) {
        rows.set(key, (row = emptyProgressRow(vc, team, pp)))
        item.rows.push(row)
      }
      // Rounding after each addition keeps binary fractions from piling up over many lots.
      row.plannedHa = round(row.plannedHa + area, 4)
      row.lots++
      row.plannedKg = addAmounts(row.plannedKg, onlyKinds(ofItem(official, k), loai))
      // The planned side is complete by now, so a lot without records still counts as planned and
      // not yet done.
      if (!done) continue
      row.appliedHa = round(row.appliedHa + done.ha[k], 4)
      row.appliedKg = addAmounts(row.appliedKg, onlyKinds(ofItem(done, k), loai))
      // Judged lot by lot, because row sums can hide a gap: on lots of 2 and 3 ha, 3 and 2 ha
      // applied add up to 5 of 5, yet only the first lot is done.
      if (area > 0 && done.ha[k] >= area - SAME_AREA) row.lotsDone++
    }
  }
  for (const [loKey, t] of Object.entries(applied))
    if (!planned.has(loKey)) outside.unshift({ loKey, ly: 'Lô không có trong kế hoạch năm', t })
  // A class that is not listed gives -1 + 1 = 0, which falls through to a place after all listed
  // ones.
  const place = (vc: string) => GARDEN_CLASSES.indexOf(vc as never) + 1 || GARDEN_CLASSES.length + 1
  for (const { rows: own } of lines)
    own.sort((a, b) => place(a.vc) - place(b.vc) || compareText(a.pp, b.pp) || compareText(a.doi, b.doi))
  return { hang: lines, ngoai: outside }
}

/** All rows in one. */
export function totalProgress(rows: readonly ProgressRow[]): ProgressRow {
  const total = emptyProgressRow('Cộng')
  for (const row of rows) {
    total.plannedHa = round(total.plannedHa + row.plannedHa, 4)
    total.appliedHa = round(total.appliedHa + row.appliedHa, 4)
    total.plannedKg = addAmounts(total.plannedKg, row.plannedKg)
    total.appliedKg = addAmounts(total.appliedKg, row.appliedKg)
    total.lots += row.lots
    total.lotsDone += row.lotsDone
  }
  return total
}

export interface DailyProgress {
  ngay: string[]
  /** Percent by day; null where nothing is planned. */
  s: Record<WorkItem, (number | null)[]>
  /** Hectares planned. */
  kh: Record<WorkItem, number>
}

/** Every calendar day from the first record to the last. */
export function tienDoTheoNgay(
  config: YearConfig | null,
  plans: readonly LotPlan[],
  diary: readonly DiaryRow[],
  team = '',
): DailyProgress {
  const kh: DailyProgress['kh'] = { vc1: 0, vc2: 0, hcvs: 0 }
  const items = new Map<string, WorkItem[]>()
  for (const plan of plans) {
    if (team && plan.doi !== team) continue
    const own = hangMuc(chinhThuc(config, plan))
    items.set(plan.loKey, own)
    for (const item of own) kh[item] = round(kh[item] + dtBon(plan), 4)
  }
  const keyOf = (row: DiaryRow) => row.loKey || lotKeyOf(row.loCode)
  // Filtering makes a new array, so the sort leaves the caller's diary in its order. Only lots
  // kept in `items` pass, which applies the team filter to the diary too.
  const rows = diary
    .filter((row) => isDay(row.ngay) && items.has(keyOf(row)))
    .sort((a, b) => (a.ngay < b.ngay ? -1 : a.ngay > b.ngay ? 1 : 0))
  const result: DailyProgress = { ngay: [], s: { vc1: [], vc2: [], hcvs: [] }, kh }
  if (!rows.length) return result
  // Running totals, not reset between days: a day without records repeats the percentages of the
  // day before.
  const sums = { vc1: 0, vc2: 0, hcvs: 0 }
  let at = 0
  for (const day of daysFrom(rows[0]!.ngay, rows.at(-1)!.ngay)) {
    // `at` moves once through the sorted rows and takes all those of the day; without the sort it
    // would stop at a row out of order.
    for (; rows[at]?.ngay === day; at++) {
      const row = rows[at]!
      const [bags, area, own] = [amountsByKind(row.bao), Number(row.dtBon) || 0, items.get(keyOf(row))!]
      const inorganic: WorkItem = applicationNumber(row.lan) === 2 ? 'vc2' : 'vc1'
      // One record may hold both inorganic and organic bags; its area then counts once for each
      // item.
      if (hasAmount(bags, [0, 1, 2]) && own.includes(inorganic)) sums[inorganic] += area
      if (hasAmount(bags, [3]) && own.includes('hcvs')) sums.hcvs += area
    }
    result.ngay.push(day)
    // With 3 ha so far of 8 planned this gives 37.5. A zero plan gives null, which avoids a
    // division by zero and differs from 0 percent.
    for (const { key } of WORK_ITEMS) result.s[key].push(kh[key] > 0 ? round((sums[key] / kh[key]) * 100, 1) : null)
  }
  return result
}
