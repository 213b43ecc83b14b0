// Audits and nonconformities: the year's programme, the plans, the audits that have begun, and the register.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { tabBar } from '#components/page/frame'
import { partInAddress } from '#components/page/place'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { unroll, type Unrolled } from '#components/tables/unroll'
import { getDeptName, getDoerName, getPersonName } from '#iso/names'
import { allAuditPlans, allNCRs, failed, isKnown, isOwner, loaded, isIsoAdmin } from '#iso/page'
import { subscribeAuditPlans } from '#iso/mirrors'
import { renderCAList, renderNCRsList } from '#iso/nonconformities/lists'
import type { AuditPlan } from '#records/iso-audits'
import { showDay } from '#utils/dates'
import { me } from '#utils/me'
import { countsOf, mayRun } from './core/audits'
import { deleteAuditPlan, openAuditPlanModal } from './plan-dialog'
import { renderAuditProgram } from './program'
import { openAuditExecute } from './run-dialog'

/**
 * Keys, labels and renderers of the tabs in one place: the order here is the order in the tab bar,
 * and AuditSubTab is derived from the keys, so a new tab is one more entry. The three plan tabs
 * ask unknown() first, and its failure card or skeleton stands in for the list; the last two draw
 * without that check.
 */
const views = {
  program: { label: '📆 Chương trình năm', view: () => unknown() ?? renderAuditProgram() },
  plans: { label: '📅 Kế hoạch', view: () => unknown() ?? renderAuditPlansList() },
  executions: { label: '🔍 Buổi đánh giá', view: () => unknown() ?? renderAuditExecutionsList() },
  ncrs: { label: '⚠️ Sự không phù hợp', view: renderNCRsList },
  cas: { label: '🛠️ Hành động khắc phục', view: renderCAList },
}
export type AuditSubTab = keyof typeof views
let currentAuditSubTab: AuditSubTab =
  partInAddress({
    of: 'audit',
    keys: Object.keys(views) as AuditSubTab[],
    // Has to stay a function: the variable is still being initialised while partInAddress runs, so
    // reading it at that moment would throw.
    read: () => currentAuditSubTab,
    open: switchAuditSubTab,
  }) ?? 'plans'

export function switchAuditSubTab(key: AuditSubTab) {
  // Set before the redraw, because view() picks the tab to draw from this variable.
  currentAuditSubTab = key
  redraw()
}

/**
 * Only the chosen tab's renderer is called. Object.entries widens the keys to string, hence the
 * cast when a tab is pressed.
 */
export const view = () =>
  html`${tabBar(
      Object.entries(views).map(([key, { label }]) => ({ key, label })),
      currentAuditSubTab,
      (key) => switchAuditSubTab(key as AuditSubTab),
      'Đánh giá và sự không phù hợp',
    )}
    <div id="auditContent" class="d-grid gap-3">${views[currentAuditSubTab].view()}</div>`

/** In place of plans that are not known; nothing once they are. */
function unknown() {
  // Checked first, so a failed load is shown even when some plans are already in memory. The retry
  // subscribes to the plans again.
  if (failed.has('plans'))
    return failure('Không tải được kế hoạch đánh giá.', 'Kiểm tra mạng rồi thử lại.', subscribeAuditPlans)
  // Plans at hand are enough to draw; an empty list counts as an answer only once 'plans' is
  // marked as loaded. Undefined lets the ?? in views go on to the real list.
  return loaded.has('plans') || allAuditPlans.length ? undefined : html`<div class="card">${skeleton()}</div>`
}

/**
 * Sorts a copy, since sorting in place would reorder the shared allAuditPlans. Days compare as
 * text: '2026-12-01' comes before '2026-03-02', and a plan without a date goes last.
 */
const latestFirst = (plans: readonly AuditPlan[]) =>
  [...plans].sort(({ plannedDate: a = '' }, { plannedDate: b = '' }) => (a < b ? 1 : a > b ? -1 : 0))

/**
 * A plan whose status is missing or is none of the two tested here reads as scheduled.
 */
const badge = ({ status }: AuditPlan) =>
  status === 'completed' ? '✅ Hoàn tất' : status === 'in_progress' ? '⏳ Đang làm' : '📅 Lên lịch'

