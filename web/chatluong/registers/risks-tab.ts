// Risks and opportunities.
import { QlclRisk } from '#chatluong/registers/risks/risks'
import { registerTab } from '#chatluong/register-frame/registers'

/**
 * Registers QlclRisk as the tab of 'rrPane' and exports the result.
 */
export const { view, open, prepare } = registerTab(QlclRisk, 'rrPane')
