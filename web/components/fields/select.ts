// A choice that is found by typing, without accents. In a view: `${searchSelect({ items, value, choose })}`; in an element
// of its own: `SearchableSelect.create`; in place of a select that is already there: `SearchableSelect.fromSelect`.
import { html, nothing, render } from 'lit-html'
import { AsyncDirective } from 'lit-html/async-directive.js'
import { directive } from 'lit-html/directive.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { publish } from '#utils/modules'
import { unaccented } from '#utils/text'
import { markField } from './field-marks'

export interface SelectItem {
  value: string
  text: string
  /** A second line. */
  subtitle?: string
  /** What is searched instead of the text. */
  searchText?: string
}

export interface SelectConfig {
  placeholder?: string
  onSelect?: (value: string, text: string, item: SelectItem | undefined) => void
  onChange?: (value: string, text: string, item: SelectItem | undefined) => void
  /** Element id of the text box, for its label. */
  inputId?: string
  label?: string
  disabled?: boolean
}

/** Options that are drawn at first; more come as the list is scrolled. */
const FIRST_OPTIONS = 100
let count = 0
/** Closes the list that is open. */
let closeOpen: (() => void) | undefined

class Select {
  private items: readonly SelectItem[] = []
  /** Folded when somebody searches: long lists take their time. */
  private texts: string[] | undefined
  private chosen: SelectItem | undefined
  private chosenValue = ''
  private open = false
  /** What was typed since the opening. */
  private query: string | undefined
  /** Typed and left, and no single option: it stays, marked, and nothing is chosen. */
  private unclear: string | undefined
  private highlight = -1
  private drawn = FIRST_OPTIONS
  private readonly name = `ss-${++count}`

  constructor(
    private readonly redraw: () => void,
    public config: SelectConfig,
  ) {}

  get value() {
    return this.chosenValue
  }

  setData(items: readonly SelectItem[]) {
    this.items = items
    this.texts = undefined
    this.setValue(this.chosenValue)
  }

  setValue(value: unknown) {
    if (value) this.clear()
    this.chosenValue = String(value ?? '')
    this.chosen = this.items.find((item) => String(item.value) === this.chosenValue)
    this.redraw()
  }

  private clear() {
    if (this.unclear === undefined) return
    this.unclear = undefined
    if (this.box) markField(this.box)
  }

  private visible() {
    const query = unaccented(this.query)
    if (!query) return this.items
    const texts = (this.texts ??= this.items.map((item) => unaccented(item.searchText ?? item.text)))
    return this.items.filter((_, at) => texts[at]!.includes(query))
  }

  private choose(item: SelectItem | undefined) {
    this.clear()
    this.setValue(item?.value)
    this.shut()
    const { onSelect, onChange } = this.config
    for (const tell of [onSelect, onChange]) tell?.(this.chosenValue, item?.text ?? '', item)
  }

  private show() {
    if (this.open || this.config.disabled) return
    closeOpen?.()
    closeOpen = this.shut
    this.open = true
    this.drawn = FIRST_OPTIONS
    this.highlight = -1
    this.redraw()
    this.place()
    this.list?.querySelector('.ss-selected')?.scrollIntoView({ block: 'nearest' })
    for (const event of ['scroll', 'resize']) addEventListener(event, this.place, true)
  }

  readonly shut = () => {
    if (closeOpen === this.shut) closeOpen = undefined
    for (const event of ['scroll', 'resize']) removeEventListener(event, this.place, true)
    this.open = false
    this.query = undefined
    this.highlight = -1
    this.redraw()
    // The box may hold half a search.
    if (this.box) this.box.value = this.unclear ?? this.chosen?.text ?? ''
  }

  private get box() {
    return document.getElementById(this.config.inputId ?? `${this.name}-box`) as HTMLInputElement | null
  }
  private get list() {
    return document.getElementById(`${this.name}-list`)
  }

