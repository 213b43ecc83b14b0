// The bales that each shift pressed from a storage compartment, also those of other grades, as a card shows and takes them.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import type { LineRecord } from '#records/line-records'
import { compartmentBales, wholeNumber } from '#sanxuat/bales/core/bales'
import type { CountedShift } from '#sanxuat/campaigns/core/campaign-clock'
import type { CompartmentTrolley } from '#sanxuat/compartments/core/compartment-trolleys'
import { shiftKey, splitKey } from '#sanxuat/bales/core/tank-balance'
import { catalogOptions } from '#sanxuat/lots/lot-plan'
import { plansFailed } from '#sanxuat/shifts/shift-plans'
import { countField, openCount, selectField } from '#sanxuat/bales/bale-fields'
import { goToDay } from '#sanxuat/processing/day-in-view'
import { balanceSettings } from '#sanxuat/bales/day-tanks'
import { shiftInfo } from '#sanxuat/processing/shift-windows'
import { productLabel } from '#sanxuat/lots/factory-lots'
import { processing } from '#sanxuat/processing/processing-state'
import { mayAt } from '#sanxuat/processing/card-items'
import { showShortDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { addExtra, dropExtra, saveBaleType, saveCount, setExtra, shiftsOfDay } from './compartment-counts'
import type { TrolleysHere } from './compartment-pack'

/**
 * A function and not a constant, so that the permission is asked at each drawing.
 */
const mayCount = () => mayAt('epbanh')('edit')

/**
 * The start belongs to the shift and the end does not: with a = 360 and b = 840, a trolley at 840
 * falls to the next shift and is not counted twice. A shift with a = b = 0 holds no trolley.
 */
const inShift =
  ({ a, b }: CountedShift) =>
  ({ abs }: CompartmentTrolley) =>
    a <= abs && abs < b

/**
 * One shift's box: the trolleys that left the oven in it, beside the field for its bales. The
 * field saves under the day in view and the shift's code, the same key by which countsView looked
 * up the count.
 */
function countCell(key: string, shift: CountedShift, trolleys: number, bales: number | undefined) {
  const { code, name, crew, start, end } = shift
  const { color } = shiftInfo(code)
  const who = crew || name
  return html`<div class="border rounded px-2 py-1" style="border-top:3px solid ${color}!important">
    <div class="d-flex gap-2 align-items-baseline">
      <b style="color:${color}">${who}</b>
      <small class="text-secondary">${[start, end].filter(Boolean).join('–')}</small>
    </div>
    <div class="d-flex gap-1 align-items-center text-nowrap">
      ${trolleys} thùng ·
      ${countField({
        ...openCount(key, shiftKey(processing.date, code), bales),
        label: `Số bành ${who} ép ra`,
        disabled: !mayCount(),
        save: (text) => saveCount(key, shiftKey(processing.date, code), text),
      })}
      bành
    </div>
  </div>`
}

/**
 * Draws the planned shifts of the day in view first, then shifts that have a count but are not in
 * the plan, then the other days and the other grades. The counts come from all campaigns of the
 * compartment together.
 */
export function countsView(key: string, campaigns: readonly LineRecord[], { all }: TrolleysHere) {
  const { ca, extra, bt } = compartmentBales(campaigns)
  const day = processing.date
  // Undefined means the plan is still being read, an empty list that the day has none. The two
  // lead to different messages below, so they must not be merged before that.
  const planned = shiftsOfDay(day)
  const known = planned ?? []
  const codes = new Set(known.map(({ code }) => code))
  // A count whose shift is no longer in the plan would otherwise vanish from the card though it is
  // in the total. Such a shift gets a = b = 0, so its box shows 0 trolleys beside its bales.
  const others = Object.keys(ca)
    .map(splitKey)
    .filter((one) => one.day === day && !codes.has(one.code))
    .map(({ code }): CountedShift => ({ code, name: shiftInfo(code).name, crew: '', start: '', end: '', a: 0, b: 0 }))
  // Goes by the day the trolley left the oven, not by the day it was filled.
  const out = all.filter(({ dateOut }) => dateOut === day)
  // Runs over all days of the compartment, not just the one in view, and leaves out the bales of
  // other grades, which are kept in extra.
  const total = Object.values(ca).reduce((sum, count) => sum + wholeNumber(count), 0)
  return html`<div class="d-grid gap-2">
    <div class="d-flex flex-wrap gap-2 align-items-center">
      <b>⚖️ Bành ép ngày ${showShortDay(day)}</b>
      <span class="text-secondary">${out.length} thùng ra lò · cả ngăn ${showNumber(total)} bành</span>
      ${selectField(
        'Loại bành của ngăn',
        catalogOptions(balanceSettings.baleTypes, '-- loại bành --', bt),
        (type) => saveBaleType(key, type),
        !mayCount(),
      )}
    </div>
    <div class="d-flex flex-wrap gap-2">
      ${repeat(
        [...known, ...others],
        ({ code }) => code,
        (shift) => countCell(key, shift, out.filter(inShift(shift)).length, ca[shiftKey(day, shift.code)]),
      )}
      ${
        !planned && !plansFailed()
          ? html`<span class="text-secondary">Đang đọc lịch ca…</span>`
          : planned && !known.length
            ? html`<span class="text-danger"
                >Chưa có lịch phân ca ngày ${showShortDay(day)}: xếp ca ở Quản Lý Ca rồi mới nhập được số bành.</span
              >`
            : nothing
      }
    </div>
    ${otherDays(ca, all)} ${extraLines(key, extra, known)}
  </div>`
}

/** Shifts of other days that pressed bales, or should have; a press leads there. */
function otherDays(ca: Record<string, number>, all: readonly CompartmentTrolley[]) {
  // Days of trolleys and days of counts are merged, so a day with bales but no trolley gets its
  // button too. Trolleys without a day out give an empty day, which the filter drops along with
  // the day in view.
  const days = [...new Set([...all.map(({ dateOut }) => dateOut), ...Object.keys(ca).map((one) => splitKey(one).day)])]
    .filter((day) => day && day !== processing.date)
    .sort()
  if (!days.length) return nothing
  // A day turns red when a planned shift had trolleys out but no entry in ca. The test is for the
  // key, so a stored 0 counts as entered. Two shifts with trolleys and one count of 0 give "0 bành
  // · thiếu 1 ca". While a day's plan is not known, no shift of it is reported missing.
  return html`<div class="d-flex flex-wrap gap-2 align-items-center small">
    <span class="text-secondary">Ngày khác:</span>
    ${days.map((day) => {
      const own = Object.entries(ca).filter(([key]) => splitKey(key).day === day)
      const bales = own.reduce((sum, [, count]) => sum + wholeNumber(count), 0)
      const out = all.filter(({ dateOut }) => dateOut === day)
      const missing = (shiftsOfDay(day) ?? []).filter(
        (shift) => out.some(inShift(shift)) && !(shiftKey(day, shift.code) in ca),
      )
      return html`<button
        type="button"
        class=${missing.length ? 'btn btn-sm btn-outline-danger' : 'btn btn-sm btn-outline-secondary'}
        title=${missing.length ? `Chưa ghi số bành: ${missing.map(({ crew, name }) => crew || name).join(', ')}` : 'Mở ngày này'}
        @click=${() => goToDay(day)}
      >
        ${showShortDay(day)}: ${showNumber(bales)} bành${missing.length ? ` · thiếu ${missing.length} ca` : ''}
      </button>`
    })}
  </div>`
}

/**
 * The place of a line in the list is what setExtra and dropExtra receive, so lines must be drawn
 * in the order in which compartmentBales gives them, without sorting or filtering.
 */
function extraLines(key: string, lines: ReturnType<typeof compartmentBales>['extra'], shifts: readonly CountedShift[]) {
  const locked = !mayCount()
  // Offers the shifts of the day in view; the value is the full key of day and shift, because a
  // line may belong to another day.
  const shiftChoices = (chosen: string) => {
    const offered = shifts.map(({ code, crew, name, start, end }) => ({
      value: shiftKey(processing.date, code),
      label: `${crew || name} ${start}–${end}`,
    }))
    // A line from another day, or from a shift that left the plan, keeps its own choice in the
    // list. Without it the select could not show what is stored.
    if (chosen && !offered.some(({ value }) => value === chosen)) {
      const { day, code } = splitKey(chosen)
      offered.push({ value: chosen, label: code ? `${showShortDay(day)} · ${code}` : chosen })
    }
    return choices(offered, chosen, '— ca —')
  }
  // Each field saves by itself through setExtra. A count that is not saved answers false if the
  // line has a shift and null if it has none, since setExtra refuses a positive count there. When
  // locked, the buttons to add and remove are not drawn at all.
  return html`<div class="d-grid gap-1">
    ${lines.length ? html`<span class="text-secondary">Cấp hạng khác:</span>` : nothing}
    ${lines.map((line, at) => {
      const save = (field: 'key' | 'grade' | 'baleTypeId' | 'count') => (value: string) =>
        setExtra(key, at, field, value)
      return html`<div class="d-flex flex-wrap gap-1 align-items-center">
        ${selectField('Ca ép ra số bành này', shiftChoices(line.key), save('key'), locked, !line.key)}
        ${selectField('Cấp hạng', gradeOptions(line.grade ?? ''), save('grade'), locked)}
        ${selectField('Loại bành (KL)', catalogOptions(balanceSettings.baleTypes, '-- loại --', line.baleTypeId), save('baleTypeId'), locked)}
        ${countField({
          value: line.count,
          label: 'Số bành cấp hạng khác',
          disabled: locked,
          save: async (typed) => (await save('count')(typed)) || (line.key ? false : null),
        })}
        bành
        ${
          locked
            ? nothing
            : html`<button
                type="button"
                class="btn btn-link btn-sm"
                data-write
                aria-label="Xóa dòng cấp hạng khác"
                @click=${() => dropExtra(key, at)}
              >
                ×
              </button>`
        }
      </div>`
    })}
    ${
      locked
        ? nothing
        : html`<div>
            <button type="button" class="btn btn-link btn-sm px-0 py-md-0" data-write @click=${() => addExtra(key)}>
              + Thêm cấp hạng
            </button>
          </div>`
    }
  </div>`
}

/** The grades, with those in front that are chosen or usual and not in the list. */
export function gradeOptions(chosen: string, usual = '') {
  const offered = balanceSettings.grades.map(({ code, name }) => ({ value: code, label: name || code }))
  // Each missing code is put at the front, so the chosen one, handled last, ends up first: usual A
  // and chosen B, both missing, give B, A and then the list. The set keeps a code that is both
  // from appearing twice.
  for (const code of new Set([usual, chosen]))
    if (code && !offered.some(({ value }) => value === code))
      offered.unshift({ value: code, label: productLabel(code) })
  return choices(offered, chosen, '— Hạng —')
}
