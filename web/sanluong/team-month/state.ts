// The month of one team: what the records say, what people entered, and how both are read and stored.
import { nameOfPerson } from '#records/personnel'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { WorkMinutes } from '#records/field-minutes'
import { COL } from '#records/garden'
import { type Handover, HANDOVERS } from '#records/handovers'
import { GARDEN_VISITS } from '#records/lot-visits'
import type { Lot } from '#records/lots'
import { YEAR_PLANS, RUBBER_RETURNS, type ReturnedRubber, type YearPlan } from '#records/plans'
import { SUPERVISION_ENTRIES, type SupervisionEntry } from '#records/supervision-entries'
import { type TeamEntries, type TeamFigures, type TeamMonth, TEAM_MONTHS } from '#records/team-months'
import { FORMER_UNITS, type FormerUnits } from '#records/units'
import { readWeighingsFor } from '#sanluong/handovers/weighed'
import { formerTeams, teamsSince, withFormerTeams } from '#sanluong/core/unit-team'
import { hostPage, isOwnWork, mayWriteMinutes } from '#sanluong/minutes/host'
import { harvestYear } from '#sanluong/yield/harvest-summary'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { lastDay, thisMoment } from '#utils/dates'
import { collection, doc, getDoc, runTransaction } from '#utils/db'
import { askBeforeLeaving } from '#utils/page/leaving'
import { refuseUnread } from '#utils/together/unread'
import { readRows, type Conditions } from '#utils/lists/whole-collection'
import { type Figures as Reckoned, figuresOf } from './core/figures'
import { completeEntries, mergedEntries, planBasis } from './core/sheet'

export type Figures = Reckoned & TeamFigures

export const monthSheet = {
  month: '',
  team: '',
  figures: undefined as Figures | undefined,
  stored: undefined as TeamMonth | undefined,
  /** What the form began with, and what it holds, in objects of its own. */
  base: completeEntries(),
  entries: completeEntries(),
  /** The form as it was drawn or saved last. */
  untouched: '',
  loading: false,
  /** What could not be read. */
  problems: [] as string[],
}

export const isMonthLocked = () => !!monthSheet.stored?.chot
/** A team's month is accepted by others. */
export const isOwnMonth = () => isOwnWork(monthSheet.team)
export const mayEditMonth = () => mayWriteMinutes() && !isOwnMonth() && (!isMonthLocked() || hostPage.isAdmin())
/** Before the month has come nobody could type anything. */
export const isMonthChanged = () => !!monthSheet.figures && JSON.stringify(monthSheet.entries) !== monthSheet.untouched
askBeforeLeaving(isMonthChanged)
/** The figures in force: a locked sheet keeps those of its locking. */
export const figuresInForce = (): TeamFigures | undefined =>
  (isMonthLocked() && monthSheet.stored?.soLieu) || monthSheet.figures

/** Teams that were deleted: the work of their last months is accepted afterwards. */
let former: ReturnType<typeof formerTeams> = []
export async function readFormerTeams() {
  former = formerTeams((await getDoc(doc(hostPage.db, COL.config, FORMER_UNITS))).data() as FormerUnits | undefined)
  redraw()
}
const teams = () => withFormerTeams(hostPage.getDois(), former)
/** Those that there were in the chosen month. */
export const teamsThen = () => teamsSince(`${monthSheet.month}-01`, hostPage.getDois(), former)
export const teamName = (team: string) => teams().find(({ idphongban }) => idphongban === team)?.ten_doi ?? ''

const placeOf = (month: string, team: string) => doc(hostPage.db, TEAM_MONTHS, `${month}__${team}`)

interface Reading {
  figures: Figures
  stored: TeamMonth | undefined
  problems: string[]
}

async function read(month: string, team: string, force: boolean): Promise<Reading> {
  const [year, number] = month.split('-').map(Number) as [number, number]
  const problems: string[] = []
  const or = <Answer>(name: string, asked: Promise<Answer>) =>
    asked.catch((error: unknown) => {
      console.warn(`[KLNT] ${name}:`, error)
      problems.push(`${name}: ${reasonOf(error)}`)
      return undefined
    })
  const rows = <Row>(name: string, conditions: Conditions) =>
    readRows<Row & { id: string }>(collection(hostPage.db, name), conditions)
  const days: Conditions = [
    ['ngay', '>=', `${month}-01`],
    ['ngay', '<=', lastDay(month)],
  ]
  const [harvest, returned, plan, minutes, lots, entries, trips, stored] = await Promise.all([
    or('nghiệm thu WEX', harvestYear(year, number, force)),
    or('qui trả bổ sung', rows<ReturnedRubber>(RUBBER_RETURNS, [['year', '==', year]])),
    or('kế hoạch sản lượng', getDoc(doc(hostPage.db, YEAR_PLANS, String(year)))),
    or('biên bản nông vụ', rows<WorkMinutes>(GARDEN_VISITS, [['loai', '==', 'nongvu'], ...days])),
    or('danh mục lô', CatalogCache.list<Lot>(hostPage.db, COL.lo)),
    or('phiếu chấm tay nghề', rows<SupervisionEntry>(SUPERVISION_ENTRIES, days)),
    or('chuyến xe', rows<Handover>(HANDOVERS, days)),
    or('báo cáo đã lưu', getDoc(placeOf(month, team))),
    or('đội đã xóa', readFormerTeams()),
  ])
  const records = {
    days: harvest?.days ?? {},
    returned: returned ?? [],
    plan: plan?.data() as YearPlan | undefined,
    minutes: minutes ?? [],
    lots: lots ?? [],
    entries: entries ?? [],
    trips: trips ?? [],
    weighings: await readWeighingsFor(trips ?? []),
  }
  return {
    figures: { ...figuresOf(records, month, team, teams()), nguon: harvest?.source ?? 'server' },
    // A sheet that could not be read again is still there.
    stored: stored ? (stored.data() as TeamMonth | undefined) : monthSheet.stored,
    problems,
  }
}

