// The troughs as they lie in the factory, above the rolling table: what still waits, what each line is rolling, and in
// which order. It follows the table at every key; or it plays the rolling of one day's latex.
import { html, nothing } from 'lit-html'
import { failure, skeleton } from '#components/screens'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import { productionDay } from '#sanxuat/lines/core/line-days'
import { expectedMinute, minuteOnSheet } from '#sanxuat/rolling/core/rolling-order'
import { spillDays } from '#sanxuat/rolling/core/rolling-windows'
import {
  addTyped,
  mergeRuns,
  type PendingTrough,
  pendingTroughs,
  stateAt,
  troughFloor,
  type TroughRun,
  troughRuns,
  type TypedStart,
} from '#sanxuat/rolling/core/trough-runs'
import { batchDay } from '#sanxuat/rolling/core/troughs'
import { SanxuatStages } from '#sanxuat/stages'
import { tankName } from '#sanxuat/processing/batch-marks'
import { type RollingRow, rollingRows } from './rolling-rows'
import { daySheets, sheetsProblem, sheetsWhole } from '#sanxuat/processing/day-sheets'
import { coagulationDay, loadWindows, shiftInfo, rollingWindowsOf } from '#sanxuat/processing/shift-windows'
import { batches, processing } from '#sanxuat/processing/processing-state'
import {
  absoluteMinutes,
  addDays,
  daysBetween,
  fromAbsoluteMinutes,
  showDay,
  showShortDay,
  timeNow,
  today,
} from '#utils/dates'
import { collection, db, getDocsFromServer, query, where } from '#utils/db'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { modules, publish } from '#utils/modules'
import { minuteTurned, modeButtons, newReplay, type Replay, replayBar, simulatorCard } from '#sanxuat/processing/replay'
import { getMaterialSources } from '#sanxuat/batches/material-sources'
import { openLineRecordTrace } from '#sanxuat/processing/forms'

/** `day`: the coagulation that is played; `position`: minutes since the beginning of its rolling. */
const state = { ...newReplay(), day: '', position: 0 }
/**
 * Size of one block of slots. `banks` cuts the troughs 1 to `maxMuong` into blocks of this many,
 * and the last block may be shorter.
 */
const TROUGHS_PER_BANK = 20
const FOLDED = 'canmuSimFolded'

// ---- from the table

/** A line shows a trough that another one rolled as a hidden row. */
const tableRows = () => [...rollingRows().values()].flat().filter(({ hidden }) => !hidden)

/**
 * Turns a row of the table into a start that `addTyped` can lay over the stored runs. A row that
 * has a saved sheet, or whose time gives no minute, passes null as its start, while the text of
 * the time goes along in either case.
 */
function typedStart({ muong, coagulated, line, time, day, window, saved }: RollingRow): TypedStart {
  const windows = rollingWindowsOf(line, coagulationDay())
  // The windows are those of the day in view, so a row rolled on another day is shifted by whole
  // days. With 9 March in view and 10 March in the row, that is 1 × 1440 minutes. A row without a
  // day is not shifted.
  const ahead = day ? daysBetween(processing.date, day) * 1440 : 0
  // Without a shift there is no sheet to count from, so the minute is estimated from the
  // coagulation day and the time alone. The shift by days is then left out below.
  const minute = window ? minuteOnSheet({ shift: window.code }, windows)(time) : expectedMinute(coagulationDay(), time)
  const startAbs = saved || minute === null ? null : minute + (window ? ahead : 0)
  return { muong, td: coagulated, dc: line, startAbs, tgBatDau: time }
}

// ---- sheets and shifts

/** The sheets of a day that the tables do not follow, for the replay. */
const other = { place: '', records: [] as LineRecord[], read: false, problem: '' }
/**
 * Factory and day together, so that sheets read for one factory are not taken for those of another
 * on the same day.
 */
const placeOf = (day: string) => `${modules.currentFactory}|${day}`
const isFollowed = (day: string) => spillDays(processing.date).includes(day)

