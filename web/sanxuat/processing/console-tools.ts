// Tools for administrators in the browser's console: what is stored of rolling and drying, and two repairs of sheets.
// They answer with warnings: the page's console is quiet otherwise.
//
//   await _diagCarry()                                    // reports say what they found, and change nothing
//   await _recoverMovedPhieu('2026-02-13', '2026-02-14')  // repairs list what they will change, and ask
import { showAlert, showConfirm } from '#components/dialog'
import { LINE_RECORDS, type DryingTrolley, type LineRecord } from '#records/line-records'
import { leadingNumber } from '#sanxuat/core/limits'
import { dividedDays } from '#sanxuat/drying/core/drying-days'
import { dryingTrolleys, isCampaign, productionDay } from '#sanxuat/lines/core/line-days'
import { rolledTroughs } from '#sanxuat/rolling/core/rolling-order'
import type { TankTrolley } from '#sanxuat/bales/core/tank-trolleys'
import { batchDay, laterStep } from '#sanxuat/rolling/core/troughs'
import { recordsBefore } from '#sanxuat/drying/earlier-records'
import { LineRecordProcessor } from '#sanxuat/lines/line-record-processor'
import { SxPerm } from '#sanxuat/perm'
import { SanxuatStages } from '#sanxuat/stages'
import { me } from '#utils/me'
import { daySheets } from './day-sheets'
import { batches, processing } from './processing-state'
import { addDays, isDay, showShortDay, thisMoment } from '#utils/dates'
import { arrayUnion, collection, db, doc, getDocsFromServer, query, runTransaction, where } from '#utils/db'
import { modules } from '#utils/modules'
import { notify } from '#utils/notify'
import { dryingBlocks } from '#sanxuat/drying/drying-block'
import { coagulationDay, shiftInfo } from './shift-windows'
import { trolleysInTanks } from '#sanxuat/bales/day-tanks'
import { productionDayOfExitShift } from '#sanxuat/bales/trolley-exits'

/**
 * Empty while no factory is set; `sheetsOfDay` then lets the sheets of every factory through.
 */
const factory = () => modules.currentFactory ?? ''
const linesHere = () => SanxuatStages.getDCLinesForFactory(factory())
const name = ({ recordCode, id }: LineRecord) => recordCode || id

/**
 * Each exported tool asks this before it reads or writes, and stops when the answer is false.
 */
function mayRun() {
  if (SxPerm.isAdmin()) return true
  notify('Công cụ này chỉ dành cho quản trị viên.', 'error')
  return false
}

/**
 * The text goes to the console, to a dialog and back to the caller. The dialog is not awaited, so
 * the report ends without waiting for it to be closed, and a dialog that fails is ignored because
 * the text is already in the console.
 */
function report(lines: readonly string[]): string {
  const text = lines.join('\n')
  console.warn(text)
  void showAlert(text).catch(() => {})
  return text
}

/** Live sheets of a day of coagulation, from the server. */
async function sheetsOfDay(coagulated: string): Promise<LineRecord[]> {
  // Only the day is part of the query; deleted sheets and those of other factories are taken out
  // below. A failed query is thrown, and each caller catches it.
  const { docs } = await getDocsFromServer(query(collection(db, LINE_RECORDS), where('taodongDate', '==', coagulated)))
  // The document's id is set last, so it wins over an `id` field within the data.
  return docs
    .map((one) => ({ ...one.data(), id: one.id }) as LineRecord)
    .filter((record) => !record.deletedAt && (!factory() || record.factory === factory()))
}

/**
 * A trough can be listed without having been started; only a start time counts.
 */
const started = (record: LineRecord) => rolledTroughs(record).filter(({ tgBatDau }) => tgBatDau)
const messageOf = (error: unknown) => (error as Error).message

// ---- reports

