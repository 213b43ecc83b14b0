// Pressing: the bales that the shifts have counted go into lots, as the page plans it or by hand.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { failure, redraw, skeleton } from '#components/screens'
import { bookRead, loadLots } from '#sanxuat/lots/lot-book'
import { openBalance, readWaitingTanks } from '#sanxuat/bales/packing-groups'
import { lotCards, openLotCards } from '#sanxuat/bales/lot-cards'
import { lotMapping } from '#sanxuat/bales/lot-mapping'
import { loadBalanceSettings, tanksFailed, tanksRead } from '#sanxuat/bales/day-tanks'
import { loadWeekSheets } from '#sanxuat/bales/week-sheets'
import { lotBookState, loadFinishedLots } from '#sanxuat/lots/factory-lots'
import { processing } from '#sanxuat/processing/processing-state'
import { liveLists } from '#sanxuat/processing/processing-state'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { openSheets } from '#sanxuat/processing/day-sheets'
import { readPlansAgain } from '#sanxuat/shifts/shift-plans'
import { rollingLines } from '#sanxuat/processing/shift-windows'
import { worksCoagulum } from '#sanxuat/page'

type Mode = 'auto' | 'manual'
/**
 * Kept in the module, so the chosen mode survives redraws and leaving the stage; open() does not
 * reset it.
 */
let modeNow: Mode = 'auto'
function setMode(mode: Mode) {
  modeNow = mode
  redraw()
}

const modes: Record<Mode, string> = { auto: 'Tự động', manual: 'Nhập tay' }
const titles: Record<Mode, string> = {
  auto: '📦 Đóng lô theo CẤP HẠNG — tự động',
  manual: '📦 Đóng lô theo CẤP HẠNG — nhập tay',
}

const modeButtons = () =>
  html`<div class="btn-group" role="group" aria-label="Cách đóng lô">
    ${(Object.keys(modes) as Mode[]).map(
      (mode) =>
        html`<button
          type="button"
          class=${mode === modeNow ? 'btn btn-sm btn-primary' : 'btn btn-sm btn-outline-secondary'}
          aria-pressed=${mode === modeNow}
          @click=${() => setMode(mode)}
        >
          ${modes[mode]}
        </button>`,
    )}
  </div>`

function panel() {
  // Only a book that was never read blocks the panel. Where an earlier read succeeded and a later
  // one fails, the lots already held go on being shown.
  if (lotBookState.failed && !bookRead)
    return failure('Không tải được sổ lô thành phẩm.', 'Chưa biết bành nào đã xếp lô.', () => void loadFinishedLots())
  // Waits until the lot book, the batches and the tanks are settled. A failed read of the tanks
  // counts as settled, too: view() tells of it above the panel, and without that exception the
  // skeleton would stay under the message.
  if (!bookRead || !liveLists.batches?.loaded || (!tanksRead() && !tanksFailed())) return skeleton()
  return modeNow === 'manual' ? lotMapping() : lotCards()
}

/** The coagulum line counts and packs by compartment, beside the trolleys. */
const byCompartment = () =>
  html`<div class="alert alert-info py-2 m-0">
    Số bành và lô của từng ngăn nhập ở bước Gia Công &amp; Sấy.
    ${button('Mở Bành & đóng lô theo Ngăn', openBalance, { look: 'btn btn-link p-0 align-baseline' })}
  </div>`

export function view() {
  if (!processing.date) return nothing
  // Without rolling lines there are no trolley bales to pack here: a coagulum works gets the
  // pointer to its compartments, others get nothing.
  if (!rollingLines().length) return worksCoagulum() ? byCompartment() : nothing
  return html`<div class="d-grid gap-3" id="hoLotPanel">
    <div class="k-bar align-items-center">
      <h3 class="h6 m-0">${titles[modeNow]}</h3>
      ${modeButtons()} ${button('↻ Đọc lại sổ lô', () => loadFinishedLots(), { look: 'btn btn-sm btn-link k-push' })}
    </div>
    ${
      tanksFailed()
        ? failure('Chưa đọc được phiếu, lịch ca các ngày trước.', 'Đọc được rồi mới đóng lô.', () => {
            readPlansAgain()
            void open()
          })
        : nothing
    }
    ${panel()}
  </div>`
}

/** Whoever packs bales of a tank elsewhere changes its batch, too: its cards offer them no more. */
onChanged('froth', () => {
  // Lots are read again only if the book was read before and this stage is in view; otherwise
  // open() reads what it needs. A failure is only logged, and the cards keep what they had.
  if (bookRead && processing.stage === 'epbanh')
    loadLots().then(redraw, (error: unknown) => console.warn('[lots]', error))
})

/**
 * Reads what panel() waits for. The lot book is left out when it is already there, as its button
 * and the news of the tanks read it again.
 */
export async function open() {
  // The same condition as in view(), which shows no lot panel then, so nothing needs reading.
  if (!rollingLines().length) return
  await Promise.all([
    openSheets(),
    loadWeekSheets(),
    loadBalanceSettings(),
    openLotCards(),
    bookRead ? undefined : loadFinishedLots(),
  ])
  // Not awaited: open() is done without the waiting tanks of older days, and their failure leaves
  // the cards of the day usable.
  readWaitingTanks().catch((error: unknown) => console.warn('[older bales]', error))
}

// The four drawing names share one redraw, since view() builds the panel from the state held in
// the modules.
publish({
  _renderLotPanel: redraw,
  renderHoLotCards: redraw,
  _scheduleHoLotRerender: redraw,
  _lmRender: redraw,
  _lmSetMode: setMode,
  _lmModeBtns: modeButtons,
})
