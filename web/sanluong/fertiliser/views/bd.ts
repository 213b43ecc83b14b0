// "Biểu đồ": the year's applications over time.
import { html } from 'lit-html'
import { chart, type ChartConfig } from '#components/pictures/chart'
import '#components/pictures/chart-fullscreen'
import { empty } from '#components/screens'
import type { WorkItem } from '#records/fertiliser'
import { amountsByKind, scaleAmounts } from '#sanluong/fertiliser/calculations'
import { BAG_KG, WORK_ITEMS, TEN } from '#sanluong/fertiliser/constants'
import { endLabels, stackTotals } from '#sanluong/fertiliser/chart-labels'
import { screenState, teamName, programme } from '#sanluong/fertiliser/programme'
import { tienDo, tienDoTheoNgay, totalProgress } from '#sanluong/fertiliser/progress'
import { showPercent } from '#sanluong/fertiliser/texts'
import { addDays, showShortDay, today, weekStart } from '#utils/dates'
import { showNumber } from '#utils/numbers'

export const shared = { to: false, search: false }

const colours = ['#16673c', '#c05621', '#2b6cb0', '#805ad5']
const names: Record<WorkItem, string> = { vc1: 'VC lần 1', vc2: 'VC lần 2', hcvs: 'HCVS' }

/** Room for the text above a value that reaches the top, in pixels. */
const ABOVE = { padding: { top: 16 } }

function overTime(): ChartConfig {
  const { ngay, s, kh } = tienDoTheoNgay(programme.cfg, programme.plans, programme.diary, screenState.doi)
  return {
    type: 'line',
    data: {
      labels: ngay.map((day) => showShortDay(day)),
      datasets: WORK_ITEMS.filter(({ key }) => kh[key] > 0).map(({ key, label }, at) => ({
        label,
        bpTen: names[key],
        data: s[key],
        borderColor: colours[at]!,
        backgroundColor: colours[at]!,
        pointRadius: 0,
        borderWidth: 2.5,
      })),
    },
    options: {
      layout: ABOVE,
      scales: { y: { beginAtZero: true, title: { display: true, text: '% diện tích kế hoạch' } } },
    },
    plugins: [endLabels((value) => showPercent(value))],
  } as ChartConfig
}

/** Tonnes by week and kind. */
function byWeek(): ChartConfig {
  const weeks = new Map<string, number[]>()
  for (const { ngay, doi, bao } of programme.diary) {
    if (!ngay || (screenState.doi && doi !== screenState.doi)) continue
    const week = weekStart(ngay)
    const old = weeks.get(week) ?? [0, 0, 0, 0]
    weeks.set(
      week,
      scaleAmounts(amountsByKind(bao), BAG_KG).map((kg, kind) => old[kind]! + kg),
    )
  }
  const all = [...weeks.keys()].sort()
  const days: string[] = []
  for (let week = all[0] ?? ''; week && week <= all.at(-1)!; week = addDays(week, 7)) days.push(week)
  return {
    type: 'bar',
    data: {
      labels: days.map((week) => `${showShortDay(week)}–${showShortDay(addDays(week, 6))}`),
      datasets: TEN.map((label, kind) => ({
        label,
        data: days.map((week) => (weeks.get(week)?.[kind] ?? 0) / 1000),
        backgroundColor: colours[kind]!,
      })),
    },
    options: {
      layout: ABOVE,
      scales: { x: { stacked: true }, y: { stacked: true, title: { display: true, text: 'Tấn phân đã bón' } } },
    },
    plugins: [stackTotals((value) => showNumber(value, 1))],
  } as ChartConfig
}

/** Percent of each team's area, by work item. */
function byTeam(): ChartConfig {
  const teams = [...new Set(programme.plans.map(({ doi }) => doi))].sort()
  const found = teams.map((team) => tienDo(programme.cfg, programme.plans, programme.diary, today(), team).hang)
  return {
    type: 'bar',
    data: {
      labels: teams.map((team) => `${team} · ${teamName(team).replace('Đội sản xuất ', '')}`),
      datasets: WORK_ITEMS.map(({ label }, at) => ({
        label,
        backgroundColor: colours[at]!,
        data: found.map((items) => {
          const { plannedHa, appliedHa } = totalProgress(items[at]!.rows)
          return plannedHa > 0 ? (appliedHa / plannedHa) * 100 : null
        }),
      })),
    },
    options: { scales: { y: { beginAtZero: true, title: { display: true, text: '% diện tích đã bón' } } } },
  } as ChartConfig
}

const card = (title: string, config: ChartConfig) =>
  html`<section class="card">
    <h2 class="card-header h6 mb-0">${title}</h2>
    <div class="card-body">${chart(config, { label: title, height: '19rem' })}</div>
  </section>`

export function view() {
  if (!programme.diary.length) return empty('Chưa có nhật ký bón để vẽ biểu đồ')
  const scope = screenState.doi ? ` — đội ${screenState.doi}` : ''
  return html`${card(`Lũy kế diện tích đã bón theo ngày${scope}`, overTime())}
  ${card(`Lượng phân đã bón theo tuần${scope}`, byWeek())} ${card('Tiến độ các đội đến hôm nay', byTeam())}`
}
