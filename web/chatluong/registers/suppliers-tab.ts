// External providers.
import { QlclNCC } from '#chatluong/registers/suppliers/suppliers'
import { registerTab } from '#chatluong/register-frame/registers'

/**
 * Ties the supplier register to its pane as a tab.
 */
export const { view, open, prepare } = registerTab(QlclNCC, 'nccPane')
