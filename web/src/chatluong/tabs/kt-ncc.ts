// External providers.
import '#src/chatluong/suppliers'
import { registerTab } from '#src/chatluong/registers'

export const { view, open } = registerTab('QlclNCC', 'nccPane')
