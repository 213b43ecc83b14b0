// One card for each tank that the day is about: its trolleys trough by trough, the bales that each shift pressed from it,
// those of other grades, and whether they weigh what they should.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { type Choice, choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { empty, failure, redraw, skeleton } from '#components/screens'
import type { ProductionBatch } from '#records/production-batches'
import { balesOf, wholeNumber, usualBaleType } from '#sanxuat/bales/core/bales'
import { shiftColours } from '#sanxuat/rolling/core/rolling-windows'
import {
  type BaleCell,
  baleCells,
  concernsDay,
  hasLeft,
  isTroughOut,
  type ShiftGroups,
  splitKey,
  type TroughRow,
  troughRows,
  weighedOn,
} from '#sanxuat/bales/core/tank-balance'
import { expectedTrolleys, homeLine, type TankTrolley, type TankTrolleys } from '#sanxuat/bales/core/tank-trolleys'
import { batchDay } from '#sanxuat/rolling/core/troughs'
import { catalogOptions } from '#sanxuat/lots/lot-plan'
import { plansFailed, readPlansAgain } from '#sanxuat/shifts/shift-plans'
import { openSheets, sheetsProblem, sheetsRead, takeOthers } from '#sanxuat/processing/day-sheets'
import { shiftInfo } from '#sanxuat/processing/shift-windows'
import { productLabel } from '#sanxuat/lots/factory-lots'
import { processing } from '#sanxuat/processing/processing-state'
import { liveLists } from '#sanxuat/processing/processing-state'
import { mayAt } from '#sanxuat/processing/card-items'
import { lineName } from '#sanxuat/drying/drying-cross'
import { addDays, showDay, showShortDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { expectedShifts, shiftOfDay } from './trolley-exits'
import { countField, openCount, refusedCounts, selectField } from './bale-fields'
import {
  clearTypedTotal,
  addHoExtra,
  delHoExtra,
  type ExtraField,
  saveHoBaleType,
  saveHoBanh,
  saveHoBanhCa,
  saveHoChot,
  saveHoExtra,
} from './balance-save'
import { goToDay } from '#sanxuat/processing/day-in-view'
import {
  balanceSettings,
  dryShareOfTank,
  loadBalanceSettings,
  pressedWeight,
  shiftGroupsOf,
  tankName,
  tankOf,
  tanksFailed,
  tanksOfWeek,
  tanksRead,
} from './day-tanks'
import { loadWeekSheets, weekFailed } from './week-sheets'

/**
 * The id ties the drawn box to the timer in `keepRedrawing`, which looks it up to see whether the
 * cards are in the page.
 */
const BOX = 'hoBalanceCards'
/**
 * Asked at each draw, so a change of rights shows without opening the page again.
 */
const mayCount = () => mayAt('epbanh')('edit')

/**
 * A tank with all that its card needs for one day: the stored batch, its trolleys, and the shifts
 * in which these left.
 */
interface Card extends ShiftGroups {
  batch: ProductionBatch
  tank: TankTrolleys
  line: string
  /** Its trolleys leave on several days: each day has a colour, else each shift. */
  days: readonly string[]
}

/**
 * Starts from the tanks that the week's sheets mention and keeps those that concern the day in
 * view, by their coagulation day, their trolley exits or their counts.
 */
function cardsOfDay(): Card[] {
  return Object.entries(tanksOfWeek())
    .flatMap(([id, tank]): Card[] => {
      const batch = tankOf(id)
      // The sheets may name a tank whose batch is not at hand; without it there is nothing to
      // show.
      if (!batch) return []
      const shifts = shiftGroupsOf(tank)
      const about = { coagulated: batchDay(batch), groups: shifts.groups, counts: batch.soBanhByCa }
      if (!concernsDay(tank, about, processing.date)) return []
      // Each day once and in order, because `colourOf` takes the colour from the position in this
      // list.
      const days = [...new Set(shifts.groups.map(({ day }) => day))].sort()
      return [{ batch, tank, line: homeLine(tank), days, ...shifts }]
    })
    .sort(
      (one, other) =>
        (batchDay(one.batch) || '9999').localeCompare(batchDay(other.batch) || '9999') ||
        tankName(one.batch).localeCompare(tankName(other.batch), 'vi', { numeric: true }),
    )
}

// ---- trolleys

const dayColours = ['var(--k-c2)', 'var(--k-c1)', 'var(--k-c4)', 'var(--k-c5)', 'var(--k-c6)']
/**
 * With several days the colour tells the day: of 2026-03-04 and 2026-03-05 the second has index 1
 * and gets `--k-c1`. A sixth day starts again with the first colour, and a day that is not in the
 * list takes the first one too. With a single day the colour tells the shift.
 */
const colourOf = ({ days }: Card, day: string, code: string) =>
  days.length > 1 ? dayColours[Math.max(0, days.indexOf(day)) % dayColours.length]! : shiftColours(code).color

const CHIP = 'border rounded px-1 fw-semibold text-nowrap'
const chip = (text: unknown, title: string, style: string) =>
  html`<span class=${CHIP} style=${style} title=${title}>${text}</span>`
/**
 * The `border` class of Bootstrap sets its style with `!important`, so a dashed line has to do the
 * same to show.
 */
const dashed = (colour: string) => `color:${colour};border-style:dashed!important;border-color:${colour}!important`

/**
 * One trolley as a chip: filled once it has left, dashed while its exit is still to come, yellow
 * when no exit is entered. A mark and a ring tell when it was dried on another line.
 */
function trolleyChip(card: Card, trolley: TankTrolley) {
  const { trolleyNo, dc, fromDC, dateOut, timeOut, raLo, raLoCa } = trolley
  // Found by identity, so the groups have to hold the very trolley objects of the tank and no
  // copies.
  const shift = card.groups.find(({ trolleys }) => trolleys.includes(trolley))
  // A trolley without a shift group falls back to its own shift code and, in a tank of several
  // days, to the first day's colour.
  const colour = colourOf(card, shift?.day ?? '', shift?.code ?? raLoCa)
  // Dried on a line other than the one it came from. This goes before `spread`, so a trolley bears
  // one mark at most.
  const taken = !!fromDC && fromDC !== dc
  // Not taken from elsewhere, but dried away from the line that most concerns the card: the tank
  // itself was spread over two lines. Without a home line nobody can tell, and no mark is set.
  const spread = !taken && !!card.line && dc !== card.line
  const mark = taken ? '⇄' : spread ? '△' : ''
  const tail = taken
    ? ` · ⇄ LẤY TỪ DC KHÁC (${lineName(fromDC)})`
    : spread
      ? ` · sấy ở ${lineName(dc)} (hồ trải 2 dây chuyền, KHÔNG phải lấy DC khác)`
      : ''
  const ring = mark ? `;box-shadow:0 0 0 2px var(${taken ? '--k-c4' : '--k-c2'})` : ''
  const say = (label: string, style: string) =>
    chip(`${mark}${trolleyNo}`, `Thùng ${trolleyNo} — ${label}${tail}`, style + ring)
  // The order of these cases matters: what has left by the day in view comes first, then what has
  // no exit at all. Only then can `dateOut` be compared.
  if (hasLeft(trolley, processing.date)) {
    const left = `ra lò ${showShortDay(dateOut)}${raLoCa ? ` · ${raLoCa}` : ''} lúc ${timeOut}`
    return say(left, `color:#fff;background:${colour};border-color:${colour}!important`)
  }
  if (!raLo) return say('đang sấy — đã vào lò, CHƯA ra lò', 'background:var(--k-warn-soft);color:var(--k-warn)')
  // Days are written year first, so comparing the texts compares the days: `2026-03-05` is after
  // `2026-03-04`. Seen from the 4th, such a trolley is still in the dryer.
  if (dateOut > processing.date)
    return say(
      `nằm lại lò — RA NGÀY SAU (tính tới ngày xem chưa ra) — giờ ra thật lúc ${timeOut}`,
      dashed('var(--k-c4)'),
    )
  // What is left has an exit on the day in view, or before it, that is not due yet; the minute
  // timer turns it into a filled chip.
  return say(`DỰ KIẾN ra ${timeOut} (chưa tới giờ)`, dashed(colour))
}

function troughChips(card: Card, row: TroughRow) {
  const { muong, trolleys, expected, out, waiting, crumbed } = row
  // Without a number of trolleys from the crumbing step there is nothing to count against, so one
  // chip stands for the whole trough.
  if (!crumbed)
    return chip(
      `M${muong} chưa Băm Tinh`,
      'Mương của hồ đã có ở Tạo Đông (và có thể đã cán) nhưng CHƯA nhập SỐ THÙNG ở bước Băm Tinh → chưa sinh thùng nào',
      dashed('var(--k-warn)'),
    )
  // Green when the trough is out, grey when no trolley has gone in or come out yet, yellow for
  // everything in between.
  const look = isTroughOut(row) ? 'ok' : !trolleys.length && !out ? 'none' : 'warn'
  const style = {
    ok: 'color:var(--k-ok);background:var(--k-ok-soft)',
    warn: 'color:var(--k-warn);background:var(--k-warn-soft)',
    none: 'color:var(--bs-secondary-color);background:var(--bs-tertiary-bg)',
  }[look]
  // The trough, then its known trolleys, then one empty circle for each that has not gone in.
  return html`<span class="d-inline-flex flex-wrap align-items-center gap-1">
    ${chip(`M${muong}`, `${trolleys.length}/${expected} thùng đã vào lò`, style)}
    ${trolleys.map((trolley) => trolleyChip(card, trolley))}
    ${Array.from({ length: waiting }, () => chip('○', 'chưa vào lò', 'color:var(--bs-secondary-color)'))}
  </span>`
}

// ---- counts by shift

function cellView(card: Card, { key, day, code, group, bales }: BaleCell) {
  // The count of one shift. A cell may come from trolleys that left in it, from a stored count, or
  // both, so `group` can be missing.
  const { batch, line } = card
  // The group's own line comes first, since a tank spread over two lines can have different shift
  // times on each.
  const shift = shiftOfDay(group?.line || line, day, code)
  // The crew is named from the best source at hand: the group, then the shift plan, then the
  // shift's name, and at last its bare code.
  const who = group?.crew || shift?.crew || shiftInfo(code).name || code
  // A count without a day is not taken as elsewhere and stays open. One of another day is locked
  // here; the button beside it goes to that day.
  const elsewhere = !!day && day !== processing.date
  const short = showShortDay(day)
  const times = shift && `${shift.startTime}–${shift.openEnded ? 'hết mủ' : (shift.endTime ?? '')}`
  const colour = colourOf(card, day, code)
  // `data-key` carries the shift's key, by which one cell can be told from the others in the page.
  return html`<div class="border rounded px-2 py-1" style="border-top:3px solid ${colour}!important" data-key=${key}>
    <div class="d-flex gap-2 align-items-baseline">
      <b style="color:${colour}">${who}</b>
      <small class="text-secondary">${[short, times].filter(Boolean).join(' · ')}</small>
    </div>
    <div class="d-flex gap-1 align-items-center text-nowrap">
      ${group ? html`${group.trolleys.length} thùng ·` : nothing}
      ${
        elsewhere
          ? html`<button
              type="button"
              class="btn btn-link btn-sm px-0 py-md-0"
              title="Ca này thuộc ngày ${short} — bấm để mở đúng ngày đó rồi nhập bành"
              aria-label="Mở ngày ${short}"
              @click=${() => goToDay(day)}
            >
              🔒
            </button>`
          : nothing
      }
      ${countField({
        ...openCount(batch.id, key, bales),
        label: `Số bành ${who} (${short}) ép ra`,
        title: elsewhere ? `Chỉ sửa được khi mở đúng ngày ${short}` : undefined,
        disabled: elsewhere || !!batch.hoChot || !mayCount(),
        save: (text) => saveHoBanhCa(batch.id, key, text),
      })}
      bành
    </div>
  </div>`
}

// ---- other grades

function shiftChoices({ groups, batch, line }: Card, chosen: string): Choice[] {
  // Choices by key, in the order in which they were found: shifts that trolleys left in, then
  // shifts with stored counts, then planned ones.
  const found = new Map<string, string>()
  // The first label stays: a shift with its crew from the groups is not renamed by the plan
  // further down, and setting it again does not move it.
  const add = (key: string, label: string) => found.set(key, found.get(key) ?? label)
  const name = (code: string) => shiftInfo(code).name || code
  for (const { key, day, code, crew } of groups) add(key, `${showShortDay(day)} · ${crew || name(code)}`)
  // The line's own key is added even if nothing else knows it, so the select can still show what
  // is stored. Older keys without a day are passed over, since a line needs both.
  for (const key of [...Object.keys(batch.soBanhByCa ?? {}), chosen]) {
    const { day, code } = splitKey(key)
    if (day) add(key, `${showShortDay(day)} · ${name(code)}`)
  }
  // The day before is offered too, as bales may be pressed from a tank across midnight and entered
  // on the next day.
  for (const day of [addDays(processing.date, -1), processing.date])
    for (const { code, crew, startTime, endTime, openEnded } of expectedShifts(line, day))
      add(
        `${day}|${code}`,
        `${showShortDay(day)} · ${crew || name(code)} ${startTime}–${openEnded ? 'hết mủ' : endTime}`,
      )
  return [...found].map(([value, label]) => ({ value, label }))
}

function extraLines(card: Card) {
  const { batch } = card
  const { baleTypes, grades } = balanceSettings
  // Without bale types a line could not be given a weight, so the whole part is left out, the
  // button for new lines included.
  if (!baleTypes.length) return nothing
  // Either reason locks the fields: the tank is closed, or the user may not count.
  const closed = !!batch.hoChot || !mayCount()
  const lines = batch.hoBanhExtra ?? []
  // Each line is known by its position `at` when it is saved. `saveHoExtra` looks at what stands
  // there and finds the same line again in the store, even if others have moved it. A line without
  // a key has its shift field marked.
  return html`<div class="d-grid gap-1">
    ${lines.length ? html`<span class="text-secondary">Cấp hạng khác:</span>` : nothing}
    ${lines.map(({ key, grade, baleTypeId, count }, at) => {
      const save = (field: ExtraField) => (value: string) => saveHoExtra(batch.id, at, field, value)
      return html`<div class="d-flex flex-wrap gap-1 align-items-center">
        ${selectField('Ngày · ca ép ra số bành này', choices(shiftChoices(card, key), key, '-- ngày · ca --'), save('key'), closed, !key)}
        ${
          grades.length
            ? selectField(
                'Cấp hạng',
                choices(
                  grades.map(({ code, name }) => ({ value: code, label: name })),
                  grade ?? '',
                  '-- hạng --',
                ),
                save('grade'),
                closed,
              )
            : nothing
        }
        ${selectField('Loại bành (KL)', catalogOptions(baleTypes, '-- loại --', baleTypeId), save('baleTypeId'), closed)}
        ${countField({ value: count, label: 'Số bành cấp hạng khác', disabled: closed, save: async (typed) => (await save('count')(typed)) || (key ? false : null) })}
        bành
        ${
          closed
            ? nothing
            : html`<button
                type="button"
                class="btn btn-link btn-sm"
                data-write
                title="Xóa"
                aria-label="Xóa dòng cấp hạng khác"
                @click=${() => delHoExtra(batch.id, at)}
              >
                ×
              </button>`
        }
      </div>`
    })}
    ${
      closed
        ? nothing
        : html`<div>
            ${button('+ Thêm cấp hạng', () => addHoExtra(batch.id), {
              look: 'btn btn-link btn-sm px-0 py-md-0',
              writes: true,
            })}
          </div>`
    }
  </div>`
}

// ---- dry rubber

function weights({ batch, tank, groups }: Card) {
  // Only troughs that are weighed on this day enter, along with the bales that belong to them, so
  // that both sides of the comparison speak of the same rubber.
  const { troughs: done, batch: counted } = weighedOn(processing.date, batch, tank, groups)
  // Turns the list into the form that `dryShareOfTank` takes: troughs 1 and 3 become `{ 1: true,
  // 3: true }`.
  const chosen = Object.fromEntries(done.map((trough) => [trough, true]))
  const { A, missing, warn, dev, hoDry } = dryShareOfTank(batch, chosen)
  const pressed = pressedWeight(counted)
  // Without a dry weight there is nothing to divide by, and without bales the difference would be
  // the whole tank. Neither says anything.
  if (!A || !pressed) return nothing
  // Against the dry weight: with `A` at 1000 kg and 980 kg pressed it is −20 kg, or −2%.
  const [kg, percent] = [pressed - A, ((pressed - A) / A) * 100]
  // Too much counts like too little, and the limit itself is still within: at a limit of 2, both
  // −2% and +2% pass.
  const within = Math.abs(percent) <= balanceSettings.haoHutMax
  // While some troughs are not reckoned in, both weights are shown but neither difference nor
  // verdict, which would judge an unfinished tank.
  const part = missing.length
  return html`<div>
    📐 Quy khô
    ${part ? html`<span title="Chưa tính ${missing.map((trough) => `M${trough}`).join(', ')}">của ${done.length} mương đã ra hết</span>` : ''}
    <b>${showNumber(A, 0)} kg</b> → thành phẩm <b>${showNumber(pressed, 0)} kg</b>
    ${
      part
        ? nothing
        : html`· chênh <b>${kg >= 0 ? '+' : ''}${showNumber(kg, 0)} kg</b> (${showNumber(percent, 1)}%)
            <span class=${within ? 'k-st ok' : 'k-st bad'}>${within ? 'trong định mức' : 'ngoài định mức'}</span>`
    }
    ${
      warn
        ? html`<span
            class="k-st warn"
            title="Các mương cộng lại lệch ${showNumber(dev * 100, 1)}% so với ${showNumber(hoDry, 0)} kg của hồ phối liệu"
            >mương lệch hồ</span
          >`
        : nothing
    }
  </div>`
}

// ---- a card

function cardView(card: Card) {
  // Puts the parts together. All of them judge trolleys by the day in view, so looking back at an
  // earlier day shows the tank as it stood then.
  const { batch, tank, groups, unplaced, pending } = card
  const { id, product, hoChot, baleTypeId, soBanhThucTe } = batch
  // One test for the troughs and for the number in the header, so the two cannot disagree.
  const isOut = (trolley: TankTrolley) => hasLeft(trolley, processing.date)
  const rows = troughRows(batch, tank, isOut)
  const out = Object.values(tank.thungs).filter(isOut).length
  // Bales of other grades come out of the same tank, so the header adds them to the counts by
  // shift.
  const extra = (batch.hoBanhExtra ?? []).reduce((sum, { count }) => sum + wholeNumber(count), 0)
  const cells = baleCells(batch.soBanhByCa, groups, processing.date)
  // Closing a tank locks its fields for everybody. The button in the header is bound to the right
  // alone, as it also has to open the tank again.
  const closed = !!hoChot || !mayCount()
  // A typed total of 0 is still a total, so only undefined, null and an empty text count as none.
  // The field shows just for tanks that have one, and no new one can be started here.
  const manual = soBanhThucTe !== undefined && soBanhThucTe !== null && soBanhThucTe !== ''
  // `pending` shifts get their waiting line only while the plans have not failed, since `view`
  // then shows the failure above all cards.
  return html`<section class="card h-100" data-ho=${id}>
    <div class="card-header k-bar align-items-center py-2">
      <b>${hoChot ? '🔒 ' : ''}${tankName(batch)}</b>
      <span class="text-secondary">${productLabel(product)} · tạo đông ${showShortDay(batchDay(batch))}</span>
      <span>${out}/${expectedTrolleys(tank)} thùng ra lò</span>
      <b class="k-push">${showNumber(balesOf(batch) + extra)} bành</b>
      ${
        mayCount()
          ? html`<span data-write
              >${busyButton(hoChot ? '🔓 Mở khóa' : '🔒 Chốt hồ', () => saveHoChot(id, !hoChot), {
                look: 'btn btn-sm btn-outline-secondary',
              })}</span
            >`
          : nothing
      }
    </div>
    <div class="card-body d-grid gap-2 py-2 align-content-start">
      <div class="d-flex flex-wrap gap-2 align-items-center">${rows.map((row) => troughChips(card, row))}</div>
      <div class="d-flex flex-wrap gap-2">
        ${repeat(
          cells,
          ({ key }) => key,
          (cell) => cellView(card, cell),
        )}
      </div>
      ${pending && !plansFailed() ? html`<span class="text-secondary">Đang đọc lịch ca…</span>` : nothing}
      ${
        unplaced.length
          ? html`<span class="text-danger"
              >${unplaced.length} thùng ra lò khi chưa xếp lịch ca
              (${[...new Set(unplaced.map(({ dateOut }) => showShortDay(dateOut)))].join(', ')}): xếp ca ở Quản Lý Ca
              rồi mới nhập được số bành.</span
            >`
          : nothing
      }
      ${extraLines(card)} ${weights(card)}
      <div class="d-flex flex-wrap gap-2 align-items-center">
        ${selectField(
          'Loại bành của hồ',
          catalogOptions(
            balanceSettings.baleTypes,
            '-- loại bành --',
            baleTypeId || usualBaleType(balanceSettings.baleTypes)?.id,
          ),
          (type) => saveHoBaleType(id, type),
          closed,
        )}
        ${
          manual
            ? html`<span title="Số này không gắn ngày/ca. Khi có số bành theo ca, thành phẩm tính theo các ca."
                  >Tổng nhập tay:</span
                >
                ${countField({
                  ...openCount(id, 'total', soBanhThucTe),
                  label: 'Tổng số bành nhập tay',
                  disabled: closed,
                  save: (text) => saveHoBanh(id, text),
                })}
                ${
                  closed
                    ? nothing
                    : button('Xóa số nhập tay', () => clearTypedTotal(id), {
                        look: 'btn btn-link btn-sm px-0 py-md-0',
                        writes: true,
                      })
                }`
            : nothing
        }
      </div>
    </div>
  </section>`
}

// ---- the area

function cardsView() {
  const cards = cardsOfDay()
  // Placeholders stand only while there is nothing to show yet. As soon as one card is known it is
  // drawn, and after a failed read the empty text takes their place.
  if (!cards.length && !tanksRead() && !tanksFailed()) return skeleton()
  // Repeated by the batch's id, so a card keeps its elements, and a field its focus, when the
  // order changes.
  return cards.length
    ? html`<div class="row g-3">
        ${repeat(
          cards,
          ({ batch }) => batch.id,
          (card) => html`<div class="col-12 col-xl-6">${cardView(card)}</div>`,
        )}
      </div>`
    : empty(
        `Chưa có hồ nào ra lò ngày ${showDay(processing.date)}.`,
        'Hồ hiện ở đây khi Băm tinh đã có số thùng và thùng đã vào lò.',
      )
}

/**
 * Draws from what is at hand and reads nothing itself; `open` has to be called for the data.
 */
export function view() {
  if (!processing.date) return nothing
  // A problem with the sheets counts as an answer as well, or the placeholders would hide the
  // failure message below for good.
  if (!liveLists.batches?.loaded || !liveLists.records?.loaded || (!sheetsRead() && !sheetsProblem())) return skeleton()
  // Failures are told above the cards and do not replace them, so what is known can still be
  // worked with. Counts that the server refused come just before the cards.
  return html`<div class="d-grid gap-3">
    <div id="banhChotStrip"></div>
    ${
      weekFailed() || sheetsProblem()
        ? failure('Chưa đọc được phiếu các ngày trước.', 'Có thể thiếu hồ và thùng qua đêm.', () => void open())
        : nothing
    }
    ${plansFailed() ? failure('Chưa đọc được lịch ca.', 'Chưa biết thùng thuộc ca nào.', readPlansAgain) : nothing}
    ${refusedCounts()}
    <div class="k-counts" id=${BOX}>${cardsView()}</div>
  </div>`
}

const MINUTE = 60_000
let timer: ReturnType<typeof setInterval> | undefined
/** Exits that were entered ahead of time come due. */
function keepRedrawing() {
  // `??=` starts one timer, however often the page is opened. Nobody needs to stop it, as each
  // turn first looks whether the cards are in the page.
  timer ??= setInterval(() => {
    // Looked up at each turn, because the box may have left the page or been drawn anew since.
    const box = document.getElementById(BOX)
    // Waits while the focus is within the cards, so that a draw does not come between somebody and
    // the number he is typing.
    if (box?.childElementCount && !box.contains(document.activeElement)) redraw()
  }, MINUTE)
}

/**
 * Also the retry of the failure message, so calling it more than once has to be harmless.
 */
export async function open() {
  keepRedrawing()
  takeOthers()
  // The three reads do not need each other and run side by side; the caller waits for the slowest.
  await Promise.all([openSheets(), loadWeekSheets(), loadBalanceSettings()])
}

// Makes these reachable under their names for code that does not import them. The first two do the
// same.
publish({
  renderHoBalanceCards: redraw,
  _scheduleHoBalRerender: redraw,
  _startHoBalAutoRefresh: keepRedrawing,
})
