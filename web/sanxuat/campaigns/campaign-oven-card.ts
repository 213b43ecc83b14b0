// The oven that all campaigns of a line share, on the campaign sheet: times, cycle and trolleys, their changes, temperatures.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import type { ProcessingLine } from '#records/factories'
import { ovenFigures } from '#sanxuat/core/usual-parameters'
import { shiftNear } from '#sanxuat/campaigns/core/campaign-clock'
import { DAY_MINUTES, dayNumber, dayOfNumber } from '#sanxuat/core/clock'
import { entryTable, shiftChip } from '#sanxuat/processing/entry-table'
import { processing } from '#sanxuat/processing/processing-state'
import { mayAt } from '#sanxuat/processing/card-items'
import { minutesOf, showDay, showShortDay } from '#utils/dates'
import { ovenPlace } from '#sanxuat/drying/drying-block'
import {
  changeRows,
  isOfDay,
  logRows,
  ovenTimeFields,
  planOf,
  shownOven,
  typed,
  campaignWindowsOf,
} from './campaign-block'
import { toolButton } from '#sanxuat/processing/table-tool'
import { addChange, addTemperature, removeRow, useSchedule } from './campaign-steps'

/**
 * A function and not a constant, so that the right is asked again at each drawing. The card, both
 * tables and the remove button ask it separately.
 */
export const mayWrite = () => mayAt('say')('edit')

/**
 * Cells get the stored or planned figure, while typed values are kept under the same place and
 * column. The column names must stay the keys of CampaignOven: ovenNow reads them back by these
 * names, and follow uses them to move the oven start or shutdown along with a typed time.
 */
export function ovenCard(line: ProcessingLine) {
  const place = ovenPlace(line.id)
  const shown = shownOven(line)
  const readonly = !mayWrite()
  // Minutes and seconds are two whole-number cells of one cycle: a stored interval of 12.5 minutes
  // becomes 750 seconds and shows as 12 and 30. ovenNow and baseOf put them together again.
  const count = (column: 'minutes' | 'seconds' | 'trolleys', field: string, label: string) =>
    typed().cell(place, column, shown[column], {
      kind: 'number',
      decimals: 0,
      ...ovenFigures[column],
      label,
      id: `${field}_${line.id}`,
      readonly,
    })
  // Undefined until the shifts were read, an empty list when the day has none. Only the empty list
  // brings the notice, so it does not flash up while plans load.
  const plan = planOf(line.id)
  return html`<section class="card">
    <div class="card-header k-bar align-items-center py-2">
      <b>🔥 Lò sấy ngày ${showDay(processing.date)}</b>
      ${
        readonly
          ? nothing
          : html`<span class="k-push d-flex flex-wrap gap-2" data-write>
              ${toolButton('_mtSyDeriveOvenTimes', '🕒 Lấy theo lịch ca', () => useSchedule(line))}
              ${toolButton('_mtSyAddParamRow', '+ Đổi chu kỳ / số thùng', () => addChange(line.id), 'Từ một giờ trở đi lò chạy chu kỳ hoặc số thùng khác')}
              ${toolButton('_syAddTempRow', '+ Khung nhiệt', () => addTemperature(line.id))}
            </span>`
      }
    </div>
    ${entryTable({
      label: `Lò sấy, ${line.name ?? line.id}`,
      columns: ['Lò', ...ovenTimeFields.map(([, , label]) => label), 'Chu kỳ: phút', 'giây', 'Số thùng trong lò'],
      rows: html`<tr>
        <th scope="row" class="k-fix">${line.name ?? line.id}</th>
        ${ovenTimeFields.map(([field, id, label]) =>
          typed().cell(place, field, shown[field], { kind: 'time', label, id: `${id}_${line.id}`, readonly }),
        )}
        ${count('minutes', 'syInt', 'Chu kỳ ra lò (phút)')} ${count('seconds', 'syIntSec', 'Chu kỳ ra lò (giây)')}
        ${count('trolleys', 'syCap', 'Số thùng trong lò')}
      </tr>`,
    })}
    ${plan && !plan.length ? noPlan() : nothing} ${changesTable(line)} ${temperatures(line)}
  </section>`
}

const noPlan = () =>
  html`<div class="px-3 py-2 bg-warning-subtle text-warning-emphasis" role="status">
    ⚠ Ngày <b>${showDay(processing.date)}</b> chưa có lịch phân ca → 4 ô giờ lò chưa tự điền. Vào <b>Quản Lý Ca</b> xếp
    ca cho <b>Ngày sản xuất = ${showDay(processing.date)}</b> rồi bấm <b>🕒 Lấy theo lịch ca</b>, hoặc nhập tay 4 ô bên
    trên.
  </div>`

/**
 * The cell is drawn even without the right to write, because the header keeps an empty last column
 * for it.
 */
const remove = (place: string, label: string) =>
  html`<td class="text-center">
    ${
      mayWrite()
        ? button('×', () => removeRow(place), { look: 'btn btn-sm btn-link', title: label, writes: true })
        : nothing
    }
  </td>`

/**
 * Stored changes come first, sorted by date and time, and new rows follow. Cells get the stored
 * value, or an empty one for a new row, and not the typed one from `now`. Rows are keyed by place,
 * so inputs stay with their row when another is removed; the position serves only for the labels,
 * which therefore renumber.
 */
