// The dialog of a person's record; for a new person also the sign-in account.
import { html } from 'lit-html'
import { button } from '#components/button'
import type { Choice } from '#components/choices'
import { askOnce, openDialog } from '#components/dialog'
import { type Form, type FormField, ModalForm } from '#components/forms/modal-form'
import { showToast } from '#components/toast'
import { SHORTEST_PASSWORD, TO_READ } from '#nhansu/constants'
import { problemOf } from '#nhansu/core/employee-form'
import { type Employee, employeeOf, isOut } from '#nhansu/core/people'
import { isDirector } from '#nhansu/core/rights'
import { NhansuPerms } from '#nhansu/permissions'
import { NhansuServices } from '#nhansu/services'
import { NhansuState } from '#nhansu/state'
import { formerNumber, othersNumber, whatStays } from '#nhansu/what-stays'
import { type GlobalRole, isEmployed, type Personnel, type PersonnelPrivate, roleOf } from '#records/personnel'
import { PERSONNEL_FIELDS } from '#records/personnel-fields'
import { dayOf, instantOf, isDay, showDay } from '#utils/dates'
import { mineStays } from '#utils/together/both-told'
import { codeIn, faultsOf } from '#utils/documents/declared'
import { changedFields } from '#utils/together/merged-members'
import { accountProblem } from '#utils/account/new-account'
import { settings } from '#utils/settings'
import {
  departmentChoices,
  factoryChoices,
  factoryOf,
  failed,
  positionChoices,
  store,
  teamChoices,
  withStored,
  wrong,
} from './shared'

/**
 * The fields that pass between record and form as plain text. `shownOf` and `fieldsOf` both go
 * through this list, so a key missing here would be neither shown nor saved.
 */
const texts = [
  'hoTen',
  'employeeCode',
  'phone',
  'personalEmail',
  'factory',
  'department',
  'team',
  'position',
  'contractType',
  'permanentAddress',
  'currentAddress',
] as const
/**
 * Stored as instants but edited as days, so these are converted in both directions.
 */
const dates = ['dateOfBirth', 'hireDate'] as const
/**
 * The keys serve twice: as names of form fields and as members of the stored `bankAccount`. They
 * must therefore differ from every other key of the form.
 */
const bank = { accountNo: 'Số tài khoản', bankName: 'Ngân hàng', accountName: 'Chủ tài khoản', branch: 'Chi nhánh' }
type BankField = keyof typeof bank

const choicesOf = (labels: Record<string, string>): Choice[] =>
  Object.entries(labels).map(([value, label]) => ({ value, label }))
const statuses = { active: 'Đang làm', inactive: 'Tạm ngưng', resigned: 'Nghỉ việc' }

/** Words of older records. */
const older: Record<string, string> = { nam: 'male', nữ: 'female' }

/** As the fields show a record; texts only, so that two of them compare. */
function shownOf(person: Partial<Employee>, card: PersonnelPrivate | undefined) {
  // Used only for people who are no longer employed. If such a record still says 'active', or has
  // no status at all, the form shows 'inactive'.
  const stored = person.status === 'inactive' || person.status === 'resigned' ? person.status : 'inactive'
  // The result both fills the form and is what the typed values are later compared with. Missing
  // values become '', so a field that nobody touched does not look changed. The card number comes
  // from the private card first, then from the record itself.
  return {
    ...Object.fromEntries(texts.map((key) => [key, person[key] ?? ''])),
    ...Object.fromEntries(dates.map((key) => [key, dayOf(person[key])])),
    gender: older[person.gender?.toLowerCase() ?? ''] ?? person.gender ?? '',
    status: isEmployed(person) ? 'active' : stored, // by both fields, as the rights go
    role: roleOf(person), // older records spell it otherwise: a save of other fields must not take it away
    cccd: card?.cccd ?? (person as PersonnelPrivate).cccd ?? '',
    ...Object.fromEntries(Object.keys(bank).map((key) => [key, card?.bankAccount?.[key as BankField] ?? ''])),
  } as Record<string, string>
}

