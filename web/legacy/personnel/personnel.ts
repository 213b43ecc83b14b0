// `Personnel`: the people of the company, or of one's own department, with their accounts.
import { API, personnelQuery, saySaved, type WriteResult } from '#legacy/data/api'
import { ErrorHandler } from '#legacy/data/error-handler'
import { readWhole } from '#legacy/data/read'
import { UI } from '#legacy/kit/ui'
import { Auth } from '#legacy/sign-in/auth'
import { Helpers } from '#legacy/utilities/helpers'
import { asTyped, type FormRule, Validation } from '#legacy/utilities/validation'
import { SHORTEST_PASSWORD } from '#nhansu/constants'
import { DEPARTMENTS, FACTORIES, POSITIONS, TEAMS } from '#records/departments'
import { isEmployed, PERSONNEL } from '#records/personnel'
import { showToast, Toast } from '#components/toast'
import { keeperOf, mayKeep, type Person, withRole } from './rights'

/**
 * The order here is the order of the choices in the form.
 */
const ROLES: Record<string, { label: string; color: string; background: string }> = {
  admin: { label: 'Admin', color: 'var(--k-bad)', background: 'var(--k-bad-soft)' },
  vpp: { label: 'Quản lý', color: 'var(--k-info)', background: 'var(--k-info-soft)' },
  user: { label: 'Nhân viên', color: 'var(--k-ok)', background: 'var(--k-ok-soft)' },
}
/**
 * `hasOwn` keeps a stored role such as `constructor` from finding an inherited member. An unknown
 * role is shown as it is stored.
 */
const roleLabel = (role = '') => (Object.hasOwn(ROLES, role) ? ROLES[role]!.label : role)

type Row = Person & { id: string }
type Stored = Parameters<typeof import('#nhansu/what-stays').whatStays>[0]
type Named = {
  id: string
  name?: string
  level?: number | null
  factory?: string
  department?: string
  managerId?: string
}

/**
 * `list` holds the people the signed-in person may see, `filtered` those that the search and
 * filters leave. Both are replaced, not changed in place; the table and the export read
 * `filtered`, the actions look people up in `list`.
 */
let list: Row[] = []
let filtered: Row[] = []
let departments: Named[] = []
/** As people tell them apart: each factory has its "Ban điều hành". */
let shownDepartments: Named[] = []
let positions: Named[] = []
let teams: Named[] = []
let factories: Named[] = []
/**
 * Ids of the teams that the signed-in person leads. It stays empty for the roles
 * `findManagedTeams` skips, and `keeper` and `canEditPerson` judge by it, so it must be read
 * before them.
 */
let managedTeams: string[] = []
let loading = false
/**
 * Counted from 1. It may lie outside the range for a while; `draw` brings it back.
 */
let page = 1
const PAGE_SIZE = 50

/** The person in the form, and what the form first showed of him. */
let editing: { id: string; shown: Record<string, string> } | null = null

const me = () => Auth.userProfile as Person | null
const keeper = () => keeperOf(me(), managedTeams)
const canCreatePersonnel = () => !!keeper()
/**
 * Undefined for a position that the catalog does not have, or while the catalogs are not loaded.
 */
const levelOf = (id: string) => positions.find((one) => one.id === id)?.level
const canEditPerson = (person: Person) => mayKeep(me(), managedTeams, person, levelOf)

// ---- elements

const field = (id: string) => document.getElementById(id) as HTMLInputElement | HTMLSelectElement | null
const valueOf = (id: string) => field(id)?.value ?? ''
/**
 * A select turns blank when it is given a value without an option, so the missing option has to be
 * added before the value is set. An empty text adds none.
 */
function setValue(id: string, value: unknown) {
  const element = field(id)
  if (!element) return
  const text = asTyped(value)
  // Something that the catalogs do not know any more, or a role that is no choice, stays with its person.
  if (element instanceof HTMLSelectElement && text && ![...element.options].some((one) => one.value === text))
    element.add(new Option(text, text))
  element.value = text
}
function lock(locked: boolean, ...ids: string[]) {
  for (const id of ids) {
    const element = field(id)
    if (element) element.disabled = locked
  }
}
const say = (id: string, text: unknown) => {
  const element = document.getElementById(id)
  if (element) element.textContent = String(text)
}

/**
 * Replaces all options, also those that `setValue` added for a single person, and the choice falls
 * back to the empty first one. Values must therefore be set afterwards.
 */
