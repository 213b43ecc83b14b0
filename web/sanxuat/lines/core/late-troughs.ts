// Troughs that were rolled without a network: another sheet may have them by now, and they stay there.
import type { LineRecord, RolledTrough } from '#records/line-records'
import { rollingsInOrder } from '#sanxuat/rolling/core/rolling-plan'
import { rolledBy } from '#sanxuat/rolling/core/troughs'
import type { LateChanges } from './late-changes'

const ROLLED = 'stageData.canmu.params.canmuChannels'

/**
 * Pairs a trough given up with the sheet that holds it, so that a caller can tell whose it is. The
 * time is missing when the change brought no rolling row for that trough.
 */
export interface TakenTrough {
  trough: number
  /** When it was rolled, as this person entered it. */
  time?: string
  by: LineRecord
}

/** The changes without such troughs. `others`: sheets of the same latex. */
export function withoutTaken<Late extends LateChanges>(
  late: Late,
  stored: LineRecord | undefined,
  others: readonly LineRecord[],
): { sheet: Late; taken: TakenTrough[] } {
  const { fields, madeFrom } = late
  const before = Object.fromEntries(madeFrom.map((one) => [one.field, one.before])) as Partial<LineRecord>
  const now = { ...stored, ...fields } as Partial<LineRecord>
  // What the sheet had before the change is exempt, even if another sheet lists it too. Say it had
  // 4, the change makes it 4, 5, 6, and another sheet has 4 and 5: 5 goes, 4 and 6 stay.
  const known = new Set(rolledBy({ ...stored, ...before }, now))
  // When several sheets list a trough, the last of them in `others` is named as its holder.
  const holders = new Map(others.flatMap((other) => rolledBy(other, now).map((trough) => [trough, other] as const)))
  const gone = new Map(
    (fields.muongNumbers ? rolledBy(now) : []).flatMap((trough) => {
      const by = known.has(trough) ? undefined : holders.get(trough)
      return by ? [[trough, by] as const] : []
    }),
  )
  if (!gone.size) return { sheet: late, taken: [] }

  const rolled = (fields[ROLLED] ?? []) as (RolledTrough & { muong: number })[]
  const stays = (trough: number) => !gone.has(Number(trough))
  const muongNumbers = (now.muongNumbers ?? []).filter(stays)
  // A link left without troughs is dropped whole.
  const linkedBatches = (now.linkedBatches ?? [])
    .map((link) => ({ ...link, muongs: link.muongs.filter(stays) }))
    .filter(({ muongs }) => muongs.length)
  const rows = rollingsInOrder(
    rolled.filter(({ muong }) => stays(muong)),
    muongNumbers,
    now.shift ?? '',
  )
  // Rolling rows go back under their key just when the change had them; otherwise an empty list
  // would replace the stored rows.
  return {
    sheet: {
      ...late,
      fields: { ...fields, muongNumbers, linkedBatches, ...(fields[ROLLED] ? { [ROLLED]: rows } : {}) },
    },
    taken: [...gone].map(([trough, by]) => ({
      trough,
      by,
      time: rolled.find(({ muong }) => Number(muong) === trough)?.tgBatDau,
    })),
  }
}
