// A grade that was set on a tank passes to the lots made from it, but for those in containers.
import { redraw } from '#components/screens'
import { BLENDING } from '#records/blending'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { list as tankList } from '#eudr/blending/tank-list'
import type {} from '#eudr/containers/containers'
import type {} from '#eudr/page'
import { FirestoreService } from '#utils/firestore-service'
import { modules } from '#utils/modules'
import { book, lots } from './lot-store'

/** Lots that stand in a container, whatever its status. The factory page has no container book: none is locked there. */
const _lockedLotIds = () =>
  new Set(
    (modules.EudrContainers?.getItems() ?? []).flatMap(({ lotIds = [], lotEntries = [] }) => [
      ...lotIds,
      ...lotEntries.map(({ lotId }) => lotId),
    ]),
  )

/** Fails where lots or containers cannot be read. */
async function cascadeGradeFromBlend(tankId: string) {
  const count = { updated: 0, skipped: 0 }
  if (!tankId) return count
  await book.ensureLoaded()
  if (modules.__isEudrApp) await import('#eudr/containers/containers') // the tanks may be the first tab that was opened
  await modules.EudrContainers?.ensureLoaded()
  const locked = _lockedLotIds()
  const tankOf = async (id: string) => tankList.byId(id) ?? (await FirestoreService.getDoc(BLENDING, id))
  const gradeOf = async ({ blendingRefs = [] }: FinishedLot) => {
    const tanks = await Promise.all(blendingRefs.map(tankOf))
    const grades = new Set(tanks.flatMap((tank) => (!tank?.deletedAt && tank?.grade) || []))
    return grades.size === 1 ? String([...grades][0]) : undefined
  }
  for (const lot of lots) {
    if (!lot.blendingRefs?.includes(tankId)) continue
    try {
      const product = await gradeOf(lot)
      if (!product || product === lot.product) continue
      if (locked.has(lot.id)) {
        count.skipped++
        continue
      }
      await FirestoreService.updateDoc(FINISHED_LOTS, lot.id, { product })
      lot.product = product
      count.updated++
    } catch (error) {
      console.warn('[EUDR] cascade lô', lot.id, (error as Error).message)
    }
  }
  if (count.updated) redraw()
  return count
}

export const gradeCascade = { _lockedLotIds, cascadeGradeFromBlend }
