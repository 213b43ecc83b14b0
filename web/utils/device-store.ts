// The device's key-value store. A browser may refuse it (private windows, full disk): then keys count as absent.

export function deviceText(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

/** False when the device did not keep it. `undefined` removes the key. */
export function keepOnDevice(key: string, value: unknown): boolean {
  try {
    if (value === undefined) localStorage.removeItem(key)
    else localStorage.setItem(key, typeof value === 'string' ? value : JSON.stringify(value))
    return true
  } catch {
    return false
  }
}

/** What was kept as JSON; undefined for an absent or broken copy. */
export function deviceValue<Value>(key: string): Value | undefined {
  try {
    return JSON.parse(deviceText(key) ?? '') as Value
  } catch {
    return undefined
  }
}
