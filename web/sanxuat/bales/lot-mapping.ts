// Lots filled by hand: each row says how many bales of which tank go into which lot.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { redraw } from '#components/screens'
import { unlessTyped } from '#components/fields/unless-typed'
import { wholeNumber } from '#sanxuat/bales/core/bales'
import {
  type MappedLot,
  mappedLots,
  type MappingRow,
  type PackingGroup,
  plainNumber,
  rowLimit,
  rowProblem,
  rowsWith,
  type LotTargets,
} from '#sanxuat/bales/core/tank-lots'
import { nextLotNumber, baleTypeOf, catalogs } from '#sanxuat/lots/lot-book'
import { addedPackages, catalogOptions, unfinishedName } from '#sanxuat/lots/lot-plan'
import { planAutoLots } from '#sanxuat/lots/lots'
import { coagulationDay } from '#sanxuat/processing/shift-windows'
import { showDay, showShortDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { tanksRead } from './day-tanks'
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
  type TakenBales,
  yearsOfLots,
} from './packing-groups'

/** By group. */
const rowsOf = new Map<string, MappingRow[]>()
/** Also older tanks that still have bales. */
let withEarlierTanks = true

/**
 * Read-only on purpose: changes go through rowsOf.set with a new array.
 */
const mappingRows = (key: string): readonly MappingRow[] => rowsOf.get(key) ?? []

/** The latex that is pressed on the day in view coagulated the day before. */
function packingGroups() {
  // Without a coagulation day the filter lets every tank through.
  const day = coagulationDay()
  // Tanks of the day itself stay even when empty; earlier ones need both the switch and bales that
  // are left.
  const found = groupsHere(
    (tank) => !day || tank.date === day || (withEarlierTanks && isFromEarlierDay(tank) && tank.remain > 0),
  )
  // The keys name just the groups with something left, which are the ones drawn. The groups hold
  // the others too, so a handler can still find one whose last bales have just been packed.
  const keys = [...found.values()].filter(({ remain }) => remain > 0).map(({ key }) => key)
  return { keys: keys.sort(), groups: Object.fromEntries(found) }
}

/**
 * What the rows of a group can be put into. A cap of 0 stands for an unknown capacity.
 */
interface GroupTargets extends LotTargets {
  perPkg: number
  pkgPerLot: number
  suffix: string
}
/** The year in which the lot of a row is numbered, by its number. */
function yearsOfNumbers(group: PackingGroup, rows: readonly MappingRow[]) {
  // Rows without a tank or without bales are left out: the year is found from the bales a lot
  // takes.
  const lots = mappedLots(rows.filter(({ hoId, banh }) => hoId && wholeNumber(banh)))
  const years = yearsOfLots(group, lots.map(takenBy))
  // A lot without a number is filed under '', where addRow looks up the year of its fresh row. The
  // years come back in the order of the lots, which is what joins the two lists.
  return new Map(lots.map(({ nm = '' }, at) => [nm, years[at]!]))
}

/**
 * Gathers the limits against which rows are checked. They depend on the rows themselves, since the
 * year in which a number counts as taken follows from the tanks chosen for it.
 */
function targetsOf(group: PackingGroup): GroupTargets {
  const years = yearsOfNumbers(group, mappingRows(group.key))
  const isTakenHere = (number: string) => isTaken(group, number, years.get(plainNumber(number)))
  try {
    // Asked for the capacity and the unfinished lots; the lots it would plan by itself are not
    // used here.
    const { cap, suffix, incompletesAll, perPkg, pkgPerLot } = planAutoLots({
      soBanh: group.remain,
      product: group.grade,
      materialSource: group.source,
      baleTypeId: group.baleTypeId,
      productionLine: group.line,
      topUpMode: 'auto',
    })
    return { cap, suffix, perPkg, pkgPerLot, open: incompletesAll ?? [], isTaken: isTakenHere }
  } catch (error) {
    console.warn('[lots]', error)
    // The panel can still be drawn after a failure: no capacity, no lot to fill up, but taken
    // numbers are still recognised.
    return { cap: 0, suffix: '', perPkg: 0, pkgPerLot: 0, open: [], isTaken: isTakenHere }
  }
}

const takenBy = ({ from }: MappedLot): TakenBales[] =>
  from.map(({ hoId, banh }) => ({ tank: hoId, bales: wholeNumber(banh) }))

