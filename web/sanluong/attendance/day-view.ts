// One day: from the company down to a reception point, who is at work and who on leave.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { dateField } from '#components/fields/date-field'
import { fromDeviceNote } from '#components/page/offline-bar'
import { keptOverReload } from '#components/page/place'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import { TAPPING_PLANS, type TappingPlan } from '#records/tapping-plans'
import { hasScope, seesOnlyOwnTeams } from '#sanluong/rights'
import { showDay, today, weekdayNumber } from '#utils/dates'
import { hasKeptReading, HALF_DAY } from '#utils/lists/last-read'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { attending, firstLoads, viewData, NEWER_WHEN_ONLINE, recordsWhere, attendanceTab } from './attendance'
import { type Counters, type DayPoint, type DaySummary, daySummary, type DayTeam, percentAtWork } from './core/day'

/**
 * Holds the summary on show; an answer that a newer question has overtaken is dropped there.
 */
const day = viewData<DaySummary>()
/** The open team and point. */
const open = { doi: '', to: '' }
/**
 * Leaving out the point closes it, so opening a team starts at its list of points.
 */
const go = (doi: string, to = '') => {
  Object.assign(open, { doi, to })
  redraw()
}
const ccDayOpenDoi = (team: string) => go(team)
const ccDayOpenTo = (to: string) => go(open.doi, to)
/**
 * One level up: from a point to its team, from a team to the company.
 */
const ccDayBack = () => go(open.to ? open.doi : '')

/** A week of days stays on the device. */
const keptAt = (day: string) => `chamcong/ngay/${weekdayNumber(day)}`
/**
 * Summarises within the read, so what is handed on to be kept is the finished summary and not the
 * plans. The day goes along as the question because days a week apart share one place: a Monday's
 * answer must not pass for that of the next Monday.
 */
function loadCcDay() {
  const { day: ngay } = attendanceTab
  if (!ngay) return
  // Done before the load, which redraws at once: another day begins at the company level again.
  Object.assign(open, { doi: '', to: '' })
  return day.load(keptAt(ngay), ngay, async () => {
    const [plans, context] = await Promise.all([
      recordsWhere<TappingPlan>(TAPPING_PLANS, [['ngay', '==', ngay]]),
      attending(),
    ])
    return daySummary(plans, context)
  })
}
// Called when the view is first opened, and again when the present day moves on.
firstLoads.day = loadCcDay

/** Leaders look in the garden, too, who is there today. */
export async function prepare() {
  const now = today()
  // Reads ahead only for those limited to their own teams who have a scope, and only if today's
  // place holds no reading recent enough. The question to the device comes last, after the two
  // that cost nothing.
  if (!seesOnlyOwnTeams() || !hasScope() || (await hasKeptReading(keptAt(now), HALF_DAY))) return
  attendanceTab.day ||= now
  // A day that the user has chosen stays as it is and is not loaded here; a reading under way is
  // not started a second time.
  if (attendanceTab.day === now && !day.loading) await loadCcDay()
}

/**
 * The skeleton takes precedence over data while loading. A problem and the note on the device's
 * figures stand above and do not depend on whether there is data.
 */
export function dayView() {
  const { data, loading, problem, asOf } = day
  return html`<div class="k-bar align-items-end">
      <div>
        <label class="form-label" for="ccDay">Ngày</label>
        ${dateField(
          keptOverReload({
            id: 'ccDay',
            value: attendanceTab.day,
            change(chosen) {
              attendanceTab.day = chosen
              void loadCcDay()
            },
          }),
        )}
      </div>
      <button type="button" class="btn btn-outline-secondary" @click=${loadCcDay}>🔄 Tải</button>
      <span class="pb-2" id="ccDayInfo" role="status"
        >${data ? `Ngày ${showDay(attendanceTab.day)}${data.total ? '' : ' — chưa có kế hoạch cạo'}` : nothing}</span
      >
    </div>
    ${problem ? failure(problem, '', () => void loadCcDay()) : nothing} ${fromDeviceNote(asOf, NEWER_WHEN_ONLINE)}
    ${loading ? html`<section class="card">${skeleton()}</section>` : data ? level(data) : nothing}`
}

/**
 * Picks the level from what is open: teams, the points of a team, or the workers of a point.
 */
