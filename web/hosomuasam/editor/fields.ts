// Fields that are bound to a path of the open package: what is typed goes straight into it and is saved by itself.
import { html, nothing } from 'lit-html'
import { ref } from 'lit-html/directives/ref.js'
import { type Choice, choices } from '#components/choices'
import { askOnce } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast, takeBackMessages } from '#components/toast'
import { unlessTyped } from '#components/fields/unless-typed'
import { isCopiedPrice } from '#hosomuasam/core/contractors'
import { dayFirst, docNgayGanNhat, tuDoiNgaySau } from '#hosomuasam/core/dates'
import { dinhDangSo, asNumber } from '#hosomuasam/core/numbers'
import { setAtPath } from '#hosomuasam/core/package'
import { isLate, isSettled } from '#hosomuasam/core/settled'
import { on } from '#hosomuasam/events'
import { amountSoFar, settleAmount } from '#hosomuasam/typed-amounts'
import { henLuu, page } from '#hosomuasam/page'
import type { ProcurementPackage } from '#records/procurement'
import { PAPER_DAY } from '#records/procurement-fields'
import { faultOf } from '#utils/documents/declared'
import { fieldAt } from '#utils/documents/field-at'
import { afterFrame } from '#utils/page/idle'
import { me } from '#utils/me'

export type FieldKind = 'text' | 'area' | 'date' | 'so'
export interface FieldOptions {
  placeholder?: string
  required?: boolean
  /** Suggestions: the id of a datalist. */
  list?: string
  rows?: number
  /** A text area grows with its text. */
  grows?: boolean
  /** Where no label stands beside it. */
  name?: string
  /** In a table. */
  small?: boolean
  /** Came from a quotation or from the AI, and nobody has looked at it. */
  unchecked?: boolean
}

export const fieldId = (path: string) => `f_${path.replace(/\W/g, '_')}`

const stays = (path: string) => !me.writes || isSettled(page.package, path)

const shown = (path: string, kind: FieldKind) => {
  const value = fieldAt(page.package, path) ?? ''
  if (value === '') return ''
  if (kind === 'date') return dayFirst(String(value))
  return kind === 'so' ? dinhDangSo(value) : String(value)
}

/** `packageField('tm.han', 'Hạn chót nhận báo giá', 'date')` */
export function packageField(path: string, label: unknown, kind: FieldKind = 'text', options: FieldOptions = {}) {
  const id = fieldId(path)
  const value = unlessTyped(shown(path, kind))
  const { placeholder = kind === 'date' ? 'dd/mm/yyyy' : undefined, required, list, rows = 3, name, grows } = options
  const look = `form-control${options.small ? ' form-control-sm' : ''}${stays(path) ? ' bg-body-secondary' : options.unchecked ? ' border-warning bg-warning-subtle' : ''}`
  const field =
    kind === 'area'
      ? html`<textarea
          class=${look}
          id=${id}
          data-k=${path}
          rows=${rows}
          placeholder=${placeholder ?? nothing}
          aria-label=${name ?? nothing}
          ?readonly=${stays(path)}
          .value=${value}
          ${grows ? ref((area) => fitHeight(area as HTMLTextAreaElement | undefined)) : nothing}
        ></textarea>`
      : html`<input
          class=${kind === 'so' ? `${look} text-end` : look}
          id=${id}
          data-k=${path}
          data-t=${kind === 'date' ? 'ngay' : kind === 'so' ? 'so' : nothing}
          inputmode=${kind === 'date' ? 'numeric' : kind === 'so' ? 'decimal' : nothing}
          placeholder=${placeholder ?? nothing}
          list=${list ?? nothing}
          aria-label=${name ?? nothing}
          autocomplete="off"
          ?readonly=${stays(path)}
          .value=${value}
        />`
  return labelled(id, label, required, field)
}

const labelled = (id: string, label: unknown, required: boolean | undefined, field: unknown) =>
  label
    ? html`<div class="mb-2">
        <label class="form-label" for=${id}
          >${label}${required ? html` <span class="text-danger" title="bắt buộc">●</span>` : nothing}</label
        >${field}
      </div>`
    : field

const drawn = new Set<HTMLTextAreaElement>()
const fitted = new WeakMap<HTMLTextAreaElement, string>()
/** A text area that grows is as high as its text. */
export function fitHeight(area?: HTMLTextAreaElement) {
  if (!area) return
  if (!drawn.size) afterFrame(fitAll)
  drawn.add(area)
}
/** Measured together: one layout for all, not one for each. */
function fitAll() {
  const now = [...drawn].flatMap((area) => {
    const width = area.clientWidth
    return width ? [[area, `${width} ${area.value}`] as const] : [] // far from the screen, or folded
  })
  drawn.clear()
  const changed = now.filter(([area, state]) => fitted.get(area) !== state)
  for (const [area] of changed) area.style.height = 'auto'
  const heights = changed.map(([area]) => area.scrollHeight)
  for (const [at, [area, state]] of changed.entries())
    if (heights[at]) {
      area.style.height = `${heights[at]! + 2}px`
      fitted.set(area, state)
    }
}

