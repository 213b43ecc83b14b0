// What happens to a saved lot: deletion, its garden plots read again.
import { factoryNow } from '#eudr/factories'
import { showConfirm } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { plotsOf } from '#eudr/lots/core/lot-filter'
import { union } from '#eudr/blending/core/tanks'
import { EudrAccess } from '#eudr/access'
import { containerBook } from '#eudr/containers/container-store'
import { lotSettled } from '#eudr/settled'
import { FirestoreService } from '#utils/documents/firestore-service'
import { settledNow } from '#utils/documents/settled-now'
import { lotBook, lotById, lots, renewLots } from './lot-store'

/** A lot that stands in a container has left the warehouse: without it the container's origin would be lost. */
async function isPacked({ id, code }: FinishedLot) {
  if (!(await containerBook.refresh())) {
    showToast('Chưa đọc được sổ container nên chưa biết lô đã xuất hay chưa. Thử lại sau.', 'error')
    return true
  }
  const container = containerBook.rows.find(
    ({ lotIds = [], lotEntries = [] }) => lotIds.includes(id) || lotEntries.some(({ lotId }) => lotId === id),
  )
  if (container)
    showToast(
      `Lô ${code} đang nằm trong container ${container.containerCode}. Bỏ lô khỏi container trước khi xóa.`,
      'warning',
    )
  return !!container
}

async function remove(id: string) {
  if (!EudrAccess.guard('lots:delete', factoryNow())) return
  const lot = lotById(id)
  if (!lot) return
  if (await isPacked(lot)) return
  if (!(await showConfirm('Xóa lô thành phẩm này?'))) return
  const { blendingRefs = [] } = lot
  try {
    await FirestoreService.updateDoc(FINISHED_LOTS, id, {
      deletedAt: FirestoreService.serverTimestamp(),
      deletedBy: FirestoreService.getCurrentUserId() || null,
    })
  } catch (error) {
    // Somebody may have packed it while the question stood there: then the server keeps it.
    if (!(await isPacked(lot))) showToast(`Lỗi xóa: ${(error as Error).message}`, 'error')
    return
  }
  lotBook.drop(id)
  showToast('Đã xóa (khôi phục được ở Thùng rác lô).', 'success')
  const { EudrBales } = await import('./bales')
  await EudrBales.setDeletedByLot(id, true)
  // Another device may have made a lot of the same tank: only the server's list frees it.
  if (!(await lotBook.refresh())) return
  const free = blendingRefs.filter((tank) => !lots.some((one) => one.blendingRefs?.includes(tank)))
  if (!free.length) return
  const { tankStore: store } = await import('#eudr/blending/tank-store')
  await store.ensureTanks(free).catch(console.warn)
  await store.reopenIfDone(free)
}

async function refreshSource(id: string) {
  const lot = lotById(id)
  if (!lot) return
  const settled = await settledNow(lotSettled, lot).catch(() => ({ by: 'chưa đọc được sổ container' }))
  if (settled) return showToast(`Lô ${lot.code} giữ nguyên lô nguồn: ${settled.by}.`, 'warning')
  const question = `Cập nhật lại lô nguồn cho lô "${lot.code ?? ''}"?
App sẽ đọc lại mã lô từ phiếu cân (sửa các mã sai như "DV.PB.T_53").`
  if (!(await showConfirm(question))) return
  showToast('Đang cập nhật lô nguồn…', 'info')
  try {
    const { tankStore: store } = await import('#eudr/blending/tank-store')
    await store.ensureTanks(lot.blendingRefs ?? [])
    const found: (readonly string[])[] = []
    for (const tank of lot.blendingRefs ?? []) {
      const read = await store.refreshBinPlots(tank)
      found.push(read ?? store.getById(tank)?.plotCodes ?? [])
    }
    // Without tanks there is nothing to read from: what is declared stays.
    const plotCodes = found.length ? union(found) : plotsOf(lot)
    const declaredSource = { ...lot.declaredSource, plotCodes }
    await FirestoreService.updateDoc(FINISHED_LOTS, id, { declaredSource })
    renewLots([{ id, declaredSource }])
    showToast(`Đã cập nhật: ${plotCodes.length} lô nguồn`, 'success')
    redraw()
  } catch (error) {
    console.error(error)
    showToast(`Lỗi cập nhật: ${(error as Error).message}`, 'error')
  }
}

export const lotChanges = { remove, refreshSource }
