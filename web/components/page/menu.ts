// A menu at the button that opened it: `@click=${(event) => openMenu(event, [{ label: '🗑️ Xóa phiếu', run }])}`
import { html, nothing, render } from 'lit-html'
import { onBack } from './back-button'

export interface MenuItem {
  label: unknown
  run: () => unknown
  disabled?: boolean
  danger?: boolean
  /** A line above sets it apart. */
  apart?: boolean
}

export interface MenuLook {
  id?: string
  /** What the menu is about, above its items. */
  head?: unknown
  /** Pixels; such a menu hangs under the right end of its button. */
  width?: number
  /** Pixels between button and menu. */
  gap?: number
  /** Opens here instead of at the button: where a picture was pressed. */
  at?: { x: number; y: number }
}

/** "⋯", for what is done less often: `menuButton('Việc khác với lô 12', items)`. Not there when no item is. */
export const menuButton = (
  label: string,
  items: readonly (MenuItem | null | false | undefined)[],
  look = 'btn btn-link',
) =>
  items.some(Boolean)
    ? html`<button
        type="button"
        class=${look}
        aria-label=${label}
        aria-haspopup="menu"
        @click=${(event: Event) => openMenu(event, items)}
      >
        ⋯
      </button>`
    : nothing

let close: (() => void) | undefined

export function openMenu(
  event: Pick<Event, 'currentTarget'>,
  items: readonly (MenuItem | null | false | undefined)[],
  { id, head, width, at: place, gap = width ? 6 : 2 }: MenuLook = {},
) {
  const button = event.currentTarget as HTMLElement
  const again = button.getAttribute('aria-expanded') === 'true'
  close?.()
  if (again) return
  const holder = document.createElement('div')
  const shut = () => {
    release()
    document.removeEventListener('pointerdown', beside, true)
    removeEventListener('resize', shut)
    removeEventListener('scroll', scrolled, true)
    button.removeAttribute('aria-expanded')
    holder.remove()
    close = undefined
  }
  const beside = ({ target }: Event) => {
    if (!holder.contains(target as Node) && !button.contains(target as Node)) shut()
  }
  const scrolled = ({ target }: Event) => {
    if (!holder.contains(target as Node)) shut()
  }
  const choose = (item: MenuItem) => {
    shut()
    button.focus()
    item.run()
  }
  const keys = (pressed: KeyboardEvent) => {
    const all = [...holder.querySelectorAll<HTMLElement>('button:not([disabled])')]
    const at = all.indexOf(document.activeElement as HTMLElement)
    const next = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: all.length - 1 }[pressed.key]
    if (next !== undefined) all.at(next % all.length)?.focus()
    else if (pressed.key !== 'Escape' && pressed.key !== 'Tab') return
    else {
      shut()
      button.focus()
    }
    pressed.preventDefault()
    pressed.stopPropagation()
  }
  const release = onBack(shut)
  // Inside a dialog it belongs to the dialog: everything else is out of reach there.
  ;(button.closest('.modal') ?? document.body).append(holder)
  render(
    html`<div
      class="dropdown-menu show"
      id=${id ?? nothing}
      role="menu"
      style="position:fixed;max-height:${innerHeight - 8}px;overflow-y:auto${width ? `;width:${width}px` : ''}"
      @keydown=${keys}
    >
      ${head}
      ${items.map((item) =>
        item
          ? html`${item.apart ? html`<hr class="dropdown-divider" />` : nothing}<button
                type="button"
                class=${item.danger ? 'dropdown-item text-danger' : 'dropdown-item'}
                role="menuitem"
                ?disabled=${item.disabled}
                @click=${() => choose(item)}
              >
                ${item.label}
              </button>`
          : nothing,
      )}
    </div>`,
    holder,
  )
  const menu = holder.firstElementChild as HTMLElement
  const at = button.getBoundingClientRect()
  const below = at.bottom + menu.offsetHeight + 8 <= innerHeight || at.top < menu.offsetHeight
  const edge = width ? 8 : 4
  const left = width ? Math.max(edge, at.right - width) : at.left
  // On a phone it may fit neither below nor above: then it lies over its button.
  const top = below ? Math.min(at.bottom + gap, innerHeight - menu.offsetHeight - 4) : at.top - menu.offsetHeight - gap
  menu.style.top = `${Math.max(4, top)}px`
  menu.style.left = `${Math.max(4, Math.min(left, innerWidth - menu.offsetWidth - edge))}px`
  if (place) {
    menu.style.left = `${Math.max(8, Math.min(place.x, innerWidth - Math.max(224, menu.offsetWidth + 8)))}px`
    menu.style.top = `${Math.max(8, Math.min(place.y, innerHeight - Math.max(120, menu.offsetHeight + 8)))}px`
  }
  button.setAttribute('aria-expanded', 'true')
  document.addEventListener('pointerdown', beside, true)
  addEventListener('resize', shut)
  addEventListener('scroll', scrolled, true)
  close = shut
  menu.querySelector<HTMLElement>('button:not([disabled])')?.focus({ preventScroll: true })
}
