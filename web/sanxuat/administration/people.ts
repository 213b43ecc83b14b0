// The people of the chosen factory, and sign-in accounts for new ones.
import { html } from 'lit-html'
import type { Choice } from '#components/choices'
import { showConfirm } from '#components/dialog'
import { type Form, ModalForm } from '#components/forms/modal-form'
import { saveForm } from '#components/forms/save-form'
import { redraw, typed as textIn } from '#components/screens'
import { assignmentsOf } from '#nhansu/core/people'
import { type Team, TEAMS } from '#records/departments'
import { factories } from '#records/factories'
import { isEmployed, type Personnel, PERSONNEL, nameOfPerson } from '#records/personnel'
import * as organisation from '#sanxuat/organisation'
import { collection, db, doc, getDocs, limit, query, serverTimestamp, setDoc } from '#utils/db'
import { updateDoc, where } from '#utils/db'
import { changedFields } from '#utils/together/merged-members'
import { modules } from '#utils/modules'
import { accountProblem, createAccount } from '#utils/account/new-account'
import { notify } from '#utils/notify'
import { settings } from '#utils/settings'
import { compareText } from '#utils/text'
import { readRows } from '#utils/lists/whole-collection'
import { departmentName, departmentOf } from './departments'
import { loadPositions, positionName, positions } from './positions'
import {
  requireAdmin,
  addButton,
  editButton,
  tellFailed,
  numberedList,
  type ReadingState,
  rowActions,
  tellSaved,
  tellWrong,
} from './shared'

type Person = Personnel & { id: string }

const SEARCH = 'adminPersonnelSearch'
const LEAST_LENGTH = 6

const people = { rows: [] as Person[], factory: '', state: 'quiet' as ReadingState }

const here = () => modules.currentFactory ?? ''

/** Of the main assignment, as the rights read it. */
const names = { department: departmentName, position: positionName }

const catalogs = () =>
  Promise.all([organisation.departmentsReady(), positions.rows.length ? undefined : loadPositions()])

export async function loadPersonnel() {
  const factory = here()
  if (people.factory !== factory) Object.assign(people, { factory, rows: [] })
  people.state = 'loading'
  redraw()
  try {
    await catalogs()
    const all = await readRows<Person>(collection(db, PERSONNEL))
    if (factory !== here()) return
    people.rows = all
      .filter(isEmployed)
      .filter((person) => (!!person.factory && person.factory === factory) || !!departmentOf(person.department))
      .sort((a, b) => compareText(a.hoTen, b.hoTen))
    people.state = 'ready'
  } catch (error) {
    console.error('[people]', error)
    people.state = 'failed'
    notify('Lỗi tải nhân sự', 'error')
  }
  redraw()
}

// ---- the form

/** What is stored stays to be chosen, also where it lies outside the factory. */
const withStored = (offered: Choice[], stored: string | undefined, label: (value: string) => string) =>
  !stored || offered.some(({ value }) => value === stored)
    ? offered
    : [...offered, { value: stored, label: label(stored) }]

const factoryChoices = () =>
  Object.entries(factories).map(([value, { shortName }]) => ({ value, label: `${value} - ${shortName}` }))

function departmentChoices() {
  const { parent, children } = organisation.scope
  return [...(parent ? [parent] : []), ...children].map(({ id, name = '' }) => ({ value: id, label: name }))
}

let form: Form | undefined

export async function openPersonnelModal(id?: string) {
  try {
    await catalogs()
  } catch (error) {
    return void tellFailed('Lỗi tải bộ phận: ', error)
  }
  const person = people.rows.find((one) => one.id === id)
  const shown = person && {
    id: person.id,
    hoTen: nameOfPerson(person),
    factory: person.factory ?? '',
    department: departmentOf(person.department)?.id ?? person.department ?? '',
    position: person.position ?? '',
    phone: person.phone ?? '',
  }
  const account = [
    {
      key: 'username',
      label: 'Tên đăng nhập (username) *',
      hint: `Sẽ tạo tài khoản: username@${settings.mailDomain}`,
    },
    { key: 'password', label: 'Mật khẩu *', type: 'password', placeholder: 'Tối thiểu 6 ký tự' } as const,
  ]
  const positionChoices = positions.rows.map((one) => ({ value: one.id, label: one.name ?? '' }))
  form = ModalForm.create('adminPerson', {
    titleConfig: { create: 'Thêm nhân sự mới', edit: 'Sửa nhân sự' },
    saveLabel: 'Lưu',
    fields: [
      { key: 'hoTen', label: 'Họ và Tên *', full: true },
      ...(person ? [] : account),
      {
        key: 'factory',
        label: 'Nhà máy',
        type: 'select',
        placeholder: '-- Chọn --',
        defaultValue: here(), // else the new person would not stand in the list behind
        options: withStored(factoryChoices(), shown?.factory, String),
      },
      {
        key: 'department',
        label: 'Bộ phận',
        type: 'select',
        placeholder: '-- Chọn --',
        options: withStored(departmentChoices(), shown?.department, departmentName),
      },
      {
        key: 'position',
        label: 'Chức vụ',
        type: 'select',
        placeholder: '-- Chọn --',
        options: withStored(positionChoices, shown?.position, positionName),
      },
      { key: 'phone', label: 'Số điện thoại', type: 'tel' },
    ],
    onSave: (typed) => store(typed, person),
  })
  form.open(shown)
}

export const savePersonnel = () => form?.save()