/**
 * Fetches the sheets of a replayed day once. Days the tables follow are skipped because
 * `daySheets` holds them, and so is a day already read. A failed read leaves `read` false, so the
 * next call tries again.
 */
async function readSheets(day: string) {
  const place = placeOf(day)
  if (isFollowed(day) || (other.place === place && other.read)) return
  // The place is set before the request goes out: it marks which day is wanted now, and answers
  // are compared with it when they arrive.
  Object.assign(other, { place, records: [], read: false, problem: '' })
  try {
    const sheets = [where('factory', '==', modules.currentFactory), where('taodongDate', '==', day)]
    const { docs } = await getDocsFromServer(query(collection(db, LINE_RECORDS), ...sheets))
    // The id comes last so that the document's own id wins over a stored field of that name.
    const records = docs.map((one) => ({ ...one.data(), id: one.id }) as LineRecord)
    // If the user chose another day while this one was loading, the place has changed and the late
    // answer is dropped instead of overwriting the newer day.
    if (other.place === place) Object.assign(other, { records, read: true })
  } catch (error) {
    console.warn('[CanmuSimulator]', error)
    if (other.place === place) other.problem = (error as Error).message || 'lỗi tải'
  }
}

/**
 * The separately read sheets count only while they belong to this very day and factory. Otherwise
 * the followed sheets are searched, which may give an empty list.
 */
const sheetsOf = (day: string) =>
  (isFollowed(day) || other.place !== placeOf(day) ? daySheets() : other.records).filter(
    ({ taodongDate }) => taodongDate === day,
  )

/** The latex that was worked on the sheet's day names the shifts. */
const shiftsBehind = (record: LineRecord) => [record.productionLine ?? '', addDays(productionDay(record), -1)] as const
/**
 * The minute depends on the plan being loaded, so `loadShifts` has to run before the final
 * drawing.
 */
const minuteOf = (record: LineRecord) => minuteOnSheet(record, rollingWindowsOf(...shiftsBehind(record)))

/** Without its plan a night's sheet does not tell which times lie after midnight. */
async function loadShifts(days: readonly string[]) {
  // Keyed by line and day as text, because two equal pairs would be different keys as arrays. Ten
  // sheets of one line and day thus ask for one plan.
  const wanted = new Map(days.flatMap(sheetsOf).map((record) => [shiftsBehind(record).join('|'), shiftsBehind(record)]))
  // Sheets without a line or a day have no plan to ask for. Each load handles its own failure, so
  // one unreadable plan does not hold up the others.
  const missing = [...wanted.values()].filter(([line, day]) => line && day && !rollingWindowsOf(line, day))
  await Promise.all(
    missing.map(([line, day]) => loadWindows(line, day).catch((error) => console.warn('[CanmuSimulator]', error))),
  )
}

// ---- the floor

/** Oldest first. */
function daysInView(rows: readonly RollingRow[]): string[] {
  if (state.mode === 'replay') return [state.day]
  // Dates written year first sort correctly as text.
  const days = [...new Set(rows.map(({ coagulated }) => coagulated))].sort()
  // The list must hold at least one day, since `floorNow` takes its last entry without checking.
  return days.length ? days : [today()]
}

/**
 * Builds the whole floor anew from the table, the batches and the sheets; nothing is kept between
 * calls. Drawing and the replay's clock both call it, so slow work does not belong here.
 */
function floorNow() {
  const rows = tableRows()
  const days = daysInView(rows)
  const main = days.at(-1)!
  // This runs at every key: of hundreds of batches only a few are of these days.
  const wanted = new Set([...days, addDays(main, 1)])
  const near = batches.filter((batch) => wanted.has(batchDay(batch)))
  const runs = mergeRuns(days.map((day) => troughRuns(day, near, sheetsOf(day), minuteOf)))
  // The typed starts are added to `runs` itself, so this has to come before the floor and the
  // pending troughs are derived from it. Rows of days not in view, as happens in a replay, are
  // left out.
  addTyped(runs, rows.filter(({ coagulated }) => days.includes(coagulated)).map(typedStart))
  return { ...troughFloor(runs, main), days, pending: pendingTroughs(near, days, runs) }
}
type Floor = ReturnType<typeof floorNow>

