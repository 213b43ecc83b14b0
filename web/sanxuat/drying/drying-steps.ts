// The buttons of a drying table: trolleys out of crumbing, and the times that follow from the interval of the oven.
import { showConfirm } from '#components/dialog'
import { drawNow, redraw } from '#components/screens'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { carriedExits, missingEntries } from '#sanxuat/drying/core/drying-days'
import { recordLoads } from '#sanxuat/crumbing/core/filled-trolleys'
import { exitTimes } from '#sanxuat/drying/core/oven-run'
import { isPackedIn, lotCode } from '#sanxuat/lots/core/finished-lots'
import { newPlace } from '#sanxuat/processing/day-entries'
import { minutesOf, showMinutes } from '#utils/dates'
import { collection, db, getDocs, query, where } from '#utils/db'
import { notify } from '#utils/notify'
import {
  type DryingBlock,
  ovenCapacity,
  crumbedFor,
  dryingDraft,
  dryingBlocks,
  hasTemperature,
  exitIntervalOf,
  isEmpty,
  logRows,
  type DryingTableRow,
  storedTimes,
  timeLabel,
  typed,
} from './drying-block'

/**
 * The blocks are built anew on each call, so a block fetched before a change to the draft does not
 * show that change. Steps that alter the draft call this again afterwards.
 */
const blockOf = (line: string) => dryingBlocks().find((block) => block.line.id === line)

// ---- trolleys

/** Takes in what crumbing filled and the table does not have; tells how many. */
export function fillFromCrumbing(line: string): number {
  // The result is the growth of the table: rows are counted, the line joins the `filled` set of
  // the draft, and rows are counted again. With 3 rows before and 5 after it is 2; a line already
  // in the set changes nothing there.
  const before = blockOf(line)?.rows.length ?? 0
  dryingDraft().filled.add(line)
  const now = blockOf(line)?.rows.length ?? 0
  redraw()
  return now - before
}

/** Trolleys without a time are given out anew. */
export function refillTrolleys(line: string) {
  const { removed, filled } = dryingDraft()
  // Trolleys of an earlier day and those taken over from another line are left out, here and in
  // the counts of the message.
  const own = (row: DryingTableRow) => !row.carried && !row.from
  const rows = blockOf(line)?.rows ?? []
  const empty = rows.filter((row) => own(row) && isEmpty(row))
  const kept = rows.filter((row) => own(row) && !isEmpty(row)).length
  // An empty trolley is marked as removed only if crumbing no longer has its number. One that
  // crumbing still has keeps its row, so it is counted both among the empty ones and among the new
  // ones in the message.
  for (const { key, record, trolleyNo, stored } of empty)
    if (!recordLoads(record).has(trolleyNo)) removed.set(key, storedTimes(stored))
  // The other direction: a trolley marked as removed comes back once crumbing has its number. Keys
  // read `record|number`, and the number must be converted because the loads are looked up by a
  // numeric key. Deleting from a Map while walking its keys is allowed in JavaScript.
  for (const key of removed.keys()) {
    const [record, number] = key.split('|')
    const sheet = rows.find((row) => row.record.id === record)?.record
    if (sheet && recordLoads(sheet).has(Number(number))) removed.delete(key)
  }
  filled.add(line)
  // Read again after the marks and `filled` have changed; `rows` above still describes the table
  // as it was.
  const now = blockOf(line)?.rows ?? []
  const added = now.filter((row) => own(row) && isEmpty(row)).length
  const { trolleys, troughs } = crumbedFor(line)
  redraw()
  notify(
    `↺ Cấp lại: gỡ ${empty.length} thùng trống, cấp mới ${added}${kept ? ` · giữ ${kept} thùng đã có giờ` : ''} | Băm Tinh: ${trolleys} thùng / ${troughs} mương · trong lò: ${now.length} — bấm 💾 Lưu Sấy để ghi`,
    'success',
  )
}

