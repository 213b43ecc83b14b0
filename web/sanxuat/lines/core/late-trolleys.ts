// Trolleys that were numbered without a line: another machine may have given their numbers away meanwhile.
import type { DryingTrolley, FilledTrolley, LineRecord } from '#records/line-records'
import { filledTrolleys, recordLoads, takenTrolleys } from '#sanxuat/crumbing/core/filled-trolleys'
import type { LateChanges } from './late-changes'
import { dryingTrolleys } from './line-days'

export const FILLED = 'stageData.taohat.params.trolleys'
export const DRIED = /^stageData\.say\.(params\.)?trolleyDrying$/

const numbersOf = (rows: readonly { trolleyNo?: number | null }[]) => [
  ...new Set(rows.flatMap(({ trolleyNo }) => Number(trolleyNo) || [])),
]
const isSame = (one: FilledTrolley) => (other: FilledTrolley) =>
  Number(one.trolleyNo) === Number(other.trolleyNo) && Number(one.muongNo) === Number(other.muongNo)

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
  const had = filledTrolleys(stored?.stageData?.taohat?.params?.trolleys)
  const whole = filledTrolleys(next.stageData?.taohat?.params?.trolleys).filter((one) => !one.fromBox && !one.toBox)
  const numbering = { recordId: next.id, line: next.productionLine, coagulation: next.taodongDate ?? '' }
  const taken = takenTrolleys(others, numbering)
  const twice = whole.filter(
    (one) =>
      !had.some(isSame(one)) &&
      (taken.has(Number(one.trolleyNo)) ||
        whole.some((other) => other !== one && Number(other.trolleyNo) === Number(one.trolleyNo))),
  )

  const dried = Object.entries(fields).flatMap(([field, rows]) => {
    const known = before(field)
    const old = new Set(Array.isArray(known) ? known.map((row) => JSON.stringify(row)) : [])
    return strangers(field, rows, next).filter((row) => hasTimes(row) && !old.has(JSON.stringify(row)))
  })
  // Its own number was refused before.
  const there = numbersOf([...had, ...dryingTrolleys(stored)])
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
  if (!DRIED.test(field) || !Array.isArray(rows) || !tells) return []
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
