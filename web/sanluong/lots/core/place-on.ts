// Which of a lot's former places was its place on a day.
import type { FormerPlaces } from '#records/lots'
import { byText } from '#utils/text'

/** Undefined: it had gone from all of them by then. */
export const placeOn = (places: FormerPlaces['noi'], day: string) =>
  [...places].sort(byText(({ den }) => den)).find(({ den }) => den >= day)
