// Trolleys that were numbered without a network: another machine may have given their numbers away meanwhile.
import type { DryingTrolley, FilledTrolley, LineRecord } from '#records/line-records'
import { filledTrolleys, recordLoads, takenTrolleys } from '#sanxuat/crumbing/core/filled-trolleys'
import type { Renumbered } from './late-campaigns'
import type { LateChanges } from './late-changes'
import { dryingTrolleys } from './line-days'

export const FILLED_TROLLEYS = 'stageData.taohat.params.trolleys'
export const DRIED_TROLLEYS = /^stageData\.say\.(params\.)?trolleyDrying$/

const numbersOf = (rows: readonly { trolleyNo?: number | null }[]) => [
  ...new Set(rows.flatMap(({ trolleyNo }) => Number(trolleyNo) || [])),
]
const isSame = (one: FilledTrolley) => (other: FilledTrolley) =>
  Number(one.trolleyNo) === Number(other.trolleyNo) && Number(one.muongNo) === Number(other.muongNo)

const filledOn = (sheet: LineRecord | undefined) => filledTrolleys(sheet?.stageData?.taohat?.params?.trolleys)
/** Lines of all factories have the same names. */
const numberingOf = ({ id, factory, productionLine, taodongDate = '' }: LineRecord) => ({
  recordId: id,
  factory,
  line: productionLine,
  coagulation: taodongDate,
})

/** Trolleys that come with these changes under a number that another one has by now. */
function numberedTwice(stored: LineRecord | undefined, next: LineRecord, taken: ReadonlySet<number>): FilledTrolley[] {
  const had = filledOn(stored)
  const whole = filledOn(next).filter((one) => !one.fromBox && !one.toBox)
  return whole.filter(
    (one) =>
      !had.some(isSame(one)) &&
      (taken.has(Number(one.trolleyNo)) ||
        whole.some((other) => other !== one && Number(other.trolleyNo) === Number(one.trolleyNo))),
  )
}

/**
 * The changes as they go beside what others stored: a trolley whose number another machine gave away meanwhile gets a free
 * one, and its times in the oven follow it there. Not where others have filled trolleys from its trough, too: they may be
 * the same. `next`, `others`: as for `givenAway`.
 */
export function withFreeNumbers<Late extends LateChanges>(
  late: Late,
  stored: LineRecord,
  next: LineRecord,
  others: readonly LineRecord[],
): { late: Late; renumbered: Renumbered[] } {
  const renumbered: Renumbered[] = []
  const fields = { ...late.fields }
  const mine = fields[FILLED_TROLLEYS] as FilledTrolley[] | undefined
  if (Array.isArray(mine)) {
    const known = filledTrolleys(late.madeFrom.find(({ field }) => field === FILLED_TROLLEYS)?.before)
    const beside = others.filter(
      ({ factory, productionLine, taodongDate }) =>
        factory === next.factory && productionLine === next.productionLine && taodongDate === next.taodongDate,
    )
    const theirs = [stored, ...beside].flatMap(filledOn).filter((one) => !known.some(isSame(one)))
    // Above all of them: a gap may be a trolley of another day's latex that is still in the oven.
    const given = [next, ...beside].flatMap((sheet) => [...filledOn(sheet), ...dryingTrolleys(sheet)])
    let last = Math.max(...numbersOf([...given, ...mine]))
    const rows = [...mine]
    for (const one of numberedTwice(stored, next, takenTrolleys(others, numberingOf(next)))) {
      const at = rows.findIndex(isSame(one))
      const isShared = rows.some((row, place) => place !== at && Number(row.trolleyNo) === Number(one.trolleyNo))
      if (at < 0 || isShared || theirs.some(({ muongNo }) => Number(muongNo) === Number(one.muongNo))) continue
      const to = ++last
      renumbered.push({ from: Number(one.trolleyNo), to, known: `mương ${one.muongNo}` })
      rows[at] = { ...rows[at], trolleyNo: to, numberedAs: Number(one.trolleyNo) }
    }
    fields[FILLED_TROLLEYS] = rows.sort(byNumber)
  }
  let { madeFrom } = late
  for (const [field, rows] of Object.entries(fields)) {
    const to = whereTheyStand(field, rows, next)
    if (!to.size) continue
    const moved = (list: unknown) =>
      Array.isArray(list)
        ? (list as DryingTrolley[])
            .map((row) => ({ ...row, trolleyNo: to.get(loadOf(row)) ?? row.trolleyNo }))
            .sort(byNumber)
        : list
    for (const row of rows as DryingTrolley[])
      if (row.timeIn && to.has(loadOf(row)))
        renumbered.push({ from: Number(row.trolleyNo), to: to.get(loadOf(row))!, known: row.timeIn })
    fields[field] = moved(rows)
    // An entry that waited before this one has its times there by now.
    madeFrom = madeFrom.map((one) => (one.field === field ? { ...one, before: moved(one.before) } : one))
  }
  return { late: renumbered.length ? { ...late, fields, madeFrom } : late, renumbered }
}

