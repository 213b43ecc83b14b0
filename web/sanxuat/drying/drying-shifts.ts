// The shifts in which trolleys enter and leave the oven, by the plan of the oven's line; and who may work on a line.
import { redraw } from '#components/screens'
import type { TrolleyShift } from '#records/line-records'
import type { ShiftName } from '#records/production-stages'
import { stageShifts } from '#sanxuat/drying/core/oven-run'
import { isPlanned, scheduleEnd } from '#sanxuat/shifts/core/shifts'
import { SxPerm } from '#sanxuat/perm'
import { knownShifts, userShift } from '#sanxuat/shifts/shift-plans'
import { SanxuatStages } from '#sanxuat/stages'
import { openedSheet } from '#sanxuat/processing/form-rows'
import { fieldText } from '#sanxuat/processing/form-state'
import { minutesOf, showMinutes } from '#utils/dates'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { Permissions } from '#utils/account/permissions'
import { daysOf, type DryingRow, isFromOvernight, ovenId, dryingRows } from './drying-sheet'
import { loadFormPlans, formPlans, getScheduleForOven, plansLoaded, shiftInForm } from '#sanxuat/lines/form-plans'

const factory = () => modules.currentFactory ?? ''

let unread = false

/** For the day in the form; when it could not be read, the next time that is entered tries again. */
export async function resolveTrolleyShifts() {
  const day = fieldText('lineRecordProductionDate')
  if (!day || plansLoaded(day)) return
  try {
    await loadFormPlans(day)
    unread = false
    resolveAllShifts()
  } catch (error) {
    console.warn('[lịch ca]', error)
    unread = true
  }
  await checkAccess()
}

export const hasNextDayPlan = () => Object.values(formPlans.next).some(({ length }) => length)

// ---- the shifts of a trolley

type Direction = 'in' | 'out'

/**
 * Finds the shift of a time. An exit outside every shift that was just typed or reckoned is refused: it is emptied, and
 * the reason given back. What was stored stays, whatever the plan says now.
 */
export function resolveShift(row: DryingRow, direction: Direction, entered = false): string {
  const isEntry = direction === 'in'
  const [time, field] = isEntry ? ([row.timeIn, 'shiftIn'] as const) : ([row.timeOut, 'shiftOut'] as const)
  if (minutesOf(time) === null) return ''
  if (isEntry && row.overnight && row.shiftIn) return ''
  const found = shiftInForm(ovenId(), time, daysOf(row)[isEntry ? 'dateIn' : 'dateOut'])
  const plan = getScheduleForOven(ovenId())
  if (!found && !plan?.length) {
    void resolveTrolleyShifts()
    return ''
  }
  if (found || isEntry || entered) row.choosing = undefined
  if (!found && !isEntry && entered) {
    const end = scheduleEnd(plan)
    row.timeOut = ''
    row.shiftOut = null
    row.refused = true
    setTimeout(() => {
      row.refused = false
      redraw()
    }, 3000)
    return `Giờ ra lò ${time} nằm ngoài lịch ca sản xuất${end === null ? '' : ` (ca cuối kết thúc lúc ${showMinutes(end)})`}`
  }
  const fromNextDay = !isEntry && row.overnight && !isFromOvernight()
  if (found) row[field] = { code: found.code, name: found.name, resolved: true, ...(fromNextDay && { fromNextDay }) }
  else if (entered) row[field] = null
  return ''
}

/** After another plan was loaded. Shifts that were chosen by hand stay. */
function resolveAllShifts() {
  for (const row of dryingRows())
    for (const direction of ['in', 'out'] as const) {
      const shift = direction === 'in' ? row.shiftIn : row.shiftOut
      if (!shift || shift.resolved) resolveShift(row, direction)
    }
}

export function chooseShift(row: DryingRow, field: 'shiftIn' | 'shiftOut', code: string) {
  const shift = knownShifts().find((one) => one.code === code)
  row[field] = shift ? ({ code: shift.code, name: shift.name } satisfies TrolleyShift) : null
  row.choosing = undefined
}

/** The shifts of the whole stage: of the first trolley in, and of the last one out. */
export function shiftsOfDrying(): { shiftIn?: ShiftName | null; shiftOut?: ShiftName | null } {
  if (!dryingRows().length) return {}
  const codes = stageShifts(dryingRows(), fieldText('ovenStartTime'))
  const named = (code: string) => {
    const shift = knownShifts().find((one) => one.code === code)
    return shift ? { code: shift.code, name: shift.name } : null
  }
  return { shiftIn: named(codes.in), shiftOut: named(codes.out) }
}

// ---- who may work on the record

export interface DryingAccess {
  allowed: boolean
  shiftCode: string | null
  allowedDCLines: string[]
  /** "admin", "shift", or why not. */
  reason: string
}

/** The lines on which a shift is planned on the day in the form. */
function getUserAllowedDCLines(shift: string | null): string[] {
  const plans = formPlans.day
  if (!shift || !plans) return []
  const works = (group: string) => plans[group]?.some((entry) => entry.code === shift && isPlanned(entry))
  return SanxuatStages.getDCLinesForFactory(factory())
    .filter(({ lineGroup }) => works(lineGroup))
    .map(({ id }) => id)
}

async function canUserAccessLineRecord(): Promise<DryingAccess> {
  const answer = (
    allowed: boolean,
    reason: string,
    shiftCode: string | null = null,
    allowedDCLines: string[] = [],
  ) => ({
    allowed,
    shiftCode,
    allowedDCLines,
    reason,
  })
  if (SxPerm.isAdmin() || Permissions.hasAnyAppRole('sanxuat', ['admin', 'supervisor'])) return answer(true, 'admin')
  let shift: string | null
  try {
    shift = await userShift()
  } catch {
    return answer(false, 'Chưa đọc được ca của bạn. Kiểm tra mạng rồi thử lại.')
  }
  if (!shift) return answer(true, 'admin')
  if (unread) return answer(false, 'Chưa đọc được lịch ca. Kiểm tra mạng rồi thử lại.', shift)
  if (!formPlans.day) return answer(false, 'Chưa có lịch ca cho ngày này. Vui lòng lưu lịch ca trước.', shift)
  const lines = getUserAllowedDCLines(shift)
  if (!lines.length) return answer(false, 'Ca của bạn không được phân công trong lịch ngày này', shift)
  return answer(true, 'shift', shift, lines)
}

let access: DryingAccess | null = null

/** Why the person may not save the drying of the record in the form; '' when nothing stands in the way. */
export async function checkAccess(): Promise<string> {
  access = await canUserAccessLineRecord()
  redraw()
  return lastRefusal()
}

/** The same as it was last found. */
export function lastRefusal(): string {
  if (!access || openedSheet.batch) return ''
  if (!access.allowed) return access.reason
  const mine = access.reason === 'admin' || access.allowedDCLines.includes(fieldText('lineRecordDCLine'))
  return mine ? '' : 'Ca của bạn không làm dây chuyền này theo lịch ngày này'
}

export const tellRefused = (refusals: readonly string[]) => {
  for (const refusal of new Set(refusals)) if (refusal) notify(refusal, 'error')
}

publish({
  _ensureScheduleThenResolveTrolleys: resolveTrolleyShifts,
  _resolveAllTrolleyShifts: resolveAllShifts,
  getUserAllowedDCLines,
  canUserAccessLineRecord,
  _deriveSayShiftFromTrolleys: shiftsOfDrying,
})