function fillSelect(id: string, first: string, rows: readonly Named[]) {
  const select = field(id)
  if (!select) return
  // The text goes into `innerHTML`, so ids and names from the catalogs are escaped.
  const option = (value: string, label: unknown) =>
    `<option value="${Validation.sanitizeHTML(value)}">${Validation.sanitizeHTML(label)}</option>`
  select.innerHTML = option('', first) + rows.map((row) => option(row.id, row.name)).join('')
}
const CHOOSE = '-- Chọn --'
/**
 * The default is looked up at each call, so it is the catalog as last loaded.
 */
const offerTeams = (some = teams) => fillSelect('personnelTeam', CHOOSE, some)

/** Only administrators give the administrators' role. */
const offerRoles = () =>
  fillSelect(
    'personnelRole',
    CHOOSE,
    Object.keys(ROLES)
      .filter((role) => role !== 'admin' || me()?.role === 'admin')
      .map((id) => ({ id, name: roleLabel(id) })),
  )

function offerChoices() {
  fillSelect('personnelDept', CHOOSE, shownDepartments)
  fillSelect('personnelPosition', CHOOSE, positions)
  fillSelect('personnelFactory', CHOOSE, factories)
  offerTeams()
  offerRoles()
}

// ---- loading

async function loadDropdowns() {
  try {
    const catalogs = [DEPARTMENTS, POSITIONS, TEAMS, FACTORIES]
    // If one catalog fails, nothing is assigned, and the four stay as they were, together.
    const read = await Promise.all(catalogs.map((name) => readWhole(name, { orderBy: 'name' })))
    ;[departments, positions, teams, factories] = read as [Named[], Named[], Named[], Named[]]
    shownDepartments = departments.map((one) => {
      // Alone means that no other department has the same name. Two called "Ban điều hành" each
      // get their factory's name behind it, as "Ban điều hành · " and the factory. `departments`
      // keeps the plain names, which are the ones `names` hands on for storing.
      const isAlone = departments.every(({ id, name }) => id === one.id || name !== one.name)
      return isAlone || !one.factory ? one : { ...one, name: `${one.name} · ${nameOf(factories, one.factory)}` }
    })
    fillSelect('personnelDeptFilter', 'Tất cả phòng ban', shownDepartments)
    offerChoices()
  } catch (error) {
    ErrorHandler.handle(error, 'Personnel.loadDropdowns')
  }
}

async function findManagedTeams() {
  // Emptied before anything else, so that neither another person's teams nor those of an earlier
  // visit remain when the read is skipped or fails.
  managedTeams = []
  const person = me()
  if (!person || ['admin', 'vpp', 'manager'].includes(person.role ?? '')) return
  try {
    const led = await readWhole(TEAMS, { where: [['managerId', '==', Auth.currentUser?.uid]] })
    managedTeams = led.map(({ id }) => id)
  } catch (error) {
    // Only logged: the page still opens, with no team to lead.
    ErrorHandler.logError(error, 'Personnel.findManagedTeams')
  }
}

async function readPeople(): Promise<Row[]> {
  const person = me()
  // Whoever is no administrator and has no department sees nobody. This must come before the
  // query, where an undefined department is what an administrator passes.
  if (!person || (person.role !== 'admin' && !person.department)) return []
  const department = person.role === 'admin' ? undefined : person.department
  const stored = (await readWhole(PERSONNEL, personnelQuery({ department }))) as Row[]
  // By both fields, as the sign-in goes: older records say it in one of them.
  const people = stored.map((one) => ({ ...withRole(one), disabled: !isEmployed(one) }))
  // A leader sees only the members of the teams he leads; people without a team are not among
  // them.
  return keeper() === 'leader' ? people.filter(({ team }) => managedTeams.includes(team ?? '')) : people
}

/** What the list rests on may not have come either. */
async function loadAll() {
  // The order matters: `loadList` asks `keeper`, which needs the teams led, and drawing needs the
  // catalogs for names and levels. Both steps handle their own errors, so the list is read even if
  // they fail.
  await loadDropdowns()
  await findManagedTeams()
  await loadList()
  const add = document.getElementById('personnelAddBtn')
  if (add) add.style.display = canCreatePersonnel() ? '' : 'none'
}

