// A person's profile: origin, qualification, history, and how a new colleague proves himself.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { type Dialog, openDialog } from '#components/dialog'
import { nameOfPerson, employeeNumber } from '#records/personnel'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import {
  type AccuracyRow,
  type EducationRow,
  type LabProfile,
  type RewardRow,
  type SalaryRow,
  type WorkRow,
  PROFILES_FIELDS,
} from '#records/laboratory-people'
import { testKeyOf } from '#chatluong/people/core/job-table'
import { latexTasks, POSITION_LABELS, svrTasks } from '#chatluong/frame/core/levels'
import { filledRows } from '#chatluong/people/core/people'
import { mergedRows } from '#utils/together/merged-members'
import { copyOf } from '#chatluong/register-frame/register-book'
import { formDraft, type Field, registerFields } from '#chatluong/register-frame/register-form'
import { findPerson, computeProfileStatus, mayKeepPeople, orTell, profileOf, profiles, writeAt } from './people-books'
import { salaryOf, saveSalary } from './salary'
import { openProfileIs, QlclHR } from './people-module'
import { type RowColumn, rowTable } from './people-rows'
import { merge, isEqual } from '#utils/together/merge'

/**
 * Opens a person's profile in a dialog, lets it be edited and saves only what was changed.
 * `openProfile` lays the stored profile over this empty one and keeps a second copy of the result;
 * fields and row tables then write into the first copy. On saving, `changesOf` compares the two
 * and merges the differences with what is stored by then. Salaries take a separate path, with
 * their own reading, saving and right. The lists of fields and columns describe the form that
 * `body` draws.
 */
const emptyProfile: LabProfile = {
  userId: '',
  employeeCode: '',
  hoTen: '',
  namSinh: '',
  gioiTinh: '',
  queQuan: '',
  trinhDoVanHoa: '',
  trinhDoChuyenMon: { bang: '', chuyenNganh: '', truong: '', namTotNghiep: '' },
  ngayVaoCongTy: '',
  ngayVaoQLCL: '',
  chucDanhHienTai: '',
  status: 'draft',
  quaTrinhCongTac: [],
  quaTrinhDaoTao: [],
  khenThuongKyLuat: [],
  supervisedFrom: '',
  supervisedUntil: '',
  accuracyTestRecords: [],
}

/**
 * Each `name` has to be a key of the profile, because these fields are drawn with the profile
 * itself as their row.
 */
const fields: readonly Field[] = [
  { name: 'namSinh', label: 'Năm sinh', width: 'quarter' },
  { name: 'gioiTinh', label: 'Giới tính', options: ['', 'Nam', 'Nữ'], width: 'quarter' },
  { name: 'queQuan', label: 'Quê quán', width: 'half' },
  { name: 'trinhDoVanHoa', label: 'Trình độ văn hóa', width: 'quarter' },
  { name: 'ngayVaoCongTy', label: 'Ngày vào công ty', kind: 'date', width: 'quarter' },
  { name: 'ngayVaoQLCL', label: 'Ngày vào phòng QLCL', kind: 'date', width: 'quarter' },
  {
    name: 'status',
    label: 'Trạng thái hồ sơ',
    options: [
      { value: 'draft', label: 'Đang lập' },
      { value: 'active', label: 'Đã lập xong' },
    ],
    width: 'quarter',
  },
  {
    name: 'chucDanhHienTai',
    label: 'Chức danh hiện tại',
    options: [
      { value: '', label: '-- Chọn --' },
      ...Object.entries(POSITION_LABELS).map(([value, label]) => ({ value, label })),
    ],
    width: 'half',
  },
]
/**
 * These names are keys inside `trinhDoChuyenMon`, so they are drawn with that object as their row
 * and not with the profile.
 */