/** The stored fields behind those that were changed. */
function fieldsOf(changed: Record<string, string>, typed: Record<string, string>) {
  // Asks whether the key is there, not whether it has a value: an emptied phone arrives as '' and
  // must still be written.
  const has = (key: string) => Object.hasOwn(changed, key)
  const fields: Record<string, unknown> = {}
  for (const key of texts) if (has(key)) fields[key] = changed[key]
  if (has('hoTen')) fields.name = changed.hoTen // other pages read the name there
  // An emptied date has no instant and is stored as null.
  for (const key of dates) if (has(key)) fields[key] = instantOf(changed[key]) ?? null
  for (const key of ['gender', 'role', 'cccd']) if (has(key)) fields[key] = changed[key]
  // The two fields are written together so that they cannot contradict each other: 'inactive' and
  // 'resigned' both set `disabled` to true, 'active' sets it to false.
  if (has('status')) Object.assign(fields, { status: changed.status, disabled: changed.status !== 'active' })
  if (Object.keys(bank).some(has)) {
    // The account is one stored object, so a change of the branch alone still sends all four
    // parts, taken from what was typed. With all four empty it becomes null.
    const account = Object.fromEntries(Object.keys(bank).map((key) => [key, typed[key] ?? '']))
    fields.bankAccount = Object.values(account).some(Boolean) ? account : null
  }
  return fields as Partial<Personnel> & Pick<PersonnelPrivate, 'cccd' | 'bankAccount'>
}

/**
 * `save` and `addPerson` stand outside the opening function and reach the dialog through this
 * variable to mark its fields.
 */
let form: Form | undefined
/** A slow answer must not bring a second dialog for a second press. */
let reading = false

/**
 * An id that is not in the list opens nothing. For a known person an administrator first waits for
 * the private card; everybody else gets the dialog without its fields.
 */