async function loadList() {
  // A call during another one returns at once and does not wait for it.
  if (loading) return
  loading = true
  const uncover = UI.showLoading('Đang tải danh sách nhân sự...', 'personnelTableContainer')
  try {
    list = await readPeople()
    // The filters are applied again but the page is kept, so after a change one is still where one
    // was, unless the list has become too short.
    choose()
    say('personnelStatTotal', list.length)
    say('personnelStatActive', list.filter(({ disabled }) => disabled !== true).length)
    say('personnelStatAdmin', list.filter(({ role }) => role === 'admin').length)
    draw()
  } catch (error) {
    ErrorHandler.handle(error, 'Personnel.loadList')
    ErrorHandler.showErrorState('personnelTableContainer', 'Không thể tải danh sách nhân sự', loadAll)
  } finally {
    uncover()
    loading = false
  }
}

// ---- the table

const nameOf = (catalog: readonly Named[], id = '') => catalog.find((one) => one.id === id)?.name || id
const { sanitizeHTML } = Validation

function badge(role = '') {
  const { color, background } = ROLES[role] ?? { color: 'var(--k-idle)', background: 'var(--k-idle-soft)' }
  return role
    ? `<span class="badge" style="color:${color};background:${background}">${sanitizeHTML(roleLabel(role))}</span>`
    : ''
}

/**
 * The buttons carry only what to do and for whom; the click handler in `draw` reads both from
 * their data attributes. `edit`, `toggleStatus` and `resetPassword` check the right again.
 */
function actions(person: Row) {
  if (!canEditPerson(person)) return ''
  const button = (run: string, label: string) =>
    `<button type="button" class="btn btn-link p-1" data-run="${run}" data-person="${sanitizeHTML(person.id)}">${label}</button>`
  return [
    button('edit', '✏️ Sửa'),
    button('toggleStatus', person.disabled ? '✅ Kích hoạt' : '🚫 Vô hiệu hóa'),
    button('resetPassword', '🔑 Mật khẩu'),
  ].join('')
}

function draw() {
  const container = document.getElementById('personnelTableContainer')
  if (!container) return
  const totalPages = Math.ceil(filtered.length / PAGE_SIZE)
  // 120 people make 3 pages, so a wanted page 9 becomes 3. Without people there are 0 pages, and
  // `|| 1` keeps the page at 1.
  page = Math.min(Math.max(page, 1), totalPages || 1)
  UI.renderTable<Row>('personnelTableContainer', {
    data: filtered.slice((page - 1) * PAGE_SIZE, page * PAGE_SIZE),
    columns: [
      {
        key: 'hoTen',
        label: 'Họ tên',
        // What `render` returns is markup, so names are escaped here.
        render: (name, { username }) =>
          `<b>${sanitizeHTML(name)}</b><br><small class="text-secondary">${sanitizeHTML(username)}</small>`,
      },
      { key: 'phone', label: 'Số điện thoại' },
      { key: 'department', label: 'Phòng ban', render: (id: string) => sanitizeHTML(nameOf(shownDepartments, id)) },
      { key: 'position', label: 'Chức vụ', render: (id: string) => sanitizeHTML(nameOf(positions, id)) },
      { key: 'role', label: 'Vai trò', render: badge },
      {
        key: 'disabled',
        label: 'Trạng thái',
        render: (disabled) =>
          disabled === true ? '<span class="k-st">Vô hiệu</span>' : '<span class="k-st ok">Hoạt động</span>',
      },
      { key: 'id', label: 'Thao tác', render: (_, person) => actions(person) },
    ],
    pagination: totalPages > 1 ? { currentPage: page, totalPages, onPageChange: 'Personnel.showPage' } : null,
  })
  // Assigned, not added: `draw` runs again and again on the same container, and added listeners
  // would pile up until one click ran an action several times.
  container.onclick = ({ target }) => {
    // `closest` also finds the button when something inside it was hit. A click elsewhere gives no
    // `run`, and nothing happens.
    const { run, person = '' } = (target as Element).closest<HTMLElement>('[data-run]')?.dataset ?? {}
    if (run === 'edit') edit(person)
    else if (run === 'toggleStatus') void toggleStatus(person)
    else if (run === 'resetPassword') void resetPassword(person)
  }
}

/** What the search and the filters choose, also after the list was read again. */
function choose() {
  const search = valueOf('personnelSearch').toLowerCase()
  const [department, role, status] = ['Dept', 'Role', 'Status'].map((name) => valueOf(`personnel${name}Filter`))
  filtered = list.filter((person) => {
    // One text of name, username and phone, without the missing ones, so a search may hit any of
    // them.
    const text = asTyped([person.hoTen, person.username, person.phone].filter(Boolean).join(' ')).toLowerCase()
    // An empty filter lets everyone through. For the status both sides are compared as yes or no:
    // `inactive` asks for disabled people, any other choice for the rest.
    return (
      text.includes(search) &&
      (!department || person.department === department) &&
      (!role || person.role === role) &&
      (!status || (status === 'inactive') === (person.disabled === true))
    )
  })
}

