// Above the list of plans: areas that may be fertilised and their cost, the budget of immature gardens, and how the teams'
// quantities compare with what the company gives them.
import { html, nothing } from 'lit-html'
import { inParts } from '#components/tables/behind'
import type { ApprovedArea } from './calculations'
import { fertiliserPrices, canDoi, chinhThuc, chiPhi, dtBon, duyetDT, gardenGroupOf, hasAmount } from './calculations'
import { TEN } from './constants'
import { programme } from './programme'
import { foldingCard, showHectares, showKilos, showMillions, showPercent, withSign } from './texts'
import { round, showNumber } from '#utils/numbers'

/**
 * Builds two folding cards that stand above the list of plans, both from the shared programme
 * state and limited to the teams passed in. areasAndCosts sums planned cost by team and garden
 * group, joins it to the approved areas, and places the budget table of immature gardens inside
 * the same card. allocationTable sets the company's quantities against those of the teams. The
 * functions only read programme, so a redraw after a plan changes is what brings new figures. Each
 * returns nothing when it has no rows.
 */
type Sum = Pick<ApprovedArea, 'tongDt' | 'chon' | 'duocBon'> & { cost: number }
/**
 * A function and not a shared constant, because addTo changes the sum it is given: every team and
 * the company need an object of their own.
 */
const nothingYet = (): Sum => ({ tongDt: 0, chon: 0, duocBon: 0, cost: 0 })
const addTo = (sum: Sum, { tongDt, chon, duocBon, cost }: Sum) => {
  sum.tongDt += tongDt
  sum.chon += chon
  sum.duocBon += duocBon
  sum.cost += cost
}

/**
 * The difference is rounded to 0.01 ha before it is judged, so noise from adding areas raises no
 * warning. Chosen 12.5 of 12 allowed gives 0.5 over, in red; 12.004 of 12 rounds to 0 and counts
 * as within the limit.
 */
function left({ chon, duocBon }: Sum) {
  const over = round(chon - duocBon, 2)
  return over > 0.005
    ? html`<b class="text-danger">⛔ vượt ${showHectares(over)}</b>`
    : html`<b class="text-success">${showHectares(round(duocBon - chon, 2))}</b>`
}

/**
 * Positive means the team received area from another, negative that it gave some up; zero adds no
 * second line to the cell.
 */
const moved = (area: number) =>
  area
    ? html`<br /><small
          class=${area > 0 ? 'text-success' : 'text-warning-emphasis'}
          title="Điều chuyển hạn mức giữa đội (⚙ Định lượng & phân bổ)"
          >${area > 0 ? `nhận +${showHectares(area)}` : `nhường ${showHectares(area)}`}</small
        >`
    : nothing

/**
 * The last cell is cost for each chosen hectare: 30,000,000 đồng on 12 ha shows 2,500,000. With
 * nothing chosen it shows a dash, which also avoids dividing by zero. approved arrives as finished
 * text, since totals work out their percentage differently from single groups.
 */
const row = (label: unknown, sum: Sum, approved: unknown, transfer = 0, look = '') =>
  html`<tr class=${look}>
    <td>${label}</td>
    <td class="k-num" data-label="Tổng DT lô">${showHectares(sum.tongDt)}</td>
    <td class="k-num" data-label="Duyệt">${approved}</td>
    <td class="k-num" data-label="Được bón"><b>${showHectares(sum.duocBon)}</b>${moved(transfer)}</td>
    <td class="k-num" data-label="Đã chọn">${showHectares(sum.chon)}</td>
    <td class="k-num k-lead" data-label="ha còn chọn">${left(sum)}</td>
    <td class="k-num" data-label="Chi phí (tr.đ)">${showMillions(sum.cost)}</td>
    <td class="k-num" data-label="đ/ha">${sum.chon > 0 ? showNumber(sum.cost / sum.chon, 0) : '-'}</td>
  </tr>`
/**
 * Totals have no approved percentage of their own, so it is derived from the summed areas: 130 ha
 * allowed of 200 ha gives 65. Averaging the percentages of the groups would ignore their sizes.
 */
const share = ({ duocBon, tongDt }: Sum) => (tongDt > 0 ? showPercent((duocBon / tongDt) * 100) : '')

