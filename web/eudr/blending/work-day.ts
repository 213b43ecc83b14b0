// The day whose tanks the board shows.
import { followCurrent, today } from '#utils/dates'

const follow = followCurrent(today)

/** Empty: all days. */
export let workDate = ''
export function setWorkDate(day: string) {
  follow(day) // chosen today, yesterday stays
  workDate = day
}

/** No day becomes today, and a board that stayed open over night goes on with the new day. True: it changed. */
export function followWorkDate() {
  const before = workDate
  workDate = follow(workDate || today())
  return workDate !== before
}
