// A menu at the button that opened it: `@click=${(event) => openMenu(event, [{ label: '🗑️ Xóa phiếu', run }])}`
import { html, nothing, render } from 'lit-html'

export interface MenuItem {
  label: unknown
  run: () => unknown
  disabled?: boolean
  danger?: boolean
}

let close: (() => void) | undefined

export function openMenu(event: Event, items: readonly (MenuItem | null | false | undefined)[]) {
  const button = event.currentTarget as HTMLElement
  const again = button.getAttribute('aria-expanded') === 'true'
  close?.()
  if (again) return
  const holder = document.createElement('div')
  const shut = () => {
    document.removeEventListener('pointerdown', beside, true)
    removeEventListener('resize', shut)
    removeEventListener('scroll', shut, true)
    button.removeAttribute('aria-expanded')
    holder.remove()
    close = undefined
  }
  const beside = ({ target }: Event) => {
    if (!holder.contains(target as Node) && !button.contains(target as Node)) shut()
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
  // Inside a dialog it belongs to the dialog: everything else is out of reach there.
  ;(button.closest('.modal') ?? document.body).append(holder)
  render(
    html`<div class="dropdown-menu show" role="menu" style="position:fixed" @keydown=${keys}>
      ${items.map(
        (item) =>
          item &&
          html`<button
            type="button"
            class=${item.danger ? 'dropdown-item text-danger' : 'dropdown-item'}
            role="menuitem"
            ?disabled=${item.disabled}
            @click=${() => choose(item)}
          >
            ${item.label}
          </button>`,
      )}${nothing}
    </div>`,
    holder,
  )
  const menu = holder.firstElementChild as HTMLElement
  const at = button.getBoundingClientRect()
  const below = at.bottom + menu.offsetHeight + 8 <= innerHeight || at.top < menu.offsetHeight
  menu.style.top = `${Math.max(4, below ? at.bottom + 2 : at.top - menu.offsetHeight - 2)}px`
  menu.style.left = `${Math.max(4, Math.min(at.left, innerWidth - menu.offsetWidth - 4))}px`
  button.setAttribute('aria-expanded', 'true')
  document.addEventListener('pointerdown', beside, true)
  addEventListener('resize', shut)
  addEventListener('scroll', shut, true)
  close = shut
  menu.querySelector<HTMLElement>('button:not([disabled])')?.focus({ preventScroll: true })
}
