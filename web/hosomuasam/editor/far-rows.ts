// In a long table with fields, those far from the screen are not laid out or painted: a browser goes through all that it shows
// at every key, half a second for two hundred lines on a phone. Each row keeps its height, and its fields what they hold.
import { afterFrame } from '#utils/page/idle'
import { onPaper } from '#components/print/paper'

/** How far above and below the screen the fields stand. */
const AROUND = '600px 0px'

const FAR = 'k-far'

/** `const stands = farRows()` for the table, `<tr ${ref(stands)}>` for its rows. `near` hears of each row that stands again. */
export function farRows(near?: (row: HTMLElement) => void): (row: Element | undefined) => void {
  if (typeof IntersectionObserver !== 'function') return () => {}
  const leaving = new Set<HTMLElement>()
  /** Their heights first: one layout for all. */
  function putAway() {
    const rows = [...leaving].filter((row) => !row.contains(document.activeElement))
    leaving.clear()
    const heights = rows.map((row) => row.getBoundingClientRect().height)
    for (const [at, row] of rows.entries()) {
      if (!heights[at]) continue // the whole table is hidden
      row.style.height = `${heights[at]}px`
      row.classList.add(FAR)
    }
  }
  const observer = new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) {
        const row = target as HTMLElement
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
  return (row) => row && observer.observe(row)
}

/** On paper all of them stand. */
export const isFar = (row: Element) => !onPaper.matches && row.classList.contains(FAR)

/** Before a field is scrolled to or given the focus. */
export function standNear(field: Element) {
  const row = field.closest<HTMLElement>(`.${FAR}`)
  row?.classList.remove(FAR)
  row?.style.removeProperty('height')
  return !!row
}
