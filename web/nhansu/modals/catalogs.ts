// The dialogs of departments, factories and teams.
import { html } from 'lit-html'
import { ask, askOnce } from '#components/dialog'
import { type Form, ModalForm } from '#components/forms/modal-form'
import { mayBeNamed } from '#components/forms/same-name'
import { showToast } from '#components/toast'
import type { Employee, TeamRow } from '#nhansu/core/people'
import { recodedShift } from '#nhansu/core/units'
import { NhansuPerms } from '#nhansu/permissions'
import { NhansuServices } from '#nhansu/services'
import { NhansuState } from '#nhansu/state'
import { nameOfDepartment } from '#records/departments'
import { areas } from '#records/factories'
import {
  confirmDeletion,
  departmentChoices,
  factoryOf,
  factoryChoices,
  peopleChoices,
  store,
  wholeNumber,
  withStored,
  wrong,
} from './shared'

/**
 * Turns whatever a field gives into a trimmed string. Null and undefined become '', so a missing
 * value and one of blanks only fail the same `!name` check in the save handlers.
 */
const text = (typed: unknown) => String(typed ?? '').trim()
/**
 * The order field shared by three of the dialogs. `as const` keeps `type` as the literal 'number'
 * instead of a plain string, which the field types of the form can tell apart.
 */
const order = (placeholder: string, label = 'Thứ tự') =>
  ({ key: 'order', label, type: 'number', min: 0, max: 9999, placeholder }) as const
const common = { saveLabel: 'Lưu', leaveOutside: false }

/**
 * `me-auto` takes up the free space of the footer row, which keeps deletion at the far side from
 * the save button.
 */
const deleteButton = (run: () => unknown) =>
  html`<button type="button" class="btn btn-outline-danger me-auto" @click=${run}>🗑️ Xóa</button>`

/** People who are moved into a new department would miss their applications, and nobody see why. */
async function tellWhatIsClosed(id: string, name: string) {
  // The department is already saved when this runs, so a failed lookup counts as an empty list and
  // the hint is dropped without an error.
  const closed = await NhansuServices.closedTo(id).catch(() => [])
  const text = `Người của ${name} chưa thấy ${closed.join(', ')} ở Trang chủ: nhờ quản trị viên thêm phòng ban này ở trang Phân quyền › Cài đặt.`
  if (closed.length) showToast(text, 'warning', 0)
}

/**
 * Kept outside the function because the handlers passed to `create` need the dialog that `create`
 * has yet to return. They read the variable only when pressed, and each opening replaces it.
 */
let department: Form | undefined
/**
 * Without an id the dialog creates a department, with one it edits. An id that the state does not
 * know opens nothing, so `stored` is undefined below only for a new department.
 */
export function openDeptForm(id?: string) {
  const stored = NhansuState.dept(id)
  if (id && !stored) return
  NhansuState.editingDeptId = id ?? null
  // For a new department this stops at the undefined `stored`, so the right to delete is not even
  // asked and the footer gets no button.
  const mayDelete = stored && NhansuPerms.canManageDepartments(NhansuState.currentUser!, id)
  department = ModalForm.create('hrDepartment', {
    ...common,
    titleConfig: { create: '🏢 Thêm phòng ban', edit: '✏️ Sửa phòng ban' },
    fields: [
      { key: 'name', label: 'Tên *' },
      { key: 'code', label: 'Mã' },
      order('VD: 10', 'Thứ tự (số nhỏ = trước)'),
      {
        key: 'factory',
        label: 'Nhà máy',
        type: 'select',
        placeholder: '-- Không gán (cấp công ty) --',
        options: withStored(factoryChoices(), stored?.factory),
      },
      { key: 'description', label: 'Mô tả', type: 'textarea', rows: 2, full: true },
    ],
    footerExtra: mayDelete
      ? deleteButton(() =>
          confirmDeletion('phòng ban', NhansuState.deptName(id), department, () =>
            NhansuServices.deleteDepartment(stored.id),
          ),
        )
      : undefined,
    // The order matters: the empty name is refused first, then come the questions about a namesake
    // and a changed code, and only then the write. A `false` from either question ends the save
    // with nothing stored.
    async onSave(typed) {
      // `tenPhongBan` is written only where the record already has a filled one. Both names then
      // get the same text; a record without it does not gain the second field.
      const fields = {
        name: text(typed.name),
        ...(stored?.tenPhongBan && { tenPhongBan: text(typed.name) }), // the server finds it by either
        code: text(typed.code),
        order: wholeNumber(typed.order),
        factory: text(typed.factory),
        description: text(typed.description),
      }
      if (!fields.name) return wrong(department!, 'name', 'Nhập tên phòng ban')
      // Only departments of the same factory count as namesakes. A missing factory is read as '',
      // so departments at company level are compared with each other. The list still holds the
      // department being edited, whose present name goes separately to `mayBeNamed`.
      const others = NhansuState.departments
        .filter((one) => (one.factory ?? '') === fields.factory)
        .map(nameOfDepartment)
      if (!(await mayBeNamed(fields.name, others, department!, stored && nameOfDepartment(stored)))) return false
      if (!(await askOnce(recodedShift(stored, fields.code), department!))) return false
      // The write gives back the id, which a new department did not have before. The hint about
      // closed applications is not awaited, so a slow lookup does not hold up the save, and it
      // catches the failure of that lookup itself.
      return store(async () => {
        const saved = await NhansuServices.saveDepartment(id, fields, stored)
        if (!stored) void tellWhatIsClosed(saved, fields.name)
      }, '')
    },
  })
  // The name is laid over the spread record because it may be stored under another field;
  // `nameOfDepartment` settles which one is shown. With no record, `open` gets undefined.
  department.open(stored && { ...stored, name: nameOfDepartment(stored) })
}