function changesTable({ id, name }: ProcessingLine) {
  const rows = changeRows(id)
  // Without changes the whole section is left out; the first row comes from the button in the
  // card's header.
  if (!rows.length) return nothing
  const readonly = !mayWrite()
  return html`<details class="border-top" open>
    <summary class="px-3 py-2">Đổi chu kỳ / số thùng trong lò (${rows.length})</summary>
    ${entryTable({
      label: `Đổi chu kỳ và số thùng trong lò, ${name ?? id}`,
      columns: ['Từ ngày', 'Giờ', 'Chu kỳ: phút', 'giây', 'Số thùng', ''],
      rows: repeat(
        rows,
        ({ place }) => place,
        ({ place, stored }, at) => {
          const number = (column: 'intMin' | 'intSec' | 'cap', label: string) =>
            typed().cell(place, column, stored?.[column] ?? null, {
              kind: 'number',
              decimals: 0,
              ...ovenFigures[({ intMin: 'minutes', intSec: 'seconds', cap: 'trolleys' } as const)[column]],
              label: `${label}, dòng ${at + 1}`,
              readonly,
            })
          return html`<tr>
            ${typed().cell(place, 'date', stored?.date ?? '', { kind: 'date', label: `Từ ngày, dòng ${at + 1}`, readonly })}
            ${typed().cell(place, 'time', stored?.time ?? '', {
              kind: 'time',
              label: `Từ giờ, dòng ${at + 1}`,
              data: { first: place },
              readonly,
            })}
            ${number('intMin', 'Chu kỳ (phút)')} ${number('intSec', 'Chu kỳ (giây)')} ${number('cap', 'Số thùng')}
            ${remove(place, `Bỏ dòng ${at + 1}`)}
          </tr>`
        },
      ),
    })}
  </details>`
}

/**
 * The shift chip is reckoned from `now`, so it follows the date and start time while they are
 * typed. A start time that cannot be read makes the minute NaN, which is passed on as null and
 * gives no chip.
 */
function temperatures({ id, name }: ProcessingLine) {
  // New rows stay whatever date is typed in them; otherwise a row could vanish under the person's
  // hands. Stored rows must belong to the production day: one at 02:00 of the next calendar day
  // still does if its shift counts for the day in view.
  const rows = logRows(id).filter((row) => !row.stored || isOfDay(id, row))
  const readonly = !mayWrite()
  // Folded at first, unlike the changes above, so the count in the summary tells whether there are
  // rows.
  return html`<details class="border-top">
    <summary class="px-3 py-2">Khung nhiệt độ trong ngày (${rows.length})</summary>
    ${entryTable({
      label: `Nhiệt độ lò, ${name ?? id}`,
      columns: ['Ngày', 'Từ giờ', 'Đến giờ', 'Đầu đốt 1 (°C)', 'Đầu đốt 2 (°C)', 'Ca', ''],
      rows: repeat(
        rows,
        ({ place }) => place,
        ({ place, stored, now }, at) => {
          const burner = (column: 'burner1' | 'burner2', label: string) =>
            typed().cell(place, column, stored?.[column] ?? null, {
              kind: 'number',
              ...ovenFigures.burner,
              label: `${label} (°C), khung ${at + 1}`,
              readonly,
            })
          const minute = dayNumber(now.date) * DAY_MINUTES + (minutesOf(now.from) ?? Number.NaN)
          return html`<tr>
            ${typed().cell(place, 'date', stored?.date ?? '', { kind: 'date', label: `Ngày, khung ${at + 1}`, readonly })}
            ${typed().cell(place, 'from', stored?.from ?? '', {
              kind: 'time',
              label: `Từ giờ, khung ${at + 1}`,
              data: { first: place },
              readonly,
            })}
            ${typed().cell(place, 'to', stored?.to ?? '', { kind: 'time', label: `Đến giờ, khung ${at + 1}`, readonly })}
            ${burner('burner1', 'Đầu đốt 1')} ${burner('burner2', 'Đầu đốt 2')}
            <td class="text-center">${minuteChip(id, Number.isNaN(minute) ? null : minute, now.date ?? '', 'vào')}</td>
            ${remove(place, `Bỏ khung ${at + 1}`)}
          </tr>`
        },
      ),
    })}
  </details>`
}

// ---- shifts beside times

/** `anchor`: the day beside which another one is named. */
export function minuteChip(line: string, minute: number | null, anchor: string, kind: 'vào' | 'ra') {
  // An empty plan is still an array and passes this check, so a day without shifts goes on to the
  // search below.
  if (minute === null || !planOf(line)) return nothing // while the plans are read nobody knows the shift
  // The windows also cover the days around the one in view, so a time past midnight can find its
  // shift.
  const near = shiftNear(campaignWindowsOf(line), minute)
  if (!near) return shiftChip({ code: null, reason: `Giờ ${kind} lò ngoài lịch ca (ngày chưa xếp ca)` })
  const { window, exact } = near
  // The calendar day of the minute, not the production day of the shift: an exit at 01:00 in a
  // night shift lies on the day after its anchor.
  const day = dayOfNumber(minute / DAY_MINUTES)
  // Dates are compared as text, which needs year, month and day in that order. With an empty
  // anchor any day counts as later and is named on the chip.
  const later = day > anchor
  const beside = exact ? '' : ' · ngoài giờ ca (hâm/nguội lò) — gán ca gần nhất'
  // A later day is put before the code in short form and written in full in the title. A shift
  // without a crew shows its own name instead, and the filter keeps a missing name or crew from
  // leaving a stray dot in the title.
  return shiftChip({
    code: window.code,
    crew: window.crew || window.name,
    near: !exact,
    before: later ? `${showShortDay(day)} · ` : '',
    title: `${kind === 'vào' ? 'Vào' : 'Ra'} lò ${later ? day : anchor} · ${[window.name, window.crew].filter(Boolean).join(' · ')}${beside}`,
  })
}
