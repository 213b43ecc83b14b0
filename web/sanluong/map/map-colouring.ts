// What colours the lots of the map: a fill layer, a theme or the weather, one at a time.
import { redraw } from '#components/screens'
import { SanluongMap } from './lot-map'

export interface Colouring {
  /** "status", "alert", "nangsuat", "weather", or the value of a theme. */
  name: string
  draw: () => unknown
  /** Takes off what it laid on the map beside the colours. */
  end?: () => unknown
}

let now: Colouring = { name: 'status', draw: () => SanluongMap.setColorMode('status') }

export const currentColouring = () => now

/** Takes the place of what coloured the lots before. */
export function colourLots(next: Colouring) {
  now.end?.()
  now = next
  SanluongMap.setPopupExtra(null)
  SanluongMap.setNhanLo(null)
  redraw()
  return next.draw()
}

/** For a layer that came late: somebody had chosen another one meanwhile. */
export function giveBack(late: Colouring) {
  if (now === late) return
  SanluongMap.setPopupExtra(null)
  void now.draw()
}
