// Below the shift plan: the stored plan of one day, with the real end of shifts that ran until the latex was used up, and
// a month of plans.
import { html, nothing } from 'lit-html'
import { dateField } from '#components/fields/date-field'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import {
  type LineSchedules,
  SHIFT_SCHEDULES,
  type ShiftEntry,
  type ShiftSchedule,
  shiftScheduleId,
} from '#records/shift-schedules'
import { latestExit } from '#sanxuat/lines/core/line-days'
import { crewTotals, endsNextDay } from '#sanxuat/shifts/core/shift-plan'
import { isPlanned, shiftsOfGroup, UNTIL_USED_UP } from '#sanxuat/shifts/core/shifts'
import { LineRecordProcessor } from '#sanxuat/lines/line-record-processor'
import { lineGroupsOf } from './shift-plans'
import {
  addDays,
  daysFrom,
  lastDay,
  minutesOf,
  shortWeekday,
  showDay,
  showShortDay,
  thisMonth,
  today,
} from '#utils/dates'
import { answered, collection, db, doc, documentId, getDoc, getDocs, query, where } from '#utils/db'
import { modules, publish } from '#utils/modules'
import { round, showNumber } from '#utils/numbers'

/**
 * Also the key under which `page` holds a tab's content and `turn` its counter.
 */
type SubTab = 'history' | 'stats'
/**
 * What the area shows, kept outside the template so that it outlives a redraw. `nothing` in
 * `history` or `stats` means not loaded yet, and opening the area or changing to the history tab
 * loads on that sign.
 */
const page = {
  tab: 'history' as SubTab,
  open: false,
  factory: '',
  day: '',
  month: '',
  history: nothing as unknown,
  stats: nothing as unknown,
}
/**
 * The number of the latest read of each tab; a read whose number is no longer the latest must not
 * show its result.
 */
const turn = { history: 0, stats: 0 }
/**
 * A function, because the current factory can change while the page stays open.
 */
const factory = () => modules.currentFactory ?? ''

/** Begins with the day of the panel, and again for another factory. */
export function beginLookBack(code: string, day: string) {
  // For the same factory nothing is reset, so a day the person has chosen here stays.
  if (page.factory === code) return
  // Both contents belong to the former factory and go back to `nothing`; the tab and the month
  // stay.
  Object.assign(page, { factory: code, day, history: nothing, stats: nothing })
  // While the area is closed no read is spent; its toggle handler loads on opening.
  if (page.open) void load()
}

const load = () => (page.tab === 'stats' ? loadShiftStats() : loadShiftHistory())

/** Runs the read; of two that overlap the later one is shown. */
async function fill(tab: SubTab, waiting: string, read: () => Promise<unknown>) {
  // Taken before the wait. If day 4 is asked as read 1 and day 5 as read 2, a late answer to read
  // 1 finds the counter at 2 and is dropped, whichever order they arrive in.
  const mine = ++turn[tab]
  page[tab] = waiting
  redraw()
  // A failure becomes the text of the panel, so callers may leave the promise unawaited.
  const content = await read().catch((error: unknown) => `Lỗi: ${reasonOf(error)}`)
  if (mine !== turn[tab]) return
  page[tab] = content
  redraw()
}

// ---- a day

/** When the last trolley left the oven, by line group, for groups with an open-ended shift. */
async function realizedEnds(code: string, day: string, schedules: LineSchedules): Promise<Record<string, string>> {
  try {
    const records = await LineRecordProcessor.loadRecords(code, day)
    // Only records whose current stage is 'say' are handed on for the last exit.
    const drying = records.filter(({ currentStage }) => currentStage === 'say')
    const ends: Record<string, string> = {}
    for (const [group, entries] of Object.entries(schedules)) {
      // A missing `active` counts as active; only an explicit false switches a shift off.
      const active = entries.filter((entry) => entry.active !== false)
      if (!active.some(({ openEnded }) => openEnded)) continue
      const starts = active.map(({ startTime }) => minutesOf(startTime)).filter((start) => start !== null)
      // The earliest start goes along with the records. Without a readable start null is passed,
      // since `Math.min` of an empty list would be Infinity.
      const end = latestExit(drying, group, starts.length ? Math.min(...starts) : null)
      // A group without an exit gets no key, and its open-ended shift is then shown without a
      // time.
      if (end) ends[group] = end
    }
    return ends
  } catch {
    // The stored plan is worth showing without the real ends, so a failure here does not reach
    // `fill`, which would replace the whole day by an error.
    return {}
  }
}

function shiftLine(entry: ShiftEntry, realized: string | undefined) {
  const { name, startTime, endTime, openEnded, crew } = entry
  const active = entry.active !== false
  // With a real end of 19:40 an open-ended shift shows that time followed by the label in
  // brackets; without one it shows the label alone, and its `endTime` is ignored. A shift with a
  // fixed end ignores `realized`.
  const end = openEnded ? (realized ? `${realized} (${UNTIL_USED_UP})` : `🛢️ ${UNTIL_USED_UP}`) : endTime
  return html`<li>
    ${active ? '✅' : '❌'}
    ${name}${active && startTime && end ? html` <b>${startTime} → ${end}</b>${crew ? ` · ${crew}` : ''}` : nothing}
  </li>`
}

