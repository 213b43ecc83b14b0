// What happens to a saved lot: deletion, its garden plots read again, the grade of its tank.
import { showConfirm } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { BLENDING } from '#records/blending'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { plotsOf } from '#eudr/lots/core/lot-filter'
import { union } from '#eudr/blending/core/tanks'
import { FirestoreService } from '#utils/firestore-service'
import { modules } from '#utils/modules'
import { book, lotById, lots } from './lot-store'

/** Lots that stand in a container, whatever its status. */
const _lockedLotIds = () =>
  new Set(
    (modules.EudrContainers?.getItems() ?? []).flatMap(({ lotIds = [], lotEntries = [] }) => [
      ...lotIds,
      ...lotEntries.map(({ lotId }) => lotId),
    ]),
  )

/** A lot that stands in a container has left the warehouse: without it the container's origin would be lost. */
async function containerOf(id: string) {
  const { EudrContainers } = modules
  if (!EudrContainers) return undefined
  await EudrContainers.load()
  return EudrContainers.getItems().find(
    ({ lotIds = [], lotEntries = [] }) => lotIds.includes(id) || lotEntries.some(({ lotId }) => lotId === id),
  )
}

async function remove(id: string) {
  if (modules.EudrAccess && !modules.EudrAccess.guard('lots:delete', modules.getEudrFactory?.())) return
  const lot = lotById(id)
  if (!lot) return
  const container = await containerOf(id)
  if (container)
    return showToast(
      `Lô ${lot.code} đang nằm trong container ${container.containerCode}. Bỏ lô khỏi container trước khi xóa.`,
      'warning',
    )
  if (!(await showConfirm('Xóa lô thành phẩm này?'))) return
  const { blendingRefs = [] } = lot
  try {
    await FirestoreService.updateDoc(FINISHED_LOTS, id, {
      deletedAt: FirestoreService.serverTimestamp(),
      deletedBy: FirestoreService.getCurrentUserId() || null,
    })
  } catch (error) {
    return showToast(`Lỗi xóa: ${(error as Error).message}`, 'error')
  }
  lots.splice(lots.indexOf(lot), 1)
  redraw()
  showToast('Đã xóa (khôi phục được ở Thùng rác lô).', 'success')
  const { EudrBales } = await import('./bales')
  await EudrBales.setDeletedByLot(id, true)
  // Another device may have made a lot of the same tank: only the server's list frees it.
  if (!(await book.refresh())) return
  const free = blendingRefs.filter((tank) => !lots.some((one) => one.blendingRefs?.includes(tank)))
  if (!free.length) return
  await modules.EudrBlending?.ensureTanks(free).catch(console.warn)
  await modules.EudrBlending?.reopenIfDone(free)
}

async function refreshSource(id: string) {
  const lot = lotById(id)
  if (!lot) return
  const question = `Cập nhật lại lô nguồn cho lô "${lot.code ?? ''}"?
App sẽ đọc lại mã lô từ phiếu cân (sửa các mã sai như "DV.PB.T_53").`
  if (!(await showConfirm(question))) return
  showToast('Đang cập nhật lô nguồn…', 'info')
  try {
    await modules.EudrBlending?.ensureTanks(lot.blendingRefs ?? [])
    const found: (readonly string[])[] = []
    for (const tank of lot.blendingRefs ?? []) {
      const read = await modules.EudrBlending?.refreshBinPlots(tank)
      found.push(read ?? modules.EudrBlending?.getById(tank)?.plotCodes ?? [])
    }
    // Without tanks there is nothing to read from: what is declared stays.
    const plotCodes = found.length ? union(found) : plotsOf(lot)
    const declaredSource = { ...lot.declaredSource, plotCodes }
    await FirestoreService.updateDoc(FINISHED_LOTS, id, { declaredSource })
    lot.declaredSource = declaredSource
    showToast(`Đã cập nhật: ${plotCodes.length} lô nguồn`, 'success')
    redraw()
  } catch (error) {
    console.error(error)
    showToast(`Lỗi cập nhật: ${(error as Error).message}`, 'error')
  }
}

/** A grade that was set on a tank passes to the lots made from it, but for those in containers. */
async function cascadeGradeFromBlend(tankId: string) {
  const count = { updated: 0, skipped: 0 }
  if (!tankId) return count
  await book.ensureLoaded()
  await modules.EudrContainers?.ensureLoaded().catch(() => {})
  const locked = _lockedLotIds()
  const tankOf = async (id: string) =>
    modules.EudrBlending?.getById(id) ?? (await FirestoreService.getDoc(BLENDING, id))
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

export const lotChanges = { _lockedLotIds, remove, refreshSource, cascadeGradeFromBlend }
