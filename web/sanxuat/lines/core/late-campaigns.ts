// Trolleys of the coagulum line that were entered without a network. Its oven belongs to all machines: another one may have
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
  /** By what else the person knows it: its time, or its trough. */
  known: string
}

type Rows = Map<string, DryingTrolley>

/**
 * Each trolley that goes in pushes the one out that is longest inside: the exits that both machines reckoned since belong to
 * the trolleys in their order. Empty where somebody has entered exits himself, so that they follow no order.
 */
function exitsInOrder(before: Rows, mine: Rows, theirs: Rows) {
  const inside = [...before.values()]
    .filter((row) => row.date && row.entryAbs && !row.exitAbs && theirs.has(keyOf(row)) && mine.has(keyOf(row)))
    .sort((one, other) => one.entryAbs! - other.entryAbs!)
    .map(keyOf)
  const exits = new Map<number, ReturnType<typeof exitOf>>()
  for (const side of [theirs, mine]) {
    const told = inside.map((key) => side.get(key)!)
    const left = told.filter(({ exitAbs }) => exitAbs)
    const entered = [...side.values()].flatMap(({ entryAbs }) => entryAbs ?? [])
    const isPushed = ({ exitAbs }: DryingTrolley) => entered.some((entry) => Math.abs(entry - exitAbs!) <= 1) // rounded
    if (!left.every((row, at) => row === told[at] && isPushed(row))) return new Map()
    for (const row of left) exits.set(row.exitAbs!, exitOf(row))
  }
  const sorted = [...exits].sort(([one], [other]) => one - other).map(([, exit]) => exit)
  return new Map(inside.flatMap((key, at) => (sorted[at] ? [[key, sorted[at]] as const] : [])))
}

/** The changes as they go beside what others stored: a new trolley whose number is taken gets the next one. */
export function besideOthers<Late extends LateChanges>(
  late: Late,
  stored: LineRecord,
): { late: Late; renumbered: Renumbered[] } {
  const mine = late.fields[FIELD] as DryingTrolley[] | undefined
  const renumbered: Renumbered[] = []
  if (!Array.isArray(mine) || !mine.some(({ date }) => date)) return { late, renumbered }
  const before = byKey(late.madeFrom.find(({ field }) => field === FIELD)?.before)
  const theirs = byKey(dryingTrolleys(stored))
  const taken = new Set([...theirs.keys(), ...mine.map(keyOf)])
  const exits = exitsInOrder(before, byKey(mine), theirs)

  const rows = mine.map((row) => {
    const key = keyOf(row)
    const [old, other, exit] = [before.get(key), theirs.get(key), exits.get(key)]
    if (!row.date || !other) return row
    if (old && exit) {
      before.set(key, { ...old, ...exitOf(other) }) // so that this one goes over theirs
      return { ...row, ...exit }
    }
    if (old || other.timeIn === row.timeIn) return row
    // Sent a second time it is there already.
    const there = [...theirs.values()].find(
      (one) => one.date === row.date && one.timeIn === row.timeIn && !before.has(keyOf(one)),
    )
    let to = Number(there?.trolleyNo ?? row.trolleyNo)
    while (!there && taken.has(keyOf({ ...row, trolleyNo: to }))) to++
    taken.add(keyOf({ ...row, trolleyNo: to }))
    renumbered.push({ from: Number(row.trolleyNo), to, known: row.timeIn ?? '' })
    return { ...row, trolleyNo: to }
  })
  const madeFrom = late.madeFrom.map((one) => (one.field === FIELD ? { ...one, before: [...before.values()] } : one))
  return { late: { ...late, fields: { ...late.fields, [FIELD]: rows }, madeFrom }, renumbered }
}
