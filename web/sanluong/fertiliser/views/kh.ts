// "Kế hoạch theo lô": how far each team's approval is, the areas and quantities that plans must keep to, and the lots.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { drawLater } from '#components/tables/behind'
import { busyButton } from '#components/busy-button'
import { unsearched } from '#components/page/drawing'
import { empty } from '#components/screens'
import { unroll } from '#components/tables/unroll'
import { approvalCard, moLichSu } from '#sanluong/fertiliser/approval'
import { chinhThuc, dtBon, isFertilised } from '#sanluong/fertiliser/calculations'
import { TEN, FERTILISER_LETTERS } from '#sanluong/fertiliser/constants'
import { allocationTable, areasAndCosts } from '#sanluong/fertiliser/overview'
import { mayEditPlan, moKH } from '#sanluong/fertiliser/plan-form'
import { taoTuDanhMuc } from '#sanluong/fertiliser/plan-lots'
import { vanBan } from '#sanluong/fertiliser/documents'
import {
  filteredPlans,
  mayWriteSomeLot,
  searchText,
  screenState,
  teamCodes,
  programme,
} from '#sanluong/fertiliser/programme'
import { showHectares, showKilos } from '#sanluong/fertiliser/texts'
import { napBoSung, napExcel } from '#sanluong/fertiliser/workbook-import'
import { me } from '#utils/me'

/**
 * One instance for the whole module, made outside the functions that draw, so that each redraw of
 * the table goes through the same one.
 */
const more = unroll()

/**
 * Filters the list of team codes and does not list the set itself, so the teams keep the order of
 * `teamCodes` and a team with many plans comes once. A plan whose team is not in that list adds no
 * team here.
 */
const plannedTeams = () => {
  const planned = new Set(programme.plans.map(({ doi }) => doi))
  return teamCodes().filter((code) => planned.has(code))
}

const PAPER = { look: 'btn btn-outline-secondary', busy: 'Đang lập…' }

/**
 * `view` picks from here by name, and the names are also the keys of its `repeat`: when a search
 * swaps the order, lit moves the two parts and need not rebuild them. The second argument of
 * `drawLater` is true only while something is searched for.
 */
const PARTS = { panels, lots: () => drawLater(lots, !!searchText()) }
/** Who looks for a lot sees it at once, also on a phone. */
export const view = () =>
  repeat(
    searchText() ? (['lots', 'panels'] as const) : (['panels', 'lots'] as const),
    (part) => part,
    (part) => PARTS[part](),
  )

function panels() {
  return unsearched(() => {
    // A chosen team is shown even if it has no plan yet; without a choice, only teams with a plan
    // come up. The one list goes to all three parts, so they speak of the same teams.
    const teams = screenState.doi ? [screenState.doi] : plannedTeams()
    return html`${approvalCard(teams)} ${drawLater(() => areasAndCosts(teams))}
    ${drawLater(() => allocationTable(teams))}`
  })
}

function lots() {
  // Filtered once, so that the count, the hectares and the table agree. The Excel button looks at
  // the whole year instead: a single plan or diary row switches it from `napExcel` to `napBoSung`,
  // even when the filter leaves no lot. With nothing to list, the hint to add lots is held back if
  // `programme.problem` is set and the year has no plans at all.
  const plans = filteredPlans()
  return html`<div class="k-bar align-items-center">
      <b>${plans.length} lô · bón ${showHectares(plans.reduce((sum, plan) => sum + dtBon(plan), 0))} ha</b>
      <span class="k-push d-flex flex-wrap gap-2">
        ${me.may('garden.manage') ? button('📥 Nạp Excel', programme.plans.length || programme.diary.length ? napBoSung : napExcel) : nothing}
        ${me.may('garden.manage') ? busyButton('📄 Kế hoạch công ty', () => vanBan('kh'), PAPER) : nothing}
        ${busyButton('📄 Báo cáo đội', () => vanBan('bc'), PAPER)} ${button('🕘 Lịch sử', moLichSu)}
        ${
          mayWriteSomeLot()
            ? busyButton('+ Thêm lô từ danh mục', taoTuDanhMuc, {
                look: 'btn btn-outline-secondary',
                busy: 'Đang thêm…',
              })
            : nothing
        }
      </span>
    </div>
    ${plans.length ? list(plans) : programme.problem && !programme.plans.length ? nothing : empty(searchText() ? 'Không có lô nào khớp ô tìm' : 'Chưa có lô nào trong kế hoạch', html`<p>Bấm "+ Thêm lô từ danh mục" để lập kế hoạch của năm.</p>`)}`
}

/**
 * The figures of `ofYear` meet their column heads by position, so they must keep the order of
 * FERTILISER_LETTERS. An amount of 0 leaves its cell blank, and a lot that is not fertilised says
 * so in place of its structure. The button opens the plan in either case; `mayEditPlan` only
 * chooses between the pencil and the eye.
 */
function list(plans: ReturnType<typeof filteredPlans>) {
  return html`<div class="card">
    <div class="k-scroll">
      <table class="table table-hover k-table k-stack k-led mb-0">
        <thead>
          <tr>
            <th>Lô</th>
            <th>Vườn cây</th>
            <th>Năm trồng</th>
            <th>Cơ cấu</th>
            <th>PP bón</th>
            <th class="k-num">DT bón (ha)</th>
            ${FERTILISER_LETTERS.map((name, kind) => html`<th class="k-num" title="${TEN[kind]!}, cả năm">${name} (kg)</th>`)}
            <th>Ghi chú</th>
            <th></th>
          </tr>
        </thead>
        <tbody>
          ${more(
            plans,
            12,
            (plan) => {
              const { ofYear } = chinhThuc(programme.cfg, plan)
              const structure = isFertilised(plan) ? plan.cocau : html`<span class="text-secondary">không bón</span>`
              const label = mayEditPlan(plan) ? '✎' : '👁'
              return html`<tr>
                <td><b>${plan.loCode}</b></td>
                <td class="k-off">${plan.vc}</td>
                <td class="k-off">${plan.namTrong}${plan.bienThe}</td>
                <td>${structure}</td>
                <td>${plan.pp}</td>
                <td class="k-num k-lead" data-label="ha">${showHectares(dtBon(plan))}</td>
                ${ofYear.map((kg, kind) => html`<td class=${kg ? 'k-num' : 'k-num k-off'} data-label="${FERTILISER_LETTERS[kind]} (kg)">${kg ? showKilos(kg) : ''}</td>`)}
                <td class="k-wrap">${plan.ghiChu}</td>
                <td class="text-end">
                  <button
                    type="button"
                    class="btn btn-link"
                    aria-label="Mở kế hoạch lô ${plan.loCode}"
                    @click=${() => moKH(plan.id)}
                  >
                    ${label}
                  </button>
                </td>
              </tr>`
            },
            (rest) => `… và ${rest} lô nữa: chọn đội hoặc tìm mã lô`,
          )}
        </tbody>
      </table>
    </div>
  </div>`
}