const qualification: readonly Field[] = [
  { name: 'bang', label: 'Bằng cấp', width: 'quarter' },
  { name: 'chuyenNganh', label: 'Chuyên ngành', width: 'quarter' },
  { name: 'truong', label: 'Trường', width: 'quarter' },
  { name: 'namTotNghiep', label: 'Năm tốt nghiệp', width: 'quarter' },
]
/**
 * Belongs to the profile like the first fields, but stands apart to be drawn under its own
 * heading, next to the accuracy tests. The order of the two days is checked on saving.
 */
const supervision: readonly Field[] = [
  {
    name: 'supervisedFrom',
    label: 'Giám sát từ ngày',
    kind: 'date',
    width: 'quarter',
    hint: 'Chỉ khai cho nhân viên mới',
  },
  { name: 'supervisedUntil', label: 'Đến ngày', kind: 'date', width: 'quarter', hint: 'Để trống: đủ 365 ngày' },
]

/**
 * Shared by several tables. `as const` keeps the name a literal, which the columns need to be
 * accepted as a key of their row.
 */
const from = { name: 'tuNgay', label: 'Từ ngày', kind: 'date' } as const
const to = { name: 'denNgay', label: 'Đến ngày', kind: 'date' } as const
const work: readonly RowColumn<WorkRow>[] = [
  from,
  to,
  { name: 'donVi', label: 'Nơi công tác', width: 14 },
  { name: 'chucVu', label: 'Công việc được giao', width: 14 },
]
const education: readonly RowColumn<EducationRow>[] = [
  from,
  to,
  { name: 'coSo', label: 'Cơ sở đào tạo', width: 12 },
  { name: 'noiDung', label: 'Nội dung', width: 14 },
  { name: 'ketQua', label: 'Kết quả' },
]
const rewards: readonly RowColumn<RewardRow>[] = [
  { name: 'nam', label: 'Năm', kind: 'number', width: 6 },
  {
    name: 'loai',
    label: 'Hình thức',
    // A row without a kind shows as a commendation, and the printed form treats it the same way.
    // This only sets what is shown; the row is not written to.
    options: (kind) =>
      choices(
        [
          { value: 'KT', label: 'Khen thưởng' },
          { value: 'KL', label: 'Kỷ luật' },
        ],
        kind || 'KT',
      ),
  },
  { name: 'xepLoai', label: 'Xếp loại', hint: 'Xếp loại' },
  { name: 'noiDung', label: 'Nội dung', hint: 'Nội dung/Quyết định', width: 16 },
]
/**
 * Has a starting day only. These rows are not part of the profile and are saved through the salary
 * module.
 */
const salary: readonly RowColumn<SalaryRow>[] = [
  from,
  { name: 'heSo', label: 'Hệ số', kind: 'number', decimals: 2, width: 6 },
  { name: 'bacLuong', label: 'Bậc lương' },
  { name: 'quyetDinh', label: 'Quyết định', width: 16 },
]

/**
 * Both groups share one select, so the prefix tells which one a test belongs to.
 */
const tests = [
  ...svrTasks.map(([value, label]) => ({ value, label: `SVR · ${label}` })),
  ...latexTasks.map(([value, label]) => ({ value, label: `Latex · ${label}` })),
]
/** Older rows name a test in words of their own: those stay as they are. */
export function testChoices(stored: string) {
  // A stored text that `testKeyOf` can translate is shown under its key; one that it cannot keeps
  // its own words.
  const key = (stored && testKeyOf(stored)) || stored
  // Without an option of its own, an unknown text could not be shown as the chosen one. A stored
  // 'ABC' that matches no test adds 'ABC (ghi cũ)'; an empty value adds nothing.
  const own = key && !tests.some(({ value }) => value === key) ? [{ value: key, label: `${key} (ghi cũ)` }] : []
  return choices([...tests, ...own], key, '— Chọn chỉ tiêu —')
}
const accuracy: readonly RowColumn<AccuracyRow>[] = [
  { name: 'ngay', label: 'Ngày', kind: 'date', past: true },
  { name: 'chiTieu', label: 'Chỉ tiêu', options: testChoices, width: 11 },
  { name: 'maMau', label: 'Mã mẫu' },
  { name: 'ketQua', label: 'Kết quả' },
  { name: 'nguoiKiemTra', label: 'Người kiểm tra', width: 11 },
  {
    name: 'dat',
    label: 'Đánh giá',
    // A select works with text, so the verdict is turned into 'true' or 'false'. Anything but a
    // strict true, a missing verdict included, shows as failed.
    options: (passed) =>
      choices(
        [
          { value: 'true', label: 'Đạt' },
          { value: 'false', label: 'Không đạt' },
        ],
        String(passed === true),
      ),
    // Turns the text back into a boolean. Stored as it comes, 'false' would be a non-empty string
    // and so count as true.
    read: (chosen) => chosen === 'true',
  },
]

