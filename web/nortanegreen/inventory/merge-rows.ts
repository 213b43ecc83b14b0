// Two people in one list of rows that have no id: each row is known by how it stood when the form showed it.

/** What stands there now, with the rows taken out and brought in that this person removed, added or changed. */
export function mergeRows<Row>(shown: readonly Row[], mine: readonly Row[], now: readonly Row[]): Row[] {
  const keys = (rows: readonly Row[]) => rows.map((row) => JSON.stringify(row))
  const [before, after] = [keys(shown), keys(mine)]
  if (keys(now).join() === before.join()) return [...mine]
  const less = (from: string[], taken: string[]) => {
    const left = [...taken]
    return from.filter((key) => !left.includes(key) || (left.splice(left.indexOf(key), 1), false))
  }
  const [removed, added] = [less(before, after), less(after, before)]
  return [...less(keys(now), removed), ...added].map((key) => JSON.parse(key) as Row)
}
