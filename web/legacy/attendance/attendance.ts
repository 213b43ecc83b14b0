// `Attendance`: the daily roll of those registered for attendance. Its records stand beside the check-ins of the newer page.
import { API, saySaved } from '#legacy/data/api'
import { ErrorHandler } from '#legacy/data/error-handler'
import { readWhole } from '#legacy/data/read'
import { UI } from '#legacy/kit/ui'
import { Auth } from '#legacy/sign-in/auth'
import { Helpers } from '#legacy/utilities/helpers'
import { asTyped, Validation } from '#legacy/utilities/validation'
import { CHECKINS, type RollEntry, type RollStatus } from '#records/checkins'
import { type FaceEnrolment, FACES, holdsFace } from '#records/faces'
import { Toast } from '#components/toast'
import { dayOf, thisMoment, today } from '#utils/dates'
import { openFaceIdCamera, stopCamera } from './camera'

const STATUS: Record<RollStatus, { label: string; color: string; background: string }> = {
  present: { label: 'Có mặt', color: 'var(--k-ok)', background: 'var(--k-ok-soft)' },
  absent: { label: 'Vắng', color: 'var(--k-bad)', background: 'var(--k-bad-soft)' },
  late: { label: 'Đi trễ', color: 'var(--k-warn)', background: 'var(--k-warn-soft)' },
  leave: { label: 'Nghỉ phép', color: 'var(--k-info)', background: 'var(--k-info-soft)' },
}
/**
 * An employee without a check-in reaches this as `undefined` and is shown as absent; a stored
 * status outside the four keys falls back to the same look, so the table and the report never meet
 * a missing label.
 */
const look = (status: string | undefined) => STATUS[status as RollStatus] ?? STATUS.absent

interface Employee {
  id: string
  name?: string
  department?: string
  position?: string
  phone?: string
  /** He was added here, by what somebody typed: his face is not known. */
  isTyped?: true
}
type Checkin = RollEntry & { id: string }

let employees: Employee[] = []
let checkins: Checkin[] = []
/**
 * Serves as a token as well as a date: setCurrentDate() and init() put a new object here, and
 * running loads compare it by identity. Change it by assignment, not by mutating it, or a late
 * answer for an earlier choice would pass as current.
 */
let currentDate = thisMoment()
/** The day on which that one was chosen. */
let chosenOn = today()
/** A list that never came is not an empty one. */
const known = { employees: false, checkins: false }
let trouble = ''

const DAY = 24 * 3_600_000
/** After the start of the day; who comes later is late. */
const DAY_BEGINS_MS = 8 * 3_600_000
const LIST = 'attendanceListContainer'

const { sanitizeHTML } = Validation
const username = () => Auth.userProfile?.username || 'system'
const timeText = (time: RollEntry['time']) => Helpers.formatDate(time, { format: 'time' })
const say = (id: string, text: unknown) => {
  const element = document.getElementById(id)
  if (element) element.textContent = String(text)
}

// ---- loading

async function loadEmployees() {
  if (!API.getFirestore()) return
  try {
    // The records hold faces, too: this page keeps the names alone.
    const read = (await readWhole(FACES, { orderBy: 'name' })) as (Employee & FaceEnrolment)[]
    // The rest pattern gathers whatever is not named here into `face`, which serves only for the
    // test below and is then dropped. A record with neither a status nor a face gets `isTyped`,
    // and with it the button that opens the form.
    employees = read.map(({ id, name, department, position, phone, ...face }) => ({
      id,
      name,
      department,
      position,
      phone,
      ...(!face.status && !holdsFace(face) && { isTyped: true }),
    }))
    // Set on success alone. When a later reading fails, the flag and the older list both stay, so
    // draw() goes on showing that list.
    known.employees = true
  } catch (error) {
    trouble = ErrorHandler.handle(error, 'Attendance.loadEmployees').message
  }
}

/**
 * Both ends of the day are included, by the `date` field and not by the time of the tap. Failures
 * are passed on: each caller decides what a failed reading means for it.
 */
