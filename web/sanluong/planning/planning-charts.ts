// Charts of land-use planning: projects, handover years, teams, planting years.
import { doiTenTat } from '#sanluong/core/names'
import type { ChartOptions, LegendItem } from 'chart.js'
import { nothing } from 'lit-html'
import { chart, type ChartConfig } from '#components/pictures/chart'
import '#components/pictures/chart-fullscreen'
import type { PlanningLink } from '#records/planning'
import { handoverColour, KEPT_COLOUR } from '#sanluong/map/core/map-colours'
import { round, showNumber } from '#utils/numbers'
import { groupByTeam, groupByProject, groupByYear, lotOfLink } from './core/planning-groups'

/**
 * Grey for the year 0, which stands for projects whose handover year is not known.
 */
const UNDATED = '#64748b'
/**
 * A year of 0 is falsy and gets the grey, so handoverColour is asked about known years only.
 */
export const yearColour = (year: number) => (year ? handoverColour(year) : UNDATED)
export const yearName = (year: number) => (year ? `Bàn giao ${year}` : 'Chưa rõ năm')
/**
 * Falls back to the bare code when doiTenTat gives nothing, so a bar, a row or a filter option
 * keeps a label.
 */
export const teamName = (code: string) => doiTenTat(code) || code

const ha = (value: unknown) => `${showNumber(value, 2)} ha`
const whole = { callback: (value: unknown) => showNumber(value, 0) }
const titled = (text: string) => ({ display: true, text, font: { size: 13, weight: 600 as const } })

/** Where one series has a colour for each bar: an entry for each meaning. A press on it changes nothing. */
const _chuGiai = (items: readonly (readonly [name: string, colour: string])[]) => ({
  position: 'bottom' as const,
  // Chart.js would by default show or hide the dataset that an entry belongs to. These entries
  // stand for colours inside one series and carry no datasetIndex, so the press is disabled.
  onClick: () => {},
  labels: {
    boxWidth: 12,
    boxHeight: 12,
    font: { size: 13 },
    usePointStyle: false,
    // Takes the place of Chart.js's own entries, one for each dataset, which could not explain
    // bars coloured one by one.
    generateLabels: () =>
      items.map(([text, fillStyle], index): LegendItem => ({
        text,
        fillStyle,
        strokeStyle: fillStyle,
        lineWidth: 0,
        index,
      })),
  },
})

type Look = ChartOptions<'bar'>
/**
 * `data` is a plain object and the config is cast, so the compiler does not check datasets against
 * the chart type. That lets yearCharts mix a line into a bar chart, but a misspelt dataset option
 * goes unnoticed here.
 */
const drawn = (id: string, label: string, height: number, data: object, options: Look, type = 'bar') =>
  chart({ type, data, options } as ChartConfig, { id, label, height: `${height}px` })

/**
 * Pixels for horizontal bars, with tighter rows above 40 projects: 4 projects get the minimum of
 * 200, 20 get 600 and 50 get 1080.
 */
const projectHeight = (count: number) => Math.max(200, count > 40 ? count * 20 + 80 : count * 26 + 80)

