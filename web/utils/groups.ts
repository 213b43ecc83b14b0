// Things that share a key, together. They are added one by one, so that long lists can be gone through in slices.

/** What `keyOf` gives no key is left out. */
export function groupsBy<One>(keyOf: (one: One) => string | undefined) {
  const groups = new Map<string, One[]>()
  return {
    groups,
    add: (one: One) => {
      const key = keyOf(one)
      const same = key && groups.get(key)
      if (same) same.push(one)
      else if (key) groups.set(key, [one])
    },
  }
}
