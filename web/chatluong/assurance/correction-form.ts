// The two sheets in which corrective actions are written: a request in its three blocks, and a repair. A sheet names the
// audit finding for which it was raised, and the finding names it; a signed copy locks it.
import { html, nothing } from 'lit-html'
import { peopleNames } from '#chatluong/frame/organisation'
import { choiceGroup, choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import type { Attachment } from '#records/attachments'
import { type CorrectionKind, type CorrectiveAction, CORRECTIONS_FIELDS } from '#records/corrective-actions'
import { attachments } from '#chatluong/frame/attachments'
import { indicatorLabel, INDICATORS } from '#chatluong/assurance/core/assured'
import {
  findingLevel,
  findingOfSheet,
  auditName,
  auditKind,
  openFindings,
} from '#chatluong/assurance/core/audits-rules'
import {
  correctionKind,
  CAR_LOAI,
  CAR_NGUON,
  CAR_NGUON_TAY,
  CAR_TRANGTHAI,
  isSigned,
} from '#chatluong/assurance/core/corrections-rules'
import { copyOf } from '#chatluong/register-frame/register-book'
import { type Field, registerFields } from '#chatluong/register-frame/register-form'
import { me } from '#utils/me'
import { leadOf, mayKeep } from './audits'
import { audits, corrections } from './assurance-books'
import { printCAR, printFix } from './correction-print'
import { nextCorrectionNumber } from './corrections'
import { offerAssurance } from './assurance-module'
import { filledSheet, type OpenSheet, roundOf, storeSheet } from './correction-save'

/**
 * The one sheet on screen, undefined while none is. Its `row` holds the edits that are not stored
 * yet, `before` the stored sheet; the handlers below do nothing once it is cleared.
 */
let open: OpenSheet | undefined

/** Element ids of the controls begin with it. */
const prefixes = { yhk: 'car', suachua: 'fix' } as const

/**
 * With an id, the stored sheet decides the kind and `asked` is ignored. Reading a stored sheet
 * needs no right here, starting a new one does.
 */
function openSheet(asked: CorrectionKind, id?: string) {
  const sheet = corrections.byId(id)
  if (id && !sheet) return showToast('Không tìm thấy phiếu', 'error')
  if (!id && !mayKeep()) return showToast('Không đủ quyền', 'error')
  // The former sheet has to give up `open` first: the `??=` below would otherwise keep it and show
  // its row in the new dialog.
  open?.dialog.close()
  const kind = sheet ? correctionKind(sheet) : asked
  const row = filledSheet(kind, sheet)
  openDialog({
    id: kind === 'yhk' ? 'qaCARModal' : 'qaFixModal',
    size: 'xl',
    title: CAR_LOAI[kind].label,
    body(dialog) {
      // Made on the first drawing, since it needs the dialog; later drawings must find the same
      // object, or the edits would be lost. A new sheet remembers the number it was offered, so
      // that `chooseRound` can tell it from one typed by hand.
      open ??= { kind, row, dialog, ...(sheet ? { before: copyOf(sheet) } : { proposed: row.carCode }) }
      return body(open)
    },
    cancel: 'Đóng',
    // May be asked for before the body has set `open`; then there are no buttons.
    buttons: () => open && buttons(open),
    closed: () => (open = undefined),
  })
}
export const openCAR = (id?: string) => openSheet('yhk', id)
export const openFix = (id?: string) => openSheet('suachua', id)
const closeCAR = () => open?.dialog.close()

/**
 * The lock is judged by the stored sheet, not by the row being edited.
 */
const mayEdit = ({ before }: OpenSheet) => mayKeep() && !isSigned(before)

function buttons(sheet: OpenSheet) {
  const { kind, before, dialog } = sheet
  // Someone who may not edit gets plain printing, without a save.
  const unsaved = dialog.changed && mayEdit(sheet)
  async function print() {
    // Printing goes by the id of the stored sheet, so edits are stored first; if that fails,
    // nothing is printed.
    if (unsaved && !(await storeSheet(sheet, true))) return
    // Read from `sheet` again, because the constant `before` is still undefined for a sheet that
    // was first stored just now.
    if (sheet.before) await (kind === 'yhk' ? printCAR : printFix)(sheet.before.id)
  }
  return html`${
    before || unsaved
      ? busyButton(unsaved ? '🖨 Lưu và in' : '🖨 In', print, { look: 'btn btn-outline-secondary' })
      : nothing
  }
  ${mayEdit(sheet) ? busyButton('💾 Lưu', () => storeSheet(sheet, false)) : nothing}`
}

// ---- where a sheet comes from

function sourceFields({ kind, row }: OpenSheet, disabled: boolean) {
  const prefix = prefixes[kind]
  const rounds = audits.rows.filter(({ deleted }) => !deleted)
  // Rounds and other sources share one select, so the value carries its sort: `dot:` with a
  // round's id, or `src:` with a source key. `chooseRound` takes it apart.
  const chosen = row.auditRoundId ? `dot:${row.auditRoundId}` : `src:${row.source || 'other'}`
  const options = rounds.map((one) => ({ value: `dot:${one.id}`, label: auditName(one) }))
  // A round that is deleted or not loaded is still offered on the sheet that names it; otherwise
  // the select would have no option for the stored choice.
  if (row.auditRoundId && !rounds.some(({ id }) => id === row.auditRoundId))
    options.push({ value: chosen, label: `${CAR_NGUON[row.source!] ?? 'Đợt đánh giá'} (chưa tải được đợt)` })
  // A stored source outside the usual list is added, and the set drops it if it is there already.
  // With a round chosen, the source says only which kind of audit it was, so 'other' is added
  // instead.
  const byHand = [...new Set([...CAR_NGUON_TAY, row.auditRoundId ? 'other' : row.source || 'other'])]
  return html`<div class="row g-3 mt-0">
    ${selectField(
      `${prefix}Nguon`,
      'Nguồn',
      html`${options.length ? choiceGroup('Từ đợt đánh giá', options, chosen) : nothing}
      ${choiceGroup(
        'Nguồn khác',
        byHand.map((key) => ({ value: `src:${key}`, label: CAR_NGUON[key] ?? key })),
        chosen,
      )}`,
      chooseRound,
      { look: 'col-md-6', disabled },
    )}
    <div class="col-md-6">
      <label class="form-label" for="${prefix}PhatHien">Phát hiện của đợt</label>
      ${findingChoice(kind, row, disabled)}
    </div>
  </div>`
}

function findingChoice(kind: CorrectionKind, row: CorrectiveAction, disabled: boolean) {
  const round = roundOf(row)
  // Taken from the stored sheet, not from the edited row: the finding it already answers stays
  // known as its own while another is being tried.
  const own = open?.before && findingOfSheet(round, open.before)?.id
  const { ofKind, open: free } = openFindings(round, kind, corrections.rows, own)
  const levels = kind === 'yhk' ? 'NC loại 1 / loại 2' : 'khuyến nghị'
  // Shown when there is nothing to choose, with the reason: no round, all findings of this level
  // already have sheets, or the round has none of this level.
  const none = !round
    ? '— chọn đợt đánh giá để lấy phát hiện —'
    : ofKind.length
      ? `— cả ${ofKind.length} phát hiện ${levels} của đợt đều đã lập phiếu —`
      : `— đợt này không có phát hiện mức ${levels} —`
  const offered = free.map(({ id, ma, mucDo, dieuKhoan }) => ({
    value: id,
    label: [ma, findingLevel(mucDo).nhan, dieuKhoan].filter(Boolean).join(' · '),
  }))
  return html`<select
    class="form-select"
    id="${prefixes[kind]}PhatHien"
    ?disabled=${disabled || !free.length}
    @change=${({ target }: Event) => chooseFinding((target as HTMLSelectElement).value)}
  >
    ${choices(offered, row.findingId ?? '', free.length ? '— tự nhập —' : none)}
  </select>`
}

/**
 * Edits of fields, round and finding all pass here: marking the dialog as changed is what turns
 * "print" into "save and print". Attachments do not, as they are stored at once.
 */
function change(fields: Partial<CorrectiveAction>) {
  if (!open) return
  Object.assign(open.row, fields)
  open.dialog.changed = true
  redraw()
}

/** A round brings a number of its year and its lead auditor along; both go again with a round that was chosen by mistake. */
function chooseRound(choice: string) {
  if (!open) return
  const { kind, row, before } = open
  // `dot:abc` gives 'dot' and 'abc'. A choice of neither form leaves the key empty, and the source
  // becomes 'other' below.
  const [, from, key = ''] = /^(dot|src):(.*)$/.exec(choice) ?? []
  const round = from === 'dot' ? audits.byId(key) : undefined
  const former = audits.byId(row.auditRoundId)
  // The lead's name is dropped only if it is that of the round being left; a name typed by hand
  // outlasts the change.
  const lead = former && row.truongNhomCGDG === leadOf(former) ? '' : row.truongNhomCGDG
  let { carCode } = row
  // The complaint, or the nonconforming work, for which it was raised names it by its number.
  const isNamed = !!before?.sourceId && ['khieunai', 'kph'].includes(before.source ?? '')
  // Remembered as the offered number, so that leaving the round can take it back.
  if (round && !isNamed) carCode = open.proposed = nextCorrectionNumber(kind, +round.nam)
  else if (former && carCode === open.proposed) {
    // Only an offered number that nobody has altered is replaced: a stored sheet returns to its
    // own number, a new one is offered the next.
    carCode = before?.carCode || nextCorrectionNumber(kind)
    open.proposed = before ? undefined : carCode
  }
  // The finding is cleared with every change of source, because its id belongs to the former
  // round. For a request the lead's name that was kept comes before that of the new round.
  change({
    auditRoundId: round?.id ?? '',
    source: round ? (auditKind(round) === 'benngoai' ? 'audit_ext' : 'audit_int') : key || 'other',
    findingId: '',
    carCode,
    ...(kind === 'yhk' && { truongNhomCGDG: lead || (round ? leadOf(round) : '') }),
  })
}

/**
 * Copies the finding into the sheet, where the texts can still be edited. Choosing none clears
 * only the link and leaves the texts. A finding without a department takes the scope of the round.
 */
function chooseFinding(findingId: string) {
  if (!open) return
  const round = roundOf(open.row)
  const finding = round?.phatHien.find(({ id }) => id === findingId)
  change({
    findingId,
    ...(finding && {
      findingCode: finding.ma,
      boPhan: finding.boPhan || round?.phamVi || '',
      issueDescription: finding.moTa,
      ...(open.kind === 'yhk' && { clause: finding.dieuKhoan }),
    }),
  })
}

// ---- the dialogs

const statuses = Object.entries(CAR_TRANGTHAI).map(([value, [label]]) => ({ value, label }))

function body(sheet: OpenSheet) {
  const { kind, row } = sheet
  const may = mayEdit(sheet)
  const prefix = prefixes[kind]
  // What the register's form needs to work on this sheet: values are read from `row`, and each
  // input goes back through `change`.
  const owner = {
    row,
    may: () => may,
    dat: (field: string, value: unknown) => change({ [field]: value }),
    options: { pane: prefix, holds: CORRECTIONS_FIELDS },
  }
  // Ids are joined from the prefix and the short name: 'Code' becomes `carCode` on a request and
  // `fixCode` on a repair. `more` is spread last, so it can override the quarter width.
  const fields = (...all: readonly (readonly [id: string, name: string, label: string, more?: Partial<Field>])[]) =>
    registerFields(
      owner,
      all.map(([id, name, label, more]) => ({ id: prefix + id, name, label, width: 'quarter' as const, ...more })),
    )
  const day = { kind: 'date' } as const
  const area = { kind: 'area', width: 'full' } as const
  const person = { suggest: peopleNames() }
  const heading = (text: string) => html`<h3 class="h6 mt-4">${text}</h3>`
  // Kept apart from `may`: someone without the right to edit also finds the fields closed, but the
  // notice is for signed sheets only.
  const locked = isSigned(sheet.before)
  const head = html`<div class="alert alert-warning" id="${prefix}KhoaCanh" role="status" ?hidden=${!locked}>
    🔒 Phiếu đã có bản ký nên không sửa được. Muốn sửa thì xóa bản ký ở cuối phiếu.
  </div>`
  if (kind === 'suachua')
    return html`${head}
    ${fields(
      ['Code', 'carCode', 'Số phiếu', { required: true }],
      ['Date', 'createdDate', 'Ngày lập', day],
      ['BoPhan', 'boPhan', 'Đơn vị được đánh giá', { width: 'half' }],
    )}
    ${sourceFields(sheet, !may)} ${heading('Nội dung')}
    ${fields(
      ['FindingCode', 'findingCode', 'Mã phát hiện'],
      ['Issue', 'issueDescription', 'Vấn đề cần sửa chữa, cải tiến', area],
      ['BienPhap', 'bienPhap', 'Biện pháp khắc phục, phân công thực hiện', area],
      ['KetQua', 'ketQuaThucHien', 'Kết quả thực hiện', area],
      ['NguoiThucHien', 'nguoiThucHien', 'Người thực hiện', person],
      ['NgayHT', 'ngayHoanThanh', 'Ngày hoàn thành', day],
      ['XacNhan', 'xacNhanTruongDonVi', 'Xác nhận của trưởng đơn vị', person],
      ['Status', 'status', 'Tình trạng', { options: statuses }],
      ['Note', 'evidence', 'Ghi chú', area],
    )}
    ${signedCopies(sheet)}`
  return html`${head}
    ${fields(
      ['Code', 'carCode', 'Số phiếu', { required: true }],
      ['LanMo', 'lanMoPhieu', 'Lần mở phiếu'],
      ['Date', 'createdDate', 'Ngày lập', day],
      ['BoPhan', 'boPhan', 'Bộ phận'],
    )}
    ${sourceFields(sheet, !may)}
    <div class="mt-3">
      ${fields(
        ['FindingCode', 'findingCode', 'Mã phát hiện'],
        ['Clause', 'clause', 'Điều khoản'],
        [
          'Indicator',
          'indicator',
          'Chỉ tiêu',
          {
            width: 'half',
            options: [
              { value: '', label: '— không gắn chỉ tiêu —' },
              ...INDICATORS.map(({ key }) => ({ value: key, label: indicatorLabel(key) })),
            ],
          },
        ],
      )}
    </div>
    ${heading('1. Vấn đề cần khắc phục')}
    ${fields(
      ['Issue', 'issueDescription', 'Mô tả', area],
      ['NgayNeu', 'ngayNeu', 'Ngày nêu', day],
      ['TruongBP', 'truongBoPhan', 'Trưởng bộ phận', person],
      ['TruongCGDG', 'truongNhomCGDG', 'Trưởng nhóm chuyên gia đánh giá', { width: 'half' }],
    )}
    ${heading('2. Phân tích nguyên nhân')}
    ${fields(
      ['RootCause', 'rootCauseAnalysis', 'Nguyên nhân', area],
      ['NguoiPhanTich', 'nguoiPhanTich', 'Người phân tích', person],
      ['NgayPhanTich', 'ngayPhanTich', 'Ngày phân tích', day],
    )}
    ${heading('3. Biện pháp khắc phục và phân công')}
    ${fields(
      ['BienPhap', 'bienPhap', 'Biện pháp', area],
      ['PhanCong', 'phanCong', 'Phân công', area],
      ['NguoiThucHien', 'nguoiThucHien', 'Người thực hiện', person],
      ['ThoiGianHT', 'thoiGianHoanThanh', 'Hạn hoàn thành', day],
      ['DaiDienLD', 'daiDienLanhDao', 'Đại diện lãnh đạo phê duyệt', person],
      ['NgayPheDuyet', 'ngayPheDuyet', 'Ngày phê duyệt', day],
    )}
    ${heading('4. Theo dõi')}
    ${fields(
      ['Status', 'status', 'Tình trạng', { options: statuses }],
      ['BoaDate', 'ngayHoanThanh', 'Ngày hoàn thành', day],
      ['BoaResponse', 'boaResponseDate', 'Ngày tổ chức công nhận trả lời', { ...day, width: 'half' }],
      ['Evidence', 'evidence', 'Bằng chứng hoàn thành', area],
    )}
    <div class="mt-2" id="carTepList">
      ${row.tepBangChung?.length ? nothing : html`<div class="text-secondary mb-1">chưa có tệp nào</div>`}
      ${attachments({ ...files(sheet, 'tepBangChung', may), label: '📎 Thêm tệp bằng chứng', added: 'Đã tải tệp lên' })}
    </div>
    ${signedCopies(sheet)}`
}

/**
 * The right asked here is `mayKeep`, not `mayEdit`: on a locked sheet the signed copy must still
 * be removable, as that is the only way to unlock it.
 */
function signedCopies(sheet: OpenSheet) {
  const prefix = prefixes[sheet.kind]
  const { tepDaKy = [] } = sheet.row
  return html`<section class="mt-4" id="${prefix}KyBox">
    <h3 class="h6">Bản đã ký</h3>
    <p class="form-text mt-0">Tải bản scan có chữ ký lên là phiếu <b>khóa lại, không sửa được nữa</b>.</p>
    <div id="${prefix}KyList">
      ${tepDaKy.length ? nothing : html`<div class="text-success mb-1">chưa có — phiếu đang mở để sửa</div>`}
      ${attachments({
        ...files(sheet, 'tepDaKy', mayKeep()),
        prefix: 'ky_',
        icon: '🔏',
        label: '🔏 Tải bản đã ký',
        removes: 'Xóa bản ký để mở khóa phiếu',
        removing: 'Xóa bản đã ký để mở khóa phiếu? Bản scan chữ ký sẽ bị xóa khỏi hồ sơ.',
        added: 'Đã tải bản ký — phiếu đã khóa',
      })}
    </div>
  </section>`
}

/**
 * Connects a list of files in the row to the attachments control. Without the right to change,
 * `add` and `remove` are left out and the files can only be viewed.
 */
function files(sheet: OpenSheet, field: 'tepBangChung' | 'tepDaKy', may: boolean) {
  const { row } = sheet
  // Hides the outer `change`: a list of files is stored immediately, without waiting for the save
  // button. If storing fails, the former list is put back and the error tells the control that the
  // file was not kept.
  async function change(next: (list: Attachment[]) => Attachment[]) {
    // An upload can outlast its dialog; by then another sheet, or none, may be open.
    if (open !== sheet) throw new Error('phiếu đã đóng trước khi tệp được lưu')
    const before = row[field] ?? []
    row[field] = next(before)
    if (await storeSheet(sheet, true)) return
    row[field] = before
    throw new Error('phiếu chưa lưu được')
  }
  return {
    files: row[field],
    // The folder is named after the sheet's id, so a new sheet is stored before its first file. An
    // empty name means that this failed.
    folder: async () => (sheet.before || (await storeSheet(sheet, true)) ? `hdkpRecords/${sheet.before!.id}` : ''),
    ...(may && {
      add: (file: Attachment) => change((list) => [...list, { ...file, nguoi: me.name }]),
      async remove(file: Attachment) {
        // Compares the objects themselves, so `file` has to be the very entry of the list, not a
        // copy.
        await change((list) => list.filter((one) => one !== file))
        // The sheet opens again only when its last signed copy is gone.
        if (field === 'tepDaKy' && !row.tepDaKy?.length) showToast('Đã mở khóa phiếu', 'info')
      },
    }),
  }
}

/**
 * False when no sheet is open, otherwise what storing answers.
 */
const saveCAR = async (silent = false) => !!open && storeSheet(open, silent)

const operations = {
  openCAR,
  openFix,
  closeCAR,
  closeFix: closeCAR,
  saveCAR,
  // Takes no argument, so whatever a caller passes cannot make the save silent.
  saveFix: () => saveCAR(),
  printCAR,
  printFix,
}
offerAssurance(operations)
/**
 * Derived from the object, so an operation added above is also typed on `Assurance` through the
 * merged interface.
 */
type Operations = typeof operations
declare module './assurance-module' {
  interface Assurance extends Operations {}
}
