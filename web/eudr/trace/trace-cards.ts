// What the cards of a trace are made of.
import { html, nothing } from 'lit-html'
import { EudrCompliance } from '#eudr/compliance'
import { _figure, _t, language } from './trace-language'

export const kg = (value: number) => `${_figure(Math.round(value))} kg`
export const bales = () => _t('bành', 'bales')
export const counted = (count: number, vi: string, en: string) => `${count} ${_t(vi, count === 1 ? en : `${en}s`)}`

export const box = (title: unknown, content: unknown) =>
  html`<section class="card card-body">
    <h2 class="h6 mb-2">${title}</h2>
    ${content}
  </section>`
/** Rows of label and value; an empty value reads "—". */
export const card = (title: unknown, rows: readonly (readonly [string, unknown] | false | undefined | '' | 0)[]) =>
  box(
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

export const _pill = (status: string) => {
  const color = EudrCompliance.statusColor(status)
  return html`<span class="badge text-nowrap" style="color:#1f2937;background:${color}33;border:1px solid ${color}"
    >${EudrCompliance.statusLabel(status, language)}</span
  >`
}
