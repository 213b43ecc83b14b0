// The shift report of a day as an Excel sheet.
import { type StyledColumn, saveStyled, styledBook } from '#diemdanh/watch/styled-sheet'
import type { ShiftReport, ShiftRow } from '#records/guards'
import { showDay, showDayTime, thisMoment, timeOf } from '#utils/dates'
import { round } from '#utils/numbers'

/**
 * Spread into a column, this tints counts above 0 and leaves zeros plain. Number() is there
 * because a cell's value may also be text.
 */
const alarm = {
  fill: (value: string | number) => (Number(value) > 0 ? 'FEE2E2' : ''),
  ink: (value: string | number) => (Number(value) > 0 ? 'B91C1C' : ''),
}
/**
 * A time of 0 means none and gives a blank cell, not the clock time of the epoch.
 */
const clock = (time: number) => (time ? timeOf(time) : '')

/**
 * Each value function gets the row and its index, from which the running number counts from 1.
 * Distances come in metres: 12340 is written as 12.3.
 */
const columns: readonly StyledColumn<ShiftRow>[] = [
  { title: 'STT', width: 6, value: (_, at) => at + 1 },
  { title: 'Bảo vệ', width: 26, left: true, value: ({ name }) => name },
  { title: 'Đơn vị', width: 24, left: true, value: ({ dept }) => dept },
  { title: 'Vào ca', width: 9, value: ({ first }) => clock(first) },
  { title: 'Ra ca', width: 9, value: ({ last }) => clock(last) },
  { title: 'Quãng đường (km)', width: 12, value: ({ m }) => round(m / 1000, 1) },
  { title: 'Tắt GPS (lần)', width: 10, value: ({ gpsOff }) => gpsOff, ...alarm },
  { title: 'Lý do tắt GPS', width: 36, left: true, wrap: true, value: ({ lyDo }) => [...new Set(lyDo)].join('; ') },
  { title: 'Mất tín hiệu (lần)', width: 11, value: ({ lost }) => lost, ...alarm },
  { title: 'App bị đóng (lần)', width: 11, value: ({ restart }) => restart },
  { title: 'Giới hạn pin (lần)', width: 11, value: ({ batt }) => batt },
]

/**
 * Builds the arguments for the book without saving anything, and the moment can be passed in.
 * satisfies checks them against styledBook yet keeps the tuple type, which saveShifts needs to
 * spread them.
 */
export function shiftSheet({ date, chuaApp, rows }: ShiftReport, now = thisMoment()) {
  const without = chuaApp ? ` · ${chuaApp} bảo vệ chưa dùng app ca trực` : ''
  const head = [`BÁO CÁO CA TRỰC BẢO VỆ NGÀY ${showDay(date)}`, `Xuất lúc ${showDayTime(now)}${without}`] as const
  return ['Ca truc', head, columns, rows] satisfies Parameters<typeof styledBook<ShiftRow>>
}

/**
 * The file is named after the report's own date, so name and contents agree whatever day is chosen
 * on the page.
 */
export const saveShifts = (report: ShiftReport) =>
  saveStyled(`Bao-cao-ca-truc-${report.date}.xlsx`, ...shiftSheet(report))
