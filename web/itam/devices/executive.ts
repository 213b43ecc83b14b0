// The executive panel: key figures, what should be done first, charts; each leads into the filtered list.
import type { ChartOptions, ChartType } from 'chart.js'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { drawChart, loadCharts } from '#components/pictures/chart'
import { drawNow, redraw, show } from '#components/screens'
import { ages, countOfAge, countOfTier, figures, type Figures } from '#itam/core/figures'
import { byAge, byConfig, type Filters, jump, statuses } from '#itam/core/filters'
import { type Tier, tiers } from '#itam/core/hardware'
import { type Device, devDeptLabel, page } from '#itam/page'
import { whenIdle } from '#utils/page/idle'
import { showNumber } from '#utils/numbers'
import { publish } from '#utils/modules'
import { list, showList } from './list'

/** The devices as they were when the panel was opened. */
let seen: Device[] = []
/**
 * Undefined until renderReport has counted. The view reads this as a sign to leave out the key
 * figures and hide the charts.
 */
let report: Figures | undefined

// ---- ways into the list

function lead(filters: Filters) {
  // Cleared before showList, whose call of choose() asks for a redraw, so that redraw already
  // finds no panel open.
  page.panel = ''
  showList(filters)
}
/**
 * byAge receives the current filters of the list, whereas byConfig below gets the tier and label
 * alone. In both cases choose() merges the result into the filters in use.
 */
export const setAgeFilter = (from: number | null | undefined, to: number | null | undefined, label: string) =>
  lead(byAge(list.filters, from, to, label))
export const setCfgFilter = (tier: Tier, label: string) => lead(byConfig(tier, label))
export const execJump = (key: string) => lead(jump(list.filters, key))

// ---- pieces

export const kpiC = (value: unknown, label: string, colour = '') =>
  html`<div class="k-kpi">${label}<b style=${colour ? `color:${colour}` : nothing}>${value}</b></div>`

/**
 * Also used by the Linux panel. A colour paints both the left border and the number, while the
 * look ok turns the number green through a class.
 */
export const exCard = (value: unknown, title: string, subtitle: string, colour = '', look = '') =>
  html`<div class="k-kpi" style=${colour ? `border-left-color:${colour}` : nothing}>
    ${title}<b class=${look === 'ok' ? 'text-success' : ''} style=${colour ? `color:${colour}` : nothing}>${value}</b>
    <small class="text-secondary">${subtitle}</small>
  </div>`

type Severity = 'hi' | 'mid' | 'lo'
const marks: Record<Severity, [colour: string, word: string]> = {
  hi: ['var(--k-bad)', 'Gấp'],
  mid: ['var(--k-warn)', 'Nên làm'],
  lo: ['var(--k-info)', 'Theo dõi'],
}

/**
 * The button appears when a key is given, and that key goes to execJump to open the matching list.
 */
export const actionRow = (severity: Severity, title: string, description: string, key?: string) =>
  html`<li class="list-group-item d-flex flex-wrap align-items-center gap-2">
    <span class="fw-semibold" style="color:${marks[severity][0]}">● ${marks[severity][1]}</span>
    <span class="flex-fill"><strong>${title}</strong> <small class="text-secondary">${description}</small></span>
    ${key && button('Xem ›', () => execJump(key), { look: 'btn btn-sm btn-outline-secondary' })}
  </li>`

/**
 * The order here is the order on screen, since nothing sorts by severity. A key has to exist in
 * statuses, because executivePanel looks it up without a check, and the same key is handed to
 * jump() by the button.
 */
const advice: [severity: Severity, key: string, title: string, description: string][] = [
  ['hi', 'malware', 'có mối đe dọa chưa xử lý', 'Quét lại và cách ly máy.'],
  ['hi', 'crack', 'dùng bản quyền bẻ khóa', 'Gỡ công cụ bẻ khóa, mua hoặc cấp lại giấy phép.'],
  ['mid', 'eol', 'chạy Windows hết hỗ trợ', 'Nâng cấp hệ điều hành hoặc thay máy.'],
  ['mid', 'unpatched', 'lâu chưa vá lỗi', 'Bật cập nhật tự động và kiểm tra lại.'],
  ['lo', 'watch', 'có phần mềm cần kiểm soát', 'Xác minh nhu cầu và giấy phép.'],
  ['lo', 'off', 'đang offline', 'Kiểm tra máy còn dùng hay agent đã dừng.'],
]

