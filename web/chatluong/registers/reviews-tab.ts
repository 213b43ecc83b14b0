// Reviews by the management.
import { QlclXemXet } from '#chatluong/registers/reviews/reviews'
import { registerTab } from '#chatluong/register-frame/registers'

/**
 * The pane's id must be the one that the register itself names.
 */
export const { view, open, prepare } = registerTab(QlclXemXet, 'xxPane')
