// When a page draws its views: in the next frame, piece by piece on a phone, the dialog in front before the page behind it.
import { noChange, render } from 'lit-html'
import { Directive, directive } from 'lit-html/directive.js'
import { afterFrame, whenIdle } from '#utils/page/idle'
import { onChanged } from '#utils/news'
import { onNewDay } from '#utils/page/present'
import { SLICE_MS } from '#utils/page/slices'
import { phoneScreen } from './phone'
import { reachLists } from './reach-lists'
import { doubtSoon } from './read-again'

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

/** At once, for code that goes on with what has been drawn: a field to focus, a sheet to print. `id`: only this view. */
export function drawNow(id?: string) {
  if (!id) return drawViews()
  const view = views.get(id)
  if (view) draw(id, view)
}

const MOST_FRAMES = 10
/** `redraw()`, and settles when all of it stands there: a phone draws it piece by piece. */
export async function redrawn() {
  redraw()
  for (let frame = 0; phoneScreen.matches && planned && frame < MOST_FRAMES; frame++)
    await new Promise<void>((done) => {
      afterFrame(done)
      setTimeout(done, 100) // a page that nobody sees has no frames
    })
  if (planned || pageDue) drawNow()
}

/** So long nothing in a dialog has changed, ms: somebody who types there would wait for the page behind at each letter. */
const PAUSE_MS = 250
let pageDue: ReturnType<typeof setTimeout> | undefined
const isDialogIn = (place: Element | null) => !!place?.querySelector('.modal')
const drawFront = () => (isDialogIn(document.getElementById('dialogs')) ? drawDialogs() : drawNow())
/** What an open dialog shows. The page behind it, which may be long, follows when that rests. */
export function drawDialogs() {
  const dialogs = document.getElementById('dialogs')
  clearTimeout(pageDue)
  drawViews((id) => !!dialogs?.contains(document.getElementById(id)))
  pageDue = setTimeout(drawNow, PAUSE_MS)
}

function drawViews(isMeant?: (id: string) => boolean) {
  cancelAnimationFrame(planned)
  if (!isMeant) {
    clearTimeout(pageDue)
    pageDue = undefined
  }
  planned = 0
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

const behind: (() => void)[] = [reachLists]
/** Runs behind every redraw: for what follows the state elsewhere than in an element. */
export const onDrawn = (run: () => void) => void behind.push(run)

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

onChanged('network', redraw)
onNewDay(redraw) // figures of "hôm nay"
