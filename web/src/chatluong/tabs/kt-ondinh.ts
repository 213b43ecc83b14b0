// Stability of the measuring equipment.
import '#src/chatluong/stability'
import { registerTab } from '#src/chatluong/registers'

export const { view, open } = registerTab('QlclOnDinh', 'odPane', true)
