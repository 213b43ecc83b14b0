// New laboratory numbers for a part of the sample book, without gaps; the later ones of the year move along. All numbers
// change at once: 105 → 106 and 106 → 107 never meet.
import type { SvrSample } from '#records/laboratory-samples'
import type { EquipmentRun, TestSheet } from '#records/laboratory-sheets'
import { compareText } from '#utils/text'
import { productionYear } from '#chatluong/terms/core/lot-identity'
import { productionNumber } from '#chatluong/sampling/core/quantity-rules'

export interface NewNumber {
  sample: SvrSample
  from: string
  to: string
}
export interface Renumbering {
  year: string
  /** The chosen samples in their new order. */
  lots: NewNumber[]
  /** Those behind them. */
  later: NewNumber[]
  /** By how much the later ones move. */
  delta: number
  /** Why it cannot be done. */
  problem: string
}

const numberOf = ({ batchPKN }: SvrSample) => productionNumber(batchPKN)

/** By factory, grade and the factory's numbers. */
export const samplesInOrder = (chosen: readonly SvrSample[]) =>
  [...chosen].sort(
    (one, other) =>
      compareText(one.factory ?? '', other.factory ?? '') ||
      compareText(one.grade ?? '', other.grade ?? '') ||
      productionNumber(one.batchNM) - productionNumber(other.batchNM),
  )

/** Hidden samples keep a number too: they are renumbered with the others. */
export function renumberLots(ordered: readonly SvrSample[], book: readonly SvrSample[], start: number): Renumbering {
  const years = new Set(ordered.map(productionYear))
  const [year = ''] = years
  const chosen = new Set(ordered.map(({ id }) => id))
  const highest = Math.max(0, ...ordered.map(numberOf))
  const delta = start + ordered.length - 1 - highest
  const others = book.filter((one) => !chosen.has(one.id) && productionYear(one) === year)
  const behind = delta ? others.filter((one) => numberOf(one) > highest) : []
  const moved = (sample: SvrSample, to: number) => ({ sample, from: String(sample.batchPKN ?? ''), to: String(to) })
  const lots = ordered.map((sample, at) => moved(sample, start + at))
  const later = behind
    .sort((one, other) => numberOf(one) - numberOf(other))
    .map((sample) => moved(sample, numberOf(sample) + delta))
  const moving = new Set(behind)
  const staying = new Set(others.filter((one) => !moving.has(one)).map(numberOf))
  const taken = lots.find(({ to }) => staying.has(Number(to)))
  const problem =
    years.size > 1
      ? `Các mẫu thuộc nhiều năm sản xuất (${[...years].sort().join(', ')}): mỗi năm một dãy số, hãy lọc từng năm.`
      : taken
        ? `Số P.KN ${taken.to} đã có trong năm ${year}, ngoài danh sách này. Hãy chọn số bắt đầu khác.`
        : ''
  return { year, lots, later, delta, problem }
}

export const changesOf = ({ lots, later }: Renumbering) => [...lots, ...later].filter(({ from, to }) => from !== to)

/** A sheet with the new numbers, in its rows and on its instruments; undefined when nothing in it changes. */
export function renumberSheet(sheet: TestSheet, next: (lot: unknown) => string | undefined) {
  const { rows = [], equipAssignments, nungSessions } = sheet
  const isOf = (lots?: readonly string[]) => !!lots?.some((lot) => next(lot))
  const changed = <Run extends Pick<EquipmentRun, 'lots'>>(runs: readonly Run[]) =>
    runs.map((run) => (isOf(run.lots) ? { ...run, lots: run.lots!.map((lot) => next(lot) ?? lot) } : run))
  const touched = rows.some(({ lot }) => next(lot))
  const runs = equipAssignments?.some(({ lots }) => isOf(lots))
  const sessions = nungSessions?.some(({ lots }) => isOf(lots))
  if (!touched && !runs && !sessions) return undefined
  return {
    ...(touched && { rows: rows.map((row) => ({ ...row, lot: next(row.lot) ?? row.lot })) }),
    ...(runs && { equipAssignments: changed(equipAssignments!) }),
    ...(sessions && { nungSessions: changed(nungSessions!) }),
  }
}