// ---- charts

const palette = ['--k-c1', '--k-c2', '--k-c3', '--k-c4', '--k-c5', '--k-c6']

/** In the place of the chart that was on this canvas. */
export function replaceChart(
  id: string,
  type: ChartType,
  labels: string[],
  values: number[],
  extra: ChartOptions = {},
) {
  // A canvas cannot resolve CSS variables, so the colours are read from the body as real values at
  // the moment of drawing.
  const look = getComputedStyle(document.body)
  // The palette starts over when it runs out: with six colours the seventh label, at index 6, gets
  // the first one again.
  const backgroundColor = labels.map((_, at) => look.getPropertyValue(palette[at % palette.length]!).trim())
  // Bars carry their labels on the axis, so a legend is shown for the other types alone.
  const legend = { display: type !== 'bar', position: 'bottom', labels: { boxWidth: 12, font: { size: 13 } } }
  // The extra options are spread last and one level deep. An extra with its own plugins would
  // replace the legend set here instead of adding to it.
  return drawChart(id, {
    type,
    data: { labels, datasets: [{ data: values, backgroundColor, borderWidth: 0 }] },
    options: { responsive: true, maintainAspectRatio: false, plugins: { legend }, ...extra } as ChartOptions,
  })
}

/**
 * The return type is a tuple so that the result can be spread straight into the labels and values
 * of replaceChart.
 */
type Share = (counts: [string, number][]) => [labels: string[], values: number[]]
const split: Share = (counts) => [counts.map(([label]) => label), counts.map(([, value]) => value)]

/**
 * The id names both the canvas that executivePanel creates and the target that replaceChart draws
 * on, so the two must stay equal. Go by the title for the content: chFactory holds operating
 * systems.
 */
const charts: [id: string, title: string, draw: (now: Figures) => Promise<unknown>][] = [
  ['chFactory', 'Hệ điều hành', ({ systems }) => replaceChart('chFactory', 'doughnut', ...split(systems))],
  ['chOwn', 'Sở hữu', (now) => replaceChart('chOwn', 'doughnut', ...split(now.owners))],
  ['chType', 'Loại máy', (now) => replaceChart('chType', 'doughnut', ...split(now.types))],
  [
    'chDept',
    'Đơn vị có nhiều máy nhất',
    (now) =>
      replaceChart('chDept', 'bar', ...split(now.departments), {
        indexAxis: 'y',
        scales: { x: { ticks: { precision: 0 } }, y: { ticks: { autoSkip: false } } },
      } as ChartOptions),
  ],
  ['chHealth', 'Tình trạng', (now) => replaceChart('chHealth', 'bar', ...split(now.health))],
]

/** Key figures and charts of the devices as they are now. */
export async function renderReport() {
  // Counts the devices in seen, not page.devices, so the figures agree with the advice and the
  // shortcuts, which read the same array.
  const now = figures(seen, page.volume, devDeptLabel)
  await whenIdle(100) // a thousand computers take a phone as long as drawing them
  report = now
  // Has to come before the charts are drawn: the row of canvases is hidden while report is
  // undefined, and a hidden container has no size for a responsive chart to fill.
  drawNow()
  await Promise.all(charts.map(([, , draw]) => draw(now)))
}

/**
 * Takes the current devices and redraws. Advice and shortcuts follow at once because they are
 * counted while drawing; key figures and charts keep their old numbers until renderReport runs.
 */
export function renderExec() {
  seen = page.devices
  redraw()
}

