// Production batches on their way through treatment and coagulation, and back.
import { redraw } from '#components/screens'
import type { ProductionBatch } from '#records/production-batches'
import { BATCH_STAGES } from '#records/production-stages'
import { NOT_APPLICABLE } from '#sanxuat/core/stages'
import { SxPerm } from '#sanxuat/perm'
import { SanxuatStages } from '#sanxuat/stages'
import { timelineEntry } from '#sanxuat/timeline'
import { batches } from '#sanxuat/processing/processing-state'
import { whenSent } from '#utils/network'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { storeMove } from './batch-save'
import type { BatchMove } from './batch-work'
import { allRecords, rollsBatch } from '#sanxuat/processing/record-uses'
import { showStage } from '#sanxuat/processing/stage-in-view'
import { loadBatches } from './batch-list'
import { changed } from '#utils/news'
import { showConfirm } from '#components/dialog'

/** The batch that is being written; one at a time. */
export const advancing = { batch: '' }

const placeOf = (stage: string) => (BATCH_STAGES as readonly string[]).indexOf(stage)
const labelOf = (stage: string, { product }: ProductionBatch) => SanxuatStages.getStageLabelByProduct(stage, product)

/** False while it waits on the device. */
const write = ({ id, batchNo, processStage, status }: ProductionBatch, move: Omit<BatchMove, 'id' | 'from'>) =>
  storeMove(batchNo, { id, from: { processStage, status }, ...move })

async function moved(done: string, isStored: boolean) {
  if (isStored) notify(done, 'success')
  else notify(`${done} (lưu tạm trên máy, sẽ gửi ${whenSent()})`, 'warning')
  await loadBatches()
  showStage()
}

function failed(error: unknown) {
  console.error('[batch]', error)
  notify(`Lỗi: ${(error as Error).message}`, 'error')
}

const mayMove = ({ processStage }: ProductionBatch) => SxPerm.guard('mes', 'edit', processStage)

export async function advanceBatch(id: string): Promise<void> {
  if (advancing.batch) return
  const batch = batches.find((one) => one.id === id)
  if (!batch || !mayMove(batch)) return
  const fromStage = batch.processStage
  const next = placeOf(fromStage) >= BATCH_STAGES.length - 1 ? undefined : BATCH_STAGES[placeOf(fromStage) + 1]
  const label = next && labelOf(next, batch)
  const finished = !next || label === NOT_APPLICABLE
  const question = !next
    ? 'Hoàn thành Tạo Đông cho hồ này?'
    : finished
      ? 'Hoàn thành lô này?'
      : `Chuyển sang bước "${label}"?`
  if (!(await showConfirm(question, undefined, true)) || advancing.batch) return
  advancing.batch = id
  redraw()
  const toStage = finished ? 'taodong_done' : next
  try {
    const isStored = await write(batch, {
      to: finished ? { status: 'taodong_done' } : { processStage: next },
      done: fromStage,
      entry: timelineEntry('batch_advanced', fromStage, { fromStage, toStage }),
    })
    const done = !next ? 'Hồ đã hoàn thành Tạo Đông!' : finished ? 'Lô đã hoàn thành!' : `Đã chuyển sang: ${label}`
    await moved(done, isStored)
  } catch (error) {
    failed(error)
  } finally {
    advancing.batch = ''
    redraw()
  }
}

/** False, with the reason said, while a line record of any day rolls troughs of the batch. */
async function isUnused(batch: ProductionBatch) {
  try {
    const using = (await allRecords()).filter((record) => rollsBatch(record, batch))
    if (!using.length) return true
    const lines = using.map(({ productionLine, id }) => productionLine || id)
    notify(`Không thể quay lại — đã có phiếu DC liên kết: ${lines.join(', ')}`, 'error')
  } catch {
    notify(
      'Không kiểm tra được phiếu DC liên kết (lỗi tải/mạng) — TẠM DỪNG quay lại để an toàn. Thử lại khi có mạng.',
      'error',
    )
  }
  return false
}

const isFinished = ({ status }: ProductionBatch) => status === 'taodong_done' || status === 'completed'

export async function revertBatch(id: string): Promise<void> {
  const batch = batches.find((one) => one.id === id)
  const fromStage = batch?.processStage ?? ''
  const toStage = BATCH_STAGES[placeOf(fromStage) - 1]
  if (!batch || !toStage || !mayMove(batch)) return
  if (isFinished(batch) && !(await isUnused(batch))) return
  const [from, to] = [labelOf(fromStage, batch), labelOf(toStage, batch)]
  const question = `Quay lại bước "${to}"? Thông số bước "${from}" đã nhập sẽ được GIỮ LẠI (không xóa).`
  if (!(await showConfirm(question))) return
  try {
    const isStored = await write(batch, {
      to: { processStage: toStage, status: 'processing' },
      entry: timelineEntry('batch_reverted', fromStage, { fromStage, toStage }),
    })
    await moved(`Đã quay lại: ${to}`, isStored)
    changed('froth')
  } catch (error) {
    failed(error)
  }
}

/** A finished coagulation goes on. */
export async function revertTaodongDone(id: string): Promise<void> {
  const batch = batches.find((one) => one.id === id)
  if (!batch || !mayMove(batch) || !(await isUnused(batch))) return
  if (!(await showConfirm('Quay lại trạng thái đang xử lý Tạo Đông?'))) return
  const details = { fromStatus: 'taodong_done', toStatus: 'processing' }
  try {
    const isStored = await write(batch, {
      to: { status: 'processing' },
      entry: timelineEntry('batch_reverted', 'taodong', details),
    })
    await moved('Đã quay lại trạng thái đang xử lý', isStored)
  } catch (error) {
    failed(error)
  }
}

publish({ advanceBatch, revertBatch, revertTaodongDone })
