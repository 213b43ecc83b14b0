// A button that chooses a workbook.
import { html } from 'lit-html'

/**
 * The hidden input sits inside its label, so a click on the label opens the chooser. `pick` is not
 * awaited: it must handle its own errors.
 */
export const fileField = (label: string, pick: (file: File) => unknown) =>
  html`<label class="btn btn-outline-secondary"
    >${label}
    <input
      class="visually-hidden"
      type="file"
      accept=".xlsx,.xls"
      @change=${({ target }: Event) => {
        const input = target as HTMLInputElement
        const file = input.files?.[0]
        input.value = '' // the same file can be chosen again
        if (file) void pick(file)
      }}
    />
  </label>`
