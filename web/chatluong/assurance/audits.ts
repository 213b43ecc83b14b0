// Audit rounds: their papers, what was found, and the corrective actions that are raised for it. A signed copy locks a round.
import { html, nothing } from 'lit-html'
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { type AuditRound, type Finding, AUDIT_ROUNDS_FIELDS } from '#records/laboratory-assurance'
import {
  withFindingIds,
  auditPeriod,
  nextFindingCode,
  atLevel,
  AUDIT_KINDS,
  auditName,
  auditTitle,
  isClosed,
  isDoubleAudit,
  auditKind,
  LEVELS,
  mayRaise,
  nextAudit,
  roundLabel,
  sheetKind,
  sheetOf,
} from '#chatluong/assurance/core/audits-rules'
import { isPending } from '#chatluong/assurance/core/corrections-rules'
import { knowPeople, personName } from '#chatluong/frame/organisation'
import { labRegister, type Register } from '#chatluong/register-frame/register-frame'
import { registerList } from '#chatluong/register-frame/register-list'
import { today, thisYear } from '#utils/dates'
import { newCode } from '#utils/codes'
import { auditDetail } from './audit-form'
import { printRound } from './audit-print'
import { audits, corrections } from './assurance-books'
import { addCorrection, nextCorrectionNumber, changeCorrection } from './corrections'
import { offerAssurance } from './assurance-module'

export const auditRegister: Register<AuditRound> = labRegister<AuditRound>({
  book: audits,
  pane: 'adPane',
  holds: AUDIT_ROUNDS_FIELDS,
  rights: ['canInput', 'canApprove', 'canManageHR'],
  refusal: 'Không đủ quyền',
  create() {
    const nam = thisYear()
    return {
      nam,
      dot: nextAudit(audits.rows, { nam }),
      loai: 'noibo',
      tenDot: '',
      hinhThuc: 'dinhky',
      tuNgay: '',
      denNgay: '',
      toChuc: '',
      truongDoan: '',
      thanhVien: '',
      phamVi: '',
      phatHien: [],
      ghiChu: '',
      createdBy: me.name,
    }
  },
  wholeNumbers: ['nam', 'dot'],
  // A new year gives the number anew: with round 1 in 2025, a new round moved from there to an
  // empty 2026 becomes 1 instead of 2.
  ofYear: (round) => ({ dot: nextAudit(audits.rows, round) }),
  approvals: ['tepBanKy'], // the signed copy locks the round
  // Returns the reason for a refusal, or undefined. On the way it fills in links: a finding
  // without carId takes the id of the sheet that already names it, as happens when a sheet was
  // stored but the round after it was not. updatedBy is set last, for a round that has passed.
  check(round) {
    if (!round.nam || !round.dot) return 'Nhập năm và đợt'
    for (const finding of round.phatHien) {
      const sheet = finding.carId ? undefined : sheetOf(round.id, finding, corrections.rows)
      if (sheet) finding.carId = sheet.id
    }
    if (auditKind(round) === 'benngoai' && !round.tenDot.trim()) return 'Nhập tên đợt đánh giá'
    if (isDoubleAudit(audits.rows, round))
      return `Đã có hồ sơ đánh giá ${AUDIT_KINDS[auditKind(round)].label} — ${roundLabel(round)}/${round.nam}`
    round.updatedBy = me.name
    return undefined
  },
  saved: () => 'Đã lưu hồ sơ đợt đánh giá',
  deletion: (round) => ({ title: 'Xóa đợt', message: auditName(round) }),
  closed: isClosed,
  staysOpen: true,
  list,
  // Reaches operations inside a function because that constant is declared at the end of the
  // module; read at once, it would not be initialised yet.
  detail: (round) => auditDetail(auditRegister, round, operations),
})

/** Audits and corrective actions. */
export const mayKeep = () => auditRegister.may()
/**
 * Asked before each change of a field or finding. Raising a sheet asks only for the right, and
 * leaves the rest to mayRaise().
 */
const mayEdit = () => auditRegister.may() && !!auditRegister.row && !isClosed(auditRegister.row)

/** Who led it: the outside body, or a colleague. */
export const leadOf = (round: AuditRound) =>
  (auditKind(round) === 'benngoai' ? round.toChuc : personName(round.truongDoan)) || ''

function list() {
  const rows = audits.rows.filter(
    (round) => !round.deleted && (!auditRegister.filter || auditKind(round) === auditRegister.filter),
  )
  return registerList(auditRegister, {
    title: 'Các đợt đánh giá',
    notice: 'ISO/IEC 17025 §8.8 — đánh giá nội bộ theo kế hoạch năm, và các đợt do tổ chức bên ngoài đánh giá.',
    kinds: Object.entries(AUDIT_KINDS).map(([key, { label }]) => [key, label] as const),
    rows,
    add: 'Đợt mới',
    empty: 'Chưa có đợt đánh giá nào',
    columns: [
      { label: 'Đợt', show: auditTitle },
      { label: 'Hình thức', show: formOf },
      { label: 'Thời gian', show: auditPeriod },
      { label: 'Trưởng đoàn / tổ chức', show: leadOf, wrap: true },
      { label: 'Phát hiện', show: found, wrap: true },
      {
        label: 'Hồ sơ',
        show: (round) =>
          isClosed(round) ? html`<span class="k-st ok">🔏 Đã ký</span>` : html`<span class="k-st info">Đang mở</span>`,
      },
    ],
  })
}

