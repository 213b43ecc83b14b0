// Two dates that stay in order, with buttons for the usual ranges.
import { html, nothing } from 'lit-html'
import { addDays, addMonths, isDay, monthOf, monthRange, today } from '#utils/dates'
import { dateField } from './date-field'
import { keepChoice } from '#components/page/place'

export interface DateRange {
  from: string
  to: string
}
/** A label, and the range that it stands for on a given day. */
export type Preset = readonly [label: string, range: (today: string) => DateRange]

export const presets = {
  today: ['Hôm nay', (day) => ({ from: day, to: day })],
  yesterday: ['Hôm qua', (day) => ({ from: addDays(day, -1), to: addDays(day, -1) })],
  week: ['7 ngày', (day) => ({ from: addDays(day, -6), to: day })],
  days30: ['30 ngày', (day) => ({ from: addDays(day, -29), to: day })],
  month: ['Tháng này', (day) => ({ from: monthRange(day).from, to: day })],
  lastMonth: ['Tháng trước', (day) => monthRange(addMonths(monthOf(day), -1))],
  year: ['Năm nay', (day) => ({ from: `${day.slice(0, 4)}-01-01`, to: day })],
} satisfies Record<string, Preset>

export interface DateRangeOptions extends DateRange {
  change: (range: DateRange) => void
  label?: string
  /** Ids of the two fields. */
  fromId?: string
  toId?: string
  presets?: readonly Preset[]
  max?: string
  /** F5 and a link keep the range of this tab. */
  kept?: true
  /** Each end stays as it is typed: for money, where the page refuses a period that ends before it begins. */
  apart?: true
}

export function dateRange(options: DateRangeOptions) {
  const { from, to, label = 'Từ ngày – đến ngày', fromId = 'from', toId = 'to', max, apart } = options
  const buttons = options.presets ?? [presets.today, presets.week, presets.month]
  const now = today()
  let change = options.change
  if (options.kept) {
    // By its button a range goes on with the days.
    const at = buttons.findIndex(([, range]) => range(now).from === from && range(now).to === to)
    const take = (text: string) => {
      const [first = '', last = ''] = text.split('_')
      const wanted = buttons[Number(text)]?.[1](today()) ?? { from: first, to: last }
      if (isDay(wanted.from) && isDay(wanted.to)) options.change(wanted)
    }
    const one = keepChoice(fromId, at >= 0 ? String(at) : from && to && `${from}_${to}`, take)
    change = (range) => {
      one.isChosen = true
      options.change(range)
    }
  }
  // The other end follows a date that passes it; an emptied one stays open.
  const start = (value: string) => change({ from: value, to: !apart && to && value > to ? value : to })
  const end = (value: string) => change({ from: !apart && value && value < from ? value : from, to: value })
  return html`<div>
      <label class="form-label" for=${fromId}>${label}</label>
      <div class="d-flex align-items-center gap-1">
        ${dateField({ id: fromId, value: from, change: start, max })} –
        ${dateField({ id: toId, value: to, change: end, max, label: 'Đến ngày' })}
      </div>
    </div>
    ${
      buttons.length
        ? html`<div class="btn-group" role="group" aria-label="Chọn nhanh">
            ${buttons.map(([text, range]) => {
              const wanted = range(now)
              const chosen = wanted.from === from && wanted.to === to
              return html`<button
                type="button"
                class=${chosen ? 'btn btn-outline-secondary active' : 'btn btn-outline-secondary'}
                aria-pressed=${chosen}
                @click=${() => change(wanted)}
              >
                ${text}
              </button>`
            })}
          </div>`
        : nothing
    }`
}

/** Where a button reads the days: until it is pressed, the figures below are still those of other days. */
export const notYetRead = (chosen: DateRange, shown: DateRange) =>
  chosen.from === shown.from && chosen.to === shown.to
    ? nothing
    : html`<span class="k-st warn align-self-center" role="status">Bấm 🔎 Xem để đọc kỳ vừa chọn</span>`
