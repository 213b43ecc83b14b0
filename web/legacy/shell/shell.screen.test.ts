/*
 * Drives the shell, the roll and the personnel list through a rendered page, against a backend
 * that a test fills with `withBackend`. The client is loaded once, and the page is drawn anew
 * before each test, so no dialog or toast is carried over. A test feigns the signed-in person
 * through `Auth.userProfile`, calls a module or clicks, and reads the outcome from the module, the
 * documents and the DOM. The feigned profile steers what the page offers, whereas the `as` of
 * `withBackend` decides what the backend permits; the two can differ.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { Attendance } from '#legacy/attendance/attendance'
import { loadBackEnd } from '#legacy/data/back-end'
import { UI } from '#legacy/kit/ui'
import { Personnel } from '#legacy/personnel/personnel'
import { Auth, type Profile } from '#legacy/sign-in/auth'
import type { RollEntry } from '#records/checkins'
import { db, doc, setDoc, updateDoc } from '#utils/db'
import { render } from 'lit-html'
import { App } from './app'
import { page } from './page'

beforeAll(async () => {
  await loadBackEnd()
})
beforeEach(() => {
  document.body.innerHTML = '<div id="page"></div>'
  render(page(), document.getElementById('page')!)
  // Vitest runs the returned function after the test, so a clock set in one test does not reach
  // the next.
  return () => void vi.useRealTimers()
})
/**
 * Replaces the getter, so no real sign-in is needed; null stands for nobody.
 */
const signedIn = (person: Partial<Profile> | null) =>
  vi.spyOn(Auth, 'userProfile', 'get').mockReturnValue(person as Profile | null)
const toasts = () =>
  [...document.querySelectorAll('#toasts .toast')].map((one) => one.textContent.replace(/\s+/g, ' ').trim())
/**
 * Fires no event. Where the form reacts to a change, the test has to dispatch it.
 */
const set = (id: string, value: string) => ((document.getElementById(id) as HTMLInputElement).value = value)

/**
 * The order counts: `filter` keeps it, and `slice(1)` below takes away just 'nhansu'.
 */
const apps = ['nhansu', 'bctt', 'dieuXe', 'vpp', 'vanBan', 'diemDanh', 'nhanSuPhongBan']
test.each([
  ['admin', apps],
  ['vpp', apps.slice(1)],
  ['user', ['dieuXe', 'vpp', 'vanBan', 'diemDanh', 'nhanSuPhongBan']],
  ['manager', ['nhanSuPhongBan']],
  [null, []],
])('%s opens his applications', (role, open) => {
  signedIn(role ? { role } : null)
  expect(apps.filter(App.canAccessApp)).toEqual(open)
})

test('the phone’s Back leads from an application to the menu, and first closes the dialog that lies above it', async () => {
  await withBackend({})
  signedIn({ username: 'tester', role: 'admin' })
  App.setupGlobalHandlers()
  await App.selectApp('nhansu')
  Personnel.openAddModal()
  // Feigns the Back key without moving the history, then tells which application is open and which
  // dialog still shows.
  const back = () => {
    dispatchEvent(new PopStateEvent('popstate'))
    return [App.currentApp, document.querySelector('.modal-backdrop:not(.hidden)')?.id]
  }
  // The two calls run from left to right: the first closes the dialog and stays in 'nhansu', the
  // second leaves for the menu, where `currentApp` is null.
  expect([back(), back()]).toEqual([
    ['nhansu', undefined],
    [null, undefined],
  ])
})

