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

const layerOf = (k: number) => editor.nen?.querySelector<HTMLElement>(`[data-lop="${k}"]`)

export function drawLayer(k: number) {
  const layer = layerOf(k)
  const page = editor.trang[k]
  if (layer && page)
    render(
      page.chu.map((one, i) => box(one, k, i)),
      layer,
    )
}

const px = (points: number) => `${points * editor.zoom}px`
const classes: Record<Annotation['loai'], string> = {
  chu: 'pdf-ct pdf-chu',
  anh: 'pdf-ct',
  ve: 'pdf-ct',
  che: 'pdf-ct pdf-che',
  to: 'pdf-ct pdf-to',
  khung: 'pdf-ct',
}

function box(one: Annotation, k: number, i: number) {
  const selected = editor.chonCt?.k === k && editor.chonCt.i === i
  const isTyped = typing?.one === one
  const place = boxStyle(one)
  const look = `${classes[one.loai]}${selected ? ' pdf-duoc-chon' : ''}`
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
    ${one.loai === 'chu' || one.loai === 've' ? nothing : html`<span class="pdf-goc" data-goc></span>`}
  </div>`
}

function boxStyle(one: Annotation) {
  if (one.loai === 've') {
    const { x, y, w, h } = around4(one)
    return `left:${px(x)};top:${px(y)};width:${px(w)};height:${px(h)}`
  }
  const turn = 'goc' in one && one.goc ? `;transform:rotate(${one.goc}deg)` : ''
  const place = `left:${px(one.x)};top:${px(one.y)}${turn}`
  if (one.loai === 'chu') return `${place};font-size:${px(one.co)};color:${one.mau};font-weight:${one.dam ? 700 : 400}`
  const frame = one.loai === 'khung' ? `;border:${px(one.day)} solid ${one.mau}` : ''
  return `${place};width:${px(one.w)};height:${px(one.h)}${frame}`
}

/** The box around a stroke, its width on every side. */
function around4({ diem, day }: DrawnLine) {
  const [xs, ys] = [diem.map(([x]) => x), diem.map(([, y]) => y)]
  const [x, y] = [Math.min(...xs) - day, Math.min(...ys) - day]
  return { x, y, w: Math.max(...xs) + day - x, h: Math.max(...ys) + day - y }
}

function content(one: Annotation) {
  if (one.loai === 'chu') return html`<span>${one.noi}</span>`
  if (one.loai === 'anh') return html`<img src=${one.src} alt="" draggable="false" />`
  if (one.loai !== 've') return nothing
  const { x, y, w, h } = around4(one)
  return html`<svg viewBox="${x} ${y} ${w} ${h}" width="100%" height="100%">
    ${svg`<polyline points=${one.diem.map((point) => point.join(',')).join(' ')} fill="none" stroke=${one.mau}
      stroke-width=${one.day} stroke-linecap="round" stroke-linejoin="round"></polyline>`}
  </svg>`
}

// ---- typing

let typing: { k: number; one: TextNote; truoc: EditedPage[] } | undefined

export const isTyping = () => !!typing

/** `truoc`: the pages before the text was made, when it is new. */
function batDauGo(k: number, i: number, truoc = currentPages()) {
  const one = editor.trang[k]?.chu[i]
  if (one?.loai !== 'chu') return
  editor.chonCt = { k, i }
  typing = { k, one, truoc }
  drawLayer(k)
}

function beginTyping(element?: Element) {
  if (!(element instanceof HTMLElement) || !typing || element.isContentEditable) return
  element.textContent = typing.one.noi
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
  const { k, one, truoc } = typing
  typing = undefined
  const page = editor.trang[k]
  const text = element.innerText.normalize('NFC').replace(/\r/g, '').replace(/\n$/, '')
  const before = one.noi
  if (text.trim()) one.noi = text
  else if (page?.chu.includes(one)) {
    page.chu.splice(page.chu.indexOf(one), 1)
    editor.chonCt = null
  }
  if ((text.trim() ? text : '') !== before) keepForUndo(truoc)
  around.redraw()
}

// ---- gestures

interface Gesture {
  /** "text": typing begins when the button is released, or the press would take the focus away again. */
  kind: 'new' | 'move' | 'size' | 'text'
  k: number
  one: Annotation
  from: Annotation
  x: number
  y: number
  truoc: EditedPage[]
  changed: boolean
}
let gesture: Gesture | undefined

function pointIn(k: number, event: PointerEvent): [number, number] {
  const { left, top } = layerOf(k)!.getBoundingClientRect()
  return [(event.clientX - left) / editor.zoom, (event.clientY - top) / editor.zoom]
}

export function onPointerDown(event: PointerEvent) {
  let target = event.target as HTMLElement | null
  if (event.button !== 0 || !target?.closest('[data-lop]') || target.isContentEditable) return
  if (typing) {
    ;(document.activeElement as HTMLElement | null)?.blur()
    target = document.elementFromPoint(event.clientX, event.clientY) as HTMLElement | null // the layer was drawn anew
  }
  const layer = target?.closest<HTMLElement>('[data-lop]')
  if (!target || !layer) return
  const k = Number(layer.dataset.lop)
  const texts = editor.trang[k]!.chu
  const i = Number(target.closest<HTMLElement>('[data-i]')?.dataset.i ?? -1)
  if (target.closest('[data-xoa]')) {
    keepForUndo()
    texts.splice(i, 1)
    editor.chonCt = null
    return around.redraw()
  }
  const [x, y] = pointIn(k, event)
  const truoc = currentPages()
  const begin = (kind: Gesture['kind'], one: Annotation) => {
    gesture = { kind, k, one, from: copyAnnotation(one), x, y, truoc, changed: false }
  }
  if (editor.cong === 'chon') {
    editor.chonCt = i < 0 ? null : { k, i }
    around.redraw()
    if (i < 0) return
    begin(target.closest('[data-goc]') ? 'size' : 'move', texts[i]!)
  } else if (editor.cong === 'chu') {
    const mau = editor.mau === '#ffffff' ? '#0f172a' : editor.mau
    const text: TextNote = { loai: 'chu', x, y: y - 0.6 * editor.co, co: editor.co, mau, dam: editor.dam, noi: '' }
    begin('text', texts[i]?.loai === 'chu' ? texts[i] : text)
  } else {
    const look = { mau: editor.mau, day: editor.day }
    const one: DrawnLine | BoxNote =
      editor.cong === 've' ? { loai: 've', diem: [[x, y]], ...look } : { loai: editor.cong, x, y, w: 0, h: 0, ...look }
    texts.push(one)
    begin('new', one)
  }
  if (editor.cong !== 'chu') event.preventDefault() // no text of the page is marked meanwhile
}

const tenth = (value: number) => Math.round(value * 10) / 10

export function onPointerMove(event: PointerEvent) {
  if (!gesture || gesture.kind === 'text') return
  const { kind, k, one, from, x, y } = gesture
  const at = pointIn(k, event)
  const [dx, dy] = [at[0] - x, at[1] - y]
  if (kind === 'move') {
    gesture.changed ||= Math.abs(dx) + Math.abs(dy) > 1
    if (gesture.changed) moveAnnotation(one, from, dx, dy)
  } else if (kind === 'size') {
    gesture.changed = true
    resizeAnnotation(one as PictureNote | BoxNote, from as PictureNote | BoxNote, dx, dy)
  } else if (one.loai === 've') one.diem.push([tenth(at[0]), tenth(at[1])])
  else {
    const made = one as BoxNote
    ;[made.x, made.y, made.w, made.h] = [Math.min(x, at[0]), Math.min(y, at[1]), Math.abs(dx), Math.abs(dy)]
  }
  drawLayer(k)
}

/** The smallest box that is meant as one, in points. */
const LEAST = 3

export function onPointerUp() {
  if (!gesture) return
  const { kind, k, one, truoc, changed } = gesture
  gesture = undefined
  const { chu } = editor.trang[k]!
  if (kind === 'text') {
    if (!chu.includes(one)) chu.push(one)
    return batDauGo(k, chu.indexOf(one), truoc)
  }
  const made = one.loai === 've' ? one.diem.length >= 2 : one.loai === 'chu' || (one.w >= LEAST && one.h >= LEAST)
  if (kind !== 'new' ? changed : made) keepForUndo(truoc)
  else if (kind === 'new') chu.pop()
  around.redraw()
}

export function onDoubleClick(event: MouseEvent) {
  const target = event.target as HTMLElement
  const at = target.closest<HTMLElement>('[data-i]')
  if (at && !target.isContentEditable)
    batDauGo(Number(at.closest<HTMLElement>('[data-lop]')!.dataset.lop), Number(at.dataset.i))
}

/** Colour, size, bold or width: of what comes next, and of the selected annotation where it has such a thing. */
export function suaChuDangChon(settings: Partial<Pick<typeof editor, 'mau' | 'co' | 'dam' | 'day'>>) {
  Object.assign(editor, settings)
  const one = selectedAnnotation()
  const own = Object.entries(settings).filter(([key]) => one && key in one)
  if (one && own.length) {
    keepForUndo()
    Object.assign(one, Object.fromEntries(own))
  }
  around.redraw()
}
