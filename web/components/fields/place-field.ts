// A field for a place on the map: a pasted link or coordinates, or the device's own position.
import { html } from 'lit-html'

export interface PlaceFieldOptions {
  id: string
  /** What lies there, for people who hear the page. */
  name: string
  text: string
  state: '' | 'good' | 'bad'
  /** The position is being asked for. */
  locating: boolean
  /** At each key. */
  type: (text: string) => void
  /** After a paste, and when the field is left. */
  done?: () => void
  locate: () => void
}

const looks = { '': 'form-control', good: 'form-control is-valid', bad: 'form-control is-invalid' }

/** The element `ID-note` says what is to be said about the place. */
export const placeField = ({ id, name, text, state, locating, type, done, locate }: PlaceFieldOptions) =>
  html`<div class="input-group">
    <input
      class=${looks[state]}
      id=${id}
      autocomplete="off"
      placeholder="Dán link Google Maps hoặc 11.2105, 106.7790"
      aria-describedby="${id}-note"
      .value=${text}
      @input=${(event: Event) => type((event.target as HTMLInputElement).value)}
      @paste=${() => done && setTimeout(done)}
      @change=${() => done?.()}
    />
    <button
      type="button"
      class="btn btn-outline-secondary"
      title="Lấy GPS chỗ đang đứng"
      aria-label="Lấy GPS chỗ đang đứng: ${name}"
      ?disabled=${locating}
      @click=${locate}
    >
      ${locating ? '⏳' : '📍'}
    </button>
  </div>`