export async function openEmployeeForm(id?: string) {
  if (reading) return
  const person = NhansuState.allPersonnel.find((one) => one.id === id)
  if (id && !person) return
  const admin = NhansuPerms.isAdmin(NhansuState.currentUser)
  let card: PersonnelPrivate | undefined
  if (person && admin) {
    reading = true
    try {
      card = await NhansuServices.loadPersonnelPrivate(person.id)
    } catch (error) {
      return void failed(error) // over what was not read nothing may be saved
    } finally {
      // Released after failure as well, or no further dialog could be opened until the page is
      // reloaded.
      reading = false
    }
  }

  const { type, id: chosen, deptId, factoryId } = NhansuState.selection
  const within = NhansuPerms.departmentsFor(NhansuState.currentUser!)
  const unit = type === 'department' ? chosen : deptId
  // A new person starts in the unit selected on the page. A department outside the user's reach
  // presets nothing. Without a limit `within?.includes` is undefined, not false, so the selection
  // stands.
  const start =
    unit && within?.includes(unit) === false
      ? {}
      : {
          department: unit,
          team: type === 'team' ? chosen : undefined,
          factory: type === 'factory' ? chosen : factoryId,
        }
  // Someone limited to certain departments begins with the first of his own if nothing else was
  // preset.
  if (within && !start.department) start.department = within[0]
  const departments = departmentChoices().filter(({ value }) => !within || within.includes(value))
  // `start` counts only for a new person; it goes through the same conversion, so that the presets
  // are also what the typed values are compared with.
  const shown = shownOf(person ?? start, card)
  const levelOf = (position: string) => NhansuState.positions.find((one) => one.id === position)?.level
  // For a director the department, position and status are locked unless an administrator edits.
  // The level is looked up through the position.
  const disabled = !admin && !!person && isDirector(person, levelOf)
  const select = (key: string, label: string, options: FormField['options'], placeholder?: string) =>
    ({ key, label, type: 'select', options, placeholder }) as const
  const fields: FormField[] = [
    { key: 'hoTen', label: 'Họ và tên *' },
    { key: 'employeeCode', label: 'Mã NV' },
    ...(person ? [] : account),
    select('gender', 'Giới tính', withStored(sexes, shown.gender), '-- Chọn --'),
    { key: 'dateOfBirth', label: 'Ngày sinh', type: 'date' },
    { key: 'phone', label: 'Số điện thoại', type: 'tel' },
    { key: 'personalEmail', label: 'Email cá nhân' },
    { key: 'work', type: 'section', label: 'Công việc' },
    select('factory', 'Nhà máy', withStored(factoryChoices(), shown.factory), '-- Chọn --'),
    {
      ...select(
        'department',
        'Phòng ban',
        withStored(departments, shown.department, NhansuState.deptName(shown.department)),
        '-- Chọn --',
      ),
      disabled,
      // The teams on offer belong to one department, and the factory is set to that of the new
      // department, so the three do not contradict each other.
      onChange(department, typed, open) {
        open.setFieldOptions('team', teamChoices(department))
        open.setValue('factory', factoryOf(department))
      },
    },
    select(
      'team',
      'Tổ',
      withStored(teamChoices(shown.department!), shown.team, NhansuState.teamName(shown.team)),
      '-- Chọn tổ --',
    ),
    { ...select('position', 'Chức vụ', withStored(positionChoices(), shown.position), '-- Chọn --'), disabled },
    { key: 'hireDate', label: 'Ngày vào', type: 'date' },
    { key: 'contractType', label: 'Loại hợp đồng' },
    {
      ...select('status', 'Trạng thái', choicesOf(statuses)),
      disabled,
      hint: disabled ? 'Phòng ban, chức vụ và trạng thái của lãnh đạo do quản trị viên cập nhật.' : undefined,
    },
    // Nobody takes his own administration away by mistake.
    ...(admin && person?.id !== NhansuState.currentUser?.id
      ? [
          {
            ...select('role', 'Vai trò hệ thống', choicesOf(NhansuState.ROLE_LABELS)),
            hint: 'Quyền theo ứng dụng cấp ở trang Phân quyền.',
          },
        ]
      : []),
    { key: 'home', type: 'section', label: 'Địa chỉ' },
    { key: 'permanentAddress', label: 'Thường trú', full: true },
    { key: 'currentAddress', label: 'Nơi ở hiện nay', full: true },
    ...(admin
      ? ([
          { key: 'private', type: 'section', label: 'CCCD và tài khoản ngân hàng (chỉ quản trị viên xem được)' },
          { key: 'cccd', label: 'Số CCCD' },
          ...Object.entries(bank).map(([key, label]) => ({ key, label })),
        ] satisfies FormField[])
      : []),
  ]
  /** A field with a value of the record, as people read them. */
  const wordsFor = (key: string, value = '') => {
    // Used to tell what somebody else has entered. For 'status' and 'resigned' it gives: Trạng
    // thái “Nghỉ việc”. The star of required fields is cut off, a day is written as people read
    // it, and a value without a label stands as it is.
    const { label = key, options } = fields.find((one) => one.key === key) ?? {}
    const choice = Array.isArray(options) && (options as Choice[]).find((one) => one.value === value)?.label
    return `${String(label).replace(' *', '')} “${choice || (isDay(value) ? showDay(value) : value)}”`
  }
  form = ModalForm.create('hrEmployee', {
    saveLabel: 'Lưu',
    leaveOutside: false,
    titleConfig: { create: '➕ Thêm nhân sự', edit: '✏️ Sửa nhân sự' },
    fields,
    footerExtra: person && admin ? html`${passwordButton(person)}` : undefined,
    // `shown` goes along as it was at the opening; only against that can `save` tell what this
    // user changed.
    onSave: (typed) => save(typed, shown, person, wordsFor),
  })
  form.open({ ...shown, id: person?.id })
}