const byNumber = (one: { trolleyNo?: unknown }, other: { trolleyNo?: unknown }) =>
  Number(one.trolleyNo) - Number(other.trolleyNo)
const loadOf = ({ trolleyNo, muongNos }: DryingTrolley) => `${Number(trolleyNo)}|${muongNos}`

/** New numbers of the trolleys in a list of the oven, by their load: of those that got one when their filling arrived. */
function whereTheyStand(field: string, rows: unknown, next: LineRecord): Map<string, number> {
  const strange = new Set(strangers(field, rows, next).map(loadOf))
  return new Map(
    filledOn(next).flatMap(({ trolleyNo, muongNo, numberedAs }) => {
      const load = loadOf({ trolleyNo: numberedAs, muongNos: [muongNo] } as DryingTrolley)
      return numberedAs && strange.has(load) ? [[load, Number(trolleyNo)] as const] : []
    }),
  )
}

/**
 * Numbers that mean another trolley by now. `next`: the sheet as it would be with these changes; `others`: the sheets that
 * share its numbers.
 */
export function givenAway(
  { fields, madeFrom }: LateChanges,
  stored: LineRecord | undefined,
  next: LineRecord,
  others: readonly LineRecord[],
): number[] {
  const before = (field: string) => madeFrom.find((one) => one.field === field)?.before
  const taken = takenTrolleys(others, numberingOf(next))
  const twice = numberedTwice(stored, next, taken)

  const dried = Object.entries(fields).flatMap(([field, rows]) => {
    const known = before(field)
    const old = new Set(Array.isArray(known) ? known.map((row) => JSON.stringify(row)) : [])
    return strangers(field, rows, next).filter((row) => hasTimes(row) && !old.has(JSON.stringify(row)))
  })
  // Its own number was refused before.
  const there = numbersOf([...filledOn(stored), ...dryingTrolleys(stored)])
  const unfilled = dryingTrolleys(next).filter(
    (one) =>
      hasTimes(one) && !one.transferred && !there.includes(Number(one.trolleyNo)) && taken.has(Number(one.trolleyNo)),
  )
  return numbersOf([...twice, ...dried, ...unfilled]).sort((a, b) => a - b)
}

/** Trolleys that these changes take out of the crumbing, and that an oven has got meanwhile. */
export function takenByOven(stored: LineRecord | undefined, next: LineRecord): number[] {
  const filled = (sheet: LineRecord | undefined) =>
    numbersOf(filledTrolleys(sheet?.stageData?.taohat?.params?.trolleys))
  const left = new Set(filled(next))
  const dried = numbersOf(dryingTrolleys(next).filter((trolley) => hasTimes(trolley) && !trolley.transferred))
  return filled(stored).filter((number) => !left.has(number) && dried.includes(number))
}

/** In words, why these changes do not fit what other machines did with the trolleys; '' when they do. */
export function trolleyFault(
  changes: LateChanges,
  stored: LineRecord,
  next: LineRecord,
  others: readonly LineRecord[],
) {
  const twice = givenAway(changes, stored, next, others)
  const loads = recordLoads(next)
  const emptied = twice.filter((trolley) => !loads.has(trolley))
  if (emptied.length)
    return `Máy khác vừa bỏ thùng ${emptied.join(', ')} ở Tạo hạt. Xem lại số thùng, rồi nhập lại giờ sấy.`
  if (twice.length)
    return `Máy khác vừa cấp số thùng ${twice.join(', ')} cho mương khác. Lưu lại số thùng ở Tạo hạt để lấy số mới, rồi xem lại giờ sấy.`
  const [inOven] = takenByOven(stored, next)
  return inOven ? `Thùng ${inOven} đã vào lò sấy: không bỏ được ở Tạo hạt, gỡ ở bước Sấy trước.` : ''
}

const hasTimes = ({ timeIn, timeOut }: DryingTrolley) => !!timeIn || !!timeOut

/** In a list of the oven: trolleys that the sheet says were filled with other latex, or not at all. */
function strangers(field: string, rows: unknown, sheet: LineRecord): DryingTrolley[] {
  const loads = recordLoads(sheet)
  const { trolleys, muongThung } = sheet.stageData?.taohat?.params ?? {}
  // Older sheets only count their trolleys.
  const tells = loads.size > 0 || (!!trolleys && !muongThung?.length)
  if (!DRIED_TROLLEYS.test(field) || !Array.isArray(rows) || !tells) return []
  return (rows as DryingTrolley[]).filter(({ trolleyNo, muongNos, transferred }) => {
    const troughs = loads.get(Number(trolleyNo))?.troughs
    return !!muongNos?.length && !transferred && !muongNos.some((trough) => troughs?.includes(Number(trough)))
  })
}

/** The oven's list was made from trolleys that never came to be: those without a time go. */
export const withoutStrangers = (fields: Record<string, unknown>, next: LineRecord) =>
  Object.fromEntries(
    Object.entries(fields).map(([field, rows]) => {
      const gone = strangers(field, rows, next).filter((row) => !hasTimes(row))
      return [field, gone.length ? (rows as DryingTrolley[]).filter((row) => !gone.includes(row)) : rows]
    }),
  )
