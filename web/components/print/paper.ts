// Is the page being printed? `onPaper.matches` in a view: a list that is drawn in parts stands whole on paper.
import { drawNow, redraw } from '#components/screens'

export const onPaper = { matches: false }

/** The first of many names; on paper all of them, for nobody can ask it for the others. */
export const shortNameList = (names: readonly string[], most: number) =>
  onPaper.matches || names.length <= most ? names.join(', ') : `${names.slice(0, most).join(', ')}…`

function turn(matches: boolean) {
  onPaper.matches = matches
  // What the printer takes must stand there before it looks.
  if (matches) drawNow()
  else redraw()
}
globalThis.addEventListener?.('beforeprint', () => turn(true))
globalThis.addEventListener?.('afterprint', () => turn(false))
