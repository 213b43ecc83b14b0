// The labels and document codes of the laboratory's controlled forms, for everything that is printed or exported.
import { html, nothing } from 'lit-html'
import { FORM_TEMPLATES, type FormTemplate } from '#records/form-templates'
import { escapeHtml } from '#utils/html'
import { today } from '#utils/dates'
import { publish } from '#utils/modules'
import { columnsOf, DEFAULT_FORM_TEMPLATES, fieldOf, formTemplate, marksOf } from './core/form-templates-rules'
import { labList } from './lists'

/** Followed: a page that is open since the morning prints the issue that is in force. */
export const templateList = labList<FormTemplate>(FORM_TEMPLATES, { order: 'code', ascending: true, followed: true })
const templates = templateList.rows

/** The device's copy is enough for printing; the server's follows. */
export async function loadFormTemplates() {
  await templateList.load()
}

export const getTemplateField = (code: string, field: string) => fieldOf(templates, code, field)
export const getTemplateIndicatorColumns = (code: string) => columnsOf(templates, code)
export const getFormTemplateCode = (code: string) => formCodes(code)[1]
/** Appendix and document code, a line each, for the head of a report. */
export function formCodeLines(code: string, appendix = '') {
  const [own, document] = formCodes(code)
  return [own || appendix, document].filter(Boolean)
}

/** Appendix and document code as they stand today, or on that day; each '' when the form has none. */
export const formCodes = (code: string, day?: string) => marksOf(templates, code, day || today())

/** The same as markup for the top right of a printed form, '' without both. */
export function formCodeMarkup(code: string, style = 'font-size:10pt', day?: string) {
  const lines = formCodes(code, day).filter(Boolean).map(escapeHtml)
  return lines.length
    ? `<div style="text-align:right;font-style:italic;${escapeHtml(style)}">${lines.join('<br>')}</div>`
    : ''
}

/** Below the title of a register: the form that it keeps, with a way to its procedure. */
export function formNote(code: string) {
  const [appendix, document] = formCodes(code)
  if (!appendix && !document) return nothing
  const { name, procedure } = formTemplate(templates, code) ?? {}
  return html`<p class="small text-secondary m-0 pt-1" style="border-top:1px dashed var(--bs-border-color)">
    <b>📎 Biểu mẫu ${appendix}</b>${name ? ` — ${name}` : nothing}
    ${document ? html`<span>(${document})</span>` : nothing}
    ${
      procedure
        ? html` ·
            <button
              type="button"
              class="btn btn-link btn-sm p-0 align-baseline"
              @click=${async () => (await import('#chatluong/catalogs/guides')).moHoSoISOTheoMa(procedure)}
            >
              mở thủ tục ↗
            </button>`
        : nothing
    }
  </p>`
}

/** What the table shows: forms that nobody has changed are those of the system. */
export const shownTemplates = (): FormTemplate[] => {
  const stored = new Set(templates.map(({ code }) => code))
  const others = DEFAULT_FORM_TEMPLATES.filter(({ code }) => !stored.has(code))
  return [...templates, ...others.map((one) => ({ ...one, id: `default_${one.code}` }))].sort((one, other) =>
    one.code < other.code ? -1 : 1,
  )
}

publish({
  formTemplates: templates,
  loadFormTemplates,
  getTemplateField,
  getTemplateIndicatorColumns,
  getFormTemplateCode,
  _bcMa: formCodeLines,
  _bmMa: formCodes,
  _bmHaiDong: formCodeMarkup,
  _bmThuoc: formNote,
})