/**
 * The keys are those of the result of `computeProfileStatus`, and the order gives the step numbers
 * on screen.
 */
const steps = [
  ['hoSo', '📋', 'Lập hồ sơ'],
  ['daoTao', '🎓', 'Đào tạo'],
  ['phanCong', '👥', 'Phân công'],
  ['phanQuyen', '🔐', 'Phân quyền'],
  ['danhGia', '⭐', 'Đánh giá'],
] as const

/**
 * The ticks are worked out from the id alone and not from the draft in the dialog. The print
 * buttons need a stored profile, so a new person gets them only after the first save.
 */
function profileTimeline(userId: string) {
  const status = computeProfileStatus(userId)
  return html`<section class="mb-4">
    <div class="k-bar align-items-center mb-2">
      <h3 class="h6 m-0">TT-QLCL-20 — 5 bước</h3>
      ${profileOf(userId) ? forms(userId) : nothing}
    </div>
    <ol class="list-unstyled d-flex flex-wrap gap-3 m-0">
      ${steps.map(([key, icon, label], at) => {
        const look = status[key] ? 'bg-success text-white' : 'bg-secondary-subtle text-secondary-emphasis'
        return html`<li class="d-flex align-items-center gap-2">
          <b
            class="rounded-circle d-inline-grid ${look}"
            style="width:2rem;height:2rem;place-items:center"
            aria-label=${status[key] ? 'Đã xong' : 'Chưa xong'}
            >${status[key] ? '✓' : at + 1}</b
          >
          <span><small class="text-secondary d-block">Bước ${at + 1}</small>${icon} ${label}</span>
        </li>`
      })}
    </ol>
  </section>`
}

/**
 * The one source for the type and the check below. A field named here is merged row by row on
 * saving, and the type then also demands its rows in `changesOf`.
 */
const tables = ['quaTrinhCongTac', 'quaTrinhDaoTao', 'khenThuongKyLuat', 'accuracyTestRecords'] as const
type Table = (typeof tables)[number]
/**
 * The cast is needed because `includes` on a fixed list accepts only its own members, while any
 * field name may be asked about.
 */
const isTable = (field: string): field is Table => tables.includes(field as Table)

/** Only what was changed here: others may keep the same profile, and accuracy evaluations write their rows into it. */
function changesOf(profile: LabProfile, before: LabProfile, stored: LabProfile | undefined): Partial<LabProfile> {
  // Rows are tidied before they are compared. Rewards all stay, blank ones too, but a year of 0 or
  // '' becomes null.
  const rows: Pick<LabProfile, Table> = {
    quaTrinhCongTac: filledRows(profile.quaTrinhCongTac),
    quaTrinhDaoTao: filledRows(profile.quaTrinhDaoTao),
    khenThuongKyLuat: profile.khenThuongKyLuat.map((row) => ({ ...row, nam: row.nam || null })),
    accuracyTestRecords: profile.accuracyTestRecords,
  }
  const whole = { ...profile, ...rows }
  // With nothing stored there is nothing to merge with, so the whole profile is written, empty
  // values included.
  if (!stored) return whole
  // Compared with what was shown on opening, not with what is stored now. If the dialog showed A,
  // someone else stored B and A was left untouched here, the field is not written and B stays.
  const changed = Object.entries(whole).filter(([field, value]) => !isEqual(value, before[field as keyof LabProfile]))
  const merged = (field: string, value: unknown) => {
    // Others may have added rows meanwhile, so the shown, edited and stored rows all go into the
    // merge. A table that is not stored yet counts as empty.
    if (isTable(field)) return mergedRows<object>(before[field], value as object[], stored[field] ?? [])
    if (field !== 'trinhDoChuyenMon') return value
    // The qualification is one object of four parts, so it is merged from three sides and not
    // replaced whole. If none is stored, the shown one takes its place.
    return merge({ shown: before[field], mine: profile[field], stored: stored[field] ?? before[field] })
  }
  return Object.fromEntries(changed.map(([field, value]) => [field, merged(field, value)]))
}

