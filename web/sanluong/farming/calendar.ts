// `SanluongNongVu`: the farming calendar of a year: its records as they were read, who may report what, and how a task is
// changed. Screens and outputs add their operations.
import { nameOfPerson } from '#records/personnel'
import { me } from '#utils/me'
import { missingParts } from '#utils/reason'
import { redraw } from '#components/screens'
import { type DiaryRow, FERTILISER_DIARY } from '#records/fertiliser'
import { FARMING_PLANS, FARMING_TEMPLATES, type FarmingPlan, type FarmingTemplate } from '#records/farming-calendar'
import type { FertiliserMinutes, WorkMinutes } from '#records/field-minutes'
import { GARDEN_VISITS } from '#records/lot-visits'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { currentLotKey, keysOfLot } from '#sanluong/lots/lot-codes'
import { myTeams, myPoints } from '#sanluong/rights'
import { showDay, thisMoment, today, thisYear } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { collection, db } from '#utils/db'
import { hasKeptReading, lastRead, readNextYear, HALF_DAY } from '#utils/lists/last-read'
import { fieldFile, later, publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { keepPresent } from '#utils/page/present'
import { mapInSlices } from '#utils/page/slices'
import { compareText } from '#utils/text'
import { readMany, type Conditions } from '#utils/lists/whole-collection'
import { templateCode, taskRowsOf, type TaskRow, type TaskStatus, type Templates } from './core/tasks'
import { putAnswer, taskEntry, type TaskReport } from './task-entry'

export const farmingYear = {
  nam: thisYear(),
  templates: [] as FarmingTemplate[],
  plans: [] as FarmingPlan[],
  minutes: [] as (FertiliserMinutes | WorkMinutes)[],
  diary: [] as DiaryRow[],
  loaded: false,
  loading: false,
  /** What could not be read. */
  problem: '',
  /** ms; the device's last reading of that time, for the server did not answer. */
  asOf: undefined as number | undefined,
}
export type CalendarView = 'lich' | 'viec' | 'mau'
export const calendarView = { view: 'lich' as CalendarView, doi: '', to: '' }
/** Of the tasks by lot. */
export const taskFilter = { ma: '', month: '', status: '' as TaskStatus | 'canlam' | '', text: '' }
/** The address names a view. */
let isPlaced = false
export const chooseView = (view: CalendarView) => ((isPlaced = true), (calendarView.view = view))

// ---- reading

let asked = 0
let version = 0
const changed = () => {
  version++
  redraw()
}

/** The records of a year, of all lots or of one; `problem` says what could not be read. */
async function readYear(year: number, lotKey?: string) {
  const missing = missingParts()
  let refused = false
  const ofLot: Conditions = lotKey ? [['loKey', 'in', keysOfLot(lotKey)]] : []
  const inYear: Conditions = [['ngay', '>=', `${year}-01-01`], ['ngay', '<=', `${year}-12-31`], ...ofLot]
  const read = async <Row extends { id: string }>(name: string, label: string, conditions: Conditions = []) => {
    try {
      const found = await readMany<Omit<Row, 'id'>>(collection(db, name), conditions)
      return found.map(({ id, data }) => ({ ...data, id }) as Row)
    } catch (error) {
      console.warn(`[nông vụ] ${label}:`, error)
      missing.add(label, error)
      refused ||= (error as { code?: string }).code === 'permission-denied'
      return []
    }
  }
  const [templates, plans, work, fertiliser, diary] = await Promise.all([
    read<FarmingTemplate>(FARMING_TEMPLATES, 'danh mục việc'),
    read<FarmingPlan>(FARMING_PLANS, 'kế hoạch', [['nam', '==', year], ...ofLot]),
    read<WorkMinutes>(GARDEN_VISITS, 'biên bản giám sát', [['loai', '==', 'nongvu'], ...inYear]),
    read<FertiliserMinutes>(GARDEN_VISITS, 'biên bản giám sát', [['loai', '==', 'bonphan'], ...inYear]),
    read<DiaryRow>(FERTILISER_DIARY, 'nhật ký bón phân', [['nam', '==', year], ...ofLot]),
  ])
  return {
    templates: templates.sort(
      (a, b) => (Number(a.thuTu) || 0) - (Number(b.thuTu) || 0) || (templateCode(a) < templateCode(b) ? -1 : 1),
    ),
    plans: plans.map((plan) => ({ ...plan, viec: plan.viec ?? [] })),
    minutes: [...work, ...fertiliser],
    diary,
    problem: missing.text(),
    refused,
  }
}

/** True when what was read is what is shown: the year may have changed meanwhile. */
export async function loadFarmingYear(inYear = farmingYear.nam): Promise<boolean> {
  const mine = ++asked
  if (inYear !== farmingYear.nam || farmingYear.problem) farmingYear.loaded = false // what was missing is not "none"
  Object.assign(farmingYear, { nam: inYear, loading: true, problem: '' })
  redraw()
  const waiting = await taskEntry.waiting()
  await lastRead(
    `nongvu/${inYear}`,
    () => readYear(inYear),
    async ({ refused: _refused, ...year }, asOf) => {
      if (mine !== asked) return
      showSaid(waiting, year.plans)
      const day = today()
      const { templates, rowsOfPlan } = reckoner(year, day)
      const rows = (await mapInSlices(year.plans, rowsOfPlan)).flat() // some twenty thousand tasks
      if (mine !== asked) return
      Object.assign(farmingYear, { ...year, asOf, loaded: true, loading: false })
      kept = { version: ++version, day, templates, rows }
      redraw()
    },
  )
  return mine === asked
}
keepPresent(farmingYear, 'nam', thisYear, {
  read() {
    const isOpen = farmingYear.loaded || farmingYear.loading
    farmingYear.loaded = false
    return isOpen && loadFarmingYear()
  },
})
/** For who works in the garden: the year lies on the device before the network is gone. */
export async function prepare() {
  if (me.may('garden.edit') || !(myTeams().length || myPoints().length)) return
  if (!(await hasKeptReading(`nongvu/${thisYear()}`, HALF_DAY))) await loadFarmingYear(thisYear())
  await readNextYear('nongvu', readYear)
}
onChanged('outbox', ({ refused }) => refused && farmingYear.loaded && loadFarmingYear())
/** For the map, which takes what is there, unless some of it is missing. */
export const loadFarmingOnce = async () => (farmingYear.loaded && !farmingYear.problem) || (await loadFarmingYear())

// ---- the rows of the year

const keyOf = ({ loKey, loCode }: { loKey?: string; loCode: string }) => currentLotKey(loKey || lotKeyOf(loCode))
function byLot<Row extends { loKey?: string; loCode: string }>(rows: readonly Row[]) {
  const lots = new Map<string, Row[]>()
  for (const row of rows) {
    const own = lots.get(keyOf(row))
    if (own) own.push(row)
    else lots.set(keyOf(row), [row])
  }
  return lots
}

type Year = Pick<typeof farmingYear, 'templates' | 'plans' | 'minutes' | 'diary'>
function reckoner(year: Year, day: string) {
  const templates: Templates = new Map(year.templates.map((template) => [templateCode(template), template]))
  const [minutes, diary] = [byLot<FertiliserMinutes | WorkMinutes>(year.minutes), byLot(year.diary)]
  const rowsOfPlan = (plan: FarmingPlan) =>
    taskRowsOf(plan, templates, minutes.get(keyOf(plan)) ?? [], diary.get(keyOf(plan)) ?? [], day)
  return { templates, rowsOfPlan }
}

let kept: { version: number; day: string; rows: TaskRow[]; templates: Templates } | undefined
function reckoned() {
  const day = today()
  if (kept?.version === version && kept.day === day) return kept
  const { templates, rowsOfPlan } = reckoner(farmingYear, day)
  return (kept = { version, day, templates, rows: farmingYear.plans.flatMap(rowsOfPlan) })
}
export const templateOf = (code: string) => reckoned().templates.get(code)

interface LotYear {
  nam: number
  tasks: TaskRow[]
  minutes: (FertiliserMinutes | WorkMinutes)[]
}
/**
 * A lot's tasks and minutes for its dossier, which does not wait for those of all lots. Fails where they are not read.
 * `afresh`: as the server has them now.
 */
export async function readLotYear(ofKey: string, afresh = false): Promise<LotYear> {
  const lotKey = currentLotKey(ofKey)
  const { nam } = farmingYear
  const isHeld = farmingYear.loaded && !farmingYear.problem && !afresh
  const year = isHeld ? farmingYear : await readYear(nam, lotKey)
  // Without a network the device may still have the whole year.
  if (year.problem && !afresh && !isHeld && (await loadFarmingYear()) && !farmingYear.problem)
    return readLotYear(lotKey)
  if (year.problem) throw new Error(year.problem)
  const all = isHeld ? taskRows(false) : year.plans.flatMap(reckoner(year, today()).rowsOfPlan)
  return {
    nam,
    tasks: all.filter(({ plan }) => keyOf(plan) === lotKey).sort((a, b) => compareText(a.task.tu, b.task.tu)),
    minutes: year.minutes.filter((one) => keyOf(one) === lotKey).sort((a, b) => compareText(b.ngay, a.ngay)),
  }
}

/** Every task of every lot; `here`: of the chosen team and point. */
export const taskRows = (here = true) =>
  reckoned().rows.filter(
    ({ plan }) =>
      !here ||
      ((!calendarView.doi || plan.idphongban === calendarView.doi) &&
        (!calendarView.to || plan.idbophan === calendarView.to)),
  )

export const nameOf = ({ template, task }: Pick<TaskRow, 'template' | 'task'>) => template?.ten || task.ma

// ---- rights and writing

export const mayReportTask = ({ idphongban, idbophan }: FarmingPlan) =>
  me.writes &&
  (me.may('garden.edit') || myTeams().includes(idphongban) || (!!idbophan && myPoints().includes(idbophan)))

export function authorStamp() {
  const user = me.record
  return { updatedAt: thisMoment().toISOString(), updatedBy: user?.id ?? null, updatedByName: nameOfPerson(user) }
}

/** Shows what was said here, also while it waits. */
function showSaid(reports: readonly TaskReport[], plans = farmingYear.plans) {
  for (const { planId, ma, lan, tu, ...said } of reports) {
    const task = plans
      .find(({ id }) => id === planId)
      ?.viec.find((one) => one.ma === ma && one.lan === lan && (!tu || one.tu === tu))
    if (task) putAnswer(task, said)
  }
}
/** False: it waits on the device. */
export async function reportTask(report: TaskReport, title: string) {
  const { baoXong, hoan } = report
  const done = baoXong && [showDay(baoXong.ngay), baoXong.kl === null ? '' : showNumber(baoXong.kl, 2), baoXong.ghiChu]
  const arrived = await taskEntry.save(report, { title, says: hoan ? [hoan.lyDo] : done })
  showSaid([report])
  changed()
  return arrived
}

/** Who works for one team begins with what it has to do now. */
let isChosen = false
function chooseOwnWork() {
  if (isChosen || me.may('garden.edit')) return
  isChosen = true
  const [team, ...others] = myTeams()
  if (!team || others.length || calendarView.doi) return
  calendarView.doi = team
  taskFilter.status = 'canlam'
  if (!isPlaced) calendarView.view = 'viec'
}

// ---- the module object

export const calendarBase = {
  /** A name that others call; nothing is left to set up. */
  init: () => {},
  async open() {
    chooseOwnWork()
    await loadFarmingYear()
  },
  async doiNam(year: number | string) {
    await loadFarmingYear(Number(year))
  },
  _locDoi(team: string) {
    Object.assign(calendarView, { doi: team, to: '' })
    redraw()
  },
  _locTo(point: string) {
    calendarView.to = point
    redraw()
  },
  taiLai: () => loadFarmingYear(),
  xem(view: CalendarView) {
    calendarView.view = view
    redraw()
  },
  /** The tasks of one template, by lot. */
  moViec(ma: string) {
    Object.assign(taskFilter, { ma, month: '', status: '', text: '' })
    calendarBase.xem('viec')
  },
}

const actions = later(
  fieldFile(() => import('./actions')),
  'baoXong',
  'hoan',
  'boBao',
) as Record<'baoXong' | 'hoan' | 'boBao', (planId: string, ma: string, lan: number) => Promise<void>>
const catalog = later(() => import('./catalog'), 'sinhKeHoach', 'napMau', 'suaMau') as {
  sinhKeHoach: () => Promise<void>
  napMau: () => Promise<void>
  suaMau: (ma?: string) => Promise<void>
}
const outputs = later(() => import('./outputs'), 'banDo', 'inHoSo', 'xuatExcel') as {
  banDo: () => Promise<void>
  inHoSo: (loKey: string) => Promise<void>
  xuatExcel: () => Promise<void>
}

export const SanluongNongVu = { ...calendarBase, ...actions, ...catalog, ...outputs }
publish({ SanluongNongVu, _nvEnsureInit: SanluongNongVu.init })