async function loadShiftHistory() {
  // Held for the whole read, so that query and heading speak of the same day even if `page.day`
  // moves meanwhile.
  const { day } = page
  const code = factory()
  if (!day) {
    // Makes a read that is still under way outdated; otherwise its answer would appear under an
    // empty date.
    turn.history++
    page.history = nothing
    return redraw()
  }
  await fill('history', 'Đang tải...', async () => {
    const stored = await getDoc(doc(db, SHIFT_SCHEDULES, shiftScheduleId(code, day)))
    if (!stored.exists()) return `Không có lịch ca cho ngày ${showDay(day)}`
    const plan = stored.data() as ShiftSchedule
    const groups = lineGroupsOf(code)
    // Keyed by group id, as the ends are, so that the template can look up both with one id.
    const schedules = Object.fromEntries(groups.map(({ id }) => [id, shiftsOfGroup(plan, id)]))
    const ends = await realizedEnds(code, day, schedules)
    const by = plan.updatedByName || plan.updatedBy
    return html`<p class="mb-2">Ngày: ${showDay(day)}${by ? ` · Cập nhật: ${by}` : ''}</p>
      ${groups.map(
        ({ id, name, desc }) =>
          html`<h4 class="h6 mb-1">${name} (${desc})</h4>
            ${
              schedules[id]?.length
                ? html`<ul class="list-unstyled mb-2">
                    ${schedules[id].map((entry) => shiftLine(entry, ends[id]))}
                  </ul>`
                : html`<p>—</p>`
            }`,
      )}`
  })
}

function moveDay(days: number) {
  if (!page.day) return
  // Changed before the read, so two quick clicks move two days, and `fill` shows the later one.
  page.day = addDays(page.day, days)
  return loadShiftHistory()
}

// ---- a month

async function loadShiftStats() {
  // This month on the first visit; afterwards the chosen month is kept.
  page.month ||= thisMonth()
  const { month } = page
  // Document ids of the first and the last day, the bounds of the query below.
  const [first, last] = [`${month}-01`, lastDay(month)].map((day) => shiftScheduleId(factory(), day))
  await fill('stats', 'Đang tải thống kê...', async () => {
    const ofMonth = [where(documentId(), '>=', first), where(documentId(), '<=', `${last}\uf8ff`)]
    const { docs } = answered(await getDocs(query(collection(db, SHIFT_SCHEDULES), ...ofMonth)))
    // The plans are keyed by date below, so one without a date has no place in the table.
    const plans = docs.map((one) => one.data() as ShiftSchedule).filter(({ date }) => date)
    const [year, number] = month.split('-').map(Number)
    // The id ends with the day, so its last two characters give the length of the month: 28 for an
    // id ending in 2026-02-28.
    return monthTable(year!, number!, +last!.slice(-2), new Map(plans.map((plan) => [plan.date, plan])))
  })
}

const clock = ({ startTime, endTime = '', openEnded }: ShiftEntry) =>
  `${startTime}–${openEnded ? UNTIL_USED_UP : endTime}`

