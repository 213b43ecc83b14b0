// Cells of other days that were typed and never stored: the page was closed before the save, or on a dead network right after it.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { redraw } from '#components/screens'
import { auth } from '#utils/server/backend'
import { showDay } from '#utils/dates'
import { modules } from '#utils/modules'
import { dayTables, typedDays } from '#utils/offline/typed-days'
import { processing } from './processing-state'

let days: { day: string; titles: string[] }[] = []
let lookedFor = ''

async function look(factory: string, shown: string) {
  const found = new Map<string, string[]>()
  for (const { table, factory: of, day } of await typedDays(auth.currentUser?.uid ?? ''))
    if (of === factory && day !== shown) found.set(day, [...(found.get(day) ?? []), dayTables[table]!])
  if (factory !== modules.currentFactory || shown !== processing.date) return // of another day meanwhile
  days = [...found].map(([day, titles]) => ({ day, titles })).sort((a, b) => (a.day < b.day ? 1 : -1))
  redraw()
}

/** Above the tables of the day in view: nobody would look for them on a day that is over. */
export function typedElsewhere(open: (day: string) => unknown) {
  const factory = modules.currentFactory ?? ''
  const now = `${factory}|${processing.date}`
  if (now !== lookedFor) {
    lookedFor = now
    days = []
    void look(factory, processing.date).catch((error: unknown) => console.warn('[typed]', error))
  }
  return days.length
    ? html`<div class="alert alert-warning py-2" role="status">
        Có số bạn đã nhập mà chưa lưu lên máy chủ:
        ${days.map(({ day, titles }) =>
          button(html`${titles.join(', ')} ngày ${showDay(day)}`, () => open(day), { look: 'btn btn-link py-0' }),
        )}
        Mở ngày đó rồi bấm Lưu.
      </div>`
    : nothing
}