/** Bales of the day's tanks by shift; of one tank with its number or a part of it. */
export function reportTankBales(wanted?: string) {
  if (!mayRun()) return undefined
  // A number typed in the console becomes text, so 5 finds each batch number that contains a 5. An
  // empty part takes all tanks of the two days.
  const part = wanted === undefined ? '' : String(wanted)
  // Takes batches of the day in view and of its coagulation day. The id stands in only where a
  // batch has no number, and must then match in full.
  const tanks = batches.filter(
    (batch) =>
      [processing.date, coagulationDay()].includes(batchDay(batch)) &&
      (!part || (batch.batchNo || batch.id) === part || batch.batchNo?.includes(part)),
  )
  if (!tanks.length) {
    void showAlert(`Không tìm thấy hồ${part ? ` "${part}"` : ''} trong ngày đang xem. Mở đúng ngày của hồ rồi thử lại.`)
    return undefined
  }
  // What has no readable number counts as 0, and a fraction is cut off, so sums and tests work on
  // whole bales.
  const whole = (value: unknown) => Math.trunc(leadingNumber(value) ?? 0)
  const lines = tanks.flatMap((batch) => {
    const counts = Object.entries(batch.soBanhByCa ?? {}).filter(([, bales]) => whole(bales))
    const byHand = batch.soBanhThucTe
    // With neither shift counts nor a number typed by hand the tank gives no lines at all, not
    // even its heading.
    if (!counts.length && !whole(byHand)) return []
    // Sorted by key as text, which groups the rows by the day at the front of the key.
    const rows = counts
      .sort(([a], [b]) => (a < b ? -1 : 1))
      .map(([key, bales]) => {
        // A key joins day and shift: "2026-12-31|SX-1" is cut at the first bar. One without a bar
        // is taken as a shift code alone, and its day is shown as unknown.
        const at = key.indexOf('|')
        const [day, code] = at < 0 ? ['(không rõ ngày)', key] : [key.slice(0, at), key.slice(at + 1)]
        return `   ${day} · ${shiftInfo(code).name || code} : ${whole(bales)} bành`
      })
    // The total adds up the shift counts only. The number typed by hand and the bales of other
    // grades stand on lines of their own and are not part of it.
    return [
      `── ${batch.batchNo || batch.id} · loại bành ${batch.baleTypeId || '-'} ──`,
      ...rows,
      ...(rows.length ? [`   TỔNG theo ca: ${counts.reduce((sum, [, bales]) => sum + whole(bales), 0)} bành`] : []),
      ...(whole(byHand) ? [`   (nhập tay soBanhThucTe: ${byHand})`] : []),
      ...(batch.hoBanhExtra ?? [])
        .filter(({ count }) => count)
        .map(({ baleTypeId, count }) => `   cấp hạng khác (${baleTypeId || '?'}): ${count} bành`),
    ]
  })
  return report(lines.length ? lines : ['Hồ chưa nhập bành nào.'])
}

/** Trolleys that the sheets of the five days before left in the ovens. */
export async function reportCarriedTrolleys() {
  if (!mayRun()) return undefined
  const day = processing.date
  const lines = [`NGÀY XEM: ${day} · NM: ${factory()} · quét date: ${addDays(day, -5)}→${addDays(day, -1)}`]
  for (const { id } of linesHere()) {
    let records: LineRecord[]
    try {
      records = await recordsBefore(factory(), id, day)
    } catch (error) {
      // One line that cannot be read ends the whole report, so no partial list is taken for a full
      // one.
      void showAlert(`Lỗi truy vấn: ${messageOf(error)}`)
      return undefined
    }
    lines.push(`── DC ${id}: tìm được ${records.length} phiếu ngày trước ──`)
    if (!records.length) lines.push(' (không có phiếu → không có thùng carry để hiện)')
    for (const record of records) {
      const trolleys = dryingTrolleys(record)
      // Splits the trolleys into four groups that add up to all of them. Of 12 with 10 entered, 7
      // out and 4 of those on the day in view, 3 are still in the oven, 4 left today, 3 on another
      // day and 2 have not entered.
      const entered = trolleys.filter(({ timeIn }) => timeIn)
      // Taken from those that entered: a trolley with a time out but no time in counts as not
      // entered.
      const left = entered.filter(({ timeOut }) => timeOut)
      const today = left.filter(({ ngaySanXuat }) => ngaySanXuat === day).length
      // Counts the trolleys that left by their stored production day; those without one are
      // gathered under their own label.
      const days: Record<string, number> = {}
      for (const { ngaySanXuat } of left) days[ngaySanXuat || '(trống)'] = (days[ngaySanXuat || '(trống)'] ?? 0) + 1
      lines.push(
        ` • ${name(record)} date=${record.date} taodong=${record.taodongDate} | ${trolleys.length}t: ${entered.length - left.length} CÒN LÒ, ${today} ra NAY, ${left.length - today} ra KHÁC, ${trolleys.length - entered.length} chưa vào | ngaySanXuat các thùng đã ra: ${JSON.stringify(days)}`,
      )
    }
  }
  return report(lines)
}

