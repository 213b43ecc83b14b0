// A group of new workers from a workbook, all into one unit and reception point; the last import can be taken back.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { ask, askOnce, type Dialog, openDialog, showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { table } from '#components/tables/plain-table'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { uploadZone } from '#components/fields/upload-zone'
import { COL } from '#records/garden'
import type { Worker } from '#records/workers'
import { unitIdByName, pointIdByName, doiName, toName } from '#sanluong/core/names'
import { unreadCatalogs, WORKERS } from '#sanluong/page'
import { loadMaster, loadPc, readNow } from '#sanluong/catalogs'
import { guardEdit } from '#sanluong/rights'
import { BATCH_SIZE } from '#utils/documents/batches'
import { showDay, thisMoment, today } from '#utils/dates'
import { db, deleteDoc, doc } from '#utils/db'
import { hiddenRows, readSheets } from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { pointLabel } from '#utils/map/reception-points'
import { addToRegister, workerKindChoices, unitOptions } from './add-worker'
import { countPanelsOf, dropFromRegister, PANELS_UNREAD } from './archive-worker'
import { alreadyHere, impossibleDays, firstLines, unlikelyDays } from './core/incoming-workers'
import { type ImportRow, readWorkers } from './core/worker-sheet'
import { workerKindOf } from './core/worker-codes'
import { nextWorkerCodes, CodeTaken, createWorkers, freeWorkerCodes, hasWeighings } from './new-codes'
import { unitChoices, pointChoices } from './register'
import { countWorkerRecords } from './worker-history'

/**
 * Limits the preview only; saving takes all rows.
 */
const MAX_SHOWN = 200
const NAMESAKE = 'Là người khác cùng tên thì ghi ngày sinh vào file, hoặc thêm từng người.'

/** Codes of the last import of this page's life, in the order of its rows. */
let importedCodes: string[] = []
/**
 * True as long as codes are left to take back, including those that an earlier undo could not
 * delete.
 */
export const canUndoImport = () => importedCodes.length > 0

/**
 * What one opening of the dialog knows. The file reader, the selects, the preview and the saving
 * all work on this same object, and the body draws whatever it holds at that moment.
 */
interface Import {
  rows: ImportRow[]
  kind: string
  unit: string
  point: string
  hint: unknown
  /** What of the workbook could not be read, by row. */
  notes: string[]
  /** Their codes, as the server found them free. */
  free: string[]
  /**
   * Tells a workbook without usable rows from no workbook chosen yet; both have empty rows.
   */
  read: boolean
  /** What this dialog has written, also before a failure. */
  codes: string[]
}

export function openImportWorkers() {
  if (!guardEdit()) return
  const state: Import = {
    rows: [],
    kind: 'dongbao',
    unit: '',
    point: '',
    hint: nothing,
    notes: [],
    free: [],
    read: false,
    codes: [],
  }
  const change = (key: 'kind' | 'unit' | 'point') => (value: string) => {
    state[key] = value
    // A reception point is looked up within its unit, so the old one must not outlive a change of
    // unit.
    if (key === 'unit') state.point = ''
    // Codes depend on the kind. Nobody waits for the answer: until it comes, the preview shows
    // codes worked out from the register.
    if (key === 'kind') void askCodes(state)
  }
  const select = (id: string, label: string, options: unknown, key: 'kind' | 'unit' | 'point') =>
    selectField(id, label, options, change(key), { look: 'col-12 col-md-4', required: true })
  openDialog({
    id: 'impWkOv',
    title: '📥 Nhập công nhân từ Excel',
    size: 'xl',
    body: (dialog) =>
      html`${uploadZone({
          id: 'impWkFile',
          text: '📎 Chọn file Excel danh sách công nhân',
          note: 'Cần cột Họ và tên; nhận cả Giới tính, Ngày sinh, Ngày vào làm, Quê quán, Phòng ban, Bộ phận',
          accept: '.xlsx,.xls,.csv',
          pick: ([file]) => onImpFile(dialog, state, file!),
        })}
        ${state.hint === nothing ? nothing : html`<p class="alert alert-info my-3">${state.hint}</p>`}
        ${
          state.notes.length
            ? html`<p class="alert alert-warning my-3 k-lines" id="impWkNotes">⚠ ${firstLines(state.notes)}</p>`
            : nothing
        }
        <div class="row g-3 my-1">
          ${select('imp_loai', 'Loại', choices(workerKindChoices(), state.kind), 'kind')}
          ${select('imp_doi', 'Đơn vị', unitOptions(unitChoices(), state.unit, '— Chọn đơn vị —'), 'unit')}
          ${select(
            'imp_to',
            'Điểm tiếp nhận',
            choices(state.unit ? pointChoices(state.unit) : [], state.point, '— Chọn điểm tiếp nhận —'),
            'point',
          )}
        </div>
        ${renderImpPreview(state)}`,
    save: {
      label: '💾 Nhập công nhân',
      busy: 'Đang nhập…',
      disabled: () => !state.rows.length,
      run: (dialog) => saveImportWorkers(dialog, state),
    },
  })
}

