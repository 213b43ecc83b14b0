// The drying section of a line record's form: the oven, its trolleys, and the temperatures of its burners.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { redraw } from '#components/screens'
import type { DryingStage, DryingTrolley } from '#records/line-records'
import { readingStart } from '#sanxuat/drying/core/oven-log'
import { campaignSpan } from '#sanxuat/lines/core/line-days'
import { stampProductionDays } from './trolley-days'
import { numberInput, timeInput } from '#sanxuat/processing/form-fields'
import { type StoredStage, registerRows, openedSheet } from '#sanxuat/processing/form-rows'
import { fieldNumber, setField, fieldText } from '#sanxuat/processing/form-state'
import { dryingSheet, refreshHandover } from '#sanxuat/shifts/shift-handover'
import { publish } from '#utils/modules'
import { isOffline } from '#utils/documents/when-saved'
import { loadBeside } from './drying-neighbours'
import { isWrongTime } from './drying-inputs'
import { storeOvenDay, loadShared, type OvenData, previousRecord, ovenRunOf, sharedOvenDay } from './oven-ops'
import {
  dayBefore,
  collectLog,
  collectDryingTrolleys,
  daysOf,
  type ExitDay,
  fixedOven,
  hasCampaignTrolleys,
  isFromOvernight,
  ovenLog,
  logRowOf,
  ovenId,
  ovenOf,
  ovensHere,
  rowOf,
  dryingRows,
  setDryingRows,
} from './drying-sheet'
import { resolveTrolleyShifts, checkAccess, lastRefusal, resolveShift } from './drying-shifts'
import { temperatureLog } from './temperature-log'
import { transferList, trolleyTable } from './trolley-table'

/** Production days of the trolleys as they are about to be stored, by row. */
const exitDays = new Map<number, ExitDay>()

// ---- loading and storing

const CAPACITY = 24
const capacity = () => ovenOf(ovenId())?.capacity ?? CAPACITY

/**
 * These holders outlive a single form, so what the last record left would show up in the next.
 * `sharedOvenDay` is emptied in place because `oven-ops` holds the same object.
 */
function clearOvenSection() {
  setDryingRows([])
  ovenLog.rows = []
  dayBefore.run = null
  exitDays.clear()
  Object.assign(sharedOvenDay, { id: '', day: null })
  for (const id of ['ovenSelect', 'ovenStartTime', 'ovenReadyTime', 'ovenShutdownTime', 'exitInterval'])
    setField(id, '')
}

/**
 * Joins the record's own run with the oven's shared day, so `sharedOvenDay` has to be loaded
 * first. An interval of 0 leaves its field empty; 7.5 shows as 7,5.
 */
function showOven(stage: DryingStage | undefined) {
  const run = ovenRunOf(stage, sharedOvenDay.day)
  for (const field of ['ovenStartTime', 'ovenReadyTime', 'ovenShutdownTime'] as const) setField(field, run[field])
  setField('exitInterval', String(run.exitInterval || '').replace('.', ','))
  // The row is passed twice, to be shown and as what was stored. `collectLog` gives the stored
  // object back while the four texts are unchanged, so merely showing a reading does not rewrite
  // it.
  ovenLog.rows = run.tempLog!.map((row) => logRowOf(row, row))
}

/** Without a network the sheet goes on with what the device knows. */
function whenAway(error: unknown) {
  if (!isOffline(error)) throw error
  return undefined
}

async function loadOvenData(entry: StoredStage | undefined) {
  // Clearing comes before the check, so that a campaign record too starts without the rows of the
  // one opened before it.
  clearOvenSection()
  if (hasCampaignTrolleys()) return
  const stage = entry as DryingStage | undefined
  setField('ovenSelect', stage?.ovenId)
  if (fixedOven() && !stage?.params?.paramSoThungTrongLo) setField('paramSoThungTrongLo', capacity())
  const stored = stage?.trolleyDrying ?? stage?.params?.trolleyDrying ?? []
  // The rows must be there before the plans load, since `resolveTrolleyShifts` fills in the shifts
  // of the rows it finds. `stored` keeps the original entry, against which saving tells what was
  // changed.
  setDryingRows(stored.map((trolley) => rowOf(trolley, { stored: trolley })))
  const [, previous] = await Promise.all([
    loadShared(),
    isFromOvernight()
      ? previousRecord(fieldText('lineRecordProductionDate'), stage?.overnightFrom).catch(whenAway)
      : undefined,
    loadBeside(),
    resolveTrolleyShifts(),
  ])
  dayBefore.run = previous?.stageData?.say ?? null
  showOven(stage)
  // `resolveTrolleyShifts` returns at once when the day's plan is already loaded, so rows without
  // a shift are resolved here. Without `entered`, a stored exit outside the plan stays instead of
  // being emptied.
  for (const row of dryingRows()) {
    if (!row.shiftIn) resolveShift(row, 'in')
    if (!row.shiftOut) resolveShift(row, 'out')
  }
  await checkAccess()
  await refreshHandover()
}

