// The sampling plan: how each combination stands and the record of its lots, the plan by lot size, and the judgement of a
// single lot. The quantity table, the seasons and the upkeep open from here.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { openMenu } from '#components/page/menu'
import { redraw } from '#components/screens'
import { me } from '#utils/me'
import { evaluationPanel } from './evaluation-view'
import { planLoaded } from './sampling-loaded'
import { lookupPanel } from './lookup-view'
import { loadSampTracking, loadSampTrackingFromStorage } from './sampling-plan'
import { migrateAutoCreateTrackingForCompletedLots } from './sampling-records'
import { fixSampleIndicatorMismatch, forceResyncAllSampleQty, repairSampleQuantities } from './sampling-repair'
import { mayEditSampleQuantity } from './sampling-rights'
import { openSampleQtySettings } from './rule-table'
import { openSeasonModal } from './sampling-seasons'
import { trackingPanel } from './tracking-view'
import { cleanOrphanedTracking, cleanupInternalGradeTracking } from './sampling-upkeep'

/**
 * The position counts: place plus one gives the number in the button and panel ids and the value
 * kept in `front`.
 */
const panels = [
  ['Tra cứu kế hoạch', lookupPanel],
  ['Đánh giá lô', evaluationPanel],
  ['Theo dõi', trackingPanel],
] as const
/**
 * Has to match the place of `trackingPanel` above, since the reload on switching depends on it.
 */
const TRACKING_TAB = 3
/**
 * Kept in the module, so drawing the view again shows the panel chosen last.
 */
let front = TRACKING_TAB

/** 1 to 3. */
function showSamplingModule(panel: number) {
  // The load isn't awaited: the tracking panel appears at once with the records at hand.
  front = panel
  if (panel === TRACKING_TAB) void loadSampTracking()
  redraw()
}

/**
 * The rights are read at the click, and a group is left out if its right is missing. Both groups
 * are declared further down, which works because this runs only after the module has been
 * evaluated.
 */
const upkeep = (event: Event) =>
  openMenu(event, [
    ...(mayEditSampleQuantity() ? quantityWork : []),
    ...(me.may('laboratory.canDelete') ? recordWork : []),
  ])
const quantityWork = [
  { label: '🧮 Tạo theo dõi từ kết quả đã đủ', run: migrateAutoCreateTrackingForCompletedLots },
  { label: '🔁 Đồng bộ số mẫu của tất cả lô', run: forceResyncAllSampleQty },
  { label: '🛠️ Sửa số mẫu, dọn dòng trống thừa', run: repairSampleQuantities },
  { label: '🧹 Bỏ chỉ tiêu mà hạng không thử', run: fixSampleIndicatorMismatch },
]
const recordWork = [
  { label: '🧺 Dọn theo dõi của lô không còn mẫu', run: cleanOrphanedTracking, apart: true },
  { label: '🗑️ Xóa theo dõi của hạng nội bộ', run: cleanupInternalGradeTracking, danger: true },
]

/**
 * Only the front panel is built; the other containers stay empty and hidden, so their functions
 * don't run. The index starts at 0, so the third entry becomes `sampMod3Btn` and `sampModule3`.
 * The upkeep button needs at least one of the two rights that fill its menu.
 */
export const view = () =>
  html`<div class="k-bar mb-2">
      ${panels.map(
        ([label], at) =>
          html`<button
            type="button"
            id="sampMod${at + 1}Btn"
            class=${front === at + 1 ? 'btn btn-primary' : 'btn btn-outline-secondary'}
            aria-pressed=${front === at + 1}
            @click=${() => showSamplingModule(at + 1)}
          >
            ${label}
          </button>`,
      )}
      <span class="k-push k-bar">
        ${busyButton('📊 Bảng số mẫu', openSampleQtySettings, { look: 'btn btn-outline-secondary', busy: 'Đang mở…' })}
        ${me.may('laboratory.canApprove') ? busyButton('🌾 Mùa vụ', () => openSeasonModal(), { look: 'btn btn-outline-secondary', busy: 'Đang mở…' }) : nothing}
        ${mayEditSampleQuantity() || me.may('laboratory.canDelete') ? button('⋯ Bảo trì', upkeep) : nothing}
      </span>
    </div>
    ${panels.map(([, panel], at) => html`<div id="sampModule${at + 1}" ?hidden=${front !== at + 1}>${front === at + 1 ? panel() : nothing}</div>`)}`

/**
 * Starts the load from storage and draws without waiting for it, then waits until the whole plan
 * is loaded.
 */
export async function open() {
  void loadSampTrackingFromStorage()
  redraw()
  // Phases rest on samples and results, too.
  await planLoaded()
}
