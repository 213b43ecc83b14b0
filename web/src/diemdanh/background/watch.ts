// Whoever opens the GPS tab brings its map and lists; nobody else loads them.
import { nothing } from 'lit-html'
import { failure, redraw, skeleton } from '#components/screens'
import { addCard, whenOpened } from '#diemdanh/page'
import { breathe } from '#utils/page/slices'

let tab: typeof import('#diemdanh/watch/tab') | undefined
let failed = false

async function open() {
  try {
    failed = false
    // Imported once and kept. After a failure `tab` is still undefined, so the retry imports
    // again.
    tab ??= await import('#diemdanh/watch/tab')
    await breathe()
  } catch (error) {
    // Drawn first, so the card offers the retry; the error then still goes to the caller.
    failed = true
    redraw()
    throw error
  }
  void tab.initGpsTracking()
  tab.subscribeRealtimeGps()
}

addCard('gpsTracking', 0, 'gpsOpening', () => {
  if (tab) return nothing
  return failed ? failure('Không tải được bản đồ.', 'Kiểm tra mạng rồi thử lại.', () => void open()) : skeleton()
})
whenOpened(['gpsTracking'], open)
// Before the module has been loaded, `tab` is undefined and there is nothing to unsubscribe.
whenOpened(['checkin', 'patrol', 'enrollment', 'review', 'report'], () => tab?.unsubscribeRealtimeGps())
