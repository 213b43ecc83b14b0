// A grade that was set on a tank passes to the lots made from it, but for those in containers and those that the server keeps as
// the laboratory has tested or reported them.
import { redraw } from '#components/screens'
import { BLENDING } from '#records/blending'
import { gradeKey } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { tankList } from '#eudr/blending/tank-list'
import { containerBook } from '#eudr/containers/container-store'
import { lotCode } from '#sanxuat/lots/core/finished-lots'
import { isTwin } from '#sanxuat/lots/core/known-by'
import { FirestoreService } from '#utils/documents/firestore-service'
import { reasonOf } from '#utils/reason'
import { lotBook, lots, renewLots } from './lot-store'

/** Lots that stand in a container, whatever its status. */
const lotsInContainers = () =>
  new Set(
    containerBook.rows.flatMap(({ lotIds = [], lotEntries = [] }) => [
      ...lotIds,
      ...lotEntries.map(({ lotId }) => lotId),
    ]),
  )

interface Passed {
  updated: number
  skipped: number
  /** Lots that keep their grade: the new one has a lot of that number. */
  doubles?: string[]
  /** Why others stay as they are, with their codes: "giữ hạng SVR 3L: kết quả đã công bố". */
  kept?: Map<string, string[]>
}

/** Fails where lots or containers cannot be read. */
async function cascadeGradeFromBlend(tankId: string): Promise<Passed> {
  const count: Passed = { updated: 0, skipped: 0 }
  if (!tankId) return count
  await Promise.all([lotBook.ensureLoaded(), containerBook.ensureLoaded()]) // the tanks may be the first tab that was opened
  const locked = lotsInContainers()
  const tankOf = async (id: string) => tankList.byId(id) ?? (await FirestoreService.getDoc(BLENDING, id))
  const gradeOf = async ({ blendingRefs = [] }: FinishedLot) => {
    const tanks = await Promise.all(blendingRefs.map(tankOf))
    const grades = new Set(tanks.flatMap((tank) => (!tank?.deletedAt && tank?.grade) || []))
    return grades.size === 1 ? String([...grades][0]) : undefined
  }
  const keeps = (lot: FinishedLot, why: string) => {
    const kept = (count.kept ??= new Map<string, string[]>())
    kept.set(why, [...(kept.get(why) ?? []), lotCode(lot) || lot.id])
  }
  for (const lot of lots) {
    if (!lot.blendingRefs?.includes(tankId)) continue
    try {
      const product = await gradeOf(lot)
      if (!product || product === lot.product) continue
      if (locked.has(lot.id)) {
        count.skipped++
        keeps(lot, 'đã vào container: giữ nguyên hạng.')
        continue
      }
      // Numbers are counted by grade: the laboratory and buyers would take one lot for the other.
      const regraded = { ...lot, product, sampledAs: [] }
      if (lots.some((other) => lotCode(other) === lotCode(lot) && isTwin(other, regraded))) {
        count.doubles = [...(count.doubles ?? []), lotCode(lot)]
        continue
      }
      // The factory's lots say it twice; other words are somebody's own.
      const changes = { product, ...(gradeKey(lot.grade) === gradeKey(lot.product) && { grade: product }) }
      await FirestoreService.updateDoc(FINISHED_LOTS, lot.id, changes)
      renewLots([{ id: lot.id, ...changes }])
      count.updated++
    } catch (error) {
      console.warn('[EUDR] cascade lô', lot.id, (error as Error).message)
      const [name, why] = [`Lô ${lotCode(lot)} `, reasonOf(error)]
      keeps(lot, why.startsWith(name) ? why.slice(name.length) : `chưa đổi hạng: ${why}`)
    }
  }
  if (count.updated) redraw()
  return count
}

export const gradeCascade = { _lockedLotIds: lotsInContainers, cascadeGradeFromBlend }