/**
 * Handlers look the group up again by its key, so they work with the figures of now and not with
 * those of the last drawing. Undefined once it has left the view.
 */
const groupOf = (key: string): PackingGroup | undefined => packingGroups().groups[key]

function mostForRow(key: string, at: number): number {
  const group = groupOf(key)
  return group ? rowLimit(group, mappingRows(key), at, targetsOf(group)) : 0
}

/**
 * The new value goes through rowsWith together with the limits, so what is stored may differ from
 * what was typed. It redraws even when the group is gone.
 */
function changeRow(key: string, at: number, field: keyof MappingRow, value: string) {
  const group = groupOf(key)
  if (group) rowsOf.set(key, rowsWith(group, mappingRows(key), at, field, value, targetsOf(group)))
  redraw()
}

/** Goes on where the last row ended: in its lot while there is room, with the next tank that has bales. */
function addRow(key: string) {
  const group = groupOf(key)
  if (!group) return
  const rows = [...mappingRows(key)]
  const targets = targetsOf(group)
  const before = rows.at(-1)
  const fresh = { lot: 'new', num: '', hoId: '', banh: '', wrapTypeId: '', palletTypeId: '' }
  const tanks = group.hos.filter(({ remain }) => remain > 0)
  // First the lot of the last row with each tank, then a new lot with each tank. After a row for
  // lot 12 and with tanks A and B left, the order is 12 from A, 12 from B, new from A, new from B.
  // The copy also takes over wrap and pallet.
  const tries = [...(before ? [{ ...before, hoId: '', banh: '' }] : []), fresh].flatMap((row) =>
    tanks.map(({ id }) => ({ ...row, hoId: id })),
  )
  // The place the row will have once it is added; rowLimit is asked about it as if it stood there
  // already.
  const at = rows.length
  // Where no try has room, an empty row is added all the same, for people to fill in.
  const found = tries.find((row) => rowLimit(group, [...rows, row], at, targets) > 0) ?? fresh
  const row = { ...found, banh: String(rowLimit(group, [...rows, found], at, targets) || '') }
  rows.push(row)
  // A row that goes on with the last new lot brings its number along; just a fresh one needs its
  // own. The row must be in the list by now, because its tank decides the year.
  if (row.lot === 'new' && !row.num) {
    const years = yearsOfNumbers(group, rows)
    const year = years.get('')
    const others = rows.filter(({ num }) => num && years.get(plainNumber(num)) === year)
    const next = Number(nextLotNumber(group.grade, group.source, year))
    // Rows not yet packed hold their numbers too. If 15 is next and rows of the same year already
    // use 15 and 16, this one gets 17; a 20 from another year does not count.
    row.num = String(Math.max(next, ...others.map(({ num }) => wholeNumber(num) + 1)))
  }
  rowsOf.set(key, rows)
  redraw()
}

/**
 * Goes by position, so the rows below move up by one.
 */
function removeRow(key: string, at: number) {
  rowsOf.set(
    key,
    mappingRows(key).filter((_, place) => place !== at),
  )
  redraw()
}

/**
 * Each row is judged among all rows at its own place, not among the valid ones, so a faulty row
 * still counts when the others are checked.
 */
const validRows = (group: PackingGroup, rows: readonly MappingRow[], targets: LotTargets) =>
  rows.filter((_, at) => !rowProblem(group, rows, at, targets))

/** Packs the rows that can be packed; the others stay. */
async function packRows(key: string, tell?: TellProgress) {
  const group = groupOf(key)
  if (!group) return
  // Keeps the very row objects, by which the packed ones are recognised afterwards.
  const valid = validRows(group, mappingRows(key), targetsOf(group))
  const lots = mappedLots(valid)
  if (!lots.length) return
  const from = lots.flatMap(takenBy)
  // Without success every row stays for another try.
  if (!(await packBales(group, from, { rows: lots, tell }))) return
  // The rows are read again, since others may have been added while packing ran; just the packed
  // objects are dropped.
  rowsOf.set(
    key,
    mappingRows(key).filter((row) => !valid.includes(row)),
  )
  redraw()
}

// ---- the panel

