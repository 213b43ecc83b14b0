// Risks and opportunities.
import { QlclRisk } from '#src/chatluong/registers/risks/risks'
import { registerTab } from '#src/chatluong/register-frame/registers'

/**
 * Exports the view and open that registerTab makes from QlclRisk.
 */
export const { view, open } = registerTab(QlclRisk, 'rrPane')
