// The minutes of the supervision party held against the fertiliser diary of the team.
import type { DiaryRow, FertiliserAmounts } from '#records/fertiliser'
import type { DiaryVerdict, FertiliserMinutes } from '#records/field-minutes'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { amountsByKind, applicationNumber, addAmounts } from '#sanluong/fertiliser/calculations'
import { TEN } from '#sanluong/fertiliser/constants'
import { daysBetween } from '#utils/dates'

/**
 * Holds the bags that the supervision party counted against the team's fertiliser diary, without
 * any state of its own. `doiChieu` judges one set of minutes, `doPhu` tells what share of the
 * diary's applications has minutes. Both match by lot key, application number and day, after
 * `keyOf` and `applicationNumber` have brought the two sides to one form.
 */
export type CountedBags = Pick<FertiliserMinutes, 'loKey' | 'lan' | 'ngay'> & { bao: FertiliserAmounts }
export type DiaryEntry = Pick<DiaryRow, 'loCode' | 'ngay'> & Partial<Pick<DiaryRow, 'loKey' | 'lan' | 'bao'>>

export interface Reconciliation {
  kq: DiaryVerdict
  /** Bags by the diary. */
  doi?: number[]
  /** The day of the diary's row, where it has none of the same day. */
  ngayDoi?: string
  /** What differs, in words. */
  lech?: string[]
}

/**
 * `||` and not `??`: an empty key is also replaced by the one made from the lot's code.
 */
const keyOf = ({ loKey, loCode }: DiaryEntry) => loKey || lotKeyOf(loCode)

export function doiChieu({ loKey, lan, ngay, bao }: CountedBags, diary: readonly DiaryEntry[]): Reconciliation {
  const rows = diary.filter((row) => keyOf(row) === loKey && applicationNumber(row.lan) === applicationNumber(lan))
  const sameDay = rows.filter((row) => row.ngay === ngay)
  if (!rows.length) return { kq: 'chuaghi' }
  if (!sameDay.length) {
    const far = (row: DiaryEntry) => Math.abs(daysBetween(row.ngay, ngay))
    // On a tie the row that comes first in the diary stays: for minutes of the 10th, rows of the
    // 8th and the 12th are both two days off. Needs no start value, as `rows` is not empty here.
    const nearest = rows.reduce((best, row) => (far(row) < far(best) ? row : best))
    return { kq: 'khacngay', doi: amountsByKind(nearest.bao), ngayDoi: nearest.ngay }
  }
  // Several rows of one day are one application: 10 and 5 bags of a kind count as 15.
  const counted = sameDay.reduce((sum, row) => addAmounts(sum, amountsByKind(row.bao)), [0, 0, 0, 0])
  const lech = TEN.flatMap((name, kind) =>
    bao[kind] === counted[kind] ? [] : [`${name}: GS ${bao[kind]} / đội ${counted[kind]}`],
  )
  return { kq: lech.length ? 'lech' : 'khop', doi: counted, lech }
}

export interface Coverage {
  /** Applications in the diary, and those that the party witnessed. */
  tong: number
  gs: number
  /** Percent. */
  pt: number
}

export function doPhu(minutes: readonly Omit<CountedBags, 'bao'>[], diary: readonly DiaryEntry[]): Coverage {
  const key = (lot: string, lan: unknown, day: string) => [lot, applicationNumber(lan), day].join('|')
  const seen = new Set(minutes.map(({ loKey, lan, ngay }) => key(loKey, lan, ngay)))
  // Rows of the same lot, application and day count once. Minutes without a diary row add nothing,
  // so `pt` stays within 100: 6 of 8 give 75.
  const all = [...new Set(diary.map((row) => key(keyOf(row), row.lan, row.ngay)))]
  const gs = all.filter((one) => seen.has(one)).length
  return { tong: all.length, gs, pt: all.length ? (gs / all.length) * 100 : 0 }
}
