// Controlled forms: what is printed on them.
import { templatesView } from './catalog-templates'
import { loadFormTemplates } from '#chatluong/frame/form-templates'

export const open = loadFormTemplates
export const view = templatesView
