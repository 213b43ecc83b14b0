// What the reception points weighed where two hand-overs may be one and its correction.
import type { Handover } from '#records/handovers'
import { type Weighing, WEIGHINGS } from '#records/weighings'
import { FirestoreService } from '#utils/documents/firestore-service'
import { newestHandovers, perhapsCorrected } from './core/newest-handovers'

/** Values that one membership filter takes. */
const VALUES_PER_QUERY = 30

/** For `newestHandovers`; where it cannot be read, none: then both hand-overs stand. */
export async function readWeighingsFor(handovers: readonly Handover[]): Promise<Weighing[]> {
  const days = new Map<string, Set<string>>()
  for (const [one] of perhapsCorrected(newestHandovers(handovers)).values())
    if (one?.idbophan) days.set(one.ngay, (days.get(one.ngay) ?? new Set()).add(one.idbophan))
  const parts = [...days].flatMap(([day, found]) => {
    const points = [...found]
    return Array.from({ length: Math.ceil(points.length / VALUES_PER_QUERY) }, (_, at) =>
      FirestoreService.getDocs(WEIGHINGS, {
        where: [
          ['ngay', '==', day],
          ['idbophan', 'in', points.slice(at * VALUES_PER_QUERY, (at + 1) * VALUES_PER_QUERY)],
        ],
      }),
    )
  })
  return Promise.all(parts).then(
    (all) => all.flat() as unknown as Weighing[],
    (error: unknown) => {
      console.warn('[giao xe] phiếu cân:', error)
      return []
    },
  )
}