/** What the sheets behind the drying tables hold. */
export function reportDryingSheets() {
  if (!mayRun()) return undefined
  const shown = (value: unknown) => value || '-'
  // Lists at most five trolleys of a sheet to keep the text short; the count in the heading is of
  // all of them.
  const lines = dryingBlocks().flatMap(({ sheets }) =>
    sheets.flatMap((record) => {
      const trolleys = dryingTrolleys(record)
      return [
        `── ${name(record)} | date=${record.date} · taodong=${shown(record.taodongDate)} · shiftStart=${shown(record.shiftStartDate)} · ovenStart=${shown(record.stageData?.say?.ovenStartTime)} | ${trolleys.length} thùng ──`,
        ...trolleys
          .slice(0, 5)
          .map(
            ({ trolleyNo, timeIn, timeOut, dateIn, dateOut, ngaySanXuat }) =>
              `  #${trolleyNo} vào=${shown(timeIn)} ra=${shown(timeOut)} | dateIn=${shown(dateIn)} dateOut=${shown(dateOut)} nsx=${shown(ngaySanXuat)}`,
          ),
      ]
    }),
  )
  return report([`NGÀY XEM: ${processing.date}`, ...lines])
}

/**
 * Worked out anew from the shift plan, not read from the trolley. The report takes `undefined` to
 * mean that the plan is not loaded yet, and another empty answer to mean that there is no day.
 */
const exitDay = ({ dc, anchorDN, ovenStartMins, exitMins }: TankTrolley) =>
  productionDayOfExitShift(dc, anchorDN, ovenStartMins, exitMins)

/** Stored production days of the tanks' trolleys beside those that the shift plans give now. */
export async function reportProductionDays() {
  if (!mayRun()) return undefined
  const day = processing.date
  const tanks = Object.entries(trolleysInTanks(daySheets()))
  // The first question begins to read the shift plans.
  const unread = () => tanks.some(([, { thungs }]) => Object.values(thungs).some((one) => exitDay(one) === undefined))
  // Looks again every 100 ms, at most 30 times, so about 3 seconds. After that the report goes on,
  // and trolleys whose plan is still unread say so in their row.
  for (let left = 30; left && unread(); left--) await new Promise((next) => setTimeout(next, 100))
  const lines = [`NGÀY XEM: ${day} (ca-ra live > ngày xem = CHƯA ra ở ngày này)`]
  for (const [tank, { thungs }] of tanks) {
    // Compared as numbers, because as text 10 would come before 9.
    const trolleys = Object.values(thungs).sort((a, b) => Number(a.trolleyNo) - Number(b.trolleyNo))
    // Trolleys still in the oven, or without a live day, are in neither count, so the two can add
    // up to less than the number of trolleys.
    let [out, later] = [0, 0]
    const rows = trolleys.map((trolley) => {
      const { trolleyNo, timeOut, ngaySanXuat } = trolley
      if (!timeOut) return ` #${trolleyNo} CÒN LÒ (chưa ra)`
      const live = exitDay(trolley)
      // Days are texts of the form year-month-day, so comparing the texts compares the dates.
      if (live && live <= day) out++
      else if (live) later++
      const shown = live === undefined ? '(đang nạp lịch)' : live || '-'
      return ` #${trolleyNo} ra=${timeOut} | nsx lưu=${ngaySanXuat || '-'} | ca-ra LIVE=${shown}`
    })
    const batch = batches.find(({ id }) => id === tank)?.batchNo || tank
    lines.push(
      `── HỒ batch ${batch} · ${trolleys.length} thùng · LIVE ra≤ngày xem=${out}, ra ngày sau=${later} ──`,
      ...rows,
    )
  }
  return report(lines)
}

