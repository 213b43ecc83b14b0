// What stands on all printed forms of the laboratory.
import { escapeHtml } from '#utils/html'
import { publish } from '#utils/modules'
import { PRINT_STYLES } from '#utils/papers/printed-sheets'
import { settings } from '#utils/settings'
import { department } from '#chatluong/terms/core/constants'
import { formCodeMarkup } from './form-templates'

export { department }

/** Company and department, as markup for the top left of a form. */
export const letterhead = () => `${escapeHtml(settings.companyName.toUpperCase())}<br>${department}`

export interface Form {
  /** The form's template: its appendix and code stand at the top right. */
  code?: string
  /** The form as an issued record names it, where that goes before today's template. */
  issuedAs?: string
  /** The day of the signatures: the form keeps the code of that day. */
  signedOn?: string
  heading: string
  /** Below the heading; two of them stand at the two sides. */
  line?: string | readonly [left: string, right: string]
  /** Markup, its texts escaped. Tables get their borders here; a head is repeated on each page. */
  body: string
  /** Titles of those who sign, from the left, with the name where it is known. */
  signs?: readonly (string | readonly [title: string, name: string])[]
}
export interface FormPage extends Omit<Form, 'heading'> {
  /** Of the window and the file; the heading too, where it has none of its own. */
  title: string
  heading?: string
  wide?: boolean
}

function lineBelow(line: NonNullable<Form['line']>) {
  if (typeof line === 'string') return `<p class="line">${escapeHtml(line)}</p>`
  return `<p class="line sides">${line.map((side) => `<span>${escapeHtml(side)}</span>`).join('')}</p>`
}

function signature(sign: NonNullable<Form['signs']>[number]) {
  const [title, name = ''] = typeof sign === 'string' ? [sign] : sign
  return `<div>${escapeHtml(title)}${name && `<span>${escapeHtml(name)}</span>`}</div>`
}

/** One of the forms that `formDocument` prints together. */
export const formSheet = ({ code = '', issuedAs, signedOn, heading, line = '', body, signs = [] }: Form) =>
  `<section><header><div>${letterhead()}</div>${issuedAs ? `<i>${escapeHtml(issuedAs)}</i>` : formCodeMarkup(code, undefined, signedOn)}</header>
<h1>${escapeHtml(heading)}</h1>${lineBelow(line)}
${body}
${signs.length ? `<footer>${signs.map(signature).join('')}</footer>` : ''}</section>`

/** A whole page of markup for `showReportPreview`. Each form begins on a new page. */
export const formDocument = (title: string, sheets: readonly string[], wide = false) =>
  `<!doctype html><html lang="vi"><head><meta charset="utf-8"><title>${escapeHtml(title)}</title><style>
@page { size: A4 ${wide ? 'landscape' : 'portrait'}; margin: 10mm } ${PRINT_STYLES}
body { margin: 0 auto; padding: 4mm; font: 10pt/1.3 "Times New Roman", "Liberation Serif", serif; color: #000; background: #fff }
section { padding: 1mm 0.2mm 0 } section + section { break-before: page } @media screen { section + section { margin-top: 8mm; padding-top: 8mm; border-top: 1px dashed #888 } }
header, footer, .sides { display: flex; justify-content: space-between } header > :first-child { text-align: center; font-weight: bold }
h1 { margin: 5mm 0 1mm; font-size: 14pt; text-align: center } .line { margin: 0 0 3mm; text-align: center; font-style: italic }
table { width: 100%; border-collapse: collapse; font-size: 9pt }
th, td { padding: 0.7mm 1mm; border: 1px solid #000; vertical-align: middle } th { text-align: center }
.facts { display: grid; grid-template-columns: 1fr 1fr; gap: 0.5mm 6mm; margin-bottom: 2mm }
.c { text-align: center } .b { font-weight: bold } .n { white-space: nowrap } .g { font-weight: bold; background: #eee; print-color-adjust: exact; -webkit-print-color-adjust: exact }
footer { margin-top: 6mm } footer > div { flex: 1; min-height: 28mm; text-align: center; font-weight: bold } footer span { display: block; margin-top: 20mm }
@media print { body { padding: 0 } }
</style></head><body>
${sheets.join('\n')}
</body></html>`

/** A controlled form by itself. */
export const formPage = ({ title, wide, heading = title, ...form }: FormPage) =>
  formDocument(title, [formSheet({ ...form, heading })], wide)

publish({ _COHDR: letterhead })