/**
 * Asks the server for codes for the preview. A failure counts as no codes, which leaves the
 * preview with those from the register; saving asks again anyway.
 */
async function askCodes(state: Import) {
  const { kind, rows } = state
  if (!rows.length) return
  const free = await freeWorkerCodes(kind, rows.length).catch(() => [])
  // The answer may come after the user has picked another kind or file. Comparing the array itself
  // works because each file brings a new one, so a late answer for old rows is dropped.
  if (kind === state.kind && rows === state.rows) state.free = free
  redraw()
}

async function onImpFile(dialog: Dialog, state: Import, file: File) {
  try {
    const sheets = (await readSheets(file, { merged: true })).map((sheet) => ({ ...sheet, ...readWorkers(sheet.rows) }))
    // The first sheet with workers is imported. With 0, 12 and 3 workers in three sheets, the
    // second is taken and the third only gets a note. When no sheet has any, the first one stands
    // in, so that its notes still say what went wrong.
    const [found = sheets[0], ...others] = sheets.filter(({ workers }) => workers.length)
    const { workers = [], department = '', section = '', notes = [] } = found ?? {}
    const more = others.map(
      ({ name, workers }) => `Sheet "${name}" còn ${workers.length} người: tách ra file riêng để nhập`,
    )
    // The hint is cleared along with the rows, as it speaks of the former file; suggest sets a new
    // one if this file names a place.
    Object.assign(state, {
      rows: workers,
      read: true,
      hint: nothing,
      notes: [...more, ...hiddenRows(found ?? {}), ...notes],
    })
    dialog.changed = true
    dialog.problem = ''
    void askCodes(state)
    if (department || section) suggest(state, department, section)
  } catch (error) {
    dialog.problem = `✕ Lỗi đọc Excel: ${reasonOf(error)}`
  }
  redraw()
}

/** The unit and the reception point that bear the names in the workbook. */
function suggest(state: Import, department: string, section: string) {
  // An unknown unit leaves the selects as they are. A known unit with an unknown point empties the
  // point, and saving refuses until somebody chooses one.
  const unit = department && unitIdByName(department)
  let outcome =
    '⚠ Không khớp đội — hãy chọn đội/điểm tiếp nhận thủ công, hoặc tạo đội/điểm tiếp nhận ở Danh mục vườn cây → Thiết lập chung → Đơn vị & điểm tiếp nhận'
  if (unit) {
    const point = section && pointIdByName(section, unit)
    Object.assign(state, { unit, point })
    outcome = `Đã tự chọn đội${point ? ' + điểm tiếp nhận' : ' (chọn điểm tiếp nhận thủ công)'}`
  }
  state.hint = html`📄 File: <b>${department || '?'}</b> · <b>${pointLabel(section) || '?'}</b>. ${outcome}.`
}

/** Until the server has answered, those behind the register's. */
const codesOf = ({ rows, kind, free }: Import) =>
  free.length === rows.length && workerKindOf(free[0]!) === kind ? free : nextWorkerCodes(kind, rows.length)

