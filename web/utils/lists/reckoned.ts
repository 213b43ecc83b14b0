// What is reckoned over long lists, until one of them has other rows: screens are drawn far more often than lists change.
import { breathe, SLICE_MS } from '#utils/page/slices'

/** Asked at every drawing for each row of lists of thousands. */
function differ(rows: readonly unknown[], before: readonly unknown[] | undefined) {
  if (rows.length !== before?.length) return true
  for (let at = 0; at < rows.length; at++) if (rows[at] !== before[at]) return true
  return false
}

/** `by` says what else the answer goes by: the day, the person. A changed row is another object, as listeners give it. */
export function cachedResult<Made>(
  lists: readonly (readonly unknown[])[],
  by: () => readonly unknown[],
  reckon: () => Made,
): () => Made {
  let kept: { made: Made; from: readonly (readonly unknown[])[] } | undefined
  return () => {
    const now = [by(), ...lists]
    if (!kept || now.some((rows, at) => differ(rows, kept!.from[at])))
      kept = { made: reckon(), from: now.map((rows) => [...rows]) }
    return kept.made
  }
}

/**
 * The same where it may take long: it stops at each `yield` when a slice is full, and calls `ready` in the end. Until then it
 * answers what it had before, at first nothing. What fits into one slice is there at once.
 */
export function cachedResultInTurns<Made>(
  lists: readonly (readonly unknown[])[],
  by: () => readonly unknown[],
  reckon: () => Generator<void, Made>,
  ready: () => void,
): () => Made | undefined {
  let made: Made | undefined
  let runs: Promise<void> | undefined
  async function goOn(steps: Generator<void, Made>) {
    try {
      do await breathe()
      while (!slice(steps))
    } finally {
      runs = undefined
    }
    ready()
  }
  function slice(steps: Generator<void, Made>) {
    const end = performance.now() + SLICE_MS
    do {
      const step = steps.next()
      if (!step.done) continue
      made = step.value
      return true
    } while (performance.now() < end)
    return false
  }
  const begin = cachedResult(lists, by, () => {
    const steps = reckon()
    if (!slice(steps)) runs = goOn(steps)
  })
  return () => {
    if (!runs) begin() // what changes meanwhile is found by the drawing that follows
    return made
  }
}
