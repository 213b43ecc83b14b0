// The shifts beside the times of a drying table, and whose times the signed-in person may change.
//
//   await loadDryingWindows('MN1', coagulated)                 // when the table opens
//   timeChip({ id, line, anchor: coagulated, time, minute, kind: 'vào' })
//
// The table of a coagulum line uses the same: its shifts go by the production day.
import { redraw } from '#components/screens'
import type { ShiftEntry } from '#records/shift-schedules'
import { type DryingWindow, dryingWindows, shiftOfClock, windowDays } from '#sanxuat/drying/core/drying-windows'
import { SxPerm } from '#sanxuat/perm'
import { productionShifts, runningShift, shiftsOfLine, userShift } from '#sanxuat/shifts/shift-plans'
import { shiftChip } from '#sanxuat/processing/entry-table'
import { absoluteMinutes, minutesOf } from '#utils/dates'
import { me } from '#utils/me'
import { modules } from '#utils/modules'
import { isCoagulumLine } from '#sanxuat/stages'
import { worksCoagulum } from '#sanxuat/page'

// ---- windows

const kept = new Map<string, readonly DryingWindow[]>()
const place = (line: string, anchor: string) => `${modules.currentFactory}|${line}|${anchor}`

/** At once; undefined until they were loaded. */
export const dryingWindowsOf = (line: string, anchor: string) => kept.get(place(line, anchor))

/** A plan that cannot be read is an error, and what was known before stays. */
export async function loadDryingWindows(line: string, anchor: string): Promise<readonly DryingWindow[]> {
  if (!anchor) return []
  const mine = place(line, anchor)
  const coagulum = (line ? isCoagulumLine(line) : worksCoagulum()) ?? false
  const plans = await Promise.all(
    windowDays(anchor).map(async (day): Promise<[string, readonly ShiftEntry[]]> => {
      const shifts = await (coagulum ? productionShifts(line, day) : shiftsOfLine(line, day))
      if (!shifts) throw new Error('Chưa đọc được lịch ca.')
      return [day, shifts]
    }),
  )
  const windows = dryingWindows(anchor, new Map(plans), { coagulum })
  kept.set(mine, windows)
  return windows
}

export interface TimeChip {
  id: string
  line: string
  /** Day of coagulation behind the sheet. */
  anchor: string
  time: string
  /** Absolute; without it, or a plan of its day, the time goes by the clock. */
  minute: number | null
  kind: 'vào' | 'ra'
}

export const shiftOfTime = ({ line, anchor, time, minute }: Omit<TimeChip, 'id' | 'kind'>) =>
  runningShift(line, minute) ?? shiftOfClock(dryingWindowsOf(line, anchor) ?? [], time)

export function timeChip({ id, kind, ...of }: TimeChip) {
  const windows = dryingWindowsOf(of.line, of.anchor)
  if (minutesOf(of.time) === null || !windows) return shiftChip({ id, code: undefined })
  const window = shiftOfTime(of)
  return shiftChip({ id, code: window?.code ?? null, crew: window?.crew, reason: `Giờ ${kind} lò ngoài lịch ca` })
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
export function lockedBy(line: string, anchor: string, stored: string | null | undefined, day?: string): string {
  if (minutesOf(stored) === null || mine?.code === null) return ''
  const minute = absoluteMinutes(day ?? '', stored!)
  const code = shiftOfTime({ line, anchor, time: stored!, minute })?.code ?? ''
  if (!mine) return code || 'khác'
  return code && code !== mine.code ? code : ''
}

export const lockText = (code: string) =>
  mine
    ? `Dữ liệu ca ${code} — chỉ ca đó (hoặc admin) mới sửa được`
    : 'Chưa xác định được ca của bạn nên chưa sửa được giờ đã ghi'