function rowView(group: PackingGroup, rows: readonly MappingRow[], at: number, targets: GroupTargets) {
  const { key } = group
  const row = rows[at]!
  const { lot, num, hoId, banh, wrapTypeId, palletTypeId } = row
  const problem = rowProblem(group, rows, at, targets)
  const limit = rowLimit(group, rows, at, targets)
  // Bales the unfinished lot already holds; 0 for a new one.
  const inside = targets.open.find(({ id }) => id === lot)?.cur ?? 0
  // Fills up from the top: in a lot that holds 100, a row of 20 followed by one of 30 gives 120
  // ahead of the second, which then shows 150. The number is compared as well, because all new
  // lots share the value 'new'.
  const ahead = rows
    .slice(0, at)
    .reduce((sum, one) => sum + (one.lot === lot && one.num === num ? wholeNumber(one.banh) : 0), inside)
  const set = (field: keyof MappingRow) => (event: Event) =>
    changeRow(key, at, field, (event.target as HTMLInputElement).value)
  const pick = (label: string, field: keyof MappingRow, options: unknown) =>
    html`<select class="form-select form-select-sm" aria-label=${label} @change=${set(field)}>
      ${options}
    </select>`
  // The list of tanks keeps the row's own tank even when it has nothing left, or the choice would
  // vanish from the field. The bale field gets the stored amount written back after each change,
  // as that may be less than was typed.
  return html`<tr title=${problem}>
    <td data-label="①">
      <div class="d-flex gap-1" style="min-width:13rem">
        ${pick(
          'Lô vào kiện',
          'lot',
          choices(
            [
              { value: 'new', label: '🆕 Lô mới' },
              ...targets.open.map((lot) => ({ value: lot.id, label: unfinishedName(lot, targets.cap) })),
            ],
            lot,
          ),
        )}
        ${
          lot === 'new'
            ? html`<input
                class=${/^\d+$/.test(num) && !targets.isTaken(num) ? 'form-control form-control-sm' : 'form-control form-control-sm is-invalid'}
                style="width:5rem"
                inputmode="numeric"
                autocomplete="off"
                aria-label="Số lô mới"
                .value=${unlessTyped(num)}
                @change=${set('num')}
              />`
            : nothing
        }
      </div>
    </td>
    <td class="k-whole" data-label="②">
      ${pick(
        'Lấy bành từ hồ',
        'hoId',
        choices(
          group.hos
            .filter(({ id, remain }) => remain > 0 || id === hoId)
            .map((tank) => ({
              value: tank.id,
              label: `${tank.name} · còn ${tank.remain}${isFromEarlierDay(tank) ? ` (${showShortDay(tank.date)})` : ''}`,
            })),
          hoId,
          '-- Hồ --',
        ),
      )}
    </td>
    <td data-label="③ Bành">
      <input
        class="form-control form-control-sm text-end"
        style="width:5rem"
        inputmode="numeric"
        autocomplete="off"
        aria-label="Bành vào lô"
        title="Nhiều nhất ${limit} bành"
        .value=${unlessTyped(banh)}
        @change=${(event: Event) => {
          set('banh')(event)
          const field = event.target as HTMLInputElement
          field.value = mappingRows(key)[at]?.banh ?? '' // as it was cut down
        }}
      />
    </td>
    <td class="text-nowrap" data-label="Trong lô">
      ${showNumber(ahead + wholeNumber(banh))}${targets.cap ? `/${targets.cap}` : ''}
      <small>${addedPackages(ahead, wholeNumber(banh), targets.perPkg, targets.pkgPerLot, true)}</small>
      ${problem ? html`<div class="text-danger">${problem}</div>` : nothing}
    </td>
    <td data-label="Bọc">${pick('Bọc', 'wrapTypeId', catalogOptions(catalogs.wrapTypes, '—', wrapTypeId))}</td>
    <td data-label="Palet">
      ${pick('Palet', 'palletTypeId', catalogOptions(catalogs.palletTypes, '—', palletTypeId))}
    </td>
    <td class="text-end">
      <button type="button" class="btn btn-link btn-sm" aria-label="Bỏ dòng này" @click=${() => removeRow(key, at)}>
        ×
      </button>
    </td>
  </tr>`
}

/**
 * One for each cell of a row, the last for the remove button; the note in an empty table spans as
 * many.
 */
const heads = ['① Lô vào kiện', '② Lấy bành từ hồ', '③ Bành vào lô', 'Bành trong lô', 'Bọc', 'Palet', '']

