// Packing bales into lots, on a card for each kind: people tick the tanks, and see which lots will be made.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { empty, redraw } from '#components/screens'
import type { Warehouse } from '#records/warehouses'
import type { PackedTank, PackingGroup } from '#sanxuat/bales/core/tank-lots'
import { nextLotNumber, catalogs, loadWarehouses } from '#sanxuat/lots/lot-book'
import { catalogOptions, firstLotField, lotPlanTable, unfinishedName } from '#sanxuat/lots/lot-plan'
import { planAutoLots } from '#sanxuat/lots/lots'
import { coagulationDay } from '#sanxuat/processing/shift-windows'
import { processing } from '#sanxuat/processing/processing-state'
import { showDay, showShortDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import {
  groupsHere,
  gradeEdge,
  groupTitle,
  isFromEarlierDay,
  isTaken,
  mayPack,
  noBaleType,
  openBalance,
  packBales,
  packButton,
  type TellProgress,
  trolleysBehind,
  type TakenBales,
} from './packing-groups'
import { tanksRead } from './day-tanks'
import { openFinishedLot } from '#sanxuat/lots/ways-to-lots'

/**
 * What people have set on one card. It is changed in place and outlives a redraw.
 */
interface Choice {
  /** Tanks that are left out this time. */
  without: Set<string>
  /**
   * 'auto', 'none', or the id of the one unfinished lot that is to be filled up.
   */
  topUp: string
  /**
   * As typed, so it may hold something that is not a number; packing checks it before the button
   * is released. Empty while nobody has asked for a number.
   */
  startNum: string
  wrap: string
  pallet: string
  warehouse: string
}
/** By group. */
const chosen = new Map<string, Choice>()
/**
 * Makes the choice at its first use and then returns the same object each time, so callers may
 * write straight into it.
 */
function choiceOf(key: string): Choice {
  let choice = chosen.get(key)
  if (!choice) {
    choice = { without: new Set(), topUp: 'auto', startNum: '', wrap: '', pallet: '', warehouse: '' }
    chosen.set(key, choice)
  }
  return choice
}

let warehouses: readonly Warehouse[] = []
/**
 * When reading fails, the list from the last opening stays in use, and the caller gets no error.
 */
export async function openLotCards() {
  warehouses = await loadWarehouses().catch((error: unknown) => {
    console.warn('[warehouses]', error)
    return warehouses
  })
}

/**
 * What is stored are the exceptions: a tank that turns up later is ticked until somebody unticks
 * it.
 */
function tickTank(key: string, tank: string, on: boolean) {
  const { without } = choiceOf(key)
  if (on) without.delete(tank)
  else without.add(tank)
  redraw()
}

/**
 * Ticking all empties the set of exceptions; unticking all fills it with the tanks the group has
 * now. A group that is gone counts as one without tanks.
 */
function tickAllTanks(key: string, on: boolean) {
  const tanks = groupsHere().get(key)?.hos ?? []
  choiceOf(key).without = new Set(on ? [] : tanks.map(({ id }) => id))
  redraw()
}

/**
 * An empty tank is never ticked, whatever was chosen for it. The filter makes a new array, which
 * is why packing may sort the result without disturbing the order of the group's tanks.
 */
const tickedOf = ({ key, hos }: PackingGroup) =>
  hos.filter(({ id, remain }) => remain > 0 && !choiceOf(key).without.has(id))

// ---- tanks

const MOST_LOTS = 5

/**
 * The lots come first: a tank that is partly packed shows where its bales went, not what a tick
 * would do.
 */
function tankHint({ lots, remain }: PackedTank, ticked: boolean) {
  if (lots.length) return `Đã xếp vào lô: ${lots.map(({ code, banh }) => `${code} (${banh} bành)`).join(', ')}`
  if (!remain) return 'Hồ này đã xếp hết bành vào lô'
  return ticked ? 'Bỏ tích để KHÔNG xếp hồ này lần này' : 'Tích để xếp hồ này'
}

/**
 * Serves both the open card and the folded list of packed tanks. With 100 bales, 60 of them
 * packed, it shows both the 60 and the 40 that are left; with nothing left it turns grey and its
 * box is locked.
 */
function tankEntry(group: PackingGroup, tank: PackedTank) {
  const { id, name, banh, out, expected, closed, packed, remain, lots, date } = tank
  const ticked = remain > 0 && !choiceOf(group.key).without.has(id)
  const looks = {
    on: 'border border-success rounded px-2 py-1',
    off: 'border rounded px-2 py-1',
    done: 'border rounded px-2 py-1 text-secondary',
  }
  // The tick is bound as a property, because the attribute would only set the state the box starts
  // with. Of seven lots five get a button and the rest is told as +2.
  return html`<label
    class=${looks[remain ? (ticked ? 'on' : 'off') : 'done']}
    title=${tankHint(tank, ticked)}
    data-ho=${id}
  >
    <input
      type="checkbox"
      class="form-check-input"
      .checked=${ticked}
      ?disabled=${!remain || !mayPack()}
      @change=${({ target }: Event) => tickTank(group.key, id, (target as HTMLInputElement).checked)}
    />
    ${closed ? '🔒 ' : ''}${name}
    ${isFromEarlierDay(tank) ? html`<small class="text-secondary">(${showShortDay(date)})</small>` : nothing}
    <b>${showNumber(banh)}</b> bành <span class="text-secondary">(${out}/${expected} thùng)</span>
    ${
      packed && remain
        ? html`· <span class="text-success">đã xếp ${showNumber(packed)}</span> ·
            <span style="color:var(--k-warn)">còn ${showNumber(remain)}</span>`
        : nothing
    }
    ${packed && !remain ? '✅ đã xếp hết' : nothing}
    ${
      lots.length
        ? html` →
          ${lots.slice(0, MOST_LOTS).map(
            ({ id: lot, code, banh: count }) =>
              html`<button
                type="button"
                class="btn btn-link btn-sm px-1"
                title="Mở lô ${code} — nhận ${count} bành từ hồ này"
                @click=${(event: Event) => {
                  event.preventDefault()
                  void openFinishedLot(lot)
                }}
              >
                ${code} (${count})
              </button> `,
          )}
          ${lots.length > MOST_LOTS ? `+${lots.length - MOST_LOTS}` : nothing}`
        : nothing
    }
  </label>`
}

// ---- a card

const field = (label: string, input: unknown) =>
  html`<label class="d-inline-flex align-items-center gap-2">${label} ${input}</label>`

/**
 * The choice has to be stored before the redraw, since drawing the card reckons the plan again
 * from what is stored.
 */
function select(label: string, options: unknown, choose: (value: string) => unknown) {
  const change = ({ target }: Event) => {
    choose((target as HTMLSelectElement).value)
    redraw()
  }
  return html`<select class="form-select form-select-sm w-auto" aria-label=${label} @change=${change}>
    ${options}
  </select>`
}

/**
 * Reckons which lots the ticked bales would fill. It may correct the stored choice on the way, so
 * it is more than a reader.
 */
function planOf(group: PackingGroup, from: readonly TakenBales[]) {
  const choice = choiceOf(group.key)
  // A function and not a value: it reads choice.topUp when it is called, so the second call sees
  // the corrected choice.
  const plan = () =>
    planAutoLots({
      ...trolleysBehind(group, from),
      product: group.grade,
      materialSource: group.source,
      baleTypeId: group.baleTypeId,
      productionLine: group.line,
      untraced: group.untraced,
      topUpMode: choice.topUp,
      startNum: choice.startNum,
    })
  const found = plan()
  // A lot chosen earlier may no longer be among the unfinished ones. Its id would then match no
  // option of the list, so the choice falls back to 'auto' and the plan is made once more.
  const isOffered = ['auto', 'none', ...(found.incompletesAll ?? []).map(({ id }) => id)].includes(choice.topUp)
  if (isOffered) return found
  choice.topUp = 'auto' // somebody else has filled it up or deleted it
  return plan()
}

function packing(group: PackingGroup) {
  const choice = choiceOf(group.key)
  // Bales that wait longest go first.
  const ticked = tickedOf(group).sort((one, other) => (one.date < other.date ? -1 : one.date > other.date ? 1 : 0))
  // Each ticked tank gives all it has left, in the order of the dates. With 40 bales from 2 March
  // and 25 from 1 March, the 25 stand first and the sum is 65. The plan and the packing itself get
  // this same list.
  const from = ticked.map(({ id, remain }) => ({ tank: id, bales: remain }))
  const bales = ticked.reduce((sum, { remain }) => sum + remain, 0)
  if (!bales) return html`<span class="text-secondary">Tích hồ cần xếp để xem kế hoạch lô.</span>`
  const plan = planOf(group, from)
  // Without a capacity per lot the bales cannot be divided, so the card shows the note about the
  // bale type instead of a plan.
  if (!plan.cap) return noBaleType()
  // A number is taken within its year, so each new lot is asked with its own.
  const taken = plan.newLots.filter(({ nm, year }) => isTaken(group, nm, year)).map(({ nm }) => nm)
  const next = nextLotNumber(group.grade, group.source, plan.newLots[0]?.year)
  // This leads to a hint and does not block. Both sides are compared as numbers, because as text
  // '9' would come after '15'. Where a number is taken, that message goes first.
  const below = plan.newLots.length > 0 && !!choice.startNum && !taken.length && Number(choice.startNum) < Number(next)
  // Blocks packing while tanks are still being read, since their figures may yet change, and for a
  // taken number or one with anything but digits.
  const wrong = !tanksRead() || taken.length > 0 || (!!choice.startNum && !/^\d+$/.test(choice.startNum))
  const open = plan.incompletesAll ?? []
  const lots = plan.topUps.length + plan.newLots.length
  // If packBales reports no success, the choices stay as they are for another try.
  async function make(tell: TellProgress) {
    const { topUp: topUpMode, startNum, wrap: wrapTypeId, pallet: palletTypeId, warehouse: warehouseId } = choice
    if (!(await packBales(group, from, { topUpMode, startNum, wrapTypeId, palletTypeId, warehouseId, tell }))) return
    // The number is used up and the lot to fill may be full now, so both go back to their
    // defaults. Wrap, pallet, warehouse and unticked tanks stay for the next packing.
    Object.assign(choice, { startNum: '', topUp: 'auto' })
    redraw()
  }
  return html`<div class="d-flex flex-wrap gap-3 align-items-center">
      ${field(
        'Lô dở:',
        select(
          'Lô dở',
          choices(
            [
              { value: 'auto', label: 'Tự lấp lô dở' },
              { value: 'none', label: 'Không lấp, mở lô mới' },
              ...open.map((lot) => ({ value: lot.id, label: `Lấp lô ${unfinishedName(lot, plan.cap)}` })),
            ],
            choice.topUp,
          ),
          (value) => (choice.topUp = value),
        ),
      )}
      ${firstLotField(`hoLotStart_${group.key}`, choice.startNum, plan, taken, (typed) => {
        choice.startNum = typed
        redraw()
      })}
      ${below ? html`<span class="text-secondary">Số cũ không dùng lại: lô mới sẽ từ số ${next}.</span>` : nothing}
      ${select('Bọc', catalogOptions(catalogs.wrapTypes, '— Bọc —', choice.wrap), (value) => (choice.wrap = value))}
      ${select('Palet', catalogOptions(catalogs.palletTypes, '— Palet —', choice.pallet), (value) => (choice.pallet = value))}
      ${select('Kho', catalogOptions(warehouses, '— Kho —', choice.warehouse), (value) => (choice.warehouse = value))}
    </div>
    ${lotPlanTable(plan)}
    <div data-write>${packButton(group.key, `📦 Xếp ${showNumber(bales)} bành vào ${lots} lô`, make, wrong)}</div>`
}

function cardView(group: PackingGroup) {
  const { key, hos, remain, banh } = group
  // A tank emptied today stays in the open row, where people can still see the lots it went to;
  // one from before the coagulation day moves into the fold.
  const isDone = (tank: PackedTank) => !tank.remain && tank.date < coagulationDay()
  const done = hos.filter(isDone)
  return html`<section class="card" style=${gradeEdge(group)} data-group=${key}>
    <div class="card-header k-bar align-items-center py-2">
      ${groupTitle(group)}
      <span class="k-push">còn <b>${showNumber(remain)}</b> / ${showNumber(banh)} bành chưa xếp</span>
    </div>
    <div class="card-body d-grid gap-3">
      <div class="d-flex flex-wrap gap-2 align-items-center">
        ${hos.filter((tank) => !isDone(tank)).map((tank) => tankEntry(group, tank))}
        ${
          mayPack() && hos.filter((tank) => tank.remain > 0).length > 1
            ? html`${button('Chọn hết', () => tickAllTanks(key, true), { look: 'btn btn-link btn-sm' })}
              ${button('Bỏ chọn hết', () => tickAllTanks(key, false), { look: 'btn btn-link btn-sm' })}`
            : nothing
        }
      </div>
      ${packedTanks(done.map((tank) => ({ group, tank })))} ${mayPack() ? packing(group) : nothing}
    </div>
  </section>`
}

/**
 * Takes pairs, because below the cards one fold holds tanks of several groups, and tankEntry needs
 * the group of each.
 */
const packedTanks = (done: readonly { group: PackingGroup; tank: PackedTank }[]) =>
  done.length
    ? html`<details>
        <summary>${done.length} hồ trong tuần đã xếp hết</summary>
        <div class="d-flex flex-wrap gap-2 mt-2">${done.map(({ group, tank }) => tankEntry(group, tank))}</div>
      </details>`
    : nothing

/**
 * Groups with bales left get a card; the tanks of the finished ones share one fold below. Cards
 * are keyed by group, so when one disappears the others keep their own elements and what is open
 * in them.
 */
export function lotCards() {
  const groups = [...groupsHere().values()]
  const open = groups.filter(({ remain }) => remain > 0)
  const done = groups.filter(({ remain }) => !remain)
  return html`${repeat(open, ({ key }) => key, cardView)}
  ${
    open.length
      ? nothing
      : empty(
          `Không còn bành nào chưa xếp lô tới ngày ${showDay(processing.date)}.`,
          button('Nhập số bành ở Sấy → Cân đối theo Hồ', openBalance, { look: 'btn btn-link' }),
          '✅',
        )
  }
  ${packedTanks(done.flatMap((group) => group.hos.map((tank) => ({ group, tank }))))}`
}

publish({ _hoLotToggleHo: tickTank, _hoLotSelAll: tickAllTanks })
