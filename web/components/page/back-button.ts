// The phone's Back closes what lies above the page (a form, a photo, a menu) instead of leaving the page with all that
// was typed: `const release = onBack(close)`, and `release()` when it closes in any way.

interface Watcher extends EventTarget {
  destroy: () => void
}
const layers: (() => unknown)[] = []
let watcher: Watcher | undefined

/** The keyboard's Esc is a matter of each layer; a browser that cannot be asked goes back as ever. */
function watch() {
  const { CloseWatcher: Watch } = globalThis as { CloseWatcher?: new () => Watcher }
  if (!Watch || watcher || !layers.length || !globalThis.matchMedia?.('(pointer: coarse)').matches) return
  watcher = new Watch()
  watcher.addEventListener('close', () => {
    watcher = undefined // each serves one press
    layers.at(-1)?.()
    watch()
  })
}

/** For browsers that cannot be asked, and for the mouse's own button: closes the uppermost layer; false where none lies there. */
export function closeLayer() {
  const top = layers.at(-1)
  void top?.()
  return !!top
}

export function onBack(leave: () => unknown) {
  const layer = () => leave()
  layers.push(layer)
  watch()
  return () => {
    const at = layers.indexOf(layer)
    if (at >= 0) layers.splice(at, 1)
    if (layers.length) return
    watcher?.destroy()
    watcher = undefined
  }
}
