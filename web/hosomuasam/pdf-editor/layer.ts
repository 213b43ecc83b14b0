// The layer over each page: annotations are placed, moved, resized and typed there.
import { html, nothing, render, svg } from 'lit-html'
import { ref } from 'lit-html/directives/ref.js'
import {
  type PictureNote,
  type TextNote,
  type Annotation,
  copyAnnotation,
  moveAnnotation,
  resizeAnnotation,
  type BoxNote,
  type DrawnLine,
} from './core/annotations'
import { selectedAnnotation, keepForUndo, editor, type EditedPage, currentPages } from './state'

/** The editor draws everything anew: set by the editor itself. */
export const around = { redraw: () => {} }

const layerOf = (k: number) => editor.overlay?.querySelector<HTMLElement>(`[data-lop="${k}"]`)

/**
 * Draws one page's annotations anew and leaves the rest of the editor alone, which is enough while
 * a gesture goes on. Without an open overlay or a layer for that page it does nothing.
 */
export function drawLayer(k: number) {
  const layer = layerOf(k)
  const page = editor.pages[k]
  if (layer && page)
    render(
      page.annotations.map((one, i) => box(one, k, i)),
      layer,
    )
}

const px = (points: number) => `${points * editor.zoom}px`
const classes: Record<Annotation['kind'], string> = {
  text: 'pdf-ct pdf-chu',
  picture: 'pdf-ct',
  pen: 'pdf-ct',
  cover: 'pdf-ct pdf-che',
  highlight: 'pdf-ct pdf-to',
  frame: 'pdf-ct',
}

function box(one: Annotation, k: number, i: number) {
  const selected = editor.selected?.page === k && editor.selected.at === i
  // Compared as an object, not by its index, so the editable element stays with its text even if
  // the list shifts.
  const isTyped = typing?.one === one
  const place = boxStyle(one)
  const look = `${classes[one.kind]}${selected ? ' pdf-duoc-chon' : ''}`
  // The element has no content in the template: beginTyping fills it, and a later render leaves
  // what has been typed alone.
  if (isTyped)
    return html`<div
      class="${look} pdf-dang-go"
      data-i=${i}
      style=${place}
      ${ref(beginTyping)}
      spellcheck="false"
    ></div>`
  return html`<div class=${look} data-i=${i} style=${place}>
    ${content(one)}
    <button type="button" class="pdf-xoa" data-xoa>✕ Xoá</button>
    ${one.kind === 'text' || one.kind === 'pen' ? nothing : html`<span class="pdf-goc" data-goc></span>`}
  </div>`
}

function boxStyle(one: Annotation) {
  if (one.kind === 'pen') {
    const { x, y, w, h } = boxAround(one)
    return `left:${px(x)};top:${px(y)};width:${px(w)};height:${px(h)}`
  }
  const turn = 'angle' in one && one.angle ? `;transform:rotate(${one.angle}deg)` : ''
  const place = `left:${px(one.x)};top:${px(one.y)}${turn}`
  if (one.kind === 'text')
    return `${place};font-size:${px(one.fontSize)};color:${one.colour};font-weight:${one.isBold ? 700 : 400}`
  const frame = one.kind === 'frame' ? `;border:${px(one.lineWidth)} solid ${one.colour}` : ''
  return `${place};width:${px(one.w)};height:${px(one.h)}${frame}`
}

/** The box around a stroke, its width on every side. */
function boxAround({ points, lineWidth }: DrawnLine) {
  // Points (10, 20) and (100, 200) with a width of 1 give x 9, y 19, w 92, h 182. The margin also
  // keeps a stroke of a single point from having an empty box.
  const [xs, ys] = [points.map(([x]) => x), points.map(([, y]) => y)]
  const [x, y] = [Math.min(...xs) - lineWidth, Math.min(...ys) - lineWidth]
  return { x, y, w: Math.max(...xs) + lineWidth - x, h: Math.max(...ys) + lineWidth - y }
}

function content(one: Annotation) {
  if (one.kind === 'text') return html`<span>${one.text}</span>`
  if (one.kind === 'picture') return html`<img src=${one.src} alt="" draggable="false" />`
  if (one.kind !== 'pen') return nothing
  // The view box is in page points, so the stored points are used as they are and the size of the
  // element does the zooming.
  const { x, y, w, h } = boxAround(one)
  return html`<svg viewBox="${x} ${y} ${w} ${h}" width="100%" height="100%">
    ${svg`<polyline points=${one.points.map((point) => point.join(',')).join(' ')} fill="none" stroke=${one.colour}
      stroke-width=${one.lineWidth} stroke-linecap="round" stroke-linejoin="round"></polyline>`}
  </svg>`
}