/** The sheets of the latex of the day before, and whether the list of the day holds them. */
export async function reportRollingSheets() {
  if (!mayRun()) return undefined
  const [day, coagulated] = [processing.date, coagulationDay()]
  let sheets: LineRecord[]
  try {
    // Read from the server and not from `daySheets`, so that the report can name a sheet that is
    // stored but not in memory.
    sheets = await sheetsOfDay(coagulated)
  } catch (error) {
    void showAlert(`Lỗi truy vấn: ${messageOf(error)}`)
    return undefined
  }
  const lines = sheets.map((record) => {
    const { productionLine, shift, date, id } = record
    const times = started(record)
    // Decided by the production day and not by the plain `date`.
    const isShown = productionDay(record) === day // a night's sheet bears the day on which the night ends
    const sample = times.slice(0, 3).map(({ muong, tgBatDau }) => `M${muong}=${tgBatDau}`)
    return ` • ${name(record)} | DC ${productionLine} ca ${shift || '?'} | date=${date} | ${rolledTroughs(record).length} mương, ${times.length} có giờ | trong bộ nhớ:${daySheets().some((one) => one.id === id) ? 'có' : 'KHÔNG'} | ${isShown ? '✅HIỆN' : `❌ẨN (date=${date}≠ô Ngày)`}${sample.length ? ` | mẫu: ${sample.join(',')}` : ''}`
  })
  return report([
    `Ô NGÀY: ${day} · MẺ (taodong): ${coagulated} · NM: ${factory()}`,
    `Bảng Cán chỉ hiện phiếu có date=${day} + taodong=${coagulated}:`,
    ...(lines.length
      ? lines
      : [` (KHÔNG có phiếu nào taodong=${coagulated} → giờ cán CHƯA được ghi, hoặc taodongDate khác)`]),
  ])
}

/** Can the rolling of these troughs ("12,13") be taken back? */
export function reportRolledTroughs(wanted: string | number) {
  if (!mayRun()) return undefined
  // "12, x,13" gives 12 and 13: spaces do no harm and parts that are no number are dropped. Called
  // without a value, it gives an empty list.
  const troughs = String(wanted ?? '')
    .split(',')
    .map((part) => Number.parseInt(part, 10))
    .filter((number) => !Number.isNaN(number))
  const coagulated = coagulationDay()
  const lines = troughs.flatMap((trough) => {
    // Looks through the sheets of every line, so a trough found on several sheets gets a row for
    // each of them.
    const found = linesHere().flatMap(({ id }) =>
      daySheets()
        .filter((record) => record.productionLine === id && record.taodongDate === coagulated)
        .flatMap((record) => {
          // The stored trough number is converted first, so one kept as text is found too.
          const rolled = rolledTroughs(record).find(({ muong }) => Number(muong) === trough)
          if (!rolled) return []
          // A later step that already used the trough is what blocks taking its rolling back;
          // without one the row says that it can be removed.
          const step = laterStep(record, trough)
          return ` M${trough} | ${id} phiếu ${record.recordCode || record.id.slice(-6)} ca ${record.shift} date=${record.date} | giờ=${rolled.tgBatDau} | downstream=${step ?? 'KHÔNG'}${step ? ' ⇒ CHẶN XÓA (khôi phục giờ + toast đỏ)' : ' ⇒ xóa được'}`
        }),
    )
    return found.length ? found : [` M${trough} | (không có trong phiếu canmu nào của mẻ ${coagulated})`]
  })
  return report([`Mẻ (taodong) ${coagulated} · ngày xem ${processing.date} · mương: ${troughs.join(',')}`, ...lines])
}

// ---- repairs

/** Its code still names the day that it bears: of a night that ended then, or of troughs that waited so long. */
const isAtHome = ({ productionLine = '', shift, date, recordCode }: LineRecord) =>
  recordCode === LineRecordProcessor.generateRecordCode(productionLine, shift, date)

