// Rounds in which the laboratory looks for risks and opportunities. What was found stands in the attached table.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { RISK_ROUNDS, type RiskRound, RISK_ROUNDS_FIELDS } from '#records/laboratory-registers'
import { db, doc, runTransaction } from '#utils/db'
import { showDay, thisMoment, today, thisYear } from '#utils/dates'
import { lostRows } from '#utils/documents/lost-numbers'
import { publish } from '#utils/modules'
import { missingInRound, nextCode } from './core/risks-rules'
import { peopleNames } from '#chatluong/frame/organisation'
import { riskRounds as book } from './risk-store'
import { copyOf, refuseOther } from '#chatluong/register-frame/register-book'
import { recordFiles, recordHead, registerFields } from '#chatluong/register-frame/register-form'
import { labRegister, type Register } from '#chatluong/register-frame/register-frame'
import { type Kinds, kindTag, kindLabel, registerList } from '#chatluong/register-frame/register-list'
import { printRegister, printTable } from '#chatluong/register-frame/register-print'

/**
 * Keeps the register of risk assessment rounds: a list filtered by year, a form for one round, the
 * approval and a printed book. One register object, built on the shared book, carries the
 * settings, while list and detail draw from it. The list, the form, the saving of an approved
 * round and the approval all ask missingInRound what is lacking, so they agree. Approval saves the
 * open form first, then reloads the book, checks the stored round and writes in a transaction.
 */
export const RR_PHAMVI: Kinds = [
  ['hoatdong', 'Hoạt động thử nghiệm (§8.5)'],
  ['khachquan', 'Tính khách quan (§4.1)'],
  ['caihai', 'Cả hai'],
  ['khac', 'Phạm vi khác'],
]

/**
 * These rows only take part in the numbering, so that a number found among them is not given out
 * again.
 */
const lost = lostRows<RiskRound>(RISK_ROUNDS)
/**
 * Rows are read at the time of the call. With RR-01/2026 and RR-03/2026 present the next code is
 * RR-04/2026: the gap is not filled.
 */
const newCode = (year = thisYear()) => nextCode([...book.rows, ...lost], year)

/**
 * The callbacks that mention register run only after it has been assigned, and list and detail are
 * hoisted function declarations, so both may be named here before their code.
 */
const register: Register<RiskRound> = labRegister<RiskRound>({
  book,
  pane: 'rrPane',
  holds: RISK_ROUNDS_FIELDS,
  rights: ['canApprove', 'canManageHR'],
  refusal: 'Cần quyền Phê duyệt hoặc Quản lý NS',
  // Being a function, it gives each new round its own tep array and the code and day of that
  // moment. The two counts start as null, which means not told yet; 0 means that none were found.
  create: () => ({
    nam: thisYear(),
    maDot: newCode(),
    ngayThucHien: today(),
    phamVi: 'hoatdong',
    phamViChiTiet: '',
    nguoiThucHien: '',
    thanhPhan: '',
    soRuiRo: null,
    soCoHoi: null,
    ketLuan: '',
    ghiChu: '',
    trangThai: 'dangthuchien',
    ngayPheDuyet: '',
    nguoiPheDuyet: '',
    tep: [],
  }),
  counts: ['soRuiRo', 'soCoHoi'],
  wholeNumbers: ['nam'],
  // Returns a message that refuses the row, or false when there is no objection. A round in
  // progress needs just a code and a day; its other gaps are shown but do not stop it from being
  // stored.
  check(row, silent) {
    // This changes the row itself. A round without a year would match no year in the filter.
    row.nam ||= thisYear()
    if (!row.maDot.trim()) return 'Nhập mã đợt'
    if (!row.ngayThucHien) return 'Chọn ngày thực hiện'
    // Only an approved round must be complete to be saved, and a silent check leaves this part
    // out.
    const missing = silent || row.trangThai !== 'daduyet' ? [] : missingInRound(row)
    return missing.length > 0 && `Chưa phê duyệt được, còn thiếu: ${missing.join(', ')}`
  },
  saved: ({ maDot }) => `Đã lưu ${maDot}`,
  deletion: ({ maDot }) => ({
    title: 'Xóa đợt đánh giá rủi ro',
    message: `Xóa đợt ${maDot}?`,
    note: 'Đây là hồ sơ theo năm. Thiếu một năm giữa dãy sẽ bị hỏi ngay.',
  }),
  files: { field: 'tep', folder: 'qlcl/riskRecords', added: 'Đã đính kèm bằng chứng', removing: 'Gỡ tệp này ra?' },
  number: { field: 'maDot', next: () => newCode(register.row?.nam || undefined) },
  // Only codes of the standard form follow the year. If RR-03/2025 is moved to 2026, where
  // RR-05/2026 is the highest, it becomes RR-06/2026; a code written in another form stays as
  // typed.
  ofYear: ({ nam, maDot }) => ({ maDot: /^RR-\d+\/\d{4}$/.test(maDot) ? newCode(nam) : maDot }),
  // This is the key under which steps-risk.ts registers its steps, so the two must stay the same.
  followed: () => 'risk',
  followsOnlyAdding: true,
  list,
  detail,
})