const ovenData = (): OvenData => ({
  ovenStartTime: fieldText('ovenStartTime') || null,
  ovenReadyTime: fieldText('ovenReadyTime') || null,
  ovenShutdownTime: fieldText('ovenShutdownTime') || null,
  exitInterval: fieldNumber('exitInterval'),
  tempLog: collectLog(),
})

/** The bales count for the day and shift in which their trolley leaves. What nobody changed keeps its days. */
async function findDays() {
  exitDays.clear()
  // Grouped by the day of leaving, as `stampProductionDays` takes one day per call. Two trolleys
  // that enter at 20:00 on the 6th and leave at 23:50 and 00:10 fall into the groups of the 6th
  // and the 7th.
  const left = new Map<string, { key: number; trolley: DryingTrolley }[]>()
  for (const row of dryingRows()) {
    const { stored, key, timeIn, timeOut, overnight } = row
    const same = stored?.timeIn === timeIn && (stored.timeOut ?? '') === timeOut && !!stored.overnight === overnight
    // A skipped row gets no entry in `exitDays`, and `entryOf` then leaves its stored days alone.
    // An unchanged row with an exit but no `ngaySanXuat` goes on, to get one.
    if (same && (!timeOut || stored.ngaySanXuat)) continue
    const days = daysOf(row)
    // The empty texts matter when an exit was taken out: nothing fills them later, and `entryOf`
    // deletes the stored members that are empty here.
    exitDays.set(key, { ...days, ngaySanXuat: '', raLoCa: '' })
    const { trolleyNo, ngaySanXuat, raLoCa }: DryingTrolley = stored ?? { trolleyNo: row.trolleyNo }
    // A small copy, because the result of `stampProductionDays` is read from the trolleys it was
    // given, and the stored entry must stay as it was for comparison.
    const trolley = { trolleyNo, timeOut, ngaySanXuat, raLoCa }
    if (days.dateOut) left.set(days.dateOut, [...(left.get(days.dateOut) ?? []), { key, trolley }])
  }
  const line = fieldText('lineRecordDCLine')
  for (const [day, trolleys] of left) {
    await stampProductionDays({ trolleyDrying: trolleys.map(({ trolley }) => trolley) }, line, day)
    for (const { key, trolley } of trolleys)
      Object.assign(exitDays.get(key)!, { ngaySanXuat: trolley.ngaySanXuat, raLoCa: trolley.raLoCa })
  }
}

/**
 * Gives the reason against saving, or '' to let the sheet through. Typed times are checked first,
 * as the days are reckoned from them; `findDays` comes last and fills `exitDays` for `collect`.
 */
async function problem() {
  if (hasCampaignTrolleys()) return ''
  for (const [id, name] of Object.entries(ovenFields)) if (isWrongTime(fieldText(id))) return `✕ ${name} chưa đúng.`
  if (fieldText('exitInterval') && fieldNumber('exitInterval') === null) return '✕ Chu kỳ ra lò chưa phải là số phút.'
  for (const { trolleyNo, timeIn, timeOut } of dryingRows())
    if (isWrongTime(timeIn) || isWrongTime(timeOut)) return `✕ Thùng ${trolleyNo}: giờ vào hoặc giờ ra chưa đúng.`
  const wrong = ovenLog.rows.find((row) => isWrongTime(row.from) || isWrongTime(row.to))
  if (wrong) return `✕ Nhiệt độ lò: giờ "${wrong.from}–${wrong.to}" chưa đúng.`
  // If the plan could not be read earlier, this tries again, so that `checkAccess` need not refuse
  // because of the failed attempt.
  await resolveTrolleyShifts()
  const refused = await checkAccess()
  if (refused) return `🔒 ${refused}`
  await findDays()
  return ''
}

// ---- the oven

const ovenFields = { ovenStartTime: 'Giờ mở lò', ovenReadyTime: 'Đạt nhiệt', ovenShutdownTime: 'Giờ tắt lò' }

