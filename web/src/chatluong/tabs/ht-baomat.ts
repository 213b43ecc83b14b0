// Commitments to confidentiality.
import '#src/chatluong/registers/commitments/commitments'
import { registerTab } from '#src/chatluong/register-frame/registers'

export const { view, open } = registerTab('QlclBaoMat', 'bmPane')
