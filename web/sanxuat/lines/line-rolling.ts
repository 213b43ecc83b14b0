// When each trough of the sheet was rolled: `canBD_0` holds the start of the first row, and the end is the next start.
import { html, nothing } from 'lit-html'
import { dataset } from '#components/fields/dataset'
import { enterField } from '#components/forms/entry-sheet'
import { redraw } from '#components/screens'
import type { LineRecord, RolledTrough } from '#records/line-records'
import { minuteOnSheet, rolledTroughs } from '#sanxuat/rolling/core/rolling-order'
import { firstOverlap, isClock, type Rolling, rollingEnds } from '#sanxuat/rolling/core/rolling-times'
import { blockedClears, troughsOf, troughOf } from '#sanxuat/rolling/core/troughs'
import { productionDay } from './core/line-days'
import { LineRecordProcessor } from './line-record-processor'
import { timeInput } from '#sanxuat/processing/form-fields'
import { type StoredStage, registerRows, openedSheet, tickedTroughs } from '#sanxuat/processing/form-rows'
import { formState, setField, setFieldList, fieldText } from '#sanxuat/processing/form-state'
import { lineRecords, processing } from '#sanxuat/processing/processing-state'
import { modules, publish } from '#utils/modules'
import { isOffline } from '#utils/documents/when-saved'
import { shiftOfChoice, windowsFor } from './line-shifts'
import { troughsOfLatexDay, onTroughs } from './line-troughs'
import { isCoagulumLine } from '#sanxuat/stages'

/** The troughs in the order of the rows. */
export const troughsOfRows = () => (formState.lists.canmuRows ?? []) as readonly number[]
/**
 * Rows are addressed by position, not by trough number: with troughs 3 and 5, `canBD_1` is the
 * start of trough 5. Whatever changes the list of troughs must therefore move the texts too, which
 * `setRows` does.
 */
const startOf = (row: number) => fieldText(`canBD_${row}`)
const starts = () => troughsOfRows().map((_, row) => startOf(row))

/** Other troughs: the typed times stay with theirs, also of those that are unticked and ticked again. */
function setRows(troughs: readonly number[], times = new Map<number, string>()) {
  // Later entries win in this map, so times passed in replace remembered ones for the same trough,
  // and troughs without a row keep what was last known of them.
  const known = new Map([...((formState.lists.canmuTimes ?? []) as [number, string][]), ...times])
  // Reads the fields while `canmuRows` still names the old troughs; after the new list is set, the
  // same positions would belong to other troughs. For example, rows 3 and 5 hold 08:00 and 09:00.
  // When 3 is unticked, 5 moves to row 0 with 09:00, and 3 gets its 08:00 back once it is ticked
  // again. Times passed in come from a stored entry, so then the fields are not read.
  for (const [row, trough] of troughsOfRows().entries()) if (!times.size) known.set(trough, startOf(row))
  setFieldList('canmuTimes', [...known])
  setFieldList('canmuRows', troughs)
  for (const [row, trough] of troughs.entries()) setField(`canBD_${row}`, known.get(trough))
  // The marked rows are positions as well, so an old message and its marks would point at the
  // wrong troughs once the rows have moved.
  banner('')
}

/**
 * A batch brings its own troughs, and one without a usable number, or with 0, gets its place
 * counted from 1. Any other sheet takes the troughs that are ticked in it.
 */
const troughsHere = () =>
  openedSheet.batch ? troughsOf(openedSheet.batch).map(({ muong }, at) => Number(muong) || at + 1) : tickedTroughs()

const storedRows = (entry: StoredStage | undefined) => (entry?.params?.canmuChannels ?? []) as readonly RolledTrough[]

function load(entry: StoredStage | undefined) {
  const times = storedRows(entry).map((row, at): [number, string] => [troughOf(row, at), row.tgBatDau ?? ''])
  // Both lists are emptied first. For a sheet without stored times `setRows` gets an empty map and
  // would otherwise read the fields of the sheet shown before, and remembered times would carry
  // over as well.
  setFieldList('canmuRows', [])
  setFieldList('canmuTimes', [])
  setRows(troughsHere(), new Map(times))
}

/** As far as times go, the sheet as it stands in the form. */
const typedSheet = (): Partial<LineRecord> => ({
  shift: shiftOfChoice(fieldText('lineRecordShift')),
  shiftStartDate: fieldText('lineRecordShiftStartDate'),
  taodongDate: fieldText('lineRecordTaodongDate'),
  date: fieldText('lineRecordProductionDate'),
  stageData: { canmu: { params: { canmuChannels: starts().map((tgBatDau) => ({ tgBatDau })) } } },
})
/**
 * Gives a function that turns a start into its minute on this sheet. It is built anew on each call
 * because shift and days in the form may have changed; a batch has no shift windows, hence null.
 */
const minuteHere = () => minuteOnSheet(typedSheet(), openedSheet.batch ? null : windowsFor(typedSheet()))

