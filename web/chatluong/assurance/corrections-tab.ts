// Corrective actions.
import './correction-form'
import { renderCARTab } from './correction-list'
import { assurancePart } from './assurance-tab'

/**
 * Ties the pane that renderCARTab fills to its tab.
 */
export const { view, open } = assurancePart('carPane', renderCARTab)