test('the roll: on time until eight o’clock, corrected, and kept by those who decide on attendance', async () => {
  const backend = await withBackend({ 'diemdanh_employees/an': { name: 'An', faceDescriptor: [1] } })
  signedIn({ username: 'tester', role: 'admin' })
  vi.spyOn(UI, 'confirm').mockResolvedValue(true)
  // Checks the same person in twice and returns the statuses of the day. One status in the answer
  // means that the second check-in added no entry.
  const checkAt = async (time: string) => {
    vi.setSystemTime(time)
    await Attendance.init()
    await Attendance.manualCheckin('an')
    await Attendance.manualCheckin('an') // from a window that does not know of the first
    return Attendance.checkins.map(({ status }) => status)
  }
  // Eight o'clock sharp is still on time; one millisecond later is late. The written offset fixes
  // the instant whatever the zone of the machine.
  expect(await checkAt('2026-02-10T08:00:00.000+07:00')).toEqual(['present'])
  expect(await checkAt('2026-02-11T08:00:00.001+07:00')).toEqual(['late'])
  // The page shows the 11th, which is today, and must not go beyond it. Had it moved to the 12th,
  // the step back would end on the 11th and not on the 10th.
  await Attendance.nextDay()
  expect(Attendance.checkins).toHaveLength(1)
  await Attendance.previousDay()
  expect(document.getElementById('attendanceCurrentDate')!.textContent).toBe('10/02/2026')
  const [{ id }] = Attendance.checkins as [{ id: string }]
  await Attendance.editCheckin(id)
  set('editCheckinStatus', 'leave')
  document.querySelector<HTMLElement>('.modal-backdrop:not(.hidden) .save-btn')!.click()
  // The click does not hand back the promise of the save, so the test polls for its result.
  await vi.waitFor(() => expect(Attendance.checkins).toMatchObject([{ status: 'leave', updatedBy: 'tester' }]))
  // `toEqual` allows no further field: the `faceDescriptor` of the stored document must not get
  // into the list.
  expect(Attendance.employees).toEqual([{ id: 'an', name: 'An' }])

  // Somebody else corrects the same entry while the dialog is open.
  await Attendance.editCheckin(id)
  // Written straight into the store, behind the open dialog. The first save must then give way and
  // name the other person; the second, from the same dialog, overwrites knowingly.
  backend.documents.update(`diemdanh_checkins/${id}`, { status: 'late', updatedBy: 'binh' })
  set('editCheckinStatus', 'present')
  const save = document.querySelector<HTMLElement>('.modal-backdrop:not(.hidden) .save-btn')!
  save.click()
  await vi.waitFor(() => expect(toasts().join()).toContain('binh vừa đổi thành "Đi trễ"'))
  expect(backend.documents.get(`diemdanh_checkins/${id}`)).toMatchObject({ status: 'late' })
  save.click()
  await vi.waitFor(() => expect(Attendance.checkins).toMatchObject([{ status: 'present', updatedBy: 'tester' }]))

  await Attendance.goToToday()
  vi.setSystemTime('2026-02-12T07:00:00+07:00') // the page was left open overnight
  await Attendance.manualCheckin('an')
  const day = document.getElementById('attendanceCurrentDate')!.textContent
  // The page still stood on the 11th. The check-in moves it to the new day and records nothing, so
  // that nobody is entered on a day he did not see.
  expect([day, Attendance.checkins]).toEqual(['12/02/2026', []])

  // Has to be read before the next `withBackend` puts another backend in place.
  const entry = backend.documents.get(`diemdanh_checkins/${id}`)!
  await withBackend(
    { 'diemdanh_employees/an': { name: 'An' }, [`diemdanh_checkins/${id}`]: entry },
    { as: { uid: 'low', role: 'user' } },
  )
  // The new entry bears the user's own uid and no `updatedBy`, so neither a foreign name nor the
  // trace of a correction accounts for the refusal.
  const { updatedBy: _, ...fresh } = { ...(entry as RollEntry), checkedBy: 'low' }
  await expect(setDoc(doc(db, 'diemdanh_checkins/new'), fresh)).rejects.toThrow(/permission/i)
  const decided = updateDoc(doc(db, 'diemdanh_checkins', id), { status: 'present', updatedBy: 'low' })
  await expect(decided).rejects.toMatchObject({ code: 'permission-denied' })
})

test('a slip in a name that was typed into the roll can be corrected there', async () => {
  const { documents } = await withBackend({ 'diemdanh_employees/an': { name: 'Nguyễn Van An', phone: '09' } })
  signedIn({ username: 'tester', role: 'admin' })
  await Attendance.init()
  document.querySelector<HTMLElement>('[data-run=person]')!.click()
  set('empName', 'Nguyễn Văn An')
  await Attendance.saveEmployee()
  // Comparing the whole array also proves that no second employee arose, and the phone shows that
  // the save kept the other fields.
  expect(documents.list('diemdanh_employees')).toMatchObject([
    { id: 'an', data: { name: 'Nguyễn Văn An', phone: '09' } },
  ])
})

