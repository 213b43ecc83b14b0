// Who has no task in the laboratory only reads there: known before the first tab is drawn. `background/watching` says why.
import { me } from '#utils/me'
import { publish } from '#utils/modules'

let watching = false

/** Asks anew: rights change while a page is open. */
export function watchOnly() {
  // Without an answer of the server nobody knows: then nothing is taken away.
  const now = me.sees('staff') && !me.sees('laboratory.work')
  if (now === watching || (now && !me.writes)) return watching
  watching = now
  publish({ __RO_ACTIVE__: now })
  return watching
}
