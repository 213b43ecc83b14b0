// Commitments to confidentiality.
import { QlclBaoMat } from '#chatluong/registers/commitments/commitments'
import { registerTab } from '#chatluong/register-frame/registers'

/**
 * Offers the register of confidentiality commitments as a tab in `bmPane`.
 */
export const { view, open, prepare } = registerTab(QlclBaoMat, 'bmPane')
