// What belongs together: things that share a key, added one by one, so that long lists can be gone through in slices; and
// numbers that follow each other.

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

/** Numbers that follow each other; one that comes twice begins anew: 5, 5, 6 are 5 and 5–6. */
export function runsOf(numbers: readonly number[]): [from: number, to: number][] {
  const runs: [number, number][] = []
  for (const number of [...numbers].sort((a, b) => a - b)) {
    const last = runs.at(-1)
    if (last && number === last[1] + 1) last[1] = number
    else runs.push([number, number])
  }
  return runs
}