/**
 * The minute for which the floor is drawn: the clock in live mode, otherwise the start of the
 * rolling plus the slider. Position 90 is an hour and a half after the start.
 */
const momentOf = ({ winStartAbs }: Floor) =>
  state.mode === 'live' ? absoluteMinutes(today(), timeNow())! : winStartAbs + state.position

// ---- the picture

function lineName(id: string) {
  if (!id) return 'Chưa cán'
  const lines = SanxuatStages.getDCLinesForFactory(modules.currentFactory ?? '')
  const at = lines.findIndex((line) => line.id === id)
  return lines[at]?.name ?? `Dây chuyền ${at < 0 ? (/\d+/.exec(id)?.[0] ?? id) : at + 1}`
}

const sourceName = (id: string) => getMaterialSources().find((source) => source.id === id)?.name ?? id

/**
 * The keys are the answers of `stateAt`. `legend` leaves out the entry without a sign.
 */
const states = {
  none: { sign: '', name: 'trống', colour: '' },
  chua: { sign: '○', name: 'chờ cán', colour: 'background:var(--k-info-soft)' },
  dang: { sign: '►', name: 'đang cán', colour: 'background:var(--k-warn-soft)' },
  da: { sign: '✓', name: 'đã cán', colour: 'background:var(--k-ok-soft)' },
}

/**
 * Draws one trough as it stands at the given minute, so the same run changes its look as the
 * replay moves on. A trough without a run is an empty slot that cannot be clicked.
 */
function strip(trough: number, run: TroughRun | undefined, minute: number) {
  if (!run) return html`<span class="k-slot" title="Mương ${trough} · trống"><b>${trough}</b></span>`
  const reached = stateAt(run, minute)
  const { sign, name, colour } = states[reached]
  const { batchId, batchNo, recordId, startAbs, endAbs, order, dc, ca, crew, product, source, td, tgCanDuKien } = run
  const clock = (absolute: number | null) => (absolute === null ? '' : fromAbsoluteMinutes(absolute).time)
  const rolled = startAbs === null ? null : fromAbsoluteMinutes(startAbs).day
  // Only for a trough already rolled on a day other than the one shown. The slot then carries that
  // day in place of the time, which alone would be read as today's.
  const otherDay = reached === 'da' && rolled && rolled !== fromAbsoluteMinutes(minute).day ? showShortDay(rolled) : ''
  const traced = !!(batchId || recordId)
  // Parts that are unknown come out empty, null or false here and are filtered out before joining,
  // so the separators never double up.
  const title = [
    `Mương ${trough}`,
    name,
    batchNo && `Hồ ${batchNo}`,
    product,
    sourceName(source),
    `đánh đông ${showDay(td)}`,
    startAbs === null
      ? tgCanDuKien && `dự kiến cán ${tgCanDuKien}`
      : `cán ${clock(startAbs)}–${clock(endAbs)} ${otherDay}`.trim(),
    dc && lineName(dc),
    ca && `${shiftInfo(ca).name} ${crew}`.trim(),
    traced && 'bấm để truy xuất',
  ]
  const content = html`<b>${trough}</b>${
      order === null
        ? nothing
        : html`<span class="k-slot-mark" style="background:${run.seqColor}" title="Thứ tự cán, ${lineName(dc)}"
            >${order}</span
          >`
    }
    <span class="d-block">${tankName(batchNo)}</span>
    <span class="d-block">${sign} ${otherDay || clock(startAbs) || tgCanDuKien}</span>`
  const text = title.filter(Boolean).join(' · ')
  // Only a slot with a batch or a sheet behind it becomes a button, since tracing needs one of the
  // two.
  return traced
    ? html`<button
        type="button"
        class="k-slot"
        style=${colour}
        title=${text}
        data-state=${reached}
        @click=${() => CanmuSimulator.openTrace(recordId, trough, batchId)}
      >
        ${content}
      </button>`
    : html`<span class="k-slot" style=${colour} title=${text} data-state=${reached}>${content}</span>`
}

