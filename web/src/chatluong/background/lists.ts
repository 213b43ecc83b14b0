// Lists with their copies on the device, rights, exports and rounding: every tab stands on them.
import '#chatluong/frame/libraries'
import '#chatluong/frame/rights'
import '#chatluong/register-frame/registers'
import '#chatluong/sheets/round'
import { _cacheHydrate } from '#chatluong/frame/device'
import { syncLocalToFirestore } from '#chatluong/frame/lists'

void _cacheHydrate()
addEventListener(
  'online',
  () => void syncLocalToFirestore().catch((error: unknown) => console.error('[offline]', error)),
)
