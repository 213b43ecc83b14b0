// The trolleys one by one: two troughs share a trolley by its boxes, and a trolley may have been filled at another time
// than its trough was rolled. Its number stays.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { drawNow } from '#components/screens'
import { enterField } from '#components/forms/entry-sheet'
import { BOXES_OF_TROLLEY } from '#records/factories'
import type { WantedTrolley } from '#sanxuat/crumbing/core/crumbing-plan'
import { besideEntries, type EntrySheet, newPlace } from '#sanxuat/processing/day-entries'
import { entryTable } from '#sanxuat/processing/entry-table'
import { mayAt } from '#sanxuat/processing/card-items'
import { completeTime } from '#utils/dates'
import { enteredBefore } from '#sanxuat/drying/core/drying-days'
import { type CrumbingRow, typed } from './crumbing-rows'
import { rowChip } from './crumbing-chip'

/**
 * A trolley as it would be after a save: what was typed laid over what is stored. `before` and
 * `trough` differ when the trolley was moved to another trough.
 */
export interface TrolleyRow {
  /** Of its cells. */
  place: string
  /**
   * Missing for a row that was added here.
   */
  stored?: WantedTrolley
  /** Null: the next free number, when it is saved. */
  trolleyNo: number | null
  /**
   * Both boxes null means the whole trolley.
   */
  fromBox: number | null
  toBox: number | null
  /**
   * The number as typed. It may belong to no trough of the line, and then `trough` is missing.
   */
  muong: number | null
  /**
   * Raw text, empty when there is none; `completeTime` reads it where a clock is needed.
   */
  xhTime: string
  /** Of its trough, as typed. */
  trough?: CrumbingRow
  /**
   * The trough it is stored under; missing for an added row.
   */
  before?: CrumbingRow
  /**
   * Always true for an added row.
   */
  changed: boolean
}

/**
 * Changes that no typed cell can express: rows that were added, each with its line, and the places
 * of stored rows that were removed. Called without a sheet it gives the draft in use, with a sheet
 * that sheet's own.
 */
const draft = besideEntries(typed, () => ({
  added: [] as { place: string; line: string }[],
  removed: new Set<string>(),
}))

/**
 * Text and fractions become null, which for a trolley number means the next free one.
 */
const whole = (value: unknown) => (Number.isInteger(value) ? (value as number) : null)

/**
 * Stored trolleys come first by number, those without one at the front, then the added rows in the
 * order they were made. A trolley that has entered the next step stays even if it is marked as
 * removed.
 */
export function trolleyRows(line: string, troughs: readonly CrumbingRow[]): TrolleyRow[] {
  const stored = troughs
    .flatMap((before) =>
      before.trolleys.map((trolley) => {
        // The boxes are part of the place because one trolley may stand twice under a trough with
        // different boxes. They are the stored ones, so typing other boxes does not move the row's
        // cells to a new place: trolley 12 with boxes 1 to 6 ends in |12|1-6, a whole one in
        // |12|-.
        const boxes = `${trolley.fromBox ?? ''}-${trolley.toBox ?? ''}`
        return { before, trolley, place: `${before.place}|${trolley.trolleyNo}|${boxes}` }
      }),
    )
    .sort((a, b) => (a.trolley.trolleyNo ?? 0) - (b.trolley.trolleyNo ?? 0))
    .filter(({ place, trolley }) => trolley.entered || !draft().removed.has(place))
  const added = draft().added.filter((one) => one.line === line)
  return [...stored, ...added].map((one): TrolleyRow => {
    // Only stored rows carry `before`; for added ones both names stay undefined.
    const { before, trolley } = 'before' in one ? one : {}
    const { place } = one
    const value = (column: string, from: unknown) => typed().value(place, column, from)
    const troughNo = value('muong', before?.muong ?? null) as number | null
    // Two coagulation days may have a trough of the same number. An unchanged number therefore
    // keeps its own trough without a search, and a new one is first sought on the same coagulation
    // day, then on any. An emptied cell finds none.
    const trough =
      troughNo === before?.muong
        ? before
        : (troughs.find((other) => other.muong === troughNo && other.coagulated === before?.coagulated) ??
          troughs.find((other) => other.muong === troughNo))
    // A stored number cannot be typed over; only an added row takes its number from the cell.
    const row = {
      trolleyNo: trolley ? trolley.trolleyNo : whole(value('thung', null)),
      fromBox: value('fromBox', trolley?.fromBox || null) as number | null,
      toBox: value('toBox', trolley?.toBox || null) as number | null,
      xhTime: String(value('xhTime', trolley?.xhTime ?? '')),
    }
    // A stored box of 0 or none counts as null, as in the cell, so a row nobody touched does not
    // look changed.
    const changed =
      !trolley ||
      trough !== before ||
      row.fromBox !== (trolley.fromBox || null) ||
      row.toBox !== (trolley.toBox || null) ||
      row.xhTime !== (trolley.xhTime ?? '')
    return { place, stored: trolley, ...row, muong: troughNo, trough, before, changed }
  })
}