/** The lot that holds its bales. Without a network the server says so later. */
const lotOf = ({ record, trolleyNo }: DryingTableRow) =>
  getDocs(query(collection(db, FINISHED_LOTS), where('sourceLineRecordIds', 'array-contains', record.id))).then(
    ({ docs }) =>
      docs.map((one) => one.data() as FinishedLot).find((lot) => isPackedIn(lot, { record: record.id, trolleyNo })),
    () => undefined,
  )

/**
 * An empty trolley goes at once. One with a time must first be free of a lot and then be
 * confirmed, and the draft is not touched before both answers are in.
 */
export async function removeTrolley(row: DryingTableRow) {
  const { trolleyNo, key, place, stored } = row
  if (!isEmpty(row)) {
    const lot = await lotOf(row)
    if (lot) return notify(`Thùng #${trolleyNo} đã vào lô ${lotCode(lot)}: gỡ / xóa lô đó trước.`, 'error')
    const question = `Thùng #${trolleyNo} ĐÃ có giờ vào/ra lò. Gỡ khỏi lò sẽ mất giờ đó. Chắc chắn?`
    if (!(await showConfirm(question))) return
  }
  const mine = dryingDraft()
  // A trolley found in the `cross` list of the draft is simply struck from that list. Any other
  // gets a mark in `removed`, with the times stored for it at that moment.
  if (mine.cross.some((one) => one.place === place)) mine.cross = mine.cross.filter((one) => one.place !== place)
  else mine.removed.set(key, storedTimes(stored))
  typed().dropRow(place)
  notify(`Đã gỡ thùng #${trolleyNo} — bấm 💾 Lưu Sấy để ghi lại`, 'info')
}

// ---- times

const putTime = ({ place, stored, trolleyNo }: DryingTableRow, column: 'in' | 'out', time: string) =>
  typed().put(place, column, time, column === 'in' ? stored?.timeIn : stored?.timeOut, {
    kind: 'time',
    label: timeLabel(column, trolleyNo),
  })

/** The first trolley enters when the oven is at its temperature. */
const firstEntry = ({ line, oven }: DryingBlock) =>
  oven.ovenReadyTime || oven.ovenStartTime || logRows(line.id).find(({ from }) => minutesOf(from) !== null)?.from || ''

/**
 * Entries that are missing, and the exits: with `force` also those that have one. `overflow`: trolleys that would leave
 * after the shutdown stay in the oven.
 */
function reckonTimes(line: string, force = false): { overflow: number } {
  const block = blockOf(line)
  // An interval of 0 stands for none here: nothing is written then, and the callers check for it
  // beforehand to show their own message.
  const interval = block ? exitIntervalOf(block.oven) : 0
  if (!block || !interval) return { overflow: 0 }
  const capacity = ovenCapacity(block.line)
  // The position in `own` links a row to its entry and its exit in all that follows, so the list
  // must keep its order and length.
  const own = block.rows.filter(({ carried, elsewhere }) => !carried && !elsewhere)
  const waiting = own.map(({ timeIn, load: { filledAt } }) => ({ timeIn, filledAt }))
  const entries = missingEntries(waiting, interval, firstEntry(block))
  for (const [at, time] of entries) putTime(own[at]!, 'in', time)
  // The rows were built before the entries were put, so they do not show them yet. The new entries
  // are merged in by position, otherwise the exits would be reckoned without them.
  const timeIn = own.map((row, at) => entries.get(at) ?? row.timeIn)
  const exits = exitTimes(
    own.map(({ timeOut, stored }, at) => ({
      timeIn: timeIn[at],
      timeOut,
      exitConfirmed: !!timeOut && !!stored?.exitConfirmed,
    })),
    { ...block.oven, ovenShutdownTime: block.closes, interval, trolleys: capacity },
  )
  let overflow = 0
  const put = (row: DryingTableRow, time: string) => {
    // A locked exit stays even with `force`, and it leaves before the count, so `overflow` holds
    // only trolleys whose exit was really set to empty. With `force` that empty time also replaces
    // an exit entered earlier.
    if (row.lockOut || (row.timeOut && !force)) return
    if (!time) overflow++
    putTime(row, 'out', time)
  }
  for (const [at, time] of exits.times) put(own[at]!, time)

  // Trolleys of earlier days leave as those of this one enter.
  const inside = block.rows.filter(({ carried, stored }) => carried && !stored?.timeOut)
  // The first readable entry in the order of the rows, not the earliest by the clock. Without one
  // the carried trolleys have nothing to be pushed out by and keep their exits as they are.
  const first = minutesOf(timeIn.find((time) => minutesOf(time) !== null))
  if (first !== null)
    for (const [at, minute] of carriedExits(inside.length, capacity, interval, first).entries())
      put(inside[at]!, showMinutes(minute))
  redraw()
  return { overflow }
}

