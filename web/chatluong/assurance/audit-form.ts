// The open audit round: its data, its papers, and the table of findings with the sheets that were raised for them.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { unlessTyped } from '#components/fields/unless-typed'
import type { Attachment } from '#records/attachments'
import type { AuditFiles, AuditRound, Finding } from '#records/laboratory-assurance'
import { attachments } from '#chatluong/frame/attachments'
import {
  findingLevel,
  AUDIT_KINDS,
  auditName,
  isClosed,
  isOldCode,
  auditKind,
  LEVELS,
  mayRaise,
  sheetKind,
  sheetOf,
  signedLabel,
} from '#chatluong/assurance/core/audits-rules'
import { correctionKind } from '#chatluong/assurance/core/corrections-rules'
import { personChoices } from '#chatluong/frame/organisation'
import { registerFields } from '#chatluong/register-frame/register-form'
import type { Register } from '#chatluong/register-frame/register-frame'
import { me } from '#utils/me'
import { corrections } from './assurance-books'
import { correctionState } from './corrections'

/**
 * What the form asks of the register; all it writes by itself are the papers. Findings are
 * addressed by their place in the list as drawn, from 0. saveAudit() gives false when the round
 * was not saved, and the uploads below depend on that answer.
 */
export interface AuditActions {
  saveAudit: (silent?: boolean) => Promise<boolean>
  printAudit: () => unknown
  _adSet: (field: string, value: unknown) => void
  _adThemPH: () => void
  _adSetPH: (at: number, field: keyof Finding, value: string) => void
  _adXoaPH: (at: number) => Promise<unknown>
  _adTaoHDKP: (at: number) => Promise<unknown>
}

const options = (all: readonly (readonly [string, string])[]) => all.map(([value, label]) => ({ value, label }))

/**
 * The kind of the round decides the forms on offer, the papers and the fields for its leader. What
 * is typed goes back through does._adSet, where setField() in audits.ts can still refuse it on a
 * locked round.
 */
export function auditDetail(register: Register<AuditRound>, round: AuditRound, does: AuditActions) {
  const closed = isClosed(round)
  // A signature makes the round read-only even for those with the right. The signed copy itself
  // gets register.may() instead of this, further down; with may it could not be taken away again
  // and the round would stay locked.
  const may = register.may() && !closed
  const kind = auditKind(round)
  const { forms, documents } = AUDIT_KINDS[kind]
  const kinds = Object.entries(AUDIT_KINDS).map(([key, { label }]) => [key, label] as const)
  const outside = kind === 'benngoai'
  // The row is a copy with the worked-out kind in loai, so the field shows the kind that chose the
  // forms and papers, also where the stored value differs. Changes to the copy are lost; they must
  // go through dat.
  const owner = { row: { ...round, loai: kind }, may: () => may, dat: does._adSet, options: register.options }
  return html`<div class="k-bar align-items-center mb-3">
      <button type="button" class="btn btn-outline-secondary" @click=${register.leave}>← Danh sách</button>
      <h2 class="h5 m-0">${register.open ? auditName(round) : 'Đợt đánh giá mới'}</h2>
      <div class="d-flex gap-2 k-push">
        <button type="button" class="btn btn-outline-secondary" @click=${does.printAudit}>🖨 In</button>
        ${may ? busyButton('💾 Lưu', () => does.saveAudit()) : nothing}
      </div>
    </div>
    ${
      closed
        ? html`<div class="alert alert-warning" role="status">
            🔒 Đợt này đã có bản ký nên không sửa được. Muốn sửa thì gỡ bản ký ở cuối trang ra.
          </div>`
        : nothing
    }
    <div class="card card-body">
      ${registerFields(owner, [
        { name: 'loai', label: 'Loại đợt', options: options(kinds), width: 'quarter' },
        { name: 'hinhThuc', label: 'Hình thức', options: options(forms), width: 'quarter' },
        { name: 'nam', label: 'Năm', kind: 'number', required: true, width: 'quarter' },
        { name: 'dot', label: 'Đợt', kind: 'number', required: true, width: 'quarter' },
        ...(outside
          ? [
              { name: 'tenDot', label: 'Tên đợt đánh giá', required: true, width: 'half' } as const,
              { name: 'toChuc', label: 'Tổ chức đánh giá', width: 'half' } as const,
            ]
          : []),
        { name: 'tuNgay', label: 'Từ ngày', kind: 'date', width: 'quarter' },
        { name: 'denNgay', label: 'Đến ngày', kind: 'date', width: 'quarter' },
        ...(outside
          ? []
          : [
              {
                name: 'truongDoan',
                label: 'Trưởng đoàn đánh giá',
                options: [{ value: '', label: '-- Chọn --' }, ...personChoices(round.truongDoan)],
                width: 'half',
              } as const,
            ]),
        { name: 'thanhVien', label: 'Thành viên đoàn', width: 'half' },
        { name: 'phamVi', label: 'Phạm vi đánh giá', width: 'half' },
        { name: 'ghiChu', label: 'Ghi chú', kind: 'area', width: 'full' },
      ])}
      <h3 class="h6 mt-4">Phát hiện</h3>
      ${findings(register, round, does, may)}
      <h3 class="h6 mt-4">Hồ sơ của đợt</h3>
      <div class="row g-3">
        ${documents.map(
          ([upload, field, label]) =>
            html`<div class="col-sm-6 col-lg-4">
              <b>${label}</b>
              ${files(register, does, upload, field, may)}
            </div>`,
        )}
      </div>
      <h3 class="h6 mt-4">${signedLabel(round)}</h3>
      <p class="form-text mt-0">Tải bản có chữ ký lên là đợt <b>khóa lại, không sửa được nữa</b>.</p>
      <div>${files(register, does, 'banky', 'tepBanKy', register.may())}</div>
    </div>`
}