function level(data: DaySummary) {
  const { doiList } = data
  if (!doiList.length)
    return html`<section class="card">
      ${empty('Chưa có kế hoạch cạo ngày này (máy điểm tiếp nhận chưa đẩy lên).', nothing, '📅')}
    </section>`
  const only = doiList.length === 1
  // With a single team the choice of teams is skipped, whatever is open. Otherwise an open code
  // that this day's data lacks finds nothing, and the company level shows.
  const team = only ? doiList[0] : doiList.find(({ dk }) => dk === open.doi)
  if (!team)
    return html`${kpis(data)}
      <p class="m-0">Bấm vào đội để xem từng điểm tiếp nhận:</p>
      ${cards(doiList.map((one) => drill(one, () => ccDayOpenDoi(one.dk))))}`
  // The point is sought within the team alone, since the same point code can occur under several
  // teams.
  const point = team.tos.find(({ tk }) => tk === open.to)
  return point ? pointLevel(team, point) : teamLevel(team, only)
}

const back = (label: string) => html`<div>${button(`← ${label}`, ccDayBack)}</div>`

/**
 * A press sets the team before it opens the point: ccDayOpenTo takes the team from what is open,
 * and a single team is shown without ever having been opened. A single team has no way back, as
 * there is no level above it to show.
 */
const teamLevel = (team: DayTeam, only: boolean) =>
  html`${kpis(team)} ${only ? nothing : back('Tất cả đội')}
    <h2 class="h5 m-0">${team.ten}</h2>
    <p class="m-0">Bấm vào điểm tiếp nhận để xem chi tiết:</p>
    ${cards(
      team.tos.map((one) =>
        drill(one, () => {
          open.doi = team.dk
          ccDayOpenTo(one.tk)
        }),
      ),
    )}`

/**
 * The way back leads to the team, because a point is open at this level.
 */
const pointLevel = (team: DayTeam, point: DayPoint) =>
  html`${kpis(point)} ${back(`Các điểm tiếp nhận — ${team.ten}`)}
    <section class="card">
      <div class="card-header">
        <h2 class="h5 m-0">${point.ten}</h2>
        <span class="text-secondary">${counters(point)}</span>
      </div>
      <ul class="list-group list-group-flush">
        ${point.workers.map(
          ({ ten, nghi }) =>
            html`<li class="list-group-item d-flex justify-content-between">
              <span>${ten}</span>
              ${
                nghi
                  ? html`<strong class="text-danger">● Nghỉ</strong>`
                  : html`<strong class="text-success">● Đi làm</strong>`
              }
            </li>`,
        )}
      </ul>
    </section>`

/**
 * The tiles of each level; the leave figure is coloured only when it is not zero.
 */
const kpis = (one: Counters) =>
  tiles([
    { label: 'Tổng CN', value: one.total, decimals: 0 },
    { label: 'Đi làm', value: `${showNumber(one.dilam, 0)} (${percentAtWork(one)}%)` },
    { label: 'Nghỉ', value: one.nghi, decimals: 0, colour: one.nghi ? '#a61b14' : undefined },
  ])

const counters = ({ total, dilam, nghi }: Counters) => `${total} CN · đi làm ${dilam} · nghỉ ${nghi}`

/**
 * Columns are at least 21rem wide, but never wider than the screen area they stand in, so a narrow
 * one gets a single column.
 */
const cards = (content: unknown) =>
  html`<div class="d-grid gap-2" style="grid-template-columns:repeat(auto-fill,minmax(min(21rem,100%),1fr))">
    ${content}
  </div>`

function drill(one: Counters & { ten: string }, press: () => void) {
  // The rounded share decides the colour as well: 43 of 48 is 89.6, shown as 90% and green, while
  // 8 of 9 gives 89% and the warning colour.
  const share = percentAtWork(one)
  return html`<button
    type="button"
    class="card card-body flex-row align-items-center justify-content-between gap-3 text-start"
    @click=${press}
  >
    <span><strong class="d-block">${one.ten}</strong><span class="text-secondary">${counters(one)}</span></span>
    <span class="text-nowrap"
      ><strong class=${share >= 90 ? 'fs-4 text-success' : 'fs-4 text-warning-emphasis'}>${share}%</strong> ›</span
    >
  </button>`
}

// ccRenderDay only draws again what is there; loadCcDay is the one that reads.
publish({ loadCcDay, ccRenderDay: redraw, ccDayOpenDoi, ccDayOpenTo, ccDayBack })
