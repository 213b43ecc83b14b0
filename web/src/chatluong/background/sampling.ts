// The sampling plan and the quantities of samples: books, sheets and verdicts ask for them.
import '#chatluong/sampling/sampling-plan'
import '#chatluong/sampling/sampling-quantities'
import '#chatluong/sampling/sampling-records'
import '#chatluong/sampling/sampling-repair'
import { later, publish } from '#utils/modules'

publish(later(() => import('#chatluong/sampling/sampling-upkeep'), 'debugLotPhase'))
