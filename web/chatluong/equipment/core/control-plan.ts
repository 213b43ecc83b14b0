// When the laboratory's devices are calibrated, verified, checked and maintained. Every due date is counted from the
// milestone itself, never from an earlier result: the 31st comes back after a short month.
import type {
  ControlPlan,
  DeviceRecord,
  DeviceWork,
  LabDevice,
  PlanEntry,
  PlannedWork,
} from '#records/laboratory-devices'
import { daysBetween, isDay, showDay, showMonth } from '#utils/dates'
import { congThang } from '#chatluong/frame/core/month-rule'

export interface Work {
  ma: DeviceWork
  ten: string
  tat: string
  /** Planned by month, not by day. */
  theoThang?: boolean
  /** Reckoned from the main work, never stored. */
  tuTinh?: boolean
}

export const TB_VIEC: readonly Work[] = [
  { ma: 'hieuchuan', ten: 'Hiệu chuẩn', tat: 'HC' },
  { ma: 'kiemdinh', ten: 'Kiểm định', tat: 'KĐ' },
  { ma: 'kiemtra', ten: 'Kiểm tra nội bộ', tat: 'KT' },
  { ma: 'gkhc', ten: 'Kiểm tra giữa kỳ hiệu chuẩn', tat: 'GKHC', theoThang: true, tuTinh: true },
  { ma: 'baotri', ten: 'Bảo trì', tat: 'BT', theoThang: true },
]
const mainWorks = ['hieuchuan', 'kiemdinh'] as const
export type MainWork = (typeof mainWorks)[number]
export const isMain = (work: string): work is MainWork => (mainWorks as readonly string[]).includes(work)
/** What stands beside calibration or verification. */
export const TB_VIEC_PHU = TB_VIEC.filter(({ ma }) => !isMain(ma))

/** The plan by which a device is controlled, also of one from before plans existed: every reader goes through it. */
export function controlPlanOf(
  device?: Pick<LabDevice, 'plan' | 'calibDate' | 'cycleMonths' | 'controlType'>,
): ControlPlan {
  const { plan, calibDate, cycleMonths, controlType } = device ?? {}
  if (plan && Object.keys(plan).length) return plan
  if (!calibDate && !((cycleMonths ?? 0) > 0)) return {}
  return { [controlType === 'kiemdinh' ? 'kiemdinh' : 'hieuchuan']: { chuKy: cycleMonths ?? 0, moc: calibDate ?? '' } }
}

/** Calibration, else verification. */
export function mainOf(plan: ControlPlan): (PlanEntry & { ma: MainWork }) | undefined {
  const code = mainWorks.find((work) => plan[work])
  return code && { ma: code, ...plan[code]! }
}

/** The fields of a device that follow the main work of its plan. */
export function followingPlan(plan: ControlPlan) {
  const { ma = '', chuKy = 0, moc = '' } = mainOf(plan) ?? {}
  return {
    cycleMonths: chuKy || null,
    calibDate: moc,
    nextCalibDate: chuKy > 0 ? congThang(milestoneDay(moc), chuKy) : '',
    controlType: ma,
  } satisfies Partial<LabDevice>
}

/** A month stands for its first day. */
export const milestoneDay = (start = '') => (/^\d{4}-\d{2}$/.test(start) ? `${start}-01` : start)

const monthNumber = (day: string) => +day.slice(0, 4) * 12 + +day.slice(5, 7)
const isCycle = (months: number) => Number.isInteger(months) && months >= 1

/** A milestone further back than so many cycles is a slip of the pen. */
const MOST_CYCLES = 400

/** Month → day on which the work falls due in the year. The series runs backwards from the milestone, too. */
export function dueDaysInYear(start: string, months: number, year: number): Record<number, number> {
  const from = milestoneDay(start)
  const due: Record<number, number> = {}
  if (!isCycle(months) || !isDay(from)) return due
  for (let month = 1; month <= 12; month++) {
    const away = year * 12 + month - monthNumber(from)
    if (away % months === 0 && away / months <= MOST_CYCLES) due[month] = +congThang(from, away).slice(8)
  }
  return due
}

export interface WorkYear {
  /** The months in which it falls due, ascending. */
  thang: number[]
  /** Months. */
  chuKy: number
  /** Month → day. */
  ngay: Record<number, number>
}
const workYear = (ngay: Record<number, number>, chuKy: number): WorkYear => ({
  thang: Object.keys(ngay).map(Number),
  chuKy,
  ngay,
})

/** The check between two calibrations: half a cycle after each. Undefined where the cycle is too short for one. */
export function betweenCalibrations(plan: ControlPlan) {
  const { chuKy = 0, moc = '' } = mainOf(plan) ?? {}
  const from = milestoneDay(moc)
  if (!(chuKy > 1) || !isDay(from)) return undefined
  const half = Math.round(chuKy / 2)
  return { half, moc: congThang(from, half), chuKy }
}