function renderImpPreview(state: Import) {
  const { rows, read } = state
  if (!rows.length)
    return html`<p class="text-secondary mt-3 mb-0">
      ${read ? 'Chưa có dòng hợp lệ (cần cột Họ và tên).' : 'Chọn file để xem trước.'}
    </p>`
  // Codes from the server count only while they fit the rows in number and the first one fits the
  // kind. Three codes fetched for three rows are passed over once a file of five is read.
  const codes = codesOf(state)
  // Codes and rows go together by position; the table needs the position as a field to number its
  // lines.
  const lines = rows.map((row, at) => ({ ...row, at, code: codes[at]! }))
  return html`<p class="mt-3 mb-2" role="status">
      ${showNumber(rows.length)} công nhân · mã ${codes[0]} → ${codes.at(-1)}
    </p>
    ${table({
      columns: [
        { label: 'STT', show: ({ at }) => at + 1 },
        { label: 'Mã NV', show: ({ code }) => html`<b>${code}</b>` },
        { label: 'Họ tên', show: ({ ten }) => ten },
        { label: 'Giới tính', show: ({ gt }) => gt },
        { label: 'Ngày sinh', show: ({ ngaySinh }) => showDay(ngaySinh) },
        { label: 'Vào làm', show: ({ ngayVao }) => showDay(ngayVao) },
        { label: 'Quê quán', show: ({ que }) => que, long: true },
      ],
      rows: lines,
      most: MAX_SHOWN,
      height: '40vh',
    })}`
}

/**
 * Checks run from cheap to costly and all come before the first write. A refusal puts its reason
 * into the dialog and returns false, leaving the state ready for another try.
 */
async function saveImportWorkers(dialog: Dialog, state: Import) {
  const refuse = (problem: string) => {
    dialog.problem = `✕ ${problem}`
    return false
  }
  if (!guardEdit()) return false
  if (!state.rows.length) return refuse('Chưa có dữ liệu.')
  if (!state.unit) return refuse('Chọn đội.')
  if (!state.point) return refuse('Chọn điểm tiếp nhận.')
  await readNow(loadMaster) // a colleague may have imported the same file since this page was opened
  // By an empty register everybody would be new.
  if (unreadCatalogs.has('workers')) return refuse('Chưa tải được danh sách công nhân. Kiểm tra mạng rồi nhập sau.')
  // Holds the row objects themselves, not copies: the filter further down finds them by identity.
  const here = new Set(alreadyHere(state.rows, state.unit, WORKERS, today()))
  if (here.size === state.rows.length)
    return refuse(`Mọi người trong file đã có trong danh sách công nhân. ${NAMESAKE}`)
  if (here.size) {
    const title = `${here.size} người trong file đã có trong danh sách công nhân`
    const names = firstLines([...here].map(({ ten, ngaySinh }) => [ten, showDay(ngaySinh)].filter(Boolean).join(' · ')))
    if (
      !(await ask({
        title,
        text: `${names}\n${NAMESAKE}`,
        yes: `Bỏ qua họ, nhập ${state.rows.length - here.size} người còn lại`,
      }))
    )
      return false
    // Rows are narrowed only after the user has agreed: of 30 with 4 known, 26 remain. A later
    // refusal keeps them narrowed, so the next try does not count the 4 again.
    state.rows = state.rows.filter((row) => !here.has(row))
  }
  // Declared outside the try, because both the catch and the finally need to know how far the
  // writing got.
  let written: Worker[] = []
  try {
    // Asked anew even though the preview has codes: rows may have been skipped, and a colleague
    // may have taken some codes meanwhile.
    const codes = await freeWorkerCodes(state.kind, state.rows.length)
    if (!codes.length) return refuse('Không tìm được mã trống. Thử lại.')
    state.free = codes
    const at = thisMoment().toISOString()
    // The row's position picks its code, so the codes follow the order of the workbook. Unit,
    // point and kind are the same for the whole group.
    const workers = state.rows.map(({ ten, gt, ngaySinh, ngayVao, que }, row): Worker => ({
      idnhanvien: codes[row]!,
      ten_nhanvien: ten,
      idphongban: state.unit,
      idbophan: state.point,
      loai_cn: state.kind,
      la_daidien: false,
      gioi_tinh: gt,
      ngay_sinh: ngaySinh,
      que_quan: que,
      ngay_vao_lam: ngayVao,
      ngay_nghi_viec: '',
      createdAt: at,
      createdBy: me.id,
      updatedAt: at,
      source: 'import-excel',
    }))
    const incoming = workers.map((now) => ({ now }))
    // Impossible days stop the import, unlikely ones only ask for a confirmation. Both look at the
    // finished records before anything is written.
    const faults = impossibleDays(incoming)
    if (faults) return refuse(faults)
    if (!(await askOnce(unlikelyDays(incoming), state))) return false
    // Each batch is a transaction of its own, all or nothing, and they run one after another. What
    // is written is therefore always an unbroken run from the first row, which the catch relies
    // on. If a batch held 100, a failure in the second of 250 workers would leave 100 written and
    // 150 to go.
    for (let first = 0; first < workers.length; first += BATCH_SIZE) {
      const part = workers.slice(first, first + BATCH_SIZE)
      await createWorkers(part)
      written = [...written, ...part]
    }
  } catch (error) {
    const reason =
      error instanceof CodeTaken
        ? 'Trùng mã sinh ra — thử lại (có thể vừa có người thêm).'
        : `Lỗi nhập: ${reasonOf(error)}`
    // What is there already does not come a second time, and can be taken back.
    state.rows = state.rows.slice(written.length)
    // Partial success is told in numbers, so that the user knows a second press imports only the
    // rest.
    return refuse(
      written.length ? `${reason} Đã nhập ${written.length} người đầu, còn ${state.rows.length} người.` : reason,
    )
  } finally {
    // Runs after success and failure alike, so workers already stored appear in the register even
    // when a later batch failed. Nothing happens here when the import was refused before the first
    // write.
    if (written.length) {
      addToRegister(written)
      // Adds up over several tries in the same dialog: 100 from a broken first try and 150 from
      // the second make one group of 250 to take back.
      state.codes.push(...written.map(({ idnhanvien }) => idnhanvien))
      // A copy, so that the undo list does not change with the dialog's own. It replaces the
      // former import only once something new has been written.
      importedCodes = [...state.codes]
    }
  }
  // Codes of all tries, so the message counts those written before a failure too.
  const { codes } = state
  void showAlert(`✅ Đã nhập ${codes.length} công nhân vào ${doiName(state.unit)} / ${toName(state.point)}.
Mã ${codes[0]} → ${codes.at(-1)}.
Đồng bộ cân app tự kéo về.

(Nhập nhầm? Bấm "↩ Hoàn tác nhập" để xóa cả đợt.)`)
  return true
}