/** Sheets that were moved away from their production day go back to it; nothing else in them changes. */
export async function returnMovedSheets(coagulated?: string, day?: string) {
  if (!mayRun()) return
  // Both days must be valid before anything is read; otherwise only the usage is printed.
  if (!isDay(coagulated) || !isDay(day)) return console.warn('Dùng: _recoverMovedPhieu("2026-02-13", "2026-02-14")')
  let moved: LineRecord[]
  try {
    // A sheet is moved only if it is on another day and its code disagrees with its own date. A
    // sheet coded for 20261231 but dated 2027-01-01 passes both tests. The second test keeps
    // sheets that rightly bear a later day.
    moved = (await sheetsOfDay(coagulated)).filter((record) => record.date !== day && !isAtHome(record))
  } catch (error) {
    return notify(`Lỗi truy vấn: ${messageOf(error)}`, 'error')
  }
  if (!moved.length) return notify(`Không có phiếu mẻ ${coagulated} bị dời (đều đang ở ngày SX ${day}).`, 'info')
  const list = moved.map(
    (record) =>
      `• ${name(record)} | DC ${record.productionLine || '?'} | date ${record.date} → ${day} | ${dryingTrolleys(record).length} thùng say · ${started(record).length} mương có giờ cán`,
  )
  const question = `KHÔI PHỤC ${moved.length} phiếu mẻ ${coagulated} về ngày SX ${day}:\n\n${list.join('\n')}\n\nChỉ đổi lại field \`date\` (KHÔNG đụng thùng/cán/hồ). Tiếp tục?`
  // Nothing has been written up to here, and any answer but yes leaves it so.
  if (!(await showConfirm(question))) return
  try {
    // `from` is taken from the sheet as the transaction reads it, so the timeline names the date
    // that is really replaced, even if it changed while the question was open. It falls back to
    // `null` because Firestore refuses `undefined`. `arrayUnion` adds the entry and keeps the
    // earlier ones.
    await repair(moved, (stored) => ({
      date: day,
      timeline: arrayUnion({
        action: 'date_restored',
        from: stored.date ?? null,
        to: day,
        at: thisMoment().toISOString(),
        by: me.id || null,
        note: 'khôi phục phiếu bị dời do bug carry-save',
      }),
    }))
  } catch (error) {
    console.error('[recover]', error)
    return notify(`Lỗi khi ghi khôi phục: ${messageOf(error)}`, 'error')
  }
  console.warn('[recover] xong', moved.length)
  notify(
    `✅ Đã khôi phục ${moved.length} phiếu về ngày SX ${day}. Chuyển ô ngày về ${day} để xem lại Cán/Sấy.`,
    'success',
  )
}

/**
 * Stands in when no oven is found for a sheet, or its oven has no capacity set.
 */
const CAPACITY = 24
function capacityOf(record: LineRecord): number {
  const line = linesHere().find(({ id }) => id === record.productionLine)
  // The oven noted on the sheet goes before the usual one of its line.
  const oven = record.stageData?.say?.ovenId || line?.ovenId
  // The cast is for the type only: the factory in use is looked up, and one without ovens in the
  // list ends at the default.
  return SanxuatStages.OVEN_CONFIG[factory() as 'A1']?.find(({ id }) => id === oven)?.capacity || CAPACITY
}

/**
 * Plans one sheet without writing. `days` gives a day by trolley number, and what is not on the
 * second day counts as early: with 30 trolleys of which 6 fall on the second, 24 are early.
 * `changes` counts those whose stored day differs from the plan.
 */
function divided(record: LineRecord, first: string, second: string) {
  const trolleys = dryingTrolleys(record)
  const days = dividedDays(trolleys, capacityOf(record), first, second)
  const late = [...days.values()].filter((day) => day === second).length
  const changes = trolleys.filter(
    ({ trolleyNo, timeOut, ngaySanXuat }) => timeOut && ngaySanXuat !== days.get(trolleyNo),
  )
  return { record, days, early: days.size - late, late, changes: changes.length }
}

