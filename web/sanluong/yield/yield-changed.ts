// Word that yield figures which were kept are old.
const listeners = new Set<() => void>()
/** Whoever keeps figures of the server forgets them when the cycle start changes, or the server has computed anew. */
export const onYieldChanged = (listener: () => void) => {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
export const yieldChanged = () => listeners.forEach((listener) => listener())
