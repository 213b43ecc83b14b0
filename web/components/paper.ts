// Is the page being printed? `paper.matches` in a view: a list that is drawn in parts stands whole on paper. What holds a
// table of many columns is printed on lying sheets.
import { drawNow, redraw } from './screens'

/** Columns that an upright sheet holds in letters that can be read, and a lying one in the usual ones. */
const [UPRIGHT, LYING] = [9, 16]
const columnsOf = (table: HTMLTableElement) =>
  !table.closest('[hidden]') && table.offsetWidth // else it stands in a tab behind
    ? Math.max(
        ...[...table.rows].slice(0, 3).map(({ cells }) => [...cells].reduce((sum, { colSpan }) => sum + colSpan, 0)),
      )
    : 0

function lay() {
  const most = Math.max(
    0,
    ...[...document.querySelectorAll<HTMLTableElement>('#page :is(.k-table, .k-sheet)')].map(columnsOf),
  )
  // By its whole name: the build keeps only the rules of attributes that it finds written so.
  if (paper.matches && most > UPRIGHT) document.body.setAttribute('data-lying', most > LYING ? 'dense' : '')
  else document.body.removeAttribute('data-lying')
}

export const paper = { matches: false }

function turn(matches: boolean) {
  paper.matches = matches
  // What the printer takes must stand there before it looks.
  if (matches) drawNow()
  else redraw()
  lay()
}
globalThis.addEventListener?.('beforeprint', () => turn(true))
globalThis.addEventListener?.('afterprint', () => turn(false))
