// Several records at once: which are selected, and the proposal to dispose of them.
import { ask, askReason } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { withProgress } from '#components/page/progress'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { allRecords, isIsoAdmin } from '#iso/page'
import { ownsRecord } from '#iso/records/core/rights'
import { recordStatus } from '#iso/records/core/retention'
import { requestDisposition } from '#iso/records/disposal/changes'
import type { IsoRecord } from '#records/iso-records'
import { publish } from '#utils/modules'
import { shownRecords } from './filters'

/**
 * How many proposals are under way at the same time: 25 records go out as 10, 10 and 5.
 */
const BATCH_SIZE = 10

/** Also of records that the filters hide. */
export const selectedRecordIds = new Set<string>()

export function toggleRecordSelection(id: string, selected: boolean) {
  if (selected) selectedRecordIds.add(id)
  else selectedRecordIds.delete(id)
  redraw()
}
export function toggleAllRecords(selected: boolean) {
  // Touches only what the filters show; records selected earlier and now hidden keep their state.
  for (const { id } of shownRecords()) toggleRecordSelection(id, selected)
}
export function clearRecordsSelection() {
  selectedRecordIds.clear()
  redraw()
}

export async function bulkRequestDisposition() {
  if (!selectedRecordIds.size || !me.writes) return
  // Only these three statuses can still be proposed. Selected ids that have no record in the list
  // fall out here too.
  const open = allRecords.filter(
    (record) => selectedRecordIds.has(record.id) && ['active', 'warn', 'expired'].includes(recordStatus(record)),
  )
  // Administrators may propose any record, others only their own.
  const eligible = open.filter((record) => isIsoAdmin() || ownsRecord(record, me.id))
  const theirs = open.length - eligible.length
  const count = eligible.length
  if (!count)
    return showToast(
      theirs
        ? 'Hồ sơ đã chọn do người khác lập: người lập đề xuất thanh lý'
        : 'Không có hồ sơ nào đủ điều kiện thanh lý',
      'warning',
    )
  // With 12 selected, 9 of them open and 7 of these one's own, 3 are skipped for their status, 2
  // belong to others and 7 are sent.
  const skipped = selectedRecordIds.size - open.length
  const left = [
    skipped && `${skipped} hồ sơ đã ở trạng thái khác sẽ bỏ qua.`,
    theirs && `${theirs} hồ sơ của người khác sẽ bỏ qua: người lập hồ sơ đề xuất.`,
  ].filter(Boolean)
  const text = ['(VD: Hết kỳ lưu trữ Q4/2025)', ...left.map((one) => `⚠️ ${one}`)].join('\n\n')
  const reason = await askReason(`Nhập lý do thanh lý chung cho ${count} hồ sơ:`, { text, yes: 'Tiếp tục' })
  // Leaving either dialog ends here with nothing sent and the selection intact.
  if (!reason) return
  const question = `Gửi đề xuất thanh lý cho ${count} hồ sơ với lý do:`
  if (!(await ask({ title: question, text: `"${reason}"\n\nTiếp tục?`, yes: 'Gửi đề xuất' }))) return
  let [sent, failed, why] = [0, 0, '']
  // Catches its own errors, so Promise.all does not reject and one failure stops neither its batch
  // nor the next. Of several reasons the first is kept for the message.
  const propose = async ({ id }: IsoRecord) => {
    try {
      await requestDisposition(id, reason, ' (đề xuất hàng loạt)')
      sent++
    } catch (error) {
      console.error('[disposal]', id, error)
      failed++
      why ||= reasonOf(error)
    }
  }
  // At the year's end there are hundreds.
  await withProgress('Đang gửi đề xuất thanh lý…', async ({ say }) => {
    // Each batch waits for the one before it. The progress names what is finished at its start: 0,
    // 10 and 20 of 25.
    for (let at = 0; at < count; at += BATCH_SIZE) {
      say('Đang gửi đề xuất thanh lý…', at, count)
      await Promise.all(eligible.slice(at, at + BATCH_SIZE).map(propose))
    }
  })
  // A single proposal that got through makes it a success; failures are still counted in the text.
  showToast(`📋 Đã gửi ${sent} đề xuất${failed ? `, lỗi ${failed}: ${why}` : ''}`, sent ? 'success' : 'error')
  clearRecordsSelection()
}

publish({
  selectedRecordIds,
  toggleRecordSelection,
  toggleAllRecords,
  clearRecordsSelection,
  updateBulkBar: redraw,
  bulkRequestDisposition,
})
