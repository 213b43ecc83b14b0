// Document numbers that lead to their records in the register.
import { html, nothing } from 'lit-html'
import { modules } from '#utils/modules'
import { numbersIn } from './core/law'

/** `first` runs before the register opens: it closes a dialog. */
export const lawLink = (number: string, first?: () => void, look = '') =>
  html`<a
    href="?tab=database"
    style=${look || nothing}
    @click=${(event: Event) => {
      event.preventDefault()
      event.stopPropagation()
      first?.()
      void modules.navigateToDoc?.(number)
    }}
    >${number}</a
  >`

export function renderAmendedByLinks(amendedBy = '', prefix: unknown = nothing, linkStyle = '', first?: () => void) {
  const numbers = numbersIn(amendedBy)
  if (!numbers.length) return nothing
  return html`${prefix}${numbers.map((number, at) => [at ? ', ' : nothing, lawLink(number, first, linkStyle)])}`
}
