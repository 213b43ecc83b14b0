// What is reckoned over long lists, until one of them has other rows: screens are drawn far more often than lists change.

/** Asked at every drawing for each row of lists of thousands. */
function differ(rows: readonly unknown[], before: readonly unknown[] | undefined) {
  if (rows.length !== before?.length) return true
  for (let at = 0; at < rows.length; at++) if (rows[at] !== before[at]) return true
  return false
}

/** `by` says what else the answer goes by: the day, the person. A changed row is another object, as listeners give it. */
export function reckoned<Made>(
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