async function readCheckins(day: Date) {
  const [from, to] = [Helpers.getStartOf(day), Helpers.getEndOf(day)]
  return (await readWhole(CHECKINS, {
    where: [
      ['date', '>=', from],
      ['date', '<=', to],
    ],
  })) as Checkin[]
}

async function loadCheckins() {
  if (!API.getFirestore()) return
  const day = currentDate
  try {
    const read = await readCheckins(day)
    if (day !== currentDate) return // another day is shown by now
    checkins = read
    known.checkins = true
  } catch (error) {
    if (day === currentDate) trouble = ErrorHandler.handle(error, 'Attendance.loadCheckins').message
  }
}

async function reload() {
  await loadCheckins()
  draw()
}

// ---- the roll

const checkinOf = ({ id }: Employee) => checkins.find(({ employeeId }) => employeeId === id)

/**
 * "Absent" counts employees without a check-in, while the other two count records by status. With
 * 10 employees, 6 present and 2 late it shows 2. Until both lists are known, the figures that need
 * both are dashes, and an error state with a retry takes the table's place.
 */
function draw() {
  const ready = known.employees && known.checkins
  const count = (status: RollStatus) => checkins.filter((one) => one.status === status).length
  say('attendanceStatTotal', known.employees ? employees.length : '–')
  say('attendanceStatPresent', ready ? count('present') : '–')
  say('attendanceStatAbsent', ready ? employees.filter((one) => !checkinOf(one)).length : '–')
  say('attendanceStatLate', ready ? count('late') : '–')
  if (!ready)
    return ErrorHandler.showErrorState(LIST, trouble, async () => {
      if (!known.employees) await loadEmployees()
      if (known.employees) await reload()
    })
  const container = document.getElementById(LIST)
  if (!container) return
  if (!employees.length) {
    container.innerHTML =
      '<div class="k-state"><span class="k-icon" aria-hidden="true">👤</span><p>Chưa có nhân viên nào được đăng ký</p></div>'
    return
  }
  UI.renderTable<Employee>(LIST, {
    data: employees,
    columns: [
      {
        key: 'name',
        label: 'Nhân viên',
        render: (name: string, { id, department, isTyped }) =>
          `<div class="d-flex align-items-center gap-2"><span class="badge rounded-pill text-bg-light border" aria-hidden="true">${sanitizeHTML((name || '?').slice(0, 1))}</span>
          <span>${
            isTyped
              ? `<button type="button" class="btn btn-link p-0 fw-bold text-start" title="Sửa thông tin" data-run="person" data-of="${sanitizeHTML(id)}">${sanitizeHTML(name)}</button>`
              : `<b>${sanitizeHTML(name)}</b>`
          }<br><small class="text-secondary">${sanitizeHTML(department)}</small></span></div>`,
      },
      {
        key: 'status',
        label: 'Trạng thái',
        render: (_, employee) => {
          const { label, color, background } = look(checkinOf(employee)?.status)
          return `<span class="badge" style="color:${color};background:${background}">${label}</span>`
        },
      },
      { key: 'time', label: 'Giờ vào', render: (_, employee) => timeText(checkinOf(employee)?.time) || '-' },
      {
        key: 'id',
        label: 'Thao tác',
        // The two actions carry ids of different kinds: "edit" the id of the check-in, "check"
        // that of the employee. Their handlers search different lists, so the action and the id
        // must change together.
        render: (id: string, employee) => {
          const checkin = checkinOf(employee)
          return `<button type="button" class="btn btn-sm btn-outline-secondary" data-run="${checkin ? 'edit' : 'check'}" data-of="${sanitizeHTML(checkin?.id ?? id)}">${
            checkin ? '✏️ Sửa' : '✅ Điểm danh'
          }</button>`
        },
      },
    ],
  })
  // Assigned as a property, so each redraw replaces the handler; listeners added with
  // addEventListener would pile up, and one tap would run several times. `closest` finds the
  // button from an element inside it, and a tap elsewhere leaves `run` undefined.
  container.onclick = ({ target }) => {
    const { run, of = '' } = (target as Element).closest<HTMLElement>('[data-run]')?.dataset ?? {}
    if (run === 'check') void manualCheckin(of)
    else if (run === 'edit') void editCheckin(of)
    else if (run === 'person') openEmployee(employees.find(({ id }) => id === of))
  }
}

