// The days and the station that a tab shows.
import { html } from 'lit-html'
import { dateRange, presets } from '#components/fields/date-range'
import { redraw } from '#components/screens'
import { type Chooser, chosenStation, stationSelect, stName } from '#moitruong/page'
import { addDays, showDay, today } from '#utils/dates'
import { keepPresent } from '#utils/page/present'

export interface Period {
  from: string
  to: string
  /** `all`, or a station's tag. */
  tag: string
}

/**
 * What each tab's fields hold. These objects are handed to `keepPresent` below, so they are
 * changed in place and not replaced.
 */
const days: Record<'chart' | 'trend' | 'report', Omit<Period, 'tag'>> = {
  chart: { from: '', to: '' },
  trend: { from: '', to: '' },
  report: { from: '', to: '' },
}
type Tab = keyof typeof days & Chooser

/**
 * A function, as is `today`, so the day is reckoned at each call and not fixed when the page was
 * opened.
 */
const aWeekAgo = () => addDays(today(), -7)
for (const fields of Object.values(days)) {
  keepPresent(fields, 'from', aWeekAgo)
  keepPresent(fields, 'to', today, { read: redraw })
}

/** What the fields ask for; empty ones become the last seven days. */
export function periodOf(tab: Tab): Period {
  // The stored object itself: the days filled in for empty fields are kept and appear in the
  // fields too.
  const fields = days[tab]
  fields.from ||= aWeekAgo()
  fields.to ||= today()
  // A copy, which later typing cannot change under a running load.
  return { ...fields, tag: chosenStation[tab] || 'all' }
}

/**
 * Writes into the existing object, and no more than the two days.
 */
export function setPeriod(tab: Tab, { from, to }: Omit<Period, 'tag'>) {
  Object.assign(days[tab], { from, to })
}

export const stationWords = (tag: string) => (tag === 'all' ? 'Tất cả trạm' : stName(tag))
export const periodWords = ({ from, to, tag }: Period) => `${showDay(from)} – ${showDay(to)} · ${stationWords(tag)}`

/**
 * A change is stored and redrawn but loads nothing by itself.
 */
export const periodFields = (tab: Tab) =>
  html`${dateRange({
    kept: true,
    ...days[tab],
    fromId: `${tab}From`,
    toId: `${tab}To`,
    max: today(),
    presets: [presets.today, presets.week, presets.days30],
    change(next) {
      setPeriod(tab, next)
      redraw()
    },
  })}
  ${stationSelect(tab)}`