/**
 * Stands below its use without harm: the functions that read it run only after the whole module
 * has been evaluated.
 */
const sexes = [
  { value: 'male', label: 'Nam' },
  { value: 'female', label: 'Nữ' },
]
/**
 * Offered only for a new person, since these two fields create the sign-in account and are not
 * kept in the record.
 */
const account: FormField[] = [
  { key: 'username', label: 'Tên đăng nhập *', hint: `Tài khoản: tên đăng nhập@${settings.mailDomain}` },
  {
    key: 'password',
    label: 'Mật khẩu *',
    type: 'password',
    placeholder: `Tối thiểu ${SHORTEST_PASSWORD} ký tự`,
  },
]

async function save(
  data: Record<string, unknown>,
  shown: Record<string, string>,
  person: Employee | undefined,
  wordsFor: (key: string, value?: string) => string,
) {
  // Everything is trimmed but the password, where a blank at either end may be meant.
  const typed = Object.fromEntries(
    Object.entries(data).map(([key, value]) => [key, key === 'password' ? String(value) : String(value ?? '').trim()]),
  )
  // Taken out here so that neither reaches the comparison or the stored record. When a person is
  // edited the fields do not exist and both are ''.
  const { username = '', password = '', ...values } = typed
  values.employeeCode = codeIn(PERSONNEL_FIELDS, 'employeeCode', values.employeeCode ?? '', shown.employeeCode)
  // '012 345' becomes '012345'. Text without a single digit is kept as typed, so the checks see it
  // instead of an empty field. An unchanged number is left alone, or removing its blanks would
  // count as a change.
  if (values.cccd && values.cccd !== shown.cccd) values.cccd = values.cccd.replace(/\D/g, '') || values.cccd
  const changed = changedFields(values, shown) as Record<string, string>
  const { cccd, employeeCode: code } = changed
  // The person himself and those who are out are no rivals in the checks that follow.
  const others = NhansuState.allPersonnel.filter((one) => one.id !== person?.id && !isOut(one))
  // Asked only for a new or changed number. If the lookup fails, nobody counts as a holder and the
  // save goes on.
  const holders = cccd ? await NhansuServices.holdersOfCard(cccd).catch((): string[] => []) : []
  // The checks of `problemOf` come first; the declared ones are looked at only if these find
  // nothing. A fault marked `unlikely` does not stop the save here.
  const problem =
    problemOf(typed, changed, others, holders) ??
    faultsOf(PERSONNEL_FIELDS, changed, undefined, values).find(({ unlikely }) => !unlikely)
  if (problem) return wrong(form!, problem.field, problem.text)

  const doubt = code ? await othersNumber(code, values.hoTen!) : ''
  const lost =
    person && changed.status === 'resigned'
      ? `Nghỉ việc: ảnh và dữ liệu khuôn mặt của ${values.hoTen} bị xóa ngay, không lấy lại được. Chỉ tạm nghỉ thì chọn “Tạm ngưng”.`
      : ''
  // The doubt about the number and the warning of the loss are put in one step, without the empty
  // ones. It comes before any write, since the loss cannot be undone.
  if (!(await askOnce([doubt, lost].filter(Boolean), form!))) return false
  // A new person gets all typed values and not `changed`: a preset department equals what was
  // shown, so it would be missing from the changes.
  if (!person) return addPerson(username, password, values)

  // Filled by `look`, which gets the stored record during the save, and read only after it.
  let theirs: string[] = []
  const look = (stored: Personnel) => {
    // The stored record passes through the same conversion as the form, so the texts compare. The
    // private card is not part of it, which is why card number and bank fields are left out of the
    // comparison below.
    const now = shownOf(employeeOf({ ...stored, id: person.id }), undefined)
    // Someone else's change counts if it differs from both the opening and the new value. Opened
    // as '1', stored now as '2', typed '3': reported. Typed '2' as well: both agree, and nothing
    // is said.
    const isTheirs = (key: string) =>
      key !== 'cccd' && !(key in bank) && now[key] !== shown[key] && now[key] !== values[key]
    // Only the fields that this save writes are examined; the others are not sent.
    theirs = Object.keys(changed).flatMap((key) => (isTheirs(key) ? wordsFor(key, now[key]) : []))
  }
  // An older mark would go on making him an administrator.
  const mark = person.isAdmin !== undefined && 'role' in changed && { isAdmin: changed.role === 'admin' }
  const fields = { ...fieldsOf(changed, values), ...mark }
  if (!(await store(() => NhansuServices.savePersonnel(person.id, fields, look)))) return false

  if (theirs.length) showToast(mineStays(theirs), 'warning')
  // 'inactive' counts as having left here just as 'resigned' does.
  const hasLeft = 'status' in changed && changed.status !== 'active'
  // Who comes back has again what nobody took from him when he left.
  if ('status' in changed || 'department' in changed) {
    // `??` and not `||`: a department that was just emptied is '' and must not fall back to the
    // former one.
    const department = changed.department ?? person.department ?? ''
    // Who leaves has no department to compare with, so undefined is passed; otherwise it is the
    // department in which he now belongs.
    const kept = await whatStays(person, NhansuState.allTeams, hasLeft ? undefined : department)
    if (kept) showToast(kept, 'warning', TO_READ)
  }
  // Looked up only when the number has changed and the person was not made to leave in the same
  // save.
  const twice = 'employeeCode' in changed && !hasLeft && (await formerNumber(person))
  if (twice) showToast(twice, 'warning', TO_READ)
  return true
}

