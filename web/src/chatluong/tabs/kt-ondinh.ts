// Stability of the measuring equipment.
import { QlclOnDinh } from '#src/chatluong/registers/stability/stability'
import { registerTab } from '#src/chatluong/register-frame/registers'

export const { view, open } = registerTab(QlclOnDinh, 'odPane', true)