/**
 * Another choice begins on the first page; the reload in `loadList` calls `choose` alone and keeps
 * the page.
 */
function filter() {
  choose()
  page = 1
  draw()
}

// ---- the form

const places = ['personnelDept', 'personnelTeam', 'personnelRole'] as const
const lockable = ['personnelUsername', ...places] as const

/** Whoever goes to another department leaves the former one's team and factory. */
function onMove() {
  const place = valueOf('personnelDept')
  setValue('personnelFactory', departments.find(({ id }) => id === place)?.factory ?? '')
  const team = teams.find(({ id }) => id === valueOf('personnelTeam'))
  // A team that names no department is left as it is, since it may fit the new one.
  if (team?.department && team.department !== place) setValue('personnelTeam', '')
}

function openForm(title: string, withPassword: boolean) {
  say('personnelModalTitle', title)
  const group = document.getElementById('personnelPasswordGroup')
  if (group) group.style.display = withPassword ? 'block' : 'none'
  const password = field('personnelPassword')
  // A hidden field that is still required could hold up the browser's own check of the form, so an
  // edit takes the mark away.
  if (password) password.required = withPassword
  UI.showModal('personnelModal')
}

function openAddModal() {
  const kind = keeper()
  if (!kind) return void Toast.error('Bạn không có quyền thêm nhân sự')
  // Tells `save` to create a person instead of changing one.
  editing = null
  offerChoices()
  UI.resetForm('personnelForm')
  // The form is shared with `edit`, which may have left fields locked.
  lock(false, ...lockable)
  setValue('personnelRole', 'user')
  if (kind !== 'admin') {
    setValue('personnelDept', me()!.department)
    lock(true, 'personnelDept')
  }
  if (kind === 'leader') {
    // The fuller list from `offerChoices` is replaced before the team is set. With a single team
    // there is nothing to choose and the field is locked; the role stays at the `user` set above.
    offerTeams(teams.filter(({ id }) => managedTeams.includes(id)))
    setValue('personnelTeam', managedTeams[0])
    lock(managedTeams.length === 1, 'personnelTeam')
    lock(true, 'personnelRole')
  }
  openForm('Thêm nhân sự mới', true)
}

/** The stored fields that an edit may change, by the ids of their elements. */
const fields = {
  hoTen: 'personnelHoTen',
  phone: 'personnelPhone',
  role: 'personnelRole',
  department: 'personnelDept',
  position: 'personnelPosition',
  team: 'personnelTeam',
  factory: 'personnelFactory',
} as const
/**
 * Locked fields are read like the others. Only name and phone are trimmed; the selects hold ids
 * and roles, which must stay exactly as stored.
 */
const typedFields = () =>
  Object.fromEntries(
    Object.entries(fields).map(([name, id]) => [name, /hoTen|phone/.test(name) ? valueOf(id).trim() : valueOf(id)]),
  ) as Record<keyof typeof fields, string>

function edit(id: string) {
  const person = list.find((one) => one.id === id)
  if (!person) return void Toast.error('Không tìm thấy nhân sự')
  if (!canEditPerson(person)) return void Toast.error('Bạn không có quyền sửa nhân sự này')
  offerChoices()
  UI.resetForm('personnelForm')
  lock(false, ...lockable)
  setValue('personnelUsername', person.username)
  // Goes through `setValue`, so a department or team that is gone from its catalog still appears,
  // and saving does not clear it.
  for (const [name, element] of Object.entries(fields)) setValue(element, person[name as keyof typeof fields])
  if (!person.role) setValue('personnelRole', 'user')
  // Read back from the form, not taken from the record, so that `save` compares text with text. It
  // comes after the default role: somebody stored without a role shows `user`, and that alone is
  // no change to write.
  editing = { id, shown: { ...typedFields(), username: valueOf('personnelUsername').trim() } }
  // A leader may not move people or change their role; others below the administrator may not
  // change the department.
  if (keeper() === 'leader') lock(true, ...places)
  else if (keeper() !== 'admin') lock(true, 'personnelDept')
  lock(true, 'personnelUsername') // people sign in with it: it stays as it is
  openForm('Cập nhật nhân sự', false)
}

/**
 * `save` and `edit` work on the same `editing`; once it is null, the next save would create a
 * person.
 */