/** A selection bound to a path; `number`: it holds numbers. */
export function packageSelect(
  path: string,
  label: unknown,
  items: Choice[],
  chosen: unknown,
  { required, number }: { required?: boolean; number?: boolean } = {},
) {
  const id = fieldId(path)
  return labelled(
    id,
    label,
    required,
    html`<select class="form-select" id=${id} data-k=${path} data-t=${number ? 'so' : nothing} ?disabled=${stays(path)}>
      ${choices(items, String(chosen ?? ''))}
    </select>`,
  )
}

export const packageTick = (path: string, label: unknown) =>
  html`<div class="form-check mb-2">
    <input
      class="form-check-input"
      type="checkbox"
      id=${fieldId(path)}
      data-k=${path}
      ?disabled=${stays(path)}
      .checked=${unlessTyped(!!fieldAt(page.package, path))}
    />
    <label class="form-check-label" for=${fieldId(path)}>${label}</label>
  </div>`

/** Writes a value into the open package; steps that are missing are made on the way. */
const ghiO = (path: string, value: unknown) => setAtPath(page.package!, path, value)

type Field = HTMLInputElement | HTMLTextAreaElement

/** While somebody types into a quotation's price: where the contractor's own price stands, if it was copied from there. */
const copies = new WeakMap<Field, string>()
function ghiGia(field: Field, path: string, value: unknown) {
  const [, line, j] = /^items\.(\d+)\.g\.(\d)$/.exec(path) ?? []
  if (line && !copies.has(field))
    copies.set(
      field,
      isCopiedPrice(page.package!, page.package!.items[Number(line)]!, Number(j)) ? `items.${line}.dg` : '',
    )
  ghiO(path, value)
  const copy = copies.get(field)
  if (copy) ghiO(copy, value)
}

on<Field>('input', '[data-k]', (field) => {
  const { k, t } = field.dataset
  if (!page.package || stays(k!) || field.type === 'checkbox' || field instanceof HTMLSelectElement) return
  if (t === 'ngay') return field.classList.remove('is-invalid') // taken when the field is left
  if (isLate(page.package, k!)) return
  ghiGia(field, k!, t === 'so' ? amountSoFar(field, fieldAt(page.package, k!)) : field.value)
  henLuu()
  redraw() // what is computed from it
})

on<Field | HTMLSelectElement>('change', '[data-k]', (field) => {
  const { k, t } = field.dataset
  if (!page.package || stays(k!)) return
  if (field instanceof HTMLSelectElement) ghiO(k!, t === 'so' ? asNumber(field.value) : field.value)
  else if (field.type === 'checkbox') ghiO(k!, (field as HTMLInputElement).checked)
  else if (t === 'ngay') return takeDay(field, k!)
  else if (isLate(page.package, k!)) ghiO(k!, field.value.trim())
  else {
    const pack = page.package
    const copy = copies.get(field)
    copies.delete(field)
    const putBack = (stored: unknown) => {
      if (page.package !== pack) return
      ghiO(k!, stored)
      if (copy) ghiO(copy, stored)
      field.value = shown(k!, 'so')
      field.focus()
      henLuu()
      redraw()
    }
    if (t === 'so') settleAmount(field as HTMLInputElement, putBack, pricesBeside(pack, k!))
    return // what was typed is there already
  }
  henLuu()
  redraw()
})

/** What others ask for the same goods. */
function pricesBeside({ items }: ProcurementPackage, path: string) {
  const [, line, own] = /^items\.(\d+)\.g\.(\d)$/.exec(path) ?? []
  return line ? items[Number(line)]!.g.map(asNumber).filter((price, at) => price > 0 && at !== Number(own)) : []
}

/** What was said of the day in a field, by its path: it goes with the next one that is typed there. */
const refusals = new Map<string, string>()

async function takeDay(field: Field, path: string) {
  const said = refusals.get(path)
  if (said) takeBackMessages(said)
  refusals.delete(path)
  const day = docNgayGanNhat(field.value)
  const fault = day === null ? undefined : faultOf(PAPER_DAY, 'day', day)
  const pack = page.package!
  if (day === null || (fault && !fault.unlikely)) {
    field.classList.add('is-invalid')
    const why = fault?.text ?? `“${field.value}” không phải ngày hợp lệ — gõ kiểu 05/10/2026 hoặc 5/10`
    refusals.set(path, why)
    return showToast(why, 'error')
  }
  const isMeant = !fault || (await askOnce([fault.text], pack))
  if (page.package !== pack) return
  if (!isMeant) {
    field.value = shown(path, 'date')
    return field.focus()
  }
  field.value = dayFirst(day)
  setDay(path, day)
}

/** Takes a day as if it were typed: documents behind it move forward where their order asks for it. */
export function setDay(path: string, day: string) {
  ghiO(path, day)
  const code = /^ngay\.(\w+)$/.exec(path)?.[1]
  const moves = code || path === 'tm.han' ? tuDoiNgaySau(page.package, code) : []
  henLuu()
  redraw()
  if (!moves.length) return
  const list = moves.map(({ name, to }) => `${name} → ${dayFirst(to)}`).join('; ')
  showToast(`Đã tự dời ngày văn bản phía sau cho hợp lệ: ${list}. Sửa lại được nếu ngày ký thật khác.`, 'info')
}