// ---- typing

let typing: { page: number; one: TextNote; before: EditedPage[] } | undefined

export const isTyping = () => !!typing

/** `before`: the pages before the text was made, when it is new. */
function startTyping(page: number, at: number, before = currentPages()) {
  const one = editor.pages[page]?.annotations[at]
  if (one?.kind !== 'text') return
  editor.selected = { page, at }
  // Set before drawing, because box picks the editable element by it and beginTyping reads the
  // text from it.
  typing = { page, one, before }
  drawLayer(page)
}

/**
 * Called by lit-html with the element, and with undefined when it goes. An element that is already
 * editable is left alone, or its text would be reset and its listeners added twice.
 */
function beginTyping(element?: Element) {
  if (!(element instanceof HTMLElement) || !typing || element.isContentEditable) return
  element.textContent = typing.one.text
  try {
    element.contentEditable = 'plaintext-only'
  } catch {
    element.contentEditable = 'true' // older browsers
  }
  element.addEventListener('blur', () => endTyping(element), { once: true })
  element.addEventListener('keydown', (event) => {
    event.stopPropagation()
    if (event.key === 'Escape') element.blur()
  })
  element.addEventListener('paste', (event) => {
    event.preventDefault()
    document.execCommand('insertText', false, event.clipboardData?.getData('text/plain') ?? '')
  })
  // Once it stands on the page.
  queueMicrotask(() => {
    element.focus()
    getSelection()?.selectAllChildren(element)
    getSelection()?.collapseToEnd()
  })
}

function endTyping(element: HTMLElement) {
  if (!typing) return
  const { page: k, one, before: formerPages } = typing
  // Cleared before the redraw, so that box draws the text as an ordinary annotation again and a
  // second call ends at once.
  typing = undefined
  const page = editor.pages[k]
  // NFC gives a letter and its marks one composed form. One line break at the end is dropped,
  // further ones stay.
  const text = element.innerText.normalize('NFC').replace(/\r/g, '').replace(/\n$/, '')
  const before = one.text
  // Blank text takes its annotation off the page, found as an object in case its index has
  // changed.
  if (text.trim()) one.text = text
  else if (page?.annotations.includes(one)) {
    page.annotations.splice(page.annotations.indexOf(one), 1)
    editor.selected = null
  }
  // A new text left empty compares '' with '' and makes no undo step; an old text that was emptied
  // does.
  if ((text.trim() ? text : '') !== before) keepForUndo(formerPages)
  around.redraw()
}

// ---- gestures

interface Gesture {
  /** "text": typing begins when the button is released, or the press would take the focus away again. */
  kind: 'new' | 'move' | 'size' | 'text'
  page: number
  one: Annotation
  /**
   * A copy from the beginning of the gesture: moves and resizes are reckoned from it, so the
   * distances of many events do not add up.
   */
  from: Annotation
  x: number
  y: number
  before: EditedPage[]
  changed: boolean
}
let gesture: Gesture | undefined

/**
 * Measures the layer afresh at each event, so scrolling during a gesture is taken into account.
 */
function pointIn(k: number, event: PointerEvent): [number, number] {
  const { left, top } = layerOf(k)!.getBoundingClientRect()
  return [(event.clientX - left) / editor.zoom, (event.clientY - top) / editor.zoom]
}

