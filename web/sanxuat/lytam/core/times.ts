// Typed times (`HH:MM`), and how long centrifuges ran and were cleaned.
import type { EnteredAmount, MachineRun } from '#records/latex-workbook'

/** "6", "6h30", "630", "06.30" → `HH:MM`; '' for what is no time. */
export function gioChuan(typed: unknown): string {
  const text = String(typed ?? '')
    .toLowerCase()
    .replace(/\s/g, '')
  const [, hours, minutes = ''] = /^(\d{1,2})(?:[:h.](\d{0,2}))?$/.exec(text) ?? /^(\d{1,2})(\d{2})$/.exec(text) ?? []
  if (!hours || +hours > 23 || +minutes > 59) return ''
  return `${hours.padStart(2, '0')}:${minutes.padStart(2, '0')}`
}

/** Minutes since midnight; null for what is no time. */
function phutTuGio(time: string | null | undefined): EnteredAmount {
  const [hours, minutes] = gioChuan(time).split(':').map(Number)
  return minutes === undefined ? null : hours! * 60 + minutes
}

/** A duration: 390 → "6 giờ 30". */
export function gioTuPhut(minutes: EnteredAmount | undefined): string {
  if (minutes === null || minutes === undefined) return ''
  const whole = Math.round(minutes)
  return `${Math.floor(whole / 60)} giờ ${String(whole % 60).padStart(2, '0')}`
}

const HALF_DAY = 720
const DAY = 1440

/** Minutes from start to end, over midnight where the end comes earlier; null while the machine runs. */
export function cycleLength({ bd, kt }: MachineRun): EnteredAmount {
  const [from, to] = [phutTuGio(bd), phutTuGio(kt)]
  return from === null || to === null ? null : (to - from + DAY) % DAY
}

/** A centrifuge is cleaned every 2 to 4 hours: so long a cycle is a slip of the pen, and counts for nothing. */
export const isCycleSlip = (cycle: MachineRun) => (cycleLength(cycle) ?? 0) > HALF_DAY

/** A machine runs one cycle at a time: this one begins before the one above it has ended. */
export function beginsTooEarly(cycle: MachineRun, above?: MachineRun) {
  const [from, start] = [phutTuGio(cycle.bd), phutTuGio(above?.bd)]
  if (!above || from === null || start === null || isCycleSlip(above)) return false
  return (from - start + DAY) % DAY < (cycleLength(above) ?? 0)
}

/** Minutes of work (hd) and of cleaning stops between the cycles (vs); n cycles that have ended. */
export function tongMay(cycles: readonly MachineRun[] | null | undefined) {
  const total = { hd: 0, vs: 0, n: 0 }
  let offset = 0
  let last: number | undefined
  for (const cycle of cycles ?? []) {
    const [from, to] = [phutTuGio(cycle.bd), phutTuGio(cycle.kt)]
    if (from === null || to === null || isCycleSlip(cycle)) continue
    let start = from + offset
    if (last !== undefined && last - start > HALF_DAY) {
      offset += DAY
      start += DAY
    }
    let end = to + offset
    while (end < start) {
      end += DAY
      offset += DAY
    }
    if (last !== undefined && start > last) total.vs += start - last
    total.hd += end - start
    total.n++
    last = end
  }
  return total
}