let factory: Form | undefined
/**
 * Here the id is also the code that people type, so it can be entered only once: the field is
 * disabled for a stored factory.
 */
export function openFactoryForm(id?: string) {
  const stored = NhansuState.getFactories().find((one) => one.id === id)
  if (id && !stored) return
  // The counts are taken at the press of the button, not at the opening, so people or departments
  // added meanwhile still block the deletion. With 3 people and 0 departments the message names
  // both numbers and nothing is deleted.
  const remove = () => {
    // People are counted by the factory that the state works out for them, departments by their
    // own plain field.
    const people = NhansuState.allPersonnel.filter((person) => NhansuState.effFactory(person) === id).length
    const departments = NhansuState.departments.filter((one) => one.factory === id).length
    if (people || departments)
      return showToast(`Còn ${people} NV và ${departments} PB thuộc nhà máy — gỡ trước khi xóa`, 'error')
    return confirmDeletion('nhà máy', stored?.name || id!, factory, () => NhansuServices.deleteFactory(id!))
  }
  factory = ModalForm.create('hrFactory', {
    ...common,
    titleConfig: { create: '🏭 Thêm nhà máy', edit: '✏️ Sửa nhà máy' },
    fields: [
      { key: 'name', label: 'Tên nhà máy *', placeholder: `VD: NM ${areas.A01} (A01)` },
      { key: 'id', label: 'Mã / ID *', placeholder: 'VD: A01', disabled: !!stored },
      { key: 'icon', label: 'Icon', placeholder: '🏭', defaultValue: '🏭' },
      order('1'),
      {
        key: 'note',
        type: 'custom',
        html: html`<p class="form-text mb-0">
          <b>Lưu ý:</b> Mã/ID dùng để liên kết với <code>employee.factory</code> và <code>department.factory</code>. Đổi
          ID có thể làm vỡ liên kết — chỉ đổi khi chưa có dữ liệu.
        </p>`,
      },
    ],
    footerExtra: stored ? deleteButton(remove) : undefined,
    onSave(typed) {
      const name = text(typed.name)
      // A stored factory keeps its id whatever the disabled field returns. For a new one, ' a01 '
      // becomes 'A01' before the checks below see it.
      const code = stored?.id ?? text(typed.id).toUpperCase()
      // One message serves both fields, but only one is marked: the name if it is empty, otherwise
      // the id.
      if (!name || !code) return wrong(factory!, name ? 'id' : 'name', 'Nhập tên + mã/ID')
      // Runs after the change to capitals, so 'a01' passes while 'NM 1' fails for its blank.
      // Stored factories skip the test, so one with an id of another form can still be edited.
      if (!stored && !/^[A-Z0-9_-]+$/.test(code)) return wrong(factory!, 'id', 'Mã chỉ chứa chữ in/số/_/-')
      // Stored ids are compared in capitals too: an existing 'a01' blocks a new 'A01'. An edited
      // factory must skip this search, for it would find itself.
      const twin = !stored && NhansuState.getFactories().find(({ id }) => id.toUpperCase() === code)
      if (twin) return wrong(factory!, 'id', `Mã ${code} đã là của ${twin.name}`)
      // With the `u` flag the pattern counts code points, so '🏭' is one and is not cut in half. At
      // most four are kept. Zero are allowed, so there is a match for empty text as well; this is
      // why `!` holds and '' falls back to the default icon.
      const icon = /^.{0,4}/u.exec(text(typed.icon))![0] || '🏭'
      const fields = { name, icon, order: wholeNumber(typed.order) }
      return store(() => NhansuServices.saveFactory(code, fields, stored), '')
    },
  })
  factory.open(stored && { ...stored, icon: stored.icon || '🏭' })
}

