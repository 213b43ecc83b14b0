// Reports and whole lists as people take them along: an Excel file, or a page for the printer.
import { type DossierSheet, dossierSheet, workbookOf } from '#backend/nortanegreen/functions/carbon-sheets'
import { FunctionError, sentText } from '#backend/functions/registry'
import type { Data } from '#backend/services'
import { YIELD_STATE, type YieldState } from '#records/yield-tables'
import { closingDay } from '#sanluong/yield/core/closing-day'
import {
  type FileResult,
  type Grouping,
  type PrintResult,
  SYSTEM_REPORTS,
  type SystemReport,
} from '#utils/assistant/protocol'
import { isDay, monthRange, showDay, showDayTime } from '#utils/dates'
import { escapeHtml } from '#utils/html'
import { round, showNumber, sum } from '#utils/numbers'
import { settings } from '#utils/settings'
import { plainLetters } from '#utils/text'
import type { AssistantUser } from './access'
import { runAgain } from './answers'
import { FIELDS, notAdded, pageOf, type Period, type Row } from './report-form'
import { countedDays, reportRows } from './report-rows'

/**
 * Puts the rows of a report under the heads that `FIELDS` gives for its kind, with a total row at
 * the end. The order of the fields there is the order of the columns.
 */
function table(title: string, grouping: Grouping, rows: Row[]): DossierSheet {
  const fields = Object.entries(FIELDS[grouping])
  const total: Row = {}
  for (const [at, [field]] of fields.entries()) {
    // A column is added up only if every row has a number in it. One text or gap leaves the total
    // blank rather than giving a sum of part of the rows.
    const values = rows.flatMap((row) => (typeof row[field] === 'number' ? row[field] : []))
    if (!at) total[field] = 'Cộng'
    else if (values.length === rows.length && !notAdded.includes(field)) total[field] = sum(values)
  }
  // Without rows the total is left out too: the test above would find 0 values for 0 rows and
  // write a line of zeros.
  return dossierSheet(
    title,
    title,
    rows.length ? [...rows, total] : [],
    fields.map(([field, head], at) => [
      head,
      at ? 15 : 18,
      (row: Row) => (typeof row[field] === 'number' ? round(row[field], 2) : row[field]),
      field === 'tsc' || field === 'dienTich' || field === 'chuyen' ? '' : '0',
    ]),
  )
}

export const authorLine = ({ ten }: AssistantUser) =>
  `${settings.companyName} · ${ten} lập lúc ${showDayTime(new Date())}`
/**
 * Each run of other characters becomes one hyphen, so '03/11/2026 – 09/11/2026' ends up as
 * '03-11-2026-09-11-2026'. The limit of 100 leaves out the ending '.xlsx'.
 */
export const fileNamed = (title: string) =>
  `${plainLetters(title)
    .replace(/[^A-Za-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 100)}.xlsx`

async function asFile(who: AssistantUser, made: DossierSheet): Promise<FileResult> {
  const bytes = await workbookOf([made], authorLine(who))
  return { base64: Buffer.from(bytes).toString('base64'), tenTep: fileNamed(made.tieuDe) }
}

/** Cells hold what people have typed: every one is escaped, and nothing in the page may run. */
function printPage({ tieuDe, cot, dong }: DossierSheet, under: string): string {
  // Numbers are formatted here and need no escaping; whatever else a cell holds goes through
  // `escapeHtml`. The format '0' means no decimals, any other leaves them to `showNumber`.
  const cell = ({ gia, dang }: DossierSheet['dong'][number][number]) =>
    typeof gia === 'number'
      ? `<td class="so">${showNumber(gia, dang === '0' ? 0 : undefined)}</td>`
      : `<td>${escapeHtml(gia)}</td>`
  const rows = dong.map((row) => `<tr>${row.map(cell).join('')}</tr>`).join('')
  const heads = cot.map(({ nhan }) => `<th>${escapeHtml(nhan)}</th>`).join('')
  // `pageOf` escapes the title itself but takes the body as markup, so the title goes in raw and
  // the body must be escaped here. The class `cong` prints the last row in bold, which is the
  // total.
  return pageOf(
    tieuDe,
    `<h1>${escapeHtml(tieuDe)}</h1><div>${escapeHtml(under)}</div>
<table class="cong"><thead><tr>${heads}</tr></thead><tbody>${rows}</tbody></table>${dong.length ? '' : '<p>Không có dòng nào.</p>'}`,
  )
}