export function renderAuditPlansList() {
  const admin = isIsoAdmin()
  // Kept in a constant because the hint for an empty list quotes the button by the same words.
  const create = '+ Tạo kế hoạch audit'
  const add = admin ? button(create, () => openAuditPlanModal(), { look: 'btn btn-primary k-push' }) : nothing
  const head = html`<div class="k-bar align-items-center">
    <span>Tổng: ${allAuditPlans.length} kế hoạch</span>${add}
  </div>`
  if (!allAuditPlans.length)
    return html`${head}
      <div class="card">
        ${empty(
          '⚠ Chưa có kế hoạch đánh giá nội bộ nào',
          `ISO 9001 §9.2 yêu cầu đánh giá nội bộ theo tần suất đã hoạch định — chưa có kế hoạch thì báo cáo xem xét lãnh đạo cũng không có số liệu đánh giá. ${
            admin ? `Bấm "${create}" để bắt đầu.` : 'Liên hệ quản trị ISO lập kế hoạch.'
          }`,
        )}
      </div>`
  // The run button needs both mayRun (not completed, and the owner or the plan's own auditor) and
  // me.writes; editing and deleting depend on the admin role alone. The six cells follow the six
  // headings passed to table() below.
  const row = (plan: AuditPlan) =>
    html`<tr>
      <td class="k-wrap" data-label="">
        <span
          ><b>${plan.name}</b
          >${plan.scope ? html`<small class="d-block text-secondary">${plan.scope}</small>` : nothing}</span
        >
      </td>
      <td>${getDeptName(plan.department)}</td>
      <td>${(plan.status === 'completed' ? getPersonName : getDoerName)(plan.auditorUid) || '—'}</td>
      <td>${showDay(plan.plannedDate)}</td>
      <td class="text-nowrap">${badge(plan)}</td>
      <td data-label="" class="text-nowrap">
        ${
          mayRun(plan, me.id, isOwner()) && me.writes
            ? button('▶️ Thực hiện', () => openAuditExecute(plan.id), { look: 'btn btn-outline-secondary btn-sm' })
            : nothing
        }
        ${
          admin
            ? html`<button
                  type="button"
                  class="btn btn-link"
                  aria-label="Sửa ${plan.name}"
                  @click=${() => openAuditPlanModal(plan.id)}
                >
                  ✏️</button
                ><button
                  type="button"
                  class="btn btn-link"
                  aria-label="Xoá ${plan.name}"
                  @click=${() => deleteAuditPlan(plan.id)}
                >
                  🗑️
                </button>`
            : nothing
        }
      </td>
    </tr>`
  return html`${head}
  ${table(['Tên', 'Phòng ban', 'Người đánh giá', 'Ngày dự kiến', 'Trạng thái', 'Hành động'], allAuditPlans, row, morePlans)}`
}

/**
 * One per table and made outside the render functions, so each redraw hands the same one back to
 * its table.
 */
const morePlans = unroll()
const moreBegun = unroll()

/**
 * Shared by both lists. The row function must give as many cells as there are headings, and more()
 * receives that number along with the sorted plans.
 */
const table = (
  heads: readonly string[],
  plans: readonly AuditPlan[],
  row: (plan: AuditPlan) => unknown,
  more: Unrolled,
) =>
  html`<div class="card">
    <div class="k-scroll">
      <table class="table table-hover k-table k-stack tbl">
        <thead>
          <tr>
            ${heads.map((head) => html`<th>${head}</th>`)}
          </tr>
        </thead>
        <tbody>
          ${more(latestFirst(plans), heads.length, row, 'buổi')}
        </tbody>
      </table>
    </div>
  </div>`

export function renderAuditExecutionsList() {
  // Plans that are only scheduled are left out, so this list can be empty while plans exist; the
  // text for an empty list tells the two cases apart.
  const begun = allAuditPlans.filter(({ status }) => status === 'completed' || status === 'in_progress')
  if (!begun.length)
    return html`<div class="card">
      ${empty(
        'Chưa có buổi đánh giá nào được thực hiện',
        allAuditPlans.length
          ? `Có ${allAuditPlans.length} buổi trong kế hoạch nhưng chưa buổi nào bắt đầu — mở kế hoạch và bấm Thực hiện.`
          : 'Chưa có kế hoạch đánh giá nội bộ nào. Lập kế hoạch trước ở mục Kế hoạch.',
      )}
    </div>`
  // Zero entries is ambiguous, so the cases go in order: a count above zero is shown at once, then
  // entries that are not known yet, and only a completed audit may say that there are none.
  const raised = ({ id, status }: AuditPlan) => {
    const count = allNCRs.filter(({ sourcePlanId }) => sourcePlanId === id).length
    if (count) return html`<b class="text-danger">${count} NCR</b>`
    if (!isKnown('ncrs')) return html`<span class="text-warning-emphasis">chưa tải được</span>`
    return status === 'completed'
      ? html`<span title="Đã hoàn tất, không phát hiện sự không phù hợp">✓ không có</span>`
      : html`<span class="text-warning-emphasis" title="Buổi đánh giá chưa hoàn tất — chưa kết luận được"
          >chưa xong</span
        >`
  }
  const row = (plan: AuditPlan) => {
    // The result divides by all questions, including unanswered ones and those marked 'na': 7
    // passed, 1 'na' and 2 open out of 10 read 7/10. Without a checklist a dash is shown.
    const items = plan.checklist ?? []
    return html`<tr>
      <td class="k-wrap" data-label=""><b>${plan.name}</b></td>
      <td>${getPersonName(plan.auditorUid) || '—'}</td>
      <td>${showDay(plan.plannedDate)}</td>
      <td>${items.length ? `${countsOf(items).passed}/${items.length} đạt` : '—'}</td>
      <td>${raised(plan)}</td>
      <td data-label="">${button('👁️ Xem', () => openAuditExecute(plan.id), { look: 'btn btn-link' })}</td>
    </tr>`
  }
  return table(['Tên', 'Người đánh giá', 'Ngày', 'Kết quả', 'Sự không phù hợp', 'Hành động'], begun, row, moreBegun)
}