export function projectChart(rows: readonly PlanningLink[]) {
  // The filter makes a new array, so sorting in place leaves the grouped result alone. Labels,
  // areas, colours and tooltips all go by this order, largest area first.
  const projects = groupByProject(rows)
    .filter(({ kept }) => !kept)
    .sort((a, b) => b.dt - a.dt)
  // The count also sets bar thickness: 30 projects get bars of 16 pixels, 40 get 12 and 60 get 9.
  const count = projects.length
  if (!count) return nothing
  const title = `Toàn bộ ${count} dự án thu hồi (ha) — màu theo năm bàn giao`
  // Infinity puts the undated year last: 0, 2030, 2027 become 2027, 2030, 0. The Set leaves at
  // most one 0, so Infinity is not subtracted from itself, which would give NaN.
  const years = [...new Set(projects.map(({ nam }) => nam))].sort((a, b) => (a || Infinity) - (b || Infinity))
  return drawn(
    'qhChart',
    title,
    projectHeight(count),
    {
      labels: projects.map(({ duAn }) => duAn),
      datasets: [
        {
          label: 'Diện tích (ha)',
          data: projects.map(({ dt }) => round(dt, 2)),
          backgroundColor: projects.map(({ nam }) => yearColour(nam)),
          barThickness: count > 55 ? 9 : count > 35 ? 12 : 16,
          maxBarThickness: 18,
        },
      ],
    },
    {
      indexAxis: 'y',
      scales: {
        x: { beginAtZero: true, ticks: whole },
        y: {
          ticks: {
            autoSkip: false,
            font: { size: count > 40 ? 12 : 13 },
            // Shortens only the axis text, to 33 characters and an ellipsis; the full name stays
            // in `labels`. The position matches `projects` because autoSkip is off and there is
            // one tick for each project.
            callback: (_, at) => {
              const name = projects[at]?.duAn ?? ''
              return name.length > 34 ? `${name.slice(0, 33)}…` : name
            },
          },
        },
      },
      plugins: {
        title: titled(title),
        legend: _chuGiai(years.map((year) => [yearName(year), yearColour(year)])),
        tooltip: {
          callbacks: {
            // dataIndex is the bar's place in `projects`, since the data was mapped from that
            // array in the same order.
            label: ({ dataIndex }) => {
              const { dt, soLo, nam } = projects[dataIndex]!
              return `${ha(dt)} · ${soLo} lô · bàn giao ${nam || '?'}`
            },
          },
        },
      },
    },
  )
}

/**
 * Gives an array of two charts, or `nothing` when there is no year, so yearTable has to cope with
 * both. In the first chart the line has the lower `order`, which Chart.js draws on top of the
 * bars.
 */
export function yearCharts(rows: readonly PlanningLink[]) {
  const { years } = groupByYear(rows)
  if (!years.length) return nothing
  const labels = years.map(({ nam }) => (nam ? String(nam) : 'chưa rõ'))
  // Shared by the datasets and the legend so that their wording agrees. The legend shows the bars
  // in a neutral grey because each bar has the colour of its own year.
  const [gone, left] = ['Thu hồi trong năm (ha)', 'Cao su còn lại (ha)']
  const roadTitle = 'Lộ trình thu hồi & diện tích cao su còn lại (ha)'
  const countTitle = 'Số dự án và số lô bàn giao theo năm'
  return [
    drawn(
      'qhChartNam',
      roadTitle,
      300,
      {
        labels,
        datasets: [
          {
            label: gone,
            data: years.map(({ dt }) => dt),
            backgroundColor: years.map(({ nam }) => yearColour(nam)),
            order: 2,
          },
          {
            type: 'line',
            label: left,
            data: years.map(({ conLai }) => conLai),
            order: 1,
            borderColor: KEPT_COLOUR,
            backgroundColor: KEPT_COLOUR,
            borderWidth: 2.5,
            pointRadius: 4,
            pointHoverRadius: 6,
            tension: 0.25,
            fill: false,
          },
        ],
      },
      {
        scales: { y: { beginAtZero: true, ticks: whole } },
        plugins: {
          title: titled(roadTitle),
          legend: _chuGiai([
            [gone, '#94a3b8'],
            [left, KEPT_COLOUR],
          ]),
          tooltip: { callbacks: { label: ({ dataset, parsed }) => `${dataset.label}: ${ha(parsed.y)}` } },
        },
      },
    ),
    drawn(
      'qhChartNamDA',
      countTitle,
      260,
      {
        labels,
        datasets: [
          { label: 'Số dự án', data: years.map(({ soDA }) => soDA) },
          { label: 'Số lô', data: years.map(({ soLo }) => soLo) },
        ],
      },
      { scales: { y: { beginAtZero: true, ticks: { precision: 0 } } }, plugins: { title: titled(countTitle) } },
    ),
  ]
}