function closeModal() {
  UI.hideModal('personnelModal')
  editing = null
  lock(false, ...lockable)
}

/**
 * Takes a function because loading replaces the catalog arrays, while `names` is made once. An
 * unknown id gives an empty text here, not the id as in `nameOf`.
 */
const shownName = (catalog: () => readonly Named[]) => (id: string) =>
  (id && catalog().find((one) => one.id === id)?.name) || ''
const names = { department: shownName(() => departments), position: shownName(() => positions) }

async function update({ id, shown }: NonNullable<typeof editing>, changes: object): Promise<WriteResult> {
  try {
    const { changePerson } = await import('./change')
    // `shown` is handed over itself, not a copy. On a conflict `changePerson` writes the other
    // person's value into it and throws, so a second click on save compares with that value and
    // goes through.
    await changePerson(id, changes, names, shown)
    return { success: true }
  } catch (error) {
    // Turned into a result like that of `API.createPersonnel`, so `save` treats both alike.
    ErrorHandler.logError(error, `Personnel.save:${id}`)
    return { success: false, error: ErrorHandler.parseError(error).message }
  }
}

/** `department`: the new one, none for somebody who may no longer sign in. */
async function tellWhatStays(id: string, department?: string) {
  // Looked up before the first `await`: the callers reload the list right afterwards, and this
  // keeps the record as it was before the change.
  const person = list.find((one) => one.id === id)
  if (!person) return
  const { whatStays } = await import('#nhansu/what-stays')
  const kept = await whatStays(person as Stored, teams, department)
  if (kept) showToast(kept, 'warning', 0)
}

const saveButton = () => document.querySelector<HTMLButtonElement>('#personnelModal .save-btn')

async function save() {
  const person = typedFields()
  const username = valueOf('personnelUsername').trim()
  const password = valueOf('personnelPassword')
  // Kept here because `closeModal` empties `editing` while this function still needs it.
  const open = editing
  const rules: Record<string, FormRule[]> = {
    // Some people have no account: an edit does not change that.
    ...((!open || username) && { username: ['required', 'username'] }),
    hoTen: ['required', { length: { min: 2, max: 100 } }],
    phone: ['phone'],
    role: ['required'],
    ...(!open && { password: ['required', { length: { min: SHORTEST_PASSWORD } }] }),
  }
  const typed: Record<string, string> = { ...person, username, password }
  // What stood there before may be longer or written otherwise than this page would take it.
  const judged = Object.entries(rules).filter(([name]) => typed[name] !== open?.shown[name])
  // For a new person nothing was shown before, so every rule is judged. In an edit an unchanged
  // old phone number in another form does not stand in the way of a new name.
  const { valid, errors } = Validation.validateForm(typed, Object.fromEntries(judged))
  if (!valid) return void Toast.error(Object.values(errors)[0])

  UI.setButtonLoading(saveButton(), true)
  try {
    // What others changed meanwhile stays.
    const changes = Object.fromEntries(Object.entries(person).filter(([name, value]) => value !== open?.shown[name]))
    // An edit without changes is still sent; it then writes only `updatedAt`.
    const { success, error } = open
      ? await update(open, changes)
      : await API.createPersonnel({ ...person, username, password })
    // The form stays open with what was typed, and `finally` frees the button.
    if (!success) return void Toast.error(error || (open ? 'Cập nhật thất bại' : 'Thêm nhân sự thất bại'))
    Toast.success(open ? 'Cập nhật nhân sự thành công' : 'Thêm nhân sự thành công')
    // Not awaited, so the notice holds up neither the form nor the list. Its errors need their own
    // `catch`, since the surrounding `try` does not see them.
    if (open && 'department' in changes) void tellWhatStays(open.id, person.department).catch(console.warn)
    closeModal()
    UI.setButtonLoading(saveButton(), false) // the new list may take long
    await loadList()
  } catch (error) {
    ErrorHandler.handle(error, 'Personnel.save')
  } finally {
    UI.setButtonLoading(saveButton(), false)
  }
}

// ---- status and password

/** The person, if the signed-in one may keep him. */
function kept(id: string) {
  const person = list.find((one) => one.id === id)
  // Somebody who is not in the list gives undefined without a message; only a missing right is
  // told.
  if (!person || canEditPerson(person)) return person
  Toast.error('Bạn không có quyền sửa nhân sự này')
  return undefined
}

