// The hand-over of a drying line from shift to shift, beside the drying form of a line record. The form keeps its rows and
// the list of hand-overs in `dryingSheet`, stores both with the record, and shows `handoverBar()` above its table.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { showConfirm } from '#components/dialog'
import { redraw } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { LINE_RECORDS, type LineRecord, type ShiftHandover } from '#records/line-records'
import type { ShiftEntry } from '#records/shift-schedules'
import { carriedOver, type HandoverState, handoverState } from '#sanxuat/shifts/core/handover'
import { lastShift } from '#sanxuat/shifts/core/moments'
import { LineRecordProcessor } from '#sanxuat/lines/line-record-processor'
import { me } from '#utils/me'
import { knownShifts, shiftDefinitions, shiftName, shiftsOfLine, userShift } from './shift-plans'
import { addDays, showDayTime, thisMoment } from '#utils/dates'
import { db, doc, serverTimestamp } from '#utils/db'
import { whenSent } from '#utils/network'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { reasonOf } from '#utils/reason'
import { whileThere } from '#utils/offline/outbox'
import { runDay } from '#sanxuat/lines/core/line-days'
import { lateSheets } from '#sanxuat/lines/late-sheets'
import { readSheet } from '#sanxuat/processing/day-sheets'
import { lateSheet } from '#sanxuat/processing/table-saving'
import { getScheduleForOven } from '#sanxuat/lines/form-plans'

/** A row of the drying form, as far as shifts go. */
export interface SheetRow {
  trolleyNo?: number | string | null
  timeIn?: string | null
  timeOut?: string | null
  /** The shift that ended with the trolley out of the oven; stored with the trolley. */
  exitedByShift?: string
  /** Set here, for the form's template: another shift's row is hidden, one's own finished row takes no input. */
  ofOtherShift?: boolean
  locked?: boolean
  /** The name of that shift, beside the trolley's number. */
  shiftLabel?: string
}

export const dryingSheet = {
  /** The line record that is open; '' for none. */
  recordId: '',
  ovenId: '',
  rows: [] as SheetRow[],
  handovers: [] as ShiftHandover[],
  /** The form's: an exit that was reckoned ahead has not come yet. */
  isToCome: (_row: SheetRow): boolean => false,
}

const choice = { shift: '' }
let state: HandoverState = handoverState([], null)
/** Whose shift it is cannot be told: nobody ends or takes over one, and finished trolleys stay as they are. */
let unread = false

async function readState(): Promise<HandoverState> {
  return handoverState(dryingSheet.handovers, await userShift())
}

/** Reads the state again and draws the bar; also after the form has loaded a sheet. */
export async function refreshHandover() {
  await shiftDefinitions()
  await filterTrolleys()
  if (!unread) state = await readState()
  redraw()
}

/** Tells whose shift it is; undefined, with a word to the person, when that cannot be read. */
async function shiftAtWork() {
  try {
    return (await userShift()) ?? choice.shift
  } catch (error) {
    console.warn('[ca]', error)
    notify(UNREAD, 'error')
    return undefined
  }
}
const UNREAD = 'Chưa đọc được ca của bạn. Kiểm tra mạng rồi thử lại.'

const trolleyRows = () => dryingSheet.rows.filter(({ trolleyNo }) => Number.parseInt(String(trolleyNo ?? ''), 10) > 0)
const isOut = (row: SheetRow) => !!row.timeOut?.trim() && !dryingSheet.isToCome(row)
const numbersOf = (rows: readonly SheetRow[]) => rows.map(({ trolleyNo }) => Number.parseInt(String(trolleyNo), 10))

const entryOf = (action: ShiftHandover['action'], shiftCode: string): ShiftHandover => {
  return {
    action,
    shiftCode,
    userId: me.id || null,
    userName: me.name,
    at: thisMoment().toISOString(),
  }
}

/** Stores the sheet with the new entry; when that fails, the entry is taken back. False while it waits on the device. */
async function save(entry: ShiftHandover) {
  const entries = dryingSheet.handovers
  entries.push(entry)
  publish({ _shiftHandoverSaving: true })
  try {
    // The open form itself: it may stand over another tab, when processing has not been opened yet.
    if (!modules.saveLineRecord) throw new Error('The form of the line record is not loaded.')
    return await modules.saveLineRecord()
  } catch (error) {
    const place = entries.indexOf(entry)
    if (place >= 0) entries.splice(place, 1)
    throw error
  } finally {
    publish({ _shiftHandoverSaving: false })
  }
}

const sayDone = (arrived: boolean, message: string) =>
  arrived ? notify(message, 'success') : notify(`${message} Lưu tạm trên máy, sẽ gửi ${whenSent()}.`, 'warning')