/** Each line group: what its crews worked, then its shifts day by day. */
export function monthTable(year: number, month: number, days: number, plans: ReadonlyMap<string, ShiftSchedule>) {
  // The month is padded because days are compared and looked up as text: 5 becomes '05'.
  const first = `${year}-${String(month).padStart(2, '0')}-01`
  // The first day counts too, hence `days - 1`: 31 days run from the 1st to the 1st plus 30.
  const all = daysFrom(first, addDays(first, days - 1))
  return lineGroupsOf(factory()).map(({ id, name }) => {
    // Totals, planned days and cells all go through this filter, so they agree on what counts as a
    // planned shift. A day without a plan passes undefined on.
    const ofDay = (day: string) => shiftsOfGroup(plans.get(day), id).filter(isPlanned)
    const entries = all.flatMap(ofDay)
    const planned = all.filter((day) => ofDay(day).length).length
    // One column for each code, in text order of the codes. If a shift's name changed during the
    // month, the last name heads the column.
    const shifts = [...new Map(entries.map((entry) => [entry.code, entry.name]))].sort(([a], [b]) => (a < b ? -1 : 1))
    if (!entries.length) return html`<p>${name}: chưa có lịch ca trong tháng.</p>`
    // Hours come from minutes, rounded to one decimal: 2850 minutes give 47.5. Open-ended shifts
    // are counted beside the hours. A day's cell lists every entry with the column's code, and the
    // entry's own fields override the defaults given to `endsNextDay`.
    return html`<h4 class="h6">${name} <span class="fw-normal">· ${planned}/${days} ngày có lịch</span></h4>
      <div class="k-scroll mb-3">
        <table class="table table-sm k-table m-0 w-auto">
          <thead>
            <tr>
              <th>Kíp</th>
              <th class="k-num">Số ca</th>
              <th class="k-num">Ca đêm</th>
              <th class="k-num">Giờ</th>
            </tr>
          </thead>
          <tbody>
            ${crewTotals(entries).map(
              (total) =>
                html`<tr>
                  <td>${total.crew || 'Chưa chọn kíp'}</td>
                  <td class="k-num">${total.shifts}</td>
                  <td class="k-num">${total.nights || ''}</td>
                  <td class="k-num">
                    ${showNumber(round(total.minutes / 60, 1))}${total.openEnded ? ` + ${total.openEnded} ca hết mủ` : ''}
                  </td>
                </tr>`,
            )}
          </tbody>
        </table>
      </div>
      <div class="k-scroll mb-3">
        <table class="table table-sm k-table m-0">
          <thead>
            <tr>
              <th>Ngày</th>
              ${shifts.map(([, label]) => html`<th>${label}</th>`)}
            </tr>
          </thead>
          <tbody>
            ${all.map(
              (day) =>
                html`<tr class=${day === today() ? 'table-active' : nothing}>
                  <td>${shortWeekday(day)} ${showShortDay(day)}</td>
                  ${shifts.map(
                    ([code]) =>
                      html`<td>
                        ${ofDay(day)
                          .filter((entry) => entry.code === code)
                          .map(
                            (entry) =>
                              html`<div>
                                ${clock(entry)}${
                                  endsNextDay({ openEnded: false, endTime: '', ...entry }) ? ' (+1 ngày)' : ''
                                }
                                <span class="text-secondary">${entry.crew}</span>
                              </div>`,
                          )}
                      </td>`,
                  )}
                </tr>`,
            )}
          </tbody>
        </table>
      </div>`
  })
}

// ---- the area

async function switchShiftSubTab(tab: SubTab) {
  page.tab = tab
  redraw()
  // The month is read again at each visit, while a day already shown is kept until the day or the
  // factory changes.
  if (tab === 'stats') await loadShiftStats()
  else if (page.history === nothing) await loadShiftHistory()
}

const button = (tab: SubTab, label: string) =>
  html`<button
    type="button"
    class=${page.tab === tab ? 'nav-link active' : 'nav-link'}
    aria-current=${page.tab === tab ? 'true' : nothing}
    data-subtab=${tab}
    @click=${() => switchShiftSubTab(tab)}
  >
    ${label}
  </button>`

/**
 * Both panels stay in the page and the unused one is hidden. The toggle handler records
 * `page.open`, on which `beginLookBack` relies, and loads only a tab that has no content, so
 * closing and reopening costs no read. The date fields set `page` first and then start the read,
 * which takes its day or month from there.
 */
export const lookBack = () =>
  html`<details
    class="card"
    @toggle=${({ target }: Event) => {
      page.open = (target as HTMLDetailsElement).open
      if (page.open && page[page.tab] === nothing) void load()
    }}
  >
    <summary class="card-header">Lịch sử và thống kê ca</summary>
    <div class="card-body">
      <nav class="nav nav-pills mb-2" aria-label="Lịch sử và thống kê ca">
        ${button('history', 'Lịch sử')}${button('stats', 'Thống kê')}
      </nav>
      <div id="shiftHistoryPanel" ?hidden=${page.tab !== 'history'}>
        <div class="k-bar align-items-center mb-2">
          <button type="button" class="btn btn-outline-secondary" aria-label="Ngày trước" @click=${() => moveDay(-1)}>
            ‹
          </button>
          <span style="width:10rem"
            >${dateField({
              id: 'shiftHistoryDate',
              label: 'Ngày',
              value: page.day,
              change(day) {
                page.day = day
                void loadShiftHistory()
              },
            })}</span
          >
          <button type="button" class="btn btn-outline-secondary" aria-label="Ngày sau" @click=${() => moveDay(1)}>
            ›
          </button>
        </div>
        ${page.history}
      </div>
      <div id="shiftStatsPanel" ?hidden=${page.tab !== 'stats'}>
        <div class="mb-2" style="width:10rem">
          ${dateField({
            id: 'shiftStatsMonth',
            label: 'Tháng',
            month: true,
            value: page.month,
            change(month) {
              page.month = month
              void loadShiftStats()
            },
          })}
        </div>
        ${page.stats}
      </div>
    </div>
  </details>`

publish({
  switchShiftSubTab,
  // Wrapped, so that an argument from the caller, such as an event, is not taken for the number of
  // days.
  shiftHistoryPrev: () => moveDay(-1),
  shiftHistoryNext: () => moveDay(1),
  loadShiftHistory,
  loadShiftStats,
  _computeRealizedEndTimes: realizedEnds,
  renderShiftStatsTable: monthTable,
})
