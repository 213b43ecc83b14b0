// Parameters that hold for every line and sheet of a day: one row above the table of a stage, typed once.
import { html } from 'lit-html'
import type { LineRecord } from '#records/line-records'
import type { LineStage } from '#records/production-stages'
import { isWithin, leadingNumber, limitText } from '#sanxuat/core/limits'
import { usualOf } from '#sanxuat/core/usual-parameters'
import { TCCSSpecs } from '#sanxuat/standards'
import { processing } from './processing-state'
import { mayAt } from './card-items'
import type { EntrySheet } from './day-entries'
import { entryTable } from './entry-table'

/** Their row in the entries of a table. */
export const PARAMETER_ROW = 'parameters'

export interface SharedParameter {
  key: string
  /** Of the field. */
  id: string
  label: string
  /** Where the factory aims at another range than its standard allows. */
  target?: string
}

/** As the first sheet has them that knows one of the first two. */
export function storedParameters(
  records: readonly LineRecord[],
  stage: LineStage,
  fields: readonly SharedParameter[],
): Record<string, number> {
  const params = records
    .map(({ stageData }) => stageData?.[stage]?.params as Record<string, unknown> | undefined)
    .find((one) => fields.slice(0, 2).some(({ key }) => one?.[key]))
  return Object.fromEntries(
    fields.flatMap(({ key }) => {
      const value = leadingNumber(params?.[key])
      return value === null ? [] : [[key, value]]
    }),
  )
}

export interface ParameterCard {
  title: string
  badge?: string
  stage: LineStage
  fields: readonly SharedParameter[]
  typed: EntrySheet
  stored: Record<string, number>
  /** How many lines they hold for. */
  lines: number
}

export function parameterCard({ title, badge, stage, fields, typed, stored, lines }: ParameterCard) {
  const limits = TCCSSpecs.getForProduct(processing.product)[stage] ?? {}
  const cells = fields.map(({ key, id, label }) => {
    const value = leadingNumber(typed.value(PARAMETER_ROW, key, stored[key]))
    const limit = limits[key]
    const mark =
      value === null || !limit
        ? undefined
        : isWithin(value, limit)
          ? 'ok'
          : value > (limit.max ?? Infinity)
            ? 'high'
            : 'low'
    const readonly = !mayAt(stage)('edit')
    return typed.cell(PARAMETER_ROW, key, stored[key], {
      kind: 'number',
      usual: usualOf(key),
      label,
      id,
      mark,
      readonly,
    })
  })
  return html`<section class="card">
    <div class="card-header k-bar align-items-center">
      <b>${title}</b> ${badge ? html`<span class="badge text-bg-secondary">${badge}</span>` : ''}
      <small class="text-secondary">
        ${lines > 1 ? `Nhập một lần, áp cho cả ${lines} dây chuyền.` : 'Áp cho mọi phiếu trong ngày.'}
      </small>
    </div>
    ${entryTable({
      label: title,
      columns: [
        'Dây chuyền',
        ...fields.map(
          ({ key, label, target }) => html`${label}<br /><small>${(target ?? limitText(limits[key])) || ' '}</small>`,
        ),
      ],
      rows: html`<tr>
        <th scope="row" class="k-fix">Tất cả</th>
        ${cells}
      </tr>`,
    })}
  </section>`
}