export function areasAndCosts(teams: readonly string[]) {
  const areas = duyetDT(programme.cfg, programme.plans)
  const prices = fertiliserPrices(programme.cfg)
  const costs = new Map<string, number>()
  for (const plan of programme.plans) {
    // The key must be spelt exactly as in the lookup by team and group below, or the cost silently
    // becomes 0. Plans without a team gather under a dash.
    const key = `${plan.doi || '—'}|${gardenGroupOf(plan)}`
    costs.set(key, (costs.get(key) ?? 0) + chiPhi(chinhThuc(programme.cfg, plan).ofYear, prices))
  }
  // Covers only the teams passed in, since it grows inside the loop over them.
  const company = nothingYet()
  const rows = teams.flatMap((team) => {
    const sum = nothingYet()
    // The fixed order puts mature gardens first. A group without an approved area gives an empty
    // list, which flatMap drops, so it adds neither a row nor anything to the sums.
    const groups = (['KD', 'KTCB'] as const).flatMap((group) => {
      const area = areas[team]?.[group]
      if (!area) return []
      // An area without a recorded cost counts as 0. The same object feeds both the team's and the
      // company's sum, so the two totals cannot drift apart.
      const own: Sum = { ...area, cost: costs.get(`${team}|${group}`) ?? 0 }
      addTo(sum, own)
      addTo(company, own)
      const label = html`<b>${team}</b> · ${group === 'KD' ? 'Kinh doanh' : 'KTCB / TM-TC'}`
      return [row(label, own, showPercent(area.tyLe), area.dieuChuyen)]
    })
    // A team with one group gets no total, as it would repeat the row above it.
    return groups.length > 1 ? [...groups, row(`Cộng đội ${team}`, sum, share(sum), 0, 'table-light fw-bold')] : groups
  })
  // Ends the whole card, the budget table included, because that table is drawn only inside it.
  if (!rows.length) return nothing
  if (teams.length > 1) rows.push(row('TOÀN CÔNG TY', company, share(company), 0, 'table-warning fw-bold'))
  const priceList = TEN.map((name, kind) => `${name} ${showNumber(prices[kind]!)} đ/kg`).join(' · ')
  return foldingCard(
    `📐 Kế hoạch tổng thể — diện tích được bón năm ${programme.nam}`,
    html`<div class="k-scroll">
        <table class="table k-table k-stack k-led mb-0">
          <thead>
            <tr>
              <th>Đội · nhóm vườn</th>
              <th class="k-num">Tổng DT lô (ha)</th>
              <th class="k-num">% công ty duyệt</th>
              <th class="k-num">DT được bón (ha)</th>
              <th class="k-num">Đội đã chọn (ha)</th>
              <th class="k-num">Còn được chọn (ha)</th>
              <th class="k-num">Chi phí KH (tr.đ)</th>
              <th class="k-num">đ/ha bón</th>
            </tr>
          </thead>
          <tbody>
            ${inParts(rows, (some) => some, 6)}
          </tbody>
        </table>
      </div>
      ${_htmlDuToan(teams)}
      <p class="card-body small text-secondary m-0 py-2">
        DT được bón = tổng DT lô trong kế hoạch × % công ty duyệt (admin khai ở ⚙ Định lượng & phân bổ). Đội chọn lô bón
        không được vượt con số này. Chi phí = lượng chính thức × đơn giá (${priceList}).
      </p>`,
    true,
  )
}

/**
 * Compares the planned cost per hectare of immature gardens with the budget for their year of
 * planting. It needs at least one budget above zero; otherwise there is nothing to compare and no
 * table appears.
 */