function collectCanmuMuongData(): RolledTrough[] | null {
  // Taken from all rows, also the empty ones, so that `ends[idx]` below fits the row of the form.
  const ends = rollingEnds(starts(), minuteHere())
  const known = rolledTroughs(openedSheet.record)
  // As in the table: what a night rolls after midnight belongs to the day on which that night began.
  const { taodongDate, shiftStartDate } = typedSheet()
  const day = openedSheet.batch ? '' : productionDay({ taodongDate, shiftStartDate })
  // Rows without a valid start are left out, yet `idx` stays the place in the form: with 08:00,
  // nothing and 09:30, the stored rows have `idx` 0 and 2.
  const rows = troughsOfRows().flatMap((muong, idx): RolledTrough[] => {
    const tgBatDau = startOf(idx)
    if (!isClock(tgBatDau)) return []
    const before = known.find((row, at) => troughOf(row, at) === muong)
    // An unchanged start keeps the day stored with it, so saving the sheet again does not move a
    // trough to another day. For a batch `day` is empty, and an empty day is not written.
    const canDate = before?.tgBatDau === tgBatDau ? before.canDate : day
    return [{ ...before, idx, muong, tgBatDau, tgKetThuc: ends[idx] ?? null, ...(canDate && { canDate }) }]
  })
  // Null rather than an empty list: when the last time is cleared, the save takes the parameter
  // out of the entry.
  return rows.length ? rows : null
}

/**
 * Runs after the rows of this form were merged with those stored meanwhile. The ends are worked
 * out again because the next start may now be one from another machine.
 */
function withEnds(rows: RolledTrough[]) {
  const ends = rollingEnds(
    rows.map(({ tgBatDau = '' }) => tgBatDau),
    minuteHere(),
  )
  return rows.map((row, at) => ({ ...row, tgKetThuc: ends[at] ?? null }))
}

// ---- two troughs at once

function banner(message: string, wrong: readonly number[] = []) {
  setField('canmuOverlap', message)
  setFieldList('canmuWrong', wrong)
  redraw()
}

/** Sheets of the same line and production day; without a network those of an older day are not known, and work goes on. */
async function sheetsBeside(): Promise<readonly LineRecord[]> {
  const [line, day] = [fieldText('lineRecordDCLine'), fieldText('lineRecordProductionDate')]
  // Without a line or a day there is nothing to compare with, and the other sheets count as none.
  if (!line || !day) return []
  const ofDay =
    day === processing.date
      ? lineRecords
      : await LineRecordProcessor.loadRecords(modules.currentFactory ?? '', day).catch((error: unknown) => {
          if (!isOffline(error)) throw error
          return []
        })
  // The opened sheet is left out, since its stored times would overlap with the ones being typed.
  return ofDay.filter(
    ({ id, productionLine, date }) => id !== openedSheet.record?.id && productionLine === line && date === day,
  )
}

/** True when the times may be saved; else it says below them why not. */
async function rollingTimesFit(): Promise<boolean> {
  if (!troughsOfRows().length) return true
  banner('')
  // An empty time is allowed, as a trough may not have been rolled yet; only a text that is no
  // clock time stops the save. This comes first because the minutes below need valid times.
  const bad = starts().findIndex((time) => time && !isClock(time))
  if (bad >= 0) {
    banner(`Mương ${troughsOfRows()[bad]}: TG bắt đầu không hợp lệ (${startOf(bad)})`, [bad])
    return false
  }
  const minute = minuteHere()
  const ends = rollingEnds(starts(), minute)
  // Only rows of this form carry `row`. The message uses that to tell an overlap within the sheet
  // from one with another sheet, and to mark fields that exist here.
  const mine = troughsOfRows().flatMap((trough, row): Rolling[] => {
    const start = startOf(row)
    return start ? [{ label: String(trough), start, end: ends[row] ?? null, from: minute(start)!, row }] : []
  })
  const others = (openedSheet.batch ? [] : await sheetsBeside()).flatMap((record) => {
    // Each other sheet is measured with its own shift windows, so that times after midnight fall
    // on the right day for that sheet.
    const other = minuteOnSheet(record, windowsFor(record))
    return rolledTroughs(record).flatMap((rolled, at): Rolling[] => {
      const { tgBatDau: start, tgKetThuc = null } = rolled
      if (!isClock(start)) return []
      const label = `M${troughOf(rolled, at)} (${record.recordCode || record.shift || ''})`
      return [{ label, start, end: tgKetThuc, from: other(start)! }]
    })
  })
  const overlap = firstOverlap([...mine, ...others])
  if (!overlap) return true
  const [earlier, later] = overlap
  banner(
    earlier.row === undefined || later.row === undefined
      ? `Trùng TG với phiếu khác cùng DC: ${earlier.label} (${earlier.start}–${earlier.end ?? '?'}) ↔ ${later.label} (${later.start})`
      : `Mương ${earlier.label} và Mương ${later.label} trùng TG. Phải kết thúc mương này mới cán mương khác.`,
    overlap.flatMap(({ row }) => row ?? []),
  )
  return false
}

