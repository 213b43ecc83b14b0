// The layer over each page: annotations are placed, moved, resized and typed there.
import { html, nothing, render, svg } from 'lit-html'
import { ref } from 'lit-html/directives/ref.js'
import { type Anh, type Chu, type ChuThich, banSaoChuThich, doiCho, doiCo, type Hop, type Ve } from './core/annotations'
import { chuDangChon, chup, T, type Trang, trangBayGio } from './state'

/** The editor draws everything anew: set by the editor itself. */
export const around = { redraw: () => {} }

const layerOf = (k: number) => T.nen?.querySelector<HTMLElement>(`[data-lop="${k}"]`)

export function veLop(k: number) {
  const layer = layerOf(k)
  const page = T.trang[k]
  if (layer && page)
    render(
      page.chu.map((one, i) => box(one, k, i)),
      layer,
    )
}

const px = (points: number) => `${points * T.zoom}px`
const classes: Record<ChuThich['loai'], string> = {
  chu: 'pdf-ct pdf-chu',
  anh: 'pdf-ct',
  ve: 'pdf-ct',
  che: 'pdf-ct pdf-che',
  to: 'pdf-ct pdf-to',
  khung: 'pdf-ct',
}

function box(one: ChuThich, k: number, i: number) {
  const selected = T.chonCt?.k === k && T.chonCt.i === i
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

function boxStyle(one: ChuThich) {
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
function around4({ diem, day }: Ve) {
  const [xs, ys] = [diem.map(([x]) => x), diem.map(([, y]) => y)]
  const [x, y] = [Math.min(...xs) - day, Math.min(...ys) - day]
  return { x, y, w: Math.max(...xs) + day - x, h: Math.max(...ys) + day - y }
}

function content(one: ChuThich) {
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

let typing: { k: number; one: Chu; truoc: Trang[] } | undefined

export const dangGo = () => !!typing

/** `truoc`: the pages before the text was made, when it is new. */
function batDauGo(k: number, i: number, truoc = trangBayGio()) {
  const one = T.trang[k]?.chu[i]
  if (one?.loai !== 'chu') return
  T.chonCt = { k, i }
  typing = { k, one, truoc }
  veLop(k)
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
  const page = T.trang[k]
  const text = element.innerText.normalize('NFC').replace(/\r/g, '').replace(/\n$/, '')
  const before = one.noi
  if (text.trim()) one.noi = text
  else if (page?.chu.includes(one)) {
    page.chu.splice(page.chu.indexOf(one), 1)
    T.chonCt = null
  }
  if ((text.trim() ? text : '') !== before) chup(truoc)
  around.redraw()
}

// ---- gestures

interface Gesture {
  /** "text": typing begins when the button is released, or the press would take the focus away again. */
  kind: 'new' | 'move' | 'size' | 'text'
  k: number
  one: ChuThich
  from: ChuThich
  x: number
  y: number
  truoc: Trang[]
  changed: boolean
}
let gesture: Gesture | undefined

function pointIn(k: number, event: PointerEvent): [number, number] {
  const { left, top } = layerOf(k)!.getBoundingClientRect()
  return [(event.clientX - left) / T.zoom, (event.clientY - top) / T.zoom]
}

export function nhanXuong(event: PointerEvent) {
  let target = event.target as HTMLElement | null
  if (event.button !== 0 || !target?.closest('[data-lop]') || target.isContentEditable) return
  if (typing) {
    ;(document.activeElement as HTMLElement | null)?.blur()
    target = document.elementFromPoint(event.clientX, event.clientY) as HTMLElement | null // the layer was drawn anew
  }
  const layer = target?.closest<HTMLElement>('[data-lop]')
  if (!target || !layer) return
  const k = Number(layer.dataset.lop)
  const texts = T.trang[k]!.chu
  const i = Number(target.closest<HTMLElement>('[data-i]')?.dataset.i ?? -1)
  if (target.closest('[data-xoa]')) {
    chup()
    texts.splice(i, 1)
    T.chonCt = null
    return around.redraw()
  }
  const [x, y] = pointIn(k, event)
  const truoc = trangBayGio()
  const begin = (kind: Gesture['kind'], one: ChuThich) => {
    gesture = { kind, k, one, from: banSaoChuThich(one), x, y, truoc, changed: false }
  }
  if (T.cong === 'chon') {
    T.chonCt = i < 0 ? null : { k, i }
    around.redraw()
    if (i < 0) return
    begin(target.closest('[data-goc]') ? 'size' : 'move', texts[i]!)
  } else if (T.cong === 'chu') {
    const mau = T.mau === '#ffffff' ? '#0f172a' : T.mau
    const text: Chu = { loai: 'chu', x, y: y - 0.6 * T.co, co: T.co, mau, dam: T.dam, noi: '' }
    begin('text', texts[i]?.loai === 'chu' ? texts[i] : text)
  } else {
    const look = { mau: T.mau, day: T.day }
    const one: Ve | Hop =
      T.cong === 've' ? { loai: 've', diem: [[x, y]], ...look } : { loai: T.cong, x, y, w: 0, h: 0, ...look }
    texts.push(one)
    begin('new', one)
  }
  if (T.cong !== 'chu') event.preventDefault() // no text of the page is marked meanwhile
}

const tenth = (value: number) => Math.round(value * 10) / 10

export function nhanDi(event: PointerEvent) {
  if (!gesture || gesture.kind === 'text') return
  const { kind, k, one, from, x, y } = gesture
  const at = pointIn(k, event)
  const [dx, dy] = [at[0] - x, at[1] - y]
  if (kind === 'move') {
    gesture.changed ||= Math.abs(dx) + Math.abs(dy) > 1
    if (gesture.changed) doiCho(one, from, dx, dy)
  } else if (kind === 'size') {
    gesture.changed = true
    doiCo(one as Anh | Hop, from as Anh | Hop, dx, dy)
  } else if (one.loai === 've') one.diem.push([tenth(at[0]), tenth(at[1])])
  else {
    const made = one as Hop
    ;[made.x, made.y, made.w, made.h] = [Math.min(x, at[0]), Math.min(y, at[1]), Math.abs(dx), Math.abs(dy)]
  }
  veLop(k)
}

/** The smallest box that is meant as one, in points. */
const LEAST = 3

export function nhanLen() {
  if (!gesture) return
  const { kind, k, one, truoc, changed } = gesture
  gesture = undefined
  const { chu } = T.trang[k]!
  if (kind === 'text') {
    if (!chu.includes(one)) chu.push(one)
    return batDauGo(k, chu.indexOf(one), truoc)
  }
  const made = one.loai === 've' ? one.diem.length >= 2 : one.loai === 'chu' || (one.w >= LEAST && one.h >= LEAST)
  if (kind !== 'new' ? changed : made) chup(truoc)
  else if (kind === 'new') chu.pop()
  around.redraw()
}

export function nhanDup(event: MouseEvent) {
  const target = event.target as HTMLElement
  const at = target.closest<HTMLElement>('[data-i]')
  if (at && !target.isContentEditable)
    batDauGo(Number(at.closest<HTMLElement>('[data-lop]')!.dataset.lop), Number(at.dataset.i))
}

/** Colour, size, bold or width: of what comes next, and of the selected annotation where it has such a thing. */
export function suaChuDangChon(settings: Partial<Pick<typeof T, 'mau' | 'co' | 'dam' | 'day'>>) {
  Object.assign(T, settings)
  const one = chuDangChon()
  const own = Object.entries(settings).filter(([key]) => one && key in one)
  if (one && own.length) {
    chup()
    Object.assign(one, Object.fromEntries(own))
  }
  around.redraw()
}
