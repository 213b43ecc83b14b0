// The sampling plan and the quantities of samples: books, sheets and verdicts ask for them.
import '#src/chatluong/sampling/plan'
import '#src/chatluong/sampling/quantities'
import '#src/chatluong/sampling/records'
import '#src/chatluong/sampling/repair'
import { later, publish } from '#utils/modules'

publish(later(() => import('#src/chatluong/sampling/upkeep'), 'debugLotPhase'))
