// Saves what was typed in the rolling table: all sheets of one press together, so that a trough that moves from one sheet to
// another is never on both, nor on none; and on top of what other machines stored meanwhile.
import type { LineRecord, RolledTrough, TroughLink } from '#records/line-records'
import { LINE_STAGES } from '#records/production-stages'
import { askOnce } from '#components/dialog'
import type { CellChanges } from '#components/forms/entry-sheet'
import { CLOCK_TOLERANCE, DAY_MINUTES } from '#sanxuat/core/clock'
import { refilledFields } from '#sanxuat/crumbing/core/crumbing-plan'
import { dryingTrolleys, productionDay } from '#sanxuat/lines/core/line-days'
import { minuteOnSheet, rolledTroughs } from '#sanxuat/rolling/core/rolling-order'
import { type HeldTrough, planRolling, type SheetPlan, type TypedRolling } from '#sanxuat/rolling/core/rolling-plan'
import { spillDays } from '#sanxuat/rolling/core/rolling-windows'
import { batchDay, batchLinks } from '#sanxuat/rolling/core/troughs'
import { LineRecordProcessor } from '#sanxuat/lines/line-record-processor'
import { SxPerm } from '#sanxuat/perm'
import { sheetDay } from '#sanxuat/shifts/shift-plans'
import { timelineEntry } from '#sanxuat/timeline'
import { batches, processing } from '#sanxuat/processing/processing-state'
import { liveLists } from '#sanxuat/processing/processing-state'
import {
  absoluteMinutes,
  addDays,
  completeTime,
  daysBetween,
  isDay,
  minutesOf,
  showMinutes,
  showShortDay,
  timeNow,
  today,
} from '#utils/dates'
import { arrayUnion } from '#utils/db'
import { whenSent } from '#utils/network'
import { modules } from '#utils/modules'
import { notify } from '#utils/notify'
import { documentId } from '#utils/text'
import { PARAMETER_ROW } from '#sanxuat/processing/day-parameters'
import { saveReport, type SheetWrite, stageWith, storeSheets } from '#sanxuat/processing/table-saving'
import { daySheets, sheetsWhole, takeOthers } from '#sanxuat/processing/day-sheets'
import {
  coagulationDay,
  loadPlans,
  planUnread,
  rollingLines,
  rollingWindowsOf,
} from '#sanxuat/processing/shift-windows'
import { machineParameters, rolledToday, type RollingRow, rowKey, rollingRows, typed } from './rolling-rows'
import { CanmuSimulator } from './rolling-simulator'

type Parameters = Record<string, number | null>

export const { troubles, leave, say } = saveReport(typed)

const name = ({ muong, coagulated }: { muong: number; coagulated: string }) =>
  coagulated === coagulationDay() ? `${muong}` : `${muong} (mẻ ${coagulated.slice(8)}/${coagulated.slice(5, 7)})`

/** What was typed in a row, or why it cannot be saved. */
function readRow(row: RollingRow): TypedRolling | string {
  const { line, coagulated, muong, saved, window, day } = row
  const head = { line, coagulated, muong }
  if (!row.time.trim()) return { ...head, time: '', day: '', shift: '' }
  const time = completeTime(row.time)
  if (!time) return 'giờ không đọc được'
  if (row.double) return 'đang cán ở cả 2 dây chuyền'
  const unplanned = rollingWindowsOf(line, coagulationDay()) ? 'chưa có lịch ca' : 'chưa đọc được lịch ca'
  if (!day && !window) return unplanned // the shift gives the day
  if (!isDay(day) || !spillDays(day).includes(coagulated)) return 'ngày cán không hợp với ngày tạo đông'
  if (saved && !row.timeTyped) return { ...head, time, day, shift: saved.record.shift ?? '' }
  if (!window) return unplanned
  // The plan is that of the day in view; a shift of another day begins as long before or after it.
  const startDate = addDays(window.startDate, daysBetween(processing.date, day))
  return { ...head, time, day, shift: window.code, ...(day === processing.date && { crew: window.crew }), startDate }
}

/** After midnight the table of the new day opens, also to those who enter what the night has rolled. */
function notYet(): string[] {
  if (processing.date !== today()) return [] // days to come are entered on purpose
  const now = absoluteMinutes(processing.date, timeNow())!
  const early = [...rollingRows().values()].flat().filter(({ timeTyped, time, window, day }) => {
    if (!timeTyped || !window || day !== processing.date) return false
    const minute = minuteOnSheet({ shift: window.code }, [window])(completeTime(time))
    return minute !== null && minute > now + CLOCK_TOLERANCE
  })
  if (!early.length) return []
  const troughs = early.map((row) => `${name(row)} (${completeTime(row.time)})`).join(', ')
  const [here, before] = [processing.date, addDays(processing.date, -1)].map(showShortDay)
  return [`Mương ${troughs}: ngày ${here} chưa tới giờ này. Mương cán đêm qua nhập ở bảng ngày ${before}.`]
}