/**
 * Everything is edited on a copy, so closing without saving leaves the book as it was. Someone who
 * is not in the personnel list can still be opened by the given id.
 */
export async function openProfile(given: string) {
  if (!given) return
  const person = findPerson(given)
  const userId = person?.id ?? given
  const known = profileOf(userId)
  const fresh = { ...emptyProfile, userId, employeeCode: employeeNumber(person), hoTen: nameOfPerson(person) }
  // The four fields taken out here stay out of the draft and so are never written back. An unknown
  // profile spreads to an empty object. The rest is called `fields`, which hides the form's field
  // list inside this function.
  const { buocTiep: _ticks, id: _id, createdAt: _made, updatedAt: _changed, ...fields } = copyOf({ ...known })
  // The order matters: defaults first, stored values over them, then the id again so that a stored
  // one cannot replace it. The qualification is spread separately, or a stored { bang: 'Kỹ sư' }
  // would lose its other three parts. The copy is there because tables push into these lists, and
  // the lists of the empty profile are shared by every opening.
  const profile: LabProfile = copyOf({
    ...fresh,
    ...fields,
    userId,
    trinhDoChuyenMon: { ...fresh.trinhDoChuyenMon, ...known?.trinhDoChuyenMon },
  })
  // Has to be taken before the dialog opens, since the fields then write into `profile` itself.
  const before = copyOf(profile)
  // Stays undefined if reading fails, which hides the salary table. An empty list would show it as
  // if there were no salaries.
  let salaries: SalaryRow[] | undefined
  try {
    salaries = await salaryOf(userId)
  } catch (error) {
    // A failed read does not stop the dialog; the rest of the profile can still be edited.
    showToast(`Chưa đọc được hệ số lương: ${reasonOf(error)}`, 'error')
  }
  const paid = copyOf(salaries ?? [])
  const disabled = !mayKeepPeople()
  const owner = <Row extends object>(pane: string, row: Row) => ({
    ...formDraft(pane, row, undefined, PROFILES_FIELDS),
    // Comes after the spread so that it overrides any `may` of the draft.
    may: () => !disabled,
  })
  // Marks whose profile is open; closing the dialog sets it back to null.
  openProfileIs(userId)
  openDialog({
    id: 'profileModal',
    title: html`${profile.hoTen || '—'} <small class="text-secondary">${profile.employeeCode || '—'}</small>`,
    size: 'xl',
    body: (dialog) => body(dialog, profile, salaries, disabled, owner),
    save: disabled
      ? undefined
      : {
          label: '💾 Lưu hồ sơ',
          run: orTell(async (dialog) => {
            const { supervisedFrom, supervisedUntil } = profile
            // Days are compared as text, which works because year, month and day stand in that
            // order: '2024-03-01' is less than '2024-05-01'. An empty end passes, and so does an
            // end without a start. Nothing has been written at this point.
            if (supervisedUntil && supervisedUntil < supervisedFrom) {
              dialog.problem = '✕ Ngày hết giám sát sớm hơn ngày bắt đầu.'
              return false
            }
            // The changes are worked out from what is stored at the moment of writing. If this
            // throws, the salaries below are not saved either.
            await writeAt(profiles, userId, (stored) => changesOf(profile, before, stored))
            const rows = filledRows((salaries ?? []).map((row) => ({ ...row, heSo: row.heSo || null })))
            // Needs the salary right and a real difference. The rows as first read go along with
            // the new ones. If the salaries could not be read, both sides are empty and nothing is
            // saved.
            if (me.may('laboratory.canManageHR') && !isEqual(rows, paid)) await saveSalary(userId, paid, rows)
            showToast('Đã lưu hồ sơ cá nhân', 'success')
          }),
        },
    closed: () => openProfileIs(null),
  })
}