export async function toggleExec() {
  page.panel = page.panel === 'exec' ? '' : 'exec'
  if (page.panel !== 'exec') return redraw()
  // Dropped before the first draw, so reopening the panel does not show the figures of the last
  // visit while the new ones are being counted.
  report = undefined
  renderExec()
  show('execPanel', executivePanel)
  // Drawn right away, not at the next redraw, because the next line needs the panel's element in
  // the page to scroll to it.
  drawNow()
  document.getElementById('execPanel')?.scrollIntoView({ behavior: 'smooth' })
  try {
    await loadCharts()
  } catch (error) {
    return console.error('[ITAM]', error) // the panel stands without figures and charts
  }
  // Loading the chart library takes time, and the user may have closed the panel or opened another
  // one meanwhile, so the state is checked again.
  if (page.panel === 'exec') await renderReport()
}

// ---- the view

const keyFigures = (now: Figures) => {
  const red = 'var(--k-bad)'
  return html`<section class="k-kpis" aria-label="Số liệu">
    ${kpiC(now.total, 'Tổng máy')} ${kpiC(`${now.online}%`, 'Đang online')}
    ${kpiC(`${now.activated}%`, 'Win đã kích hoạt')} ${kpiC(`${now.protected}%`, 'AV bảo vệ tốt')}
    ${kpiC(now.office, 'Office chưa KH', red)} ${kpiC(now.issues, 'Cần chú ý', red)}
    ${kpiC(now.watched, 'PM kiểm soát', red)}
  </section>`
}

/**
 * A count of zero disables the button, as there would be no computers to lead to.
 */
const shortcut = (label: string, count: number, run: () => void) =>
  button(html`${label}: <strong>${showNumber(count)}</strong>`, run, { disabled: !count })

export function executivePanel() {
  const actions = advice.flatMap(([severity, key, title, description]) => {
    // Uses the same tests as the status filter of the list. The count covers all devices in seen,
    // whatever the list is filtered by at the moment.
    const count = seen.filter((device) => statuses[key]!.test(device, page.volume)).length
    // flatMap drops the empty array, so advice that concerns no computer leaves no row, and a list
    // without rows gives the message that nothing needs doing.
    return count ? [actionRow(severity, `${count} máy ${title}`, description, key)] : []
  })
  return html`${report && keyFigures(report)}
    <div class="card">
      <h2 class="card-header h6 m-0">Việc nên làm</h2>
      <ul class="list-group list-group-flush">
        ${actions.length ? actions : html`<li class="list-group-item">✓ Không có việc nào cần làm.</li>`}
      </ul>
    </div>
    <div class="card card-body d-grid gap-2">
      <div class="k-bar align-items-center">
        <strong>Tuổi máy</strong>
        ${ages.map((age) => shortcut(age[2], countOfAge(seen, age), () => setAgeFilter(...age)))}
      </div>
      <div class="k-bar align-items-center">
        <strong>Cấu hình</strong>
        ${[...Object.values(tiers), { tier: '?', label: 'Chưa đủ dữ liệu' } as const].map(({ tier, label }) =>
          shortcut(label, countOfTier(seen, tier), () => setCfgFilter(tier, label)),
        )}
      </div>
    </div>
    <div class="row g-2" ?hidden=${!report}>
      ${charts.map(
        ([id, title]) =>
          html`<div class=${id === 'chDept' || id === 'chHealth' ? 'col-12 col-lg-6' : 'col-12 col-md-4'}>
            <div class="card h-100">
              <h2 class="card-header h6 m-0">${title}</h2>
              <div class="card-body">
                <div class="k-chart" style="height:16rem">
                  <canvas id=${id} role="img" aria-label=${title}></canvas>
                </div>
              </div>
            </div>
          </div>`,
      )}
    </div>`
}

// The keys are the published names. replaceChart goes out as _mkChart, so renaming the function
// must leave that key as it is.
publish({
  setAgeFilter,
  setCfgFilter,
  execJump,
  toggleExec,
  actionRow,
  _mkChart: replaceChart,
  renderReport,
  renderExec,
})