const formOf = (round: AuditRound) => AUDIT_KINDS[auditKind(round)].forms.find(([key]) => key === round.hinhThuc)?.[1]

/**
 * Shows the findings per level without the zeros, then those without a sheet, then the sheets
 * still pending. Two findings, one of them with a pending sheet, give 1 without and 1 pending; a
 * sheet that is done adds to neither.
 */
function found({ id, phatHien }: AuditRound) {
  if (!phatHien?.length) return '—'
  const sheets = phatHien.map((one) => sheetOf(id, one, corrections.rows))
  const without = sheets.filter((one) => !one).length
  const pending = sheets.filter((one) => one && isPending(one)).length
  const counts = LEVELS.map(({ key, nhan }) => [phatHien.filter(({ mucDo }) => mucDo === key).length, nhan] as const)
  return html`${counts
    .filter(([count]) => count)
    .map(([count, label]) => `${count} ${label}`)
    .join(' · ')}
  ${without ? html`<div class="text-danger">${without} chưa lập phiếu</div>` : nothing}
  ${pending ? html`<div class="text-secondary">${pending} phiếu chưa xong</div>` : nothing}`
}

export const renderAuditTab = () => auditRegister.render()

// ---- the open round

function openAudit(id?: string) {
  const round = audits.byId(id)
  if (id && !round) return showToast('Không tìm thấy đợt', 'error')
  // Done before the form opens, as row keys, removal and sheets go by the ids of findings. Called
  // without an id, openAudit() starts a new round.
  if (round) withFindingIds(round)
  auditRegister.mo(id)
}
const closeAudit = () => auditRegister.dong()

/**
 * False means the round was not saved, and callers stop there. The sheets are renewed after the
 * round, so they do not get a code that the round failed to store.
 */
async function saveAudit(silent = false) {
  if (!(await auditRegister.luu(silent))) return false
  await renewCodesOnSheets()
  return true
}

/** Sheets print the code of their finding. */
async function renewCodesOnSheets() {
  const round = auditRegister.row
  let changed = false
  // Looks for sheets whose code or finding id differs from the round: after NC1-01 is renamed
  // NC1-07, the sheet takes NC1-07. An empty code is passed over, so a sheet keeps its last one.
  // Each sheet has its own try, so one failure holds up neither the others nor the save.
  for (const { id, ma, ...finding } of round?.phatHien ?? []) {
    const sheet = ma && sheetOf(auditRegister.open, { id, ma, ...finding }, corrections.rows)
    if (!sheet || (sheet.findingCode === ma && sheet.findingId === id)) continue
    try {
      await changeCorrection(sheet.id, { findingCode: ma, findingId: id })
      changed = true
    } catch (error) {
      console.warn('Mã phát hiện trên phiếu:', (error as Error).message) // the next save tries again
    }
  }
  if (changed) showToast('Đã cập nhật mã phát hiện trên phiếu đã lập', 'info')
}

function setField(field: string, value: unknown) {
  const round = auditRegister.row
  if (!round || !mayEdit()) return redraw()
  auditRegister.dat(field, value)
  if (field !== 'loai') return
  // auditKind() sees the new kind here, since dat has run. Papers that the new kind does not list
  // keep their files on the round and are only not shown. The Set names a label once even if
  // several kinds list the paper.
  const { forms, documents } = AUDIT_KINDS[auditKind(round)]
  const shown = documents.map(([, name]) => name)
  const all = Object.values(AUDIT_KINDS).flatMap((kind) => kind.documents)
  const hidden = new Set(
    all.filter(([, name]) => round[name]?.length && !shown.includes(name)).map(([, , label]) => label),
  )
  if (hidden.size)
    showToast(
      `Đổi loại đợt: ${[...hidden].join(', ')} không thuộc bộ hồ sơ mới nên sẽ ẩn đi (tệp vẫn còn, đổi lại loại cũ là thấy).`,
      'warning',
    )
  // The form must be one that the new kind offers, otherwise its first is taken. A round that was
  // never saved is numbered again for its new kind; a stored one keeps its number.
  if (!forms.some(([key]) => key === round.hinhThuc)) round.hinhThuc = forms[0]?.[0] ?? ''
  if (!auditRegister.open) round.dot = nextAudit(audits.rows, round)
  redraw()
}

// ---- findings