/**
 * A set of papers, kept as a list in round[field]. Each change saves the round at once, so the
 * rules of a full save apply: a round without a year takes no file. Without may there is neither
 * add nor remove.
 */
function files(
  register: Register<AuditRound>,
  { saveAudit }: AuditActions,
  upload: string,
  field: AuditFiles,
  may: boolean,
) {
  const round = register.row!
  const list = round[field] ?? []
  async function store(next: Attachment[]) {
    // saveAudit() saves the row that is open now. If the user has gone to another round meanwhile,
    // going on would change this one and save the other.
    if (register.row !== round) throw new Error('đợt đã đóng trước khi tệp được lưu')
    const before = round[field]
    // The list is put on the row first, since the save reads the row. After a refusal the former
    // list comes back, so the form shows no file that the record lacks.
    round[field] = next
    if (await saveAudit(true)) return
    round[field] = before
    throw new Error('hồ sơ chưa lưu được')
  }
  const isSigned = field === 'tepBanKy'
  // The folder bears the round's id, so a new round is saved before its first file; if that is
  // refused the folder is ''. add and remove start from round[field] at that moment and not from
  // list, so a second upload does not drop the first. remove compares by identity and needs the
  // very object from the list.
  return html`${list.length || may ? nothing : html`<div class="text-secondary">chưa có</div>`}
  ${attachments({
    files: list,
    folder: async () => (register.open || (await saveAudit(true)) ? `auditRecords/${register.open}/${upload}` : ''),
    ...(may && {
      add: (file: Attachment) => store([...(round[field] ?? []), { ...file, nguoi: me.name }]),
      remove: (file: Attachment) => store((round[field] ?? []).filter((one) => one !== file)),
    }),
    label: isSigned ? '🔏 Tải bản ký' : '📎 Thêm tệp',
    ...(isSigned && { icon: '🔏', removes: 'Gỡ bản ký để mở khóa đợt' }),
    removing: 'Xóa tệp này khỏi hồ sơ?',
    added: 'Đã tải tệp lên',
  })}`
}

/**
 * Rows are keyed by the finding's id: when b of a, b, c is taken out, c keeps its own inputs
 * although its place changes from 2 to 1. Ids must therefore be present and differ; openAudit()
 * calls withFindingIds() for this, and addFinding() gives a new code.
 */
function findings(register: Register<AuditRound>, round: AuditRound, does: AuditActions, may: boolean) {
  return html`${
    round.phatHien.length
      ? html`<div class="k-scroll">
          <table class="table k-table k-edit k-stack align-middle mb-2">
            <thead>
              <tr>
                <th>Mã</th>
                <th>Mức</th>
                <th>Điều khoản</th>
                <th>Bộ phận</th>
                <th>Mô tả</th>
                <th>Phiếu</th>
                ${may ? html`<th></th>` : nothing}
              </tr>
            </thead>
            <tbody>
              ${repeat(
                round.phatHien,
                ({ id }) => id,
                (finding, at) => row(register, round, does, may, finding, at),
              )}
            </tbody>
          </table>
        </div>`
      : html`<p class="text-secondary">Chưa ghi phát hiện nào.</p>`
  }
  ${may ? html`<div>${button('+ Thêm phát hiện', does._adThemPH)}</div>` : nothing}`
}