async function check() {
  const kept = collectCanmuMuongData()?.map(({ muong }) => muong) ?? []
  // Troughs that have a stored time but none in the form any more, whether the time was cleared or
  // the trough unticked, are the ones asked about. A new record has nothing stored to lose.
  const rolled = rolledTroughs(openedSheet.record).map(troughOf)
  const [blocked] = openedSheet.record
    ? blockedClears(
        [openedSheet.record],
        rolled.filter((trough) => !kept.includes(trough)),
      )
    : []
  if (blocked) return `✕ Mương ${blocked.muong} đã có ở khâu ${blocked.step}: không xóa được giờ cán.`
  return (await rollingTimesFit()) ? '' : '✕ Giờ cán chưa đúng, xem dưới bảng giờ cán.'
}

// ---- the view

const steps: Record<string, 1 | -1> = { Enter: 1, PageDown: 1, ArrowDown: 1, PageUp: -1, ArrowUp: -1 }

function move(event: KeyboardEvent) {
  const step = steps[event.key]
  const [, row] = /^canBD_(\d+)$/.exec((event.target as HTMLElement).id) ?? []
  // Enter may just be confirming a word in an input method, so keys pressed while composing are
  // left alone.
  if (!step || row === undefined || event.isComposing) return
  event.preventDefault()
  // At the first and last row no such field exists, and the cursor stays where it is.
  const next = document.getElementById(`canBD_${Number(row) + step}`) as HTMLInputElement | null
  if (next) enterField(next)
}

function table(from: number, to: number, ends: readonly (string | null)[]) {
  const expected = !openedSheet.batch
  const wrong = (formState.lists.canmuWrong ?? []) as readonly number[]
  // With a single trough the second half is empty, and no table is drawn for it.
  if (from >= to) return nothing
  return html`<div class="col-12 col-md-6">
    <table class="table table-sm k-table k-edit mb-0">
      <thead>
        <tr>
          <th>Mương</th>
          <th>TG bắt đầu cán</th>
          ${expected ? html`<th>Dự kiến</th>` : nothing}
        </tr>
      </thead>
      <tbody>
        ${troughsOfRows()
          .slice(from, to)
          .map((trough, at) => {
            const row = from + at
            return html`<tr>
              <td><b>Mương ${trough}</b></td>
              <td>
                ${timeInput(`canBD_${row}`, undefined, {
                  small: true,
                  label: `Bắt đầu cán mương ${trough}`,
                  mark: wrong.includes(row) ? 'is-invalid' : '',
                  data: { muong: trough },
                })}
                <input type="hidden" id="canKT_${row}" .value=${ends[row] ?? ''} />
              </td>
              ${
                expected
                  ? html`<td class="text-secondary">
                      ${troughsOfLatexDay.find((one) => one.muong === trough)?.tgCanDuKien ?? ''}
                    </td>`
                  : nothing
              }
            </tr>`
          })}
      </tbody>
    </table>
  </div>`
}

function view() {
  const count = troughsOfRows().length
  if (!count) {
    const none = openedSheet.batch
      ? 'Không có dữ liệu mương từ bước Tạo Đông'
      : 'Chọn mương ở đầu phiếu để nhập giờ cán.'
    return isCoagulumLine(fieldText('lineRecordDCLine'))
      ? nothing
      : html`<p class="text-secondary m-0" id="canmuMuongContainer">${none}</p>`
  }
  // The first table takes the odd row: 5 troughs give rows 0 to 2 and 3 to 4. Both get the `ends`
  // of the whole sheet, since the last row on the left ends with the first on the right.
  const half = Math.ceil(count / 2)
  const ends = rollingEnds(starts(), minuteHere())
  const message = fieldText('canmuOverlap')
  return html`<div
    id="canmuMuongContainer"
    @keydown=${move}
    ${dataset({ channelCount: count, muongOrder: JSON.stringify(troughsOfRows()) })}
  >
    <h3 class="h6">TG cán thực tế theo mương (${count} mương) — chỉ TG bắt đầu</h3>
    <div class="row g-3">${table(0, half, ends)} ${table(half, count, ends)}</div>
    <p class="form-text mb-0">Chỉ nhập TG bắt đầu cán; TG kết thúc = TG bắt đầu mương kế (24h)</p>
    ${message ? html`<div class="alert alert-danger py-2 mt-2 mb-0" id="canmuOverlapBanner" role="alert">⚠ ${message}</div>` : nothing}
  </div>`
}

// Ticking matters only while this stage is open; no times are passed, so what is typed in the
// fields is kept.
onTroughs(() => fieldText('batchStage') === 'canmu' && setRows(troughsHere()))
// `shared` names the key by which rows of two machines are matched on saving, the trough number,
// so that two people can enter different troughs of one sheet.
registerRows('canmu', {
  view,
  load,
  collect: () => ({ params: { canmuChannels: collectCanmuMuongData() } }),
  check,
  shared: { canmuChannels: ({ muong }: RolledTrough) => muong },
  merged: { canmuChannels: withEnds },
})

publish({ collectCanmuMuongData, _validateCanmuTimeOverlap: rollingTimesFit })
