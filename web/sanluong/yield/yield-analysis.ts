// Under the year's table: how much each tapped tree gives, by team, and the lots to supervise.
import { html, nothing } from 'lit-html'
import { chart, type ChartConfig } from '#components/pictures/chart'
import '#components/pictures/chart-fullscreen'
import { busyButton } from '#components/busy-button'
import { table } from '#components/tables/plain-table'
import { BAND_LIMITS, type Band, type Judged } from '#sanluong/yield/core/collection'
import { teamName } from '#sanluong/core/names'
import { showNumber } from '#utils/numbers'
import { byText } from '#utils/text'
import { gsExport } from './yield-files'
import { judgedLots, yieldTab, lotsToSupervise } from './yield-state'

/**
 * Draws the section under the year's table: a stacked bar chart of hectares by team and band, and
 * a table of the lots in need of supervision. Both lists come from the tab's state at each drawing
 * and nothing is kept here. The order of the keys below is the order in which the bands are
 * stacked. The export button hands over to `gsExport`, which fetches the same list of lots for
 * itself.
 */
const looks: Record<Band, [label: string, colour: string]> = {
  red: [`Dưới ${BAND_LIMITS.red}% chuẩn: cần giám sát`, '#a61b14'],
  yellow: [`${BAND_LIMITS.red}–${BAND_LIMITS.yellow}%: theo dõi`, '#e0a100'],
  green: [`Từ ${BAND_LIMITS.yellow}%: đạt`, '#1b7f49'],
}

function config(lots: Judged[]): ChartConfig {
  // Only teams with a judged lot get a bar. Labels, data and tooltip all find a team by its place
  // in this array, so it has to be sorted before any of them is made.
  const teams = [...new Set(lots.map(({ doi }) => doi))].sort(byText(teamName))
  const of = (team: string, band: Band) => lots.filter((lot) => lot.doi === team && lot.band === band)
  // Left unrounded for the tooltip's share; the bars round it to two decimals, so 3.126 + 4.2 ha
  // is drawn as 7.33.
  const hectares = (team: string, band: Band) => of(team, band).reduce((sum, { dt }) => sum + dt, 0)
  return {
    type: 'bar',
    data: {
      labels: teams.map((team) => teamName(team).replace(/^Đội sản xuất /, '')),
      datasets: (Object.keys(looks) as Band[]).map((band) => ({
        label: looks[band][0],
        backgroundColor: looks[band][1],
        data: teams.map((team) => Math.round(hectares(team, band) * 100) / 100),
      })),
    },
    options: {
      scales: { x: { stacked: true }, y: { stacked: true, title: { display: true, text: 'Diện tích (ha)' } } },
      interaction: { mode: 'index' },
      plugins: {
        tooltip: {
          callbacks: {
            // In index mode the items under the pointer belong to one team, so the first one's
            // index is enough. Without an item the index becomes -1, no team is found and the
            // footer stays empty.
            footer([item]: { dataIndex: number }[]) {
              const team = teams[item?.dataIndex ?? -1]
              if (team === undefined) return []
              const red = hectares(team, 'red')
              const all = red + hectares(team, 'yellow') + hectares(team, 'green')
              // Lots without hectares would make the share below a division by zero. With 10 ha
              // red, 15 yellow and 25 green it is 10 / 50, shown as 20%.
              if (!all) return []
              return [
                '',
                `Tổng ${showNumber(all, 0)} ha · ${of(team, 'red').length} lô cần giám sát`,
                `Diện tích dưới ngưỡng chiếm ${showNumber((red / all) * 100, 0)}%`,
              ]
            },
          },
        },
      },
    } as ChartConfig['options'],
  }
}

export function analysis() {
  // Nothing is drawn unless the year's table is on, nor when no lot could be judged, so the chart
  // always has a bar to show.
  if (!yieldTab.base) return nothing
  const lots = judgedLots()
  if (!lots.length) return nothing
  // Fetched once for the count in the heading and for the rows, so the two agree; the heading
  // counts the lots beyond the table's `most` too.
  const red = lotsToSupervise()
  return html`<section class="card">
    <div class="card-header k-bar align-items-center">
      <h2 class="h5 m-0">🌳 Thu mủ trên cây cạo</h2>
      <span class="text-secondary">${lots.length} lô đủ số liệu · ${red.length} lô cần giám sát</span>
      <span class="k-push"
        >${busyButton('📥 Xuất lô cần giám sát', gsExport, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}</span
      >
    </div>
    <div class="card-body">
      ${chart(config(lots), { label: 'Diện tích theo mức thu mủ của từng đội', id: 'gsChart' })}
      <p class="form-text mb-0">
        Chuẩn của nhóm vườn là mức kg quy khô trên cây cạo ở giữa nhóm. Lô dưới ${BAND_LIMITS.red}% chuẩn cần được giám
        sát.
      </p>
    </div>
    ${table({
      columns: [
        {
          label: 'Lô',
          show: ({ code, ten }) => html`<strong>${ten}</strong> <small class="text-secondary">${code}</small>`,
        },
        { label: 'Đội', phone: 'bare', show: ({ doi }) => teamName(doi) },
        { label: 'Nhóm vườn', phone: 'bare', show: ({ nhom }) => nhom },
        { label: 'Số cây cạo', show: ({ cay }) => showNumber(cay, 0), number: true },
        { label: 'kg/cây', show: ({ kgcay }) => showNumber(kgcay, 2), number: true },
        { label: 'Chuẩn nhóm', show: ({ chuan }) => showNumber(chuan, 2), number: true },
        {
          label: 'Đạt chuẩn',
          phone: 'first',
          show: ({ dat }) => html`<span class="k-st bad">${showNumber(dat, 0)}%</span>`,
          number: true,
        },
        { label: 'kg/ha', show: ({ kgha }) => showNumber(kgha, 0), number: true },
      ],
      rows: red,
      most: 100,
      rest: 'lô',
      height: '24rem',
    })}
  </section>`
}
