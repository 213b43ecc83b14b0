// Screens are views of plain state, by element id: whoever changed something says `redraw()`.
import { html, noChange, nothing, render } from 'lit-html'
import { Directive, directive } from 'lit-html/directive.js'
import { afterFrame, whenIdle } from '#utils/page/idle'
import { doubtLine, lineIsAway, whenLineReturns } from '#utils/line'
import { onChanged } from '#utils/news'
import { reasonOf } from '#utils/reason'
import { SLICE_MS } from '#utils/page/slices'
import { phoneScreen } from './page/phone'

/** Answers a lit template of the state; an element that another module fills stands empty in it. */
export type View = () => unknown

const views = new Map<string, View>()
let planned = 0

/** Draws the view into the element with this id, now and at every `redraw()`; the element may also come later. */
export function show(id: string, view: View) {
  views.set(id, view)
  draw(id, view)
}

/** The same without drawing: whoever brings the element to the front does that. */
export const showLater = (id: string, view: View) => void views.set(id, view)

/** What the element shows, for whoever puts something in its place for a while. */
export const viewOf = (id: string) => views.get(id)

/** The view is not drawn any more; what it drew stays. */
export function forget(id: string) {
  views.delete(id)
}

/** Draws all views that can be seen, once, in the next frame. Who shows a hidden part again says it too. */
export function redraw() {
  if (!views.size) return
  if (searching) return drawBehind()
  isChanged = true
  planned ||= requestAnimationFrame(drawGradually)
}
/** Else only what a phone has left for a frame of its own is due. */
let isChanged = false

/** When a phone leaves what it has never drawn to a frame of its own: the first drawing of a thing takes it longest. */
let full = Infinity
export const isFull = () => performance.now() > full
/** To lay out what stands there for the first time takes the browser three times as long as to draw it. */
const DRAWING = SLICE_MS / 4
export function gradually(draw: () => void) {
  if (phoneScreen.matches) full = performance.now() + DRAWING
  try {
    draw()
  } finally {
    full = Infinity
  }
}
function drawGradually() {
  const draw = isChanged ? drawFront : () => drawViews(isUndrawn)
  isChanged = false
  gradually(draw)
}
const isDrawn = (element: Element) => '_$litPart$' in element
function isUndrawn(id: string) {
  const element = document.getElementById(id)
  return !element || !isDrawn(element)
}

/** The search field whose letter is being told. */
let searching: HTMLInputElement | undefined
/** The lists that it leaves are still to be drawn. */
let searched: HTMLInputElement | undefined
/** Is what somebody searches being drawn? Long lists begin anew then. `alone`: nothing else has changed. */
export const searchState = { anew: false, alone: false }

class Beside extends Directive {
  private stands = false
  render(view: View) {
    if (searchState.alone && this.stands) return noChange
    this.stands = true
    return view()
  }
}
/** What stands around a list and says the same whatever is searched there: `${unsearched(() => figures())}`. Letters leave it alone. */
export const unsearched = directive(Beside)

/** A letter of a search stands at once; the lists follow in the next free moment. */
function drawBehind() {
  if (!searched) afterFrame(() => void whenIdle(150).then(drawFound))
  searched = searching
}
function drawFound() {
  if (!searched) return
  if (isDialogIn(searched.closest('#dialogs'))) return drawFront()
  // What stands around the tabs counts all that waits for somebody, whatever he searches.
  const tab = searched.closest('main')
  searchState.alone = !planned
  drawViews(planned || !tab || !views.has(tab.id) ? undefined : (id) => id !== 'page')
  searchState.alone = false
}
if (globalThis.document) {
  const told = () => (searching = undefined)
  addEventListener(
    'input',
    ({ target }) => {
      if (!(target instanceof HTMLInputElement) || target.type !== 'search') return
      searching = target
      setTimeout(told) // where nobody lets it through to the window
    },
    true,
  )
  addEventListener('input', told)
  // Who goes on with what was found finds it there.
  addEventListener('keydown', ({ key }) => /^(Enter|Tab|Escape|Arrow)/.test(key) && drawFound(), true)
}

const MOST_FRAMES = 10
/** A phone draws what has changed piece by piece: before `drawNow()`, where that can wait. */
export async function redrawInPieces() {
  if (!phoneScreen.matches) return
  redraw()
  for (let frame = 0; planned && frame < MOST_FRAMES; frame++)
    await new Promise<void>((done) => {
      afterFrame(done)
      setTimeout(done, 100) // a page that nobody sees has no frames
    })
}

/** The same at once, for code that goes on with what has been drawn: a field to focus, a sheet to print. */
export const drawNow = () => drawViews()

/** So long nothing in a dialog has changed, ms: somebody who types there would wait for the page behind at each letter. */
const RESTS = 250
let pageDue: ReturnType<typeof setTimeout> | undefined
const isDialogIn = (place: Element | null) => !!place?.querySelector('.modal')
/** The same for the dialogs alone while one is open. The page behind them, which may be long, follows when they rest. */
export function drawFront() {
  if (!isDialogIn(document.getElementById('dialogs'))) return drawNow()
  drawDialogs()
}
/** For a dialog that comes, too. */
export function drawDialogs() {
  const dialogs = document.getElementById('dialogs')
  clearTimeout(pageDue)
  drawViews((id) => !!dialogs?.contains(document.getElementById(id)))
  pageDue = setTimeout(drawNow, RESTS)
}

