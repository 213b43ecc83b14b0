// Saves what was typed in the crumbing table: all sheets of one press together, so that trolleys that go from one sheet to
// another are never on both, nor on none; and on top of what other machines stored meanwhile.
import { askOnce } from '#components/dialog'
import type { CellChanges } from '#components/forms/entry-sheet'
import { LINE_STAGES } from '#records/production-stages'
import { type CrumbedSheet, planCrumbing, type WantedTrolley, withCount } from '#sanxuat/crumbing/core/crumbing-plan'
import { firstTime } from '#sanxuat/crumbing/core/filled-trolleys'
import { LineRecordProcessor } from '#sanxuat/lines/line-record-processor'
import { SxPerm } from '#sanxuat/perm'
import { timelineEntry } from '#sanxuat/timeline'
import { PARAMETER_ROW } from '#sanxuat/processing/day-parameters'
import { giveUpGone } from '#sanxuat/processing/day-entries'
import { saveReport, type SheetWrite, stageWith, storeSheets } from '#sanxuat/processing/table-saving'
import { sheetsWhole, takeOthers } from '#sanxuat/processing/day-sheets'
import { coagulationDay, rollingLines } from '#sanxuat/processing/shift-windows'
import { arrayUnion } from '#utils/db'
import { whenSent } from '#utils/network'
import { notify } from '#utils/notify'
import {
  countProblem,
  crumbedToday,
  crumbingRows,
  oddCounts,
  crumbParameters,
  type CrumbingRow,
  sheetsOfLine,
  typed,
} from './crumbing-rows'
import { earlyTrolleys, settleTrolleys, wantedTrolleys } from './crumbing-trolleys'

type Parameters = Record<string, number | null>

/**
 * The report is bound to the typed cells of this table. The save passes what could not be stored
 * to `leave`, and decides its closing words by whether `troubles()` is empty.
 */
export const { troubles, leave, say } = saveReport(typed)

/**
 * A trough of the coagulation day in view is named by its number alone. One of another day gets
 * its day and month too, since numbers repeat between days: trough 2 of 2026-03-06 becomes "mương
 * 2 (mẻ 06/03)".
 */
const name = ({ muong, coagulated }: Pick<CrumbingRow, 'muong' | 'coagulated'>) =>
  coagulated === coagulationDay()
    ? `mương ${muong}`
    : `mương ${muong} (mẻ ${coagulated.slice(8)}/${coagulated.slice(5, 7)})`

/**
 * Turns one planned sheet into the fields to write. Only the crumbing stage, the drying list where
 * the plan changed it, the current stage and the timeline are named, so the rolling data is not
 * part of the write.
 */
function dataOf({ record, trolleys, muongThung, drying, removed }: CrumbedSheet, parameters: Parameters) {
  const paramTGXepHoc = firstTime(trolleys.map(({ xhTime }) => xhTime)) || null
  // Only a sheet that stands before crumbing is moved on, and only when it got trolleys. One that
  // is already drying must not fall back.
  const reached = LineRecordProcessor.getLineStageIndex(record.currentStage) >= LINE_STAGES.indexOf('taohat')
  // The drying list goes back to the place where the sheet holds it. The direct one wins, and it
  // is also the choice when the sheet has neither.
  const inParams = !record.stageData?.say?.trolleyDrying && !!record.stageData?.say?.params?.trolleyDrying
  // A sheet that only lost troughs and keeps no trolleys gets no "stage_saved" entry, just the one
  // about the removal.
  const history = [
    ...(trolleys.length || !removed.length ? [timelineEntry('stage_saved', 'taohat')] : []),
    ...(removed.length
      ? [
          {
            ...timelineEntry('taohat_dup_muong_removed', 'taohat'),
            note: `gỡ mương ${removed.join(',')} — thùng đã ghi ở phiếu khác cùng ngày cán`,
          },
        ]
      : []),
  ]
  if (removed.length)
    console.warn(
      `[saveTaohatInline] gỡ mương ${removed.join(',')} khỏi phiếu ${record.recordCode ?? record.id} (trùng với phiếu đang ghi)`,
    )
  // The parameters are spread first, so the trolleys, the counts and the first filling time win
  // over a parameter of the same name.
  return {
    'stageData.taohat': stageWith(record, 'taohat', { ...parameters, trolleys, muongThung, paramTGXepHoc }),
    ...(drying && { [inParams ? 'stageData.say.params.trolleyDrying' : 'stageData.say.trolleyDrying']: drying }),
    ...(!reached && trolleys.length && { currentStage: 'taohat' }),
    timeline: arrayUnion(...history),
  }
}

/** What is wanted on a line, and the cells that stay typed because they cannot be saved. */
function readLine(line: string) {
  const rows = crumbingRows(line)
  const { wanted, problems } = wantedTrolleys(line, rows)
  const open = new Map([...problems].map(([place, what]) => [place, `Chưa lưu ${what}.`]))
  const refused = new Set<string>()
  const said: string[] = []
  // Rows whose count was not typed keep what the trolley cells asked for in `wanted`, if anything.
  for (const row of rows.filter(({ countTyped }) => countTyped)) {
    const what = countProblem(row)
    const list = wanted.get(row.key)
    if (what) open.set(row.place, `Chưa lưu ${name(row)}: ${what}.`)
    else if (!row.sheet.shift) open.set(row.place, `Chưa lưu ${name(row)}: phiếu cán chưa có ca.`)
    else {
      // A typed count works on top of trolley cells changed in the same save, and on the row's own
      // trolleys when there are none.
      const trolleys: readonly WantedTrolley[] = list ?? row.trolleys
      // An emptied count cell means zero trolleys. No result means the count cannot be lowered,
      // and then `wanted` stays as the trolley cells left it.
      const now = withCount({ ...row, trolleys: trolleys as CrumbingRow['trolleys'] }, row.now ?? 0)
      if (now) wanted.set(row.key, now)
      else {
        // Refused is kept apart from `open`: an open cell stays typed for another try, while a
        // refused one is cleared and shows the stored count again.
        refused.add(row.place)
        said.push(`Không giảm được số thùng của ${name(row)}: thùng đã vào lò sấy. Gỡ thùng thừa (×) ở bước Sấy trước.`)
      }
    }
  }
  return { line, rows, wanted, open, refused, said }
}

