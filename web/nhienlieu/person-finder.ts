// A field that finds one person by name, number or department, and hands him over: `personFinder({ id, nguon, chon })`.
import { html, nothing } from 'lit-html'
import { drawNow, redraw } from '#components/screens'
import { unaccented } from '#utils/text'
import type { Colleague } from './people'

export interface PersonFinder {
  /** Element id of the text field, for its label. */
  id: string
  /** Asked at each keystroke. */
  nguon: () => readonly Colleague[]
  /** May write the name into the field, or empty it. */
  chon: (person: Colleague, input: HTMLInputElement) => void
  /** Shown before the name: a balance, "chưa có ví". */
  ghiChu?: (person: Colleague) => unknown
  /** Somebody types: who was chosen before is not meant any more. */
  go?: (text: string) => void
  label?: string
  placeholder?: string
}

const MAX_SHOWN = 40
/** The one list that is open. */
const open = { id: '', query: '', at: 0 }

function timNguoi(all: readonly Colleague[], query: string) {
  const words = unaccented(query)
  const isNamed = ({ hoTen }: Colleague) => unaccented(hoTen).includes(words)
  const others = all.filter((one) => !isNamed(one) && unaccented(`${one.maNV} ${one.phong}`).includes(words))
  return [...all.filter(isNamed), ...others].slice(0, MAX_SHOWN)
}

const inputOf = (id: string) => document.getElementById(id) as HTMLInputElement

export function personFinder({
  id,
  nguon,
  chon,
  ghiChu,
  go,
  label,
  placeholder = 'Gõ tên, mã NV hoặc phòng…',
}: PersonFinder) {
  const isOpen = open.id === id
  const all = isOpen ? nguon() : []
  const found = isOpen ? timNguoi(all, open.query) : []

  const look = ({ target }: Event) => {
    Object.assign(open, { id, query: (target as HTMLInputElement).value, at: 0 })
    redraw()
  }
  const shut = () => {
    if (open.id === id) open.id = ''
    redraw()
  }
  const pick = (person: Colleague) => {
    shut()
    chon(person, inputOf(id))
    redraw()
  }
  const press = (event: KeyboardEvent) => {
    if (open.id !== id || event.isComposing) return
    const rows = timNguoi(nguon(), open.query)
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (!step && !['Enter', 'Escape'].includes(event.key)) return
    event.preventDefault() // a dialog around it neither saves nor closes
    if (event.key === 'Escape') return shut()
    if (!step) return rows[open.at] && pick(rows[open.at]!)
    open.at = Math.max(0, Math.min(open.at + step, rows.length - 1))
    drawNow()
    document.getElementById(`${id}-${open.at}`)?.scrollIntoView({ block: 'nearest' })
  }
  return html`<div class="position-relative">
    <input
      class="form-control"
      type="text"
      id=${id}
      role="combobox"
      autocomplete="off"
      aria-expanded=${isOpen}
      aria-controls="${id}-list"
      aria-activedescendant=${isOpen && found.length ? `${id}-${open.at}` : nothing}
      aria-label=${label ?? nothing}
      placeholder=${placeholder}
      @focus=${look}
      @input=${(event: Event) => {
        go?.((event.target as HTMLInputElement).value)
        look(event)
      }}
      @keydown=${press}
      @blur=${() => setTimeout(shut, 120)}
    />
    ${
      isOpen
        ? html`<div
            class="dropdown-menu show w-100 overflow-auto"
            style="max-height:17rem"
            id="${id}-list"
            role="listbox"
            @mousedown=${(event: Event) => event.preventDefault()}
          >
            ${found.map(
              (person, at) =>
                html`<button
                  type="button"
                  class=${at === open.at ? 'dropdown-item active' : 'dropdown-item'}
                  id="${id}-${at}"
                  role="option"
                  aria-selected=${at === open.at}
                  tabindex="-1"
                  @mousedown=${() => pick(person)}
                >
                  ${ghiChu ? html`<span class="float-end ps-2">${ghiChu(person)}</span>` : nothing} ${person.hoTen}
                  <small class="d-block opacity-75"
                    >${[person.maNV, person.phong].filter(Boolean).join(' · ') || '—'}</small
                  >
                </button>`,
            )}
            ${
              found.length
                ? nothing
                : html`<div class="px-3 py-1 text-secondary">
                    ${all.length ? 'Không tìm thấy người phù hợp' : 'Đang tải danh sách nhân sự…'}
                  </div>`
            }
          </div>`
        : nothing
    }
  </div>`
}
