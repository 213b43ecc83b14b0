// The temperatures of an oven over its run, and those of a single trolley while it lay inside. From the open form, saved or
// not, or from a stored sheet. Nothing is written here.
import { html, nothing } from 'lit-html'
import { chart, type ChartConfig } from '#components/pictures/chart'
import { choices } from '#components/choices'
import { openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { reading } from '#components/tables/reading'
import type { LineRecord, TemperatureRow } from '#records/line-records'
import { dryingTrolleys, productionDay } from '#sanxuat/lines/core/line-days'
import {
  type ChartTrolley,
  ovenChart,
  type OvenChart,
  overnightCurve,
  type PreviousRun,
  trolleyCurve,
  type TrolleyCurve,
} from '#sanxuat/drying/core/oven-charts'
import type { TemperaturePoint } from '#sanxuat/drying/core/oven-log'
import { openedSheet } from '#sanxuat/processing/form-rows'
import { fieldText } from '#sanxuat/processing/form-state'
import { addDays, showMinutes, showShortDay } from '#utils/dates'
import { notify } from '#utils/notify'
import { round, showNumber } from '#utils/numbers'
import { loadOvenDay, loadPreviousRun, ovenRunOf } from './oven-ops'
import { collectLog, isFromOvernight, ovenId, typedOvenTimes, dryingRows } from './drying-sheet'

/**
 * b1 and b2 are also the names of the burners in the temperature points, which is how a series
 * finds its colour. These two must stay six-digit hex values, since the fill is made by adding two
 * digits: #c77700 becomes #c777001f, about 12 percent opaque.
 */
const colours = {
  b1: '#c77700',
  b2: '#2f6fb7',
  entry: '#8a4fb0',
  exit: '#c2185b',
  ready: '#0b57d0',
  off: '#a61b14',
  lit: '#14663a',
}

// ---- drawing

interface Mark {
  /**
   * Minute on the x axis, on the same scale as the steps of the drawing.
   */
  at: number
  label: string
  colour: string
  /**
   * Lengths in pixels of stroke and pause, in turn.
   */
  dash: number[]
}
/**
 * The entry and exit of a single trolley.
 */
const SHORT = [3, 3]
/**
 * What happens to the oven as a whole: lighting, heat reached, shutdown.
 */
const LONG = [8, 4]

/** A line from top to bottom, its label above the plot; neighbours stand at two heights. */
const markLine = ({ at, label, colour, dash }: Mark, place: number) => ({
  type: 'line',
  xMin: at,
  xMax: at,
  borderColor: colour,
  borderWidth: 2,
  borderDash: dash,
  label: {
    display: true,
    content: label,
    position: 'end',
    yAdjust: place % 2 ? -38 : -18,
    padding: 2,
    color: colour,
    backgroundColor: 'rgba(255,255,255,.85)',
    font: { weight: 'bold' },
  },
})
/**
 * Drawn before the datasets, so the curves stay on top of the shading. Without a label the spread
 * adds nothing and the box has no label key.
 */
const band = (from: number, to: number, colour: string, label?: string) => ({
  type: 'box',
  xMin: from,
  xMax: to,
  borderWidth: 0,
  backgroundColor: colour,
  drawTime: 'beforeDatasetsDraw',
  ...(label && { label: { display: true, content: label, color: '#4a584f', font: { weight: 'bold' } } }),
})

interface Drawing {
  /**
   * Both ends of the x axis, in the same minutes as the steps, the marks and `off`. Minutes may
   * run past 1440 when a run crosses midnight.
   */
  from: number
  to: number
  steps: readonly TemperaturePoint[]
  marks: readonly Mark[]
  /**
   * Finished annotation objects, such as those from band; the marks, by contrast, are turned into
   * lines by markLine.
   */
  areas?: readonly object[]
  /**
   * The parts are joined into one line under the plot; an empty list hides it.
   */
  subtitle?: readonly string[]
  /** The burners were off after this minute: the lines end here and begin anew. */
  off?: number
}

/**
 * Builds the chart for the whole run and for one trolley alike. Callers choose the window and the
 * marks, and this function decides on the look and on the break in the curves.
 */
function drawing({ from, to, steps, marks, areas = [], subtitle = [], off }: Drawing): ChartConfig {
  // A point without temperatures, set in at the minute of the shutdown, is what breaks both lines.
  const pause = off === undefined ? [] : [{ mins: off, b1: null, b2: null }]
  // With `off` at 1200, steps at 1170 and 1200 come first, then the empty point, then a step at
  // 1800. Without `off` each step is compared with itself, so the first filter keeps them all and
  // the last one none.
  const points = [
    ...steps.filter(({ mins }) => mins <= (off ?? mins)),
    ...pause,
    ...steps.filter(({ mins }) => mins > (off ?? mins)),
  ]
  // A value holds until the next point and then jumps, as the log gives one reading for a span of
  // time. Gaps are bridged only when there is no pause; with one, bridging would draw straight
  // across the hours when the burners were off.
  const series = (burner: 'b1' | 'b2', label: string) => ({
    label,
    data: points.map((point) => ({ x: point.mins, y: point[burner] })),
    borderColor: colours[burner],
    backgroundColor: `${colours[burner]}1f`,
    fill: true,
    stepped: 'before' as const,
    spanGaps: off === undefined,
    pointRadius: 2,
    borderWidth: 2,
  })
  const clock = (minute: unknown) => showMinutes(Number(minute))
  // The top padding and the unclipped annotations belong together: labels are lifted up to 38
  // pixels above the plot and would be cut off otherwise. The cast through unknown switches off
  // type checking for these options, so a misspelt one goes unnoticed.
  return {
    type: 'line',
    data: { datasets: [series('b1', 'ĐĐ1 (°C)'), series('b2', 'ĐĐ2 (°C)')] },
    options: {
      layout: { padding: { top: 44 } },
      interaction: { mode: 'index', intersect: false },
      scales: {
        x: { type: 'linear', min: from, max: to, ticks: { maxTicksLimit: 10, stepSize: 30, callback: clock } },
        y: { grace: '5%', ticks: { callback: (degrees: unknown) => `${showNumber(round(Number(degrees), 1))}°C` } },
      },
      plugins: {
        subtitle: { display: !!subtitle.length, text: subtitle.join('  |  '), position: 'bottom' },
        tooltip: { callbacks: { title: (items: { parsed: { x: number } }[]) => clock(items[0]?.parsed.x) } },
        annotation: { clip: false, annotations: [...areas, ...marks.map(markLine)] },
      },
    },
  } as unknown as ChartConfig
}

function wholeRun(run: OvenChart): ChartConfig | null {
  const { tempLog, trolleys, ovenStart, ovenReady, ovenShutdown } = run
  // A trolley from overnight did not enter during this run, so its entry must not stretch the
  // axis. Its exit does belong here and is counted below.
  const today = trolleys.filter(({ isOvernight }) => !isOvernight)
  const entries = today.map(({ inMins }) => inMins)
  // Trolleys without an exit drop out, while an exit at minute 0 is kept.
  const exits = trolleys.flatMap(({ outMins }) => outMins ?? [])
  const known = [ovenStart, ovenReady, ovenShutdown].filter((minute) => minute !== null)
  const minutes = [...tempLog.map(({ mins }) => mins), ...entries, ...exits, ...known]
  // The smallest and largest of an empty list would be infinite, so the caller gets null and
  // leaves the chart out.
  if (!minutes.length) return null
  const [from, to] = [Math.min(...minutes), Math.max(...minutes)]
  // Entries and exits get thin lines without labels, because there may be many of them close
  // together.
  const thin = (at: number, colour: string) => ({
    type: 'line',
    xMin: at,
    xMax: at,
    borderColor: colour,
    borderWidth: 1,
    borderDash: [2, 3],
  })
  // Gives a list of one or none, so a time that is not known simply spreads into nothing.
  const mark = (at: number | null, label: string, colour: string) =>
    at === null ? [] : [{ at, label: `${label} ${showMinutes(at)}`, colour, dash: LONG }]
  // The axis covers at least an hour: if all that is known lies at minute 420, it runs to 480
  // instead of having no width. The band of the working oven ends at the shutdown or, without one,
  // at the last known minute.
  return drawing({
    from,
    to: Math.max(to, from + 60),
    steps: tempLog,
    areas: [
      ...(ovenStart !== null && ovenReady !== null ? [band(ovenStart, ovenReady, 'rgba(199,119,0,.12)')] : []),
      ...(ovenReady !== null ? [band(ovenReady, ovenShutdown ?? to, 'rgba(20,102,58,.06)')] : []),
      ...entries.map((at) => thin(at, 'rgba(20,102,58,.5)')),
      ...exits.map((at) => thin(at, 'rgba(166,27,20,.5)')),
    ],
    marks: [
      ...mark(ovenStart, 'Mở lò', colours.lit),
      ...mark(ovenReady, 'Đạt nhiệt', colours.ready),
      ...mark(ovenShutdown, 'Tắt lò', colours.off),
    ],
  })
}

/** `run`: whose lighting and shutdown lie in the window. */
function trolleyDrawing(curve: TrolleyCurve, { timeIn, timeOut, outMins }: ChartTrolley, run: OvenChart) {
  // The window comes from the curve, not from the trolley's own times.
  const { from, to, steps, gap, statistics } = curve
  // Oven events show only if they fall inside the window, both ends included. In a window from 480
  // to 720 an event at 720 is drawn and one at 721 is not.
  const within = (at: number | null, label: string, colour: string) =>
    at !== null && from <= at && at <= to ? [{ at, label, colour, dash: LONG }] : []
  // The start of the gap serves twice, as the break in the lines and as the left edge of the grey
  // band, so the two meet. The entry mark stands at the left edge of the window.
  return drawing({
    from,
    to,
    steps,
    subtitle: statistics,
    off: gap?.from,
    areas: gap ? [band(gap.from, gap.to, 'rgba(65,77,70,.12)', 'Lò tắt qua đêm')] : [],
    marks: [
      { at: from, label: `Vào ${timeIn}`, colour: colours.entry, dash: SHORT },
      ...within(run.ovenReady, 'Đạt nhiệt', colours.ready),
      ...within(run.ovenShutdown, 'Tắt lò', colours.off),
      ...(outMins === null ? [] : [{ at: outMins, label: `Ra ${timeOut}`, colour: colours.exit, dash: SHORT }]),
    ],
  })
}

// ---- the dialog

interface Shown {
  about: string
  /**
   * Worked out once, before the dialog opens.
   */
  run: OvenChart
  /** Rejects when it cannot be read. */
  previous: () => Promise<PreviousRun>
}

/**
 * `chosen` and `hint` live as long as the dialog: body reads them at each drawing, and the select
 * changes them and asks for a redraw. A trolley given in `first` is chosen at once and puts its
 * chart above that of the oven.
 */
function openCharts({ about, run, previous }: Shown, first = '') {
  const overnight = run.trolleys.filter(({ isOvernight }) => isOvernight)
  let chosen = first
  let hint = 'Chọn thùng để xem biểu đồ nhiệt riêng'
  const before = reading('Không đọc được nhiệt độ lò của ngày trước.', previous)

  function trolleyChart(trolley: ChartTrolley) {
    // Undefined means that the previous run has not been read, and the place is left to the view
    // of the reading. Null is an answer too and goes on to overnightCurve. Trolleys of the day
    // itself do not wait for it.
    if (trolley.isOvernight && before.data === undefined) return before.view(() => nothing)
    const curve = trolley.isOvernight ? overnightCurve(run, trolley, before.data ?? null) : trolleyCurve(run, trolley)
    if (!curve.steps.length)
      return html`<p class="text-secondary m-0">Không có dữ liệu nhiệt trong thời gian thùng nằm lò</p>`
    // pre-wrap keeps the line breaks that the text of the curve may hold.
    return html`<p class="m-0" style="white-space:pre-wrap">${curve.info}</p>
      ${chart(trolleyDrawing(curve, trolley, run), { label: `Nhiệt độ của thùng ${trolley.trolleyNo}`, height: '20rem' })}`
  }

  function body() {
    const whole = wholeRun(run)
    // Compared as text, because the value of a select is text while a trolley number may be a
    // number. An empty choice, or a number that is not in the run, finds nothing and the hint is
    // shown instead.
    const trolley = run.trolleys.find(({ trolleyNo }) => String(trolleyNo) === chosen)
    const ofOven = whole
      ? chart(whole, { id: 'ovenTempChart', label: 'Nhiệt độ lò cả ngày', height: '22rem' })
      : nothing
    const ofTrolley = html`<div class="k-bar align-items-center">
        <label class="form-label m-0" for="ovenChartTrolley">Nhiệt của từng thùng</label>
        <select
          class="form-select w-auto"
          id="ovenChartTrolley"
          @change=${({ target }: Event) => {
            chosen = (target as HTMLSelectElement).value
            hint = 'Chọn thùng để xem biểu đồ'
            redraw()
          }}
        >
          ${choices(
            run.trolleys.map(({ trolleyNo, timeIn, timeOut }) => ({
              value: String(trolleyNo),
              label: `Thùng #${trolleyNo} (${timeIn}${timeOut ? ` → ${timeOut}` : ''})`,
            })),
            chosen,
            '-- Chọn thùng --',
          )}
        </select>
      </div>
      ${trolley ? trolleyChart(trolley) : html`<p class="text-secondary m-0">${hint}</p>`}`
    // The overnight trolleys are listed only while none is chosen; otherwise a chosen one could
    // appear twice.
    return html`<div class="vstack gap-3">
      <p class="text-secondary m-0">${about}</p>
      ${first ? [ofTrolley, ofOven] : [ofOven, ofTrolley]}
      ${
        !trolley && overnight.length
          ? html`<section class="vstack gap-3" id="overnightCharts">
              <h3 class="h6 m-0">Thùng qua đêm</h3>
              ${overnight.map((one) => html`<div><b>Thùng #${one.trolleyNo}</b> ${trolleyChart(one)}</div>`)}
            </section>`
          : nothing
      }
    </div>`
  }

  openDialog({ id: 'ovenChartModal', size: 'xl', guard: false, title: '🌡 Biểu đồ nhiệt lò sấy', body })
  // Only overnight trolleys need the run before, so without them nothing is loaded. It is not
  // awaited: the dialog is open already and fills in later.
  if (overnight.length) void before.load()
}