function addPerson(username: string, password: string, values: Record<string, string>) {
  // Empty fields are dropped, so a new record holds only what was filled in.
  const filled = Object.fromEntries(Object.entries(values).filter(([, value]) => value))
  // 'user' stands before the spread, so a role chosen in the form replaces it.
  const record = { role: 'user' as GlobalRole, ...fieldsOf(filled, values) }
  // A known problem with the account is shown at its field, but the error is thrown on in any
  // case. Without that the refusal would count as a success and the message of the new person
  // would appear.
  const refused = (error: unknown) => {
    const problem = accountProblem(error)
    if (problem) form!.setFieldError(problem.field, problem.text)
    throw problem ? new Error(problem.text) : error
  }
  const add = () => NhansuServices.createPersonnelWithAuth(username, password, record).catch(refused)
  return store(add, 'Đã thêm nhân sự')
}

const passwordButton = (person: Employee) =>
  button('🔑 Đặt mật khẩu', () => openPassword(person), { look: 'btn btn-outline-secondary me-auto' })

/** For people who cannot sign in any more. */
export function openPassword(person: Employee) {
  openDialog({
    title: `🔑 Đặt mật khẩu cho ${person.hoTen}`,
    // The id of the dialog is part of the input's id, which ties the label to the input of this
    // very dialog.
    body: ({ element }) =>
      html`<p>Người này sẽ bị đăng xuất khỏi mọi thiết bị và phải đăng nhập lại bằng mật khẩu mới.</p>
        <label class="form-label k-req" for="${element.id}-new">Mật khẩu mới</label>
        <input
          class="form-control"
          id="${element.id}-new"
          type="password"
          autocomplete="new-password"
          placeholder="Tối thiểu ${SHORTEST_PASSWORD} ký tự"
        />`,
    save: {
      label: 'Đặt mật khẩu',
      // The password is sent as typed, without trimming. A failure leaves `run` as a rejection, so
      // the message of success is reached only after the change was accepted.
      async run({ element }) {
        await NhansuServices.setUserPassword(person.id, element.querySelector('input')!.value)
        showToast('Đã đặt mật khẩu', 'success')
      },
    },
  })
}