function block(group: PackingGroup) {
  const { key, remain } = group
  const targets = targetsOf(group)
  const rows = mappingRows(key)
  // Counts faulty rows too. With 100 bales left and rows of 60 and 50 it is -10, which shows red
  // and holds back packing.
  const left = remain - rows.reduce((sum, { banh }) => sum + wholeNumber(banh), 0)
  const colour = left > 0 ? 'text-success' : left < 0 ? 'text-danger' : 'text-secondary'
  return html`<section class="card" style=${gradeEdge(group)} data-group=${key}>
    <div class="card-header k-bar align-items-center py-2">
      ${groupTitle(group)}
      ${
        targets.cap
          ? html`<span class="text-secondary"> · sức chứa ${targets.cap} bành/lô</span>`
          : html`<span class="text-danger"> · chưa cấu hình loại bành</span>`
      }
      <span class="k-push">Còn lại <b class=${colour}>${showNumber(left)}</b> / ${showNumber(remain)} bành</span>
    </div>
    ${baleTypeOf(group.baleTypeId) ? rowsView(group, rows, targets, left) : html`<div class="card-body">${noBaleType()}</div>`}
  </section>`
}

/**
 * Packing waits until the tanks are read, at least one row is valid and the rows together do not
 * ask for more than the group has. Within that, faulty rows do not hold up the valid ones.
 */
function rowsView(group: PackingGroup, rows: readonly MappingRow[], targets: GroupTargets, left: number) {
  const { key } = group
  const valid = validRows(group, rows, targets).length
  return html`<div class="k-scroll">
      <table class="table table-sm k-table k-edit k-stack k-fields m-0">
        <thead>
          <tr>
            ${heads.map((head) => html`<th>${head}</th>`)}
          </tr>
        </thead>
        <tbody>
          ${
            rows.length
              ? rows.map((_, at) => rowView(group, rows, at, targets))
              : html`<tr>
                  <td colspan=${heads.length} class="text-secondary">
                    Chưa có dòng nào — bấm <b>+ Thêm dòng lô</b> bên dưới.
                  </td>
                </tr>`
          }
        </tbody>
      </table>
    </div>
    ${
      mayPack()
        ? html`<div class="card-footer k-bar align-items-center" data-write>
            <button type="button" class="btn btn-outline-secondary" @click=${() => addRow(key)}>+ Thêm dòng lô</button>
            <span class="k-push">Hợp lệ: ${valid}/${rows.length} dòng</span>
            ${packButton(key, `🔒 Chốt ${valid} lô`, (tell) => packRows(key, tell), !tanksRead() || !valid || left < 0)}
          </div>`
        : nothing
    }`
}

/**
 * Changes which tanks are offered; rows already entered stay stored.
 */
function showEarlierTanks(on: boolean) {
  withEarlierTanks = on
  redraw()
}

/**
 * A group leaves the panel when its last bale is packed. The keys come from the same call as the
 * groups, so each one is sure to be found.
 */
export function lotMapping() {
  const { keys, groups } = packingGroups()
  return html`<div class="k-bar align-items-center">
      <span>📅 Hồ tạo đông ngày <b>${showDay(coagulationDay()) || '—'}</b></span>
      <label>
        <input
          type="checkbox"
          class="form-check-input"
          .checked=${withEarlierTanks}
          @change=${({ target }: Event) => showEarlierTanks((target as HTMLInputElement).checked)}
        />
        Hiện cả hồ ngày trước còn bành chưa xếp
      </label>
    </div>
    ${
      keys.length
        ? keys.map((key) => block(groups[key]!))
        : html`<p class="m-0">
            Ngày này chưa có cấp hạng nào còn bành chưa xếp. Nhập bành ở bước Sấy →
            ${button(html`<b>Cân đối theo Hồ</b>`, openBalance, { look: 'btn btn-link p-0 align-baseline' })} (kể cả ô
            "Cấp hạng khác") rồi quay lại.
          </p>`
    }`
}

publish({
  _lmBuild: packingGroups,
  _lmRows_: mappingRows,
  _lmAddRow: addRow,
  _lmSet: changeRow,
  _lmMaxFor: mostForRow,
  _lmChot: packRows,
  _lmSetCarry: showEarlierTanks,
})
