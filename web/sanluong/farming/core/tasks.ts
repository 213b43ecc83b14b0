// From templates to the tasks of a lot, and how far each task is.
import type { DiaryRow } from '#records/fertiliser'
import type { DoneReport, FarmingPlan, FarmingTask, FarmingTemplate, MonthWindow } from '#records/farming-calendar'
import type { FertiliserMinutes, WorkMinutes } from '#records/field-minutes'
import type { Lot } from '#records/lots'
import { applicationNumber } from '#sanluong/fertiliser/calculations'
import { beyondLotArea } from '#sanluong/lots/core/worked-area'
import { addDays, isDay, lastDay } from '#utils/dates'
import { round } from '#utils/numbers'
import { unaccented } from '#utils/text'

export type AcceptedBy = FertiliserMinutes | WorkMinutes

export const templateCode = ({ ma, id }: FarmingTemplate) => ma || id
export const isMilestone = ({ capDo }: FarmingTemplate) => !!capDo && capDo !== 'lo'

/** Gardens to be cut down, and those of no kind, get no work. */
export const gardenKind = ({ loaiVuon }: Pick<Lot, 'loaiVuon'>): FarmingPlan['vc'] | '' =>
  loaiVuon === 'KD' ? 'KD' : /^(KTCB|TM|TC)/.test(loaiVuon ?? '') ? 'KTCB' : ''

export const monthWindows = ({ hangThang, dot = [] }: FarmingTemplate): MonthWindow[] =>
  hangThang ? Array.from({ length: 12 }, (_, at) => ({ tu: at + 1, den: at + 1 })) : dot

type Garden = Pick<Lot, 'loaiVuon' | 'namTrong' | 'dienTich'>

/** Why a template gives this lot nothing; '' : it applies. */
export function whyNoTasks(template: FarmingTemplate, lot: Garden, year: number): string {
  const { an, apDung, tuoiTu, tuoiDen } = template
  const garden = gardenKind(lot)
  if (an) return 'ẩn'
  if (isMilestone(template)) return 'mốc'
  if (!garden) return 'loại vườn không phải KD/KTCB'
  if ((apDung === 'KD' || apDung === 'KTCB') && apDung !== garden) return `không phải vườn ${apDung}`
  if (tuoiTu || tuoiDen) {
    const planted = Number(lot.namTrong) || 0
    const age = year - planted + 1
    if (!planted) return 'thiếu năm trồng'
    if (tuoiTu && age < tuoiTu) return 'chưa tới tuổi'
    if (tuoiDen && age > tuoiDen) return 'quá tuổi'
  }
  return ''
}

export function tasksOf(template: FarmingTemplate, lot: Garden, year: number): FarmingTask[] {
  if (whyNoTasks(template, lot, year)) return []
  const kl = template.klTheo === 'dt' ? round(Number(lot.dienTich) || 0, 2) : null
  const month = (number: number) => `${year}-${String(number).padStart(2, '0')}`
  return monthWindows(template)
    .flatMap((window) => Array.from({ length: Math.max(1, Number(template.lap) || 1) }, () => window))
    .map(({ tu, den }, at) => ({
      ma: templateCode(template),
      lan: at + 1,
      tu: `${month(tu)}-01`,
      den: lastDay(month(den)),
      kl,
    }))
}

const inOrder = (a: FarmingTask, b: FarmingTask) =>
  a.tu < b.tu ? -1 : a.tu > b.tu ? 1 : a.ma < b.ma ? -1 : a.ma > b.ma ? 1 : a.lan - b.lan

export interface MergedTasks {
  viec: FarmingTask[]
  them: number
  bo: number
  giu: number
}

const isSaid = ({ baoXong, hoan }: FarmingTask) => !!(baoXong ?? hoan)
const meets = (one: FarmingTask, other: FarmingTask) => one.tu <= other.den && one.den >= other.tu

