// Document numbers that lead to their records in the register.
import { html, nothing } from 'lit-html'
import { later } from '#utils/modules'
import { numbersIn } from './core/law'

const { navigateToDoc } = later(() => import('./list'), 'navigateToDoc')

/** `first` runs before the register opens: it closes a dialog. */
export const lawLink = (number: string, first?: () => void, look = '') =>
  html`<a
    href="?tab=database"
    style=${look || nothing}
    @click=${(event: Event) => {
      event.preventDefault()
      event.stopPropagation()
      first?.()
      void navigateToDoc(number)
    }}
    >${number}</a
  >`

export function renderAmendedByLinks(amendedBy = '', prefix: unknown = nothing, linkStyle = '', first?: () => void) {
  const numbers = numbersIn(amendedBy)
  if (!numbers.length) return nothing
  return html`${prefix}${numbers.map((number, at) => [at ? ', ' : nothing, lawLink(number, first, linkStyle)])}`
}
