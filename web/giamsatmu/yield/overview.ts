// The overview: the last closed day, the harvest year so far, and each team against its plan.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { readerOf } from '#components/tables/reading'
import { doiName, showFigure, figureTile, figureTiles } from '#giamsatmu/page'
import { showDay, showShortDay, today } from '#utils/dates'
import { onNewDay } from '#utils/page/present'
import { aggByDoi, completion, planLevel, nearPlan, type Plans, type TeamYield } from './core/cumulative'
import { callYield, countedFrom, type CumulativeTable, loadCum, loadPlans, noPlan } from './tables'

/**
 * The provisional figure has its own field and does not touch loading or problem, so computing it
 * cannot hide the overview.
 */
const state = {
  loading: false,
  problem: '',
  cum: undefined as CumulativeTable | undefined,
  plans: {} as Plans,
  /** The provisional figure of today, as a text. */
  homNay: '' as unknown,
}

/** What stands below it would be pushed away before. */
export const standsOverview = () => !!state.cum || !!state.problem

const read = readerOf(state)
/**
 * With force the table is read again even if the kept one is under two minutes old; the retry
 * button uses this.
 */
export const loadOverview = (force = false) =>
  read(async () => {
    // The order matters: loadCum registers its running read before it first waits, so the loadCum
    // inside loadPlans joins it instead of starting a second one, unless a recent copy answers. As
    // loadPlans never rejects, a problem here comes from the table.
    const [cum, plans] = await Promise.all([loadCum(force), loadPlans()])
    return { cum, plans }
  })

/** Today's latex is still being weighed: its figure is asked for, and says so. */
export async function loadHomNay() {
  // Written and drawn before the request, so the waiting text is visible while the server
  // computes.
  state.homNay = '⏳ đang tính…'
  redraw()
  try {
    // Taken once, so the request and the label name the same day even if midnight passes in
    // between.
    const day = today()
    const { lots } = await callYield(day, day)
    const kg = lots.reduce((sum, { qk }) => sum + qk, 0)
    state.homNay = html`Hôm nay ${showShortDay(day)}: <strong>${showFigure(kg)} kg QK</strong> (${lots.length} lô) — số
      tạm, chưa cân xong.`
  } catch (error) {
    // The error becomes the text itself. The function therefore does not reject when the server
    // fails, and the redraw below shows either outcome.
    state.homNay = html`<span class="text-danger">Lỗi tính hôm nay: ${reasonOf(error)}</span>`
  }
  redraw()
}
// The text names a day as today, so it has to go when the day changes.
onNewDay(() => (state.homNay = ''))

/** Up to which day the figures count, and when they were computed. */
export const countedUntilNote = ({ lots, ngayChot, chayLuc, dayNguon, noBase, chuaQuiTra }: CumulativeTable) =>
  html`<p class="form-text my-2">
    ${
      noBase
        ? lots.length
          ? '⚠️ Chưa đọc được máy chủ tính số liệu lúc nào.'
          : '⚠️ Máy chủ chưa có bảng sản lượng đã tính sẵn; bảng được lập mỗi đêm.'
        : html`Số liệu chốt đến hết <strong>${showDay(ngayChot)}</strong>${
              chayLuc ? `, máy chủ tính lúc ${chayLuc.slice(11, 16)} ngày ${showDay(chayLuc.slice(0, 10))}` : ''
            }.`
    }
    ${dayNguon ? `Sản lượng ngày lấy từ ${dayNguon}.` : ''}
    ${chuaQuiTra >= 1 ? `Chưa gồm ${showFigure(chuaQuiTra)} kg đã nghiệm thu mà chưa qui trả về lô.` : ''}
  </p>`

/**
 * The keys here and in badges are the levels that planLevel returns; a new level needs an entry in
 * both.
 */
const bars = { ok: 'progress-bar bg-success', warn: 'progress-bar bg-warning', bad: 'progress-bar bg-danger' }
const badges = { ok: 'k-st ok', warn: 'k-st warn', bad: 'k-st bad' }

/**
 * The width stops at 100 so the bar stays in its frame, while the value for screen readers keeps
 * the real share: 112.4 gives a full bar and 112.
 */
export const planBar = (percent: number, near: number) =>
  html`<div class="progress" role="progressbar" aria-label="Hoàn thành kế hoạch" aria-valuenow=${Math.round(percent)}>
    <div class=${bars[planLevel(percent, near)]} style="width:${Math.min(100, percent)}%"></div>
  </div>`

/**
 * A team without a usable plan has an undefined percent and loses the badge, the bar and the plan
 * line, but keeps its yield. With no area the yield per hectare is shown as 0 instead of dividing
 * by zero.
 */
