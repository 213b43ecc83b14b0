// What the report tab reads: how attendance goes over a period, and the latest check-ins. Who may not see those of all sees the own.
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { readerOf } from '#components/tables/reading'
import { hideLoading, ofMyPeople, showLoading, isManager } from '#diemdanh/page'
import { type Checkin, CHECKINS } from '#records/checkins'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { addDays, instantOf, today } from '#utils/dates'
import {
  answered,
  collection,
  db,
  getCountFromServer,
  getDocs,
  limit,
  orderBy,
  query,
  type QueryConstraint,
  where,
} from '#utils/db'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { byText } from '#utils/text'
import { daysOf, type Figures, figuresOf, type Range } from './core/figures'

type Row = Checkin & { id: string }

const all = () => collection(db, CHECKINS)
async function read(...how: QueryConstraint[]): Promise<Row[]> {
  return answered(await getDocs(query(all(), ...how))).docs.map((one) => ({ ...(one.data() as Checkin), id: one.id }))
}

// ---- the person's own, kept for a moment: several figures come from them

const MAX_AGE_MS = 30_000
let own: { uid: string; at: number; rows: Promise<Row[]> } | undefined
/** The first day of which there are any, where older ones were left out. */
let ownSince = ''

/** The newest: a team leader takes some thousand a year. */
async function newestOf(field: 'employeeId' | 'teamLeaderId', uid: string, most: number) {
  const rows = await read(where(field, '==', uid), orderBy('checkinDate', 'desc'), limit(most))
  return { rows, since: rows.length === most ? (rows.at(-1)!.checkinDate ?? '') : '' }
}

export async function myCheckins(): Promise<Row[]> {
  const uid = me.id
  if (!uid) return []
  if (own?.uid === uid && Date.now() - own.at < MAX_AGE_MS) return own.rows
  const lists = Promise.all([newestOf('employeeId', uid, 1000), newestOf('teamLeaderId', uid, 2000)])
  const rows = lists.then((both) => {
    ownSince = both.reduce((latest, { since }) => (since > latest ? since : latest), '')
    return [...new Map(both.flatMap((list) => list.rows).map((row) => [row.id, row])).values()]
  })
  const mine = (own = { uid, at: Date.now(), rows })
  rows.catch(() => own === mine && (own = undefined)) // a failed reading is not kept
  return rows
}

// ---- state

const MAX_READ = 1000
export const reportState = {
  range: 'today' as Range,
  team: '',
  teams: [] as { id: string; name?: string }[],
  figures: undefined as Figures | undefined,
  /** Check-ins of known people that do not count: they have no account, or no team. */
  apart: 0,
  /** The first day that was read, where the period has more check-ins than are read, and how many these are. */
  since: '',
  read: 0,
  loading: false,
  problem: '',
  recent: [] as Row[],
  /** Why the latest check-ins are not here, or may be old ones. */
  recentProblem: '',
  /** Of today and the days before, oldest first. */
  week: undefined as [day: string, count: number][] | undefined,
}

/** Everybody of a team, or of any team. */
export async function getEmployeeIdsByTeam(team: string) {
  const people = await CatalogCache.list<Personnel & { id: string }>(db, PERSONNEL)
  return people.flatMap((one) => ((team ? one.team === team : one.team?.trim()) ? [one.id] : []))
}

const intoReport = readerOf(reportState)
export async function loadDashboardData() {
  showLoading('Đang tải dữ liệu báo cáo...')
  await intoReport(async () => {
    const { from, to } = daysOf(reportState.range)
    const [people, records, teams] = await Promise.all([
      getEmployeeIdsByTeam(reportState.team),
      isManager()
        ? read(
            ...ofMyPeople(),
            where('checkinDate', '>=', from),
            where('checkinDate', '<=', to),
            orderBy('checkinDate', 'desc'),
            limit(MAX_READ),
          )
        : myCheckins().then((rows) => {
            const first = ownSince > from ? ownSince : from
            return rows.filter(({ checkinDate = '' }) => checkinDate >= first && checkinDate <= to)
          }),
      CatalogCache.list<{ id: string; name?: string }>(db, 'categoryTeams'),
    ])
    const figures = figuresOf(records, new Set(isManager() ? people : records.map(({ employeeId = '' }) => employeeId)))
    const known = records.filter((one) => one.employeeId && one.adminVerifiedStatus !== 'REJECTED').length
    const cutAt = isManager() ? records.length === MAX_READ && records.at(-1)?.checkinDate : ownSince > from && ownSince
    return {
      teams: [...teams].sort(byText(({ name, id }) => name || id)),
      figures,
      apart: isManager() && !reportState.team ? known - figures.total : 0,
      since: cutAt || '',
      read: records.length,
      week: undefined,
    }
  })
  hideLoading()
}

export async function loadRecent() {
  try {
    // Entries of the older page's roll have no such day, and are no check-ins.
    if (isManager())
      reportState.recent = await read(
        ...ofMyPeople(),
        where('checkinDate', '>', ''),
        orderBy('createdAt', 'desc'),
        limit(10),
      )
    else {
      const time = ({ createdAt }: Row) => instantOf(createdAt)?.getTime() ?? 0
      const mine = (await myCheckins()).filter(({ checkinDate }) => checkinDate)
      reportState.recent = mine.sort((a, b) => time(b) - time(a)).slice(0, 10)
    }
    reportState.recentProblem = navigator.onLine ? '' : 'mất mạng, danh sách có thể đã cũ'
  } catch (error) {
    reportState.recentProblem = reasonOf(error)
  }
  redraw()
}

/** The latest check-ins, and a week of days. */
export async function loadReportData() {
  await loadRecent()
  try {
    await loadChartData()
  } catch (error) {
    console.warn('[report]', error)
  }
  redraw()
}

export async function loadChartData() {
  const days = Array.from({ length: 7 }, (_, at) => addDays(today(), at - 6))
  const mine = isManager() ? undefined : await myCheckins()
  const stored = async (...how: QueryConstraint[]) =>
    (await getCountFromServer(query(all(), ...ofMyPeople(), ...how))).data().count
  /** What was rejected counts nowhere. */
  const count = async (day: string) => {
    if (mine) return mine.filter((one) => one.checkinDate === day && one.adminVerifiedStatus !== 'REJECTED').length
    const ofDay = where('checkinDate', '==', day)
    const [every, rejected] = await Promise.all([
      stored(ofDay),
      stored(ofDay, where('adminVerifiedStatus', '==', 'REJECTED')),
    ])
    return every - rejected
  }
  reportState.week = await Promise.all(days.map(async (day): Promise<[string, number]> => [day, await count(day)]))
  redraw()
}

export function setTimeRange(range: Range) {
  reportState.range = range
  void loadDashboardData()
}
export function onStatsTeamFilterChange(team: string) {
  reportState.team = team
  void loadDashboardData()
}

onChanged('checkins', loadReportData)
publish({
  loadDashboardData,
  loadReportData,
  loadChartData,
  setTimeRange,
  onStatsTeamFilterChange,
  _ckCuaToi: myCheckins,
})
publish({ getEmployeeIdsByTeam })
