// Line records on their way through the stages.
import type { LineRecord } from '#records/line-records'
import { me } from '#utils/me'
import { LineRecordProcessor } from './line-record-processor'
import { SxPerm } from '#sanxuat/perm'
import { SanxuatStages } from '#sanxuat/stages'
import { timelineEntry } from '#sanxuat/timeline'
import { predictedGrade } from '#sanxuat/processing/stage-parameters'
import { daySheets } from '#sanxuat/processing/day-sheets'
import { notify } from '#utils/notify'
import { showStage } from '#sanxuat/processing/stage-in-view'
import { loadLineRecords } from './day-records'
import { showConfirm } from '#components/dialog'

const labelOf = (record: LineRecord, stage: string) =>
  SanxuatStages.getStageLabelByProduct(stage, record.product || predictedGrade(record))

/** Asks, writes, and says how it went; the day's list follows by itself. */
async function move(question: string, done: string, failed: string, write: () => Promise<unknown>) {
  if (!(await showConfirm(question, undefined, true))) return
  try {
    await write()
    notify(done, 'success')
    await loadLineRecords()
  } catch (error) {
    console.error('[line record]', error)
    notify(`${failed}: ${(error as Error).message}`, 'error')
  }
  showStage()
}

const recordToMove = (id: string) => {
  const record = daySheets().find((one) => one.id === id)
  return record && SxPerm.guard('mes', 'edit', record.currentStage) ? record : undefined
}

export async function advanceLineRecord(id: string): Promise<void> {
  const record = recordToMove(id)
  if (!record) return
  const { currentStage: fromStage } = record
  const next = LineRecordProcessor.getNextLineStage(fromStage)
  const entry = timelineEntry('record_advanced', fromStage, { fromStage, toStage: next ?? 'completed' })
  await move(
    `Chuyển phiếu sang: ${next ? labelOf(record, next) : 'Hoàn thành'}?`,
    'Chuyển bước thành công!',
    'Lỗi chuyển bước',
    () => LineRecordProcessor.advanceRecord(id, record, me.record, entry),
  )
}

export async function revertLineRecord(id: string): Promise<void> {
  const record = recordToMove(id)
  if (!record) return
  const { currentStage: fromStage } = record
  const previous = LineRecordProcessor.getPrevLineStage(fromStage)
  if (!previous) return notify('Đã ở bước đầu tiên', 'warning')
  const entry = timelineEntry('record_reverted', fromStage, { fromStage, toStage: previous })
  await move(`Quay lại bước: ${labelOf(record, previous)}?`, 'Quay lại bước thành công!', 'Lỗi quay lại', () =>
    LineRecordProcessor.revertRecord(id, record, me.record, entry),
  )
}

export async function completeLineRecord(id: string): Promise<void> {
  const record = recordToMove(id)
  if (!record) return
  const entry = timelineEntry('record_completed', 'baogoi')
  await move('Xác nhận hoàn thành phiếu này?', 'Phiếu đã hoàn thành!', 'Lỗi hoàn thành', () =>
    LineRecordProcessor.completeRecord(id, record, me.record, entry),
  )
}