function teamCard({ team, qk, dienTich, lots }: TeamYield, plans: Plans) {
  const plan = plans[team]
  const percent = completion(qk, plan)
  // Text only. Whether the badge says that the plan is reached is tested on the unrounded percent,
  // so 99.6 does not pass.
  const whole = `${showFigure(percent)}%`
  return html`<div class="k-kpi" data-team=${team}>
    <span class="d-flex justify-content-between align-items-start gap-2"
      ><strong>${doiName[team] || team || 'Không rõ đội'}</strong>${
        percent === undefined
          ? nothing
          : html`<span class=${badges[planLevel(percent, nearPlan.overview)]}
              >${percent >= 100 ? `Đạt ${whole}` : whole}</span
            >`
      }</span
    >
    <span class="d-block">Quy khô: <strong>${showFigure(qk)}</strong> kg</span>
    <span class="d-block text-secondary">NS ${showFigure(dienTich ? qk / dienTich : 0, 1)} kg/ha · ${lots} lô</span>
    ${
      percent === undefined
        ? nothing
        : html`<div class="my-1">${planBar(percent, nearPlan.overview)}</div>
            <span class="text-secondary">KH năm ${showFigure(plan)} kg</span>`
    }
  </div>`
}

export const NO_YIELD = 'Chưa có sản lượng nào trong kỳ.'

/**
 * Called only once state.cum is set. It reads the plans from state, which loadOverview returns
 * together with the table.
 */
const loaded = (cluster: CumulativeTable) => {
  const all = cluster.lots.reduce((sum, { qk }) => sum + qk, 0)
  const closed = showShortDay(cluster.ngayChot)
  const teams = aggByDoi(cluster.lots)
  // The company is measured against its own plan under Cty, not against the sum of the teams'
  // plans.
  const percent = completion(all, state.plans.Cty)
  // An empty dayNguon means that the closing day could not be read, and its dayTot of 0 is then no
  // figure: the tile shows a dash. A day that was read and came to 0 is shown as 0. The lot count
  // takes only lots with yield above 0.
  return html`${figureTiles([
      cluster.dayNguon
        ? figureTile(showFigure(cluster.dayTot), `Sản lượng ngày ${closed} (kg QK)`, '', 'đã chốt sẵn — không tính lại')
        : figureTile('—', `Sản lượng ngày ${closed} (kg QK)`, '', 'chưa đọc được số ngày này'),
      figureTile(
        showFigure(all),
        `Lũy kế từ ${showShortDay(countedFrom(cluster))} (kg QK)`,
        '',
        `${cluster.lots.filter(({ qk }) => qk > 0).length} lô · đến hết ${closed}`,
      ),
      percent === undefined
        ? figureTile('—', 'Hoàn thành KH năm', '', noPlan())
        : figureTile(`${showFigure(percent, 1)}%`, 'Hoàn thành KH năm', '', `KH ${showFigure(state.plans.Cty)} kg`),
      figureTile(showFigure(cluster.lots.reduce((sum, { n }) => sum + n, 0)), 'Phiếu nghiệm thu (kỳ)'),
    ])}
    ${countedUntilNote(cluster)}
    <p class="k-bar align-items-center mb-3">
      ${busyButton('⚡ Tính số tạm hôm nay', loadHomNay, { look: 'btn btn-outline-secondary', busy: 'Đang tính…' })}
      <span id="ovHomNay" role="status">${state.homNay}</span>
    </p>
    <section class="card">
      <h2 class="card-header h5 m-0">Theo đội (lũy kế kỳ)</h2>
      <div class="card-body k-kpis" style="grid-template-columns:repeat(auto-fit,minmax(13rem,1fr))">
        ${teams.length ? teams.map((team) => teamCard(team, state.plans)) : NO_YIELD}
      </div>
    </section>`
}

/**
 * The table comes before loading, so a reload leaves the existing figures on screen and the
 * waiting text is for the first read. A problem comes before both. Before any read the box is
 * empty.
 */
export const overview = () =>
  html`<div id="ovBody">
    ${
      state.problem
        ? html`<div class="alert alert-danger" role="alert">
            <strong>Lỗi tải sản lượng: ${state.problem}</strong><br />
            Cần đăng nhập tài khoản có quyền; máy chủ năng suất phải sẵn sàng.
            <button
              type="button"
              class="btn btn-outline-danger ms-2"
              data-again
              @click=${() => void loadOverview(true)}
            >
              ↻ Thử lại
            </button>
          </div>`
        : state.cum
          ? loaded(state.cum)
          : state.loading
            ? html`<p class="k-state" role="status">
                <span class="k-icon" aria-hidden="true">⏳</span>Đang đọc bảng qui trả đã tính sẵn…
              </p>`
            : nothing
    }
  </div>`
