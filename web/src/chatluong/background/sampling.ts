// The sampling plan and the quantities of samples: books, sheets and verdicts ask for them.
import '#src/chatluong/sampling/sampling-plan'
import '#src/chatluong/sampling/sampling-quantities'
import '#src/chatluong/sampling/sampling-records'
import '#src/chatluong/sampling/sampling-repair'
import { later, publish } from '#utils/modules'

publish(later(() => import('#src/chatluong/sampling/sampling-upkeep'), 'debugLotPhase'))