/**
 * An empty box is allowed; a filled one must be a whole number within the trolley.
 */
const isBox = (box: number | null) => box === null || (Number.isInteger(box) && box >= 1 && box <= BOXES_OF_TROLLEY)

/**
 * The first problem found, or an empty text. `row` must be the very object that stands in `all`,
 * since it is told from the others by identity.
 */
function problem(row: TrolleyRow, all: readonly TrolleyRow[]): string {
  const { muong, trough, fromBox, toBox, xhTime, trolleyNo } = row
  if (!trough) return muong === null ? 'chưa có mương' : `mương ${muong} chưa cán trong ngày`
  // The order is checked only when both ends are given: 8 to 3 is refused, 8 alone passes.
  if (!isBox(fromBox) || !isBox(toBox) || (fromBox && toBox && fromBox > toBox))
    return `hộc từ 1 đến ${BOXES_OF_TROLLEY}`
  if (xhTime && !completeTime(xhTime)) return 'giờ xếp không đọc được'
  const isAll = (one: TrolleyRow) => !one.fromBox && !one.toBox
  // A number may stand in two rows only if each names a box. Trolley 12 as a whole beside trolley
  // 12 with boxes 1 to 6 is a problem in whichever of the two is checked.
  if (trolleyNo && all.some((one) => one !== row && one.trolleyNo === trolleyNo && (isAll(one) || isAll(row))))
    return 'hai dòng cùng thùng phải chia theo hộc'
  return ''
}

/** Added, and not filled in. */
const isBlank = ({ stored, trolleyNo, muong, fromBox, toBox, xhTime }: TrolleyRow) =>
  !stored && !trolleyNo && muong === null && !fromBox && !toBox && !xhTime

const name = ({ trolleyNo }: TrolleyRow) => (trolleyNo ? `thùng ${trolleyNo}` : 'thùng mới')

/** What is wanted for the troughs whose trolleys were changed here, and the rows that cannot be saved. */
export function wantedTrolleys(line: string, troughs: readonly CrumbingRow[]) {
  const rows = trolleyRows(line, troughs).filter((row) => !isBlank(row))
  const problems = new Map<string, string>()
  for (const row of rows) {
    // Rows nobody changed are not checked, so old data does not hold up a save.
    const what = row.changed && problem(row, rows)
    if (what) problems.set(row.place, `${name(row)}: ${what}`)
  }
  const changed = rows.filter((row) => row.changed && !problems.has(row.place))
  // The bar after the place keeps a trough whose place ends in 1 from matching one that ends in
  // 12.
  const removed = troughs.filter(({ place }) => [...draft().removed].some((one) => one.startsWith(`${place}|`)))
  // A moved trolley touches two troughs, the one it leaves and the one it joins. For added rows
  // `before` is undefined, which the loop skips.
  const touched = new Set([...changed.flatMap(({ before, trough }) => [before, trough]), ...removed])
  // By trough key, the full list for each touched trough, with its unchanged trolleys too. A
  // trough that lost its last trolley gets an empty list.
  const wanted = new Map<string, WantedTrolley[]>()
  for (const trough of touched)
    if (trough)
      wanted.set(
        trough.key,
        rows
          .filter((row) => (problems.has(row.place) ? row.before : row.trough) === trough)
          .flatMap(({ place, stored, trolleyNo, fromBox, toBox, xhTime }): WantedTrolley[] => {
            // A row with a problem stays as it is stored, under its old trough; an added one is
            // left out until it is put right.
            if (problems.has(place)) return stored ? [stored] : []
            // Without a time of its own the trolley takes the time its trough was rolled.
            const time = completeTime(xhTime) || trough.start
            // The old time and boxes are taken out first. Otherwise a cell that was emptied would
            // leave the stored value standing.
            const { xhTime: _old, fromBox: _from, toBox: _to, ...kept } = stored ?? {}
            return [
              { ...kept, trolleyNo, ...((fromBox || toBox) && { fromBox, toBox }), ...(time && { xhTime: time }) },
            ]
          }),
      )
  return { wanted, problems }
}

/** Clocks of two shifts differ by some minutes. */
const CLOCK_MINUTES = 5

