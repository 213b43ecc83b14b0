// Lists that are read when they are opened: who comes back to their page after a while finds what colleagues did meanwhile.
import { networkIsAway } from '#utils/network'

/** A shorter look at something else changes little, ms. */
const AWAY_MS = 60_000

/** Without a network nothing is read: what is shown stays. */
export function whenPageReturns(read: () => unknown) {
  let left = 0
  globalThis.document?.addEventListener('visibilitychange', () => {
    if (document.hidden) left = Date.now()
    else if (Date.now() - left > AWAY_MS && !networkIsAway()) void read()
  })
}
