// Which rows of a table are still the same ones: lists are computed and read anew all the time, and their rows are other
// objects then. What says the same as the row that stood in its place takes that one's elements, and the browser has no work.

/** Deeper than records are; what refers to itself ends there. */
const MAX_DEPTH = 5

const isPlain = (value: object) => Array.isArray(value) || Object.getPrototypeOf(value) === Object.prototype

function saysTheSame(one: unknown, other: unknown, depth = MAX_DEPTH): boolean {
  if (Object.is(one, other)) return true
  if (!depth || typeof one !== 'object' || typeof other !== 'object' || !one || !other) return false
  if (!isPlain(one) || !isPlain(other)) {
    const value = one.valueOf() // days and times
    return typeof value !== 'object' && value === other.valueOf()
  }
  const names = Object.keys(one)
  return (
    names.length === Object.keys(other).length &&
    names.every((name) => saysTheSame(one[name as keyof object], other[name as keyof object], depth - 1))
  )
}

/** For one table: given the rows that it draws now, answers the key of each. No two rows ever have the same one. */
export function steadyRows() {
  let before: readonly unknown[] = []
  const keys = new WeakMap<object, object>()
  const keyOf = (row: unknown) => (typeof row === 'object' && row && keys.get(row)) || row
  return (rows: readonly unknown[]) => {
    const now = new Set(rows)
    rows.forEach((row, place) => {
      const last = before[place]
      if (row === last || now.has(last) || typeof row !== 'object' || typeof last !== 'object' || !row || !last) return
      if (keys.has(row) || !saysTheSame(row, last)) return
      keys.set(row, keyOf(last) as object)
      keys.set(last, {}) // it may come back
    })
    before = rows
    return keyOf
  }
}