/**
 * A single record of whatever sort is enough to keep the worker. A failed count rejects, and
 * undoLastImport then keeps him as well.
 */
const isNamed = async (code: string) => Object.values(await countWorkerRecords(code)).some((count) => count > 0)

/** Workers who have been weighed, given a panel or written up stay; so do those of whom nobody can tell. */
export async function undoLastImport() {
  if (!guardEdit()) return
  const codes = importedCodes
  if (!codes.length) return showAlert('Không có đợt nhập nào trong phiên này.')
  const title = `Hoàn tác đợt nhập vừa rồi: xóa ${codes.length} công nhân (chỉ những người CHƯA có sản lượng)?`
  if (!(await ask({ title, yes: 'Xóa đợt nhập', no: 'Giữ lại', danger: true }))) return
  await readNow(loadPc) // the teams may have given them panels since
  // With the panels unread, a worker who has some could look as if he had none, and would be
  // deleted.
  if (unreadCatalogs.has('phancao')) return showAlert(PANELS_UNREAD)
  const deleted: string[] = []
  const failed: string[] = []
  let weighed = 0
  // One by one, with the try inside the loop: an error keeps that worker and the others still get
  // their turn.
  for (const code of codes)
    try {
      // Workers with weighings are only counted. They go into neither list, so no later undo
      // offers them again.
      if (await hasWeighings(code)) weighed++
      else if (countPanelsOf(code) || (await isNamed(code))) failed.push(code)
      else {
        // Reached only when all three checks have answered and found nothing.
        await deleteDoc(doc(db, COL.workers, code))
        deleted.push(code)
      }
    } catch (error) {
      console.warn(`[${code}]`, error)
      failed.push(code)
    }
  // Only those that may still be deleted later stay on the list. Of 10 codes with 2 weighed, 1
  // holding a panel and 7 deleted, 1 remains.
  importedCodes = failed
  // After the loop and with the deleted codes alone, so that the register keeps everybody who is
  // still stored.
  dropFromRegister(deleted)
  const skipped = weighed ? ` · bỏ qua ${weighed} CN đã có sản lượng` : ''
  const left = failed.length
    ? `\n⚠ Chưa xóa được ${failed.length} CN (lỗi mạng, hoặc đã được giao phần cạo, chấm công, ghi vi phạm) — bấm "↩ Hoàn tác nhập" để thử lại.`
    : ''
  await showAlert(`Đã xóa ${deleted.length} CN${skipped}.${left}`)
}

publish({ openImportWorkers, undoLastImport })
