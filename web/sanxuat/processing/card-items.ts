// What the cards of a dashboard are made of: the parameters of a stage against the standard, how far the work has come, and
// small tables side by side.
import { html, nothing } from 'lit-html'
import type { StageParams } from '#records/production-stages'
import { dryTonnes, isWithin, leadingNumber, type Limit, limitText, type StageLimits } from '#sanxuat/core/limits'
import { parameterLabel } from '#sanxuat/core/parameters'
import { SxPerm } from '#sanxuat/perm'
import { shownValue } from './form-fields'

/**
 * Takes the stage first and the action later, so one result answers for both "create" and "edit".
 * `SxPerm` is asked at each of those later calls, not when the stage is given.
 */
export const mayAt = (stage: string) => (action: 'create' | 'edit') => SxPerm.can('mes', action, stage)

export interface ParameterItem {
  id: string
  label: string
  value: unknown
  limit: string
  look: 'ok' | 'warn' | 'empty'
}

/**
 * 0 and `false` count as entered: a 0 is shown and held against its limit, not drawn as a dash.
 */
const isMissing = (value: unknown) => value === undefined || value === null || value === ''

/** How much latex was treated: limits "kg/t" are for each tonne of its dry rubber. */
export interface Treated {
  params?: StageParams
  inputWeight?: number
}

/**
 * Without a limit or a readable number there is no verdict, so the value is not marked. For "kg/t"
 * the entry is the whole amount: 30 kg on 10 dry tonnes is judged as 3. While the dry tonnes are
 * unknown or 0 nothing is divided and nothing is marked.
 */
function isOutside(value: unknown, limit: Limit | undefined, treated: Treated) {
  const number = leadingNumber(value)
  if (!limit || number === null) return false
  if (limit.unit !== 'kg/t') return !isWithin(number, limit)
  const tonnes = dryTonnes(treated.params ?? {}, treated.inputWeight)
  return !!tonnes && !isWithin(number / tonnes, limit)
}

export const parameterItems = (
  fields: readonly string[],
  params: StageParams = {},
  limits: StageLimits = {},
  treated: Treated = {},
): ParameterItem[] =>
  fields.map((id) => {
    // The limit of this one field depends on the acid that was chosen. Until `paramLoaiAxit` is
    // filled in, or where the standard has no `_acidSpec`, the field's general limit holds.
    const acid = id === 'paramNongDoAxit' ? limits._acidSpec : undefined
    const limit = acid && params.paramLoaiAxit ? acid[params.paramLoaiAxit as 'acetic' | 'formic'] : limits[id]
    const value = params[id]
    // Missing comes first, so an empty field is never shown as a warning.
    const look = isMissing(value) ? 'empty' : isOutside(value, limit, treated) ? 'warn' : 'ok'
    return { id, label: parameterLabel(id), value, limit: limitText(limit), look }
  })

const colours = { ok: 'm-0 fw-semibold ok', warn: 'm-0 fw-semibold text-danger warn', empty: 'm-0 empty' }

/**
 * An empty list gives `nothing`, so no bare `dl` is left in the card.
 */
export const parameterGrid = (items: readonly ParameterItem[]) =>
  items.length
    ? html`<dl class="row row-cols-2 row-cols-md-4 row-cols-xl-6 g-2 m-0">
        ${items.map(
          ({ id, label, value, limit, look }) =>
            html`<div class="col" data-param=${id}>
              <dt class="small fw-normal text-secondary">${label}</dt>
              <dd class=${colours[look]}>
                ${look === 'warn' ? '⚠ ' : ''}${look === 'empty' ? '—' : shownValue(id, value)}
                ${limit && html`<small class="fw-normal text-secondary text-nowrap">${limit}</small>`}
              </dd>
            </div>`,
        )}
      </dl>`
    : nothing

/** The steps with what is done and where the work is; -1: nowhere yet. */
export const progressSteps = (steps: readonly string[], at: number) =>
  html`<ol class="d-flex flex-wrap gap-2 list-unstyled m-0 small">
    ${steps.map((label, place) => {
      if (place < at) return html`<li class="text-success">✓ ${label}</li>`
      if (place > at) return html`<li class="text-secondary">○ ${label}</li>`
      return html`<li class="fw-semibold" aria-current="step">● ${label}</li>`
    })}
  </ol>`

const ROWS_PER_PART = 8

/** A long list of narrow rows as tables side by side, behind a button that opens them. */
export function sideBySide<Row>(
  label: unknown,
  head: readonly string[],
  rows: readonly Row[],
  cells: (row: Row) => unknown[],
) {
  // Without rows there is not even the button.
  if (!rows.length) return nothing
  // Rounded up so that the rest gets a table too: 20 rows make three parts, of 8, 8 and 4. `slice`
  // stops at the end of the list, so the last part needs no check.
  const parts = Array.from({ length: Math.ceil(rows.length / ROWS_PER_PART) }, (_, at) =>
    rows.slice(at * ROWS_PER_PART, at * ROWS_PER_PART + ROWS_PER_PART),
  )
  // In the heads and the cells `at` is 0 for the first column, which therefore gets no class; the
  // others are set as numbers. `cells` has to give its values in the order of `head`, as nothing
  // else ties them together.
  return html`<details>
    <summary class="fw-semibold">${label}</summary>
    <div class="d-flex flex-wrap gap-3 mt-2 align-items-start">
      ${parts.map(
        (part) =>
          html`<div class="k-scroll">
            <table class="table table-sm k-table w-auto m-0">
              <thead>
                <tr>
                  ${head.map((title, at) => html`<th class=${at ? 'k-num' : nothing}>${title}</th>`)}
                </tr>
              </thead>
              <tbody>
                ${part.map(
                  (row) =>
                    html`<tr>
                      ${cells(row).map((cell, at) => html`<td class=${at ? 'k-num' : nothing}>${cell}</td>`)}
                    </tr>`,
                )}
              </tbody>
            </table>
          </div>`,
      )}
    </div>
  </details>`
}
