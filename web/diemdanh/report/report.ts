// The report tab: how attendance goes over a period, and the latest check-ins. Who may not see those of all sees the own.
import { html, nothing } from 'lit-html'
import { chart, type ChartConfig } from '#components/pictures/chart'
import { choices } from '#components/choices'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { failure, redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { tiles } from '#components/tables/tiles'
import { addCard, hideLoading, ofMyPeople, showLoading, whenOpened, xemTatCaDD } from '#diemdanh/page'
import { type Checkin, CHECKINS } from '#records/checkins'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { addDays, instantOf, shortWeekday, showDay, showDayTime, today } from '#utils/dates'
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
import { toldApart } from '#utils/lists/namesakes'
import { onChanged } from '#utils/news'
import { showNumber } from '#utils/numbers'
import { byText } from '#utils/text'
import { daysOf, type Figures, figuresOf, getHeatmapColor, type Method, offlineRate, type Range } from './core/figures'

type Row = Checkin & { id: string }

const all = () => collection(db, CHECKINS)
async function read(...how: QueryConstraint[]): Promise<Row[]> {
  return answered(await getDocs(query(all(), ...how))).docs.map((one) => ({ ...(one.data() as Checkin), id: one.id }))
}

// ---- the person's own, kept for a moment: several figures come from them

const FRESH = 30_000
let own: { uid: string; at: number; rows: Promise<Row[]> } | undefined
/** The first day of which there are any, where older ones were left out. */
let ownSince = ''

/** The newest: a team leader takes some thousand a year. */
async function newestOf(field: 'employeeId' | 'teamLeaderId', uid: string, most: number) {
  const rows = await read(where(field, '==', uid), orderBy('checkinDate', 'desc'), limit(most))
  return { rows, since: rows.length === most ? (rows.at(-1)!.checkinDate ?? '') : '' }
}

export async function _ckCuaToi(): Promise<Row[]> {
  const uid = me.id
  if (!uid) return []
  if (own?.uid === uid && Date.now() - own.at < FRESH) return own.rows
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

const MOST = 1000
const state = {
  range: 'today' as Range,
  team: '',
  teams: [] as { id: string; name?: string }[],
  figures: undefined as Figures | undefined,
  /** Check-ins of known people that do not count: they have no account, or no team. */
  apart: 0,
  /** The first day that was read, where the period has more check-ins than are read, and how many these are. */
  since: '',
  read: 0,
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

let loading = 0
export async function loadDashboardData() {
  const turn = ++loading
  showLoading('Đang tải dữ liệu báo cáo...')
  try {
    const { from, to } = daysOf(state.range)
    const [people, records, teams] = await Promise.all([
      getEmployeeIdsByTeam(state.team),
      xemTatCaDD()
        ? read(
            ...ofMyPeople(),
            where('checkinDate', '>=', from),
            where('checkinDate', '<=', to),
            orderBy('checkinDate', 'desc'),
            limit(MOST),
          )
        : _ckCuaToi().then((rows) => {
            const first = ownSince > from ? ownSince : from
            return rows.filter(({ checkinDate = '' }) => checkinDate >= first && checkinDate <= to)
          }),
      CatalogCache.list<{ id: string; name?: string }>(db, 'categoryTeams'),
    ])
    if (turn !== loading) return
    state.teams = [...teams].sort(byText(({ name, id }) => name || id))
    state.figures = figuresOf(
      records,
      new Set(xemTatCaDD() ? people : records.map(({ employeeId = '' }) => employeeId)),
    )
    const known = records.filter((one) => one.employeeId && one.adminVerifiedStatus !== 'REJECTED').length
    const apart = xemTatCaDD() && !state.team ? known - state.figures.total : 0
    const cutAt = xemTatCaDD() ? records.length === MOST && records.at(-1)?.checkinDate : ownSince > from && ownSince
    Object.assign(state, { apart, since: cutAt || '', read: records.length, problem: '', week: undefined })
  } catch (error) {
    state.problem = reasonOf(error)
  } finally {
    hideLoading()
  }
}

async function loadRecent() {
  try {
    // Entries of the older page's roll have no such day, and are no check-ins.
    if (xemTatCaDD())
      state.recent = await read(...ofMyPeople(), where('checkinDate', '>', ''), orderBy('createdAt', 'desc'), limit(10))
    else {
      const time = ({ createdAt }: Row) => instantOf(createdAt)?.getTime() ?? 0
      const mine = (await _ckCuaToi()).filter(({ checkinDate }) => checkinDate)
      state.recent = mine.sort((a, b) => time(b) - time(a)).slice(0, 10)
    }
    state.recentProblem = navigator.onLine ? '' : 'mất mạng, danh sách có thể đã cũ'
  } catch (error) {
    state.recentProblem = reasonOf(error)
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
  const mine = xemTatCaDD() ? undefined : await _ckCuaToi()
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
  state.week = await Promise.all(days.map(async (day): Promise<[string, number]> => [day, await count(day)]))
  redraw()
}

export function setTimeRange(range: Range) {
  state.range = range
  void loadDashboardData()
}
export function onStatsTeamFilterChange(team: string) {
  state.team = team
  void loadDashboardData()
}

// ---- the screen

const ranges: [Range, string][] = [
  ['today', 'Hôm nay'],
  ['week', '7 ngày'],
  ['month', '30 ngày'],
  ['all', 'Tất cả'],
]
const slices: [Method, label: string, colour: string][] = [
  ['FACE_ID_OFFLINE', 'Offline', '#10b981'],
  ['FACE_ID_ONLINE', 'Online', '#3b82f6'],
  ['FACE_ID_LIVE', 'Live', '#f59e0b'],
  ['FACE_ID_MULTIPLE', 'Multiple', '#a855f7'],
  ['MANUAL_OVERRIDE', 'Manual', '#ef4444'],
]
const ORANGE = '#f97316'
const whole = { beginAtZero: true, ticks: { precision: 0 } }

function trend(): ChartConfig {
  if (state.week)
    return {
      type: 'bar',
      data: {
        labels: state.week.map(([day]) => `${shortWeekday(day)} ${+day.slice(8)}`),
        datasets: [
          { label: 'Số lượt điểm danh', data: state.week.map(([, n]) => n), backgroundColor: ORANGE, borderRadius: 6 },
        ],
      },
      options: { plugins: { legend: { display: false } }, scales: { y: whole } },
    }
  const empty = Array.from({ length: 7 }, (_, at): [string, number] => [addDays(today(), at - 6), 0])
  const days = state.figures?.byDay.length ? state.figures.byDay : empty
  return {
    type: 'line',
    data: {
      labels: days.map(([day]) => showDay(day)),
      datasets: [
        {
          label: 'Điểm danh',
          data: days.map(([, count]) => count),
          borderColor: ORANGE,
          backgroundColor: 'rgba(249,115,22,.15)',
          fill: true,
          tension: 0.3,
        },
      ],
    },
    options: { plugins: { legend: { display: false } }, scales: { y: whole } },
  }
}

const ring = ({ methods }: Figures): ChartConfig => ({
  type: 'doughnut',
  data: {
    labels: slices.map(([, label]) => label),
    datasets: [
      { data: slices.map(([method]) => methods[method]), backgroundColor: slices.map(([, , colour]) => colour) },
    ],
  },
  options: { plugins: { legend: { position: 'bottom' } } },
})

function heatmap({ hours }: Figures) {
  const most = Math.max(...hours)
  return html`<div id="heatmap" class="k-scroll">
    <div class="d-flex gap-1" style="min-width:44rem">
      ${hours.map(
        (count, hour) =>
          html`<span
            class="flex-fill border rounded text-center py-2"
            title="${hour}:00 - ${count} checkins"
            style="background:${getHeatmapColor(most ? count / most : 0)}"
            >${hour}</span
          >`,
      )}
    </div>
    <small>Giờ trong ngày (0-23h)</small>
  </div>`
}

const medals = [
  ['🥇', 'gold'],
  ['🥈', 'silver'],
  ['🥉', 'bronze'],
]
function top(figures: Figures) {
  const shown = toldApart(figures.top, (one) => one)
  return figures.top.length
    ? html`<ol class="list-group">
        ${figures.top.map(
          (one, at) =>
            html`<li class="list-group-item d-flex gap-2">
              <span class=${medals[at]?.[1] ?? ''}>${medals[at]?.[0] ?? at + 1}</span>
              <span class="flex-fill"><b>${shown(one) || '?'}</b><br />Đúng giờ: ${one.onTime}/${one.total} lần</span>
              <b>${one.rate}%</b>
            </li>`,
        )}
      </ol>`
    : 'Chưa có dữ liệu'
}

const methodNames: Record<string, string> = {
  FACE_ID_OFFLINE: '🔒 Offline',
  FACE_ID_ONLINE: '🌐 Online',
  FACE_ID_LIVE: '🎯 Live',
  FACE_ID_MULTIPLE: '👥 Multiple',
  FACE_ID: '📷 Face ID',
}
const looks: Record<string, string> = { APPROVED: 'k-st ok', PENDING: 'k-st warn' }

const recent = () => {
  const { recentProblem: problem } = state
  const shown = toldApart(state.recent, ({ employeeName = '', employeeCode }) => ({
    name: employeeName,
    code: employeeCode,
  }))
  const list = state.recent.length
    ? html`<ul class="list-group">
        ${state.recent.map((row) => {
          const { employeeName, checkinMethod = '', confidence, checkinTime, adminVerifiedStatus = '' } = row
          const time = checkinTime ? showDayTime(checkinTime) : ''
          return html`<li class="list-group-item d-flex gap-2 align-items-center">
            <span class="k-avatar" aria-hidden="true">${(employeeName?.[0] ?? '?').toUpperCase()}</span>
            <span class="flex-fill">
              <b>${shown(row) || 'Chưa rõ người'}</b><br />
              ${methodNames[checkinMethod] ?? '✋ Thủ công'}${typeof confidence === 'number' ? ` (${showNumber(confidence, 1)}%)` : ''}
              • ${time ? `${time.slice(0, 5)} • ${time.slice(11)}` : '--'}
            </span>
            <span class=${looks[adminVerifiedStatus] ?? 'k-st'}>${adminVerifiedStatus}</span>
          </li>`
        })}
      </ul>`
    : 'Chưa có điểm danh'
  if (!problem) return list
  return html`${failure('Chưa tải được điểm danh gần đây.', problem, () => void loadRecent())}
  ${state.recent.length ? list : nothing}`
}

const card = (title: string, body: unknown) =>
  html`<section class="mt-3">
    <h2 class="h5">${title}</h2>
    ${body}
  </section>`

function view() {
  const { range, team, teams, figures, apart, since, problem } = state
  const percent = (value: number) => `${showNumber(value, 1)}%`
  return html`${card(
    '📅 Khoảng thời gian',
    html`<div class="d-flex flex-wrap gap-2">
      ${ranges.map(
        ([key, label]) =>
          html`<button
            type="button"
            class=${key === range ? 'btn btn-primary active' : 'btn btn-outline-secondary'}
            aria-pressed=${key === range}
            @click=${() => setTimeRange(key)}
          >
            ${label}
          </button>`,
      )}
    </div>`,
  )}
  ${selectField(
    'statsTeamFilter',
    '👥 Lọc theo Tổ',
    choices(
      teams.map(({ id, name }) => ({ value: id, label: `👥 ${name || id}` })),
      team,
      '-- Tất cả các Tổ --',
    ),
    onStatsTeamFilterChange,
    { look: 'mt-3 mb-3' },
  )}
  ${problem ? failure('Chưa tải được báo cáo.', problem, () => void loadDashboardData()) : nothing}
  ${
    figures && !problem
      ? html`${tiles([
          { id: 'totalCheckinToday', label: 'Tổng điểm danh', value: figures.total },
          {
            id: 'avgConfidenceScore',
            label: 'Độ chính xác TB',
            value: figures.confidence === null ? '0%' : percent(figures.confidence),
          },
          {
            id: 'offlineRateValue',
            label: 'Tỷ lệ Offline',
            value: figures.total ? percent(offlineRate(figures)) : '0%',
          },
          { id: 'liveDetectionCount', label: 'Live Detection', value: figures.methods.FACE_ID_LIVE },
        ])}
        ${
          since
            ? html`<p class="alert alert-warning mt-3" id="onlyNewest">
                Khoảng này có nhiều hơn ${showNumber(state.read)} lượt: chỉ tính ${showNumber(state.read)} lượt mới
                nhất, từ ${showDay(since)}.
              </p>`
            : nothing
        }
        ${
          apart
            ? html`<p class="text-secondary" id="notCounted">
                Chưa tính ${apart} lượt của người chưa có tài khoản hoặc chưa xếp tổ.
              </p>`
            : nothing
        }
        ${card('📈 Xu hướng điểm danh', chart(trend(), { id: 'checkinTrendChart', label: 'Xu hướng điểm danh' }))}
        ${card(
          '🎯 Phương thức nhận diện',
          chart(ring(figures), { id: 'recognitionMethodChart', label: 'Phương thức nhận diện' }),
        )}
        ${card('🔥 Heatmap - Giờ cao điểm', heatmap(figures))}
        ${card('🏆 Top nhân viên (Đúng giờ nhất)', html`<div id="topPerformersList">${top(figures)}</div>`)}`
      : nothing
  }
  ${card('📋 Lịch sử điểm danh gần đây', html`<div id="recentCheckins">${recent()}</div>`)}`
}

addCard('report', 10, 'reportCards', view)
whenOpened(['report'], loadDashboardData)
whenOpened(['report'], loadRecent) // who checks people in looks here for the one that is missing
onChanged('checkins', loadReportData)
publish({ loadDashboardData, loadReportData, loadChartData, setTimeRange, onStatsTeamFilterChange, _ckCuaToi })
publish({ getEmployeeIdsByTeam })
