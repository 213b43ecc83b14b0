// All findings at once, marked in the document's text by their status; a press on a mark explains it.
import { html, nothing, render } from 'lit-html'
import { convertDatesInText } from '#kiemsoatvanban/core/format'
import { OVERLAY_MARKS, removeMarks, SINGLE_MARKS } from '#kiemsoatvanban/marks'
import { page } from '#kiemsoatvanban/page'
import type { Finding } from '#records/assessments'
import { finder, findingClues } from './core/find'
import { openDocumentText } from './highlight'
import { markPassage, readView } from './view-marks'

/**
 * Each key is a finding's status and also the end of a class name, `overlay-fail` for `fail`. A
 * new status needs its class in `OVERLAY_MARKS` too, or `removeMarks` would leave its marks
 * behind. `colour` is a Bootstrap theme colour, put into the CSS variables below; the order here
 * is the legend's order.
 */
const STATUSES: Record<string, { label: string; colour: string }> = {
  fail: { label: '❌ Vi phạm', colour: 'danger' },
  warning: { label: '⚠️ Cảnh báo', colour: 'warning' },
  missing: { label: '❓ Thiếu', colour: 'info' },
  pass: { label: '✅ Đạt', colour: 'success' },
}

const described = ({ regulation = '', article = '', detail = '' }: Finding) =>
  `${regulation} - ${article}: ${detail.slice(0, 80)}`

export async function showComplianceOverlay() {
  const items = page.currentAnalysis?.items
  const view = items && (await openDocumentText())
  if (!view) return
  // An overlay that is still up goes first, with its popup, legend and style; otherwise their ids
  // would exist twice. Its marks are taken out separately in the next step.
  endOverlay()
  removeMarks([...SINGLE_MARKS, ...OVERLAY_MARKS])

  // Read once for all findings, so the spans stay right only as long as marking leaves the text
  // itself unchanged.
  const find = finder(readView(view).text)
  const counts: Record<string, number> = {}
  items.forEach((item, at) => {
    // A missing or unknown status is marked as a warning. `Object.hasOwn` keeps inherited names
    // such as `constructor` from passing as a status.
    const status = item.status && Object.hasOwn(STATUSES, item.status) ? item.status : 'warning'
    // Takes the first clue that occurs in the text; after a hit, `??` skips the remaining
    // searches.
    const span = findingClues(item).reduce<ReturnType<typeof find>>((found, clue) => found ?? find(clue), null)
    // `data-item` is the index into the analysis, which `press` reads back. The role and the tab
    // index let the keyboard reach the mark.
    const attributes = { title: described(item), 'data-item': String(at), role: 'button', tabindex: '0' }
    // Only findings that really got a mark are counted. If 2 of 9 have no passage in the text, the
    // legend says 7/9.
    if (span && markPassage(view, span, `overlay-${status}`, attributes)) counts[status] = (counts[status] ?? 0) + 1
  })

  const style = document.createElement('style')
  style.id = 'overlayStyleOverride'
  style.textContent = Object.entries(STATUSES)
    .map(
      ([status, { colour }]) =>
        `.overlay-${status}{background:var(--bs-${colour}-bg-subtle);border-bottom:2px solid var(--bs-${colour});padding:0 .1rem;cursor:pointer}`,
    )
    .join('\n')
  document.head.append(style)

  const legend = document.createElement('div')
  legend.id = 'overlayLegend'
  legend.className = 'k-bar align-items-center p-2'
  const placed = Object.values(counts).reduce((sum, count) => sum + count, 0)
  render(
    html`<strong>Đã đánh dấu ${placed}/${items.length} mục:</strong> ${Object.entries(STATUSES).map(
        ([status, { label }]) =>
          counts[status] ? html`<span class="overlay-${status}">${label}: ${counts[status]}</span>` : nothing,
      )}`,
    legend,
  )
  // Placed before the view, not inside it: the legend stays out of the document's text, and
  // presses on it do not reach `press`.
  view.before(legend)

  // One pair of listeners on the view serves all marks, since their events bubble up to it.
  view.addEventListener('click', press)
  view.addEventListener('keydown', press)
  // Kept on `page` so that `endMarks` can end the overlay, too, without knowing its listeners. It
  // must remove the same `press` function that was added.
  page.endOverlay = () => {
    view.removeEventListener('click', press)
    view.removeEventListener('keydown', press)
    closeOverlayPopup()
  }
}

/**
 * Also works when no overlay is up. The marks stay in the text; removing them is left to the
 * caller.
 */
function endOverlay() {
  page.endOverlay?.()
  page.endOverlay = null
  for (const id of ['overlayLegend', 'overlayStyleOverride']) document.getElementById(id)?.remove()
}

/**
 * Of the keys only Enter counts. The index is looked up in the analysis that is current at the
 * time of the press, and a press beside the marks does nothing.
 */
function press(event: Event) {
  if (event instanceof KeyboardEvent && event.key !== 'Enter') return
  const mark = (event.target as Element).closest<HTMLElement>('[data-item]')
  const item = mark && page.currentAnalysis?.items[Number(mark.dataset.item)]
  if (item) explain(item, mark)
}

/**
 * The document listener of the popup on screen, kept so that closing can remove it; undefined
 * while there is none.
 */
let outside: ((event: Event) => void) | undefined

function closeOverlayPopup() {
  if (outside) document.removeEventListener('click', outside)
  outside = undefined
  document.getElementById('overlayPopup')?.remove()
}

/**
 * Closes the previous popup first, so there is one at a time and `outside` belongs to it.
 */
function explain(item: Finding, mark: Element) {
  closeOverlayPopup()
  const popup = document.createElement('div')
  popup.id = 'overlayPopup'
  popup.className = 'card shadow position-fixed top-50 start-50 translate-middle'
  popup.setAttribute('role', 'dialog')
  popup.setAttribute('style', 'width:90%;max-width:500px;max-height:80vh;overflow:auto;z-index:1000')
  const { regulation, article, detail = '', suggestion, status = '' } = item
  render(
    html`<div class="card-body d-grid gap-2">
      <div class="d-flex gap-2">
        <strong class="flex-fill">${regulation}</strong>${STATUSES[status]?.label ?? status}
      </div>
      ${article ? html`<div class="text-secondary">${article}</div>` : nothing}
      <div class="k-lines">${convertDatesInText(detail)}</div>
      ${
        suggestion
          ? html`<div class="alert alert-success m-0"><strong>Đề xuất:</strong> ${convertDatesInText(suggestion)}</div>`
          : nothing
      }
      <div><button type="button" class="btn btn-outline-secondary" @click=${closeOverlayPopup}>Đóng</button></div>
    </div>`,
    popup,
  )
  document.body.append(popup)
  // The focus moves to the close button, so the keyboard can close the popup straight away.
  popup.querySelector('button')!.focus()
  const leave = (event: Event) => {
    const target = event.target as Node
    // A click on the popup's own mark does not count as outside; `press` deals with it.
    if (!popup.contains(target) && !mark.contains(target)) closeOverlayPopup()
  }
  outside = leave
  // The listener is attached a little later than the press that opened the popup. If the popup has
  // been closed or replaced within those 100 ms, `outside` is no longer `leave` and nothing is
  // attached; otherwise a listener would remain that no close removes.
  setTimeout(() => outside === leave && document.addEventListener('click', leave), 100)
}
