// Batches and line records go into the bin only while nothing rests on them; what they held is given back.
import { BLENDING, type BlendingTank } from '#records/blending'
import { type DryingStage, LINE_RECORDS, type LineRecord, type PackingStage } from '#records/line-records'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import type { StageEntry } from '#records/production-stages'
import { logChange } from '#sanxuat/audit'
import { BatchProcessor } from '#sanxuat/batches/batch-processor'
import { LineRecordProcessor } from '#sanxuat/lines/line-record-processor'
import { SxPerm } from '#sanxuat/perm'
import { accumulate } from '#sanxuat/batches/froth'
import { intoChannel } from '#sanxuat/batches/core/batch-params'
import { me } from '#utils/me'
import { batches, processing } from './processing-state'
import { daySheets } from './day-sheets'
import { db, doc, getDocFromServer, runTransaction, serverTimestamp } from '#utils/db'
import { notify } from '#utils/notify'
import { reasonOf } from '#utils/reason'
import { allRecords, recordCodeOf, linksBatch, lotsOfRecord } from './record-uses'
import { loadBatches } from '#sanxuat/batches/batch-list'
import { loadLineRecords } from '#sanxuat/lines/day-records'
import { showStage } from './stage-in-view'
import { changed } from '#utils/news'
import { sheetOfWeek } from '#sanxuat/bales/week-sheets'
import { showConfirm } from '#components/dialog'
import { thisMoment } from '#utils/dates'

/** Null when it cannot be known. */
async function known<Answer>(reading: Promise<Answer>): Promise<Answer | null> {
  try {
    // The `await` is needed: returning the bare promise would leave the try block before it fails,
    // and the caller would get the error instead of null.
    return await reading
  } catch (error) {
    console.error('[delete]', error)
    return null
  }
}

// ---- a batch

export async function deleteBatch(id: string): Promise<void> {
  const batch = batches.find((one) => one.id === id)
  // The permission is asked even when the batch is not in the loaded list, then for the stage in
  // view. An unknown id ends here without a question or a reading.
  if (!SxPerm.guard('mes', 'delete', batch?.processStage ?? processing.stage) || !batch) return
  const records = await known(allRecords())
  // Only a failed reading stops here. An empty list is truthy and goes on: it means that no record
  // links the batch.
  if (!records)
    return notify(
      'Không kiểm tra được phiếu DC liên kết (lỗi tải/mạng) — TẠM DỪNG xóa để an toàn. Thử lại khi có mạng.',
      'error',
    )
  const linked = records.filter((record) => linksBatch(record, id))
  if (linked.length)
    return notify(
      `Không thể xóa: bước sau (phiếu DC) còn liên kết — ${linked.map(recordCodeOf).join(', ')}. Hãy xóa các phiếu DC đó TRƯỚC.`,
      'error',
    )
  if (!(await showConfirm('Bạn có chắc muốn xóa lô sản xuất này?'))) return
  try {
    // The callback gets the transaction of the deletion and the batch as stored, so the froth of
    // its factory and line group is reckoned within that transaction and not from the copy on this
    // page.
    await BatchProcessor.deleteBatch(id, (transaction, stored) =>
      accumulate(transaction, stored.factory, stored.lineGroup, intoChannel(stored, null), me.record),
    )
    // Logs the copy found before the deletion, and does not hold up the reloading of the list.
    void logChange('delete', PRODUCTION_BATCHES, id, batch)
    notify('Đã xóa!', 'success')
    await loadBatches()
    changed('froth')
  } catch (error) {
    console.error('[delete]', error)
    notify(`Lỗi xóa dữ liệu: ${reasonOf(error)}`, 'error')
  }
}

// ---- a line record

const stageNames: Record<string, string> = {
  canmu: 'Cán mủ',
  taohat: 'Băm tinh',
  say: 'Sấy',
  epbanh: 'Ép bành',
  baogoi: 'Bao gói',
  xulymu: 'Xử lý mủ',
  taodong: 'Tạo đông',
}

/**
 * The parts of an entry in which figures can lie. Having a key is what counts: `{}` and a missing
 * part hold nothing, but a key whose value is 0 does.
 */
type Entered = StageEntry & Pick<DryingStage, 'trolleyDrying'> & Pick<PackingStage, 'cratePack'>
const holdsFigures = ({ params, trolleyDrying, cratePack }: Entered) =>
  [params, trolleyDrying, cratePack].some((entered) => Object.keys(entered ?? {}).length)

/** Names the record and what would be lost with it. */
export function deletionQuestion(record: LineRecord) {
  // With `canmu` holding one parameter and `say` holding empty `params`, only "Cán mủ" is named. A
  // stage without a label appears under its own key.
  const filled = Object.entries((record.stageData ?? {}) as Record<string, Entered | undefined>)
    .filter(([, entry]) => entry && holdsFigures(entry))
    .map(([stage]) => stageNames[stage] ?? stage)
  const lost = filled.length
    ? ` — phiếu CÓ dữ liệu ở: ${filled.join(', ')}. Xóa sẽ MẤT các số liệu này!`
    : ' (chưa nhập số liệu)'
  return `Xóa phiếu "${recordCodeOf(record)}"${lost} Bạn chắc chắn?`
}