// ---- the day

/** The page shows a "today" that is over: it was left open at night. */
const isOvertaken = () => dayOf(currentDate) === chosenOn && chosenOn !== today()

/**
 * Reading the same day again keeps the old rows while it runs, and keeps them if it fails. Another
 * day empties the list first, so that rows of one day do not appear under another's date.
 */
async function setCurrentDate(date: Date) {
  const another = +Helpers.getStartOf(date) !== +Helpers.getStartOf(currentDate)
  currentDate = new Date(date)
  chosenOn = today()
  say('attendanceCurrentDate', Helpers.formatDate(currentDate))
  const uncover = UI.showLoading('Đang tải điểm danh...', LIST)
  if (another) {
    checkins = []
    known.checkins = false
  }
  const shown = currentDate
  await loadCheckins()
  uncover()
  if (shown === currentDate) draw()
}

async function nextDay() {
  const next = new Date(+currentDate + DAY)
  // Whole days are added, so the time of day stays: from yesterday 10:00 one step leads to today
  // 10:00, which at 10:05 is allowed, and the next to tomorrow 10:00, which is not.
  if (+next > +thisMoment()) return void Toast.warning('Không thể chọn ngày trong tương lai')
  await setCurrentDate(next)
}

// ---- checking in

/** Employees whose check-in is on its way. */
const checkingIn = new Set<string>()
/** For what other windows have done meanwhile, in ms. */
const LONGEST_WAIT = 3000

/**
 * Asks the store, since somebody at another window may have been faster. If the reading fails, or
 * takes longer than `LONGEST_WAIT`, the list held here answers instead, so `false` means only that
 * no check-in is known.
 */
async function isCheckedIn(id: string, date: Date) {
  const late = new Promise<Checkin[]>((done) => void setTimeout(done, LONGEST_WAIT, checkins))
  const stored = await Promise.race([readCheckins(date).catch(() => checkins), late])
  return stored.some(({ employeeId }) => employeeId === id)
}

const THERE = 'Nhân viên này đã được điểm danh'

async function checkIn({ id, name }: Employee, date: Date) {
  // Taken before the reading below, whose wait would otherwise push a tap just before eight over
  // the limit. With the day starting at 00:00, 08:00:00.000 still counts as present and one
  // millisecond more as late.
  const time = thisMoment()
  if (await isCheckedIn(id, date)) return void Toast.warning(THERE)
  const entry = {
    employeeId: id,
    employeeName: name ?? '',
    date,
    time,
    status: +time > +Helpers.getStartOf(date) + DAY_BEGINS_MS ? 'late' : 'present',
    method: 'manual',
    checkedBy: username(),
  } satisfies RollEntry
  // Two people who tap at the same moment write one record.
  const result = await API.createDoc(CHECKINS, entry, `${id}_${dayOf(date)}`)
  if (!result.success) {
    if (await isCheckedIn(id, date)) Toast.warning(THERE) // who comes second may not write over the first
    else Toast.error(result.error)
    return
  }
  saySaved(result, 'Điểm danh thành công')
  // The write belongs to the day that was confirmed. If another is shown by now, its list must not
  // receive this entry.
  if (date !== currentDate) return
  checkins = [...checkins, { id: result.id!, ...entry }] // the new list may take long
  draw()
}

/**
 * Leads from the tap to the record: it checks that the day is still right, asks for confirmation,
 * locks the employee and leaves the write to checkIn(). A tap on an overtaken list records
 * nothing, because the rows in view were those of an earlier day.
 */