/** What falls due on a device in a year. */
export function workInYear(device: LabDevice, year: number): Partial<Record<DeviceWork, WorkYear>> {
  const plan = controlPlanOf(device)
  const calendar: Partial<Record<DeviceWork, WorkYear>> = {}
  for (const { ma } of TB_VIEC) {
    const { chuKy, moc } = plan[ma as PlannedWork] ?? { chuKy: 0, moc: '' }
    if (chuKy > 0) calendar[ma] = workYear(dueDaysInYear(moc, chuKy, year), chuKy)
  }
  const between = betweenCalibrations(plan)
  const checks = between && workYear(dueDaysInYear(between.moc, between.chuKy, year), between.half)
  if (checks?.thang.length) calendar.gkhc = checks
  return calendar
}

/** "Tháng 4, 10" or "10/03 · 10/09" of this year, and what people read more softly behind it. */
export function dueText(start: string, months: number, byMonth: boolean, year: number): [when: string, more: string] {
  const from = milestoneDay(start)
  if (!isDay(from) || !isCycle(months)) return ['—', '']
  const due = Object.entries(dueDaysInYear(start, months, year))
  if (due.length) {
    const two = (number: number | string) => String(number).padStart(2, '0')
    const when = byMonth
      ? `Tháng ${due.map(([month]) => month).join(', ')}`
      : due.map(([month, day]) => `${two(day)}/${two(month)}`).join(' · ')
    return [when, ` · ${year}${due.length > 1 ? ` (${due.length} đợt)` : ''}`]
  }
  const away = Math.ceil((year * 12 + 13 - monthNumber(from)) / months) * months
  const next = congThang(from, away)
  return ['', `kế tiếp ${byMonth ? monthText(next) : showDay(next)}`]
}

/** "Tháng 3/2026" */
export const monthText = (day: string) => showMonth(day.slice(0, 7))

// ---- the plan as the certificates give it

/** Certificates of so many days belong to one occasion: a device that measures several quantities gets one for each. */
const ONE_OCCASION = 60
const DAYS_OF_A_MONTH = 30.44

/** Whole months between a certificate and the day on which it is due again. */
export const cycleOf = (from: string, due: string) => Math.max(1, Math.round(daysBetween(from, due) / DAYS_OF_A_MONTH))

const byDay = (a: DeviceRecord, b: DeviceRecord) => (a.ngay < b.ngay ? -1 : a.ngay > b.ngay ? 1 : 0)
/** The latest record of a kind, by its date. */
export const latestOf = (records: readonly DeviceRecord[], ...kinds: string[]) =>
  records
    .filter(({ loai, ngay }) => kinds.includes(loai) && ngay)
    .sort(byDay)
    .pop()

const ofOccasion = (records: readonly DeviceRecord[], { loai, ngay: last }: DeviceRecord) =>
  records.filter((one) => one.loai === loai && one.ngay && daysBetween(one.ngay, last) <= ONE_OCCASION)

const FAILED = 'Không đạt'
/** Of each quantity the latest word holds. */
const someFailed = (records: readonly DeviceRecord[]) =>
  [...new Map([...records].sort(byDay).map((one) => [one.unit?.trim() ?? '', one])).values()].some(
    ({ ketQua }) => ketQua === FAILED,
  )

const isOwnCheck = ({ loai }: DeviceRecord) => loai === 'kiemtra' || loai === 'gkhc'
/**
 * Did the laboratory's own checks find the device unfit? A later check makes up for it, and a calibration. `since`: the last
 * one, also where its certificate has not come yet.
 */
export const failsChecks = (
  records: readonly DeviceRecord[],
  since = latestOf(records, ...mainWorks)?.ngay ?? '',
): boolean => someFailed(records.filter((one) => isOwnCheck(one) && one.ngay >= since && one.ketQua))

/**
 * Does one of the latest certificates say that the device failed, or a check after them? A later certificate of the same
 * quantity makes up for it; the laboratory's own check does not.
 */
export function hasFailed(records: readonly DeviceRecord[]) {
  const latest = latestOf(records, ...mainWorks)
  return (!!latest && someFailed(ofOccasion(records, latest))) || failsChecks(records)
}

/** The main work of a device by its certificates; the other works stay. To be written to the device as it is. */
export function planFromRecords(device: LabDevice, records: readonly DeviceRecord[]) {
  const { hieuchuan, kiemdinh, ...others } = controlPlanOf(device)
  const latest = latestOf(records, ...mainWorks)
  if (!latest) return { plan: others, ...followingPlan({}) }
  const work = latest.loai as MainWork
  // One that the device failed, before its repair, says nothing about how long the later one holds.
  const due = ofOccasion(records, latest)
    .filter((one) => one === latest || one.ketQua !== FAILED)
    .map(({ hanKeTiep }) => hanKeTiep)
    .filter((day): day is string => !!day)
    .sort()[0]
  const chuKy = due ? cycleOf(latest.ngay, due) : ({ hieuchuan, kiemdinh }[work]?.chuKy ?? 0)
  const plan: ControlPlan = { ...others, [work]: { chuKy, moc: latest.ngay } }
  const following = followingPlan(plan)
  return { plan, ...following, nextCalibDate: due ?? following.nextCalibDate }
}
