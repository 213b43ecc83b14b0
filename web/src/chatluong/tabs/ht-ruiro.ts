// Risks and opportunities.
import '#src/chatluong/risks'
import { registerTab } from '#src/chatluong/registers'

export const { view, open } = registerTab('QlclRisk', 'rrPane')
