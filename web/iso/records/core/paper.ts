// A record that was filled in online, as the paper form.
import type { FormSchemaField } from '#records/iso-documents'
import type { IsoRecord } from '#records/iso-records'
import { showDayTime, type StoredDate } from '#utils/dates'
import { escapeHtml as esc } from '#utils/html'
import { PRINT_STYLES } from '#utils/papers/printed-sheets'
import { type FormValues, isTable, labelOf, rowsOf, shownValue } from './form-data'

type Fields = readonly FormSchemaField[]
/**
 * Lines to write on in a table for which the record holds no rows.
 */
const EMPTY_ROWS = 5

/**
 * Plain fields come first, in one table of label and value, then a table for each field of that
 * type, whatever their order in the form. Signature fields are left out here, because signers()
 * turns them into cells of the sign block. Without data the result is the blank form.
 */
export function fieldsForPaper(fields: Fields, data: FormValues = {}): string {
  const plain = fields.filter((field) => !isTable(field) && field.type !== 'signature')
  const rows = plain.map(
    (field) =>
      `<tr><th>${esc(labelOf(field))}${field.unit ? ` (${esc(field.unit)})` : ''}</th><td>${esc(shownValue(field, data[field.name]))}</td></tr>`,
  )
  const tables = fields.filter(isTable).map((field) => {
    const columns = field.columns ?? []
    const stored = rowsOf(data, field)
    // Two stored rows give two lines, none gives five empty ones. The cells below ask
    // stored.length again, since an empty row object alone does not tell a blank form from a row
    // left empty.
    const lines: FormValues[] = stored.length ? stored : Array.from({ length: EMPTY_ROWS }, () => ({}))
    const heads = columns.map(
      (column) => `<th>${esc(labelOf(column))}${column.unit ? `<br>(${esc(column.unit)})` : ''}</th>`,
    )
    // A blank form is filled in by hand: without boxes that say "no".
    const cell = (row: FormValues, column: FormSchemaField) =>
      `<td>${stored.length ? esc(shownValue(column, row[column.name])) : ''}</td>`
    const body = lines.map(
      (row, at) => `<tr><td class="no">${at + 1}</td>${columns.map((column) => cell(row, column)).join('')}</tr>`,
    )
    return `<h3>${esc(labelOf(field))}</h3><table class="grid"><thead><tr><th class="no">TT</th>${heads.join('')}</tr></thead><tbody>${body.join('')}</tbody></table>`
  })
  // A form of tables only gets no empty table of fields above them.
  return `${rows.length ? `<table class="fields">${rows.join('')}</table>` : ''}${tables.join('')}`
}

interface Cell {
  role: string
  name: string
  at?: StoredDate
  /** Who confirmed in this role, where the form names somebody else. */
  by?: string
}

/** Who signs: the lines of the form, then who else confirmed; only the first confirmation of each role. */
export function signers(record: IsoRecord, fields: Fields, nameOf: (uid: string) => string): Cell[] {
  const { signatures = [], formData = {} } = record
  // Case does not count, and a missing text equals an empty one.
  const same = (a: string | undefined, b: string | undefined) => (a ?? '').toLowerCase() === (b ?? '').toLowerCase()
  const cells: Cell[] = fields
    .filter(({ type }) => type === 'signature')
    .map((field) => {
      // find() stops at the first match, so of two confirmations in one role the earlier in the
      // list gives name and time.
      const match = signatures.find(({ role }) => same(role, field.label))
      // What was typed into the form wins; an empty entry falls back to the name of the
      // confirmation.
      const name = String(formData[field.name] || match?.name || '')
      // Set only if the two names differ beyond case and outer spaces, so that nobody is shown as
      // confirming for himself.
      const by = match && !same(match.name?.trim(), name.trim()) ? match.name : undefined
      return { role: labelOf(field), name, at: match?.at, by }
    })
  // `cells` grows during the loop, and each signature is compared with those just added as well as
  // with the form's lines. That is what drops the second confirmation of a role. One without a
  // role goes under the general title, and again only the first of these stays.
  for (const { role = '', name = '', at } of signatures)
    if (!cells.some((cell) => same(cell.role, role || 'Người xác nhận')))
      cells.push({ role: role || 'Người xác nhận', name, at })
  // The maker signs only when neither the form nor a confirmation yields a cell.
  if (cells.length) return cells
  const { filledBy, createdBy, filledAt, createdAt } = record
  return [{ role: 'Người lập', name: nameOf(filledBy || createdBy || ''), at: filledAt || createdAt }]
}

const _rpSignBlockHtml = (record: IsoRecord, fields: Fields, nameOf: (uid: string) => string): string => {
  const cells = signers(record, fields, nameOf)
  // Without a time of confirmation the small line holds a blank that keeps its height, and `by` is
  // not shown either.
  const heads = cells.map(({ role, at, by }) => {
    const time = showDayTime(at)
    return `<td><b>${esc(role)}</b><br><small>${time ? `Xác nhận điện tử ${time}${by ? ` (${esc(by)})` : ''}` : '&nbsp;'}</small></td>`
  })
  // A row of their own: roles take one line or two, the names stand side by side.
  const names = cells.map(({ name }) => `<td><div class="space"></div>${esc(name)}</td>`)
  return `<table class="signs"><tr>${heads.join('')}</tr><tr>${names.join('')}</tr></table>`
}

export interface PaperNames {
  /**
   * Printed in capitals; recordPaper() raises the letters before it escapes them, or the entities
   * would be capitalised too.
   */
  company: string
  /** The document under which it was made. */
  parent: string
  /**
   * Asked only for the maker, when nobody else signs.
   */
  nameOf: (uid: string) => string
}

/**
 * A complete HTML page with its own styles. Texts of the record are escaped where they are put in,
 * and the cells keep typed line breaks through pre-line. An empty `parent` leaves out its line.
 */
export const recordPaper = (record: IsoRecord, fields: Fields, { company, parent, nameOf }: PaperNames): string =>
  `<!doctype html><html lang="vi"><head><meta charset="utf-8"><title>${esc(record.recordCode)}</title>
<style>
@page { size: A4; margin: 15mm 14mm } ${PRINT_STYLES}
body { margin: 0; font: 12pt/1.4 'Times New Roman', serif; color: #000 }
table { width: 100%; border-collapse: collapse }
th, td { padding: 3pt 6pt; border: 1px solid #000; text-align: left; vertical-align: top; white-space: pre-line }
.fields th { width: 40%; font-weight: normal } .grid th { text-align: center } .no { width: 2.5em; text-align: center }
.head td, .signs td { border: 0 } .head td + td { text-align: right }
h1 { margin: 10pt 0; font-size: 15pt; text-align: center } h3 { margin: 10pt 0 4pt; font-size: 12pt }
.signs { margin-top: 18pt } .signs td { text-align: center } .space { height: 55pt }
</style></head><body>
<table class="head"><tr><td>${esc(company.toUpperCase())}</td><td>Mã hồ sơ: <b>${esc(record.recordCode)}</b>${parent && `<br>Theo: ${esc(parent)}`}</td></tr></table>
<h1>${esc(record.title)}</h1>
${fieldsForPaper(fields, record.formData)}
${_rpSignBlockHtml(record, fields, nameOf)}
</body></html>`
