// Stability of the measuring equipment.
import { QlclOnDinh } from '#chatluong/registers/stability/stability'
import { registerTab } from '#chatluong/register-frame/registers'

export const { view, open, prepare } = registerTab(QlclOnDinh, 'odPane', true)