function row(
  register: Register<AuditRound>,
  round: AuditRound,
  does: AuditActions,
  may: boolean,
  finding: Finding,
  at: number,
) {
  const level = findingLevel(finding.mucDo)
  // change('moTa') makes the listener for one field. It passes the raw text at the change event,
  // so for a text box when it is left and not at each key.
  const change =
    (field: keyof Finding) =>
    ({ target }: Event) =>
      does._adSetPH(at, field, (target as HTMLInputElement).value)
  const cell = (field: 'ma' | 'dieuKhoan' | 'boPhan', label: string, width: string, hint = '') =>
    may
      ? html`<input
          class="form-control"
          style="width:${width}"
          aria-label="${label}, ${finding.ma}"
          placeholder=${hint}
          .value=${unlessTyped(finding[field])}
          @change=${change(field)}
        />`
      : finding[field]
  // Code and level can part: setFinding() keeps the code once a sheet exists, so NC1-01 moved to
  // 'kn' stays NC1-01, and the hint names the prefix of the present level.
  return html`<tr>
    <td style="flex:none">
      ${cell('ma', 'Mã', '5.7rem')}
      ${
        isOldCode(finding)
          ? html`<div
              class="small text-warning-emphasis"
              title="Mã này sinh theo mức cũ, không đổi tự động vì phát hiện đã lập phiếu. Sửa tay cho khớp mức hiện tại."
            >
              ⚠ nên là ${level.ma}-…
            </div>`
          : nothing
      }
    </td>
    <td>
      ${
        may
          ? html`<select
              class="form-select fw-bold"
              style="width:10rem;color:${level.mau}"
              aria-label="Mức, ${finding.ma}"
              @change=${change('mucDo')}
            >
              ${choices(
                LEVELS.map(({ key, nhan }) => ({ value: key, label: nhan })),
                level.key,
              )}
            </select>`
          : html`<b class="text-nowrap" style="color:${level.mau}">${level.nhan}</b>`
      }
    </td>
    <td>${cell('dieuKhoan', 'Điều khoản', '6rem', '§7.7')}</td>
    <td>${cell('boPhan', 'Bộ phận', '14rem', 'Bộ phận')}</td>
    <td style="min-width:15rem;flex-basis:100%">
      ${
        may
          ? html`<textarea
              class="form-control"
              rows="2"
              aria-label="Mô tả, ${finding.ma}"
              placeholder="Mô tả phát hiện"
              .value=${unlessTyped(finding.moTa)}
              @change=${change('moTa')}
            ></textarea>`
          : html`<span class="k-lines">${finding.moTa}</span>`
      }
    </td>
    <td class="text-nowrap">${sheetCell(register, round, does, finding, at)}</td>
    ${
      may
        ? html`<td>
            <button
              type="button"
              class="btn btn-link text-danger"
              title="Bỏ phát hiện"
              aria-label="Bỏ phát hiện ${finding.ma}"
              @click=${() => does._adXoaPH(at)}
            >
              🗑
            </button>
          </td>`
        : nothing
    }
  </tr>`
}

/**
 * Gives a button that opens the existing sheet, a dash when none can be raised, or a button that
 * raises one. The sheet is looked for first, so people who may not edit can open it too, and a
 * finding that has one is not offered a second.
 */
function sheetCell(
  register: Register<AuditRound>,
  round: AuditRound,
  does: AuditActions,
  finding: Finding,
  at: number,
) {
  const sheet = sheetOf(round.id, finding, corrections.rows)
  if (sheet) {
    const repair = correctionKind(sheet) === 'suachua'
    const open = async () => {
      const { openCAR, openFix } = await import('./correction-form')
      if (repair) openFix(sheet.id)
      else openCAR(sheet.id)
    }
    return html`<button type="button" class="btn btn-outline-secondary" title="Mở phiếu" @click=${open}>
        ${repair ? '🔧' : '🚨'} ${sheet.carCode}
      </button>
      <div>${correctionState(sheet)}</div>`
  }
  // Here the right to keep the register counts and not the lock, so a signature alone does not
  // take the button away. mayRaise() adds the rules of the round and its finding;
  // raiseCorrection() asks both again at the click.
  if (!register.may() || !mayRaise(round, finding)) return '—'
  // The same sheetKind() chooses the type in raiseCorrection(), so the button and the sheet it
  // makes agree.
  const request = sheetKind(finding) === 'yhk'
  return busyButton(request ? '🚨 Lập phiếu YHK' : '🔧 Lập phiếu sửa chữa', () => does._adTaoHDKP(at), {
    look: request ? 'btn btn-outline-danger' : 'btn btn-outline-warning text-warning-emphasis',
  })
}