/** Of the open form. */
export function openOvenTempChart() {
  const run = ovenChart({
    ...typedOvenTimes(),
    tempLog: collectLog(),
    trolleys: dryingRows(),
    carried: isFromOvernight(),
  })
  // Either the log or the trolleys are enough to open the dialog; it refuses only when both are
  // empty.
  if (!run.tempLog.length && !run.trolleys.length) return notify('Chưa có dữ liệu nhiệt độ hoặc thùng sấy', 'warning')
  // Taken now and not inside the loader, so that the previous run is looked up for the sheet as it
  // stood when the dialog opened.
  const [oven, day, source] = [
    ovenId(),
    fieldText('lineRecordProductionDate'),
    openedSheet.record?.stageData?.say?.overnightFrom,
  ]
  openCharts({
    about: 'Theo số liệu đang có trong phiếu, kể cả phần chưa lưu.',
    run,
    previous: () => loadPreviousRun(oven, day, source),
  })
}

/** Of a trolley on a stored sheet; `day` is its own in a campaign of many days. */
export async function openTrolleyChart(record: LineRecord, trolleyNo: number | string, day?: string) {
  const stage = record.stageData?.say ?? {}
  // An empty date on the record counts as missing and falls through to the production day.
  const worked = day ?? (record.date || productionDay(record))
  try {
    // What the sheets of an oven share may be newer than what this one was saved with.
    const shared = day ? null : await loadOvenDay(stage.ovenId ?? '', productionDay(record), record.taodongDate)
    // With a day given, loadOvenDay is not called and the stage is used just as it was saved.
    const run = day ? stage : ovenRunOf(stage, shared)
    // A trolley of the evening leaves on the next morning.
    const ofDay = ({ date, from = '' }: TemperatureRow) =>
      !day || !date || date === day || (date === addDays(day, 1) && from < '12:00')
    // For the day 2026-03-10 a log row dated 2026-03-11 stays if it starts at 05:30 and is dropped
    // at 12:00; times written as HH:MM sort correctly as text. Rows without a date stay as well.
    // Trolleys are stricter: their own date must be that day.
    openCharts(
      {
        about: `Phiếu ${record.recordCode ?? ''} · ${showShortDay(worked)}`,
        run: ovenChart({
          ...run,
          tempLog: run.tempLog?.filter(ofDay),
          trolleys: dryingTrolleys(record).filter(({ date }) => !day || date === day),
          carried: !!stage.overnightFrom,
          day,
        }),
        previous: () => loadPreviousRun(stage.ovenId ?? '', worked, stage.overnightFrom),
      },
      String(trolleyNo),
    )
  } catch (error) {
    // The message on the screen gives only general advice, so the cause is kept in the console.
    console.error('[oven charts]', error)
    notify('Không đọc được nhiệt độ lò. Kiểm tra mạng rồi thử lại.', 'error')
  }
}
