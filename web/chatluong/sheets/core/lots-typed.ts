// Readings that wait on a device name their lots by number and day. The laboratory may give either anew before they are sent:
// they go where their sample stands by then, not to the lot that has its number now.
import type { LabSample } from '#records/laboratory-samples'
import type { EquipmentRun } from '#records/laboratory-sheets'
import { type FiledAs, filedAs } from './latex'
import type { RowChange, RowName } from './sheet-merge'

/** The samples of the lots that readings name, with the days on which they stood when these were typed; by number. */
export type LotsTyped = Record<string, { id: string; day: string }>

interface Change {
  id?: string
  testDate: string
  rows: RowChange[]
  runs?: { was: EquipmentRun[]; now: EquipmentRun[] }
  lots?: LotsTyped
}

export const numbersIn = ({ rows, runs }: Pick<Change, 'rows' | 'runs'>) =>
  new Set(
    [
      ...rows.flatMap(({ lot, before }) => [lot, before?.lot]),
      ...[...(runs?.was ?? []), ...(runs?.now ?? [])].flatMap(({ lots }) => lots ?? []),
    ].flatMap((lot) => (lot ? String(lot) : [])),
  )

/** One change for each day to which its readings belong now. Instruments stay with the day. */
export function filedNow<One extends Change>(change: One, sampleOf: (id: string) => LabSample | undefined): One[] {
  const { testDate, rows, runs, lots = {} } = change
  const moved = new Map<string, FiledAs>()
  const next: LotsTyped = {}
  for (const [number, { id, day }] of Object.entries(lots)) {
    const sample = sampleOf(id)
    const is = sample && !sample.deletedAt ? filedAs(sample) : { lot: number, day }
    next[is.lot] = { id, day: is.day }
    // An older copy, beside the sheet of the sample's day, stays where it is.
    if (is.lot !== number || is.day !== day) moved.set(number, day === testDate ? is : { ...is, day: testDate })
  }
  if (!moved.size) return [change]
  const numberNow = (lot: unknown) => moved.get(String(lot ?? ''))?.lot
  const named = <Name extends RowName>(row: Name): Name => ({ ...row, lot: numberNow(row.lot) ?? row.lot })
  const renamed = (all: EquipmentRun[]) =>
    all.map((run) => ({ ...run, ...(run.lots && { lots: run.lots.map((lot) => numberNow(lot) ?? lot) }) }))
  const days = new Map<string, RowChange[]>(runs ? [[testDate, []]] : [])
  for (const row of rows) {
    const day = moved.get(String(row.lot ?? ''))?.day ?? testDate
    const own = days.get(day) ?? []
    own.push(named({ ...row, ...(row.before && { before: named(row.before) }) }))
    days.set(day, own)
  }
  return [...days].map(([day, own]) => ({
    ...change,
    testDate: day,
    id: day === testDate ? change.id : undefined,
    rows: own,
    runs: runs && day === testDate ? { was: renamed(runs.was), now: renamed(runs.now) } : undefined,
    lots: next,
  }))
}
