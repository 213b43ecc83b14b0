// Records as Excel files: what the filters show, and what was selected.
import { isPartMissing, reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { getPersonName } from '#iso/names'
import { allPersonnel, allRecords, docOf, isKnown } from '#iso/page'
import { fillerOf } from '#iso/records/core/filter'
import { recordStatus, isUndeclared } from '#iso/records/core/retention'
import type { IsoRecord } from '#records/iso-records'
import { showDay, today } from '#utils/dates'
import { type Cell, saveSheet } from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { shownRecords } from './filters'
import { selectedRecordIds } from './selection'

/**
 * The key is the heading, the function gives the cell below it. Columns appear in the order in
 * which the keys are written; a heading made of digits alone would break this, since JavaScript
 * puts such keys first.
 */
type Columns = Record<string, (record: IsoRecord) => Cell>

/**
 * A record whose document is not among those at hand gets an empty cell, not a bare id.
 */
const parentOf = ({ documentId }: IsoRecord) => {
  const parent = docOf(documentId)
  return parent ? `${parent.docCode} — ${parent.title}` : ''
}
/**
 * The name is asked for only when the filler is found among the personnel; for others the cell
 * stays empty.
 */
const creatorOf = (record: IsoRecord) =>
  allPersonnel.some(({ id }) => id === fillerOf(record)) ? getPersonName(fillerOf(record)) : ''

/**
 * Needs a name for each status that recordStatus can give: the status is used directly as the key.
 */
const names = {
  expired: 'Hết hạn',
  warn: 'Sắp hết hạn',
  pending_disposal: 'Chờ duyệt thanh lý',
  disposed: 'Đã thanh lý',
  active: 'Hiệu lực',
}

const allColumns: Columns = {
  'Trạng thái': (record) => {
    // Only an active record is marked as lacking a declared retention; with another status that
    // status is shown, declared or not.
    const status = recordStatus(record)
    return status === 'active' && isUndeclared(record) ? 'Chưa khai hạn lưu' : names[status]
  },
  'Mã hồ sơ': ({ recordCode }) => recordCode,
  Tên: ({ title }) => title,
  'Tài liệu chủ': parentOf,
  'Mã phụ lục': ({ attachmentCode }) => attachmentCode,
  'Tên phụ lục': ({ attachmentName }) => attachmentName,
  'Phương thức': ({ mode }) => (mode === 'online' ? 'Form online' : 'Upload file'),
  'Tên file': ({ fileName }) => fileName,
  'Người tạo': creatorOf,
  'Ngày tạo': ({ createdAt }) => showDay(createdAt),
  'Thời hạn lưu': ({ retentionPeriod }) => retentionPeriod,
  'Ngày hết hạn': ({ expiryDate }) => expiryDate,
  'Ghi chú': ({ remarks }) => remarks,
}
/**
 * Code and name of the annex share a cell here. When just the name 'Log' is there, trim takes off
 * the blank before it.
 */
const selectedColumns: Columns = {
  'Trạng thái': (record) => recordStatus(record),
  'Mã hồ sơ': ({ recordCode }) => recordCode,
  Tên: ({ title }) => title,
  'Tài liệu chủ': parentOf,
  'Phụ lục': ({ attachmentCode = '', attachmentName = '' }) => `${attachmentCode} ${attachmentName}`.trim(),
  'Người tạo': creatorOf,
  'Ngày tạo': ({ createdAt }) => showDay(createdAt),
  'Hết hạn': ({ expiryDate }) => expiryDate,
  'Ghi chú': ({ remarks }) => remarks,
}

async function save(records: readonly IsoRecord[], columns: Columns, sheet: string, name: string) {
  // Headings and cells come from the same object, so they stay in step when a column is added or
  // moved. `??` empties only null and undefined; a 0 would remain.
  const rows = records.map((record) => Object.values(columns).map((value) => value(record) ?? ''))
  try {
    await saveSheet([Object.keys(columns), ...rows], sheet, `${name}-${today()}.xlsx`)
  } catch (error) {
    console.error(error)
    // A part of the program that did not load is worth another try, so it has a message of its
    // own; other errors give their reason.
    if (isPartMissing(error)) showToast('ExcelJS chưa load xong, thử lại sau', 'warning')
    else showToast(reasonOf(error), 'error')
  }
}

export async function exportRecordsExcel() {
  // Asked first: a list still on its way would otherwise look like an empty one, and the message
  // would be that there is nothing to export.
  if (!isKnown('records')) return showToast('Danh sách hồ sơ chưa tải xong, thử lại sau', 'warning')
  const records = shownRecords()
  if (!records.length) return showToast('Không có hồ sơ nào để xuất', 'warning')
  await save(records, allColumns, 'ISO Records', 'iso-records')
}

/** Also those that the filters hide. */
export async function bulkExportSelected() {
  // Goes through the records and not through the ids, so an id whose record is gone drops out.
  // With nothing left, no file is made.
  const records = allRecords.filter(({ id }) => selectedRecordIds.has(id))
  if (records.length) await save(records, selectedColumns, 'Selected Records', 'iso-records-selected')
}

publish({ exportRecordsExcel, bulkExportSelected })