/**
 * There is no sheet for such a trough yet, so the trace is opened with an empty record id and
 * finds its way by the batch.
 */
const stripPending = (trough: number, { batchNo, batchId, td }: PendingTrough) =>
  html`<button
    type="button"
    class="k-slot cms-pending"
    style="background:var(--k-warn-soft);border-color:var(--k-c3)"
    title="Mương ${trough} · Hồ ${batchNo} · đánh đông ${showDay(
      td,
    )} · CHƯA bấm hoàn tất bước Tạo Đông ⇒ chưa vào bảng Cán · bấm để xem hồ"
    @click=${() => CanmuSimulator.openTrace('', trough, batchId)}
  >
    <b>${trough}</b>
    <span class="d-block">${tankName(batchNo) || 'Hồ'} · chưa xong Tạo Đông</span>
  </button>`

/**
 * Both ends are included: 21 to 40 gives twenty slots. A run takes precedence over a pending batch
 * on the same trough.
 */
function bank(first: number, last: number, { byMuong, pending }: Floor, minute: number) {
  const numbers = Array.from({ length: last - first + 1 }, (_, at) => first + at)
  return html`<div class="cms-bank-wrap">
    <h4 class="cms-bank-head h6 mb-1">Mương ${first}–${last}</h4>
    <div class="cms-bank k-lane">
      <div class="k-lane-part flex-grow-1">
        ${numbers.map((trough) => {
          const waiting = byMuong.has(trough) ? undefined : pending.get(trough)
          return waiting ? stripPending(trough, waiting) : strip(trough, byMuong.get(trough), minute)
        })}
      </div>
    </div>
  </div>`
}

/**
 * One entry for each line that has a trough on this floor. Troughs without a line add nothing.
 */
function legend({ byMuong }: Floor) {
  const lines = new Map([...byMuong.values()].flatMap(({ dc, seqColor }) => (dc ? [[dc, seqColor] as const] : [])))
  return html`<p class="text-secondary m-0">
    ${Object.values(states)
      .filter(({ sign }) => sign)
      .map(({ sign, name, colour }) => html`<span class="k-slot-key" style=${colour}></span> ${sign} ${name}&emsp;`)}
    ${[...lines]
      .sort(([a], [b]) => (a < b ? -1 : 1))
      .map(
        ([dc, colour]) =>
          html`<span class="k-slot-mark" style="background:${colour}">1</span> thứ tự cán, ${lineName(dc)}&emsp;`,
      )}
  </p>`
}

function banks(floor: Floor) {
  const unread = state.mode === 'replay' && !isFollowed(state.day)
  // The failure has to be checked before the skeleton: after a failed read `read` is false too,
  // and the skeleton would stay for good.
  if (unread && other.problem)
    return failure('Không đọc được phiếu cán của ngày này.', 'Kiểm tra mạng rồi thử lại.', () => void gather())
  if (unread && !other.read) return skeleton()
  const minute = momentOf(floor)
  // With 45 troughs this gives three blocks, starting at 1, 21 and 41; the last is cut to 41–45
  // below.
  const firsts = Array.from(
    { length: Math.ceil(floor.maxMuong / TROUGHS_PER_BANK) },
    (_, at) => at * TROUGHS_PER_BANK + 1,
  )
  return html`${
    !unread && sheetsProblem() && !sheetsWhole()
      ? html`<p class="text-danger m-0" role="status">
          ⚠ Chưa đọc được phiếu cán: mương đã cán có thể hiện là đang chờ.
        </p>`
      : nothing
  }
  ${firsts.map((first) => bank(first, Math.min(first + TROUGHS_PER_BANK - 1, floor.maxMuong), floor, minute))}
  ${legend(floor)}`
}