test('the head of a department sees and keeps his people; what others changed meanwhile stays', async () => {
  const head = { uid: 'head', id: 'head', username: 'head', role: 'vpp', department: 'd1' } as const
  const { documents } = await withBackend(
    {
      'categoryDepartments/d1': { name: 'Vườn' },
      'categoryPositions/p': { name: 'Tổ trưởng' },
      'categoryPersonnel/an': {
        hoTen: 'An',
        username: 'an',
        role: 'user',
        department: 'd1',
        phone: '0900000001',
        status: 'active',
      },
      'categoryPersonnel/boss': { hoTen: 'Boss', role: 'admin', department: 'd1', status: 'active' },
      'categoryPersonnel/far': { hoTen: 'Far', role: 'user', department: 'd2', status: 'active' },
    },
    { as: { ...head, hoTen: 'Head' } },
  )
  signedIn(head)
  await Personnel.init()
  // 'Far' belongs to d2 and is missing; 'Head' comes from the person given in `as`.
  expect(Personnel.list.map(({ hoTen }) => hoTen)).toEqual(['An', 'Boss', 'Head'])
  // Seeing is more than editing: the administrator and the head himself are listed, but only 'an'
  // may be changed.
  expect(Personnel.list.filter(Personnel.canEditPerson).map(({ id }) => id)).toEqual(['an'])
  Personnel.edit('boss')
  expect(toasts().at(-1)).toContain('Bạn không có quyền sửa nhân sự này')

  Personnel.edit('an')
  const roles = document.querySelector<HTMLSelectElement>('#personnelRole')!.options
  expect([...roles].map(({ value }) => value)).toEqual(['', 'vpp', 'user'])
  // The open form still holds the number ending in 1. The save must leave the newer one, ending in
  // 2, as it is.
  documents.update('categoryPersonnel/an', { phone: '0900000002' })
  set('personnelHoTen', 'An Mới')
  set('personnelPosition', 'p')
  await Personnel.save()
  expect(documents.get('categoryPersonnel/an')).toMatchObject({
    hoTen: 'An Mới',
    phone: '0900000002',
    positionId: 'p',
    assignments: [{ positionName: 'Tổ trưởng', departmentName: 'Vườn' }],
  })

  set('personnelSearch', 'mới an') // over the end of the name
  Personnel.filter()
  expect(Personnel.filtered.map(({ id }) => id)).toEqual(['an'])
  // The total counts all three people in the list, not the single one found.
  expect(document.getElementById('personnelStatTotal')!.textContent).toBe('3')
})

test('whoever goes to another department leaves the team and factory of the former one; every page reads his new name, and administrators of older days can be relieved', async () => {
  const { documents } = await withBackend({
    'categoryDepartments/shift': { name: 'Ca 1', factory: 'A1' },
    'categoryDepartments/office': { name: 'Phòng Kỹ thuật' },
    'categoryFactories/A1': { name: 'Nhà máy Veloa' },
    'categoryTeams/t': { name: 'Tổ cán', department: 'shift' },
    'categoryPersonnel/an': { hoTen: 'An', name: 'An', role: 'user', department: 'shift', team: 't', factory: 'A1' },
    'categoryPersonnel/old': { hoTen: 'Old', role: 'user', isAdmin: true, phone: '0900 000 101 / 0911 222 333' },
  })
  signedIn({ username: 'tester', role: 'admin' })
  await Personnel.init()
  Personnel.edit('an')
  set('personnelHoTen', 'An Mới')
  set('personnelDept', 'office')
  // `set` alone would leave the form unaware of the new department.
  document.getElementById('personnelDept')!.dispatchEvent(new Event('change'))
  await Personnel.save()
  // Team and factory are emptied because they belonged to 'shift'; `name` follows `hoTen`, as some
  // readers use the one and some the other.
  const moved = { hoTen: 'An Mới', name: 'An Mới', department: 'office', team: '', factory: '' }
  expect(documents.get('categoryPersonnel/an')).toMatchObject(moved)

  Personnel.edit('old') // an administrator by his older mark, with two numbers
  expect((document.getElementById('personnelRole') as HTMLSelectElement).value).toBe('admin')
  set('personnelRole', 'vpp')
  await Personnel.save()
  // The role alone would not do: as long as `isAdmin` stayed true, the older mark would still make
  // him an administrator.
  expect(documents.get('categoryPersonnel/old')).toMatchObject({ role: 'vpp', isAdmin: false })
})