async function manualCheckin(id: string) {
  if (isOvertaken()) {
    await setCurrentDate(thisMoment())
    return void Toast.warning('Đã sang ngày mới: đây là danh sách của hôm nay. Hãy bấm lại.')
  }
  const employee = employees.find((one) => one.id === id)
  if (!employee) return void Toast.error('Không tìm thấy nhân viên')
  // Kept from before the dialog: the answer applies to the day on which the button was shown, even
  // if the date changes while the question is open.
  const date = currentDate
  try {
    const question = `Xác nhận điểm danh cho "${employee.name}"?`
    if (!(await UI.confirm(question, { type: 'info', confirmText: 'Điểm danh' }))) return
    // Tested after the answer and set with no `await` in between, so a second confirmed question
    // for the same employee stops here while the first write is on its way.
    if (checkingIn.has(id)) return
    const buttons = document.querySelectorAll<HTMLButtonElement>(`#${LIST} [data-run="check"]`)
    const button = [...buttons].find(({ dataset }) => dataset.of === id)
    checkingIn.add(id)
    UI.setButtonLoading(button, true)
    await checkIn(employee, date).finally(() => {
      UI.setButtonLoading(button, false)
      checkingIn.delete(id)
    })
    await reload()
  } catch (error) {
    ErrorHandler.handle(error, 'Attendance.manualCheckin')
  }
}

async function editCheckin(id: string) {
  const checkin = checkins.find((one) => one.id === id)
  if (!checkin) return
  const options = Object.entries(STATUS).map(
    ([key, { label }]) => `<option value="${key}"${key === checkin.status ? ' selected' : ''}>${label}</option>`,
  )
  const modal = UI.createModal({
    title: 'Cập nhật trạng thái',
    content: `<label class="form-label" for="editCheckinName">Nhân viên</label>
      <input class="form-control mb-3" id="editCheckinName" readonly value="${sanitizeHTML(checkin.employeeName)}">
      <label class="form-label" for="editCheckinStatus">Trạng thái</label>
      <select class="form-select" id="editCheckinStatus">${options.join('')}</select>`,
    footer: `<button type="button" class="btn btn-outline-secondary cancel-btn">Hủy</button>
      <button type="button" class="btn btn-primary save-btn">Lưu</button>`,
  })
  const status = modal.querySelector<HTMLSelectElement>('#editCheckinStatus')!
  const save = modal.querySelector<HTMLButtonElement>('.save-btn')!
  status.focus()
  modal.querySelector('.cancel-btn')!.addEventListener('click', () => modal.remove())
  const day = currentDate
  save.addEventListener('click', async () => {
    UI.setButtonLoading(save, true)
    // A failed reading counts as nothing found: the comparison is then skipped and the update is
    // tried all the same.
    const stored = (await readCheckins(day).catch(() => [])).find((one) => one.id === id)
    // Three values are compared. Opened at `present`, stored by now as `late`, chosen `leave`:
    // this warns and stops. Had the user chosen `late` too, nothing would be in conflict.
    if (stored && stored.status !== checkin.status && stored.status !== status.value) {
      // Taking over the stored status makes it the new base, so that a second press goes through
      // unless the record has changed yet again.
      checkin.status = stored.status
      UI.setButtonLoading(save, false)
      const who = stored.updatedBy || 'Người khác'
      return void Toast.warning(
        `${who} vừa đổi thành "${look(stored.status).label}". Bấm Lưu lần nữa nếu vẫn muốn đổi.`,
      )
    }
    const result = await API.updateDoc(CHECKINS, id, { status: status.value, updatedBy: username() })
    UI.setButtonLoading(save, false)
    if (!result.success) return void Toast.error(result.error)
    saySaved(result, 'Cập nhật thành công')
    modal.remove()
    checkin.status = status.value as RollStatus
    draw()
    await reload()
  })
}

// ---- registering

const typed = (id: string) => (document.getElementById(id) as HTMLInputElement | null)?.value.trim() ?? ''

/**
 * Links the id of each input to the field that fills it. saveEmployee() keeps the same four in a
 * list of its own, so a new field has to be entered in both.
 */