export async function endShift() {
  if (modules._shiftHandoverSaving) return
  const shift = await shiftAtWork()
  if (shift === undefined) return
  if (!shift) return notify('Vui lòng chọn ca sản xuất cần kết thúc', 'warning')
  const name = shiftName(shift)
  const text = 'Các thùng đã ra lò sẽ bị khóa.\nCa tiếp theo sẽ thấy các thùng còn trong lò.'
  if (!(await showConfirm(`Xác nhận kết thúc ${name}?\n\n${text}`))) return

  const rows = trolleyRows()
  const out = rows.filter(isOut)
  const inside = rows.filter((row) => !out.includes(row))
  const marks = out.map((row) => row.exitedByShift)
  for (const row of out) row.exitedByShift = shift
  let arrived: boolean
  try {
    arrived = await save({
      ...entryOf('end_shift', shift),
      trolleysExited: numbersOf(out),
      trolleysInOven: numbersOf(inside),
    })
  } catch (error) {
    console.error('[ca]', error)
    notify(`Lỗi lưu phiếu khi kết thúc ca: ${reasonOf(error)}`, 'error')
    out.forEach((row, at) => (row.exitedByShift = marks[at]))
    redraw()
    return
  }
  sayDone(arrived, `Đã kết thúc ${name}. ${out.length} thùng ra lò, ${inside.length} thùng còn trong lò.`)
  await refreshHandover()
  for (const row of out) row.locked = true
  redraw()
  // Those that have their time leave on this sheet, and those that still wait enter on it: on two they could be dried twice.
  await checkOvernight(shift, numbersOf(inside.filter(({ timeIn, timeOut }) => timeIn?.trim() && !timeOut?.trim())))
}

export async function acceptShift() {
  if (modules._shiftHandoverSaving) return
  const shift = await shiftAtWork()
  if (shift === undefined) return
  if (!shift) return notify('Vui lòng chọn ca sản xuất cần tiếp nhận', 'warning')
  if (!(await readState()).needsAcceptance) return notify('Không có ca nào cần tiếp nhận', 'warning')
  const inside = trolleyRows().filter((row) => !isOut(row)).length
  let arrived: boolean
  try {
    arrived = await save(entryOf('accept_shift', shift))
  } catch (error) {
    console.error('[ca]', error)
    return notify(`Lỗi lưu khi tiếp nhận ca: ${reasonOf(error)}`, 'error')
  }
  sayDone(arrived, `Đã tiếp nhận ca. ${inside} thùng còn trong lò.`)
  await refreshHandover()
}

/** Everybody sees the trolleys that are nobody's yet; a shift its own finished ones, locked, and none of the others'. */
async function filterTrolleys() {
  const mine = await userShift().catch(() => undefined)
  unread = mine === undefined
  const all = mine === null || !!modules._showAllShifts
  for (const row of dryingSheet.rows) {
    const by = row.exitedByShift
    row.ofOtherShift = !all && !unread && !!by && by !== mine
    row.locked = unread ? !!by : !all && by === mine
    addLabel(row, by && !row.ofOtherShift ? by : '')
  }
  redraw()
}

function addLabel(row: SheetRow, shift: string) {
  row.shiftLabel = shift && shiftName(shift)
}

// ---- over night

export async function checkOvernight(shift: string, trolleys: readonly number[]) {
  const plan = getScheduleForOven(dryingSheet.ovenId)
  if (!trolleys.length || !plan?.length || lastShift(plan)?.code !== shift) return
  const text = `${trolleys.length} thùng còn trong lò sẽ được chuyển sang phiếu ngày mới. Tiếp tục?`
  if (!(await showConfirm(text))) return
  try {
    const code = await carryOver(dryingSheet.recordId, trolleys)
    notify(`Đã tạo phiếu ${code} với ${trolleys.length} thùng còn trong lò.`, 'success')
  } catch (error) {
    console.error('[ca]', error)
    notify(`Chưa chuyển được thùng sang phiếu ngày mới: ${(error as Error).message}`, 'error')
  }
}