  /** Under the box, or above it where there is more room: no card or dialog cuts the list off. */
  private readonly place = (event?: Event) => {
    const { box, list } = this
    if (!box || !list || (event?.target instanceof Node && list.contains(event.target))) return
    const { top, bottom, left, width } = box.getBoundingClientRect()
    const below = innerHeight - bottom
    const above = below < 220 && top > below
    const room = Math.max(120, Math.min(320, (above ? top : below) - 12))
    const edge = above ? `bottom:${innerHeight - top + 2}px` : `top:${bottom + 2}px`
    list.style.cssText = `position:fixed;overflow:auto;left:${left}px;${edge};width:${width}px;max-height:${room}px`
  }

  private readonly type = ({ target }: Event) => {
    this.show()
    this.query = (target as HTMLInputElement).value
    this.highlight = -1
    this.drawn = FIRST_OPTIONS
    this.redraw()
    this.place()
  }

  private readonly press = (event: KeyboardEvent) => {
    const { key } = event
    if (event.isComposing || !['ArrowDown', 'ArrowUp', 'Enter', 'Escape'].includes(key)) return
    if (key === 'Escape') {
      if (!this.open) return // a dialog around it may close
      event.preventDefault()
      this.shut()
      return this.box?.focus()
    }
    event.preventDefault()
    if (!this.open && key === 'Enter') return
    this.show()
    const visible = this.visible()
    if (key === 'Enter') {
      // Who typed means what the list shows; without a word typed the choice stays as it is.
      const meant = visible[this.highlight] ?? (this.query?.trim() ? (this.named() ?? visible[0]) : undefined)
      if (meant) this.choose(meant)
      else if (this.query === undefined) this.shut()
      return
    }
    const next = key === 'ArrowDown' ? this.highlight + 1 : this.highlight - 1
    this.highlight = Math.min(Math.max(next, 0), visible.length - 1)
    this.drawn = Math.max(this.drawn, this.highlight + FIRST_OPTIONS / 2)
    this.redraw()
    this.list?.querySelector('.ss-highlighted')?.scrollIntoView({ block: 'nearest' })
  }

  /** The option that was typed: its whole text, or the only one that is left. */
  private named() {
    const query = unaccented(this.query)
    const visible = this.visible()
    const whole = visible.filter(({ text }) => unaccented(text) === query)
    return whole.length === 1 ? whole[0] : visible.length === 1 ? visible[0] : undefined
  }

  /** Left by Tab or for a button: what was typed counts. An emptied box means none of them. */
  private readonly leave = () => {
    if (!this.open) return
    const typed = this.query?.trim()
    if (typed === undefined) return this.shut()
    const meant = this.visible()[this.highlight] ?? (typed ? this.named() : undefined)
    if (meant) return meant.value === this.chosenValue ? this.shut() : this.choose(meant)
    if (this.chosenValue) this.choose(undefined)
    if (!typed) return this.shut()
    this.unclear = typed
    this.shut()
    if (this.box) markField(this.box, { text: `Chưa rõ “${typed}”: chọn một dòng trong danh sách` })
  }

  private readonly scroll = ({ target }: Event) => {
    const { scrollTop, clientHeight, scrollHeight } = target as HTMLElement
    if (scrollTop + clientHeight < scrollHeight - 200 || this.drawn >= this.items.length) return
    this.drawn += FIRST_OPTIONS
    this.redraw()
  }

  readonly view = () => {
    const { placeholder = '', inputId = `${this.name}-box`, label, disabled } = this.config
    return html`<div class=${this.chosenValue ? 'ss-wrapper ss-has-value' : 'ss-wrapper'}>
      <input
        class="ss-input form-select"
        id=${inputId}
        role="combobox"
        autocomplete="off"
        aria-autocomplete="list"
        aria-expanded=${this.open}
        aria-controls="${this.name}-list"
        aria-activedescendant=${this.highlight < 0 ? nothing : `${this.name}-${this.highlight}`}
        aria-label=${label ?? nothing}
        placeholder=${placeholder}
        ?disabled=${disabled}
        .value=${this.query ?? this.unclear ?? this.chosen?.text ?? ''}
        @focus=${({ target }: Event) => (target as HTMLInputElement).select()}
        @click=${() => this.show()}
        @input=${this.type}
        @change=${(event: Event) => event.stopPropagation()}
        @keydown=${this.press}
        @blur=${this.leave}
      />
      <input type="hidden" .value=${this.chosenValue} />
      ${this.open ? this.options() : nothing}
    </div>`
  }

