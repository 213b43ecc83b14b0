// Lists with their copies on the device, rights, exports and rounding: every tab stands on them.
import '#chatluong/frame/libraries'
import '#chatluong/frame/rights'
import '#chatluong/register-frame/registers'
import '#chatluong/sheets/round'
import { syncLocalToFirestore } from '#chatluong/frame/lists'

addEventListener(
  'online',
  () => void syncLocalToFirestore().catch((error: unknown) => console.error('[offline]', error)),
)