let isComing = false
/** A tab comes to the front: the page around it at once, what it shows with all that its opening changes. */
export function drawFrame() {
  const frame = views.get('page')
  if (frame) draw('page', frame)
  redraw()
  isComing = true
}
/** Its opening has ended: what nobody has drawn yet stands there for who goes on with it. */
export function drawOpened() {
  if (isComing) drawViews()
}

function drawViews(isMeant?: (id: string) => boolean) {
  cancelAnimationFrame(planned)
  if (!isMeant) clearTimeout(pageDue)
  planned = 0
  isComing &&= !!isMeant
  searchState.anew = !!searched
  searched = undefined
  // A view may bring or show the element of another one: those left over are tried again after it.
  let rest = [...views]
  for (let before = Infinity; rest.length && rest.length < before;) {
    before = rest.length
    rest = rest.filter(([id, view]) => (isMeant && !isMeant(id)) || !draw(id, view))
  }
  searchState.anew = false
  afterDrawing()
}
/** Tells what follows the drawing; for a part of a view that has drawn itself alone. */
export const afterDrawing = () => behind.forEach((run) => run())

const behind: (() => void)[] = [reach]

let looking = false
/** A list that is cut off moves with the arrow keys, too: where nothing in it takes the focus, it does so itself. */
function reach() {
  if (looking) return
  looking = true
  void whenIdle(2000).then(() => {
    looking = false
    for (const list of globalThis.document?.querySelectorAll<HTMLElement>(':is(.k-scroll, .k-line):not([tabindex])') ??
      [])
      if (
        !list.closest('[hidden]') &&
        (list.scrollHeight > list.clientHeight + 1 || list.scrollWidth > list.clientWidth + 1)
      )
        list.tabIndex = 0
  })
}
/** Runs behind every redraw: for what follows the state elsewhere than in an element. */
export const onDrawn = (run: () => void) => void behind.push(run)

/** Longer than a good line needs, and how long a slow one may then take to answer, ms. */
const [LONG, SLOW] = [5000, 20_000]
let doubt: ReturnType<typeof setTimeout> | undefined
/** Behind what still loads, or has failed, may be a dead line: the page says so, and reads again when it returns. */
function doubtSoon() {
  doubt ??= setTimeout(() => {
    doubt = undefined
    if (globalThis.document?.querySelector('.placeholder-glow, [data-again]')) void doubtLine(SLOW).then(tryOnce)
  }, LONG)
}

const TRIED = 'readAgain'
const SELDOM = 600_000
/** The line is there: it was away for a moment, or what failed would do so for ever, and some of it loads the page anew. */
function tryOnce(isThere: boolean) {
  if (!isThere || Date.now() - Number(sessionStorage.getItem(TRIED)) < SELDOM) return
  if (readAgain()) sessionStorage.setItem(TRIED, String(Date.now()))
}

function draw(id: string, view: View) {
  doubtSoon()
  const element = document.getElementById(id)
  if (!element || element.closest('[hidden], .d-none')) return false
  const isNew = !isDrawn(element)
  if (isNew && isFull()) {
    planned ||= requestAnimationFrame(drawGradually)
    return true
  }
  try {
    const content = view()
    if (isNew) element.replaceChildren() // what the page showed until now
    render(content, element)
  } catch (error) {
    console.error(`[${id}]`, error)
  }
  return true
}

/** What stands in the field with this id, without blanks around it. */
export function typed(id: string) {
  return (document.getElementById(id) as HTMLInputElement | null)?.value.trim() ?? ''
}

/** What a field holds when it tells that somebody typed or chose: `@input=${(event: Event) => (form.name = valueOf(event))}`. */
export const valueOf = ({ target }: Event) => (target as HTMLInputElement).value

onChanged('line', redraw)
/** Grey lines in the place of what is being loaded. Without a line only what lies on the device is, and the rest comes later. */
export const skeleton = (text = 'Đang tải…') =>
  lineIsAway()
    ? html`<p class="card-body m-0" role="status">📴 Mất mạng. Phần nào máy này chưa có sẽ hiện ra khi có mạng lại.</p>`
    : html`<div class="card-body placeholder-glow" aria-busy="true">
        <p class="text-secondary" role="status">${text}</p>
        ${['col-12', 'col-9', 'col-11', 'col-7'].map((width) => html`<span class="placeholder mb-3 ${width}"></span>`)}
      </div>`

/** What could not be read, and is in front: `data-again` is the button, or stands around it. True when there was any. */
function readAgain() {
  const buttons = [...document.querySelectorAll<HTMLElement>('button[data-again], [data-again] button')]
  const shown = buttons.filter((button) => !button.closest('[hidden], .d-none'))
  for (const button of shown) button.click()
  return shown.length > 0
}
whenLineReturns(readAgain)

/** What could not be read, what to do, and the button that tries again. */
export const failure = (what: string, todo: string, again: () => void, label = 'Thử lại') =>
  html`<div class="alert alert-danger k-bar align-items-center m-0" role="alert">
    <span class="flex-fill" style="flex-basis:14rem"
      ><strong>✕ ${what.replace(/\.\.$/, '.')}</strong> ${reasonOf(todo)}</span
    >
    <button type="button" class="btn btn-outline-danger" data-again @click=${again}>↻ ${label}</button>
  </div>`

/** Nothing to show: what is missing, and the way out. */
export const empty = (what: string, todo: unknown = nothing, icon = '📭') =>
  html`<div class="k-state"><span class="k-icon" aria-hidden="true">${icon}</span><strong>${what}</strong>${todo}</div>`