/**
 * The temperatures are asked for before anything changes. The trolleys are filled in before the
 * interval is checked, so without an interval the new trolleys remain and only the times are
 * missing.
 */
export function fillAllTimes(line: string) {
  if (!hasTemperature(line))
    return notify(
      '⚠ Chưa nhập KHUNG NHIỆT ĐỘ — bấm "+ Khung nhiệt", nhập Từ giờ + ĐĐ TRƯỚC khi cấp số/tính giờ.',
      'warning',
    )
  fillFromCrumbing(line)
  // Fetched after the filling, so that it includes the trolleys that were just added.
  const block = blockOf(line)
  if (!block || !exitIntervalOf(block.oven))
    return notify('Đã cấp số thùng. Nhập Chu kỳ ra lò (phút:giây) để tự tính giờ vào/ra.', 'warning')
  // Counts the rows that `reckonTimes` will pass over because their exit is locked, so that the
  // message can say which times did not follow the new order.
  const locked = block.rows.filter(({ lockOut, timeOut, elsewhere }) => lockOut && timeOut && !elsewhere).length
  const { overflow } = reckonTimes(line, true)
  // A count of 0 gives 0 instead of a text and is dropped by the filter below.
  const more = [
    overflow && ` · ${overflow} thùng ra sau giờ tắt lò → giữ trong lò`,
    locked &&
      ` · ⚠ ${locked} thùng GIỮ NGUYÊN giờ ra CŨ vì ô bị KHÓA THEO CA (ca khác nhập) — FIFO không tính lại được cho các thùng này`,
  ]
  notify(`Đã cấp số + tính giờ vào/ra${more.filter(Boolean).join('')}`, overflow || locked ? 'warning' : 'success')
}

/**
 * Fills gaps only: exits that are there stay, no trolleys are fetched from crumbing, and
 * temperatures are not asked for.
 */
export function calculateTimes(line: string) {
  const block = blockOf(line)
  if (!block || !exitIntervalOf(block.oven)) return notify('Nhập Chu kỳ ra lò (phút:giây) để tính giờ.', 'warning')
  const { overflow } = reckonTimes(line)
  notify(
    overflow ? `Đã tính giờ · ${overflow} thùng ra sau giờ tắt lò → giữ trong lò` : 'Đã tính giờ vào/ra còn thiếu',
    overflow ? 'warning' : 'success',
  )
}

// ---- the log of temperatures

export function addTemperature(line: string) {
  const place = newPlace('newlog')
  // Must be read before the new row is pushed, otherwise the last row would be the new one. If the
  // last reading ends at 08:00, the new one starts at 08:00.
  const last = logRows(line).at(-1)?.to ?? ''
  dryingDraft().log.push({ place, line })
  if (last) typed().put(place, 'from', last, '', { kind: 'time' })
  // Drawn at once, because the field has to be in the document before it can be looked up by its
  // `data-log` attribute.
  drawNow()
  const field = document.querySelector<HTMLInputElement>(`[data-log="${place}"]`)
  // A field inside closed details cannot take the focus, so they are opened first.
  field?.closest('details')?.setAttribute('open', '')
  field?.focus()
}

export function removeTemperature(place: string) {
  const mine = dryingDraft()
  // A row that exists only in the draft is forgotten; any other is noted in `logRemoved` by its
  // place.
  if (mine.log.some((one) => one.place === place)) mine.log = mine.log.filter((one) => one.place !== place)
  else mine.logRemoved.add(place)
  typed().dropRow(place)
}