/** On paper stands what is stored. */
const forms = (userId: string) => {
  const look = 'btn btn-sm btn-outline-secondary'
  return html`<div class="d-flex flex-wrap gap-2 k-push">
    <button type="button" class=${look} @click=${() => QlclHR.printPL1(userId)}>🖨 PL1</button>
    <button type="button" class=${look} @click=${() => QlclHR.printAllProfile(userId)}>🖨 Hồ sơ tổng hợp</button>
    ${busyButton('📥 Excel', () => QlclHR.exportPL1Excel(userId), { look, busy: 'Đang xuất…' })}
  </div>`
}

/**
 * Draws the whole dialog from the objects being edited, so a redraw keeps what was typed. The
 * personal fields and the supervision fields share the profile as their row under different pane
 * names. The salary table appears only if salaries were read, and it is locked by its own right,
 * not by `disabled`.
 */
function body(
  dialog: Dialog,
  profile: LabProfile,
  salaries: SalaryRow[] | undefined,
  disabled: boolean,
  owner: <Row extends object>(pane: string, row: Row) => Parameters<typeof registerFields>[0],
) {
  return html`${profileTimeline(profile.userId)}
    <h3 class="h6">Thông tin cá nhân</h3>
    ${registerFields(owner('hrProfile', profile), fields)}
    <h3 class="h6 mt-4">Trình độ chuyên môn</h3>
    ${registerFields(owner('hrDegree', profile.trinhDoChuyenMon), qualification)}
    ${rowTable(dialog, {
      title: 'Quá trình công tác',
      rows: profile.quaTrinhCongTac,
      columns: work,
      create: () => ({ tuNgay: '', denNgay: '', donVi: '', chucVu: '' }),
      add: 'Nơi công tác',
      disabled,
    })}
    ${rowTable(dialog, {
      title: 'Quá trình đào tạo',
      rows: profile.quaTrinhDaoTao,
      columns: education,
      create: () => ({ tuNgay: '', denNgay: '', coSo: '', noiDung: '', ketQua: '' }),
      add: 'Khóa đào tạo',
      disabled,
    })}
    ${rowTable<RewardRow>(dialog, {
      title: 'Khen thưởng, kỷ luật',
      rows: profile.khenThuongKyLuat,
      columns: rewards,
      create: () => ({ nam: null, loai: 'KT', xepLoai: '', noiDung: '' }),
      add: 'Khen thưởng, kỷ luật',
      disabled,
    })}
    ${
      salaries
        ? rowTable(dialog, {
            title: 'Hệ số lương qua các năm',
            rows: salaries,
            columns: salary,
            create: () => ({ tuNgay: '', heSo: null, bacLuong: '', quyetDinh: '' }),
            add: 'Hệ số lương',
            disabled: !me.may('laboratory.canManageHR'),
          })
        : nothing
    }
    <h3 class="h6 mt-4">Giám sát nhân viên mới (ARL 05 §6.2)</h3>
    ${registerFields(owner('hrSupervision', profile), supervision)}
    ${rowTable(dialog, {
      title: 'Kiểm tra độ chính xác',
      rows: profile.accuracyTestRecords,
      columns: accuracy,
      create: () => ({ ngay: '', chiTieu: '', maMau: '', ketQua: '', nguoiKiemTra: '', dat: true }),
      add: 'Lần kiểm tra',
      disabled,
    })}`
}