  private options() {
    const visible = this.visible()
    const row = (item: SelectItem, at: number) => {
      const look = [
        'dropdown-item ss-option',
        String(item.value) === this.chosenValue && 'ss-selected fw-bold',
        at === this.highlight && 'ss-highlighted active',
      ]
      return html`<div
        class=${look.filter(Boolean).join(' ')}
        id="${this.name}-${at}"
        role="option"
        aria-selected=${String(item.value) === this.chosenValue}
        data-value=${item.value}
        @click=${() => this.choose(item)}
      >
        ${item.text}${item.subtitle ? html`<small class="ss-option-subtitle d-block">${item.subtitle}</small>` : nothing}
      </div>`
    }
    const none = this.items.length ? 'Không tìm thấy kết quả' : 'Không có dữ liệu'
    // A press on the list must not take the focus out of the box.
    return html`<div
      class="ss-list dropdown-menu show"
      id="${this.name}-list"
      role="listbox"
      @pointerdown=${(event: Event) => event.preventDefault()}
      @mousedown=${(event: Event) => event.preventDefault()}
      @scroll=${this.scroll}
    >
      ${repeat(visible.slice(0, this.drawn), (item) => item, row)}
      ${visible.length ? nothing : html`<div class="ss-empty px-3 py-1 text-secondary">${none}</div>`}
    </div>`
  }
}

export type SelectInstance = Pick<Select, 'setData' | 'setValue' | 'value'>

function create(containerId: string, config: SelectConfig = {}): SelectInstance {
  const box = document.getElementById(containerId)
  if (!box) throw new Error(`There is no element '${containerId}'.`)
  box.replaceChildren()
  const select: Select = new Select(() => render(select.view(), box), config)
  select.setData([])
  return select
}

/** Takes the place of a plain select, which keeps the value and tells its changes as before. */
function fromSelect(selectId: string, options: SelectConfig = {}): SelectInstance | null {
  const plain = document.getElementById(selectId)
  if (!(plain instanceof HTMLSelectElement)) {
    console.warn(`SearchableSelect: Select #${selectId} not found`)
    return null
  }
  const box = document.createElement('div')
  box.id = `${selectId}_ss`
  plain.before(box)
  plain.hidden = true
  const all = [...plain.options]
  const select = create(box.id, {
    label: plain.labels?.[0]?.textContent?.trim(),
    ...options,
    placeholder: all[0]?.text || options.placeholder,
    onSelect(value, text, item) {
      plain.value = value
      plain.dispatchEvent(new Event('change', { bubbles: true }))
      options.onSelect?.(value, text, item)
    },
  })
  select.setData(all.filter(({ value }) => value).map(({ value, text }) => ({ value, text })))
  if (plain.value) select.setValue(plain.value)
  return select
}

export interface SearchSelect {
  id?: string
  items: readonly SelectItem[]
  value?: string | null
  choose: (value: string, item: SelectItem | undefined) => void
  placeholder?: string
  label?: string
  disabled?: boolean
}

class SearchSelectPart extends AsyncDirective {
  private items: readonly SelectItem[] | undefined
  private given: string | null | undefined
  private readonly select: Select = new Select(() => this.drawAgain(), {})
  private drawing = false

  render({ id, items, value, choose, placeholder, label, disabled }: SearchSelect) {
    this.drawing = true
    this.select.config = {
      inputId: id,
      placeholder,
      label,
      disabled,
      onChange: (chosen, _text, item) => choose(chosen, item),
    }
    if (items !== this.items) this.select.setData((this.items = items))
    if (value !== undefined && (value !== this.given || (value ?? '') !== this.select.value))
      this.select.setValue((this.given = value))
    this.drawing = false
    return this.select.view()
  }

  private drawAgain() {
    if (!this.drawing && this.isConnected) this.setValue(this.select.view())
  }

  override disconnected() {
    this.select.shut()
  }
}

/** For views. Give the same list of items again while it has not changed: a new one is folded for the search anew. */
export const searchSelect = directive(SearchSelectPart)

export const SearchableSelect = { create, fromSelect }

publish({ SearchableSelect })
