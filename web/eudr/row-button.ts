// The small buttons at the end of a row; `of` names the record for those who don't see the row.
import { html } from 'lit-html'

/** Forms that read first come after a while over a weak network: a second press must not open a second one. */
const working = new WeakSet<EventTarget>()
async function press({ currentTarget: button }: Event, click: () => unknown) {
  if (!button || working.has(button)) return
  working.add(button)
  try {
    await click()
  } finally {
    working.delete(button)
  }
}

export const rowButton = (icon: string, title: string, of: string | undefined, click: () => unknown) =>
  html`<button
    type="button"
    class="btn btn-link"
    title=${title}
    aria-label="${title} ${of}"
    @click=${(event: Event) => press(event, click)}
  >
    ${icon}
  </button>`
