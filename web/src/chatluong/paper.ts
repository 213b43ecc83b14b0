// What stands on all printed forms of the laboratory.
import { escapeHtml } from '#utils/html'
import { publish } from '#utils/modules'
import { settings } from '#utils/settings'
import { _bmHaiDong } from './form-templates'

export const department = 'PHÒNG QUẢN LÝ CHẤT LƯỢNG'

/** Company and department, as markup for the top left of a form. */
export const _COHDR = () => `${escapeHtml(settings.companyName.toUpperCase())}<br>${department}`

export interface FormPage {
  /** Of the window and the file; the heading too, where it has none of its own. */
  title: string
  /** The form's template: its appendix and code stand at the top right. */
  code: string
  /** The form as an issued record names it, where that goes before today's template. */
  issuedAs?: string
  heading?: string
  /** Below the heading. */
  line?: string
  /** Markup, its texts escaped. Tables get their borders here; a head is repeated on each page. */
  body: string
  wide?: boolean
  /** Titles of those who sign, from the left. */
  signs?: readonly string[]
}

/** A controlled form as a whole page of markup, for `_showReportPreview`. */
export const formPage = ({ title, code, issuedAs, heading = title, line = '', body, wide, signs = [] }: FormPage) =>
  `<!doctype html><html lang="vi"><head><meta charset="utf-8"><title>${escapeHtml(title)}</title><style>
@page { size: A4 ${wide ? 'landscape' : 'portrait'}; margin: 10mm }
body { margin: 0 auto; padding: 4mm; font: 10pt/1.3 "Times New Roman", "Liberation Serif", serif; color: #000; background: #fff }
header, footer { display: flex; justify-content: space-between } header > :first-child { text-align: center; font-weight: bold }
h1 { margin: 5mm 0 1mm; font-size: 14pt; text-align: center } .line { margin: 0 0 3mm; text-align: center; font-style: italic }
table { width: 100%; border-collapse: collapse; font-size: 9pt } thead { display: table-header-group } tr { break-inside: avoid }
th, td { padding: 0.7mm 1mm; border: 1px solid #000; vertical-align: middle } th { text-align: center }
.c { text-align: center } .n { white-space: nowrap } .g { font-weight: bold; background: #eee; print-color-adjust: exact; -webkit-print-color-adjust: exact }
footer { margin-top: 6mm; break-inside: avoid } footer > div { flex: 1; min-height: 28mm; text-align: center; font-weight: bold }
@media print { body { padding: 0 } }
</style></head><body>
<header><div>${_COHDR()}</div>${issuedAs ? `<i>${escapeHtml(issuedAs)}</i>` : _bmHaiDong(code)}</header>
<h1>${escapeHtml(heading)}</h1><p class="line">${escapeHtml(line)}</p>
${body}
${signs.length ? `<footer>${signs.map((one) => `<div>${escapeHtml(one)}</div>`).join('')}</footer>` : ''}
</body></html>`

publish({ _COHDR })
