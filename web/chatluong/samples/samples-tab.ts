// Samples: figures of the day, the books of what the laboratory received, and the samples prepared from it.
import { html, nothing } from 'lit-html'
import { tabBar } from '#components/page/frame'
import { drawLater } from '#components/tables/behind'
import { partInAddress } from '#components/page/place'
import { redraw, type View } from '#components/screens'
import { me } from '#utils/me'
import { figuresView, refreshButton } from './sample-figures'
import { dayStands } from './day-first'
import { latexReceiveView } from './latex-receive'
import { latexSamplesView } from './latex-samples'
import { bookButtons, bookView } from './sample-list'
import { receiveView } from './sample-receive'
import { followToday } from './sample-state'
import './sample-upkeep'
import { loadTab0 } from '#chatluong/first-tab'
import { whenOthersRest } from '#utils/page/idle'

interface Book {
  key: string
  label: string
  view: View
}
/** The books by their form, in the order of their buttons. What they read is loaded by `loadTab0`. */
export const books: Book[] = [
  { key: 'PL1', label: '📥 PL1 · Sổ nhận mẫu SVR', view: receiveView },
  { key: 'PL2', label: '🧾 PL2 · Sổ soạn mẫu SVR', view: bookView },
  { key: 'PL6', label: '💧 PL6 · Nhận mẫu Latex', view: latexReceiveView },
  { key: 'PL9', label: '💧 PL9 · Soạn mẫu Latex', view: latexSamplesView },
]
/**
 * The address decides which book is in front; without a known key there it is PL2. `turnTo` can be
 * handed over before its definition because function declarations are hoisted.
 */
let front: string =
  partInAddress({ of: 'mau', keys: books.map(({ key }) => key), read: () => front, open: turnTo }) ?? 'PL2'
/**
 * The key must be one of `books`: `view` looks the book up without a fallback.
 */
function turnTo(key: string) {
  front = key
  redraw()
}

const press = (label: string, run: () => unknown, look = 'btn btn-outline-secondary') =>
  html`<button type="button" class=${look} @click=${run}>${label}</button>`
// Pushed once when the module loads, but each function runs at drawing time, so the buttons follow
// the rights of that moment. The forms behind them are imported on the first press.
bookButtons.push(
  () =>
    me.may('laboratory.canEditSampleQty')
      ? press('⚙️ Nguồn NL', async () => (await import('./source-form')).openSourceForm())
      : nothing,
  () => press('📄 In sổ', async () => (await import('./sample-print')).openExportRangePDFModal()),
  () =>
    me.writes ? press('➕ Soạn mẫu', async () => (await entryForm()).openSampleForm(), 'btn btn-primary') : nothing,
)

/**
 * `followToday` comes first, so that a page left open over midnight has its filter moved on before
 * the figures and the book are drawn.
 */
export function view() {
  followToday()
  return html`<div class="d-flex flex-column gap-2">
    ${figuresView()}
    <div class="d-flex align-items-stretch">
      <div class="flex-fill" style="min-width:0">${tabBar(books, front, turnTo, 'Sổ')}</div>
      ${
        me.writes ? html`<span class="d-flex align-items-center border-bottom ps-2">${refreshButton()}</span>` : nothing
      }
    </div>
    ${drawLater(books.find(({ key }) => key === front)!.view)}
  </div>`
}
const entryForm = () => import('./sample-entry-form')
/**
 * Waits for the data but not for the entry form, which is fetched once the page is idle. A failed
 * fetch is passed over in silence, because the button imports the form itself. `dayStands` is
 * called only when a book other than PL2 is in front.
 */
export async function open() {
  if (front !== 'PL2') dayStands()
  await loadTab0()
  void whenOthersRest()
    .then(entryForm)
    .catch(() => {}) // samples are entered without a network, too
}
