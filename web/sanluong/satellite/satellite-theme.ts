// A theme of the lot map that ends when another layer colours the lots.
import type { LotMap } from '#sanluong/map/map-layers'

/** Once for each map: the map's own operations get ears. */
export function endingTheme(map: LotMap) {
  const { setTheme, setColorMode } = map
  const own = {
    /** Ours is the theme that the map shows. */
    active: false,
    apply(...theme: Parameters<LotMap['setTheme']>) {
      own.active = true
      setTheme(...theme)
    },
  }
  map.setTheme = (...theme) => {
    own.active = false
    setTheme(...theme)
  }
  map.setColorMode = (...mode) => {
    own.active = false
    setColorMode(...mode)
  }
  return own
}