/** As it is now: another machine may have entered figures that this page holds back from the tables being typed in. */
async function storedRecord(id: string) {
  const found = await getDocFromServer(doc(db, LINE_RECORDS, id))
  // The id is set after the spread, so the document's own id wins over a stored field of that
  // name. Undefined means there is no such document; a failed reading throws instead.
  return found.exists() ? ({ ...found.data(), id } as LineRecord) : undefined
}

/**
 * The copy on the page serves only to find the record and ask the permission; the question, the
 * log and the giving back use the one read from the server. Lots are looked for before the
 * question and again after it, and links are released only once the record is deleted.
 */
export async function deleteLineRecord(id: string): Promise<void> {
  // A campaign of the coagulum line lasts longer than the day of its date.
  const shown = daySheets().find((one) => one.id === id) ?? sheetOfWeek(id)
  // Joined with `||` below, so an empty `processStage` falls through to `stage`, and an empty
  // `stage` to the stage in view.
  const { processStage, stage } = (shown ?? {}) as { processStage?: string; stage?: string }
  if (!SxPerm.guard('mes', 'delete', processStage || stage || processing.stage) || !shown) return
  // Read side by side; if one fails, the whole answer is null. A record that does not exist still
  // gives a pair, `[lots, undefined]`, and is told apart further down.
  const found = await known(Promise.all([lotsOfRecord(id), storedRecord(id)]))
  if (!found)
    return notify(
      'Không kiểm tra được liên kết lô thành phẩm (lỗi tải/mạng) — TẠM DỪNG xóa để an toàn. Thử lại khi có mạng.',
      'error',
    )
  const [lots, record] = found
  const packedIn = (codes: readonly string[]) =>
    notify(
      `Không thể xóa: lô thành phẩm (bước sau) còn liên kết — ${codes.join(', ')}. Hãy xóa/gỡ lô đó TRƯỚC.`,
      'error',
    )
  if (lots.length) return packedIn(lots)
  if (!record || record.deletedAt) return notify('Phiếu đã bị xóa trên máy khác.', 'warning')
  if (!(await showConfirm(deletionQuestion(record)))) return
  // The second look for lots is not wrapped in `known`: if it fails, the error goes to the catch
  // below before anything is deleted.
  try {
    // Somebody may have packed while the question stood open.
    const since = await lotsOfRecord(id)
    if (since.length) return packedIn(since)
    await LineRecordProcessor.deleteRecord(id)
    void logChange('delete', LINE_RECORDS, id, record)
    notify('Đã xóa phiếu!', 'success')
    // Comes after the deletion, so a deletion that fails leaves the batches and the compartment as
    // they were.
    if (record.linkedBatches?.length) await releaseBatches(record)
    if (record.storageCompartment) await releaseCompartment(record.storageCompartment, id)
    changed('compartments')
    // Loaded after the releases, so that the lists carry the new statuses when the stage is drawn.
    await Promise.all([loadLineRecords(), loadBatches()])
    showStage()
  } catch (error) {
    console.error('[delete]', error)
    notify(`Lỗi xóa phiếu: ${reasonOf(error)}`, 'error')
  }
}

/** Batches that no other record of any day links can be rolled again. */
export async function releaseBatches(deleted: LineRecord): Promise<void> {
  const records = await known(allRecords())
  // Only a warning, since the record is already gone; the batches keep their status.
  if (!records)
    return notify(
      'Đã xóa phiếu, nhưng CHƯA cập nhật trạng thái hồ liên kết (lỗi tải). Kiểm tra lại khi có mạng.',
      'warning',
    )
  // The list may still contain the deleted record, whose own links must not hold its batches back.
  const others = records.filter(({ id }) => id !== deleted.id)
  for (const { batchId } of deleted.linkedBatches ?? []) {
    // If the deleted record links A and B and another one links B, only A is reopened.
    if (others.some((record) => linksBatch(record, batchId))) continue
    const ref = doc(db, PRODUCTION_BATCHES, batchId)
    // One transaction for each batch, each wrapped on its own: a failure is logged and the next
    // batch still gets its turn.
    await known(
      runTransaction(db, async (transaction) => {
        const batch = (await transaction.get(ref)).data() as ProductionBatch | undefined
        // Judged by what is stored at this moment. A batch that is deleted or already has the
        // status is not written, so its `updatedAt` stays.
        if (batch && !batch.deletedAt && batch.status !== 'taodong_done')
          transaction.update(ref, { status: 'taodong_done', updatedAt: serverTimestamp() })
      }),
    )
  }
}

/** A compartment out of which no record works any more waits for its next one. */
export async function releaseCompartment(compartment: string, deleted: string): Promise<void> {
  if (!compartment) return
  const records = await known(allRecords())
  // A failed reading counts like a compartment still in use: it stays as it is, here without a
  // message.
  if (!records || records.some(({ id, storageCompartment }) => id !== deleted && storageCompartment === compartment))
    return
  const ref = doc(db, BLENDING, compartment)
  await known(
    runTransaction(db, async (transaction) => {
      const stored = (await transaction.get(ref)).data() as BlendingTank | undefined
      // Only `processing` turns into `full`; a compartment in another state, or one without a
      // document, is left alone.
      if (stored?.status === 'processing')
        transaction.update(ref, { status: 'full', updatedAt: thisMoment().toISOString() })
    }),
  )
  // Sent even if the transaction changed nothing or failed, but not after the early returns above.
  changed('tanks')
}

/** For the form: are lots made of the record already? */
export const lotsMadeOf = async (id: string): Promise<string[]> => (id ? lotsOfRecord(id) : [])