/**
 * Choosing another day starts from position 0 and gathers again because its sheets may have to be
 * read, whereas sliding and playing only redraw. A new speed takes effect at the next step.
 */
function body() {
  const floor = floorNow()
  const { day, time } = fromAbsoluteMinutes(momentOf(floor))
  return html`<div class="card-body vstack gap-2">
    <div class="k-bar align-items-center">
      ${modeButtons(state.mode, (mode) => void CanmuSimulator.setMode(mode))}
      <span class="text-secondary"
        >${state.mode === 'live' ? '⏱' : '🕓'} ${time} · ${showDay(day)} · mẻ
        ${floor.days.map((one) => showDay(one)).join(', ')}</span
      >
    </div>
    ${
      state.mode === 'replay'
        ? replayBar({
            id: 'canmuSim',
            state,
            dayLabel: 'Ngày đánh đông',
            day: state.day,
            chooseDay(chosen) {
              if (!chosen) return
              Object.assign(state, { day: chosen, position: 0 })
              void gather()
            },
            togglePlay() {
              state.playing = !state.playing
              card.draw()
            },
            minute: state.position,
            last: floor.winEndAbs - floor.winStartAbs,
            slide(minute) {
              state.position = minute
              card.draw()
            },
            time,
            setSpeed: (speed) => (state.speed = speed),
          })
        : nothing
    }
    ${banks(floor)}
  </div>`
}

let folded = deviceText(FOLDED) === '1'
/**
 * The toggle event also fires when drawing itself sets `open`; the comparison stops there, so a
 * drawing does not set off another. While folded, the body is not computed at all.
 */
const view = () =>
  html`<details
    class="card"
    ?open=${!folded}
    @toggle=${({ target }: Event) => {
      if (folded === !(target as HTMLDetailsElement).open) return
      folded = !folded
      keepOnDevice(FOLDED, folded ? '1' : undefined)
      card.draw()
    }}
  >
    <summary class="card-header"><b>🧱 Mô phỏng mương cán</b></summary>
    ${folded ? nothing : body()}
  </details>`

const turned = minuteTurned()
/**
 * In live mode the turn of the minute decides. In a replay this moves the position on by the
 * speed, but only while playing.
 */
const card = simulatorCard(view, () => {
  if (state.mode === 'live') return turned()
  if (!state.playing) return false
  const { winStartAbs, winEndAbs } = floorNow()
  // Stops exactly at the end: at position 595 of 600 with speed 10 it lands on 600, and the next
  // statement ends the playing.
  state.position = Math.min(state.position + state.speed, winEndAbs - winStartAbs)
  state.playing = state.position < winEndAbs - winStartAbs
  return true
})

/**
 * Draws at once with what is there, then again when all is read. The sheets come before the
 * shifts, because `loadShifts` learns from the sheets which plans it needs.
 */
async function gather() {
  card.draw()
  const days = daysInView(tableRows())
  if (state.mode === 'replay') await readSheets(state.day)
  await loadShifts(days)
  card.draw()
}

export const CanmuSimulator = {
  async render(box?: string) {
    card.place(box)
    await gather()
  },
  async setMode(mode: Replay['mode']) {
    if (mode === state.mode) return
    // Playing stops on every change of mode, so a replay does not run on when one comes back to
    // it.
    Object.assign(state, { mode, playing: false })
    // The day must be set before gathering, which reads the sheets of `state.day`. The day last
    // played is kept, but it starts from the beginning again.
    if (mode === 'replay') Object.assign(state, { day: state.day || coagulationDay() || today(), position: 0 })
    await gather()
  },
  /** Its tank, trucks and treatment. What nobody has rolled yet has only its batch. */
  openTrace: (recordId: string | null, trough: number, batchId: string | null) =>
    void openLineRecordTrace(recordId || null, null, trough, batchId || null),
}

publish({ CanmuSimulator })
