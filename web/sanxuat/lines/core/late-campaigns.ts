// Trolleys of the coagulum line that were entered without a line. Its oven belongs to all machines: another one may have
// given the same number to the next trolley meanwhile, and each knew only its own trolleys when it reckoned the exits.
import type { DryingTrolley, LineRecord } from '#records/line-records'
import type { LateChanges } from './late-changes'
import { dryingTrolleys } from './line-days'

const FIELD = 'stageData.say.trolleyDrying'
const keyOf = ({ date, trolleyNo }: DryingTrolley) => `${date} ${Number(trolleyNo)}`
const byKey = (rows: unknown) =>
  new Map((Array.isArray(rows) ? (rows as DryingTrolley[]) : []).map((row) => [keyOf(row), row]))

const exitOf = ({ timeOut, exitAbs, dateOut, ngaySanXuat, raLoCa }: DryingTrolley) => ({
  timeOut,
  exitAbs,
  dateOut,
  ngaySanXuat,
  raLoCa,
})

export interface Renumbered {
  from: number
  to: number
  timeIn: string
}

/**
 * The changes as they go beside what others stored: a new trolley whose number is taken gets the next one, and of two
 * reckoned exits the earlier one holds, for the more trolleys go in, the sooner one is pushed out. `isTyped`: an exit that
 * somebody entered himself is left to him.
 */
export function besideOthers<Late extends LateChanges>(
  late: Late,
  stored: LineRecord,
  isTyped: (exit: string) => boolean,
): { late: Late; renumbered: Renumbered[] } {
  const mine = late.fields[FIELD] as DryingTrolley[] | undefined
  const renumbered: Renumbered[] = []
  if (!Array.isArray(mine) || !mine.some(({ date }) => date)) return { late, renumbered }
  const before = byKey(late.madeFrom.find(({ field }) => field === FIELD)?.before)
  const theirs = byKey(dryingTrolleys(stored))
  const taken = new Set([...theirs.keys(), ...mine.map(keyOf)])

  const rows = mine.map((row) => {
    const [old, other] = [before.get(keyOf(row)), theirs.get(keyOf(row))]
    if (!row.date || !other) return row
    if (!old && other.timeIn !== row.timeIn) {
      // Sent a second time it is there already.
      const there = [...theirs.values()].find(
        (one) => one.date === row.date && one.timeIn === row.timeIn && !before.has(keyOf(one)),
      )
      let to = Number(there?.trolleyNo ?? row.trolleyNo)
      while (!there && taken.has(keyOf({ ...row, trolleyNo: to }))) to++
      taken.add(keyOf({ ...row, trolleyNo: to }))
      renumbered.push({ from: Number(row.trolleyNo), to, timeIn: row.timeIn ?? '' })
      return { ...row, trolleyNo: to }
    }
    if (!old || !row.exitAbs || !other.exitAbs || row.exitAbs === other.exitAbs || isTyped(row.timeOut ?? ''))
      return row
    if (other.exitAbs < row.exitAbs) return { ...row, ...exitOf(other) }
    before.set(keyOf(row), { ...old, ...exitOf(other) })
    return row
  })
  const madeFrom = late.madeFrom.map((one) => (one.field === FIELD ? { ...one, before: [...before.values()] } : one))
  return { late: { ...late, fields: { ...late.fields, [FIELD]: rows }, madeFrom }, renumbered }
}