/** After midnight people take the new calendar day for the day of rolling, and the trough goes to the next night. */
function nextNight(): string[] {
  const [here, next, after] = [0, 1, 2].map((days) => showShortDay(addDays(processing.date, days)))
  return [...rollingRows().values()].flat().flatMap((row) => {
    const [time, start] = [minutesOf(completeTime(row.time)), minutesOf(row.window?.startTime)]
    const isNight = time !== null && start !== null && start - time > DAY_MINUTES / 4
    if (!isNight || row.day !== addDays(processing.date, 1) || row.day === row.autoDay) return []
    return `Mương ${name(row)} cán lúc ${completeTime(row.time)}, ngày cán ${next}, là đêm ${next} rạng ${after}. Cán đêm ${here} rạng ${next} thì để ngày ${here}`
  })
}

/** A trough is rolled before its trolleys enter the oven: a corrected time may show that one of both is wrong. */
function afterDrying(): string[] {
  return [...rollingRows().values()].flat().flatMap((row) => {
    const { timeTyped, time, window, day, saved, muong } = row
    if (!timeTyped || !window || !saved || day !== processing.date) return []
    const rolled = minuteOnSheet({ shift: window.code }, [window])(completeTime(time))
    const entries = dryingTrolleys(saved.record).flatMap(({ muongNos = [], dateIn = '', timeIn = '' }) =>
      muongNos.includes(muong) ? (absoluteMinutes(dateIn, timeIn) ?? []) : [],
    )
    const first = Math.min(...entries)
    if (rolled === null || rolled <= first) return []
    return `Mương ${name(row)} cán lúc ${completeTime(time)}, mà thùng của mương đã vào lò lúc ${showMinutes(first)}`
  })
}

/** Links that the page's batches do not know are kept as they are stored. */
function linksOf({ record, coagulated, muongNumbers }: SheetPlan): TroughLink[] {
  const links = batchLinks(
    batches.filter((batch) => !batch.deletedAt && batchDay(batch) === coagulated),
    muongNumbers,
  )
  const known = new Set(links.flatMap(({ muongs }) => muongs))
  const stored = (record?.linkedBatches ?? []).map((link) => ({
    ...link,
    muongs: link.muongs.filter((trough) => muongNumbers.includes(trough) && !known.has(trough)),
  }))
  return [...links, ...stored.filter(({ muongs }) => muongs.length)]
}

/** The parameters of the machines hold for all sheets of a day. */
const stageOf = (record: LineRecord | undefined, canmuChannels: readonly RolledTrough[], parameters: Parameters) =>
  stageWith(record, 'canmu', { ...parameters, canmuChannels })

function dataOf(sheet: SheetPlan, parameters: Parameters) {
  const { record, line, coagulated, day, shift, crew, startDate, rolled, muongNumbers } = sheet
  const canmu = stageOf(record, rolled, parameters)
  const linkedBatches = linksOf(sheet)
  if (record) {
    const emptied = !rolled.length && rolledTroughs(record).length > 0
    const atStage = (LINE_STAGES as readonly unknown[]).includes(record.currentStage)
    return {
      'stageData.canmu': canmu,
      ...(SxPerm.can('mes', 'edit', 'taohat') && refilledFields(record, rolled)),
      muongNumbers,
      linkedBatches,
      ...(!atStage && { currentStage: 'canmu' }),
      timeline: arrayUnion(timelineEntry(emptied ? 'canmu_cleared' : 'stage_saved', 'canmu')),
    }
  }
  const products = new Set(
    linkedBatches.map(({ batchId }) => batches.find(({ id }) => id === batchId)?.product).filter(Boolean),
  )
  const window = rollingWindowsOf(line, coagulationDay())?.find(({ code }) => code === shift)
  const shiftStartDate = startDate || day
  const date = window ? sheetDay({ ...window, startDate: shiftStartDate }) : shiftStartDate
  return {
    recordCode: LineRecordProcessor.generateRecordCode(line, shift, date),
    factory: modules.currentFactory,
    productionLine: line,
    lineGroup: rollingLines().find(({ id }) => id === line)?.lineGroup ?? '',
    shift,
    ...(crew && { crew }),
    date,
    shiftStartDate,
    taodongDate: coagulated,
    ...(products.size === 1 && { product: [...products][0] }),
    muongNumbers,
    linkedBatches,
    currentStage: 'canmu',
    status: 'processing',
    stageData: { canmu },
    timeline: [timelineEntry('record_created', 'canmu')],
  }
}

