// The report tab: figures of a period, their charts, and the latest check-ins.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { selectField } from '#components/fields/select-field'
import { chart, type ChartConfig } from '#components/pictures/chart'
import { failure } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import { addCard, whenOpened } from '#diemdanh/page'
import { addDays, shortWeekday, showDay, showDayTime, today } from '#utils/dates'
import { toldApart } from '#utils/lists/namesakes'
import { showNumber } from '#utils/numbers'
import { type Figures, getHeatmapColor, type Method, offlineRate, type Range } from './core/figures'
import { loadDashboardData, loadRecent, onStatsTeamFilterChange, setTimeRange, reportState } from './report'

/**
 * The key goes into the report's state and on to daysOf, the label is only shown.
 */
const ranges: [Range, string][] = [
  ['today', 'Hôm nay'],
  ['week', '7 ngày'],
  ['month', '30 ngày'],
  ['all', 'Tất cả'],
]
/**
 * Fixes the order and colours of the ring. A method added to the figures must be added here too,
 * or the ring leaves it out without a type error.
 */
const slices: [Method, label: string, colour: string][] = [
  ['FACE_ID_OFFLINE', 'Offline', '#10b981'],
  ['FACE_ID_ONLINE', 'Online', '#3b82f6'],
  ['FACE_ID_LIVE', 'Live', '#f59e0b'],
  ['FACE_ID_MULTIPLE', 'Multiple', '#a855f7'],
  ['MANUAL_OVERRIDE', 'Manual', '#ef4444'],
]
const ORANGE = '#f97316'
/**
 * Counts of check-ins have no fractions, so the axis starts at zero and its ticks are whole
 * numbers.
 */
const whole = { beginAtZero: true, ticks: { precision: 0 } }

/**
 * Draws one of two sources, depending on what was read last. Seven counted days come as bars, and
 * a period's figures as a line. Reading a period clears the seven days, so the line returns then.
 */
function trend(): ChartConfig {
  // The day's number loses its leading zero: 2026-12-03 ends in 03 and is labelled 3.
  if (reportState.week)
    return {
      type: 'bar',
      data: {
        labels: reportState.week.map(([day]) => `${shortWeekday(day)} ${+day.slice(8)}`),
        datasets: [
          {
            label: 'Số lượt điểm danh',
            data: reportState.week.map(([, n]) => n),
            backgroundColor: ORANGE,
            borderRadius: 6,
          },
        ],
      },
      options: { plugins: { legend: { display: false } }, scales: { y: whole } },
    }
  // Today and the six days before at zero, so that a period without check-ins still has a chart
  // with dated labels.
  const empty = Array.from({ length: 7 }, (_, at): [string, number] => [addDays(today(), at - 6), 0])
  // The period's days are only those with check-ins, seven at most. Days between them are missing
  // from the line, not drawn as zero.
  const days = reportState.figures?.byDay.length ? reportState.figures.byDay : empty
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

/**
 * Labels, numbers and colours are matched by position, so all three are taken from the same list.
 */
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

/**
 * Expects one count for each hour from 0 to 23, as the index serves as the hour shown.
 */
function heatmap({ hours }: Figures) {
  // Each hour is coloured by its share of the busiest one: with 4 at the peak, an hour with 1 has
  // 0.25 and gets the second blue. When nobody has checked in the peak is 0, and the share is set
  // to 0 instead of dividing by it.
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

/**
 * Picture and class by place in the list. Places from the fourth on have no entry and show their
 * number.
 */
const medals = [
  ['🥇', 'gold'],
  ['🥈', 'silver'],
  ['🥉', 'bronze'],
]
/**
 * Keeps the order it is given, since figuresOf has already ranked the people and cut the list to
 * ten. The rate is a finished text that only needs its percent sign.
 */
function top(figures: Figures) {
  // Takes the whole list first, as namesakes can be told apart only by comparing all rows, and
  // returns a function that names one row.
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

/**
 * Two stored names share the Face ID label. Any method not listed here, and a missing one, is
 * shown as done by hand.
 */
const methodNames: Record<string, string> = {
  FACE_ID_OFFLINE: '🔒 Offline',
  FACE_ID_ONLINE: '🌐 Online',
  FACE_ID_LIVE: '🎯 Live',
  FACE_ID_MULTIPLE: '👥 Multiple',
  FACE_ID: '📷 Face ID',
  PHOTO_RECOGNITION: '📷 Face ID',
}
/**
 * Any other status, REJECTED among them, gets the plain look, with its stored text shown as it is.
 */
const looks: Record<string, string> = { APPROVED: 'k-st ok', PENDING: 'k-st warn' }

/**
 * Has three outcomes: the list or a word that there is none, a failure alone, or a failure above
 * the rows read earlier. loadRecent leaves those rows in place when it fails. It also reports a
 * problem when it succeeds without a network, as the rows may then be old.
 */
const recent = () => {
  const { recentProblem: problem } = reportState
  // Check-ins carry the name and code under other keys than performers do, so they are mapped
  // here. A missing name becomes empty and is shown as an unknown person.
  const shown = toldApart(reportState.recent, ({ employeeName = '', employeeCode }) => ({
    name: employeeName,
    code: employeeCode,
  }))
  // The time is cut by position, first five characters and then everything from the twelfth, so it
  // depends on the layout showDayTime gives. With 23/12/2026 08:05 that leaves 23/12 and 08:05. A
  // confidence of 0 is still shown, since only its type is tested.
  const list = reportState.recent.length
    ? html`<ul class="list-group">
        ${reportState.recent.map((row) => {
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
  // The problem is checked only now because the list is needed either way.
  if (!problem) return list
  // With no rows the list is left out: its text would claim there are no check-ins, when they
  // merely could not be read.
  return html`${failure('Chưa tải được điểm danh gần đây.', problem, () => void loadRecent())}
  ${reportState.recent.length ? list : nothing}`
}

const card = (title: string, body: unknown) =>
  html`<section class="mt-3">
    <h2 class="h5">${title}</h2>
    ${body}
  </section>`

/**
 * Draws everything from reportState. Buttons and filter change that state through their handlers,
 * which start a new reading. The latest check-ins stand outside the condition on the figures, so
 * they show even when the period could not be read.
 */
function view() {
  // Figures of an earlier reading may still be here beside a problem. They are then hidden, as
  // they could belong to another period or team than the one chosen.
  const { range, team, teams, figures, apart, since, problem } = reportState
  const percent = (value: number) => `${showNumber(value, 1)}%`
  // An average that is null and a period without check-ins both show 0%. The notes on a cut-off
  // reading and on uncounted people appear only when there is something to tell.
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
                Khoảng này có nhiều hơn ${showNumber(reportState.read)} lượt: chỉ tính ${showNumber(reportState.read)}
                lượt mới nhất, từ ${showDay(since)}.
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

// The function itself is handed over, not its result, so that each drawing reads the current
// state.
addCard('report', 10, 'reportCards', view)
// Two separate readings, each with a problem text of its own: if one fails, the other part of the
// tab still fills.
whenOpened(['report'], loadDashboardData)
whenOpened(['report'], loadRecent) // who checks people in looks here for the one that is missing
