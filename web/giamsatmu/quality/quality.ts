// The tab "quality": solids, ammonia and mixed latex of each reception point, beside the factory's DRC of the team.
import { html, nothing } from 'lit-html'
import { dateRange, presets } from '#components/fields/date-range'
import { failure, skeleton } from '#components/screens'
import { readerOf } from '#components/tables/reading'
import { unroll } from '#components/tables/unroll'
import { DOIS, doiName, showFigure, toNameHT } from '#giamsatmu/page'
import { unitChoice } from '#giamsatmu/unit-choice'
import { type Handover, HANDOVERS } from '#records/handovers'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { readWeighingsFor } from '#sanluong/handovers/weighed'
import { addDays, today } from '#utils/dates'
import { collection, db } from '#utils/db'
import { keepPresent } from '#utils/page/present'
import { readMany } from '#utils/lists/whole-collection'
import { rowsOfDays } from '#giamsatmu/yield/tables'
import { latexQuality, type Quality, type TeamQuality } from './core/quality'

/**
 * Six days back and today make seven days. It is a function so that the start can be worked out
 * anew when the day changes.
 */
const firstDay = () => addDays(today(), -6)
/**
 * The view tells three cases of teams apart: undefined is not loaded yet, an empty list is a range
 * without hand-overs, and a filled list is the table.
 */
const state = {
  from: firstDay(),
  to: today(),
  loading: false,
  problem: '',
  teams: undefined as TeamQuality[] | undefined,
}
/**
 * The chosen team only filters what is already loaded, in the view; an empty choice keeps all
 * teams.
 */
const units = unitChoice({ team: 'qDoi' }, { first: 'Tất cả đội' })
const more = unroll(undefined, false)

/**
 * Both ends are included, so from and to may be the same day.
 */
export const readHarvest = (from: string, to: string) =>
  readMany<HarvestRecord>(collection(db, HARVEST), [
    ['importDate', '>=', from],
    ['importDate', '<=', to],
  ])

const read = readerOf(state)
/**
 * Reads hand-overs and harvest, then the weighings that belong to those hand-overs, and has
 * latexQuality turn them into teams. The result has to keep the key teams, since the view reads
 * state.teams and nothing else here sets it.
 */
export const loadQuality = () =>
  read(async () => {
    // Taken before the first await: both queries then use one range, even if the dates are changed
    // while they run.
    const { from, to } = state
    // Neither query needs the other, so they run side by side.
    const [handovers, harvest] = await Promise.all([rowsOfDays<Handover>(HANDOVERS, from, to), readHarvest(from, to)])
    const data = <Row>(rows: { data: Row }[]) => rows.map((row) => row.data)
    // This has to wait for the hand-overs, because they decide which weighings are read.
    // latexQuality passes them on to newestHandovers, which picks the hand-overs that count.
    const weighings = await readWeighingsFor(data(handovers))
    return { teams: latexQuality(data(handovers), data(harvest), DOIS, weighings) }
  })

keepPresent(state, 'from', firstDay)
// Reads again only if a table was loaded before; until then there is nothing to refresh.
keepPresent(state, 'to', today, { read: () => state.teams && loadQuality() })

/**
 * Nothing measured leaves the cell empty, whereas a real 0 is shown as a figure.
 */
const figure = (value: number | undefined, decimals = 1) => (value === undefined ? '' : showFigure(value, decimals))

/**
 * Shared by team and point rows, so their six middle columns cannot drift apart. Checking lowest
 * is enough for the range, because judged sets tsc, lowest and highest together or not at all.
 */
