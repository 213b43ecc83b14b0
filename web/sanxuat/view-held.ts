// Entry tables are stored from what is on the screen, once more after the server has told what others entered; so are lots
// packed. Until then the page keeps its day and its factory: another one has rows and lots of its own.
let held: Promise<unknown> | undefined

/** Runs what stores the table or packs the lots in view. */
export function holdView<Result>(save: () => Promise<Result>): Promise<Result> {
  const mine = save()
  const end: Promise<unknown> = Promise.allSettled([held, mine]).then(() => {
    if (held === end) held = undefined
  })
  held = end
  return mine
}

/** To be waited for before another day or factory comes into view; undefined while nothing is being stored. */
export const viewHeld = () => held
