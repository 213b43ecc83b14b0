// The printed pages of the registers: company, code of the form, title, the clause that they serve, signatures.
import { html, nothing } from 'lit-html'
import { unsafeHTML } from 'lit-html/directives/unsafe-html.js'
import { markupOf } from '#components/print/markup'
import { formCodeMarkup } from '#chatluong/frame/form-templates'
import { letterhead } from '#chatluong/frame/paper'
import { showReportPreview } from '#chatluong/frame/preview'
import { escapeHtml } from '#utils/html'
import { PRINT_STYLES } from '#utils/papers/printed-sheets'

export interface RegisterPrint {
  title: string
  /** The document's title, where it is another text. */
  name?: string
  /** "ISO/IEC 17025 §6.6" and what else the register tells there. */
  subtitle: unknown
  /** The code of the form. */
  form?: string
  /** The day (`YYYY-MM-DD`) on which the paper was signed: it keeps the code of that day. */
  signedOn?: string | null
  body: unknown
  wide?: boolean
  /** Millimetres. */
  margin?: number
  /** Points, in tables. */
  tableText?: number
  /** Who signs, with the name where it is known. */
  signs?: readonly (string | readonly [role: string, name: string])[]
}

const looks = ({ wide, margin = 13, tableText = 10.5 }: RegisterPrint) => `
  @page { size: A4 ${wide ? 'landscape' : 'portrait'}; margin: ${margin}mm; } ${PRINT_STYLES}
  body { margin: 0; padding: 0 1px; font: 12pt 'Times New Roman', serif; }
  table { width: 100%; border-collapse: collapse; }
  th, td { border: 1px solid #000; padding: 4px 6px; vertical-align: top; font-size: ${tableText}pt; }
  th { background: #eee; }
  header, footer { display: flex; justify-content: space-between; }
  h1 { margin: 12px 0 0; font-size: 15pt; text-align: center; text-transform: uppercase; }
  .sub { margin: 2px 0 10px; text-align: center; font-style: italic; }
  @media screen { body { padding: 8mm; } }
  .c { text-align: center; } .line { white-space: nowrap; }
  .box { min-height: 34px; padding: 4px 6px; border: 1px solid #000; white-space: pre-line; }
  h2 { margin: 10px 0 3px; font-size: 11pt; }
  footer { justify-content: space-around; margin-top: 18px; text-align: center; font-size: 11pt; }
  footer i { display: block; margin-bottom: 60px; }`

/** Pages under one head; texts in templates are escaped by them. */
export function printRegister(print: RegisterPrint) {
  const { title, name = title, subtitle, form, signedOn, body, signs = [] } = print
  const page = html`<header>
      <b>${unsafeHTML(letterhead())}</b>
      <div>${form && unsafeHTML(formCodeMarkup(form, undefined, signedOn ?? undefined))}</div>
    </header>
    <h1>${title}</h1>
    <p class="sub">${subtitle}</p>
    ${body}
    ${
      signs.length
        ? html`<footer>
            ${signs.map((sign) => {
              const [role, name] = typeof sign === 'string' ? [sign] : sign
              return html`<div><b>${role}</b>${name && html`<br />${name}`}<i>(ký, ghi rõ họ tên)</i></div>`
            })}
          </footer>`
        : nothing
    }`
  showReportPreview(
    `<!doctype html><html lang="vi"><head><meta charset="utf-8"><title>${escapeHtml(name)}</title><style>${looks(print)}</style></head><body>${markupOf(page)}</body></html>`,
  )
}

export interface PrintColumn<Row> {
  label: string
  show: (row: Row, at: number) => unknown
  centred?: boolean
  /** Short texts that are not broken into lines. */
  whole?: boolean
}

/** `none` is said in a row of its own where there are no others. */
export const printTable = <Row>(rows: readonly Row[], columns: readonly PrintColumn<Row>[], none?: string) =>
  html`<table>
    <thead>
      <tr>
        ${columns.map(({ label }) => html`<th>${label}</th>`)}
      </tr>
    </thead>
    <tbody>
      ${rows.map(
        (row, at) =>
          html`<tr>
            ${columns.map(
              ({ show, centred, whole }) =>
                html`<td class="${centred ? 'c' : ''} ${whole ? 'line' : ''}">${show(row, at)}</td>`,
            )}
          </tr>`,
      )}
      ${
        none && !rows.length
          ? html`<tr>
              <td class="c" colspan=${columns.length}>${none}</td>
            </tr>`
          : nothing
      }
    </tbody>
  </table>`

/** Names and values, two pairs in a row. */
export const factsTable = (pairs: readonly (readonly [name: string, value: unknown])[]) =>
  html`<table style="margin-bottom:10px">
    ${pairs.flatMap((left, at) => {
      if (at % 2) return []
      const cells = [left, pairs[at + 1] ?? ['', '']].map(
        ([name, value]) =>
          html`<td><b>${name}</b></td>
            <td>${value}</td>`,
      )
      return [
        html`<tr>
          ${cells}
        </tr>`,
      ]
    })}
  </table>`