/** "mương 5: bước Sấy đã dùng (phiếu MN1-SX1-20260309)" */
const used = ({ typed: one, step, record }: HeldTrough) =>
  `mương ${name(one)}: bước ${step} đã dùng (phiếu ${record.recordCode ?? record.id})`

/** What was typed, on top of the sheets as they stand. */
function plan(sent: CellChanges) {
  const rows = [...rollingRows().values()].flat().filter(({ timeTyped, day, autoDay }) => timeTyped || day !== autoDay)
  const entries: TypedRolling[] = []
  const hindered = new Map<string, string>()
  for (const row of rows) {
    const read = readRow(row)
    if (typeof read === 'string') hindered.set(row.key, `mương ${name(row)}: ${read}`)
    else if (read.time || row.saved) entries.push(read)
  }
  const { sheets, refused, kept } = planRolling(entries, daySheets(), (line) =>
    rollingWindowsOf(line, coagulationDay()),
  )

  const parameters: Parameters = { ...machineParameters(), ...(sent.get(PARAMETER_ROW) as Parameters | undefined) }
  const planned = new Set(sheets.map(({ record }) => record?.id))
  // Changed parameters belong on all sheets of the day.
  const others = sent.has(PARAMETER_ROW) ? rolledToday().filter(({ id }) => !planned.has(id)) : []
  const writes: SheetWrite[] = [
    ...sheets.map((sheet) => ({
      data: dataOf(sheet, parameters),
      ...(sheet.record ? { id: sheet.record.id } : { newId: newId(sheet) }),
    })),
    ...others.map((record) => ({
      data: {
        'stageData.canmu': stageOf(record, rolledTroughs(record), parameters),
        timeline: arrayUnion(timelineEntry('stage_saved', 'canmu')),
      },
      id: record.id,
    })),
  ]
  return { writes, refused, kept, hindered }
}

const newId = ({ line, coagulated, day, shift }: SheetPlan) =>
  documentId([modules.currentFactory, coagulated, line, shift, day].join('-'))

export async function saveRolling(): Promise<void> {
  if (!SxPerm.guard('mes', 'edit', 'canmu')) return
  if (!sheetsWhole() || !liveLists.batches?.loaded)
    return notify('Chưa đọc được phiếu cán từ máy chủ nên chưa lưu. Giờ đã nhập vẫn còn trong bảng.', 'error')
  // The sheets may have come before the plans of their shifts.
  const isPlanned = rollingLines().every(({ id }) => rollingWindowsOf(id, coagulationDay()))
  if (planUnread() || !isPlanned) await loadPlans()
  takeOthers()
  const sheet = typed()
  if (!(await askOnce([...notYet(), ...nextNight(), ...afterDrying()], sheet))) return
  let sent = sheet.changes()
  const batchDays = new Set([...sent.keys()].map((key) => key.split('|')[1]))
  const concerned = (record: LineRecord) =>
    batchDays.has(record.taodongDate) || (sent.has(PARAMETER_ROW) && productionDay(record) === processing.date)
  const {
    plan: { writes, refused, kept, hindered },
    done,
    both = [],
  } = await storeSheets(typed, 'canmu', concerned, () => {
    sent = sheet.changes() // what was typed until then goes along
    return plan(sent)
  })

  leave([
    ...refused.map(
      (one) =>
        `${one.typed.time ? 'Không chuyển được' : 'Không xóa được giờ cán'} ${used(one)}. Bỏ thùng của mương ở bước ${one.step} trước.`,
    ),
    ...[...hindered.values()].map((what) => `Chưa lưu ${what}.`),
    ...kept.map((one) => `Đã lưu, nhưng giữ ở phiếu cũ: ${used(one)}.`),
    ...both,
  ])
  // A rolling that later steps build on comes back into its cell.
  const back = new Set(refused.flatMap(({ typed: one }) => (one.time ? [] : rowKey(one))))
  const open = new Set([...hindered.keys(), ...refused.flatMap(({ typed: one }) => (one.time ? rowKey(one) : []))])
  sheet.saved(new Map([...sent].filter(([key]) => back.has(key) || (writes.length && !open.has(key)))))
  if (!writes.length) return say(troubles().length ? '' : 'Không có gì mới để lưu.', 'info')
  if (done) say(`Đã lưu ${writes.length} phiếu cán.`, 'success')
  else say(`${writes.length} phiếu cán đã lưu tạm trên máy, sẽ gửi ${whenSent()}.`, 'warning')
  void CanmuSimulator.render('canmuSimCard')
}
