// What the form of fertiliser minutes asks before they are stored, and how the minutes say it.
import type { DiaryVerdict } from '#records/field-minutes'
import { FERTILISER_LETTERS } from '#sanluong/fertiliser/constants'
import { isDay } from '#utils/dates'

export interface FertiliserEntries {
  team: string
  /** Lot key. */
  lot: string
  lan: '' | '1' | '2'
  ngay: string
  /** As typed. */
  bao: readonly string[]
}

/** Nothing typed is nothing counted; NaN for what is no number. */
export const bagsOf = (bags: readonly string[]) => bags.map((text) => Number(text.trim().replace(',', '.')))

/** Why these minutes cannot be sent; '' : they can. */
export function minutesFault({ team, lot, lan, ngay, bao }: FertiliserEntries, year: number, today: string): string {
  const counts = bagsOf(bao)
  if (!team) return 'Chọn đội sản xuất.'
  if (!lot) return 'Chọn tên lô.'
  if (!lan) return 'Chọn lần bón.'
  if (!isDay(ngay)) return 'Nhập ngày bón.'
  if (ngay > today) return 'Ngày bón không được sau hôm nay.'
  if (!ngay.startsWith(String(year))) return `Ngày bón phải thuộc năm ${year}.`
  if (counts.some((count) => !Number.isInteger(count) || count < 0))
    return 'Số bao phải là số nguyên ≥ 0 (nhập 0 nếu không có).'
  return counts.some((count) => count > 0) ? '' : 'Nhập số bao phân giám sát được.'
}

export const minutesSummary = (lan: number, bags: readonly number[], remarks = '') => {
  const counts = FERTILISER_LETTERS.map((name, kind) => `${name} ${bags[kind]}`).join(', ')
  return `Giám sát bón phân lần ${lan}: ${counts} bao${remarks && `. ${remarks}`}`
}

/** The sign in front is the status sign's own on the screen. */
export const DIARY_VERDICTS: Record<DiaryVerdict, { label: string; look: string }> = {
  khop: { label: '✓ Khớp nhật ký đội', look: 'k-st ok' },
  lech: { label: '✕ Lệch số bao', look: 'k-st bad' },
  khacngay: { label: '▲ Đội ghi ngày khác', look: 'k-st warn' },
  chuaghi: { label: '● Đội chưa ghi', look: 'k-st info' },
}
export const withoutSign = (label: string) => label.replace(/^[^\p{L}\p{N}]+/u, '')
