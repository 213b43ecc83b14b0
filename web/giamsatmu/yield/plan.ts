// The harvest year against its plan, for the company and each team.
import { html, nothing } from 'lit-html'
import { readerOf } from '#components/tables/reading'
import { doiName, showFigure, figureTile, figureTiles } from '#giamsatmu/page'
import { showDay } from '#utils/dates'
import { aggByDoi, completion, nearPlan, type Plans } from './core/cumulative'
import { countedUntilNote, NO_YIELD, planBar } from './overview'
import { countedFrom, type CumulativeTable, loadCum, loadPlans, noPlan } from './tables'

/**
 * Separate from the state of the overview, though both get their table through loadCum and so
 * share its kept copy.
 */
const state = { loading: false, problem: '', cum: undefined as CumulativeTable | undefined, plans: {} as Plans }
const read = readerOf(state)

/** With `silent` nothing is drawn: the plans alone, in kg by team code, `Cty` for the company. */
export async function loadPlan(silent = false): Promise<Plans> {
  // This way neither state nor the screen changes, and a failure gives an empty object, because
  // loadPlans does not reject.
  if (silent) return loadPlans()
  await read(async () => {
    // The plans need the year of the table, so loadPlans reads the table first and the loadCum
    // below is normally answered from the kept copy. If the table failed, loadPlans hides that and
    // gives no plans; the second loadCum then asks again and passes its error to read.
    state.plans = await loadPlans()
    return { cum: await loadCum() }
  })
  return state.plans
}

/**
 * The default is evaluated at each call, so it uses the plans loaded last. A team without a plan
 * gives 0, as does any team before the first load.
 */
export const khPlanByIdphongban = (team: string, plans: Plans = state.plans) => plans[team] ?? 0

/**
 * Called only when state.cum is set. The bars use nearPlan.plan as their threshold, whereas the
 * overview uses nearPlan.overview, so the same percent may be coloured differently there.
 */
function loaded(cluster: CumulativeTable) {
  const { plans } = state
  const teams = aggByDoi(cluster.lots)
  // Added up from the teams, so the company's figure equals the sum of the rows below.
  const all = teams.reduce((sum, { qk }) => sum + qk, 0)
  const percent = completion(all, plans.Cty)
  // A plan that is absent or 0 is shown as a dash, with noPlan telling whether it does not exist
  // or could not be read. Without a percent the bar is left out, not drawn at 0.
  return html`<section class="card mb-3">
      <h2 class="card-header h5 m-0">Tiến độ toàn công ty (năm ${cluster.year})</h2>
      <div class="card-body">
        ${figureTiles([
          figureTile(showFigure(all), 'Lũy kế quy khô (kg)', '', `từ ${showDay(countedFrom(cluster))}`),
          figureTile(plans.Cty ? showFigure(plans.Cty) : '—', 'Kế hoạch năm (kg)', '', plans.Cty ? '' : noPlan()),
          figureTile(percent === undefined ? '—' : `${showFigure(percent, 1)}%`, 'Hoàn thành'),
        ])}
        ${percent === undefined ? nothing : html`<div class="mt-3">${planBar(percent, nearPlan.plan)}</div>`}
        ${countedUntilNote(cluster)}
      </div>
    </section>
    <section class="card">
      <h2 class="card-header h5 m-0">Theo đội</h2>
      <div class="k-scroll">
        <table class="table table-hover k-table k-stack">
          <thead>
            <tr>
              <th>Đội</th>
              <th class="k-num">Lũy kế (kg)</th>
              <th class="k-num">KH năm (kg)</th>
              <th class="k-num">% hoàn thành</th>
              <th style="min-width:8rem">Tiến độ</th>
            </tr>
          </thead>
          <tbody>
            ${
              teams.length
                ? nothing
                : html`<tr>
                    <td colspan="5">${NO_YIELD}</td>
                  </tr>`
            }
            ${teams.map(({ team, qk }) => {
              const share = completion(qk, plans[team])
              return html`<tr>
                <td><strong>${doiName[team] || team}</strong></td>
                <td class="k-num" data-label="Lũy kế (kg)">${showFigure(qk)}</td>
                <td class="k-num" data-label="KH năm (kg)">${plans[team] ? showFigure(plans[team]) : '–'}</td>
                <td class="k-num" data-label="Hoàn thành">${share === undefined ? '–' : `${showFigure(share, 1)}%`}</td>
                <td class="align-middle flex-fill">
                  ${share === undefined ? nothing : html`<div class="w-100">${planBar(share, nearPlan.plan)}</div>`}
                </td>
              </tr>`
            })}
          </tbody>
        </table>
      </div>
    </section>`
}

/**
 * Wrapped so that no argument of the caller can arrive as silent, which would load the plans
 * without filling state.
 */
export const open = () => loadPlan()
/**
 * The retry needs no force: a failed read is never kept, so loadCum asks the server again unless a
 * copy under two minutes old exists.
 */
export const view = () =>
  html`<div id="planBody">
    ${
      state.problem
        ? html`<div class="alert alert-danger" role="alert">
            Lỗi: ${state.problem}
            <button type="button" class="btn btn-outline-danger ms-2" data-again @click=${() => void loadPlan()}>
              ↻ Thử lại
            </button>
          </div>`
        : state.cum
          ? loaded(state.cum)
          : state.loading
            ? html`<p class="k-state" role="status">
                <span class="k-icon" aria-hidden="true">⏳</span>Đang đọc lũy kế so kế hoạch…
              </p>`
            : nothing
    }
  </div>`