export function teamChart(rows: readonly PlanningLink[]) {
  // Each year becomes one dataset with a value for each team. A team that loses nothing in a year
  // gets 0, which keeps the values in step with the team labels.
  const { groups, years } = groupByTeam(rows)
  if (!groups.length) return nothing
  const title = 'Mỗi đội mất bao nhiêu, năm nào — và giữ lại bao nhiêu (ha)'
  // White edges part neighbouring segments of a stacked bar. Chart.js leaves out the border at a
  // bar's base unless borderSkipped is false.
  const segment = { borderColor: '#fff', borderWidth: { left: 1, right: 1 }, borderSkipped: false }
  return drawn(
    'qhChartDoi',
    title,
    Math.max(240, groups.length * 38 + 110),
    {
      labels: groups.map(({ doi }) => teamName(doi)),
      datasets: [
        ...years.map((year) => ({
          label: yearName(year),
          data: groups.map(({ nam }) => round(nam.get(year) ?? 0, 2)),
          backgroundColor: yearColour(year),
          ...segment,
        })),
        {
          label: 'Cao su giữ lại',
          data: groups.map(({ kept }) => round(kept, 2)),
          backgroundColor: KEPT_COLOUR,
          ...segment,
        },
      ],
    },
    {
      indexAxis: 'y',
      scales: { x: { stacked: true, beginAtZero: true, ticks: whole }, y: { stacked: true } },
      plugins: {
        title: titled(title),
        tooltip: { callbacks: { label: ({ dataset, parsed }) => `${dataset.label}: ${ha(parsed.x)}` } },
      },
    },
  )
}

/** How young the gardens are that will go. */
const classes = [
  ['Trồng từ 2015 — vườn còn non', '#dc2626'],
  ['Trồng 2010–2014', '#f59e0b'],
  ['Trồng trước 2010', '#94a3b8'],
] as const
/**
 * Both limits are inclusive: 2015 falls in the first class, 2014 and 2010 in the second, 2009 in
 * the third.
 */
const classOf = (planted: number) => classes[planted >= 2015 ? 0 : planted >= 2010 ? 1 : 2]

export function plantingChart(rows: readonly PlanningLink[]) {
  const years = new Map<number, { dt: number; lots: Set<string> }>()
  for (const row of rows) {
    // Empty text gives 0 and other text NaN; both are falsy, so a part without a usable planting
    // year is left out, as are the parts that are kept.
    const planted = Number(row.namTrong)
    if (row.laConLai || !planted) continue
    const year = years.get(planted) ?? { dt: 0, lots: new Set() }
    // The map holds the same object that the next lines change, so storing it before adding is
    // enough.
    years.set(planted, year)
    year.dt += Number(row.dienTich) || 0
    // A lot cut for several projects has several rows. The Set counts it once, while the area of
    // each part is added.
    year.lots.add(lotOfLink(row))
  }
  if (!years.size) return nothing
  // A Map keeps the order in which years were first met, so they are sorted here for the axis; the
  // tooltip finds its year by the same order.
  const all = [...years].sort(([a], [b]) => a - b)
  const title = 'Diện tích sắp thu hồi theo NĂM TRỒNG'
  return drawn(
    'qhChartLo',
    title,
    280,
    {
      labels: all.map(([planted]) => String(planted)),
      datasets: [
        {
          label: 'Diện tích sẽ thu hồi (ha)',
          data: all.map(([, { dt }]) => round(dt, 2)),
          backgroundColor: all.map(([planted]) => classOf(planted)[1]),
        },
      ],
    },
    {
      scales: { x: { ticks: { maxRotation: 90 } }, y: { beginAtZero: true, ticks: whole } },
      plugins: {
        title: titled(title),
        legend: _chuGiai(classes),
        tooltip: {
          callbacks: {
            label: ({ dataIndex }) => {
              const [planted, { dt, lots }] = all[dataIndex]!
              return `${ha(dt)} · ${lots.size} lô · trồng ${planted}`
            },
          },
        },
      },
    },
  )
}
