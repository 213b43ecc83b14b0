// The head of a line record's form: line, shift and days, and the troughs that it takes from the batches of a day.
import { html } from 'lit-html'
import type { LineRecord } from '#records/line-records'
import { SanxuatStages } from '#sanxuat/stages'
import { dayInput, selectInput } from '#src/sanxuat/form/fields'
import { _recordPredictedGrade, gradeChoices } from '#src/sanxuat/form/stages'
import { put, putList, text } from '#src/sanxuat/form/state'
import { mes } from '#src/sanxuat/mes/state'
import { knownShifts } from '#sanxuat/shift-plans'
import { addDays, today } from '#utils/dates'
import { modules } from '#utils/modules'

const lines = () => SanxuatStages.getDCLinesForFactory(modules.currentFactory ?? '')

/**
 * Fills the head from the record, or with defaults for a new sheet: the day of the tab or else
 * today, the factory's first line, and the day before as the coagulation day, so 2026-03-06 gives
 * 2026-03-05. A saved record without a coagulation day gets its own date instead. The grade is
 * chosen with `||`, so an empty one falls through to the next source.
 */
export async function fillHead(record: LineRecord | undefined) {
  const day = mes.date || today()
  const fields: Record<string, unknown> = {
    lineRecordId: record?.id,
    lineRecordDCLine: record?.productionLine ?? lines()[0]?.id,
    lineRecordProductionDate: record?.date ?? day,
    lineRecordShiftStartDate: record?.shiftStartDate ?? day,
    lineRecordTaodongDate: record ? (record.taodongDate ?? record.date) : addDays(day, -1),
    lineRecordShift: record?.shift,
    batchProduct: _recordPredictedGrade(record) || record?.product || mes.product || gradeChoices()[0],
  }
  for (const [field, value] of Object.entries(fields)) put(field, value)
  // The troughs are kept as a list of their own; a record without any gives an empty list.
  putList('lineRecordMuongs', record?.muongNumbers ?? [])
}

const headNow = (): Partial<LineRecord> => ({
  productionLine: text('lineRecordDCLine'),
  date: text('lineRecordProductionDate'),
  shiftStartDate: text('lineRecordShiftStartDate'),
  taodongDate: text('lineRecordTaodongDate'),
  shift: text('lineRecordShift'),
})

/**
 * The factory is the one chosen on the page, not the record's. Product and troughs are not part of
 * this head.
 */
export const changedHead = (): Partial<LineRecord> => ({ ...headNow(), factory: modules.currentFactory })

/**
 * Only the line and the production day are required; a sheet without shift or coagulation day
 * passes. An empty string means that nothing is missing.
 */
export function headProblem() {
  if (!text('lineRecordDCLine')) return '✕ Chọn dây chuyền.'
  if (!text('lineRecordProductionDate')) return '✕ Chọn ngày sản xuất.'
  return ''
}

export function headView() {
  // `id` has to be the same as that of the input, since the label is tied to it.
  const field = (id: string, label: string, input: unknown) =>
    html`<div class="col-6 col-md-3"><label class="form-label" for=${id}>${label}</label>${input}</div>`
  return html`<div class="row g-2">
    ${field(
      'lineRecordDCLine',
      'Dây chuyền',
      selectInput(
        'lineRecordDCLine',
        lines().map(({ id, name }) => ({ value: id, label: name ?? id })),
      ),
    )}
    ${field('lineRecordTaodongDate', 'Ngày tạo đông', dayInput('lineRecordTaodongDate'))}
    ${field(
      'lineRecordShift',
      'Ca',
      selectInput(
        'lineRecordShift',
        knownShifts().map(({ code, name }) => ({ value: code, label: name })),
        '-- Chọn ca --',
      ),
    )}
    ${field('lineRecordProductionDate', 'Ngày SX', dayInput('lineRecordProductionDate'))}
  </div>`
}