/**
 * New tasks into the plan that is there: what teams said of a task is never lost, and stays with the time in which the work
 * was done. Running numbers move as soon as a template gets an earlier month.
 */
export function mergeTasks(old: readonly FarmingTask[], fresh: readonly FarmingTask[], today: string): MergedTasks {
  const left = new Set(old)
  const known = new Map<FarmingTask, FarmingTask>()
  const count = (tasks: readonly FarmingTask[], { ma }: FarmingTask) => tasks.filter((one) => one.ma === ma).length
  const ways: ((stored: FarmingTask, task: FarmingTask) => boolean)[] = [
    (stored, task) => stored.tu === task.tu && stored.den === task.den && stored.lan === task.lan,
    (stored, task) => stored.tu === task.tu && stored.den === task.den,
    ({ baoXong }, { tu, den }) => !!baoXong && baoXong.ngay >= tu && baoXong.ngay <= den,
    meets,
    // A whole schedule was moved.
    (stored, task) => stored.lan === task.lan && (!isSaid(stored) || count(old, task) === count(fresh, task)),
  ]
  for (const isSame of ways)
    for (const task of fresh) {
      const stored = known.has(task) ? undefined : [...left].find((one) => one.ma === task.ma && isSame(one, task))
      if (!stored) continue
      known.set(task, stored)
      left.delete(stored)
    }
  const work = fresh.map((task): FarmingTask => {
    const stored = known.get(task)
    if (stored) return { ...stored, ...task }
    return task.den < today ? { ...task, truocLap: true } : task
  })
  const kept = [...left].filter(isSaid)
  for (const task of kept) {
    const taken = work.filter(({ ma }) => ma === task.ma).map(({ lan }) => lan)
    work.push(taken.includes(task.lan) ? { ...task, lan: Math.max(...taken) + 1 } : task)
  }
  const [them, bo, giu] = [fresh.length - known.size, left.size - kept.length, kept.length]
  return { viec: work.sort(inOrder), them, bo, giu }
}

// ---- accepted by minutes, done by the diary

/** Days behind a window in which minutes still accept its work. */
const LATE_DAYS = 15

/** The second application is named by the digit in the template's code. */
const applicationOf = ({ ma }: FarmingTask) => (ma.includes('2') ? 2 : 1)

function accepts(minutes: AcceptedBy, task: FarmingTask, { loaiBB, bbBenh }: FarmingTemplate) {
  if (loaiBB === 'bonphan')
    return (
      minutes.loai === 'bonphan' &&
      applicationNumber(minutes.lan) === applicationOf(task) &&
      minutes.ngay.slice(0, 4) === task.tu.slice(0, 4)
    )
  return (
    minutes.loai === 'nongvu' &&
    minutes.loaiNV === loaiBB &&
    (!bbBenh || unaccented(minutes.so?.benh) === unaccented(bbBenh)) &&
    minutes.ngay >= task.tu &&
    minutes.ngay <= addDays(task.den, LATE_DAYS)
  )
}

export type Templates = ReadonlyMap<string, FarmingTemplate>

/** The minutes of a lot on the tasks of its plan; each accepts one at most. */
export function matchAcceptances(tasks: readonly FarmingTask[], minutes: readonly AcceptedBy[], templates: Templates) {
  const free = [...minutes].sort((a, b) => (a.ngay < b.ngay ? -1 : a.ngay > b.ngay ? 1 : 0))
  const found = new Map<FarmingTask, AcceptedBy>()
  for (const task of [...tasks].sort((a, b) => (a.tu < b.tu ? -1 : a.tu > b.tu ? 1 : a.lan - b.lan))) {
    const template = templates.get(task.ma)
    const at = template?.loaiBB ? free.findIndex((one) => accepts(one, task, template)) : -1
    if (at >= 0) found.set(task, free.splice(at, 1)[0]!)
  }
  return found
}

