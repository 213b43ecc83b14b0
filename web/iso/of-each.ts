// What is made of each record of a long list, once: the text in which a search looks, the month under which it stands.
// Thousands that have just come would hold up the first letter or press that needs it: it is made in slices before.
//
//   const texts = ofEach((lot: Lot) => foldAll([lot.code, lot.name]))
//   if (typed('search') && !texts.ready(lots, redraw)) return skeleton('Đang tìm…')
//   lots.filter((lot) => texts.of(lot).includes(search))
import { mapInSlices } from '#utils/page/slices'

/** So many are made at once without anybody noticing. */
const MAX_IN_ONE_GO = 200

/** A changed record is another object, as listeners give it. */
export function ofEach<Row extends object>(make: (row: Row) => string) {
  const known = new WeakMap<Row, string>()
  let making: Promise<void> | undefined
  function of(row: Row) {
    let made = known.get(row)
    if (made === undefined) known.set(row, (made = make(row)))
    return made
  }
  return {
    of,
    /** Can all of these be asked without keeping the person waiting? `then` is called when they can. */
    ready(rows: readonly Row[], then: () => void) {
      const late = rows.filter((row) => !known.has(row))
      if (late.length <= MAX_IN_ONE_GO) return true
      making ??= mapInSlices(late, of).then(() => {
        making = undefined
        then()
      })
      return false
    },
  }
}
