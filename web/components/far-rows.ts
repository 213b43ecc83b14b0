// In a long table with fields, those far from the screen are not laid out or painted: a browser goes through all that it shows
// at every key, half a second for two hundred lines on a phone. Each row keeps its height, and its fields what they hold.
import { afterFrame } from '#utils/idle'
import { paper } from './paper'

/** How far above and below the screen the fields stand. */
const AROUND = '600px 0px'

const FAR = 'k-far'

/**
 * `const stands = farRows()` for the table, `<tr ${ref(stands)}>` for its rows. `near` hears of each row that stands again.
 * `comesFar`: the usual height of a row that is drawn far from the screen: it waits there until it comes nearer.
 */
export function farRows<Row extends HTMLElement>(
  near?: (row: Row) => void,
  comesFar?: (row: Row) => string | undefined,
): (row: Element | undefined) => void {
  if (typeof IntersectionObserver !== 'function') return () => {}
  const leaving = new Set<Row>()
  /** Their heights first: one layout for all. */
  function putAway() {
    const rows = [...leaving].filter((row) => !row.contains(document.activeElement))
    leaving.clear()
    const heights = rows.map((row) => row.getBoundingClientRect().height)
    for (const [at, row] of rows.entries()) {
      if (heights[at]) leave(row, `${heights[at]}px`) // else the whole table is hidden
    }
  }
  const observer = new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) {
        const row = target as Row
        if (!isIntersecting) {
          if (!leaving.size) afterFrame(putAway) // what has just been drawn may still grow with its text
          leaving.add(row)
          continue
        }
        leaving.delete(row)
        if (standNear(row)) near?.(row)
      }
    },
    { rootMargin: AROUND },
  )
  return (row) => {
    if (!row) return
    const height = row.isConnected ? undefined : comesFar?.(row as Row)
    if (height) leave(row as Row, height)
    observer.observe(row)
  }
}
function leave(row: HTMLElement, height: string) {
  row.style.height = height
  row.classList.add(FAR)
}

/** On paper all of them stand. */
export const isFar = (row: Element) => !paper.matches && row.classList.contains(FAR)

/** Before a field is scrolled to or given the focus. */
export function standNear(field: Element) {
  const row = field.closest<HTMLElement>(`.${FAR}`)
  row?.classList.remove(FAR)
  row?.style.removeProperty('height')
  return !!row
}
