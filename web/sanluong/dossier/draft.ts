// Fields of a form inside a dossier tab. What is typed lies in the draft until it is saved: it survives another tab, the
// closed drawer, and news from the server.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { dateField } from '#components/fields/date-field'

/** By element id. */
export type Draft = Record<string, string>
const typed = new WeakSet<Draft>()
/** Somebody has written in it, and a reload would drop that. */
export const isTyped = (draft: Draft) => typed.has(draft)

interface DraftField {
  id: string
  label: string
  type?: 'text' | 'date' | 'count' | 'decimal'
  /** Several lines. */
  rows?: number
  hint?: string
  /** The last day. */
  max?: string
  required?: boolean
  wide?: boolean
  changed?: () => void
}

export function draftField(draft: Draft, field: DraftField) {
  const { id, label, type = 'text', rows, hint, max, required, wide = !!rows, changed } = field
  const take = ({ target }: Event) => {
    draft[id] = (target as HTMLInputElement).value
    typed.add(draft)
    changed?.()
  }
  const value = draft[id] ?? ''
  const input = rows
    ? html`<textarea
        class="form-control"
        id=${id}
        rows=${rows}
        placeholder=${hint ?? nothing}
        .value=${live(value)}
        @input=${take}
      ></textarea>`
    : type === 'date'
      ? dateField({
          id,
          value,
          max,
          change: (day) => {
            draft[id] = day
            changed?.()
          },
        })
      : html`<input
          class="form-control"
          id=${id}
          autocomplete="off"
          inputmode=${{ text: nothing, count: 'numeric', decimal: 'decimal' }[type]}
          placeholder=${hint ?? nothing}
          .value=${live(value)}
          @input=${take}
        />`
  return html`<div class=${wide ? 'col-12' : 'col-6 col-md-4'}>
    <label class=${required ? 'form-label k-req' : 'form-label'} for=${id}>${label}</label>${input}
  </div>`
}
