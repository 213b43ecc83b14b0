// "Tiến độ": what was planned against what the diary has, up to a day.
import { html, nothing } from 'lit-html'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { empty, redraw } from '#components/screens'
import { TEN } from '#sanluong/fertiliser/constants'
import { SanluongBonPhan, screenState, teamName, programme } from '#sanluong/fertiliser/programme'
import {
  isDone,
  type ProgressItem,
  type ProgressRow,
  tienDo,
  tienDoTheoNgay,
  totalProgress,
} from '#sanluong/fertiliser/progress'
import { progressUntil, xuatExcel } from '#sanluong/fertiliser/progress-report'
import { showHectares, showKilos, showPercent } from '#sanluong/fertiliser/texts'
import { showDay, today } from '#utils/dates'

/**
 * Progress follows the chosen team and the day, but neither `to` nor the search text.
 */
export const shared = { to: false, search: false }

/**
 * The day is kept in `progressUntil`, outside this module. Until somebody picks one it is empty
 * and today stands in for it; `view` uses the same fallback, and the two must agree or the field
 * would name another day than the figures.
 */
export const filters = () =>
  html`<label class="d-flex align-items-center gap-2"
      >Đến ngày
      ${dateField({
        value: progressUntil.day || today(),
        change: (day: string) => {
          progressUntil.day = day
          redraw()
        },
      })}
    </label>
    ${busyButton('📤 Xuất Excel', () => xuatExcel('td'), { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}`

/**
 * Green starts at 99.95 % and not at exactly 100, so small differences in the areas do not hold it
 * back: 49.98 of 50 ha is 99.96 % and green, 49.9 of 50 ha is 99.8 % and still in the warning
 * colour. Areas applied without any plan also get the warning colour, and nothing applied is grey.
 */
const look = ({ plannedHa, appliedHa }: ProgressRow) =>
  plannedHa > 0 && (appliedHa / plannedHa) * 100 >= 99.95
    ? 'text-success'
    : appliedHa > 0
      ? 'text-warning-emphasis'
      : 'text-secondary'
/**
 * Without planned hectares there is nothing to divide by, so a dash is shown. The share is not
 * capped and can go above 100 %.
 */
const share = ({ plannedHa, appliedHa }: ProgressRow) =>
  plannedHa > 0 ? showPercent((appliedHa / plannedHa) * 100) : '—'

/**
 * The share is worked out from the summed hectares and is not an average of the rows' percentages:
 * 10 of 10 ha and 0 of 30 ha give 25 %, not 50 %. An item without planned hectares keeps its tile
 * and says that the plan does not have it.
 */
function figure({ ten, rows }: ProgressItem) {
  const total = totalProgress(rows)
  return html`<div class="k-kpi">
    ${ten}<b class=${look(total)}>${share(total)}</b>
    <small
      >${total.plannedHa ? `${showHectares(total.appliedHa)} / ${showHectares(total.plannedHa)} ha` : 'kế hoạch không có hạng mục này'}</small
    >
  </div>`
}

/**
 * Serves both the rows and the total. `labels` has to fill the first three columns, either with
 * three cells or with one that spans them, and `kinds` must be the list that the table head was
 * drawn from; otherwise the figures stand under the wrong heads.
 */
const _tdRow = (labels: unknown, row: ProgressRow, kinds: readonly number[], total = false) =>
  html`<tr class=${total ? 'table-light fw-bold' : ''}>
    ${labels}
    <td class="k-num" data-label="Kế hoạch (ha)">${showHectares(row.plannedHa)}</td>
    <td class="k-num" data-label="Đã bón (ha)">${showHectares(row.appliedHa)}</td>
    <td class="k-num k-lead ${look(row)}">${share(row)}</td>
    <td class="k-num" data-label="Lô xong">${row.lotsDone}/${row.lots}</td>
    ${kinds.map((kind) => html`<td class="k-num" data-label="${TEN[kind]} KH/TH (kg)">${showKilos(row.plannedKg[kind]!)} / ${showKilos(row.appliedKg[kind]!)}</td>`)}
    <td>${isDone(row) ? 'Xong' : ''}</td>
  </tr>`

