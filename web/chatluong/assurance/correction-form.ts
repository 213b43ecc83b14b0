// The two sheets in which corrective actions are written: a request in its three blocks, and a repair. A sheet names the
// audit finding for which it was raised, and the finding names it; a signed copy locks it.
import { html, nothing } from 'lit-html'
import { choiceGroup, choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { selectField } from '#components/select-field'
import { showToast } from '#components/toast'
import type { Attachment } from '#records/attachments'
import { type CorrectionKind, type CorrectiveAction, CORRECTIONS_HELD } from '#records/corrective-actions'
import { AUDIT_ROUNDS, type AuditRound } from '#records/laboratory-assurance'
import { attachments } from '#chatluong/frame/attachments'
import { INDICATORS, indicatorLabel } from '#chatluong/assurance/core/assured'
import {
  _adBuId,
  _adMucDo,
  _carTimPhatHien,
  auditName,
  kindOf,
  linked,
  openFindings,
} from '#chatluong/assurance/core/audits-rules'
import {
  _carLoai,
  CAR_LOAI,
  CAR_NGUON,
  CAR_NGUON_TAY,
  CAR_TRANGTHAI,
  isLocked,
  isPending,
} from '#chatluong/assurance/core/corrections-rules'
import { presentPeople } from '#chatluong/frame/organisation'
import { copyOf } from '#chatluong/register-frame/register-book'
import { type Field, registerFields } from '#chatluong/register-frame/register-form'
import { db, doc, runTransaction } from '#utils/db'
import { today } from '#utils/dates'
import { saySame } from '#utils/merge'
import { modules } from '#utils/modules'
import { leadOf, mayKeep, register as auditRegister } from './audits'
import { audits, corrections } from './assurance-books'
import { printCAR, printFix } from './correction-print'
import { _carSoMoi, freeNumber, withOwnNumber } from './corrections'
import { offer } from './assurance-module'

interface Open {
  kind: CorrectionKind
  /** What the dialog holds; of the stored sheet only these fields are written. */
  row: CorrectiveAction
  /** The sheet as it was opened or last saved. */
  before?: CorrectiveAction & { id: string }
  /** The number that was proposed: at the first save another sheet may have got it. */
  proposed?: string
  dialog: Dialog
}
let open: Open | undefined

/** Element ids of the controls begin with it. */
const prefixes = { yhk: 'car', suachua: 'fix' } as const

const common = { carCode: '', createdDate: '', boPhan: '', source: 'other', auditRoundId: '', findingId: '' }
const texts = {
  yhk: `findingCode clause indicator issueDescription ngayNeu truongBoPhan truongNhomCGDG rootCauseAnalysis nguoiPhanTich
    ngayPhanTich bienPhap phanCong nguoiThucHien thoiGianHoanThanh daiDienLanhDao ngayPheDuyet ngayHoanThanh
    boaResponseDate evidence`,
  suachua: `findingCode issueDescription bienPhap ketQuaThucHien nguoiThucHien ngayHoanThanh xacNhanTruongDonVi evidence`,
}

function filled(kind: CorrectionKind, sheet: CorrectiveAction | undefined): CorrectiveAction {
  const blank: CorrectiveAction = {
    ...common,
    ...Object.fromEntries(texts[kind].split(/\s+/).map((field) => [field, ''])),
    loaiPhieu: kind,
    status: 'open',
    tepDaKy: [],
    ...(kind === 'yhk' && { lanMoPhieu: '1', tepBangChung: [] }),
  }
  if (!sheet) {
    const day = today()
    return { ...blank, carCode: _carSoMoi(kind), createdDate: day, ...(kind === 'yhk' && { ngayNeu: day }) }
  }
  const own = Object.entries(blank).map(([field, value]) => [field, sheet[field as keyof CorrectiveAction] ?? value])
  const row = copyOf(Object.fromEntries(own) as CorrectiveAction)
  row.bienPhap ||= sheet.actionsText ?? ''
  row.ngayHoanThanh ||= sheet.boaReportDate ?? ''
  if (kind === 'yhk') row.ngayNeu ||= sheet.createdDate || today()
  const finding = _carTimPhatHien(roundOf(sheet), sheet)
  if (finding) Object.assign(row, { findingId: finding.id, findingCode: finding.ma })
  return row
}

const roundOf = ({ auditRoundId }: CorrectiveAction) => {
  const round = audits.byId(auditRoundId)
  return round && _adBuId(round)
}

function openSheet(asked: CorrectionKind, id?: string) {
  const sheet = corrections.byId(id)
  if (id && !sheet) return showToast('Không tìm thấy phiếu', 'error')
  if (!id && !mayKeep()) return showToast('Không đủ quyền', 'error')
  open?.dialog.close()
  const kind = sheet ? _carLoai(sheet) : asked
  const row = filled(kind, sheet)
  openDialog({
    id: kind === 'yhk' ? 'qaCARModal' : 'qaFixModal',
    size: 'xl',
    title: CAR_LOAI[kind].label,
    body(dialog) {
      open ??= { kind, row, dialog, ...(sheet ? { before: copyOf(sheet) } : { proposed: row.carCode }) }
      return body(open)
    },
    cancel: 'Đóng',
    buttons: () => open && buttons(open),
    closed: () => (open = undefined),
  })
}
export const openCAR = (id?: string) => openSheet('yhk', id)
export const openFix = (id?: string) => openSheet('suachua', id)
const closeCAR = () => open?.dialog.close()

const mayEdit = ({ before }: Open) => mayKeep() && !isLocked(before)

function buttons(sheet: Open) {
  const { kind, before, dialog } = sheet
  const unsaved = dialog.changed && mayEdit(sheet)
  async function print() {
    if (unsaved && !(await store(sheet, true))) return
    if (sheet.before) await (kind === 'yhk' ? printCAR : printFix)(sheet.before.id)
  }
  return html`${
    before || unsaved
      ? busyButton(unsaved ? '🖨 Lưu và in' : '🖨 In', print, { look: 'btn btn-outline-secondary' })
      : nothing
  }
  ${mayEdit(sheet) ? busyButton('💾 Lưu', () => store(sheet, false)) : nothing}`
}

// ---- where a sheet comes from

function sourceFields({ kind, row }: Open, disabled: boolean) {
  const prefix = prefixes[kind]
  const rounds = audits.rows.filter(({ deleted }) => !deleted)
  const chosen = row.auditRoundId ? `dot:${row.auditRoundId}` : `src:${row.source || 'other'}`
  const options = rounds.map((one) => ({ value: `dot:${one.id}`, label: auditName(one) }))
  if (row.auditRoundId && !rounds.some(({ id }) => id === row.auditRoundId))
    options.push({ value: chosen, label: `${CAR_NGUON[row.source!] ?? 'Đợt đánh giá'} (chưa tải được đợt)` })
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
      _carDoiDot,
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
  const own = open?.before && _carTimPhatHien(round, open.before)?.id
  const { ofKind, open: free } = openFindings(round, kind, corrections.rows, own)
  const levels = kind === 'yhk' ? 'NC loại 1 / loại 2' : 'khuyến nghị'
  const none = !round
    ? '— chọn đợt đánh giá để lấy phát hiện —'
    : ofKind.length
      ? `— cả ${ofKind.length} phát hiện ${levels} của đợt đều đã lập phiếu —`
      : `— đợt này không có phát hiện mức ${levels} —`
  const offered = free.map(({ id, ma, mucDo, dieuKhoan }) => ({
    value: id,
    label: [ma, _adMucDo(mucDo).nhan, dieuKhoan].filter(Boolean).join(' · '),
  }))
  return html`<select
    class="form-select"
    id="${prefixes[kind]}PhatHien"
    ?disabled=${disabled || !free.length}
    @change=${({ target }: Event) => _carChonPhatHien((target as HTMLSelectElement).value)}
  >
    ${choices(offered, row.findingId ?? '', free.length ? '— tự nhập —' : none)}
  </select>`
}

function change(fields: Partial<CorrectiveAction>) {
  if (!open) return
  Object.assign(open.row, fields)
  open.dialog.changed = true
  redraw()
}

function _carDoiDot(choice: string) {
  if (!open) return
  const { kind, row } = open
  const [, from, key = ''] = /^(dot|src):(.*)$/.exec(choice) ?? []
  const round = from === 'dot' ? audits.byId(key) : undefined
  if (round) open.proposed = _carSoMoi(kind, +round.nam)
  change(
    round
      ? {
          auditRoundId: round.id,
          source: kindOf(round) === 'benngoai' ? 'audit_ext' : 'audit_int',
          findingId: '',
          carCode: open.proposed,
          ...(kind === 'yhk' && { truongNhomCGDG: row.truongNhomCGDG || leadOf(round) }),
        }
      : { auditRoundId: '', source: key || 'other', findingId: '' },
  )
}

function _carChonPhatHien(findingId: string) {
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

const people = () => presentPeople().map(({ hoTen, name }) => hoTen || name || '')
const statuses = Object.entries(CAR_TRANGTHAI).map(([value, [label]]) => ({ value, label }))

function body(sheet: Open) {
  const { kind, row } = sheet
  const may = mayEdit(sheet)
  const prefix = prefixes[kind]
  const owner = {
    row,
    may: () => may,
    dat: (field: string, value: unknown) => change({ [field]: value }),
    options: { pane: prefix, holds: CORRECTIONS_HELD },
  }
  const fields = (...all: readonly (readonly [id: string, name: string, label: string, more?: Partial<Field>])[]) =>
    registerFields(
      owner,
      all.map(([id, name, label, more]) => ({ id: prefix + id, name, label, width: 'quarter' as const, ...more })),
    )
  const day = { kind: 'date' } as const
  const area = { kind: 'area', width: 'full' } as const
  const person = { suggest: people() }
  const heading = (text: string) => html`<h3 class="h6 mt-4">${text}</h3>`
  const locked = isLocked(sheet.before)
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

function signedCopies(sheet: Open) {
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

function files(sheet: Open, field: 'tepBangChung' | 'tepDaKy', may: boolean) {
  const { row } = sheet
  const { hoTen, name } = modules.currentUser ?? {}
  async function change(next: (list: Attachment[]) => Attachment[]) {
    if (open !== sheet) throw new Error('phiếu đã đóng trước khi tệp được lưu')
    const before = row[field] ?? []
    row[field] = next(before)
    if (await store(sheet, true)) return
    row[field] = before
    throw new Error('phiếu chưa lưu được')
  }
  return {
    files: row[field],
    folder: async () => (sheet.before || (await store(sheet, true)) ? `hdkpRecords/${sheet.before!.id}` : ''),
    ...(may && {
      add: (file: Attachment) => change((list) => [...list, { ...file, nguoi: hoTen || name || '' }]),
      async remove(file: Attachment) {
        await change((list) => list.filter((one) => one !== file))
        if (field === 'tepDaKy' && !row.tepDaKy?.length) showToast('Đã mở khóa phiếu', 'info')
      },
    }),
  }
}

// ---- storing

let turn: Promise<unknown> = Promise.resolve()
/** One save after the other: a second press finds the sheet stored, and nothing is added twice. */
function store(sheet: Open, silent: boolean): Promise<boolean> {
  const mine = turn.then(() => save(sheet, silent))
  turn = mine
  return mine
}

const trimmed = (row: CorrectiveAction) =>
  Object.fromEntries(
    Object.entries(row).map(([field, value]) => [field, typeof value === 'string' ? value.trim() : value]),
  ) as unknown as CorrectiveAction

/** What an auditor looks for on a request that is done. */
const lackingOf = ({ rootCauseAnalysis, bienPhap, actionsText, evidence, tepBangChung }: CorrectiveAction) =>
  [
    !rootCauseAnalysis && 'nguyên nhân',
    !bienPhap && !actionsText && 'biện pháp',
    !evidence && !tepBangChung?.length && 'bằng chứng hoàn thành',
  ]
    .filter(Boolean)
    .join(', ')

/** Who closes a sheet, or locks it with its signed copy, reads first what a colleague has written since it was opened. */
async function hasNews({ kind, row, before }: Open) {
  if (!before || !(await corrections.load())) return false
  const now = corrections.byId(before.id)
  if (!now) return false // the save says so
  const versions: object[] = [filled(kind, before), filled(kind, now), row]
  const [was, is, mine] = versions as [Values, Values, Values]
  const news = Object.keys(is).filter((field) => !isSame(is[field], was[field]) && isSame(mine[field], was[field]))
  for (const field of news) for (const shown of [row, before]) Object.assign(shown, copyOf({ [field]: is[field] }))
  return news.length > 0
}
type Values = Record<string, unknown>
const isSame = (one: unknown, other: unknown) => saySame({ one }, { one: other })

async function save(sheet: Open, silent: boolean) {
  const { kind, row, before, dialog } = sheet
  const written = trimmed(row)
  if (!written.carCode) {
    showToast('Nhập số phiếu', 'warning')
    return false
  }
  const locked = isLocked(before)
  const closes = !isPending(written) && (!before || isPending(before))
  const signs = isLocked(written) && !locked
  if ((closes || signs) && (await hasNews(sheet))) {
    redraw()
    showToast('Phiếu này vừa được sửa trên máy khác. Xem lại rồi bấm lần nữa.', 'warning')
    return false
  }
  const lacking = kind === 'yhk' && !silent && !locked && closes && lackingOf(written)
  if (lacking && !(await ask({ title: `Phiếu chưa có ${lacking}. Vẫn đóng phiếu?`, yes: 'Vẫn đóng', no: 'Xem lại' })))
    return false
  dialog.changed = false
  let note = ''
  try {
    const isProposed = written.carCode === sheet.proposed && !locked
    if (isProposed) written.carCode = await freeNumber({ ...written, id: before?.id })
    const change = locked ? { tepDaKy: row.tepDaKy ?? [] } : written
    const saved = await corrections.save({ ...before, ...change } as CorrectiveAction, before)
    const entry = isProposed && !before && saved.sent ? await withOwnNumber(saved.entry) : saved.entry
    if (isProposed && entry.carCode !== sheet.proposed) {
      row.carCode = entry.carCode
      note = ` với số ${entry.carCode}: ${sheet.proposed} đã có phiếu khác dùng`
    }
    sheet.before = copyOf(entry)
    sheet.proposed = undefined
  } catch (error) {
    dialog.changed = true
    await corrections.load()
    const closed = !locked && isLocked(corrections.byId(before?.id))
    const reason = closed ? 'phiếu đã được khóa bằng bản ký trên máy khác, mở lại phiếu để xem' : reasonOf(error)
    showToast(`Lỗi: ${reason}`, 'error')
    return false
  }
  if (!locked) await _carGanNguocVaoDot(sheet.before, before?.auditRoundId)
  redraw()
  if (silent) return true
  showToast(`Đã lưu ${CAR_LOAI[kind].label.toLowerCase()}${note}`)
  dialog.close()
  return true
}
const saveCAR = async (silent = false) => !!open && store(open, silent)

/** The finding names its sheet. What fails here is found again by the sheet's own fields. */
async function _carGanNguocVaoDot(sheet: CorrectiveAction & { id: string }, former?: string) {
  try {
    if (former && former !== sheet.auditRoundId) await link(former, sheet.id)
    const round = roundOf(sheet)
    const finding = _carTimPhatHien(round, sheet)
    if (round && finding && finding.carId !== sheet.id) await link(round.id, sheet.id, finding.id)
  } catch (error) {
    console.warn('Gắn phiếu vào phát hiện:', (error as Error).message)
  }
}

async function link(roundId: string, sheetId: string, findingId?: string) {
  const place = doc(db, AUDIT_ROUNDS, roundId)
  const found = await runTransaction(db, async (transaction) => {
    const stored = (await transaction.get(place)).data() as AuditRound | undefined
    if (!stored) return undefined
    const next = linked(stored.phatHien, sheetId, findingId)
    transaction.update(place, { phatHien: next })
    return next
  })
  const round = audits.byId(roundId)
  if (!found || !round) return
  round.phatHien = found
  const { row } = auditRegister
  if (row?.id === roundId) row.phatHien = linked(row.phatHien, sheetId, findingId)
}

const operations = {
  openCAR,
  openFix,
  closeCAR,
  closeFix: closeCAR,
  saveCAR,
  saveFix: () => saveCAR(),
  printCAR,
  printFix,
}
offer(operations)
type Operations = typeof operations
declare module './assurance-module' {
  interface Assurance extends Operations {}
}
