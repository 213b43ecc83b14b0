// The containers that the page shares, and what they say about the stock of each finished lot.
import { showConfirm } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { type Container, CONTAINERS } from '#records/containers'
import type { FinishedLot } from '#records/finished-lots'
import { leftBeside } from '#eudr/containers/core/beside'
import {
  handShipping,
  linesOf,
  shippedOf,
  unitsByHand,
  unitsInContainers,
  unitsOf,
} from '#eudr/containers/core/shipped'
import { sharedList } from '#eudr/shared-list'
import { lotById, lots, renewLots } from '#eudr/lots/lot-store'
import { writeShipments } from './container-write'

const newest = (one: Container, other: Container) => ((one.date ?? '') < (other.date ?? '') ? 1 : -1)
export const containerBook = sharedList<Container>(CONTAINERS, { order: newest })
export const containers = containerBook.rows

let index: { key: string; units: Map<string, number> } | undefined
function unitsIn(except: string) {
  const key = [except, containerBook.version(), lots.length].join('|')
  if (index?.key !== key) index = { key, units: unitsInContainers(containers, lotById, except || undefined) }
  return index.units
}

export const containerStore = {
  load: containerBook.latest,
  /** Before lots may be picked: what somebody else has just packed must not be offered. False: no answer. */
  lamTuoi: async () => !!(await containerBook.refresh()),
  ensureLoaded: containerBook.ensureLoaded,
  getItems: () => containers,
  getById: (id: string) => containerBook.byId(id),
  daNap: () => !!containerBook.loadedAt(),
}

export const shippedStock = {
  /** Units of a lot in containers, one of them left out. */
  lotShippedBales: (lotId: string, except = '') => unitsIn(except).get(lotId) ?? 0,
  lotShippedOut: (lot: FinishedLot) => shippedStock.lotShippedBales(lot.id) + unitsByHand(lot) + leftBeside(lot),
  lotShippedDetail: (lot: FinishedLot) => shippedOf(lot, containers),
  lotRemainingBales: (lot: FinishedLot) => Math.max(0, unitsOf(lot) - shippedStock.lotShippedOut(lot)),
  warehouseShipped: handShipping,

  /** Brings the lots' shipment fields up to what their containers hold. Answers how many lots were written. */
  async syncWarehouse(lotIds: readonly string[]): Promise<number> {
    const written = await writeShipments(lotIds)
    renewLots(written)
    return written.length
  },

  /** Mends lots whose figures were written wrong before. */
  async recomputeAll() {
    const question =
      'Tính lại tồn kho / đã xuất cho MỌI lô có trong container?\n\nQuy tắc: lô đã chọn vào container = đã xuất.'
    if (!(await showConfirm(question))) return
    showToast('Đang tính lại tồn kho…', 'info')
    try {
      if (!(await containerBook.refresh())) throw new Error('Máy chủ không trả lời')
      const ids = [...new Set(containers.flatMap((one) => linesOf(one, lotById).map(({ lotId }) => lotId)))]
      const written = await shippedStock.syncWarehouse(ids)
      showToast(`Đã tính lại ${written}/${ids.length} lô`, 'success')
      redraw()
    } catch (error) {
      showToast(`Lỗi đồng bộ: ${(error as Error).message}`, 'error')
    }
  },
}
