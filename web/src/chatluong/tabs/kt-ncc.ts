// External providers.
import { QlclNCC } from '#src/chatluong/registers/suppliers/suppliers'
import { registerTab } from '#src/chatluong/register-frame/registers'

/**
 * Exports the tab that registerTab builds around QlclNCC.
 */
export const { view, open } = registerTab(QlclNCC, 'nccPane')
