// The condition of a lot at its inventories: tree groups that must add up, and what changed from one to the next.
import type { GardenMap } from '#records/garden-map'
import type { LotCondition } from '#records/lot-conditions'
import { addMonths } from '#utils/dates'
import { readAmount, readNumber, round, showNumber } from '#utils/numbers'
import { lotKeyNow } from '#sanluong/lots/lot-codes'

export const TREE_GROUPS = ['slcc', 'slchuac', 'slk1', 'slk2'] as const
export const TREE_COUNTS = [...TREE_GROUPS, 'caykk'] as const
type Trees = { [name in (typeof TREE_COUNTS)[number]]?: unknown }

export interface WatchedField {
  k: keyof LotCondition
  n: string
  unit: string
  dec: number
}
const watched = (k: keyof LotCondition, n: string, unit = '', dec = 0): WatchedField => ({ k, n, unit, dec })
const trees = 'cây'

/** What is compared between two inventories. */
export const WATCH: readonly WatchedField[] = [
  watched('dienTich', 'Diện tích', 'ha', 2),
  watched('slcc', 'Số lượng cây cạo', trees),
  watched('slchuac', 'Số lượng cây chưa cạo', trees),
  watched('slk1', 'Vườn cây nhóm 1', trees),
  watched('slk2', 'Vườn cây nhóm 2', trees),
  watched('caykk', 'Cây kiểm kê (tổng)', trees),
  watched('loaiVuon', 'Loại vườn'),
  watched('nhomVuon', 'Nhóm vườn'),
  watched('hangDat', 'Hạng đất'),
  watched('cheDoCao', 'Chế độ cạo'),
  watched('kcTrong', 'Khoảng cách trồng'),
  watched('namCao', 'Năm cạo'),
]

export interface FieldChange extends WatchedField {
  cu: unknown
  moi: unknown
  /** Changed; measured for the first time; not measured this time. */
  loai: 'doi' | 'moi' | 'thieu'
  delta: number | null
}

const count = (value: unknown) => readAmount(value) ?? 0

/** Groups 1 and 2 have prices of their own, so the groups must make up the total exactly. */
export function checkTreeSum(entries: Trees) {
  const total = TREE_GROUPS.reduce((sum, name) => sum + count(entries[name]), 0)
  const caykk = count(entries.caykk)
  return { ok: total === caykk, tong: total, caykk, lech: caykk - total }
}

/** Were the trees counted? */
export const hasCount = ({ caykk }: Pick<LotCondition, 'caykk'>) => !!count(caykk)

const isMissing = (value: unknown) => value === undefined || value === null || value === ''

export function diffRec(before?: Partial<LotCondition> | null, after?: Partial<LotCondition> | null): FieldChange[] {
  if (!before || !after) return []
  return WATCH.flatMap((field): FieldChange[] => {
    const [old, next] = [before[field.k], after[field.k]]
    if (isMissing(old) && isMissing(next)) return []
    if (isMissing(old)) return [{ ...field, cu: null, moi: next, loai: 'moi', delta: null }]
    if (isMissing(next)) return [{ ...field, cu: old, moi: null, loai: 'thieu', delta: null }]
    if (String(old) === String(next)) return []
    const [from, to] = [readNumber(old), readNumber(next)]
    return [
      {
        ...field,
        cu: old,
        moi: next,
        loai: 'doi',
        delta: from === null || to === null ? null : round(to - from, field.dec),
      },
    ]
  })
}

export interface PeriodChange {
  tu: string
  den: string
  thayDoi: FieldChange[]
}

/** What really changed between neighbouring inventories of the last years, the newest first. */
export function changesByPeriod(periods: readonly LotCondition[], years: number, today: string): PeriodChange[] {
  const since = addMonths(today, -12 * years)
  const listed = periods.filter(({ asOf }) => asOf >= since).sort((one, other) => (one.asOf < other.asOf ? -1 : 1))
  return listed
    .slice(1)
    .map((period, at) => ({
      tu: listed[at]!.asOf,
      den: period.asOf,
      thayDoi: diffRec(listed[at], period).filter(({ loai }) => loai === 'doi'),
    }))
    .filter(({ thayDoi }) => thayDoi.length)
    .reverse()
}