const field = (id: string, label: string, input: unknown) =>
  html`<div class="col-6 col-md-3 col-lg-2"><label class="form-label" for=${id}>${label}</label>${input}</div>`

/**
 * The oven is set first because `capacity` reads it back through `ovenId`. Choosing none leaves
 * the number of places as it is.
 */
function chooseOven(id: string) {
  setField('ovenSelect', id)
  if (id) setField('paramSoThungTrongLo', capacity())
}

function ovenChoice() {
  const fixed = fixedOven()
  if (fixed)
    return html`<div class="col-12 col-md-3 col-lg-2">
      <span class="form-label d-block">Lò sấy</span>
      <b class="d-block py-2" id="ovenNameDisplay">🔥 ${ovenOf(fixed)?.name ?? fixed}</b>
    </div>`
  return field(
    'ovenSelect',
    'Lò sấy',
    html`<select
      class="form-select"
      id="ovenSelect"
      @change=${({ target }: Event) => {
        chooseOven((target as HTMLSelectElement).value)
        redraw()
      }}
    >
      ${choices(
        ovensHere().map(({ id, name, line }) => ({ value: id, label: `${name} (${line})` })),
        fieldText('ovenSelect'),
        '-- Chọn lò --',
      )}
    </select>`,
  )
}

/** Trolleys of the line that find no place in the oven. */
const trolleysWaiting = () =>
  Math.max(0, Math.trunc((fieldNumber('paramSoThungSayDC') ?? 0) - (fieldNumber('paramSoThungTrongLo') ?? 0)))

/**
 * With 30 trolleys of the line and 24 places, 6 are shown as waiting; with 20 trolleys the count
 * stops at 0.
 */
const ovenBar = () =>
  html`<div class="row g-2" id="ovenSection">
    ${ovenChoice()}
    ${Object.entries(ovenFields).map(([id, label]) => field(id, label, timeInput(id, undefined, { label })))}
    ${field('exitInterval', 'Chu kỳ ra lò (phút)', numberInput('exitInterval'))}
    <div class="col-12 form-text">
      Thùng chờ vào lò: <b id="trolleyWaiting">${trolleysWaiting()}</b>
      ${
        sharedOvenDay.day?.updatedByName
          ? html`<span class="k-st info ms-2 text-wrap" id="ovenSyncBadge"
              >⚡ Dữ liệu chia sẻ · Cập nhật bởi ${sharedOvenDay.day.updatedByName}</span
            >`
          : nothing
      }
    </div>
  </div>`

// ---- the whole

function view() {
  dryingSheet.ovenId = ovenId()
  if (hasCampaignTrolleys())
    return html`<div class="alert alert-info m-0">
      Phiếu ngăn lưu trữ nhiều ngày (${campaignSpan(openedSheet.record!)}): giờ vào, giờ ra của thùng nhập ở bảng sấy
      của ngăn.
    </div>`
  // Reads the last answer only. `checkAccess` redraws when it is done, so calling it while drawing
  // would start one draw after another.
  const refused = lastRefusal()
  return html`${refused ? html`<div class="alert alert-warning py-2 m-0" role="status">🔒 ${refused}</div>` : nothing}
  ${ovenBar()} ${trolleyTable()} ${transferList()} ${temperatureLog()}`
}

registerRows('say', {
  view,
  load: loadOvenData,
  check: problem,
  // Relies on `check` having run for this save, since `exitDays` is filled there. For a campaign
  // the empty object adds nothing.
  collect() {
    if (hasCampaignTrolleys()) return {}
    // Older records keep the list under `params`. It is set to null there while the stage gets the
    // new one, so that two lists cannot drift apart.
    const older = !!openedSheet.record?.stageData?.say?.params?.trolleyDrying
    return {
      ...(older && { params: { trolleyDrying: null } }),
      ovenId: ovenId() || null,
      ...ovenData(),
      trolleyDrying: collectDryingTrolleys(exitDays),
    }
  },
  shared: {
    // Tells entries apart when two people change the same record: an exit changed on trolley 3
    // elsewhere and one on trolley 1 here are both kept.
    trolleyDrying: ({ trolleyNo }) => trolleyNo,
    tempLog: readingStart,
  },
  // The oven's shared day is stored with the record's transaction, from the same values that
  // `collect` gives the record. A campaign hands over a function that does nothing.
  together: (transaction) =>
    hasCampaignTrolleys() ? Promise.resolve(() => {}) : storeOvenDay(transaction, ovenData()),
})

publish({ loadOvenData, clearOvenSection })
