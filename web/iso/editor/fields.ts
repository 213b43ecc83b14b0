// Fields of the document editor, which write what is typed into its form.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { redraw } from '#components/screens'
import type { DocForm } from './form'

/**
 * The fields that hold plain text, so setText can assign what an input contains without converting
 * it.
 */
type Texts = 'docCode' | 'currentVersion' | 'title' | 'description' | 'clauses'

/**
 * Makes the listener for one field. Typing removes the red mark at once without judging the new
 * text; the next isComplete does that.
 */
export const setText = (form: DocForm, name: Texts) => (event: Event) => {
  form[name] = (event.target as HTMLInputElement).value
  form.wrong.delete(name)
  redraw()
}
/**
 * `below` stands outside the label, so a click on the hint does not put the cursor into the input.
 */
export const labelledField = (
  label: string,
  input: unknown,
  look = 'col-12 col-md-6',
  required = false,
  below: unknown = nothing,
) =>
  html`<div class=${look}>
    <label class="w-100"><span class=${required ? 'form-label k-req' : 'form-label'}>${label}</span>${input}</label
    >${below}
  </div>`
/**
 * `live` compares with what the input really shows, not with what was last drawn, so a proposed
 * code reaches the field too. The code of a revision is read-only.
 */
export const textInput = (form: DocForm, name: Texts, id: string, type = 'text') =>
  html`<input
    class=${form.wrong.has(name) ? 'form-control is-invalid' : 'form-control'}
    id=${id}
    type=${type}
    ?readonly=${name === 'docCode' && !!form.shown?.revisionOfDocId}
    .value=${live(form[name])}
    @input=${setText(form, name)}
  />`

/**
 * Changes `chosen` in place, so callers pass the form's own array: unticking "a" in ["a", "b"]
 * leaves ["b"].
 */
export const tickBoxes = (values: readonly { value: string; text: string }[], chosen: string[], look: string) =>
  values.map(
    ({ value, text: label }) =>
      html`<label class="form-check form-check-inline">
        <input
          class="form-check-input ${look}"
          type="checkbox"
          value=${value}
          .checked=${live(chosen.includes(value))}
          @change=${() => {
            if (chosen.includes(value)) chosen.splice(chosen.indexOf(value), 1)
            else chosen.push(value)
            redraw()
          }}
        />
        <span class="form-check-label">${label}</span>
      </label>`,
  )

/**
 * Buttons with the same `name` form one group; `choose` has to redraw by itself.
 */
export const radioButton = (name: string, value: string, label: string, chosen: boolean, choose: () => void) =>
  html`<label class="form-check form-check-inline">
    <input
      class="form-check-input"
      type="radio"
      name=${name}
      value=${value}
      .checked=${live(chosen)}
      @change=${choose}
    />
    <span class="form-check-label">${label}</span>
  </label>`