export type ConditionEntries = Trees & {
  loCode?: string
  asOf?: string
  dienTich?: unknown
  kcTrong?: string
  hangDat?: string
  namCao?: unknown
  ghiChu?: string
}
type Stored = 'slcc' | 'slchuac' | 'slk1' | 'slk2' | 'caykk' | 'dienTich' | 'kcTrong' | 'hangDat' | 'namCao' | 'ghiChu'
/** What a form says about the period; null: nothing is known. */
export type ConditionFields = { [name in Stored]: string | number | null }

/** The typed values as they are stored. Trees that nobody counted are none of 0. */
export function conditionFields(entries: ConditionEntries | Partial<LotCondition>): ConditionFields {
  const typed = (value: unknown) => String(value ?? '').trim()
  const number = (value: unknown, read: typeof readNumber) => {
    const found = read(value)
    if (found === null && typed(value)) throw new Error(`"${typed(value)}" không phải là số.`)
    return found
  }
  const counted = TREE_COUNTS.some((name) => typed(entries[name]))
  const trees = Object.fromEntries(
    TREE_COUNTS.map((name) => [name, number(entries[name], readAmount) ?? (counted ? 0 : null)]),
  ) as Pick<ConditionFields, (typeof TREE_COUNTS)[number]>
  return {
    ...trees,
    dienTich: number(entries.dienTich, readNumber),
    namCao: number(entries.namCao, readNumber),
    kcTrong: typed(entries.kcTrong),
    hangDat: typed(entries.hangDat),
    ghiChu: typed(entries.ghiChu),
  }
}

/** Says why the trees cannot be stored; nothing when they add up. */
export function treeSumFault(entries: Trees) {
  const { ok, tong, caykk, lech } = checkTreeSum(entries)
  const [sum, total, rest] = [tong, caykk, lech].map((value) => showNumber(value, 0))
  return ok
    ? undefined
    : `Tổng 4 nhóm cây (${sum}) KHÁC cây kiểm kê (${total}), lệch ${rest} cây. Nhóm 1 và nhóm 2 khác đơn giá nên số này phải khớp mới lưu được.`
}

/** Trees a hectare: rubber is planted with some 550. Beyond the first a digit may be too much, beyond the second it is. */
const [DENSE, IMPOSSIBLE] = [1000, 3000]

/** Compensation is paid by the trees of an inventory. Nothing where the lot's area is not known. */
export function treeDensityFault({ caykk }: Trees, hectares: number): { text: string; unlikely: boolean } | undefined {
  const trees = count(caykk)
  if (!(hectares > 0) || trees <= hectares * DENSE) return undefined
  const text = `${showNumber(trees, 0)} cây trên ${showNumber(hectares, 2)} ha: ${showNumber(trees / hectares, 0)} cây/ha`
  return { text, unlikely: trees <= hectares * IMPOSSIBLE }
}

// ---- the garden map as the beginning of a first period

const properties = {
  slcc: ['SLCC'],
  slchuac: ['SLCHUAC'],
  slk1: ['SKL1', 'SLK1'],
  slk2: ['SKL2', 'SLK2'],
  caykk: ['CAYKK', 'caykk'],
  kcTrong: ['KCTRONG', 'KHOANGCACH'],
  hangDat: ['HANGDAT'],
  namCao: ['NAMCAO'],
} as const
type Names = keyof typeof properties

export interface MapFigures {
  slcc: number
  slchuac: number
  slk1: number
  slk2: number
  caykk: number
  kcTrong: string
  hangDat: string
  namCao: string
  /** Pieces of the map that say it. */
  _manh: number
}

export function mapFigures(map: GardenMap, code: string): MapFigures | null {
  const key = lotKeyNow(code)
  const pieces = map.features
    .map((feature) => (feature.properties ?? {}) as Record<string, unknown>)
    .filter(({ MALO, malo }) => key && lotKeyNow(MALO || malo) === key)
  if (!pieces.length) return null
  const value = (piece: Record<string, unknown>, name: Names) =>
    properties[name].map((one) => piece[one]).find((one) => !isMissing(one))
  const total = (name: Names) => pieces.reduce((sum, piece) => sum + count(value(piece, name)), 0)
  const first = (name: Names) => String(pieces.map((piece) => value(piece, name)).find(Boolean) ?? '')
  return {
    slcc: total('slcc'),
    slchuac: total('slchuac'),
    slk1: total('slk1'),
    slk2: total('slk2'),
    caykk: total('caykk'),
    kcTrong: first('kcTrong'),
    hangDat: first('hangDat'),
    namCao: first('namCao'),
    _manh: pieces.length,
  }
}