/** What was typed, on top of the sheets as they stand. */
function plan(sent: CellChanges) {
  const lines = rollingLines().map(({ id }) => readLine(id))
  // A place is line, coagulation day and trough, as in "MN1|2026-03-08|2". The three parts tell
  // the row of a trough from the other typed places, and a typed count whose place is in no row
  // any more is gone.
  const places = new Set(lines.flatMap(({ rows }) => rows.map(({ place }) => place)))
  // Another machine may have taken the rolling back.
  const gone = [...sent].flatMap(([place, cells]) =>
    'thung' in cells && place.split('|').length === 3 && !places.has(place) ? place : [],
  )
  // Typed parameters lie over the stored ones, so a field that nobody touched keeps its stored
  // value.
  const parameters: Parameters = { ...crumbParameters(), ...(sent.get(PARAMETER_ROW) as Parameters | undefined) }
  const plans = lines.flatMap(({ line, rows, wanted }) => planCrumbing(rows, sheetsOfLine(line), wanted))
  const planned = new Set(plans.map(({ record }) => record.id))
  // Parameters belong to the whole day: once one is typed, the crumbed sheets that the plan leaves
  // alone get them as well, without any change to their trolleys.
  const others = sent.has(PARAMETER_ROW) ? crumbedToday().filter(({ id }) => !planned.has(id)) : []
  const writes: SheetWrite[] = [
    ...plans.map((one) => ({ data: dataOf(one, parameters), id: one.record.id })),
    ...others.map((record) => ({
      data: {
        'stageData.taohat': stageWith(record, 'taohat', parameters),
        timeline: arrayUnion(timelineEntry('stage_saved', 'taohat')),
      },
      id: record.id,
    })),
  ]
  return { writes, lines, gone }
}

/**
 * Asks about odd input, stores the sheets, then sorts the typed cells into saved, refused and
 * still open. Every early return leaves the typed cells as they are.
 */
export async function saveCrumbing(): Promise<void> {
  if (!SxPerm.guard('mes', 'edit', 'taohat')) return
  if (!sheetsWhole())
    return notify('Chưa đọc được phiếu cán từ máy chủ nên chưa lưu. Số đã nhập vẫn còn trong bảng.', 'error')
  // Comes before the rows are read, so that the questions below are asked about the sheets as they
  // now stand.
  takeOthers()
  const sheet = typed()
  const lines = rollingLines().map(({ id }) => ({ id, rows: crumbingRows(id) }))
  const early = lines.flatMap(({ id, rows }) => earlyTrolleys(id, rows))
  if (!(await askOnce([...early, ...oddCounts(lines.flatMap(({ rows }) => rows))], sheet))) return
  // Kept outside the callback because the cells to be released at the end must be those that the
  // plan really read.
  let sent = sheet.changes()
  // Other sheets of the same latex may have stored trolleys of its troughs.
  const batchDays = new Set(rollingLines().flatMap(({ id }) => sheetsOfLine(id).map(({ taodongDate }) => taodongDate)))
  const {
    plan: { writes, lines: read, gone },
    done,
    both = [],
  } = await storeSheets(
    typed,
    'taohat',
    ({ taodongDate }) => batchDays.has(taodongDate),
    () => {
      sent = sheet.changes() // what was typed until then goes along
      return plan(sent)
    },
  )

  leave([
    ...read.flatMap(({ said, open }) => [...said, ...open.values()]),
    ...gone.map(
      (place) =>
        `Chưa lưu số thùng của mương ${place.split('|').at(-1)} (đã nhập ${sent.get(place)!.thung}): giờ cán không còn.`,
    ),
    ...both,
  ])
  // Must follow the report above, which still quotes the typed count of each place that is gone.
  giveUpGone(typed, gone)
  // A count that the oven forbids comes back as it was.
  const refused = new Set(read.flatMap((line) => [...line.refused]))
  const open = new Set([...read.flatMap((line) => [...line.open.keys()]), ...gone])
  if (writes.length) for (const { line } of read) settleTrolleys(sheet, line, open)
  // A refused count is released even when nothing was written. Any other cell is released only
  // after a write, and only if it is not open.
  sheet.saved(new Map([...sent].filter(([place]) => refused.has(place) || (writes.length && !open.has(place)))))
  // With nothing written, the closing words are left empty if troubles were reported, so that
  // "nothing new" does not contradict them.
  if (!writes.length) return say(troubles().length ? '' : 'Không có gì mới để lưu.', 'info')
  if (done) say(`Đã lưu ${writes.length} phiếu băm tinh.`, 'success')
  else say(`${writes.length} phiếu băm tinh đã lưu tạm trên máy, sẽ gửi ${whenSent()}.`, 'warning')
}