let team: Form | undefined
/**
 * `ofDepartment` matters only for a new team, where it chooses the department in advance.
 */
export function openTeamForm(id?: string | null, ofDepartment = '') {
  const stored = id ? NhansuState.team(id) : undefined
  if (id && !stored) return
  NhansuState.editingTeamId = id ?? null
  // A department that the state does not know becomes '', which leaves the select at its
  // placeholder. The result feeds both the default department and the first list of leaders, so
  // the two agree at the opening.
  const home = stored?.department ?? (NhansuState.dept(ofDepartment) ? ofDepartment : '')
  const remove = () => {
    // Everyone who still carries this team counts, with no look at `disabled`, so a person who has
    // left but was not taken out of the team also blocks the deletion.
    const members = NhansuState.allPersonnel.filter((person) => person.team === id).length
    if (members) return showToast(`Tổ còn ${members} thành viên — gỡ thành viên trước khi xóa`, 'error')
    return confirmDeletion('tổ', stored?.name || id!, team, () => NhansuServices.deleteTeam(id!))
  }
  team = ModalForm.create('hrTeam', {
    ...common,
    titleConfig: { create: '👥 Thêm tổ', edit: '✏️ Sửa tổ' },
    fields: [
      { key: 'name', label: 'Tên tổ *' },
      order('VD: 10'),
      {
        key: 'teamType',
        label: 'Loại tổ',
        type: 'select',
        options: withStored(
          Object.entries(NhansuState.TEAM_TYPES).map(([value, label]) => ({ value, label })),
          stored?.teamType,
        ),
        defaultValue: 'sanxuat',
      },
      {
        key: 'department',
        label: 'Phòng ban *',
        type: 'select',
        placeholder: '-- Chọn --',
        options: departmentChoices(),
        defaultValue: home,
        // The leaders on offer follow the department. This list is the plain one: a stored leader
        // whom `leaderChoices` may have added at the opening is not carried over to another
        // department.
        onChange: (chosen, _typed, form) => form.setFieldOptions('managerId', peopleChoices(chosen)),
      },
      {
        key: 'managerId',
        label: 'Tổ trưởng (chọn sau cũng được)',
        type: 'select',
        placeholder: '-- Chưa chọn --',
        options: leaderChoices(home, stored),
        offeredOnly: true,
      },
      { key: 'note', label: 'Ghi chú', type: 'textarea', rows: 2, full: true },
    ],
    footerExtra: stored ? deleteButton(remove) : undefined,
    async onSave(typed) {
      // The names of the department and the leader are stored beside their ids, as the state knows
      // them at the moment of saving.
      const fields = {
        name: text(typed.name),
        order: wholeNumber(typed.order),
        department: text(typed.department),
        departmentName: NhansuState.deptName(typed.department),
        teamType: text(typed.teamType) || 'sanxuat',
        ...leader(typed.managerId, stored),
        note: text(typed.note),
      }
      if (!fields.name || !fields.department)
        return wrong(team!, fields.name ? 'department' : 'name', 'Nhập tên + phòng ban')
      // Namesakes are sought within the chosen department only, so two departments may each have a
      // team of the same name without a question.
      const others = NhansuState.allTeams.filter((one) => one.department === fields.department).map(({ name }) => name)
      if (!(await mayBeNamed(fields.name, others, team!, stored?.name))) return false
      const from = stored?.department
      // Gathered before the write, while the state still shows the former department. Members who
      // already belong elsewhere are left out, since the move does not concern them. For a new
      // team there is no id and the list is empty.
      const left = NhansuState.allPersonnel.filter((one) => id && one.team === id && one.department === from)
      const saved = await store(() => NhansuServices.saveTeam(id, fields, stored), '')
      // The people are asked about only after the team itself is stored. A new team also gets
      // here, as `from` is undefined, but its empty list ends `takeAlong` at once. Whatever is
      // answered there, the save of the team stands.
      if (saved && fields.department !== from) await takeAlong(left, fields.department)
      return saved
    },
  })
  team.open(stored && { ...stored, teamType: stored.teamType || 'sanxuat' })
}

