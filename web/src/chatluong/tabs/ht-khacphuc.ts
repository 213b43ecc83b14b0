// Corrective actions.
import '#src/chatluong/assurance/correction-form'
import { renderCARTab } from '#src/chatluong/assurance/correction-list'
import { assurancePart } from '#src/chatluong/assurance/assurance-tab'

/**
 * Makes a tab of renderCARTab; the correction form is imported only for its side effects.
 */
export const { view, open } = assurancePart('carPane', renderCARTab)
