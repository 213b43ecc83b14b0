// Reviews by the management.
import '#src/chatluong/reviews'
import { registerTab } from '#src/chatluong/registers'

export const { view, open } = registerTab('QlclXemXet', 'xxPane')