/** A team goes to another department: without a word its people would stay in the former one. */
async function takeAlong(people: readonly Employee[], department: string) {
  // The question counts only people who are not disabled, while the loop below goes through the
  // whole list: of 5 people with 1 disabled it asks about 4 and moves 5. If all are disabled,
  // nothing is asked or moved.
  const count = people.filter((one) => !one.disabled).length
  // The first person is enough to name the former department, because the caller picked only
  // people of that one.
  const [name, old] = [department, people[0]?.department].map(NhansuState.deptName)
  const question = {
    title: `Chuyển luôn ${count} người của tổ sang ${name}?`,
    text: `Tổ đã chuyển, họ vẫn thuộc ${old}.`,
    yes: `Chuyển ${count} người`,
    no: 'Để nguyên',
  }
  if (!count || !(await ask(question))) return
  const stay: string[] = []
  await store(async () => {
    // One person after another, each with a catch of his own: a refusal puts the name on the list
    // and the rest still go on. The factory is written together with the department, so that the
    // two do not drift apart.
    for (const { id, hoTen } of people)
      await NhansuServices.savePersonnel(id, { department, factory: factoryOf(department) }).catch((error: unknown) => {
        console.warn('[personnel]', error)
        stay.push(hoTen)
      })
  }, '')
  // Since the failures were caught one by one, this list is the only sign of them. A single name
  // in it replaces the message of success.
  if (stay.length) showToast(`Chưa chuyển được ${stay.join(', ')}: nhờ quản trị viên.`, 'warning')
  else showToast(`Đã chuyển ${count} người`, 'success')
}

/** A leader beyond the reach of who keeps the team stays to be chosen; one who has left the department does not. */
function leaderChoices(department: string, { managerId, managerName }: Partial<TeamRow> = {}) {
  // True when a leader is stored who is not among the people loaded for this user.
  const unseen = managerId && !NhansuState.allPersonnel.some(({ id }) => id === managerId)
  const isLimited = !NhansuPerms.canViewAll(NhansuState.currentUser!)
  // The stored id is passed on only when both conditions hold. Take leader 'u7' and a user with a
  // limited view: if 'u7' is not loaded, he is added with his stored name; if he is loaded but
  // works in another department, '' is passed and he is not.
  return withStored(peopleChoices(department), unseen && isLimited ? managerId : '', managerName ?? undefined)
}

/** The leader's id and name, none for nobody. */
const leader = (chosen: unknown, stored?: TeamRow) => {
  const person = NhansuState.allPersonnel.find(({ id }) => id === chosen)
  // A leader whom the user cannot see is not found above, yet is still the choice. His stored id
  // and name are returned unchanged; otherwise saving the team's note would remove him.
  if (!person && chosen && chosen === stored?.managerId)
    return { managerId: stored.managerId, managerName: stored.managerName }
  // Nulls rather than undefined, so that an emptied choice is written as "nobody" and not taken
  // for a field left alone.
  return { managerId: person?.id ?? null, managerName: person?.hoTen ?? null }
}

/** Only the leader of a team. */
export function openAssignManager(id: string) {
  // A shorter way to the same leader fields as in the team dialog, with the same choices and the
  // same conversion by `leader`.
  const stored = NhansuState.team(id)
  if (!stored) return
  const offered = leaderChoices(stored.department ?? '', stored)
  // The title for creation stays empty because this dialog is opened only with a stored team. An
  // empty list of leaders gets a hint in place of an unexplained empty select.
  const form: Form = ModalForm.create('hrLeader', {
    ...common,
    titleConfig: { create: '', edit: `👤 Tổ trưởng của ${stored.name}` },
    fields: [
      {
        key: 'managerId',
        label: 'Tổ trưởng',
        type: 'select',
        placeholder: '-- Chưa chọn --',
        options: offered,
        offeredOnly: true,
        hint: offered.length ? undefined : 'Phòng ban này chưa có ai đang làm.',
        full: true,
      },
    ],
    // Only the leader's id and name are handed over, so the other fields of the team are no part
    // of this change.
    onSave: (typed) => store(() => NhansuServices.saveTeam(id, leader(typed.managerId, stored), stored), ''),
  })
  form.open(stored)
}
