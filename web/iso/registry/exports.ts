// The register of documents as Excel files: those in force, and all of them.
import { isPartMissing, reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import { STATUS_LABELS, TYPE_LABELS } from '#iso/constants'
import { getActiveDocs, getDeptName, getDocLevel, getDocStandards, isForAll } from '#iso/names'
import { allDocs, loaded } from '#iso/page'
import type { IsoDocument } from '#records/iso-documents'
import { showDay, today } from '#utils/dates'
import { type Cell, saveSheet } from '#utils/papers/excel'
import { publish } from '#utils/modules'

/**
 * The keys are the headings, and their order is the order of the columns.
 */
type Columns = Record<string, (doc: IsoDocument) => Cell>
/**
 * The url decides: without one the cell is empty even if a name is stored, and a file without a
 * name shows "có".
 */
const file = (name: string | null | undefined, url: string | null | undefined) => (url ? name || 'có' : '')

/**
 * The import reads these headings back without accents and spaces, so "Áp dụng" becomes "apdung"
 * and then Standards. A heading renamed here must still be recognised there.
 */
const first: Columns = {
  Cấp: (doc) => (getDocLevel(doc) ? `Cấp ${getDocLevel(doc)}` : ''),
  'Áp dụng': (doc) => (isForAll(getDocStandards(doc)) ? 'Tất cả' : getDocStandards(doc).join(', ')),
  Mã: ({ docCode }) => docCode,
  Tên: ({ title }) => title,
  // A type without a label appears by its key, a missing one as an empty cell.
  Loại: ({ type = '' }) => TYPE_LABELS[type] ?? type,
  'Phòng ban': ({ department }) => getDeptName(department),
}
const status: Columns = {
  'Ngày ban hành': ({ effectiveDate }) => showDay(effectiveDate),
  'Trạng thái': (doc) => (doc.status ? (STATUS_LABELS[doc.status] ?? doc.status) : ''),
}
export const activeColumns: Columns = {
  ...first,
  'Số lần soát xét': ({ currentVersion }) => currentVersion,
  ...status,
  PDF: ({ pdfFileName, pdfUrl }) => file(pdfFileName, pdfUrl),
  Soft: ({ softFileName, softUrl }) => file(softFileName, softUrl),
  'Mô tả': ({ description }) => description,
}
/**
 * The longer heading for the revision is one that the import knows too.
 */
export const registryColumns: Columns = {
  ...first,
  'Số lần soát xét hiện tại': ({ currentVersion }) => currentVersion,
  ...status,
  'Tạo lúc': ({ createdAt }) => showDay(createdAt),
  'Cập nhật': ({ updatedAt }) => showDay(updatedAt),
}

/**
 * The first row holds the headings, then comes one row per document. Null and undefined become '',
 * while 0 stays 0.
 */
export const sheetOf = (docs: readonly IsoDocument[], columns: Columns): Cell[][] => [
  Object.keys(columns),
  ...docs.map((doc) => Object.values(columns).map((value) => value(doc) ?? '')),
]

async function save(docs: readonly IsoDocument[], columns: Columns, sheet: string, name: string) {
  // A list that is still loading would give a file that looks complete but lacks documents.
  if (!loaded.has('docs')) return showToast('Danh sách tài liệu chưa tải xong, thử lại sau', 'warning')
  try {
    await saveSheet(sheetOf(docs, columns), sheet, `${name}-${today()}.xlsx`)
  } catch (error) {
    // The toast carries just a short text, so the full error goes to the console.
    console.error(error)
    if (isPartMissing(error)) showToast('ExcelJS chưa load xong, thử lại sau', 'warning')
    else showToast(reasonOf(error), 'error')
  }
}

/**
 * The list is taken at the moment of the call, not when the module loads.
 */
export const exportActiveListExcel = () => save(getActiveDocs(), activeColumns, 'ISO Active Docs', 'iso-active-docs')
export const exportAllRegistry = () => save(allDocs, registryColumns, 'ISO Registry', 'iso-full-registry')

publish({ exportActiveListExcel, exportAllRegistry })
