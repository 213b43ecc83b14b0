// Controlled forms: what is printed on them.
import { templatesView } from '#src/chatluong/catalogs/templates'
import { loadFormTemplates } from '#src/chatluong/form-templates'

export const open = loadFormTemplates
export const view = templatesView
