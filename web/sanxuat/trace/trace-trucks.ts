// The trucks that filled a tank, with their teams and garden lots.
import type { Allocation, Tank } from '#records/blending'
import { type Handover, HANDOVERS } from '#records/handovers'
import { db, doc, getDoc } from '#utils/db'
import { readNumber } from '#utils/numbers'

/**
 * Lists the trucks behind a tank, one row for each allocation with a weight above zero, in the
 * order stored. A first pass reads handover documents for the teams that allocations lack, one
 * after the other; the second builds the rows from the allocations and those teams.
 */
export interface TracedTruck {
  soXe: string
  kg: number
  /** One decimal; '' when it is not stored. */
  drc: string
  doi: string
  garden: string
}

/**
 * Zero is not missing: a stored 0 shows as "0.0".
 */
const isMissing = (value: unknown) => value === undefined || value === null || value === ''
const kgOf = ({ allocatedKg }: Pick<Allocation, 'allocatedKg'>) => readNumber(allocatedKg) ?? 0

export async function trucksOfTank(
  tank: (Partial<Omit<Tank, 'allocations'>> & { allocations?: Partial<Allocation>[] }) | null | undefined,
): Promise<TracedTruck[]> {
  const filled = ((tank?.allocations ?? []) as Allocation[]).filter((one) => kgOf(one) > 0)
  const teams = new Map<string, string>()
  // The map also keeps '' for a failed read or a handover without a team, so no delivery is read
  // twice and one failure doesn't lose the list.
  for (const { doi, deliveryId } of filled) {
    // Small purchases share an entry that is no document.
    if (doi || !deliveryId || teams.has(deliveryId) || deliveryId.includes('/')) continue
    const delivery = await getDoc(doc(db, HANDOVERS, deliveryId)).then(
      (found) => found.data() as Handover | undefined,
      () => undefined,
    )
    teams.set(deliveryId, delivery?.donVi || delivery?.idbophan || '')
  }
  return filled.map((one) => {
    const plots: unknown = one.plotCodes
    return {
      soXe: one.soXe || '?',
      kg: kgOf(one),
      drc: isMissing(one.drc) ? '' : (readNumber(one.drc) ?? 0).toFixed(1),
      doi: one.doi || teams.get(one.deliveryId) || '',
      garden: Array.isArray(plots) ? plots.join(', ') : String(plots ?? ''),
    }
  })
}