const FIELDS = { empName: 'name', empDepartment: 'department', empPosition: 'position', empPhone: 'phone' } as const
/** Whose entry is being corrected; '' for somebody new. */
let corrected = ''

function openEmployee(employee?: Employee) {
  corrected = employee?.id ?? ''
  UI.resetForm('addEmployeeForm')
  say('addEmployeeModalTitle', employee ? 'Sửa thông tin nhân viên' : 'Thêm nhân viên')
  for (const [id, name] of Object.entries(FIELDS)) {
    const field = document.getElementById(id) as HTMLInputElement | null
    if (field && employee) field.value = employee[name] ?? ''
  }
  UI.showModal('addEmployeeModal')
}

async function saveEmployee() {
  // The order of these words must match the names on the left, since the values are assigned by
  // position.
  const [name, department, position, phone] = ['Name', 'Department', 'Position', 'Phone'].map((one) =>
    typed(`emp${one}`),
  )
  if (!name) return void Toast.error('Vui lòng nhập tên nhân viên')
  const button = document.querySelector<HTMLButtonElement>('#addEmployeeModal .save-btn')
  UI.setButtonLoading(button, true)
  try {
    const fields = { name, department, position, phone }
    const result = await (corrected ? API.updateDoc(FACES, corrected, fields) : API.createDoc(FACES, fields))
    if (!result.success) return void Toast.error(result.error)
    saySaved(result, corrected ? 'Cập nhật thành công' : 'Thêm nhân viên thành công')
    UI.hideModal('addEmployeeModal')
    UI.setButtonLoading(button, false) // the new list may take long
    await loadEmployees()
    draw()
  } catch (error) {
    ErrorHandler.handle(error, 'Attendance.saveEmployee')
  } finally {
    UI.setButtonLoading(button, false)
  }
}

async function exportReport() {
  // Without this, check-ins that never came would be exported as a day on which everybody was
  // absent.
  if (!known.employees || !known.checkins) return void Toast.error('Không tải được danh sách điểm danh')
  const rows = employees.map((employee) => {
    const checkin = checkinOf(employee)
    return {
      'Họ tên': asTyped(employee.name),
      'Phòng ban': asTyped(employee.department),
      'Trạng thái': look(checkin?.status).label,
      'Giờ vào': timeText(checkin?.time),
      'Ghi chú': asTyped(checkin?.note),
    }
  })
  try {
    const { saveSheet } = await import('#utils/papers/excel')
    await saveSheet(rows, 'Điểm danh', `DiemDanh_${Helpers.formatDate(currentDate).replaceAll('/', '-')}.xlsx`)
    Toast.success('Xuất báo cáo thành công')
  } catch (error) {
    ErrorHandler.handle(error, 'Attendance.exportReport')
  }
}

export const Attendance = {
  // The lists live in the module and outlast a visit to the page, so they are emptied before the
  // first reading. Check-ins are read only once the employees are there; otherwise draw() shows
  // the error with its retry.
  async init() {
    currentDate = thisMoment()
    chosenOn = today()
    say('attendanceCurrentDate', Helpers.formatDate(currentDate))
    // Somebody else may have been here before.
    Object.assign(known, { employees: false, checkins: false })
    employees = []
    checkins = []
    const uncover = UI.showLoading('Đang tải điểm danh...', LIST)
    await loadEmployees()
    if (known.employees) await loadCheckins()
    uncover()
    draw()
  },
  previousDay: () => setCurrentDate(new Date(+currentDate - DAY)),
  nextDay,
  goToToday: () => setCurrentDate(thisMoment()),
  setCurrentDate,
  refresh: () => setCurrentDate(isOvertaken() ? thisMoment() : currentDate),
  manualCheckin,
  editCheckin,
  openFaceIdCamera,
  stopCamera,
  openAddEmployeeModal: () => openEmployee(),
  saveEmployee,
  exportReport,
  STATUS,
  // Getters, because the variables are reassigned: a plain property would keep the list from the
  // time this object was made.
  get employees() {
    return employees
  },
  get checkins() {
    return checkins
  },
  get currentDate() {
    return currentDate
  },
}