/** One sheet of the next day for each sheet, however often its last shift is ended. Gives its code. */
export async function carryOver(recordId: string, trolleys: readonly number[]): Promise<string> {
  const record = await readSheet(recordId)
  if (!record?.date) throw new Error('Không tìm thấy phiếu đang mở.')
  const line = record.productionLine ?? ''
  const date = addDays(runDay(record), 1)
  const planned = (await shiftsOfLine(line, date)) ?? []
  const { code: shift, crew } = (planned[0] ?? (await shiftDefinitions())[0]!) as Pick<ShiftEntry, 'code' | 'crew'>
  const recordCode = LineRecordProcessor.generateRecordCode(line, shift, date)
  const next = carriedOver(record, trolleys, { date, shift, ...(crew && { crew }), recordCode })
  const by = me.id || null
  const withMore = ({ stageData }: LineRecord) => {
    const known = stageData?.say?.trolleyDrying ?? []
    const added = next.stageData!.say!.trolleyDrying!.filter(
      ({ trolleyNo }) => !known.some((one) => Number(one.trolleyNo) === Number(trolleyNo)),
    )
    return { 'stageData.say.trolleyDrying': [...known, ...added] }
  }
  const arrived = await whileThere(async (transaction) => {
    let ref = doc(db, LINE_RECORDS, `${recordId}-qua-ngay`)
    let before = (await transaction.get(ref)).data() as LineRecord | undefined
    // One in the bin keeps its place there.
    for (let place = 2; before?.deletedAt; place++) {
      ref = doc(db, LINE_RECORDS, `${recordId}-qua-ngay-${place}`)
      before = (await transaction.get(ref)).data() as LineRecord | undefined
    }
    const stamps = { updatedAt: serverTimestamp(), updatedBy: by }
    if (!before) {
      transaction.set(ref, { ...next, ...stamps, createdAt: serverTimestamp(), createdBy: by })
      return
    }
    transaction.update(ref, { ...withMore(before), ...stamps })
  })
  if (!arrived) {
    const id = `${recordId}-qua-ngay`
    const before = await readSheet(id).catch(() => undefined) // the device knows of none
    const sheets = [lateSheet(id, before ? withMore(before) : next, before)]
    const how = { title: `Phiếu ${recordCode}`, says: [`Thùng còn trong lò: ${trolleys.join(', ')}`] }
    await lateSheets.save({ table: '', day: '', cells: [], by, sheets }, how)
  }
  return recordCode
}

// ---- the bar

export function handoverBar() {
  if (unread)
    return html`<div class="alert alert-warning py-2 m-0" id="shiftHandoverBar">
      ${UNREAD}
      <button type="button" class="btn btn-link p-0" data-again @click=${refreshHandover}>↻ Thử lại</button>
    </div>`
  const { lastEndAction: end, lastAcceptAction: accept, needsAcceptance, isAdmin, isMyShiftEnded } = state
  const told = needsAcceptance ? end : (accept ?? end)
  return html`<div class="k-bar align-items-center" id="shiftHandoverBar">
    ${
      told
        ? html`<span class=${needsAcceptance ? 'k-st warn' : 'k-st ok'}
              >${
                needsAcceptance
                  ? `${shiftName(told.shiftCode)} đã kết thúc, chờ ca sau tiếp nhận`
                  : `${shiftName(told.shiftCode)} đã tiếp nhận`
              }</span
            >
            <small class="text-secondary">${told.userName} · ${showDayTime(told.at)}</small>`
        : html`<span class="text-secondary">Chưa có giao ca trên phiếu này.</span>`
    }
    <span class="k-push k-bar align-items-center">
      ${
        isAdmin
          ? filterSelect(
              'adminShiftSelect',
              'Ca sản xuất',
              choices(
                knownShifts().map(({ code, name }) => ({ value: code, label: name })),
                choice.shift,
                '-- Chọn ca --',
              ),
              (value) => (choice.shift = value),
            )
          : html`<label class="form-check m-0"
              ><input
                type="checkbox"
                class="form-check-input"
                .checked=${!!modules._showAllShifts}
                @change=${({ target }: Event) => {
                  publish({ _showAllShifts: (target as HTMLInputElement).checked })
                  void filterTrolleys()
                }}
              />
              Thùng của mọi ca</label
            >`
      }
      <span data-write data-action="acceptShift" ?hidden=${!needsAcceptance}
        >${busyButton('Tiếp nhận ca', acceptShift)}</span
      >
      ${
        isMyShiftEnded
          ? nothing
          : html`<span data-write data-action="endShift"
              >${busyButton('Kết thúc ca', endShift, { look: 'btn btn-outline-secondary' })}</span
            >`
      }
    </span>
  </div>`
}

publish({
  endShift,
  acceptShift,
  _getShiftHandoverState: readState,
  _filterTrolleysByShift: filterTrolleys,
  _addShiftLabel: addLabel,
  _checkOvernightTransfer: checkOvernight,
  _shiftHandoverSaving: false,
  _showAllShifts: false,
})
declare module '#utils/modules' {
  interface Modules {
    /** The line record is being saved for a hand-over. */
    _shiftHandoverSaving: boolean
    /** The person wants to see the trolleys of every shift. */
    _showAllShifts: boolean
  }
}