function _htmlDuToan(teams: readonly string[]) {
  const budgets = programme.cfg?.duToanHa ?? {}
  if (!Object.values(budgets).some((one) => one > 0)) return nothing
  const prices = fertiliserPrices(programme.cfg)
  const years = new Map<string, { area: number; cost: number }>()
  for (const plan of programme.plans) {
    const area = dtBon(plan)
    // Plans with no area to fertilise are left out, so a year enters the map only with a real area
    // and the later cost / area does not divide by zero.
    if (gardenGroupOf(plan) !== 'KTCB' || !teams.includes(plan.doi) || !area) continue
    // Plans without a year of planting share the entry "?". The object goes into the map before it
    // is added to, so the two additions below change the stored entry itself.
    const found = years.get(plan.namTrong || '?') ?? { area: 0, cost: 0 }
    years.set(plan.namTrong || '?', found)
    found.area += area
    found.cost += chiPhi(chinhThuc(programme.cfg, plan).ofYear, prices)
  }
  if (!years.size) return nothing
  // Years sort as text, with "?" after the digits. For 54,000,000 đồng on 3 ha the cost is
  // 18,000,000 per hectare; a budget of 20,000,000 leaves 2,000,000, shown in green, while a
  // negative rest is red. A year without a declared budget still shows its cost, but its two
  // comparison cells stay empty.
  return html`<div class="k-scroll border-top">
    <table class="table k-table k-stack k-led mb-0">
      <thead>
        <tr>
          <th>KTCB năm trồng</th>
          <th class="k-num">DT bón (ha)</th>
          <th class="k-num">Chi phí (tr.đ)</th>
          <th class="k-num">Chi phí/ha (đ)</th>
          <th class="k-num">Dự toán/ha (đ)</th>
          <th class="k-num">Chênh/ha</th>
          <th class="k-num">Chi phí theo dự toán (tr.đ)</th>
        </tr>
      </thead>
      <tbody>
        ${[...years]
          .sort(([a], [b]) => (a < b ? -1 : 1))
          .map(([planted, { area, cost }]) => {
            const budget = budgets[planted]
            const rest = budget === undefined ? 0 : Math.round(budget - cost / area)
            return html`<tr>
              <td>${planted}</td>
              <td class="k-num" data-label="DT bón (ha)">${showHectares(area)}</td>
              <td class="k-num" data-label="Chi phí (tr.đ)">${showMillions(cost)}</td>
              <td class="k-num" data-label="Chi phí/ha (đ)">${showKilos(cost / area)}</td>
              <td class="k-num" data-label="Dự toán/ha (đ)">
                ${budget === undefined ? 'chưa khai' : showKilos(budget)}
              </td>
              <td class=${budget === undefined ? 'k-num k-off' : 'k-num k-lead'} data-label="đ/ha chênh">
                ${
                  budget === undefined
                    ? ''
                    : html`<b class=${rest < 0 ? 'text-danger' : 'text-success'}>${withSign(rest, showKilos(rest))}</b>`
                }
              </td>
              <td class=${budget === undefined ? 'k-num k-off' : 'k-num'} data-label="Theo dự toán (tr.đ)">
                ${budget === undefined ? '' : showMillions(budget * area)}
              </td>
            </tr>`
          })}
      </tbody>
    </table>
  </div>`
}

/**
 * Takes one row for each team and method from canDoi and drops those where neither side has an
 * amount. For each kind the gap is company minus team: 1,000 kg given and 950 kg planned leaves 50
 * kg still to be placed, and a negative gap means the team planned too much.
 */
export function allocationTable(teams: readonly string[]) {
  const rows = teams.flatMap((team) =>
    canDoi(programme.cfg, programme.plans, team)
      .filter(({ cty, doi }) => hasAmount(cty) || hasAmount(doi))
      .map(({ pp, cty, doi }) => {
        // Without any company amount in the row there is no basis for a gap, so the cells say so
        // and stay unmarked; otherwise every planned kilo would look like an excess.
        const given = hasAmount(cty)
        return html`<tr>
          <td><b>${team}</b></td>
          <td>${pp}</td>
          ${TEN.map((name, kind) => {
            const gap = cty[kind]! - doi[kind]!
            return html`<td class="k-num" data-label="${name}: công ty">
                ${given ? showKilos(cty[kind]!) : 'chưa có'}
              </td>
              <td class="k-num" data-label="đội">${showKilos(doi[kind]!)}</td>
              <td class=${given ? 'k-num' : 'k-num table-light k-off'} data-label=${given && gap ? 'chênh' : nothing}>
                ${
                  !given
                    ? nothing
                    : gap
                      ? html`<b class="text-danger">${withSign(gap, showKilos(gap))}</b>`
                      : html`<span class="text-success">✓</span>`
                }
              </td>`
          })}
        </tr>`
      }),
  )
  if (!rows.length) return nothing
  // Looks at the allocations of the whole year, not just of the teams shown, because the note in
  // the title speaks of the year. A missing list counts as empty.
  const declared = Object.values(programme.cfg?.phanBo ?? {}).some(
    ({ thucong = [], cogioi = [] }) => hasAmount(thucong) || hasAmount(cogioi),
  )
  return foldingCard(
    html`⚖ Cân đối với lượng công ty phân bổ
    ${declared ? nothing : html`<span class="text-secondary fw-normal"> — chưa khai phân bổ năm ${programme.nam}</span>`}`,
    html`<div class="k-scroll">
        <table class="table k-table k-stack mb-0">
          <thead>
            <tr>
              <th rowspan="2">Đội</th>
              <th rowspan="2">PP bón</th>
              ${TEN.map((name) => html`<th colspan="3" class="text-center">${name} (kg)</th>`)}
            </tr>
            <tr>
              ${TEN.map(
                () =>
                  html`<th class="k-num">Cty PB</th>
                    <th class="k-num">Đội xếp</th>
                    <th class="k-num">Chênh</th>`,
              )}
            </tr>
          </thead>
          <tbody>
            ${rows}
          </tbody>
        </table>
      </div>
      <p class="card-body small text-secondary m-0 py-2">
        Chênh = công ty phân bổ − đội xếp theo lô. Khác 0 thì đội cân đối thêm/bớt bao ở từng lô (nút ✎) cho khớp.
      </p>`,
  )
}
