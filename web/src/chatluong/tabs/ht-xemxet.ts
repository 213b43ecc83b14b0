// Reviews by the management.
import { QlclXemXet } from '#src/chatluong/registers/reviews/reviews'
import { registerTab } from '#src/chatluong/register-frame/registers'

/**
 * Hands QlclXemXet to registerTab and exports the resulting view and open.
 */
export const { view, open } = registerTab(QlclXemXet, 'xxPane')
