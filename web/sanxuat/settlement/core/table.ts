// The settlement table: what was used against what the norms allow, in a month and from January on.
import type { MaterialNorms, SettledMonth } from '#records/materials-settlement'
import { round, sum } from '#utils/numbers'
import { type NormBase, MATERIALS, DM_BY, type Output, SEC, SEC_G0, OUTPUTS, OUTPUT_SUMS } from './catalogue'
import { readFigure } from './numbers'

export type Months = Readonly<Record<number, SettledMonth | undefined>>
type Quantities = Record<NormBase, number>

const madeOf = (base: NormBase): readonly Output[] =>
  Object.hasOwn(OUTPUT_SUMS, base) ? OUTPUT_SUMS[base as keyof typeof OUTPUT_SUMS] : [base as Output]

/** Each output and its sums, in tonnes; what was not entered counts as nothing. */
export const coSo = (output: SettledMonth['sl']) =>
  Object.fromEntries(
    [...OUTPUTS.map(({ k }) => k), ...(Object.keys(OUTPUT_SUMS) as NormBase[])].map((base) => [
      base,
      quantityOf(base, output),
    ]),
  ) as Quantities
const quantityOf = (base: NormBase, output: SettledMonth['sl']) =>
  sum(madeOf(base).map((key) => readFigure(output?.[key])))

export interface Norm {
  /** `tt`: equal to what was used; anything else is computed. */
  cach: string
  d: [NormBase, number][]
}
export function dinhMucDong(id: string, ch: MaterialNorms): Norm {
  const pairs = Object.hasOwn(DM_BY, id) ? DM_BY[id]!.d : undefined
  if (!pairs?.length) return { cach: 'tt', d: [] }
  return {
    cach: ch.cach?.[id] || 'dm',
    d: pairs.map(([base, usual]) => [base, readFigure(ch.norm?.[id]?.[base]) ?? usual]),
  }
}

/** None while no output on which the norm rests has been entered. */
export function dmTinh(id: string, output: SettledMonth['sl'], ch: MaterialNorms): number | null {
  const { d } = dinhMucDong(id, ch)
  const known = d.some(([base]) => madeOf(base).some((key) => readFigure(output?.[key]) !== null))
  if (!known) return null
  return round(sum(d.map(([base, norm]) => quantityOf(base, output) * norm)), 4)
}

export type NormSource = 'tay' | 'tt' | 'dm' | 'thieu'
function dmHieuLuc(
  id: string,
  month: SettledMonth | undefined,
  ch: MaterialNorms,
): { v: number | null; nguon: NormSource } {
  const typed = readFigure(month?.dmTay?.[id])
  if (typed !== null) return { v: typed, nguon: 'tay' }
  if (dinhMucDong(id, ch).cach === 'tt') return { v: readFigure(month?.tt?.[id]), nguon: 'tt' }
  const v = dmTinh(id, month?.sl, ch)
  return { v, nguon: v === null ? 'thieu' : 'dm' }
}

export interface MonthRow {
  id: string
  s: string
  g: string
  t: string
  dv: string
  /** Only of this month. */
  them?: boolean
}
/** The rows of a month as they are printed. */
function dongCuaThang(month: SettledMonth | undefined): MonthRow[] {
  const own = Object.entries(month?.them ?? {}).sort(([a], [b]) => (a < b ? -1 : 1))
  return SEC.flatMap((section) =>
    section.g.flatMap(([group]) => [
      ...MATERIALS.filter(({ s, g }) => s === section.k && g === group).map(({ id, s, g, t, dv }) => ({
        id,
        s,
        g,
        t,
        dv,
      })),
      ...own
        .filter(([, { s, g }]) => s === section.k && (g || SEC_G0[s]) === group)
        .map(([id, { s, t, dv }]) => ({ id, s, g: group, t: t || id, dv: dv ?? '', them: true })),
    ]),
  )
}

/** Difference and percentage of what was used against the norm. */
export function soSanh(tt: number | null, dm: number | null): { cl: number | null; pt: number | null } {
  if (tt === null || dm === null) return { cl: null, pt: null }
  return { cl: round(tt - dm, 4), pt: dm ? (tt / dm) * 100 : null }
}

export interface SettlementRow extends MonthRow {
  tt: number | null
  dm: number | null
  dmNguon: NormSource
  cl: number | null
  pt: number | null
  lkTT: number | null
  lkDM: number | null
  lkCL: number | null
  lkPT: number | null
}

/** `thangs`: the months of the year that have a record. */
export function bangQT(thangs: Months, monthNo: number, ch: MaterialNorms): SettlementRow[] {
  const past = Array.from({ length: monthNo }, (_, at) => thangs[at + 1]).filter((month) => !!month)
  return dongCuaThang(thangs[monthNo]).map((row) => {
    const tt = readFigure(thangs[monthNo]?.tt?.[row.id])
    const { v: dm, nguon: dmNguon } = dmHieuLuc(row.id, thangs[monthNo], ch)
    const used = past.map((month) => readFigure(month.tt?.[row.id]))
    const allowed = past.map((month) => dmHieuLuc(row.id, month, ch).v)
    const any = [...used, ...allowed].some((value) => value !== null)
    const [lkTT, lkDM] = any ? [round(sum(used), 3), round(sum(allowed), 3)] : [null, null]
    const { cl: lkCL, pt: lkPT } = soSanh(lkTT, lkDM)
    return { ...row, tt, dm, dmNguon, ...soSanh(tt, dm), lkTT, lkDM, lkCL, lkPT }
  })
}

export const isOver = (difference: number | null | undefined, norm: number | null | undefined) =>
  (difference ?? 0) > 0.0005 && !!norm

/** The month that is settled now: the last one until the 15th. */
export function monthInWork(today: string): { nam: number; thang: number } {
  const [nam = 0, month = 1, day = 1] = today.split('-').map(Number)
  if (day > 15) return { nam, thang: month }
  return month === 1 ? { nam: nam - 1, thang: 12 } : { nam, thang: month - 1 }
}
