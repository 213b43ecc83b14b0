// On phones each row of a table of class `tbl` stands as a card: its cells say the heads of their columns.
import { uprightScreen } from '#components/page/narrow'
import { onDrawn } from '#components/page/drawing'

function label(table: HTMLTableElement) {
  const heads = [...table.querySelectorAll('thead th')].map((head) => head.textContent!.trim())
  if (!heads.length) return
  for (const row of table.querySelectorAll('tbody > tr')) {
    let column = 0
    for (const cell of row.querySelectorAll<HTMLTableCellElement>(':scope > td')) {
      const head = heads[column]
      if (head && !cell.hasAttribute('data-label')) cell.setAttribute('data-label', head)
      column += cell.colSpan || 1
    }
  }
}
/** Those that can be seen: a hidden tab gets its labels when it is shown again. */
export const labelTables = () =>
  document.querySelectorAll<HTMLTableElement>('table.tbl').forEach((table) => {
    if (!table.closest('[hidden]')) label(table)
  })

/** Once per frame, however much changes. */
export function watchTables() {
  let planned = false
  const plan = () => {
    if (planned || !uprightScreen.matches) return // a desk shows no labels
    planned = true
    requestAnimationFrame(() => {
      planned = false
      labelTables()
    })
  }
  plan()
  onDrawn(plan) // also when somebody turns a tablet
  new MutationObserver(plan).observe(document.body, { childList: true, subtree: true })
}
