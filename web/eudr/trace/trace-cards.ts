// What the cards of a trace are made of.
import { html, nothing } from 'lit-html'
import { EudrCompliance } from '#eudr/compliance'
import { localFigure, bilingual, language } from './trace-language'

/**
 * Rounds to whole kilograms first: 58526.6 reads "58.527 kg" in Vietnamese and "58,527 kg" in
 * English.
 */
export const kgText = (value: number) => `${localFigure(Math.round(value))} kg`
/**
 * A function, since the language can change after loading.
 */
export const balesWord = () => bilingual('bành', 'bales')
/**
 * English adds a plain "s" except for one, so 0 gives "0 vehicles"; words with irregular plurals
 * do not fit here.
 */
export const countText = (count: number, vi: string, en: string) =>
  `${count} ${bilingual(vi, count === 1 ? en : `${en}s`)}`

export const panel = (title: unknown, content: unknown) =>
  html`<section class="card card-body">
    <h2 class="h6 mb-2">${title}</h2>
    ${content}
  </section>`
/** Rows of label and value; an empty value reads "—". */
export const factsPanel = (
  title: unknown,
  rows: readonly (readonly [string, unknown] | false | undefined | '' | 0)[],
) =>
  panel(
    title,
    html`<dl class="k-facts mb-0">
      ${rows.map((row) =>
        row
          ? html`<dt>${row[0]}</dt>
              <dd>${row[1] || '—'}</dd>`
          : nothing,
      )}
    </dl>`,
  )
export const arrow = html`<div class="text-center text-secondary" aria-hidden="true">↓</div>`

export const statusBadge = (status: string) => {
  const color = EudrCompliance.statusColor(status)
  // The 33 appended to the colour is its opacity, about 20 %, which needs a colour of the form
  // #rrggbb.
  return html`<span class="badge text-nowrap" style="color:#1f2937;background:${color}33;border:1px solid ${color}"
    >${EudrCompliance.statusLabel(status, language)}</span
  >`
}
