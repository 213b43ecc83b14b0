// The list of watched software as people type it.

/** One keyword a line; empty lines and notes are left out. */
export const keywordLines = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line && !line.startsWith('#'))

/** What somebody made of the list that he saw, on top of what others have stored meanwhile. */
export function mergedList(seen: readonly string[], wanted: readonly string[], stored: readonly string[]) {
  const others = stored.filter((one) => !seen.includes(one) && !wanted.includes(one))
  const kept = wanted.filter((one) => !seen.includes(one) || stored.includes(one))
  return [...kept, ...others]
}
