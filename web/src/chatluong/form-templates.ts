// The labels and document codes of the laboratory's controlled forms, for everything that is printed or exported.
import { FORM_TEMPLATES, type FormTemplate } from '#records/form-templates'
import { publish } from '#utils/modules'
import { codeOf, columnsOf, DEFAULT_FORM_TEMPLATES, fieldOf } from './core/form-templates'
import { labList } from './lists'

export const templateList = labList<FormTemplate>(FORM_TEMPLATES, { order: 'code', ascending: true })
const templates = templateList.rows

/** The device's copy is enough for printing; the server's follows. */
export async function loadFormTemplates() {
  await templateList.load()
}

export const getTemplateField = (code: string, field: string) => fieldOf(templates, code, field)
export const getTemplateIndicatorColumns = (code: string) => columnsOf(templates, code)
export const getFormTemplateCode = (code: string) => codeOf(templates, code)
/** Appendix and document code, a line each, for the head of a report. */
export const _bcMa = (code: string, appendix = '') =>
  [getTemplateField(code, 'appendixLabel') || appendix, getFormTemplateCode(code)].filter(Boolean)

/** What the table shows: forms that nobody has changed are those of the system. */
export const shownTemplates = (): FormTemplate[] => {
  const stored = new Set(templates.map(({ code }) => code))
  const others = DEFAULT_FORM_TEMPLATES.filter(({ code }) => !stored.has(code))
  return [...templates, ...others.map((one) => ({ ...one, id: `default_${one.code}` }))].sort((one, other) =>
    one.code < other.code ? -1 : 1,
  )
}

const names = {
  formTemplates: templates,
  loadFormTemplates,
  getTemplateField,
  getTemplateIndicatorColumns,
  getFormTemplateCode,
  _bcMa,
}
publish(names)
type Names = typeof names
declare module '#utils/modules' {
  interface Modules extends Names {}
}