const cells = ({ trips, latex, tsc, lowest, highest, ammonia, mixed }: Quality) =>
  html`<td class="k-num" data-label="Chuyến giao">${showFigure(trips)}</td>
    <td class="k-num" data-label="Mủ nước (kg)">${showFigure(latex)}</td>
    <td class="k-num" data-label="TSC (%)"><strong>${figure(tsc)}</strong></td>
    <td class="k-num" data-label="Thấp – cao">
      ${lowest === undefined ? '' : `${showFigure(lowest, 1)} – ${showFigure(highest, 1)}`}
    </td>
    <td class="k-num" data-label="NH₃">${figure(ammonia, 2)}</td>
    <td class="k-num" data-label="Mủ tạp (%)">${figure(mixed)}</td>`

/**
 * Only a team has the key points, which tells the two kinds of row apart. Either kind must fill
 * the nine columns of the head: 2 + 6 + 1 for a team, 1 + 1 + 6 + 1 for a point, whose last cell
 * stays empty because the DRC is known per team only.
 */
const line = (one: TeamQuality | TeamQuality['points'][number]) =>
  'points' in one
    ? html`<tr class="table-active">
        <td colspan="2"><strong>${doiName[one.team] || one.team || 'Không rõ đội'}</strong></td>
        ${cells(one)}
        <td class="k-num" data-label="DRC nhà máy (%)"><strong>${figure(one.drc)}</strong></td>
      </tr>`
    : html`<tr>
        <td class="k-off"></td>
        <td class="w-100">${toNameHT(one.point)}</td>
        ${cells(one)}
        <td></td>
      </tr>`

export const open = loadQuality
/**
 * Draws from state alone. A half-filled date range is kept in state but read only once both ends
 * are set. While a new range loads, the old table stays with a small note; the skeleton appears
 * only when there is no table yet. Each team's row goes directly before those of its points, in
 * the order that latexQuality sorted them.
 */
export const view = () =>
  html`<div class="k-bar align-items-end mb-3">
      ${dateRange({
        kept: true,
        from: state.from,
        to: state.to,
        fromId: 'qFrom',
        toId: 'qTo',
        max: today(),
        presets: [presets.yesterday, presets.week, presets.month],
        change({ from, to }) {
          Object.assign(state, { from, to })
          if (from && to) void loadQuality()
        },
      })}
      ${units.select('team')}
    </div>
    <section class="card">
      <h2 class="card-header h5 m-0">
        Chất lượng mủ nước theo điểm tiếp nhận
        ${state.loading && state.teams ? html`<small class="text-secondary">Đang cập nhật…</small>` : nothing}
      </h2>
      ${
        state.problem
          ? html`<div class="card-body">
              ${failure('Không tải được số liệu.', state.problem, () => void loadQuality())}
            </div>`
          : nothing
      }
      ${
        state.teams
          ? html`<div class="k-scroll">
              <table class="table table-hover k-table k-stack">
                <thead>
                  <tr>
                    <th>Đội</th>
                    <th>Điểm tiếp nhận</th>
                    <th class="k-num">Chuyến giao</th>
                    <th class="k-num">Mủ nước (kg)</th>
                    <th class="k-num">TSC bình quân (%)</th>
                    <th class="k-num">Thấp – cao (%)</th>
                    <th class="k-num">NH₃ (kg/tấn)</th>
                    <th class="k-num">Mủ tạp (%)</th>
                    <th class="k-num">DRC nhà máy (%)</th>
                  </tr>
                </thead>
                <tbody>
                  ${
                    state.teams.length
                      ? more(
                          state.teams
                            .filter((one) => !units.team || one.team === units.team)
                            .flatMap((one) => [one, ...one.points]),
                          9,
                          line,
                        )
                      : html`<tr>
                          <td colspan="9">Không có chuyến giao mủ nào trong khoảng ngày này.</td>
                        </tr>`
                  }
                </tbody>
              </table>
            </div>`
          : state.loading
            ? skeleton()
            : nothing
      }
    </section>
    <p class="form-text">
      TSC và NH₃ lấy từ phiếu giao mủ lên xe, bình quân theo kg. DRC là quy khô trên mủ nước mà nhà máy nghiệm thu của
      cả đội. Đội có mủ loãng nhất đứng đầu.
    </p>`
