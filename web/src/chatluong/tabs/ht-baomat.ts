// Commitments to confidentiality.
import '#src/chatluong/commitments'
import { registerTab } from '#src/chatluong/registers'

export const { view, open } = registerTab('QlclBaoMat', 'bmPane')