/** The latest application that the team wrote into the fertiliser diary. */
export function doneByDiary(
  task: FarmingTask,
  template: FarmingTemplate | undefined,
  diary: readonly DiaryRow[],
): DoneReport | undefined {
  if (template?.loaiBB !== 'bonphan' && !/^cs_bon[12]/.test(task.ma)) return undefined
  const rows = diary.filter(({ lan }) => applicationNumber(lan) === applicationOf(task))
  if (!rows.length) return undefined
  const last = rows.reduce((latest, row) => (row.ngay > latest.ngay ? row : latest))
  return { ngay: last.ngay, kl: null, byName: last.createdByName || 'nhật ký Bón phân', nhatKy: true }
}

/** Counted in hectares, not in trees or metres. */
export const isByArea = (template: Pick<FarmingTemplate, 'klTheo' | 'dvt'> | null | undefined) =>
  template?.klTheo === 'dt' || /^ha$/i.test(template?.dvt ?? '')

/** What is wrong with a team's report; '' : nothing. `lotArea`: of work that is counted in hectares. */
export function reportFault({ ngay, kl }: Pick<DoneReport, 'ngay' | 'kl'>, latest: string, lotArea?: unknown): string {
  const beyond = beyondLotArea(kl, lotArea)
  if (beyond?.impossible) return beyond.text
  if (!isDay(ngay) || ngay < '2000') return 'Nhập ngày làm xong.'
  if (ngay > latest) return 'Ngày không được sau hôm nay.'
  return kl === null || (Number.isFinite(kl) && kl >= 0 && kl <= MAX_AMOUNT) ? '' : 'Khối lượng phải là số ≥ 0.'
}
/** Trees of the largest lots, metres of its fire breaks. */
const MAX_AMOUNT = 1_000_000

// ---- how far it is

export type TaskStatus = 'nt' | 'hoanthanh' | 'xong' | 'hoan' | 'truoclap' | 'quahan' | 'denhan' | 'chuaden'

export function statusOf(
  { tu, den, truocLap, hoan }: FarmingTask,
  template: FarmingTemplate | undefined,
  report: DoneReport | undefined,
  isAccepted: boolean,
  today: string,
): TaskStatus {
  if (isAccepted) return 'nt'
  if (hoan && !report?.nhatKy) return 'hoan'
  if (report) return template?.loaiBB ? 'xong' : 'hoanthanh'
  if (den < today) return truocLap ? 'truoclap' : 'quahan'
  return tu <= today ? 'denhan' : 'chuaden'
}

export interface TaskRow {
  plan: FarmingPlan
  task: FarmingTask
  template: FarmingTemplate | undefined
  minutes: AcceptedBy | undefined
  report: DoneReport | undefined
  status: TaskStatus
}

export function taskRowsOf(
  plan: FarmingPlan,
  templates: Templates,
  minutes: readonly AcceptedBy[],
  diary: readonly DiaryRow[],
  today: string,
): TaskRow[] {
  const accepted = matchAcceptances(plan.viec, minutes, templates)
  return plan.viec.map((task) => {
    const template = templates.get(task.ma)
    const report = task.baoXong ?? doneByDiary(task, template, diary)
    const own = accepted.get(task)
    return { plan, task, template, minutes: own, report, status: statusOf(task, template, report, !!own, today) }
  })
}

export type LotState = 'quahan' | 'denhan' | 'chont' | 'tot' | 'chuaden' | 'khong'

/** Of a lot with these tasks; none: it has no plan. */
export function lotState(statuses: readonly TaskStatus[] | undefined): LotState {
  const left = (statuses ?? []).filter((status) => status !== 'hoan' && status !== 'truoclap')
  const has = (...keys: TaskStatus[]) => left.some((status) => keys.includes(status))
  if (!left.length) return 'khong'
  if (has('quahan')) return 'quahan'
  if (has('denhan')) return 'denhan'
  if (has('xong')) return 'chont'
  return has('nt', 'hoanthanh') ? 'tot' : 'chuaden'
}