export function onPointerDown(event: PointerEvent) {
  let target = event.target as HTMLElement | null
  if (event.button !== 0 || !target?.closest('[data-lop]') || target.isContentEditable) return
  // Leaving the field ends the typing at once, through its blur listener, and that redraw may
  // replace the pressed element.
  if (typing) {
    ;(document.activeElement as HTMLElement | null)?.blur()
    target = document.elementFromPoint(event.clientX, event.clientY) as HTMLElement | null // the layer was drawn anew
  }
  const layer = target?.closest<HTMLElement>('[data-lop]')
  if (!target || !layer) return
  const page = Number(layer.dataset.lop)
  const texts = editor.pages[page]!.annotations
  // -1 stands for bare paper, where texts[at] is undefined.
  const at = Number(target.closest<HTMLElement>('[data-i]')?.dataset.i ?? -1)
  if (target.closest('[data-xoa]')) {
    keepForUndo()
    texts.splice(at, 1)
    editor.selected = null
    return around.redraw()
  }
  const [x, y] = pointIn(page, event)
  // Taken before a new stroke or box joins the list, so undoing leads back to the page without it.
  const before = currentPages()
  const begin = (kind: Gesture['kind'], one: Annotation) => {
    gesture = { kind, page, one, from: copyAnnotation(one), x, y, before, changed: false }
  }
  if (editor.tool === 'select') {
    editor.selected = at < 0 ? null : { page, at }
    around.redraw()
    if (at < 0) return
    begin(target.closest('[data-goc]') ? 'size' : 'move', texts[at]!)
  } else if (editor.tool === 'text') {
    const colour = editor.colour === '#ffffff' ? '#0f172a' : editor.colour
    const text: TextNote = {
      kind: 'text',
      x,
      y: y - 0.6 * editor.fontSize,
      fontSize: editor.fontSize,
      colour,
      isBold: editor.isBold,
      text: '',
    }
    // A press on an existing text edits that one. A new one joins the page when the button is
    // released.
    begin('text', texts[at]?.kind === 'text' ? texts[at] : text)
  } else {
    const look = { colour: editor.colour, lineWidth: editor.lineWidth }
    const one: DrawnLine | BoxNote =
      editor.tool === 'pen'
        ? { kind: 'pen', points: [[x, y]], ...look }
        : { kind: editor.tool, x, y, w: 0, h: 0, ...look }
    texts.push(one)
    begin('new', one)
  }
  if (editor.tool !== 'text') event.preventDefault() // no text of the page is marked meanwhile
}

const tenth = (value: number) => Math.round(value * 10) / 10

export function onPointerMove(event: PointerEvent) {
  if (!gesture || gesture.kind === 'text') return
  const { kind, page, one, from, x, y } = gesture
  const at = pointIn(page, event)
  const [dx, dy] = [at[0] - x, at[1] - y]
  if (kind === 'move') {
    // A press that moves by 1 point or less in sum merely selects. Once past that, the annotation
    // follows the pointer even back to its start.
    gesture.changed ||= Math.abs(dx) + Math.abs(dy) > 1
    if (gesture.changed) moveAnnotation(one, from, dx, dy)
  } else if (kind === 'size') {
    gesture.changed = true
    resizeAnnotation(one as PictureNote | BoxNote, from as PictureNote | BoxNote, dx, dy)
  } else if (one.kind === 'pen') one.points.push([tenth(at[0]), tenth(at[1])])
  else {
    // Drawing may go up or left: from (100, 100) to (60, 130) gives x 60, y 100, w 40, h 30.
    const made = one as BoxNote
    ;[made.x, made.y, made.w, made.h] = [Math.min(x, at[0]), Math.min(y, at[1]), Math.abs(dx), Math.abs(dy)]
  }
  drawLayer(page)
}

/** The smallest box that is meant as one, in points. */
const LEAST_SIZE = 3

export function onPointerUp() {
  if (!gesture) return
  const { kind, page, one, before, changed } = gesture
  gesture = undefined
  const { annotations } = editor.pages[page]!
  // No undo step yet: endTyping makes it from `before` when the text has really changed.
  if (kind === 'text') {
    if (!annotations.includes(one)) annotations.push(one)
    return startTyping(page, annotations.indexOf(one), before)
  }
  const made =
    one.kind === 'pen' ? one.points.length >= 2 : one.kind === 'text' || (one.w >= LEAST_SIZE && one.h >= LEAST_SIZE)
  // The step holds the pages from before the gesture. A new box under 3 points in width or height,
  // or a pen mark without movement, is taken off again without a step.
  if (kind !== 'new' ? changed : made) keepForUndo(before)
  else if (kind === 'new') annotations.pop()
  around.redraw()
}

export function onDoubleClick(event: MouseEvent) {
  const target = event.target as HTMLElement
  const at = target.closest<HTMLElement>('[data-i]')
  if (at && !target.isContentEditable)
    startTyping(Number(at.closest<HTMLElement>('[data-lop]')!.dataset.lop), Number(at.dataset.i))
}

/** Colour, size, bold or width: of what comes next, and of the selected annotation where it has such a thing. */
export function suaChuDangChon(settings: Partial<Pick<typeof editor, 'colour' | 'fontSize' | 'isBold' | 'lineWidth'>>) {
  Object.assign(editor, settings)
  const one = selectedAnnotation()
  // A frame takes a colour but no fontSize, a picture neither; when nothing fits, just the
  // editor's settings change and no undo step is made.
  const own = Object.entries(settings).filter(([key]) => one && key in one)
  if (one && own.length) {
    keepForUndo()
    Object.assign(one, Object.fromEntries(own))
  }
  around.redraw()
}