/**
 * An empty string means that there is nothing to warn of. Having no rows comes before the closing
 * day, as the later day would not explain an empty report.
 */
export function warningFor(
  { backend }: AssistantUser,
  grouping: Grouping,
  { den }: Period,
  rows: readonly Row[],
): string {
  if (!rows.length) return 'Không có số liệu trong khoảng ngày này'
  const { asOf = '', computedAt } = backend.documents.get<YieldState>(YIELD_STATE) ?? {}
  const closed = closingDay(asOf, computedAt)
  // Loads by vehicle and purchases are read from their own records, not from the yield tables, so
  // the closing day of those tables says nothing about them.
  const counted = grouping !== 'xe' && grouping !== 'thu_mua'
  return counted && closed && den > closed ? `Số liệu mới chốt đến ${showDay(closed)}` : ''
}

/** One of the house's reports, as the page names it. */
export async function exportReport(who: AssistantUser, asked: Data): Promise<FileResult | PrintResult> {
  // A request without `den` is for the single day `tu`.
  const { mau, tu, den = tu } = asked
  // `hasOwn` keeps inherited names such as 'constructor' from passing as a report.
  if (typeof mau !== 'string' || !Object.hasOwn(SYSTEM_REPORTS, mau))
    throw new FunctionError('NOT_FOUND', 'Không còn mẫu báo cáo này.')
  if (!isDay(tu) || !isDay(den) || tu > den) throw new FunctionError('INVALID_ARGUMENT', 'Chọn khoảng ngày hợp lệ.')
  const { ten, nhomTheo } = SYSTEM_REPORTS[mau as SystemReport]
  const month = monthRange(den)
  // The hand-over report covers the whole month of the last day: 2 to 3 November becomes 1 to 30
  // November, and `tu` plays no part.
  const period: Period = {
    ...(mau === 'pl2_giaonop' ? { tu: month.from, den: month.to } : { tu, den }),
    doi: sentText(asked.doi, 100),
    to: sentText(asked.to, 100),
  }
  const rows = await reportRows(who, nhomTheo, period)
  // The title names the days that were really added up, which for lots can be a whole year though
  // two days were asked for.
  const days = countedDays(who, nhomTheo, period)
  const when = days.tu === days.den ? showDay(days.tu) : `${showDay(days.tu)} – ${showDay(days.den)}`
  const made = table([ten, period.doi, period.to, when].filter(Boolean).join(' · '), nhomTheo, rows)

  const canhBao = warningFor(who, nhomTheo, period, rows)
  const result = asked.dang === 'html' ? { html: printPage(made, authorLine(who)) } : await asFile(who, made)
  // The key `canhBao` is absent, not empty, when there is no warning.
  return { ...result, ...(canhBao && { canhBao }) }
}

/** The whole list that an answer has shortened. */
export async function exportList(who: AssistantUser, { congCu, thamSo, ten }: Data): Promise<FileResult> {
  // The list is made anew from the tool's name and inputs, under the rights of whoever asks; no
  // rows are taken from the request. `Object` turns absent inputs into an empty object.
  const { title, heads, rows } = await runAgain(who, sentText(congCu, 50), Object(thamSo) as Data)
  const name = sentText(ten, 100) || title
  const made = dossierSheet(
    name,
    name,
    rows,
    heads.map((head, at) => [head, at ? 18 : 28, (row) => row[at] as string | number, '0']),
  )
  return asFile(who, made)
}