function addFinding() {
  const round = auditRegister.row
  if (!round || !mayEdit()) return
  // A new finding takes the level of the last one, or 'kn' in an empty list.
  const mucDo = round.phatHien.at(-1)?.mucDo ?? 'kn'
  const ma = nextFindingCode(round.phatHien, mucDo)
  auditRegister.dat('phatHien', [...round.phatHien, { id: newCode(), ma, mucDo, dieuKhoan: '', boPhan: '', moTa: '' }])
}

function setFinding(at: number, field: keyof Finding, value: string) {
  const { phatHien = [] } = auditRegister.row ?? {}
  const finding = phatHien[at]
  if (!finding || !mayEdit()) return redraw()
  // The sheet is looked up before the change, because atLevel() renumbers a finding without carId:
  // NC1-01 with a sheet keeps its code at 'kn', without one it would get a KN code. Other fields
  // are taken as typed.
  const carId = sheetOf(auditRegister.open, finding, corrections.rows)?.id
  const known = carId ? { ...finding, carId } : finding
  const next = field === 'mucDo' ? atLevel(phatHien, known, value) : { ...known, [field]: value }
  auditRegister.dat(
    'phatHien',
    phatHien.map((one) => (one === finding ? next : one)),
  )
}

async function removeFinding(at: number) {
  const round = auditRegister.row
  const finding = round?.phatHien[at]
  if (!round || !finding || !mayEdit()) return
  if (sheetOf(round.id, finding, corrections.rows))
    return showToast('Phát hiện này đã lập HĐKP, không xóa được', 'warning')
  if (!(await ask({ title: `Bỏ phát hiện ${finding.ma} khỏi đợt?`, yes: 'Bỏ phát hiện', danger: true }))) return
  // While the question stood open, another round may have been opened or the list changed. So the
  // row is compared, and the finding is taken out by id and not by its place.
  if (auditRegister.row === round)
    auditRegister.dat(
      'phatHien',
      round.phatHien.filter(({ id }) => id !== finding.id),
    )
}

/** A sheet of the kind that the finding's level calls for. */
async function raiseCorrection(at: number) {
  const round = auditRegister.row
  const { id: findingId } = round?.phatHien[at] ?? {}
  // Looked up by id each time, because edits put new objects in the list and an old reference
  // would miss them.
  const finding = () => round?.phatHien.find(({ id }) => id === findingId)
  const { ma, dieuKhoan, boPhan, moTa } = finding() ?? {}
  if (!round || !findingId || !auditRegister.may()) return
  if (!mayRaise(round, finding()!))
    return showToast('Đợt đã có giấy chứng nhận — không lập thêm phiếu YHK cho đợt này', 'warning')
  // A sheet names a finding that is stored.
  if (!isClosed(round) && !(await saveAudit(true))) return
  const loaiPhieu = sheetKind(finding()!)
  let carCode: string
  try {
    // The order is: save the round, add the sheet, write its id to the finding, save again. If the
    // last save fails, the sheet still names the finding by auditRoundId and findingId, and
    // check() makes up the link at a later save. The number counts in the year of the audit, not
    // of today: HĐKP-2025-001 for a round of 2025.
    const sheet = await addCorrection({
      loaiPhieu,
      carCode: nextCorrectionNumber(loaiPhieu, +round.nam),
      lanMoPhieu: '1',
      createdDate: today(),
      ngayNeu: today(),
      boPhan: boPhan ?? '',
      source: auditKind(round) === 'benngoai' ? 'audit_ext' : 'audit_int',
      sourceId: round.id!,
      auditRoundId: round.id!,
      findingId,
      findingCode: ma ?? '',
      clause: dieuKhoan ?? '',
      indicator: '',
      truongNhomCGDG: leadOf(round),
      issueDescription: moTa ?? '',
    })
    carCode = sheet.carCode
    round.phatHien = round.phatHien.map((one) => (one.id === findingId ? { ...one, carId: sheet.id } : one))
  } catch (error) {
    return showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
  if (await saveAudit(true)) showToast(`Đã lập ${carCode}`, 'success')
}

async function printAudit() {
  // Prints from fresh rows, then looks again, as the form may have been closed while they loaded.
  // knowPeople() runs before leadOf(), which needs the leader's name at once.
  await Promise.all([auditRegister.renew(), corrections.load()])
  if (!auditRegister.row) return
  await knowPeople(auditRegister.row.truongDoan)
  printRound(auditRegister.row, leadOf(auditRegister.row))
}

const operations = {
  renderAuditTab,
  openAudit,
  closeAudit,
  saveAudit,
  printAudit,
  _adSet: setField,
  _adThemPH: addFinding,
  _adSetPH: setFinding,
  _adXoaPH: removeFinding,
  _adTaoHDKP: raiseCorrection,
}
offerAssurance(operations)
type Operations = typeof operations
/**
 * Merging the interface gives QlclAssurance the types of these functions, so one added to
 * operations is offered and typed in one step.
 */
declare module './assurance-module' {
  interface Assurance extends Operations {}
}