/**
 * An item without rows gets no table, though its tile above remains. `loai` gives the kinds of
 * fertiliser in this item, so the number of columns differs from table to table.
 */
const table = ({ ten, loai, rows }: ProgressItem) =>
  rows.length
    ? html`<section class="card">
        <h2 class="card-header h6 mb-0">${ten}</h2>
        <div class="k-scroll">
          <table class="table k-table k-stack k-led k-named mb-0">
            <thead>
              <tr>
                <th>Vườn cây</th>
                <th>Đội</th>
                <th>PP bón</th>
                <th class="k-num">Kế hoạch (ha)</th>
                <th class="k-num">Lũy kế bón (ha)</th>
                <th class="k-num">Tỷ lệ</th>
                <th class="k-num">Lô xong</th>
                ${loai.map((kind) => html`<th class="k-num">${TEN[kind]} KH/TH (kg)</th>`)}
                <th></th>
              </tr>
            </thead>
            <tbody>
              ${rows.map((row) =>
                _tdRow(
                  html`<td>${row.vc}</td>
                    <td class="k-called">${row.doi} · ${teamName(row.doi)}</td>
                    <td>${row.pp}</td>`,
                  row,
                  loai,
                ),
              )}
              ${_tdRow(html`<td class="k-called" colspan="3">Cộng</td>`, totalProgress(rows), loai, true)}
            </tbody>
          </table>
        </div>
      </section>`
    : nothing

/**
 * Takes everything from one call of `tienDo`: `hang` feeds both the tiles and the tables, so they
 * cannot disagree, and `ngoai` holds the diary entries that found no place in the plan. Without
 * plans it stops early, as there is nothing to compare with.
 */
export function view() {
  if (!programme.plans.length)
    return empty(
      `Chưa có kế hoạch bón phân năm ${programme.nam} — chưa có gì để so tiến độ.`,
      html`<p>Lập kế hoạch ở màn 📋 Kế hoạch theo lô.</p>`,
    )
  const day = progressUntil.day || today()
  // Plans and diary go in whole; the day and the team are passed along for `tienDo` to apply.
  const { hang, ngoai } = tienDo(programme.cfg, programme.plans, programme.diary, day, screenState.doi)
  // Looks in the plans first and then in the diary, because an unmatched entry may belong to a lot
  // that has no plan. If neither knows the key, the key itself is shown.
  const codeOf = (key: string) =>
    [...programme.plans, ...programme.diary].find(({ loKey }) => loKey === key)?.loCode ?? key
  // A missing configuration only adds a warning and does not stop the tables. Of the unmatched
  // entries the heading gives the full number but at most 30 are listed: with 35 there are 30
  // lines and then an ellipsis.
  return html`${
      programme.cfg
        ? nothing
        : html`<div class="alert alert-warning mb-0">
            ⚠ Chưa có định lượng năm ${programme.nam}: kế hoạch chỉ gồm các bao thêm bớt.
          </div>`
    }
    <section class="k-kpis" aria-label="Tiến độ">${hang.map(figure)}</section>
    ${hang.map(table)}
    ${
      ngoai.length
        ? html`<div class="alert alert-warning k-lines mb-0">
            ⚠ ${ngoai.length} mục nhật ký không khớp kế hoạch (không tính vào tỷ lệ ở
            trên):${ngoai
              .slice(0, 30)
              .map(({ loKey, ly }) => `\n• ${codeOf(loKey)} — ${ly}`)
              .join('')}${ngoai.length > 30 ? '\n…' : ''}
          </div>`
        : nothing
    }
    <p class="small text-secondary m-0">
      Lũy kế theo nhật ký bón đến ngày ${showDay(day)}${screenState.doi ? ` · đội ${screenState.doi}` : ''}. Kế hoạch
      (ha) = tổng DT bón của các lô có hạng mục đó trong kế hoạch.
    </p>`
}

// Takes place on import, so the two functions can be reached through `_calc` only after this
// module has been loaded.
Object.assign(SanluongBonPhan._calc, { tienDo, tienDoTheoNgay })
