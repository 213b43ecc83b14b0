// Lists with their copies on the device, rights, exports and rounding: every tab stands on them.
import '#chatluong/frame/libraries'
import '#chatluong/frame/rights'
import '#chatluong/register-frame/registers'
import '#chatluong/sheets/round'
import { readMissed, syncLocalToFirestore } from '#chatluong/frame/lists'

addEventListener(
  'online',
  () =>
    void syncLocalToFirestore()
      .then(() => readMissed())
      .catch((error: unknown) => console.error('[offline]', error)),
)
