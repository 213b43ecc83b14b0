// The indices of each indicator, the worst at a glance.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { tiles } from '#components/tables/tiles'
import {
  type CapabilityResult,
  CAPABLE_FROM,
  capabilityRating,
  ENOUGH_VALUES,
  showIndex,
} from '#chatluong/statistics/core/capability'
import { showNumber } from '#utils/numbers'
import { capabilityValues, capabilityResults } from './capability-analysis'
import { openCpkDrillDown } from './capability-drilldown'

/**
 * Draws nothing until at least one indicator has a number for Cpk, so the tiles can count on there
 * being a worst one.
 */
export function capabilitySummary() {
  const rated = capabilityResults.filter(({ Cpk }) => typeof Cpk === 'number')
  if (!rated.length) return nothing
  // The filter above is what lets the `!` hold. Of equal values the first in the table's order
  // stays.
  const worst = rated.reduce((least, one) => (one.Cpk! < least.Cpk! ? one : least))
  // Counted by key, so a lot measured for several indicators counts once. Lots count even where
  // their indicator got no Cpk.
  const lots = new Set(
    Object.values(capabilityValues)
      .flat()
      .map(({ key }) => key),
  )
  // The bound itself is capable: 1.32 lands here, 1.33 does not.
  const weak = rated.filter(({ Cpk }) => Cpk! < CAPABLE_FROM)
  return tiles(
    [
      { label: 'Số lô có kết quả', value: lots.size },
      {
        label: `Đủ năng lực (Cpk ≥ ${showNumber(CAPABLE_FROM)})`,
        value: `${rated.length - weak.length}/${rated.length}`,
      },
      { label: 'Cần xem lại', value: weak.length, note: weak.map(({ label }) => label).join(', ') },
      { label: 'Cpk thấp nhất', value: worst.Cpk, decimals: 2, note: worst.label },
    ],
    'Tóm tắt năng lực quá trình',
  )
}

/**
 * With the label before and the rating after, these make 13 columns. The colspans below add up to
 * that number and must change along with this list.
 */
const heads = ['n', 'μ', 'σ', 'Min', 'Max', 'LSL', 'USL', 'Cp', 'Cpu', 'Cpl', 'Cpk']

function line(result: CapabilityResult) {
  const { indicator, label, n, insufficient, Cpk } = result
  // `insufficient` is also true for fewer than 30 values, hence the second test. Two or more equal
  // values go on to the full row, where the indices they lack show as dashes.
  if (insufficient && n < 2)
    return html`<tr class="text-secondary">
      <td><b>${label}</b></td>
      <td class="k-num">${n}</td>
      <td colspan="11">Không đủ data (cần ≥ 2 mẫu)</td>
    </tr>`
  const { label: rating, color, emoji } = capabilityRating(Cpk)
  // Cpk 0.9 is red, 1.2 yellow, 1.33 and above plain. A row without a number stays plain too, and
  // gets no drill-down button.
  const tint = typeof Cpk !== 'number' ? '' : Cpk < 1 ? 'table-danger' : Cpk < CAPABLE_FROM ? 'table-warning' : ''
  const { mean, sigma, min, max, LSL, USL, Cp, Cpu, Cpl } = result
  return html`<tr class=${tint}>
    <td><b>${label}</b></td>
    <td class="k-num">${n}${n < ENOUGH_VALUES ? html` <span title="n < 30, kết quả ít tin cậy">⚠</span>` : nothing}</td>
    ${[mean, sigma, min, max].map((value) => html`<td class="k-num">${showIndex(value, 3)}</td>`)}
    ${[LSL, USL].map((value) => html`<td class="k-num">${showIndex(value)}</td>`)}
    ${[Cp, Cpu, Cpl].map((value) => html`<td class="k-num">${showIndex(value, 2)}</td>`)}
    <td class="k-num"><b style="color:${color}">${showIndex(Cpk, 2)}</b></td>
    <td>
      <span style="color:${color}">${emoji} ${rating}</span>
      ${
        typeof Cpk === 'number' && Cpk < CAPABLE_FROM
          ? button('🔍 Truy xuất', () => openCpkDrillDown(indicator), {
              look: 'btn btn-outline-secondary btn-sm ms-1',
              title: 'Truy xuất nguyên nhân: mẫu nào, lô nào, giá trị bao nhiêu',
            })
          : nothing
      }
    </td>
  </tr>`
}

const nothingFound = () =>
  html`<tr>
    <td colspan="13" class="k-wrap py-4 text-center">
      <b>Chưa có chỉ tiêu nào để tính</b><br />
      Kiểm lại bộ lọc kỳ/nhà máy/hạng, hoặc khai giới hạn <b>LSL/USL</b> cho chỉ tiêu ở phần cấu hình. Không có LSL/USL
      thì không tính được Cpk.
    </td>
  </tr>`

/**
 * Reads the imported results at each call, so a new run shows only after a redraw.
 */
export const capabilityTable = () =>
  html`<div class="card k-scroll mb-2">
    <table class="table k-table">
      <thead>
        <tr>
          <th>Chỉ tiêu</th>
          ${heads.map((head) => html`<th class="k-num">${head}</th>`)}
          <th>Đánh giá</th>
        </tr>
      </thead>
      <tbody id="cpkTableBody">
        ${capabilityResults.length ? capabilityResults.map(line) : nothingFound()}
      </tbody>
    </table>
  </div>`
