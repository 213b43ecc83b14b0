// Tapping panels from a workbook: which of its reception points, what must be agreed to, and the writing.
import { html, nothing } from 'lit-html'
import { guard } from 'lit-html/directives/guard.js'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { ask, openDialog, showAlert, type Dialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { withProgress } from '#components/page/progress'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import type { Panel } from '#records/panels'
import { loadDoiManagers, loadLo, loadMaster, loadPc, loadToManagers, readNow } from '#sanluong/catalogs'
import {
  planImport,
  heldStops,
  PLAN_KINDS,
  countWrites,
  type ImportPlan,
  type PlanKind,
} from '#sanluong/panels/core/panel-plan'
import { NO_POINT, readPanelSheet, type ImportRow } from '#sanluong/panels/core/panel-sheet'
import { LOS, unreadCatalogs } from '#sanluong/page'
import { prepareImport, readPanels, runImport, type PanelCatalog } from './panel-import'
import { mayEditPanel, myPoints } from '#sanluong/rights'
import { showDay, today, dayOf } from '#utils/dates'
import { hiddenRows, readSheets, saveSheet, sheetWith } from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { byText } from '#utils/text'
import { checkTable, rowKindName, planKinds, planView } from './panel-import-tables'
import { refreshAssignNote } from './panel-ledger'

/**
 * Select value standing for every real point the person may manage. scope() unfolds it into their
 * ids, so rows without a point stay out even when this is chosen.
 */
const ALL = '*ALL*'

/**
 * One entry of the select. Rows without a reception point share a single entry, whose id is
 * NO_POINT.
 */
interface Point {
  id: string
  nm: string
  doi: string
  /** Rows of the file. */
  n: number
}

/** The file last chosen. */
interface Import {
  fileName: string
  rows: ImportRow[]
  ghostDropped: number
  /** What the person cannot see in Excel, and the import reads. */
  notes: string[]
  toList: Point[]
  /**
   * The id of a point, ALL, NO_POINT, or an empty string when toList has no entries.
   */
  sel: string
  /**
   * The records the plan was made against. commitPcImport reads them again and replaces this copy
   * when the new plan comes out different.
   */
  catalog: PanelCatalog
  /**
   * Null while a row in scope has a fault, while no rows are in scope, and for NO_POINT.
   */
  plan: ImportPlan | null
  /** The risky kinds that were agreed to. */
  agreed: Set<PlanKind>
}
/**
 * Shared by the dialog's body, its buttons and the writing. A new file replaces the whole object,
 * which is how guard() in body() notices the change.
 */
let file: Import | undefined

/**
 * Joins the parts of a message. False and undefined parts vanish, while an empty string is kept as
 * a blank line.
 */
const lines = (...all: (string | false | undefined)[]) => all.filter((line) => line || line === '').join('\n')

export async function onPcImportFile(input: HTMLInputElement) {
  // Clearing the value also empties input.files, so the File has to be taken out first.
  const chosen = input.files?.[0]
  input.value = '' // the same file can be chosen again
  if (!chosen) return
  if (!me.may('garden.manage'))
    return showAlert(
      'Chỉ admin tổng được nhập phần cạo từ Excel.\n\nThao tác này cập nhật hàng loạt phần cạo của cả điểm tiếp nhận theo tệp. Cần thêm hoặc đổi người thì dùng nút ✎ trên từng dòng.',
    )
  // The dialog opens only once read() has set up the file and its first plan. A text from read()
  // is shown instead of the dialog.
  const problem = await withProgress('Đang đọc và kiểm tra file…', () => read(chosen))
  if (problem) return showAlert(problem)
  openDialog({
    id: 'pcImpOv',
    title: html`📥 Nhập phần cạo từ Excel <span id="pcImpFileName" class="text-secondary">· ${chosen.name}</span>`,
    size: 'xl',
    guard: false,
    body,
    buttons: () => button('📥 Kết quả kiểm tra', exportPcImpErrors),
    save: {
      id: 'pcImpCommitBtn',
      label: '💾 Ghi vào danh mục',
      busy: 'Đang ghi…',
      disabled: () => !readiness().ready,
      run: commitPcImport,
    },
  })
}

/** Answers what is wrong. */
async function read(chosen: File): Promise<string | undefined> {
  // Somebody may have added a lot or a worker since the page was opened.
  await readNow(loadMaster, loadLo, loadDoiManagers, loadToManagers).catch(console.warn)
  if (!me.may('garden.edit') && !myPoints().length)
    return 'Bạn chưa được phân quyền điểm tiếp nhận nào. Liên hệ admin để được gán điểm tiếp nhận.'
  if (!LOS.length) return 'Chưa nạp danh mục lô — mở tab Danh mục lô trước.'
  // A failed reload above is only logged, so this is where it stops the import: codes cannot be
  // checked against a catalog that was not loaded.
  if ((['doi', 'to', 'workers', 'lo'] as const).some((name) => unreadCatalogs.has(name)))
    return 'Không tải được danh mục đội, lô hoặc công nhân. Kiểm tra mạng rồi thử lại.'
  let found: ReturnType<typeof readPanelSheet>
  let notes: string[]
  try {
    const sheet = sheetWith(await readSheets(chosen, { merged: true }), 'phiên', 'phần cạo')
    found = readPanelSheet(sheet?.rows ?? [])
    notes = hiddenRows(sheet ?? {})
  } catch (error) {
    console.warn(error)
    return `Không đọc được file: ${reasonOf(error)}`
  }
  let catalog: PanelCatalog
  try {
    catalog = await readPanels()
  } catch (error) {
    console.warn(error)
    return 'Không tải được danh mục phần cạo. Kiểm tra mạng rồi thử lại.'
  }
  const toList = pointsOf(found.rows)
  // With two or more real points the choice starts at ALL. Otherwise the first entry is taken;
  // since pointsOf puts real points first, a file with one real point and some rows without any
  // starts at the real one.
  const sel = realPoints(toList).length > 1 ? ALL : (toList[0]?.id ?? '')
  // Assigned only after both the workbook and the catalog were read, so a failed attempt leaves
  // the former state untouched. The plan is filled in by choose().
  file = { ...found, notes, fileName: chosen.name, toList, sel, catalog, plan: null, agreed: new Set() }
  choose(sel)
  return undefined
}

/**
 * Warnings do not count: a row that has only those can be imported.
 */
const isWrong = ({ errs }: ImportRow) => errs.length > 0
const pointOf = ({ toId }: ImportRow) => toId || NO_POINT
const realPoints = (points: readonly Point[]) => points.filter(({ id }) => id !== NO_POINT)

/** The reception points of the file that the person may manage; rows without one come last. */
function pointsOf(rows: readonly ImportRow[]): Point[] {
  const points = new Map<string, Point>()
  for (const row of rows) {
    const id = pointOf(row)
    // Rows of a point outside the person's rights are skipped, which also keeps them out of ALL.
    // Rows without a point pass, so that they can be counted and shown.
    if (row.toId && !mayEditPanel({ idphongban: row.doiId, idbophan: row.toId })) continue
    // The first row of a point gives its names. The entry for rows without a point gets an empty
    // team, because rows of several teams can meet in it.
    const known = points.get(id) ?? { id, nm: row.toNm, doi: row.toId && row.doiNm, n: 0 }
    points.set(id, { ...known, n: known.n + 1 })
  }
  const sorted = [...points.values()].sort(byText(({ doi, nm }) => `${doi} ${nm}`))
  return [...realPoints(sorted), ...sorted.filter(({ id }) => id === NO_POINT)]
}

/**
 * Decides which rows a choice covers, for the plan and the display alike. With entries J.1, J.2
 * and NO_POINT, ALL gives the set of J.1 and J.2, while any other choice gives a set of itself
 * alone.
 */
function scope({ toList, sel, rows }: Import) {
  const points = new Set(sel === ALL ? realPoints(toList).map(({ id }) => id) : [sel])
  const shown = rows.filter((row) => points.has(pointOf(row)))
  return { points, shown, bad: shown.filter(isWrong).length }
}

/** Takes another reception point, and makes its plan where nothing is wrong. */
function choose(sel: string) {
  if (!file) return
  file.sel = sel
  // Consent belongs to the counts of one plan, so ticks given for another point must not carry
  // over.
  file.agreed.clear()
  file.plan = planOf(file, file.catalog)
  redraw()
}

function planOf(state: Import, { periods }: PanelCatalog) {
  // One faulty row in scope blocks the plan. The rows of the whole file go along with those in
  // scope, so that a panel listed elsewhere in the file is not taken for absent and stopped.
  const { points, shown, bad } = scope(state)
  return shown.length && !bad && state.sel !== NO_POINT
    ? planImport(shown, points, { file: state.rows, periods })
    : null
}

// ---- what is shown

function body() {
  if (!file) return nothing
  const { toList, sel, rows, ghostDropped, notes, plan } = file
  const { shown, bad } = scope(file)
  const real = realPoints(toList).length
  const homeless = toList.find(({ id }) => id === NO_POINT)?.n
  // ALL is offered from two real points on, the same limit by which read() picks the first choice.
  const options = [
    ...(real > 1 ? [{ value: ALL, label: `— Tất cả ${real} điểm tiếp nhận (trong quyền bạn) —` }] : []),
    ...toList.map(({ id, nm, doi, n }) => ({ value: id, label: `${doi ? `${doi} — ` : ''}${nm} (${n} dòng)` })),
  ]
  if (!options.length) options.push({ value: '', label: '(không có điểm tiếp nhận thuộc quyền bạn trong file)' })
  const name = sel === ALL ? `Tất cả ${real} điểm tiếp nhận` : (toList.find(({ id }) => id === sel)?.nm ?? '')
  // NO_POINT is tested before the faults, because correcting rows would not make that choice
  // writable; the lots need a point first.
  const advice =
    sel === NO_POINT
      ? ' — lô chưa gán điểm tiếp nhận, cần gán điểm tiếp nhận cho lô trước.'
      : bad
        ? ' — sửa hết lỗi rồi ghi được.'
        : ' 🎉 Sẵn sàng ghi.'
  // The two guard() calls keep the long tables from being built again at each redraw, such as
  // after a tick. The plan is redrawn when its object is replaced, the row table when the file or
  // the choice changes. The checkboxes stand outside because they depend on the agreed set, which
  // changes in place. Faulty rows are put first so that the cap of the table does not hide them
  // behind good ones.
  return html`<div class="row g-2 align-items-end mb-3">
      ${selectField('pcImpDoi', 'Điểm tiếp nhận', choices(options, sel), choose, { look: 'col-md-6' })}
      <div class="col-md-6 text-secondary" id="pcImpDoiNote">
        File có ${toList.length} điểm tiếp nhận (trong quyền bạn) · tổng ${rows.length}
        dòng${ghostDropped ? ` · gộp ${ghostDropped} dòng trùng` : ''}
      </div>
    </div>
    <div class=${bad || sel === NO_POINT ? 'alert alert-warning' : 'alert alert-success'} id="pcImpSummary">
      ${name}: ${shown.length} dòng · ${shown.length - bad} hợp lệ · ${bad} lỗi${advice}
    </div>
    ${notes.map((note) => html`<p class="text-danger">⚠ ${note}</p>`)}
    ${
      homeless && sel !== NO_POINT
        ? html`<p class="text-danger fw-bold">
            ⚠ ${homeless} dòng chưa rõ điểm tiếp nhận (lô sai hoặc chưa gán) sẽ KHÔNG được nhập — chọn "${NO_POINT}" ở
            trên để xem.
          </p>`
        : nothing
    }
    <div id="pcImpPlan">${guard([plan], () => (plan ? planView(plan) : nothing))}</div>
    <div id="pcImpAck" class="my-3">${plan ? agreements(plan) : nothing}</div>
    <details id="pcImpCheckWrap" ?open=${bad > 0}>
      <summary>Kết quả kiểm tra từng dòng</summary>
      ${guard([file, sel], () => checkTable([...shown.filter(isWrong), ...shown.filter((row) => !isWrong(row))]))}
    </details>
    <p class="mt-3 mb-0 fw-bold" id="pcImpHint" role="status">${readiness().hint}</p>`
}

// ---- what must be agreed to

const RISKY = ['ngung', 'chuyento'] as const

/**
 * Draws a checkbox for stopped panels and one for moved panels, each only where the plan has such
 * items. readiness() holds the writing back until the boxes shown are ticked.
 */
function agreements(plan: ImportPlan) {
  const { by, Dstop } = plan
  const held = heldStops(plan)
  const texts = {
    ngung: `Tôi xác nhận ${by.ngung.length} phần cạo NGỪNG${held ? ` (trong đó ${held} đang có công nhân)` : ''} từ ${showDay(Dstop)} vì không có trong file.`,
    chuyento: `Tôi xác nhận ${by.chuyento.length} phần cạo CHUYỂN ĐIỂM TIẾP NHẬN theo file.`,
  }
  // The tick is bound as a property and each change redraws at once. lit-html compares with the
  // value it wrote last, so without that redraw a later clearing of the agreed set would look
  // unchanged to it and the tick would stay.
  return RISKY.map((kind) =>
    by[kind].length
      ? html`<label class="form-check">
          <input
            class="form-check-input"
            type="checkbox"
            .checked=${!!file?.agreed.has(kind)}
            @change=${({ target }: Event) => {
              if ((target as HTMLInputElement).checked) file?.agreed.add(kind)
              else file?.agreed.delete(kind)
              redraw()
            }}
          />
          <span class="form-check-label fw-bold">${texts[kind]}</span>
        </label>`
      : nothing,
  )
}

/** May the plan be written, and what is said about it? */
function readiness(): { ready?: boolean; hint: string } {
  // Serves the save button, the hint below the table and the check in commitPcImport, so the three
  // agree. Obstacles are tested in turn and only the last line sets ready.
  if (!file) return { hint: '' }
  const { plan, sel, agreed } = file
  if (!plan) {
    const { bad } = scope(file)
    if (sel === NO_POINT) return { hint: 'Lô chưa gán điểm tiếp nhận — gán điểm tiếp nhận cho lô trước.' }
    return { hint: bad ? `Còn ${bad} dòng lỗi — sửa file rồi nhập lại.` : '' }
  }
  const writes = countWrites(plan)
  if (plan.errs.length) return { hint: `Còn ${plan.errs.length} dòng nhập lùi ngày — chưa ghi được.` }
  if (!writes) return { hint: 'Danh mục đã khớp file — không có gì để ghi.' }
  // With 3 stopped panels and no moved ones, only the box for stopped panels is required.
  if (RISKY.some((kind) => plan.by[kind].length && !agreed.has(kind)))
    return { hint: 'Đánh dấu ô xác nhận ở trên để ghi.' }
  return { ready: true, hint: `Sẽ ghi ${writes} thay đổi, không xoá bản ghi nào.` }
}

function exportPcImpErrors() {
  // Exports the rows of the whole file, whichever point is chosen.
  if (!file?.rows.length) return showAlert('Chưa có dữ liệu kiểm tra.')
  const rows = file.rows.map((row) => ({
    Dòng: row.idx,
    'Trạng thái': row.errs.length ? 'Lỗi' : 'OK',
    'Mã phần cạo': row.ma,
    'Lô (mã)': row.loCode,
    Đội: row.doiNm,
    'Điểm tiếp nhận': row.toNm,
    Loại: rowKindName(row),
    Phiên: row.phien,
    STT: row.stt,
    'Mã CN': row.cn,
    'Diện tích': row.dt,
    'Số cây': row.socay,
    'Ngày hiệu lực': row.ngay,
    'Mã đúng (gợi ý)': row.expected,
    Lỗi: row.errs.join('; '),
    'Ghi chú': row.warns.join('; '),
  }))
  return saveSheet(rows, 'KetQuaKiemTra', 'KiemTra_Import_PhanCao.xlsx')
}

// ---- writing

/** The records as they were before an import, as a workbook. */
async function _exportPcBackup(panels: readonly (Panel & { id: string })[], label: string) {
  // An import that only adds new panels has no earlier records, and then no workbook is saved.
  if (!panels.length) return
  const fields = [
    'idvc_phancao',
    'idvc_danhmuc_lo',
    'idphongban',
    'idbophan',
    'idphiencao',
    'nhom',
    'stt_phancao',
    'idnhanvien',
    'ten_congnhan',
    'dien_tich',
    'so_cay_cao',
  ] as const
  // Start days can be stored as text or as timestamps, and dayOf brings them to one form. The
  // record id is kept because several periods can share one panel code.
  const rows = panels.map((panel) => ({
    ...Object.fromEntries(fields.map((field) => [field, panel[field]])),
    ngay_hieuluc: dayOf(panel.ngay_hieuluc),
    docId: panel.id,
  }))
  // Accented letters count as non-word characters here, so "Tổ 1, Tổ 2" becomes "T_1_T_2". The cut
  // at 80 keeps the name short when many points are joined.
  const name = label.replace(/\W+/g, '_').slice(0, 80)
  await saveSheet(rows, 'PhanCaoCu', `Backup_PhanCao_${name}_${today()}.xlsx`)
}

/**
 * Reduces a plan to what it would do to which record, so that two plans can be compared as text.
 * The order of the items counts too.
 */
const outline = ({ items }: ImportPlan) =>
  JSON.stringify(items.map(({ kind, D, cur, diff, err }) => [kind, D, cur?.id, diff, err]))

/**
 * Answers false while nothing has been written, and true once writing was attempted, even if it
 * broke off. It asks first, then plans again on fresh records, saves the old ones and only then
 * writes.
 */
async function commitPcImport(dialog: Dialog) {
  if (!file?.plan || !readiness().ready) return false
  if (!me.may('garden.manage')) {
    dialog.problem = 'Chỉ admin tổng được nhập phần cạo từ Excel.'
    return false
  }
  const { plan, fileName, toList, sel } = file
  // An empty kind gives the number 0, which the filter below removes. Comparing with 0 rather than
  // testing for truth keeps the blank line in the text.
  const count = (kind: PlanKind) => plan.by[kind].length && `• ${PLAN_KINDS[kind].label}: ${plan.by[kind].length}`
  const text = [
    ...planKinds.filter((kind) => kind !== 'giu').map(count),
    '',
    'Trước khi ghi, bản cũ của các phần cạo này được tải về máy.',
  ]
  const yes = `Ghi ${countWrites(plan)} thay đổi`
  if (!(await ask({ title: 'Nhập phần cạo theo file', text: text.filter((line) => line !== 0).join('\n'), yes })))
    return false

  // Held in a constant because the work below waits several times, and the module variable could
  // meanwhile be given another file.
  const state = file
  // Joined with a comma and a space, the separator by which shortly() in the undo dialog splits
  // the names again.
  const toNames = toList
    .filter(({ id }) => id !== NO_POINT && (sel === ALL || id === sel))
    .map(({ nm }) => nm)
    .join(', ')
  return withProgress('Đang chuẩn bị…', async (progress) => {
    const catalog = await readPanels()
    // Whether there is a plan depends on the rows and the choice, not on the catalog, so a choice
    // that gave a plan before gives one again.
    const anew = planOf(state, catalog)!
    // The person agreed to the plan on screen. If fresh records lead to another one, it takes the
    // old one's place, the ticks are cleared and nothing is written.
    if (outline(anew) !== outline(plan)) {
      Object.assign(state, { catalog, plan: anew })
      state.agreed.clear()
      dialog.problem = 'Danh mục phần cạo vừa được thay đổi ở máy khác. Xem lại kế hoạch rồi ghi.'
      return false
    }
    // Built from the fresh plan and catalog even though the outlines match, so that the writing
    // starts from the records just read.
    const prepared = prepareImport({ plan: anew, catalog, fileName, toNames })
    const changes = prepared.steps.flatMap((step) => step.changes)
    // Awaited before the writing, so a failure to save the old records stops the import while the
    // catalog is still untouched. Changes without an earlier record are new periods and are
    // skipped.
    await _exportPcBackup(
      changes.flatMap(({ id, before }) => (before ? { ...before, id } : [])),
      toNames,
    )
    let problem = ''
    let passed: string[] = []
    // The error is caught so that the catalog is still reloaded and the person told; what was
    // written before the break stays written.
    try {
      passed = await runImport(prepared, (done, total) => progress.say('Đang ghi phần cạo…', done, total))
    } catch (error) {
      console.error(error)
      problem = reasonOf(error)
    }
    progress.say('Đang tải lại danh mục…')
    await loadPc()
    void refreshAssignNote()
    // Panels that were passed over had nothing written, so their changes are left out of the
    // counts.
    const done = prepared.steps.filter(({ ma }) => !passed.includes(ma)).flatMap((step) => step.changes)
    // Counts records, not panels: a worker changed from a later day counts once as a closed period
    // and once as an opened one.
    const of = (test: (panel: Panel) => unknown) => done.filter(({ after }) => after && test(after)).length
    const { importId } = prepared.detail
    // Not awaited, so the import dialog is not held up until the message is dismissed.
    void showAlert(
      problem
        ? lines(
            `⛔ Lỗi giữa chừng: ${problem}`,
            '',
            `Một phần thay đổi có thể đã được ghi. Bấm "↩ Hoàn tác nhập" để đưa danh mục về như trước, hoặc nhập lại file để ghi tiếp phần còn lại.`,
          )
        : lines(
            `✅ Đã nhập ${fileName} (lần nhập ${importId}).`,
            `• Mở ${of((panel) => panel.createdByImport === importId)} kỳ mới`,
            `• Sửa tại chỗ ${of((panel) => panel.editedByImport === importId)} kỳ`,
            `• Đóng ${of((panel) => panel.closedByImport === importId)} kỳ cũ`,
            `• Đưa ${of((panel) => panel.archivedByImport === importId)} kỳ chưa bắt đầu vào Thùng rác`,
            !!passed.length &&
              `⚠ ${passed.length} phần cạo vừa được người khác sửa nên chưa ghi, nhập lại file để xem: ${firstCodes(passed)}`,
          ),
    )
    return true
  })
}

/** The first six of a list of codes. */
export const firstCodes = (codes: readonly string[]) => codes.slice(0, 6).join(', ') + (codes.length > 6 ? '…' : '')

publish({ onPcImportFile, exportPcImpErrors, commitPcImport })