async function toggleStatus(id: string) {
  const person = kept(id)
  if (!person) return
  try {
    const action = person.disabled ? 'kích hoạt' : 'vô hiệu hóa'
    const question = `Bạn có chắc muốn ${action} nhân sự "${person.hoTen}"?`
    if (!(await UI.confirm(question, { type: person.disabled ? 'info' : 'warning' }))) return
    const back = person.disabled && { status: 'active' } // else he would be listed as working, and could not sign in
    // Someone disabled gets `{ disabled: false, status: 'active' }`, someone active only `{
    // disabled: true }`: spreading `false` adds nothing.
    const result = await API.updateDoc(PERSONNEL, id, { disabled: !person.disabled, ...back })
    if (!result.success) return void Toast.error(result.error)
    saySaved(result, `Đã ${action} nhân sự`)
    // `person` is still the row from before the write, so this holds when he has just been
    // disabled.
    if (!person.disabled) void tellWhatStays(id).catch(console.warn)
    await loadList()
  } catch (error) {
    ErrorHandler.handle(error, 'Personnel.toggleStatus')
  }
}

async function resetPassword(id: string) {
  const person = kept(id)
  if (!person) return
  try {
    const question = `Nhập mật khẩu mới cho "${person.hoTen}":`
    const password = await UI.prompt(question, { title: 'Reset mật khẩu', type: 'password' })
    // Cancelled or left empty: nothing is changed and nothing is said.
    if (!password) return
    // The same shortest length as for a new person.
    const verdict = Validation.length(password, SHORTEST_PASSWORD)
    if (!verdict.valid) return void Toast.error(verdict.message)
    const { success, error } = await API.resetPersonnelPassword(id, password)
    if (success) Toast.success('Reset mật khẩu thành công')
    else Toast.error(error || 'Reset mật khẩu thất bại')
  } catch (error) {
    ErrorHandler.handle(error, 'Personnel.resetPassword')
  }
}

// ---- export

async function exportExcel() {
  if (!filtered.length) return void Toast.warning('Không có dữ liệu để xuất')
  // Everybody the filters leave is exported, not only the page on show, and numbered from 1.
  const rows = filtered.map((person, at) => ({
    STT: at + 1,
    'Họ tên': asTyped(person.hoTen),
    Username: person.username ?? '',
    'Số điện thoại': person.phone ?? '',
    'Phòng ban': asTyped(nameOf(shownDepartments, person.department)),
    'Chức vụ': asTyped(nameOf(positions, person.position)),
    'Vai trò': roleLabel(person.role),
    'Trạng thái': person.disabled ? 'Vô hiệu' : 'Hoạt động',
  }))
  try {
    // Slashes cannot stand in a file name.
    const day = Helpers.formatDate(new Date()).replaceAll('/', '-')
    const { saveSheet } = await import('#utils/papers/excel')
    await saveSheet(rows, 'Nhân sự', `DanhSachNhanSu_${day}.xlsx`)
    Toast.success('Xuất Excel thành công')
  } catch (error) {
    ErrorHandler.handle(error, 'Personnel.exportExcel')
  }
}

/**
 * Typing redraws the table once it has paused for 300 ms; the selects call `filter` directly.
 */
const search = Helpers.debounce(filter, 300)

export const Personnel = {
  async init() {
    document.getElementById('personnelTableContainer')?.replaceChildren() // somebody else may have been here before
    // Emptied before the loading starts, so that the former person's rows can neither be exported
    // nor edited while it runs.
    list = filtered = []
    await loadAll()
    const box = field('personnelSearch')
    // Handlers are assigned here as well, so a repeated `init` does not double them.
    if (box) box.oninput = search
    for (const name of ['Dept', 'Role', 'Status']) {
      const select = field(`personnel${name}Filter`)
      if (select) select.onchange = filter
    }
    const department = field('personnelDept')
    if (department) department.onchange = onMove
  },
  loadList,
  filter,
  // The table's pagination calls this by its name. Any number will do, as `draw` moves it into the
  // range.
  showPage(wanted: number) {
    page = wanted
    draw()
  },
  openAddModal,
  edit,
  closeModal,
  save,
  toggleStatus,
  resetPassword,
  exportExcel,
  canCreatePersonnel,
  canEditPerson,
  ROLES,
  // Getters, because loading puts new arrays into these variables; plain properties would stay
  // with the empty first ones.
  get list() {
    return list
  },
  get filtered() {
    return filtered
  },
  get departments() {
    return departments
  },
  get positions() {
    return positions
  },
  get teams() {
    return teams
  },
  get managedTeams() {
    return managedTeams
  },
}
