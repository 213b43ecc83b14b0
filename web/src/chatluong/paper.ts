// What stands on all printed forms of the laboratory.
import { escapeHtml } from '#utils/html'
import { publish } from '#utils/modules'
import { settings } from '#utils/settings'

export const department = 'PHÒNG QUẢN LÝ CHẤT LƯỢNG'

/** Company and department, as markup for the top left of a form. */
export const _COHDR = () => `${escapeHtml(settings.companyName.toUpperCase())}<br>${department}`

publish({ _COHDR })
