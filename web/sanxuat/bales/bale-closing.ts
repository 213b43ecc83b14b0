// The bales of a day close shift by shift, by themselves: whoever looks at them and may count them also stores which shifts
// are complete. Above the cards of the tanks and compartments stands how far the day is.
import { html, nothing } from 'lit-html'
import { redraw, show } from '#components/screens'
import {
  type DayClosing,
  SHIFT_SCHEDULES,
  type ShiftEntry,
  type ShiftSchedule,
  shiftScheduleId,
} from '#records/shift-schedules'
import {
  type ClosingOfDay,
  type ClosingShift,
  closingChanges,
  closingOfDay,
  type CountedPlace,
  hangingTrolleys,
  leftByShift,
  tankPlace,
} from '#sanxuat/bales/core/bale-days'
import { compartmentBales } from '#sanxuat/bales/core/bales'
import { compartmentTrolleys } from '#sanxuat/compartments/core/compartment-trolleys'
import { campaignLabel, compartmentKey } from '#sanxuat/lines/core/line-days'
import { type ShiftGroups, shiftsEndingOn, splitKey } from '#sanxuat/bales/core/tank-balance'
import type { TankTrolleys } from '#sanxuat/bales/core/tank-trolleys'
import { SxPerm } from '#sanxuat/perm'
import { forgetPlans, productionShiftsNow, shiftPlan, shiftsNow } from '#sanxuat/shifts/shift-plans'
import { SanxuatStages } from '#sanxuat/stages'
import { countedNow } from '#sanxuat/timeline'
import { campaignsHere, shiftsOfDay } from '#sanxuat/compartments/compartment-counts'
import { sheetsRead, takeStored } from '#sanxuat/processing/day-sheets'
import { shiftInfo } from '#sanxuat/processing/shift-windows'
import { batches, processing, workspace } from '#sanxuat/processing/processing-state'
import { liveLists } from '#sanxuat/processing/processing-state'
import { addDays, showDay } from '#utils/dates'
import { arrayUnion, db, doc, getDoc, setDoc } from '#utils/db'
import { modules, publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { shiftGroupsOf, tankOf, tanksOfWeek } from './day-tanks'
import { loadWeekSheets, weekFailed, weekRead } from './week-sheets'
import { onChanged } from '#utils/news'
import { isEqual } from '#utils/together/merge'

/**
 * Bales of this group are counted by compartment, those of the others by tank; the comparisons
 * with it below choose between the two ways.
 */
const COAGULUM = 'muTap'
/** Centrifuged latex has no bales. */
const groupHere = () => {
  // The empty string means that there is nothing to close: strip, again, storeClosing and
  // noteCorrections all stop on it.
  const group = workspace()?.lineGroup ?? ''
  return group === 'lyTam' ? '' : group
}
/**
 * Uses the factory of the moment, so the same day can give another id after an await.
 */
const idOf = (day: string) => shiftScheduleId(modules.currentFactory ?? '', day)

// ---- how far a day is

const lineHere = () =>
  SanxuatStages.getDCLinesForFactory(modules.currentFactory ?? '').find(({ lineGroup }) => lineGroup === groupHere())
    ?.id

/** Those that end on the day; undefined while a plan is being read. */
function expectedShifts(line: string, day: string) {
  if (groupHere() === COAGULUM) {
    const inOrder = shiftsOfDay(day)?.map(({ code }) => code)
    // Codes missing from inOrder go last. Two of them give Infinity - Infinity, which is NaN, and
    // || 0 makes that a tie, so they keep the plan's order: with inOrder B, A the plan X, A, Y, B
    // becomes B, A, X, Y. The slice keeps sort from reordering the plan itself.
    const place = ({ code }: ShiftEntry) => (inOrder?.includes(code) ? inOrder.indexOf(code) : Infinity)
    return (
      inOrder &&
      productionShiftsNow(line, day)
        ?.slice()
        .sort((one, other) => place(one) - place(other) || 0)
    )
  }
  // A shift from 22:00 to 06:00 stands in the plan of the day before but ends on this one, so both
  // plans must be there.
  const [before, own] = [shiftsNow(line, addDays(day, -1)), shiftsNow(line, day)]
  return before && own && shiftsEndingOn(before, own)
}

/** The shifts that pressed each tank: the same for all days of one drawing. */
type Pressed = Map<TankTrolleys, ShiftGroups>

/** Undefined while a tank or the plan of a shift is being read. */
function tanksOf(day: string, pressed: Pressed): CountedPlace[] | undefined {
  const places: CountedPlace[] = []
  // Batches not yet placed. Each tank with trolleys takes its id out, so the last line adds just
  // the rest and no batch is listed twice.
  const ids = new Set(batches.map(({ id }) => id))
  for (const [id, tank] of Object.entries(tanksOfWeek())) {
    const batch = tankOf(id)
    // Undefined means still being read and holds up the whole day; another falsy value means no
    // batch for this tank, which is then passed over.
    if (batch === undefined) return undefined
    if (!batch) continue
    // The key is the tank object itself, so the second day of a drawing finds the groups worked
    // out for the first. Pending groups are not kept.
    const shifts = pressed.get(tank) ?? shiftGroupsOf(tank)
    if (shifts.pending) return undefined
    pressed.set(tank, shifts)
    ids.delete(id)
    places.push(tankPlace(batch, shifts.groups, day))
  }
  // Tanks without trolleys may have counts.
  return [...places, ...batches.filter(({ id }) => ids.has(id)).map((batch) => tankPlace(batch, [], day))]
}

function compartmentsOf(day: string): CountedPlace[] | undefined {
  const windows = shiftsOfDay(day)
  const campaigns = campaignsHere()
  return (
    windows &&
    [...new Set(campaigns.map(compartmentKey))].map((key) => {
      // Campaigns with the same key share one compartment and are counted as one place. The key
      // came from this very list, so own has at least one record.
      const own = campaigns.filter((record) => compartmentKey(record) === key)
      const { ca, extra } = compartmentBales(own)
      // A label such as "Ngăn 1" stays, while a bare "1" gets the word in front.
      const label = campaignLabel(own[0]!)
      return {
        name: label.startsWith('Ngăn') ? label : `Ngăn ${label}`,
        counts: ca,
        extra,
        left: leftByShift(compartmentTrolleys(own, new Map()), windows, day),
      }
    })
  )
}

/** Undefined while something is being read: half a day would look complete. */
function closingNow(day: string, pressed: Pressed = new Map()): ClosingOfDay | undefined {
  const line = lineHere()
  // Loaded says only that a list has answered, not that it is complete, which is why storeClosing
  // calls takeStored before it writes.
  if (!line || !liveLists.batches?.loaded || !liveLists.records?.loaded || !sheetsRead() || !weekRead())
    return undefined
  const expected = expectedShifts(line, day)
  const coagulum = groupHere() === COAGULUM
  const places = expected && (coagulum ? compartmentsOf(day) : tanksOf(day, pressed))
  if (!places) return undefined
  // For tanks, places exists only if no tankOf was undefined, so a falsy one here means no batch.
  // Compartments pass no trolleys to the check for hanging ones.
  const tanks = coagulum ? [] : Object.entries(tanksOfWeek()).flatMap(([id, tank]) => (tankOf(id) ? tank : []))
  return closingOfDay(day, expected, places, hangingTrolleys(tanks, day))
}

// ---- what is stored of it

type State = Pick<ShiftSchedule, 'banhChot' | 'banhChotNgay'> & { at: number }
/**
 * Serves both as the age at which a stored state is read again and as the beat of the strip's
 * timer.
 */
const MAX_AGE_MS = 60_000
/** Between two writes of a page for one day. */
const WRITE_GAP_MS = 20_000

/**
 * The last known state by document id, filled by readState and brought up to date by storeClosing
 * after its own write.
 */
const states = new Map<string, State>()
const reading = new Map<string, Promise<State | undefined>>()
/** When the state was last asked for, and last written. */
const asked = new Map<string, number>()
/**
 * Kept in this page only: two open pages each have their own gap.
 */
const written = new Map<string, number>()
const writing = new Set<string>()
let later: ReturnType<typeof setTimeout> | undefined

async function readState(id: string): Promise<State | undefined> {
  // Noted before the read, so a failed one also counts. Otherwise the again() below would ask anew
  // at once, and without a network that would go round and round.
  asked.set(id, Date.now())
  try {
    // A document that does not exist yet gives an empty state, not a missing one, so storeClosing
    // may go on and create it.
    const stored = (await getDoc(doc(db, SHIFT_SCHEDULES, id))).data() as ShiftSchedule | undefined
    const { banhChot, banhChotNgay, lineSchedules } = stored ?? {}
    const state = { banhChot, banhChotNgay, at: Date.now() }
    // Set before the plan is compared: if shiftPlan fails, the catch still returns what was just
    // read.
    states.set(id, state)
    // Pages stay open for days: with an old plan, two of them would open and close the same shift in turns.
    const planned = (await shiftPlan(id))?.lineSchedules
    if (!isEqual(planned, lineSchedules)) forgetPlans(id)
    return state
  } catch (error) {
    console.warn('[banhChot]', (error as Error).message)
    return states.get(id)
  } finally {
    reading.delete(id)
    again()
  }
}

function loadClosing(day: string, again = false): Promise<State | undefined> {
  const id = idOf(day)
  const known = states.get(id)
  // A read under way is shared even when a fresh one is asked for; again only passes over the kept
  // state.
  if (known && !again && Date.now() - known.at < MAX_AGE_MS) return Promise.resolve(known)
  const read = reading.get(id) ?? readState(id)
  reading.set(id, read)
  return read
}

const storedOf = (day: string) => {
  const { banhChot, banhChotNgay } = states.get(idOf(day)) ?? {}
  return { shifts: banhChot?.[groupHere()], day: banhChotNgay?.[groupHere()] }
}

/** Changes from elsewhere that the page does not show yet: what it sees is old. */
const isBehind = () => [liveLists.batches, liveLists.records, liveLists.batchSheets].some((list) => list?.waiting)

async function storeClosing(day: string, closing: ClosingOfDay) {
  const [id, group] = [idOf(day), groupHere()]
  // Without a state read before, there is nothing to compare with. The closing handed in only
  // shows that a write may be due; what gets stored is worked out again below.
  if (!states.has(id) || !group || writing.has(id) || isBehind() || !SxPerm.can('mes', 'edit', 'epbanh')) return
  // Most of what keeps drawings cheap: an unchanged day ends here, and so does the round of
  // again() after a write.
  if (!closingChanges(storedOf(day), closing, countedNow())) return
  // Written at 10:00:00 and called at 10:00:05, this gives 15,000 ms to wait. A day not yet
  // written counts from 0 and goes ahead at once.
  const wait = (written.get(id) ?? 0) + WRITE_GAP_MS - Date.now()
  if (wait > 0) {
    // One timer serves both days, since again() looks at each. It is cleared first so that a day
    // still within its gap can set the next.
    later ??= setTimeout(() => {
      later = undefined
      again()
    }, wait)
    return
  }
  // Set before the outcome is known, so a failed write is not tried again with each drawing but
  // after the gap.
  written.set(id, Date.now())
  writing.add(id) // without a network the write waits: no second one meanwhile
  try {
    // While this waits, the user may switch factory or group; the day would then be worked out for
    // another document than id.
    const isSame = (await takeStored()) && idOf(day) === id && groupHere() === group
    const sure = isSame && closingNow(day)
    const changes = sure && closingChanges(storedOf(day), sure, countedNow())
    if (!changes) return redraw()
    // If only the day changed, this is empty: spreading its length of 0 adds nothing, and
    // banhChotNgay is written alone.
    const shifts = Object.entries(changes.shifts)
    // With merge, the plan, the other groups and the other shifts stay. arrayUnion adds to the
    // history without the page knowing what it holds.
    await setDoc(
      doc(db, SHIFT_SCHEDULES, id),
      {
        factory: modules.currentFactory,
        date: day,
        ...(shifts.length && {
          banhChot: {
            [group]: Object.fromEntries(
              shifts.map(([code, { closing: now, entry }]) => [code, { ...now, lichSu: arrayUnion(entry) }]),
            ),
          },
        }),
        banhChotNgay: { [group]: changes.day satisfies DayClosing },
      },
      { merge: true },
    )
    // Repeats the merge in memory, or the next drawing would find the same changes again. The
    // state is fetched anew because a read may have replaced it during the write; at stays, as it
    // tells when the document was read.
    const before = states.get(id)?.banhChot?.[group]
    const now = shifts.map(([code, { closing: one }]) => [code, { ...before?.[code], ...one }])
    states.set(id, {
      ...states.get(id)!,
      banhChot: { ...states.get(id)?.banhChot, [group]: { ...before, ...Object.fromEntries(now) } },
      banhChotNgay: { ...states.get(id)?.banhChotNgay, [group]: changes.day },
    })
  } catch (error) {
    // The kept state is untouched, so the change is still due and a later drawing tries again.
    return console.warn('[banhChot] ghi trạng thái lỗi:', (error as Error).message)
  } finally {
    // Has to come before the again() below, which would otherwise be turned away by
    // writing.has(id).
    writing.delete(id)
  }
  again() // the last bales may have been counted meanwhile, and the strip be hidden by now
}

/** The bales of these shifts ("2026-02-14|SX-1") were counted anew: closed ones note it in their history. */
async function noteCorrections(keys: readonly string[]) {
  const group = groupHere()
  const { luc, boi } = countedNow()
  for (const khoa of group ? keys : []) {
    const { day, code } = splitKey(khoa)
    // Only a closed shift gets a note. The state may come from memory, where storeClosing enters
    // its own closings, so a correction right after closing is seen too.
    if (!day || !(await loadClosing(day))?.banhChot?.[group]?.[code]?.banhDaChot) continue
    const entry = { hanh: 'sua_sau_du', khoa, luc, boi }
    // Each write catches its own error, so one that fails does not keep the remaining keys from
    // being noted.
    await setDoc(
      doc(db, SHIFT_SCHEDULES, idOf(day)),
      { banhChot: { [group]: { [code]: { lichSu: arrayUnion(entry) } } } },
      { merge: true },
    ).catch((error: Error) => console.warn('[banhChot]', error.message))
  }
}

onChanged('countedBales', noteCorrections)

/** Reads and writes what is due; runs with each drawing. */
function keepUp(day: string, closing: ClosingOfDay | undefined) {
  // Reading goes before writing: while the state is due, nothing is stored, and the again() after
  // the read comes back here. The true is needed because asked is set before the read and at after
  // it, so the kept state can still pass as young enough.
  if (Date.now() - (asked.get(idOf(day)) ?? 0) > MAX_AGE_MS) void loadClosing(day, true)
  else if (closing) void storeClosing(day, closing)
}

// ---- the strip

const STRIP = 'banhChotStrip'

function state({ code, complete, lacking }: ClosingShift, day: string) {
  const stored = storedOf(day).shifts?.[code]
  // Whether a shift is complete comes from the live counts; the stored entry only adds the time.
  if (complete) {
    // Cuts the time out of the text without converting zones: "2026-02-14T06:30:00+07:00" gives
    // "06:30".
    const at = stored?.banhDaChot && stored.banhChotLuc ? ` ${stored.banhChotLuc.slice(11, 16)}` : ''
    return html`<span class="text-success">✓ đủ${at}</span>`
  }
  if (!lacking.length) return html`<span class="text-secondary">chưa hết ca</span>`
  const places = lacking.map(({ name, trolleys }) => `${name} (${trolleys} thùng)`).join(', ')
  return html`<span class="text-danger" title="Chưa ghi số bành cho ca này ở: ${places}"
    >thiếu: ${lacking.map(({ name }) => name).join(', ')}</span
  >`
}

function cell(shift: ClosingShift, day: string) {
  const { code, name, crew, start, end, outside, trolleys, bales, lacking, over, complete } = shift
  const { name: known, color } = shiftInfo(code)
  // Red needs both a shift that is over and a place without a count; while the shift runs, a
  // lacking count leaves the frame plain.
  const frame = complete ? 'border-success' : over && lacking.length ? 'border-danger' : ''
  return html`<div
    class="border rounded px-2 py-1 bg-white ${frame}"
    data-shift=${code}
    title=${outside ? `Ca này không có trong lịch phân ca ngày ${showDay(day)}` : nothing}
  >
    <div class="d-flex gap-2 align-items-baseline">
      <b style="color:${color}">${crew || known || name}${outside ? ' ⚠' : ''}</b>
      <small class="text-secondary">${code}${start && ` · ${start}–${end}`}</small>
    </div>
    <div>${trolleys} thùng · <b>${showNumber(bales)}</b> bành</div>
    ${state(shift, day)}
  </div>`
}

/**
 * Set by the first drawing of the strip and kept from then on, so redrawing does not add more.
 */
let timer: ReturnType<typeof setInterval> | undefined

/** The day in view and the one before. */
function keepUpDays(day: string) {
  // Made anew for each pass, as trolleys may change between drawings.
  const pressed: Pressed = new Map()
  const closing = closingNow(day, pressed)
  keepUp(day, closing)
  // Worked out just to be read and stored, as its last counts may come in late; only the day in
  // view is returned for drawing.
  keepUp(addDays(day, -1), closingNow(addDays(day, -1), pressed))
  return closing
}

/** Also while the strip is hidden: whoever counted the last bales goes on to pack them. */
function again() {
  if (processing.date && groupHere()) keepUpDays(processing.date)
  redraw()
}

function strip() {
  // Shifts end while nobody touches the page.
  timer ??= setInterval(again, MAX_AGE_MS)
  const day = processing.date
  if (!day || !groupHere()) return nothing
  // After a failure the sheets are not asked for here again, or each drawing would start another
  // attempt.
  if (!weekRead() && !weekFailed()) void loadWeekSheets()
  // Drawing also starts reads and writes; they end later and bring their result in through again()
  // or redraw().
  const closing = keepUpDays(day)
  if (!closing) return html`<p class="m-0 text-secondary">Số bành theo ca ${showDay(day)}: đang tính…</p>`
  const { shifts, hanging, complete } = closing
  const done = shifts.filter((shift) => shift.complete).length
  // With 1 of 3 shifts complete this reads "1/3 ca đủ"; a day without shifts gets the hint about
  // the plan instead.
  const title = complete
    ? `✓ Ngày đã đủ số (${shifts.length} ca)`
    : shifts.length
      ? `${done}/${shifts.length} ca đủ`
      : 'Chưa có lịch phân ca ngày này'
  return html`<section class="border rounded p-2 d-grid gap-2 ${complete ? 'border-success' : 'border-warning'}">
    <div class="k-bar align-items-baseline">
      <b>Số bành theo ca ${showDay(day)}</b>
      <small class="text-secondary flex-fill" style="flex-basis:20rem"
        >ca hết giờ và mọi hồ/ngăn có thùng ra lò trong ca đã ghi số bành ⇒ tự tính là ĐỦ; kho thành phẩm lập phiếu nhập
        cho ngày đủ hết các ca</small
      >
      <span class=${complete ? 'fw-semibold text-success' : 'k-st warn'}>${title}</span>
    </div>
    ${
      hanging
        ? html`<p class="m-0 text-danger">
            ⚠ ${hanging} thùng vào lò quá 12 giờ chưa ghi giờ ra — ghi giờ ra ở bước Sấy thì ngày mới tính đủ.
          </p>`
        : nothing
    }
    <div class="d-flex flex-wrap gap-2">
      ${shifts.length ? shifts.map((shift) => cell(shift, day)) : 'Xếp lịch ca ở Quản Lý Ca để tính được ngày đủ số.'}
    </div>
  </section>`
}

show(STRIP, strip)

// Callers through modules may give _bcEval just a day, since pressed then starts as an empty map.
publish({ _bcEval: closingNow, _bcRender: redraw, _bcGhiSuaSauChot: noteCorrections })
