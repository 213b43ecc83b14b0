// Samples leave the sample book and come back: one is hidden where it is, those of a day go into the trash with their
// results.
import { ask, showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { SAMPLES, SAMPLING_TRACKING } from '#records/laboratory'
import type { SvrSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import { actor } from '#chatluong/trash/action-log'
import { type LotKey, lotKey } from '#chatluong/terms/core/lot-identity'
import { keyOfTracking } from '#chatluong/sampling/core/sampling-chain'
import { loadSamples, labLots, sampleList, samples } from './samples'
import { loadSampTracking, sampTrackingData } from '#chatluong/sampling/sampling-plan'
import { changeIn } from '#chatluong/sheets/sheet-changes'
import { loadTestsSVR, readDaySheets, sheetLists } from '#chatluong/sheets/sheets'
import { keepInTrash, restoreOperational, softDeleteBatch, softDeleteOperational } from '#chatluong/trash/trash'
import { showDay, thisMoment } from '#utils/dates'
import { db, doc, runTransaction } from '#utils/db'
import { isUnsentId } from '#utils/lists/device-list'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import { isOffline } from '#utils/documents/when-saved'
import { settledAmong } from '#utils/documents/settled-now'
import { sampleSettled } from '#chatluong/samples/core/settled'
import { sampleFilter } from './sample-state'

// ---- one sample

export async function deleteSample(id: string) {
  // The record may be missing from the list; the question is then asked without the line that
  // describes the sample.
  const sample = sampleList.byId(id)
  const title = 'Bạn có chắc muốn xóa mẫu soạn này?'
  const text = sample && `P.KN ${sample.batchPKN ?? ''} · Lô NM ${sample.batchNM ?? ''} · ${sample.grade ?? ''}`
  if (!(await ask({ title, text, yes: 'Xóa mẫu', no: 'Giữ lại', danger: true }))) return
  const { id: deletedBy, name: deletedByName } = actor()
  const reason = `manual delete sample P.KN ${sample?.batchPKN ?? ''}`
  // A sample not yet sent is known only to the list, so its marks are saved there and the server
  // is not asked to hide it.
  if (isUnsentId(id)) {
    const marks = { deletedAt: thisMoment().toISOString(), deletedBy, deletedByName, deleteReason: reason }
    await sampleList.save(marks, id)
    return
  }
  const { success, error, deletedAt } = await softDeleteOperational(SAMPLES, id, { reason })
  const { code } = (error ?? {}) as { code?: string }
  // Without the right or without a network the sample stays visible. After other failures the code
  // goes on: the marks are put on the record in the list, and the last message says that it is
  // hidden on this device only.
  if (code === 'permission-denied' || isOffline(error))
    return showToast(`Không xóa được mẫu. ${reasonOf(error)}`, 'error')
  // Looked up again, because the record may have left the list while the server was answering.
  if (sampleList.byId(id)) sampleList.put(id, { deletedAt, deletedBy, deletedByName, deleteReason: reason })
  if (success) showToast('Đã ẩn mẫu. Vẫn truy cập cho phase/audit. Bật "Hiển thị đã xóa" để khôi phục.', 'info')
  else {
    const why = code || error?.message || 'lỗi không rõ'
    showToast(
      `Không xóa được trên máy chủ (${why}). Đã ẩn tạm trên máy này. Kiểm tra mạng/quota Firestore rồi tải lại trang.`,
      'error',
    )
  }
}

export async function restoreSample(id: string) {
  const sample = sampleList.byId(id)
  if (!sample) return
  // The marks are named with undefined, not left out, so that they overwrite those of the deletion
  // when they are laid over the record.
  const marks = { deletedAt: undefined, deletedBy: undefined, deletedByName: undefined, deleteReason: undefined }
  const restored = { ...marks, restoredAt: thisMoment().toISOString(), restoredBy: actor().id }
  if (isUnsentId(id)) await sampleList.save(restored, id)
  else {
    // The server comes first. After a failure of whatever kind the list is left alone and the
    // sample goes on being shown as deleted, unlike in `deleteSample`.
    const { success, error } = await restoreOperational(SAMPLES, id, {
      reason: 'restore sample from samples table',
    })
    if (!success) return showToast(`Chưa khôi phục được mẫu: ${reasonOf(error)}`, 'error')
    sampleList.put(id, restored)
    showToast('Đã khôi phục mẫu soạn.', 'success')
  }
}

// ---- those of a day

/** A sheet without the rows of these lots; the trash keeps it as it was. */
const clearSheet = (id: string, isGone: (sheet: TestSheet, lot: unknown) => boolean, label: string) =>
  runTransaction(db, async (transaction) => {
    // The caller's sheet served only to find the id; the rows are judged by what is stored now, so
    // results entered meanwhile are kept.
    const stored = await transaction.get(doc(db, sheetLists.SVR.name, id))
    const sheet = { ...stored.data(), id } as TestSheet
    const rows = (sheet.rows ?? []).filter(({ lot }) => !isGone(sheet, lot))
    // Empty means that nothing was done: the sheet is gone, or none of its rows belongs to these
    // lots. A second run over the same sheet therefore puts no second copy in the trash.
    if (!stored.exists() || rows.length === (sheet.rows?.length ?? 0)) return ''
    // In the same transaction as the change, so no row disappears without its copy. Of ten rows
    // with three to go, seven remain and the sheet is updated; if all ten go, the document itself
    // is deleted.
    keepInTrash(transaction, stored, label)
    if (rows.length) changeIn(transaction, 'SVR', sheet, () => ({ rows }), 'bulk-delete-lots')
    else transaction.delete(stored.ref)
    return rows.length ? 'updated' : 'deleted'
  })

/** The results of these lots, and their records in the history of the sampling plan. */
async function removeResultsOfLots(keys: ReadonlySet<LotKey>, days: Iterable<string>, label: string) {
  if (!keys.size) return
  // The number in a row does not name a lot by itself; the sample book finds the key with the test
  // date of the sheet.
  const isGone = ({ testDate }: TestSheet, lot: unknown) => keys.has(labLots().keyOfRow(testDate, lot))
  const sheets = (await Promise.all([...new Set(days)].map((day) => readDaySheets('SVR', day))))
    .flat()
    .filter((sheet) => sheet.rows?.some(({ lot }) => isGone(sheet, lot)))
  // Checked over all the sheets before the first is touched: one completed sheet stops anybody but
  // an administrator while everything is still in place.
  const closed = sheets.find(({ submittedBy }) => submittedBy)
  if (closed && !me.isAdmin)
    throw new Error(`Phiếu ${closed.indicator} ngày ${showDay(closed.testDate)} đã hoàn tất: nhờ quản trị viên xóa.`)
  // The keys are the answers of `clearSheet`; the empty one takes the sheets it left as they were,
  // and is not reported.
  const done = { deleted: 0, updated: 0, '': 0 }
  // One sheet after another, each in its own transaction. If one fails, those before it stay
  // cleared and the error goes up to the caller.
  for (const sheet of sheets)
    done[await clearSheet(sheet.id, isGone, `Phiếu ${sheet.indicator} ${showDay(sheet.testDate)} — ${label}`)]++
  changed('sheets', { kind: 'SVR', days: new Set(days) })
  const records = sampTrackingData.filter((record) => keys.has(keyOfTracking(record)))
  const history = records.map(({ id }) => id).filter((id) => !isUnsentId(id))
  await softDeleteBatch(SAMPLING_TRACKING, history, { label: `Theo dõi lấy mẫu — ${label}` })
  const { deleted, updated } = done
  if (deleted || updated) showToast(`Đã dọn dỹ liệu kiểm nghiệm: xóa ${deleted} bảng, cập nhật ${updated} bảng`, 'info')
}

async function removeAll(matched: readonly SvrSample[], label: string) {
  // Asked again although the caller has already left settled samples out: a lot may have been put
  // into a report while the question stood open.
  const [settled] = await settledAmong(sampleSettled, matched)
  if (settled) throw new Error(`Lô P.KN ${settled.record.batchPKN} không xóa được: ${settled.by}.`)
  // Results go only when every sample of the lot is in this set. If a lot has two samples and only
  // one is of the chosen day, its key is dropped below and the sheets keep its rows.
  const gone = new Set(matched.map(({ id }) => id))
  // Older books hold some lots twice: the results stay with the other sample.
  const keys = matched
    .filter(({ batchPKN }) => batchPKN)
    .map(lotKey)
    .filter((key) =>
      labLots()
        .all(key)
        .every(({ id }) => gone.has(id)),
    )
  // Both dates of each sample, because its results are looked for on the sheets of either day;
  // empty dates are left out.
  const days = matched.flatMap(({ prepDate, sampleDate }) => [prepDate, sampleDate]).filter((day) => !!day) as string[]
  // The samples go last: after a failure the same press goes on where it stopped.
  await removeResultsOfLots(new Set(keys), days, label)
  const ids = [...gone]
  await softDeleteBatch(
    SAMPLES,
    ids.filter((id) => !isUnsentId(id)),
    { label: `Mẫu soạn (${label})` },
  )
  // These have no document on the server that the batch above could move, so the list itself drops
  // them.
  for (const id of ids.filter(isUnsentId)) await sampleList.remove(id)
  showToast(`Đã xóa ${matched.length} mẫu! Có thể khôi phục trong Thùng rác.`, 'info')
}

export async function deleteAllSamplesByDate() {
  if (!me.may('laboratory.canDelete')) return showToast('Bạn không có quyền xóa mẫu theo ngày.', 'error')
  const { prepDate, sampleDate } = sampleFilter
  // At least one day is required. With both empty, the filter below would match every sample not
  // yet deleted.
  if (!prepDate && !sampleDate) return showAlert('Vui lòng chọn ngày SM hoặc ngày SX trước khi xóa.')
  // With both days chosen a sample must fit both. The status and the search text of the filter
  // play no part, so more samples may go than the list is showing; the question names their
  // number.
  const ofDay = samples.filter(
    (one) =>
      !one.deletedAt && (!prepDate || one.prepDate === prepDate) && (!sampleDate || one.sampleDate === sampleDate),
  )
  if (!ofDay.length) return showAlert('Không có mẫu nào trong ngày đã chọn.')
  const label = [prepDate && `SM: ${prepDate}`, sampleDate && `SX: ${sampleDate}`].filter(Boolean).join(', ')
  try {
    const held = (await settledAmong(sampleSettled, ofDay)).map(({ record }) => record)
    const kept = `Giữ lại ${held.length} mẫu đã có trong báo cáo, giấy chứng nhận hoặc lệnh giao hàng: P.KN ${held.map(({ batchPKN }) => batchPKN).join(', ')}.`
    // Compares the objects themselves, so it relies on `settledAmong` handing back the very
    // records it was given.
    const matched = ofDay.filter((one) => !held.includes(one))
    if (!matched.length) return showAlert(kept, 'Không có mẫu nào xóa được')
    const title = `Xóa ${matched.length} mẫu soạn và dữ liệu kiểm nghiệm liên quan (${label})?`
    const text = `Dữ liệu sẽ được lưu trong Thùng rác 30 ngày.${held.length ? `\n\n${kept}` : ''}`
    if (!(await ask({ title, text, yes: `Xóa ${matched.length} mẫu`, no: 'Giữ lại', danger: true }))) return
    await removeAll(matched, label)
  } catch (error) {
    console.error('Bulk delete error:', error)
    showToast(`Chưa xóa hết: ${reasonOf(error)} Các mẫu còn lại vẫn ở trong sổ.`, 'error')
  }
  // Runs after a failure too, since some sheets may already have been cleared. The early returns
  // above skip it, as nothing has been changed by then.
  await Promise.all([loadSamples(), loadTestsSVR(), loadSampTracking()])
}

publish({ deleteSample, restoreSample, deleteAllSamplesByDate })
