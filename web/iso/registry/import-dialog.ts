// The register of documents filled from a spreadsheet: a template, a look at the rows, then one document for each.
import { html, nothing } from 'lit-html'
import { ask, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { isPartMissing, reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { uploadZone } from '#components/fields/upload-zone'
import { renderLevelBadge } from '#iso/badges'
import { TYPE_LABELS, TYPE_LEVEL } from '#iso/constants'
import { codeOf } from '#iso/documents/core/codes'
import { formatFileSize } from '#iso/documents/files'
import { getDeptName } from '#iso/names'
import { allDepartments, allDocs, loaded, personOf, isIsoAdmin } from '#iso/page'
import { ISO_DOCUMENTS, ISO_STEPS, type IsoDocument } from '#records/iso-documents'
import { collection, db, doc, getDocsFromServer, query, runTransaction, serverTimestamp, where } from '#utils/db'
import { showDay } from '#utils/dates'
import { readSheets, saveSheet, sheetWith } from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { documentId, unaccentedWords } from '#utils/text'
import { dayIn, documentIn, isKnownType, problemsOf, type Row, rowsOf, cellText, withKeys } from './core/import'

/**
 * Cuts only the table on screen; the warnings and the import itself go through all the rows.
 */
const PREVIEW_ROWS = 100

/**
 * The sample rows give five values, and the map spreads them over the nine heads: PhongBan and
 * Owner stay empty, the version is '0', the date is the same for all, and the fifth value lands
 * under MoTa.
 */
const template = [
  ['Standards', 'Loai', 'Ma', 'Ten', 'PhongBan', 'Owner', 'PhienBan', 'NgayBanHanh', 'MoTa'],
  ...[
    ['ALL', 'manual', 'STCL-01', 'Sổ tay chất lượng', 'Cấp 1 — Sổ tay'],
    ['ALL', 'policy', 'CS-01', 'Chính sách chất lượng - môi trường', 'Cấp 1 — Chính sách'],
    [
      'ALL',
      'mr_procedure',
      'TT-MR-01',
      'Thủ tục kiểm soát tài liệu',
      'Cấp 1 — Thủ tục MR theo ISO 9001 điều khoản 7.5',
    ],
    ['ALL', 'dept_procedure', 'TT-QLCL-01', 'Thủ tục đánh giá nội bộ - phòng QLCL', 'Cấp 2 — Thủ tục phòng ban'],
    ['17025', 'workinstruction', 'HD-PTN-01', 'Hướng dẫn vận hành máy Mooney', 'Cấp 3 — chỉ áp dụng cho 17025'],
  ].map(([standards, type, code, name, note]) => [standards, type, code, name, '', '', '0', '2026-05-01', note]),
]

const notLoaded = 'Phần đọc và ghi Excel chưa tải xong, thử lại sau'

export async function downloadImportTemplate() {
  try {
    await saveSheet(template, 'ISO Documents', 'iso-import-template.xlsx')
  } catch (error) {
    console.error(error)
    // A spreadsheet part that did not load can be tried again later, so it is a warning with its
    // own words; other failures show their reason as an error.
    showToast(isPartMissing(error) ? notLoaded : reasonOf(error), isPartMissing(error) ? 'warning' : 'error')
  }
}

/** Confirmations, records and history of a deleted document keep its id: no other document may have it. */
async function freeId(code: string | undefined) {
  // The ids tried are the plain one, then the same with -2, -3 and so on, until one has no
  // deletion in its history.
  const first = `import-${documentId(code)}`
  for (let n = 1; ; n++) {
    const id = n > 1 ? `${first}-${n}` : first
    // Asked of the server, not of a local copy, which could lack a deletion made elsewhere a
    // moment ago.
    const { docs } = await getDocsFromServer(query(collection(db, ISO_STEPS), where('documentId', '==', id)))
    // An id whose document still exists is also given back here; store finds that out in its
    // transaction.
    if (!docs.some((one) => one.get('step') === 'delete')) return id
  }
}

/**
 * False where the code is there already. The document's id is made of its code: two people who import the same file at
 * the same moment store each document once.
 */
async function store(entry: Omit<IsoDocument, 'id'>) {
  // Spares the server a question for codes already in the list. entry.docCode is compared as it
  // stands, so it must already have the form that codeOf gives.
  if (allDocs.some(({ docCode }) => codeOf(docCode) === entry.docCode)) return false
  const all = collection(db, ISO_DOCUMENTS)
  const place = doc(all, await freeId(entry.docCode))
  const created = { createdAt: serverTimestamp(), updatedAt: serverTimestamp(), createdBy: me.id, updatedBy: me.id }
  // Reading and writing the place belong together: of two imports of the same code, the later one
  // finds the first one's document and gives false.
  return runTransaction(db, async (transaction) => {
    const stored = (await transaction.get(place)).data() as IsoDocument | undefined
    if (stored?.docCode === entry.docCode) return false
    // The place can hold a document with another code when two codes come to the same id. This one
    // then gets a new id instead of overwriting it.
    transaction.set(stored ? doc(all) : place, { ...entry, ...created })
    return true
  })
}

/** Rows that are on their way at the same time: one after the other three hundred take minutes. */
const PARALLEL = 6

/** What cannot be stored is skipped. `told`: how many rows are done. */
export async function importRows(rows: readonly Row[], told: (count: number) => void = () => {}) {
  // With an empty list, codes that were entered by hand under other ids would be stored a second
  // time.
  if (!loaded.has('docs')) throw new Error('Danh sách tài liệu chưa tải xong, thử lại sau')
  const done = { stored: 0, skipped: 0, failed: 0 }
  // Codes met in this run. A second row with the same code is skipped even when the first one
  // failed.
  const codes = new Set<string>()
  // A copy, because next empties it while the dialog goes on showing the caller's rows.
  const left = [...rows]
  // Takes one row, deals with it and calls itself for the following one. Six such chains share the
  // same queue; nothing else runs between the length check and the shift, so no row is taken
  // twice.
  async function next(): Promise<void> {
    const row = left.shift()
    if (!row) return
    const entry = documentIn(row)
    const isFirst = !!entry && !codes.has(entry.docCode!)
    // Noted before the first await; otherwise another chain could start on the same code while
    // this one is being stored.
    if (isFirst) codes.add(entry.docCode!)
    try {
      if (isFirst && (await store(entry))) done.stored++
      else done.skipped++
    } catch (error) {
      console.warn('[import]', entry?.docCode, error)
      // A failure counts as skipped too, so stored and skipped together give the rows that are
      // done. Of 8 rows with 3 stored, 5 are skipped, whatever the number of failures.
      done.skipped++
      done.failed++
    }
    told(done.stored + done.skipped)
    return next()
  }
  // Errors of a row are caught inside next, so one that cannot be stored does not end the wait for
  // the others.
  await Promise.all(Array.from({ length: PARALLEL }, next))
  return done
}

function problems(rows: readonly Row[]) {
  // These are warnings only: the import may still be started, and importRows decides for itself
  // what it skips.
  const found = problemsOf(rows, new Set(allDocs.map(({ docCode }) => codeOf(docCode))), {
    // Compared by id, because withKeys has had its turn at putting ids in place of department
    // names.
    isDepartment: (name) => allDepartments.some(({ id }) => id === name),
    isPerson: (name) => !!personOf(name),
  })
  // With 15 problems the first 12 are listed and the last line says that 3 more follow.
  const more = found.length > 12 ? `\n… và ${found.length - 12} dòng nữa` : ''
  return found.length
    ? html`<p class="alert alert-warning k-lines mt-3 mb-0">⚠ ${found.slice(0, 12).join('\n')}${more}</p>`
    : nothing
}

/** `done`: how many are stored already; undefined before that. */
const preview = (rows: readonly Row[], done?: number) =>
  html`${
      done === undefined
        ? problems(rows)
        : html`<div class="alert alert-info mt-3 mb-0" role="status">Đã import ${done} / ${rows.length} dòng…</div>`
    }
    <p class="mt-3 mb-2">📋 Preview ${rows.length} dòng:</p>
    <div class="k-scroll border rounded" style="max-height:45vh">
      <table class="table k-table">
        <thead>
          <tr>
            ${['#', 'Cấp', 'Mã', 'Tên', 'Loại', 'Lần SX', 'Ngày ban hành'].map((head) => html`<th>${head}</th>`)}
          </tr>
        </thead>
        <tbody>
          ${rows.slice(0, PREVIEW_ROWS).map((row) => {
            const type = cellText(row.Loai)
            return html`<tr>
              <td>${row['#']}</td>
              <td>
                ${isKnownType(type) ? renderLevelBadge(TYPE_LEVEL[type]!) : html`<span class="text-danger">Loại sai</span>`}
              </td>
              <td><b>${row.Ma}</b></td>
              <td class="k-wrap">${row.Ten}</td>
              <td>${TYPE_LABELS[type] ?? type}</td>
              <td>${cellText(row.PhienBan) || '0'}</td>
              <td>${showDay(dayIn(row)) || dayIn(row)}</td>
            </tr>`
          })}
        </tbody>
      </table>
    </div>`

export function openImportExcelModal() {
  if (!isIsoAdmin()) return showToast('Không có quyền', 'error')
  // These three belong to one opening of the dialog and start empty with the next. The body reads
  // them at each drawing, so a change shows only after redraw.
  let importParsedRows: Row[] = []
  let file: File | undefined
  let count: number | undefined
  const pick = async ([picked]: File[]) => {
    try {
      // A workbook without a sheet that has both heads gives no rows, and the dialog then says the
      // file is empty.
      const { rows = [] } = sheetWith(await readSheets(picked!, { merged: true }), 'mã', 'tên') ?? {}
      // Keyed by the name without accents, such as 'phong ky thuat', so that rows may name a
      // department as people write it.
      const departments = new Map(allDepartments.map(({ id }) => [unaccentedWords(getDeptName(id)), id]))
      importParsedRows = rowsOf(rows).map((row) => withKeys(row, departments))
      // Set only after the reading succeeded: a file that cannot be read leaves the earlier file
      // and its rows in place.
      file = picked
    } catch (error) {
      console.error(error)
      if (isPartMissing(error)) showToast(notLoaded, 'warning')
      else showToast(`Lỗi parse Excel: ${reasonOf(error)}`, 'error')
    }
    redraw()
  }
  openDialog({
    id: 'modalImportExcel',
    title: '📤 Nhập tài liệu từ Excel',
    size: 'xl',
    guard: false,
    body: () =>
      html`<div id="zoneImportExcel" class=${file ? 'has-file' : ''}>
          ${uploadZone({ id: 'inputImportExcel', accept: '.xlsx,.xls', note: 'Theo file mẫu, mỗi dòng một tài liệu', pick })}
          ${file ? html`<div class="mt-1">📎 ${file.name} <small>(${formatFileSize(file.size)})</small></div>` : nothing}
        </div>
        ${importParsedRows.length ? preview(importParsedRows, count) : file ? html`<p class="mt-3">File trống</p>` : nothing}`,
    save: {
      label: '💾 Xác nhận import',
      busy: 'Đang import...',
      disabled: () => !importParsedRows.length,
      run: async () => {
        const title = `Import ${importParsedRows.length} tài liệu? (Trạng thái: chờ upload file)`
        if (!(await ask({ title, yes: 'Import' }))) return false
        // Zero, not undefined, is what turns the warnings into the progress line before the first
        // row is done.
        count = 0
        // The count is cleared even when importRows throws, so the dialog does not stay on a
        // progress line that no longer moves.
        const { stored, skipped, failed } = await importRows(importParsedRows, (done) => {
          count = done
          redraw()
        }).finally(() => (count = undefined))
        showToast(`Import xong: ${stored} thành công, ${skipped} bỏ qua`, failed ? 'warning' : 'success')
        return !failed // the same rows once more: what is stored is skipped
      },
    },
  })
}

publish({ downloadImportTemplate, openImportExcelModal })
