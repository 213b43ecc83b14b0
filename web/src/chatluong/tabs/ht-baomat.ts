// Commitments to confidentiality.
import { QlclBaoMat } from '#src/chatluong/registers/commitments/commitments'
import { registerTab } from '#src/chatluong/register-frame/registers'

/**
 * Turns the register QlclBaoMat into a tab and exports its view and open.
 */
export const { view, open } = registerTab(QlclBaoMat, 'bmPane')
