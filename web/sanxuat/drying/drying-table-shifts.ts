// The shifts beside the times of a drying table, and whose times the signed-in person may change.
import { redraw } from '#components/screens'
import { SxPerm } from '#sanxuat/perm'
import { shiftOfTime, shiftsNow, userShift } from '#sanxuat/shifts/shift-plans'
import { shiftChip } from '#sanxuat/processing/entry-table'
import { processing } from '#sanxuat/processing/processing-state'
import { absoluteMinutes, minutesOf } from '#utils/dates'
import { me } from '#utils/me'

export interface TimeChip {
  id: string
  line: string
  time: string
  /** Absolute; null where the day of the time is not known. */
  minute: number | null
  kind: 'vào' | 'ra'
}

export function timeChip({ id, line, time, minute, kind }: TimeChip) {
  if (minutesOf(time) === null || !shiftsNow(line, processing.date)) return shiftChip({ id, code: undefined })
  const shift = shiftOfTime(line, time, minute, processing.date)
  return shiftChip({ id, code: shift?.code ?? null, crew: shift?.crew, reason: `Giờ ${kind} lò ngoài lịch ca` })
}

// ---- the person's own shift

/** Undefined until it is known: then nobody changes what a shift has entered. Null: everything may be changed. */
let mine: { user: string; code: string | null } | undefined
let unread = false

export const shiftUnread = () => unread

export async function loadMyShift(): Promise<string | null | undefined> {
  const user = me.id
  if (mine?.user === user) return mine.code
  try {
    mine = { user, code: SxPerm.isAdmin() ? null : await userShift() }
    unread = false
  } catch (error) {
    console.warn('[ca của bạn]', error)
    mine = undefined
    unread = true
  }
  redraw()
  return mine?.code
}

/** The shift beside a stored time when it is another than the person's own; '' when the time may be changed. */
export function lockedBy(line: string, stored: string | null | undefined, day?: string): string {
  if (minutesOf(stored) === null || mine?.code === null) return ''
  const code = shiftOfTime(line, stored!, absoluteMinutes(day ?? '', stored!), processing.date)?.code ?? ''
  if (!mine) return code || 'khác'
  return code && code !== mine.code ? code : ''
}

export const lockText = (code: string) =>
  mine
    ? `Dữ liệu ca ${code} — chỉ ca đó (hoặc admin) mới sửa được`
    : 'Chưa xác định được ca của bạn nên chưa sửa được giờ đã ghi'
