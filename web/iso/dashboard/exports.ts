// What the dashboard gives as workbooks: covered clauses, read documents, records whose keeping ends soon.
import { isPartMissing, reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { TYPE_LABELS } from '#iso/constants'
import { allShares } from '#iso/documents/reading'
import { getActiveDocs, getDeptName, getDocAttachments, getDocLevel, getPersonName } from '#iso/names'
import { allRecords, docOf, isKnown, readAcks } from '#iso/page'
import { recordStatus, keptUntil } from '#iso/records/core/retention'
import { daysBetween, isDay, today } from '#utils/dates'
import { type PlainSheet, saveSheets } from '#utils/papers/excel'

/** A report made of lists that are missing or old would be wrong without saying so. */
export function mayReport(...lists: Parameters<typeof isKnown>) {
  const known = isKnown(...lists)
  if (!known) showToast('Dữ liệu chưa tải xong hoặc mất kết nối, thử lại sau vài giây', 'warning')
  return known
}

/** True when the file was made. */
export async function saveReport(sheets: readonly PlainSheet[], file: string) {
  // A failure ends here as a toast and a false, so the exporters that await this need no catch of
  // their own. The boolean matters just to a caller with something to say afterwards, as
  // exportDispositionSchedule has.
  try {
    await saveSheets(sheets, file)
    return true
  } catch (error) {
    console.error(error)
    if (isPartMissing(error)) showToast('Thư viện Excel chưa tải xong, thử lại sau vài giây', 'warning')
    else showToast(reasonOf(error), 'error')
    return false
  }
}

/**
 * Gives one row for each pair of clause and document, grouped by clause. A document filed under
 * 7.5 and 9.2 appears twice, and one without clauses does not appear at all, so a workbook can
 * come out empty even while active documents exist.
 */
export async function exportCoverageMatrix() {
  if (!mayReport('docs', 'people')) return
  const filed = new Map<string, ReturnType<typeof getActiveDocs>>()
  for (const doc of getActiveDocs())
    for (const clause of doc.isoClauses ?? []) filed.set(clause, [...(filed.get(clause) ?? []), doc])
  const rows = [...filed.keys()].sort().flatMap((clause) =>
    filed.get(clause)!.map((doc) => ({
      'Điều khoản': clause,
      'Mã tài liệu': doc.docCode,
      'Tên tài liệu': doc.title,
      Loại: TYPE_LABELS[doc.type ?? ''] ?? doc.type ?? '',
      'Phòng ban': getDeptName(doc.department),
      'Lần SX': doc.currentVersion,
      'Ngày BH': doc.effectiveDate,
    })),
  )
  if (!rows.length) return showToast('Chưa có data để xuất', 'warning')
  await saveReport([{ name: 'ISO Coverage', rows }], `iso-coverage-matrix-${today()}.xlsx`)
}

function complianceRows() {
  // Fetched once and then asked for each document, rather than reckoned again for every row.
  const shareOf = allShares()
  return getActiveDocs().map((doc) => {
    const annexes = getDocAttachments(doc).length
    const mode = doc.distributionMode || 'none'
    // A document without a share gets a count of 0 and an empty missing list, so both reader
    // columns show 0, while percent stays undefined and is written as N/A.
    const { percent, count = 0, missing = [] } = shareOf(doc) ?? {}
    const level = getDocLevel(doc)
    // All three must hold. With 2 annexes and a distribution mode set, 80% read passes and 79%
    // does not. An undefined percent counts as 100, so a document without a share is judged by its
    // annexes and mode alone.
    const complies = annexes > 0 && mode !== 'none' && (percent ?? 100) >= 80
    return {
      Mã: doc.docCode,
      Tên: doc.title,
      Cấp: level ? `Cấp ${level}` : '',
      'Có phụ lục': annexes ? `Có (${annexes})` : 'Không',
      'Phân phối': mode,
      'Số user cần đọc': count,
      'Số user đã đọc': count - missing.length,
      '% đã đọc': percent === undefined ? 'N/A' : `${percent}%`,
      'Trạng thái tuân thủ': complies ? '✓ OK' : '⚠ Chưa đủ',
    }
  })
}

export async function exportComplianceReport() {
  // Asked before the lists are checked, because trying again in a few seconds would not help
  // someone who lacks the full read confirmations.
  if (!readAcks.full) return showToast('Báo cáo tỷ lệ đã đọc cần quyền quản trị ISO hoặc thư ký ISO', 'warning')
  if (!mayReport('docs', 'acks', 'people')) return
  const rows = complianceRows()
  if (!rows.length) return showToast('Không có dữ liệu', 'warning')
  await saveReport([{ name: 'Compliance', rows }], `iso-compliance-${today()}.xlsx`)
}

/**
 * The message for an empty schedule speaks of 6 months, so its wording has to change together with
 * this number.
 */
const DAYS_AHEAD = 180

function dispositionRows(day = today()) {
  // Records without a valid end day are dropped before any days are counted. The limit is only an
  // upper one: with 180 days ahead, a record with 180 left stays, one with 181 goes, and those
  // already past their day stay and sort to the top.
  return allRecords
    .filter((record) => record.status !== 'disposed' && isDay(keptUntil(record)))
    .map((record) => ({ record, end: keptUntil(record), left: daysBetween(day, keptUntil(record)) }))
    .filter(({ left }) => left <= DAYS_AHEAD)
    .sort((a, b) => a.left - b.left)
    .map(({ record, end, left }) => ({
      'Tháng hết hạn': end.slice(0, 7),
      'Ngày hết hạn': end,
      'Còn (ngày)': left,
      'Trạng thái': recordStatus(record),
      'Mã hồ sơ': record.recordCode,
      Tên: record.title,
      'Tài liệu chủ': docOf(record.documentId)?.docCode ?? '',
      'Phụ lục': record.attachmentCode,
      'Người tạo': getPersonName(record.filledBy || record.createdBy),
      'Lý do đề xuất (nếu có)': record.dispositionReason,
    }))
}

export async function exportDispositionSchedule() {
  if (!mayReport('docs', 'records', 'people')) return
  const rows = dispositionRows()
  if (!rows.length) return showToast('Không có hồ sơ nào hết hạn trong 6 tháng tới', 'info')
  // The success toast waits for true, since saveReport has already told the user about a failure.
  if (await saveReport([{ name: 'Disposition Schedule', rows }], `iso-disposition-schedule-${today()}.xlsx`))
    showToast(`Đã xuất kế hoạch thanh lý ${rows.length} hồ sơ`, 'success')
}