/** Divides the trolleys of a batch that have left the oven between its two production days. */
export async function divideProductionDays(coagulated?: string) {
  if (!mayRun()) return
  if (!isDay(coagulated)) return console.warn('Dùng: _fixMeNgaySanXuat("2026-02-13")')
  // For a batch coagulated on 2026-02-13 these are 2026-02-14 and 2026-02-15.
  const [first, second] = [addDays(coagulated, 1), addDays(coagulated, 2)]
  let plans: ReturnType<typeof divided>[]
  try {
    // A campaign goes on for days, and its trolleys are numbered from 1 on each of them.
    const sheets = (await sheetsOfDay(coagulated)).filter((record) => !isCampaign(record))
    // A sheet for which no trolley got a day is left out, so it is neither listed nor written.
    plans = sheets.map((record) => divided(record, first, second)).filter(({ days }) => days.size)
  } catch (error) {
    return void showAlert(`Lỗi truy vấn: ${messageOf(error)}`)
  }
  if (!plans.length) return void showAlert(`Không có phiếu mẻ ${coagulated} có thùng đã ra.`)
  const list = plans.map(
    ({ record, days, early, late, changes }) =>
      `• ${name(record)} DC ${record.productionLine}: ${days.size} thùng ra → ${early} thùng ĐẦU ra ${first}, ${late} thùng CUỐI ra ${second} (sửa ${changes})`,
  )
  const question = `CHIA LẠI ngày ra lò mẻ ${coagulated} (ngày SX ${first}, thùng qua đêm ${second}):\n\n${list.join('\n')}\n\nChỉ đổi ngaySanXuat từng thùng (không đụng giờ vào/ra). Tiếp tục?`
  if (!(await showConfirm(question))) return
  try {
    await repair(
      plans.map(({ record }) => record),
      (stored, at) => {
        // `repair` hands over the place of the sheet in the list it was given. That list is made
        // from `plans` in the same order, so the place finds the right plan.
        const { days } = plans[at]!
        // The planned day is used only if the stored trolley has a time out and the plan knows its
        // number. Otherwise it keeps the day it has, as does a trolley that left after the plan
        // was made.
        const day = (trolley: DryingTrolley) => (trolley.timeOut && days.get(trolley.trolleyNo)) || trolley.ngaySanXuat
        // Firestore cannot update one element of an array, so the whole list is written. It is
        // built from the stored trolleys and not from the planned ones, which keeps times entered
        // since. A trolley without a day gets no such field, since `undefined` would be refused.
        return {
          'stageData.say.trolleyDrying': dryingTrolleys(stored).map((trolley) => ({
            ...trolley,
            ...(day(trolley) && { ngaySanXuat: day(trolley) }),
          })),
          timeline: arrayUnion({
            action: 'fix_ngaysanxuat',
            at: thisMoment().toISOString(),
            note: `chia lại ngày ra lò FIFO mẻ ${coagulated}`,
          }),
        }
      },
    )
  } catch (error) {
    console.error('[fix ngaySanXuat]', error)
    return void showAlert(`Lỗi ghi: ${messageOf(error)}`)
  }
  void showAlert(
    `✅ Đã chia lại ngày ra lò ${plans.length} phiếu. Reload rồi xem lại ${showShortDay(first)} và ${showShortDay(second)}.`,
  )
}

/** All sheets or none, each from what is stored at that moment. */
const repair = (records: readonly LineRecord[], change: (stored: LineRecord, at: number) => object) =>
  runTransaction(db, async (transaction) => {
    // The refs keep the order of `records`; the place passed to `change` depends on it.
    const refs = records.map(({ id }) => doc(db, LINE_RECORDS, id))
    // Firestore wants all reads of a transaction before its first write. It may also run the
    // function again when a sheet changes meanwhile, so `change` can be called more than once and
    // must do nothing but work out its answer.
    const stored = await Promise.all(refs.map((ref) => transaction.get(ref)))
    // An update of a document that no longer exists fails, and then none of the sheets is changed.
    for (const [at, ref] of refs.entries()) transaction.update(ref, change(stored[at]!.data() as LineRecord, at))
  })