let asked = 0
/** Reads the chosen month and team. What was typed and not saved stays on top. */
export async function loadMonth(force = false): Promise<boolean> {
  const mine = ++asked
  const { month, team } = monthSheet
  if (!month || !team) return false
  monthSheet.loading = true
  redraw()
  const found = await read(month, team, force)
  if (mine !== asked) return false // another month or team was chosen
  const { figures, stored, problems } = found
  const isShut = !!stored?.chot && !hostPage.isAdmin()
  if (isShut && isMonthChanged())
    showToast('Báo cáo đã được chốt: phần bạn chưa lưu không còn ghi vào được.', 'warning')
  const typed = isMonthChanged() && !isShut
  const base = completeEntries(stored)
  // A suggestion that nobody changed gives way to what a colleague stores meanwhile.
  if (!stored) base.cd.canCu = planBasis(figures.khNam)
  const entries = completeEntries(typed ? mergedEntries(monthSheet.base, monthSheet.entries, base) : base)
  Object.assign(monthSheet, { figures, stored, problems, base, entries, loading: false })
  if (!typed) monthSheet.untouched = JSON.stringify(entries)
  redraw()
  return true
}

export function chooseMonth(choice: { month?: string; team?: string }) {
  asked++
  Object.assign(monthSheet, choice, {
    figures: undefined,
    stored: undefined,
    problems: [],
    loading: false,
    base: completeEntries(),
    entries: completeEntries(),
    untouched: '',
  })
  redraw()
}

const stamp = () => {
  const user = hostPage.getCurrentUser()
  return { updatedAt: thisMoment().toISOString(), updatedBy: user?.id ?? null, updatedByName: nameOfPerson(user) }
}

/** Rows that hold nothing go. */
export const withoutEmptyRows = (entries: TeamEntries): TeamEntries => {
  const filled = (rows: TeamEntries['slRieng']) =>
    rows.map((row) => ({ ...row, nd: row.nd.trim() })).filter(({ nd, kl }) => nd || kl !== null)
  return { ...entries, slRieng: filled(entries.slRieng), cvRieng: filled(entries.cvRieng) }
}

/**
 * Stores what the person changed, on top of what stands there now, together with a step: locking, or opening again. The
 * lock is asked of the stored sheet: it may have come since this page read it.
 */
export async function storeMonth(step?: 'chot' | 'mo') {
  const { month, team, base, figures } = monthSheet
  const entries = withoutEmptyRows(monthSheet.entries)
  const wasLocked = isMonthLocked()
  const place = placeOf(month, team)
  const now = stamp()
  const { updatedAt: at, updatedBy: by, updatedByName: byName } = now
  const next = await runTransaction(hostPage.db, async (transaction) => {
    const found = await transaction.get(place)
    const old = found.data() as TeamMonth | undefined
    if (old?.chot && !(wasLocked && hostPage.isAdmin()))
      throw new Error('Báo cáo đã chốt — chỉ admin sửa được. Tải lại để xem bản chốt.')
    // Nobody locks what he has not read.
    if (step === 'chot' && old) refuseUnread(base, completeEntries(old))
    const record: TeamMonth = {
      chot: false,
      createdAt: at,
      createdBy: by,
      ...completeEntries(),
      ...old,
      ...(step === 'mo' ? {} : mergedEntries(base, entries, old ? completeEntries(old) : base)),
      thang: month,
      doiId: team,
      doiTen: teamName(team),
      ...now,
    }
    if (step === 'chot') {
      const { kiemtra: _records, unaccepted: _days, cv, ...rest } = figures!
      const soLieu = { ...rest, cv: cv.map(({ ct: _minutes, ...line }) => line) }
      Object.assign(record, { chot: true, chotAt: at, chotBy: by, chotByName: byName, soLieu })
    }
    if (step === 'mo') Object.assign(record, { chot: false, moChotAt: at, moChotByName: byName, soLieu: null })
    transaction.set(place, record)
    return record
  })
  if (monthSheet.month !== month || monthSheet.team !== team) return
  const fresh = completeEntries(next)
  // What was typed while it was being stored stays, and stays unsaved.
  const later = completeEntries(
    step === 'mo' ? monthSheet.entries : mergedEntries(entries, withoutEmptyRows(monthSheet.entries), fresh),
  )
  Object.assign(monthSheet, { stored: next, base: fresh, entries: later, untouched: JSON.stringify(fresh) })
  redraw()
}