async function store(typed: Record<string, any>, person?: Person) {
  if (!requireAdmin('Chỉ admin được thêm/sửa nhân sự')) return false
  const text = (key: string) => String(typed[key] ?? '').trim()
  const name = text('hoTen')
  if (!name) return tellWrong(form!, 'hoTen', 'Vui lòng nhập họ tên')
  const fields = {
    hoTen: name,
    name,
    factory: text('factory'),
    department: text('department'),
    position: text('position'),
    phone: text('phone'),
  }
  try {
    if (person) {
      const changed = changedFields(fields, person)
      const moved = 'department' in changed || 'position' in changed
      await saveForm<Personnel>({
        at: doc(db, PERSONNEL, person.id),
        shown: person,
        mine: fields,
        stamps: { ...(moved && assignmentsOf({ ...person, ...fields }, names)), updatedAt: serverTimestamp() },
        done: 'Cập nhật nhân sự thành công',
      })
      if ('factory' in changed) tellDepartment(fields)
      if ('factory' in changed || 'department' in changed) void tellWhatStays(person, fields.department)
    } else if (!(await add(fields, text('username'), String(typed.password ?? '')))) return false
  } catch (error) {
    const problem = accountProblem(error)
    return problem ? tellWrong(form!, problem.field, `Lỗi: ${problem.text}`) : tellFailed('Lỗi: ', error)
  }
  void loadPersonnel()
  return true
}

/** The form offers the departments of the factory in view. */
function tellDepartment({ hoTen, factory, department }: Personnel) {
  const former = organisation.allDepartments.find(({ id }) => id === department)
  if (!factory || !former?.factory || former.factory === factory) return
  const words = `${hoTen} vẫn ở bộ phận ${former.name} của NM ${former.factory}: mở NM ${factory} rồi chọn bộ phận mới.`
  notify(words, 'warning')
}

/** What others have to change. `department`: the new one, none for somebody who is out. */
async function tellWhatStays(person: Person, department?: string) {
  try {
    const { whatStays } = await import('#nhansu/what-stays')
    const kept = await whatStays(person, await readRows<Team & { id: string }>(collection(db, TEAMS)), department)
    if (kept) notify(kept, 'warning')
  } catch (error) {
    console.warn('[people]', error)
  }
}

async function add(fields: Personnel, username: string, password: string) {
  if (!username) return tellWrong(form!, 'username', 'Vui lòng nhập tên đăng nhập')
  if (password.length < LEAST_LENGTH) return tellWrong(form!, 'password', 'Mật khẩu phải có ít nhất 6 ký tự')
  const same = query(collection(db, PERSONNEL), where('username', '==', username), limit(1))
  const taken = await getDocs(same).catch((error: unknown) => console.warn('[people]', error)) // the account tells
  if (taken?.size) return tellWrong(form!, 'username', 'Username đã tồn tại!')
  const email = `${username}@${settings.mailDomain}`
  const at = serverTimestamp()
  const record = {
    ...fields,
    ...assignmentsOf(fields, names),
    username,
    email,
    status: 'active',
    disabled: false,
    role: 'user',
  }
  await createAccount(email, password, (uid) =>
    setDoc(doc(db, PERSONNEL, uid), { ...record, createdAt: at, updatedAt: at }),
  )
  notify('Thêm nhân sự thành công', 'success')
  return true
}

/** The person is out at once, on every page and on the server. */
export async function togglePersonnelStatus(id: string) {
  if (!requireAdmin('Chỉ admin được đổi trạng thái nhân sự')) return
  if (!(await showConfirm('Bạn có chắc muốn vô hiệu hóa nhân sự này?'))) return
  const gone = { status: 'inactive', disabled: true, updatedAt: serverTimestamp() }
  try {
    await tellSaved(updateDoc(doc(db, PERSONNEL, id), gone), 'Đã vô hiệu hóa')
  } catch (error) {
    return void tellFailed('Lỗi: ', error)
  }
  const person = people.rows.find((one) => one.id === id)
  if (person) void tellWhatStays(person)
  await loadPersonnel()
}

// ---- the list

const factoryName = (code = '') =>
  Object.hasOwn(factories, code) ? `${code} - ${factories[code as keyof typeof factories].shortName}` : code

export function peopleView() {
  const search = textIn(SEARCH).toLowerCase()
  const found = people.rows.filter((person) =>
    [nameOfPerson(person), person.phone, departmentName(person.department), positionName(person.position)].some(
      (text) => (text ?? '').toLowerCase().includes(search),
    ),
  )
  return html`<div class="k-bar mb-2">
      ${addButton('+ Thêm nhân sự', () => openPersonnelModal())}
      <div class="k-push">
        <input
          class="form-control"
          type="search"
          id=${SEARCH}
          placeholder="Tìm kiếm theo tên, SĐT..."
          aria-label="Tìm kiếm theo tên, SĐT..."
          @input=${redraw}
        />
      </div>
    </div>
    ${numberedList({
      heads: ['STT', 'Họ và Tên', 'Nhà máy', 'Chức vụ', 'Bộ phận', 'SĐT', 'Thao tác'],
      rows: found,
      state: people.state,
      again: loadPersonnel,
      empty: search ? 'Không tìm thấy nhân sự phù hợp' : 'Chưa có nhân sự',
      cells: (person, number) =>
        html`<td class="k-off">${number}</td>
          <td class="k-called"><b>${nameOfPerson(person)}</b></td>
          <td>${factoryName(person.factory)}</td>
          <td>${positionName(person.position)}</td>
          <td data-label="Bộ phận">${departmentName(person.department)}</td>
          <td data-label="SĐT">${person.phone}</td>
          ${rowActions(
            editButton(() => openPersonnelModal(person.id)),
            {
              icon: '🚫 Vô hiệu hóa',
              title: 'Vô hiệu hóa',
              run: () => togglePersonnelStatus(person.id),
              danger: true,
            },
          )}`,
    })}`
}
