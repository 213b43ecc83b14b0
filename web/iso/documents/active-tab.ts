// The documents in force, as everybody looks them up.
import { dataTable } from '#components/data-table'
import { statusBadge } from '#iso/badges'
import { STANDARD_LABELS, STANDARDS, TYPE_LABELS } from '#iso/constants'
import { getActiveDocs, getDeptName, getDocStandards, isForAll } from '#iso/names'
import { loaded } from '#iso/page'
import { departmentItems } from '#iso/pickers/people'
import { skeleton } from '#components/screens'
import { openCreateDocModal } from '#iso/editor/editor'
import type { IsoDocument } from '#records/iso-documents'
import { modules } from '#utils/modules'

/**
 * Built once for the module, while view hands it the rows. On screen the status is a badge. The
 * export writes a fixed word instead, which fits because the rows come from getActiveDocs.
 */
const table = dataTable<IsoDocument>({
  columns: [
    { key: 'docCode', header: 'Mã', bold: true },
    { key: 'title', header: 'Tên tài liệu', style: 'white-space:normal;min-width:14rem' },
    { key: 'type', header: 'Loại', format: (type: string) => TYPE_LABELS[type] ?? type },
    { key: 'currentVersion', header: 'Lần SX' },
    { key: 'effectiveDate', header: 'Ban hành', type: 'date' },
    { key: 'department', header: 'Phòng ban', format: (id: string) => getDeptName(id) },
    { key: 'status', header: 'Trạng thái', format: statusBadge, exportFormat: () => 'Hiệu lực' },
  ],
  filters: [
    {
      key: 'department',
      label: 'Phòng ban',
      // A function, because the departments may not be there yet when this module is loaded. The
      // standards are constants and can be listed at once.
      options: () => [
        { value: '', label: '— Tất cả phòng ban —' },
        ...departmentItems().map(({ value, text }) => ({ value, label: text })),
      ],
    },
    {
      key: 'standards',
      label: 'Tiêu chuẩn',
      options: [
        { value: '', label: 'Mọi tiêu chuẩn' },
        { value: 'ims', label: 'Toàn hệ thống (IMS)' },
        ...STANDARDS.map((value) => ({ value, label: STANDARD_LABELS[value]! })),
      ],
      // 'ims' is no standard of its own but stands for documents that isForAll accepts. Any other
      // choice must be among the standards of the document.
      filterFn: (doc, chosen) =>
        chosen === 'ims' ? isForAll(getDocStandards(doc)) : getDocStandards(doc).includes(chosen),
    },
  ],
  searchPlaceholder: 'Tìm mã, tên tài liệu…',
  toolbar: { onCreate: () => openCreateDocModal(), createLabel: '+ Tạo tài liệu' },
  showExport: true,
  exportFileName: 'Tai-lieu-hieu-luc',
  emptyText: 'Chưa có tài liệu nào đang hiệu lực',
  // Goes through modules instead of an import. As long as openDocDetail is not registered there, a
  // click does nothing.
  onRowClick: ({ id }) => modules.openDocDetail?.(id),
})

/**
 * A fingerprint of the rows that the table was last given.
 */
let shown = ''
export function view() {
  // The skeleton appears only while there is nothing to show. Documents already at hand are listed
  // even before loading is complete.
  if (!loaded.has('docs') && !getActiveDocs().length) return skeleton()
  // Numbers inside the codes are compared as numbers, so QT-2 comes before QT-10.
  const rows = getActiveDocs().sort((a, b) => (a.docCode ?? '').localeCompare(b.docCode ?? '', 'vi', { numeric: true }))
  // Changes when a document comes, goes, moves or is updated. The number of departments is part of
  // it, so that the table is filled again once their list arrives. An ordinary redraw leaves the
  // table's data alone.
  const now = JSON.stringify(rows.map(({ id, updatedAt }) => [id, updatedAt])) + departmentItems().length
  if (now !== shown) {
    shown = now
    table.setData(rows)
  }
  return table.view()
}