const locNam = (year: string) => register.loc(year)

const status = ({ trangThai, ngayPheDuyet }: RiskRound) =>
  trangThai === 'daduyet'
    ? html`<span class="k-st ok">Đã duyệt ${showDay(ngayPheDuyet)}</span>`
    : html`<span class="k-st warn">Đang thực hiện</span>`

/**
 * The list and the printed book both use this, so the print follows the chosen year. filter makes
 * a new array, so sorting leaves the order of book.rows alone. The latest day comes first.
 */
const chosen = () =>
  book.rows
    .filter(({ nam }) => !register.filter || String(nam) === register.filter)
    .sort((a, b) => (a.ngayThucHien < b.ngayThucHien ? 1 : -1))

/**
 * The years offered come from the rows themselves; flatMap drops rounds without a year and the Set
 * removes duplicates.
 */
function list() {
  const years = [...new Set(book.rows.flatMap(({ nam }) => (nam ? String(nam) : [])))].sort().reverse()
  return registerList(register, {
    title: 'Đánh giá rủi ro và cơ hội',
    notice: 'ISO/IEC 17025 §8.5, §4.1 — rủi ro của hoạt động thử nghiệm và tính khách quan.',
    rows: chosen(),
    add: 'Đợt mới',
    empty: 'Chưa có đợt đánh giá nào',
    tools: html`${filterSelect('', 'Năm', choices(years, register.filter, 'Mọi năm'), locNam)}
      <button type="button" class="btn btn-outline-secondary" @click=${inSo}>🖨 In sổ</button>`,
    followed: { risk: 'đợt đánh giá rủi ro' },
    columns: [
      { label: 'Mã đợt', show: ({ maDot }) => maDot },
      { label: 'Ngày', show: ({ ngayThucHien }) => showDay(ngayThucHien) },
      { label: 'Phạm vi', show: ({ phamVi }) => kindTag(RR_PHAMVI, phamVi) },
      { label: 'Người thực hiện', show: ({ nguoiThucHien }) => nguoiThucHien },
      { label: 'Rủi ro', show: ({ soRuiRo }) => soRuiRo ?? '—', number: true },
      { label: 'Cơ hội', show: ({ soCoHoi }) => soCoHoi ?? '—', number: true },
      { label: 'Trạng thái', show: status },
      {
        label: 'Còn thiếu',
        show: (row) => html`<span class="text-danger">${missingInRound(row).join(', ')}</span>`,
        wrap: true,
      },
    ],
  })
}

/**
 * trangThai is shown in the heading but is not among the fields, so within this form a round
 * becomes approved only through the button.
 */
function detail(row: RiskRound) {
  const missing = missingInRound(row)
  const approves = register.may() && register.open && row.trangThai !== 'daduyet'
  return html`${recordHead(
      register,
      html`${row.maDot} ${status(row)}`,
      approves
        ? busyButton('✅ Phê duyệt', () => pheDuyet(register.open!), { look: 'btn btn-outline-primary' })
        : nothing,
    )}
    <div class="card card-body">
      ${missing.length ? html`<p class="text-danger">Còn thiếu: ${missing.join(', ')}</p>` : nothing}
      ${registerFields(register, [
        { name: 'maDot', label: 'Mã đợt', required: true },
        { name: 'nam', label: 'Năm', kind: 'number' },
        { name: 'ngayThucHien', label: 'Ngày thực hiện', kind: 'date', required: true },
        { name: 'phamVi', label: 'Phạm vi', options: RR_PHAMVI.map(([value, label]) => ({ value, label })) },
        { name: 'phamViChiTiet', label: 'Chi tiết phạm vi' },
        { name: 'nguoiThucHien', label: 'Người thực hiện', suggest: peopleNames() },
        { name: 'thanhPhan', label: 'Thành phần tham gia', width: 'full' },
        { name: 'soRuiRo', label: 'Số rủi ro nhận diện', kind: 'number', hint: 'Không có rủi ro nào: ghi 0' },
        { name: 'soCoHoi', label: 'Số cơ hội nhận diện', kind: 'number', hint: 'Không có cơ hội nào: ghi 0' },
        { name: 'ketLuan', label: 'Kết luận', kind: 'area', width: 'full' },
        { name: 'ngayPheDuyet', label: 'Ngày phê duyệt', kind: 'date' },
        { name: 'nguoiPheDuyet', label: 'Người phê duyệt', suggest: peopleNames() },
        { name: 'ghiChu', label: 'Ghi chú' },
      ])}
      ${recordFiles(register, {
        heading: 'Bằng chứng',
        hint: 'Bảng nhận diện rủi ro và cơ hội của phòng (bản đã ký), biên bản họp, kế hoạch xử lý — theo đúng biểu mẫu công ty đang dùng.',
        none: html`<b class="text-warning-emphasis">chưa đính kèm — hồ sơ chưa có gì chứng minh đã làm</b>`,
        add: '📎 Đính kèm bằng chứng',
      })}
      <small class="text-secondary mt-2">Đính kèm là lưu ngay, không cần bấm Lưu lại.</small>
    </div>`
}