/** Trolleys that somebody filled before their trough was rolled. */
export const earlyTrolleys = (line: string, troughs: readonly CrumbingRow[]) =>
  trolleyRows(line, troughs).flatMap((row) => {
    const { changed, xhTime, trough } = row
    // A lead of up to 5 minutes passes; from there on the trolley is named.
    if (!changed || !trough || enteredBefore(completeTime(xhTime), trough.start) <= CLOCK_MINUTES) return []
    return `${name(row)} xếp lúc ${completeTime(xhTime)}, mà mương ${trough.muong} cán lúc ${trough.start}`
  })

/** After a save: rows that are stored now are no longer new, nor gone. */
export function settleTrolleys(sheet: EntrySheet, line: string, left: ReadonlySet<string>) {
  const mine = draft(sheet)
  // Rows of other lines stay, and so do those in `left`, which were not saved.
  mine.added = mine.added.filter((one) => one.line !== line || left.has(one.place))
  for (const place of mine.removed) if (place.startsWith(`${line}|`)) mine.removed.delete(place)
}

/**
 * Over all lines, and an added row counts even while it is blank.
 */
export const trolleyChanges = () => draft().added.length + draft().removed.size

// ---- the view

function addTrolley(line: string) {
  const place = newPlace('new')
  draft().added.push({ place, line })
  // The new field is in the page only after this drawing, so it must come before the search for
  // it.
  drawNow()
  const field = document.querySelector<HTMLInputElement>(`[data-trolley="${place}"]`)
  if (field) enterField(field)
}

function remove({ place, stored }: TrolleyRow) {
  const mine = draft()
  // A stored trolley is only marked and goes with the next save; an added one is simply forgotten.
  if (stored) mine.removed.add(place)
  else mine.added = mine.added.filter((one) => one.place !== place)
  // What was typed in the row goes too.
  typed().dropRow(place)
}

export function trolleyTable(line: string, label: string, troughs: readonly CrumbingRow[]) {
  const rows = trolleyRows(line, troughs)
  const readonly = !mayAt('taohat')('edit')
  const row = (one: TrolleyRow, at: number) => {
    const { place, stored, trough, before } = one
    const id = (field: string) => `${field}_${line}_${at}`
    // A blank new row is not marked as wrong before anything is typed in it.
    const wrong = one.changed && !isBlank(one) ? problem(one, rows) : ''
    const box = (column: 'fromBox' | 'toBox', field: string, what: string) =>
      typed().cell(place, column, stored?.[column] || null, {
        kind: 'number',
        decimals: 0,
        label: `${what}, ${name(one)}`,
        id: id(field),
        readonly,
      })
    return html`<tr id=${id('throw')}>
      ${
        stored
          ? html`<th scope="row" class="k-fix" title="Số thùng cố định qua các bước — chỉ sửa Mương/Hộc">
              ${stored.trolleyNo ?? '—'}
            </th>`
          : typed().cell(place, 'thung', null, {
              kind: 'number',
              decimals: 0,
              label: 'Số thùng, để trống là số kế tiếp',
              id: id('thTh'),
              data: { trolley: place },
            })
      }
      ${typed().cell(place, 'muong', before?.muong ?? null, {
        kind: 'number',
        decimals: 0,
        label: `Mương, ${name(one)}`,
        id: id('thMu'),
        readonly,
        mark: wrong ? 'bad' : undefined,
        hint: wrong || undefined,
      })}
      ${box('fromBox', 'thFr', 'Từ hộc')} ${box('toBox', 'thTo', 'Đến hộc')}
      ${typed().cell(place, 'xhTime', stored?.xhTime ?? '', {
        kind: 'time',
        label: `Giờ xếp, ${name(one)}`,
        id: id('thXH'),
        readonly,
      })}
      <td class="text-center">${rowChip(trough, id('thCa'))}</td>
      <td class="text-center">
        ${
          readonly || stored?.entered
            ? html`<small class="text-secondary">${stored?.entered ? 'đã vào lò' : ''}</small>`
            : html`<button
                type="button"
                class="btn btn-sm btn-link"
                aria-label="Bỏ ${name(one)}"
                title="Bỏ thùng này"
                @click=${() => remove(one)}
              >
                ×
              </button>`
        }
      </td>
    </tr>`
  }
  return html`${entryTable({
    label: `Thùng, ${label}`,
    columns: ['Thùng', 'Mương', 'Từ hộc', 'Đến hộc', 'Giờ xếp', 'Ca', ''],
    rows: repeat(rows, ({ place }) => place, row),
    body: `thbody_${line}`,
  })}
  ${
    readonly || !troughs.length
      ? nothing
      : html`<div class="card-footer k-bar align-items-center">
          ${button('+ Thêm thùng', () => addTrolley(line), { look: 'btn btn-sm btn-outline-secondary' })}
          <small class="text-secondary"
            >Hộc để trống: cả thùng. Hai mương chung một thùng: thêm dòng cùng số thùng, chia theo hộc.</small
          >
        </div>`
  }`
}
