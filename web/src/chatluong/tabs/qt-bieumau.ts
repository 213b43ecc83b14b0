// Controlled forms: what is printed on them.
import { templatesView } from '#src/chatluong/catalogs/catalog-templates'
import { loadFormTemplates } from '#src/chatluong/frame/form-templates'

export const open = loadFormTemplates
export const view = templatesView