/** Approves the stored round by the person who is signed in, once everything is there. */
async function pheDuyet(id: string) {
  // Checked here as well as for the button, because the follow-up steps call this method directly.
  if (!register.may()) return showToast('Cần quyền Phê duyệt hoặc Quản lý NS', 'error')
  // The call may concern a round that is not open in the form, for instance from the follow-up
  // steps.
  const isOpen = register.open === id && !!register.row
  const read = isOpen ? register.row : book.byId(id)
  // Copied before luu and load, so refuseOther later gets the round as it stood when approval was
  // asked for, not as it was reloaded.
  const shown = read && copyOf(read)
  // What is typed in the open form must be stored first, since the checks below read the stored
  // round. If saving does not succeed, approval stops.
  if (isOpen && !(await register.luu(true))) return
  // From here on the round comes from a fresh load, so an approval given elsewhere in the meantime
  // is noticed and its date and name are kept.
  if (!(await book.load())) return showToast(`Chưa đọc được đợt này từ máy chủ. ${book.problem}`, 'error')
  const row = book.byId(id)
  if (!row) return showToast('Không tìm thấy', 'error')
  if (row.trangThai === 'daduyet') return showToast(`Đợt ${row.maDot} đã được phê duyệt`, 'info')
  // A date already filled in is kept, but the approver is the person signed in, whatever name the
  // form held.
  const approval = {
    trangThai: 'daduyet' as const,
    ngayPheDuyet: row.ngayPheDuyet || today(),
    nguoiPheDuyet: me.name,
  }
  // The approval is merged in before checking, because missingInRound asks for the conclusion,
  // date and approver only of an approved round. An empty conclusion is caught here, and so is an
  // empty me.name.
  const missing = missingInRound({ ...row, ...approval })
  if (missing.length) return showToast(`Chưa phê duyệt được, còn thiếu: ${missing.join(', ')}`, 'warning')
  if (!(await ask({ title: `Phê duyệt đợt ${row.maDot}?`, text: row.ketLuan, yes: 'Phê duyệt' }))) return
  try {
    // Firestore may run this function again on a conflict, so it holds nothing but the check and
    // the write. refuseOther comes before update, as Firestore wants reads ahead of writes, and an
    // error from it leaves the round unapproved.
    await runTransaction(db, async (transaction) => {
      const place = doc(db, RISK_ROUNDS, id)
      await refuseOther(transaction, place, shown ?? row)
      // Only the approval fields and updatedAt are written; the other stored fields stay as they
      // are.
      transaction.update(place, { ...approval, updatedAt: thisMoment().toISOString() })
    })
  } catch (error) {
    // After a failure the book is loaded again and the form reopened, so that the screen shows
    // what is stored.
    await book.load()
    if (register.open === id) register.mo(id)
    return showToast(`Chưa phê duyệt: ${reasonOf(error)}`, 'error')
  }
  // The row in memory changes only after the transaction has succeeded.
  Object.assign(row, approval)
  // The person may have moved to another round during the waits, and that one must not be replaced
  // on the screen.
  if (register.open === id) register.mo(id)
  showToast(`Đã phê duyệt ${row.maDot}`, 'success')
  redraw()
}

async function inSo() {
  // The rows are renewed before chosen reads them for the table.
  await register.renew()
  printRegister({
    title: 'Sổ đánh giá rủi ro và cơ hội',
    subtitle: ['ISO/IEC 17025 §8.5, §4.1', register.filter && `Năm ${register.filter}`].filter(Boolean).join(' — '),
    wide: true,
    signs: ['Người lập', 'Lãnh đạo phòng'],
    body: printTable(chosen(), [
      { label: 'Mã đợt', show: ({ maDot }) => maDot },
      { label: 'Ngày', show: ({ ngayThucHien }) => showDay(ngayThucHien), centred: true },
      {
        label: 'Phạm vi',
        // Empty parts are left out, so the colon appears only when there is a detail to follow the
        // label.
        show: ({ phamVi, phamViChiTiet }) => [kindLabel(RR_PHAMVI, phamVi), phamViChiTiet].filter(Boolean).join(': '),
      },
      { label: 'Người thực hiện', show: ({ nguoiThucHien }) => nguoiThucHien },
      { label: 'Rủi ro', show: ({ soRuiRo }) => soRuiRo, centred: true },
      { label: 'Cơ hội', show: ({ soCoHoi }) => soCoHoi, centred: true },
      { label: 'Kết luận', show: ({ ketLuan }) => ketLuan },
      {
        label: 'Phê duyệt',
        // The form lets the date and approver be filled in early, so they are printed only once
        // the state says approved.
        show: ({ trangThai, ngayPheDuyet, nguoiPheDuyet }) =>
          trangThai === 'daduyet' ? html`${showDay(ngayPheDuyet)}<br />${nguoiPheDuyet}` : 'Chưa',
        centred: true,
      },
    ]),
  })
}

/**
 * Object.assign extends register itself, so QlclRisk and register are one object and share the
 * open row and the filter.
 */
export const QlclRisk = Object.assign(register, { locNam, pheDuyet, inSo })
publish({ QlclRisk })
