// Is the page being printed? `paper.matches` in a view: a list that is drawn in parts stands whole on paper. What holds a
// table of many columns is printed on lying sheets.
import { drawNow, redraw } from './screens'

/** Columns that an upright sheet holds in letters that can be read, and a lying one in the usual ones. */
const [UPRIGHT, LYING] = [9, 16]
const columnsOf = (table: HTMLTableElement) =>
  Math.max(
    0,
    ...[...table.rows].slice(0, 3).map(({ cells }) => [...cells].reduce((sum, { colSpan }) => sum + colSpan, 0)),
  )

function lay(matches: boolean) {
  for (const part of document.querySelectorAll<HTMLElement>('main:not([hidden])')) {
    const most = Math.max(0, ...[...part.querySelectorAll<HTMLTableElement>('.k-table, .k-sheet')].map(columnsOf))
    if (matches && most > UPRIGHT) part.dataset.lying = most > LYING ? 'dense' : ''
    else delete part.dataset.lying
  }
}

export const paper = { matches: false }

function turn(matches: boolean) {
  paper.matches = matches
  // What the printer takes must stand there before it looks.
  if (matches) drawNow()
  else redraw()
  lay(matches)
}
globalThis.addEventListener?.('beforeprint', () => turn(true))
globalThis.addEventListener?.('afterprint', () => turn(false))
