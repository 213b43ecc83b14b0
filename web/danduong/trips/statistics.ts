// The menu's "Thống kê": how often, how far and how long this device was on the way.
import { html } from 'lit-html'
import { openDialog } from '#components/dialog'
import { empty } from '#components/screens'
import { formatDistance, formatDuration } from '#danduong/turns/words'
import { addDays, dayOf, showDay, today } from '#utils/dates'
import { DAYS_SHOWN, placeKey, metresByDay, sumsOf, type TripRecord, trips } from './log'

/**
 * The trips are read and summed once, on opening; the dialog then draws these fixed figures.
 */
export function openStatistics() {
  const all = trips()
  const now = today()
  // Days are compared as texts, which works because year, month and day stand in that order with
  // leading zeros.
  const since = (day: string) => all.filter(({ at }) => dayOf(at) >= day)
  // The spans overlap: a trip of today counts in all four. Seven days means today and the six
  // before it, hence 1 - 7 = -6.
  const spans: [string, TripRecord[]][] = [
    ['Hôm nay', since(now)],
    ['7 ngày', since(addDays(now, 1 - DAYS_SHOWN))],
    ['Tháng này', since(`${now.slice(0, 7)}-01`)],
    ['Tất cả', all],
  ]
  const days = metresByDay(all, now)
  // The longest day fills its bar: with 8000 m as the most, a day of 2000 m gets 25%. The 1 keeps
  // a week without trips from dividing by zero.
  const most = Math.max(1, ...days.map(({ metres }) => metres))
  // Keyed by `placeKey`, so trips to a lot count together even if its name changed. New trips are
  // put at the front of the log, so the name shown is that of the latest one.
  const often = new Map<string, { name: string; count: number }>()
  for (const { place } of all) {
    const one = often.get(placeKey(place)) ?? { name: place.name, count: 0 }
    often.set(placeKey(place), { ...one, count: one.count + 1 })
  }
  // Places with equal counts keep the order of the map, the most recently visited first.
  const favourite = [...often.values()].sort((a, b) => b.count - a.count).slice(0, 5)
  openDialog({
    title: '📊 Thống kê',
    leaveOutside: true,
    guard: false,
    body: () =>
      all.length
        ? html`<ul class="dd-places mb-0">
              ${spans.map(([name, records]) => {
                const { count, metres, minutes } = sumsOf(records)
                return html`<li class="dd-place py-2">
                  <b class="flex-fill">${name}</b>
                  ${count ? `${count} chuyến · ${formatDistance(metres)} · ${formatDuration(minutes * 60)}` : 'chưa đi'}
                </li>`
              })}
            </ul>
            <h3 class="h6 mt-3">7 ngày qua</h3>
            ${days.map(
              ({ day, metres }) =>
                html`<div class="dd-day">
                  <span>${showDay(day).slice(0, 5)}</span>
                  <span class="dd-bar"><span style="width:${(100 * metres) / most}%"></span></span>
                  <span class="k-num">${metres ? formatDistance(metres) : '–'}</span>
                </div>`,
            )}
            <h3 class="h6 mt-3">Đến nhiều nhất</h3>
            <ol class="mb-0">
              ${favourite.map(({ name, count }) => html`<li>${name}: ${count} chuyến</li>`)}
            </ol>`
        : empty('Chưa có chuyến nào.', 'Số liệu bắt đầu từ chuyến dẫn đường đầu tiên.', '📊'),
  })
}
