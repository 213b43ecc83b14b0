// A page stays open for days. A filter or form that stands on the present day, month or year goes on with it at midnight,
// unless somebody has chosen another:
//   keepPresent(tab, 'day', today, { read: () => tab.rows && loadDay() })
import { today } from '#utils/dates'
import { changed, onChanged } from '#utils/news'
import { onClockChange } from '#utils/server/server-clock'

declare module '#utils/news' {
  interface News {
    /** Midnight has passed in Vietnam since the last look. */
    day: void
  }
}

let day = ''
function look() {
  // An open dialog goes on with the year that it was opened for.
  if (day === today() || document.querySelector('#dialogs .modal')) return
  day = today()
  changed('day')
}
function watch() {
  if (day || typeof document === 'undefined') return
  day = today()
  setInterval(look, 60_000)
  onClockChange(look)
  document.addEventListener('visibilitychange', look)
}

/** For what only tells the person that there is a new day. */
export function onNewDay(run: () => unknown) {
  watch()
  onChanged('day', run)
}

interface Following {
  /** True while something typed belongs to the value that stands there. */
  unless?: () => boolean
  /** Reads what belongs to the new value. */
  read?: () => unknown
}

export function keepPresent<Name extends string, Value>(
  state: Record<Name, Value>,
  name: Name,
  present: () => Value,
  { unless, read }: Following = {},
) {
  let before = present()
  onNewDay(() => {
    const [old, now] = [before, present()]
    before = now
    if (old === now || state[name] !== old || unless?.()) return
    state[name] = now
    return read?.()
  })
}
