// What could not be read is read again when the network returns.
import { doubtNetwork, whenNetworkReturns } from '#utils/network'

/** What could not be read, and is in front: `data-again` is the button, or stands around it. True when there was any. */
function readAgain() {
  const buttons = [...document.querySelectorAll<HTMLElement>('button[data-again], [data-again] button')]
  const shown = buttons.filter((button) => !button.closest('[hidden], .d-none'))
  for (const button of shown) button.click()
  return shown.length > 0
}
whenNetworkReturns(readAgain)

/** Longer than a good network needs, and how long a slow one may then take to answer, ms. */
const [LONG, SLOW] = [5000, 20_000]
let doubt: ReturnType<typeof setTimeout> | undefined
/** Behind what still loads, or has failed, may be a dead network: the page says so, and reads again when it returns. */
export function doubtSoon() {
  doubt ??= setTimeout(() => {
    doubt = undefined
    if (globalThis.document?.querySelector('.placeholder-glow, [data-again]')) void doubtNetwork(SLOW).then(tryOnce)
  }, LONG)
}

const TRIED = 'readAgain'
const GAP_MS = 600_000
/** The network is there: it was away for a moment, or what failed would do so for ever, and some of it loads the page anew. */
function tryOnce(isThere: boolean) {
  if (!isThere || Date.now() - Number(sessionStorage.getItem(TRIED)) < GAP_MS) return
  if (readAgain()) sessionStorage.setItem(TRIED, String(Date.now()))
}
