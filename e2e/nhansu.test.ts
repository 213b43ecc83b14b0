/*
 * Follows an employee's account from its rights to its end, with three windows on one backend. The
 * admin gives a position a default role, then creates an employee in that position; the employee
 * signs in with the first password, replaces it and reaches the personnel page. When the admin
 * marks the employee as resigned, the employee's open window must fall back to the sign-in form.
 */
import { expect, test } from 'vitest'
import { useSuite } from './journey'

const suite = useSuite()
const user = 'thu.nguyen'
const password = 'mat khau dau tien'

test('a new employee signs in with the rights of the position, and is out when the work here ends', async () => {
  const roles = await suite.open('/app-phanquyen', { as: 'admin' })
  await roles.locator('[data-tab=roles]').click()
  await roles.locator('#tab-roles').getByLabel('Ứng dụng').selectOption({ label: '👥 Nhân sự' })
  const position = roles.locator('tr', { hasText: 'Chuyên viên' })
  // The role is tied to the position before the employee exists; nobody gives this account a role
  // by hand later.
  await position.getByText('Cán bộ nhân sự').click()
  await position.getByRole('button', { name: 'Lưu' }).click()
  await roles.getByText('Đã lưu vai trò mặc định theo chức vụ').waitFor()

  const admin = await suite.open('/app-nhansu', { as: 'admin' })
  await admin.getByRole('treeitem', { name: 'Phòng Kế hoạch' }).click()
  await admin.getByText('➕ Thêm nhân sự').click()
  await admin.getByLabel('Họ và tên').fill('Nguyễn Thị Thư')
  await admin.getByLabel('Tên đăng nhập').fill(user)
  await admin.getByLabel('Mật khẩu *').fill(password)
  await admin.getByLabel('Chức vụ').selectOption({ label: 'Chuyên viên (Bậc 5)' })
  await admin.getByRole('button', { name: 'Lưu', exact: true }).click()
  const card = admin.locator('article', { hasText: 'Nguyễn Thị Thư' })
  await card.waitFor()

  const own = await suite.open('/?next=%2Fapp-nhansu', { as: null })
  await own.getByLabel('Tên đăng nhập').fill(user)
  await own.getByLabel('Mật khẩu', { exact: true }).fill(password)
  await own.getByRole('checkbox').check()
  await own.getByRole('button', { name: 'Đăng nhập' }).click()
  await own.getByText('Hãy chọn mật khẩu của riêng bạn').waitFor()
  await own.getByLabel('Mật khẩu hiện tại').fill(password)
  // An inexact label also matches the field that repeats the new password, so the first match is
  // taken.
  await own.getByLabel('Mật khẩu mới', { exact: false }).first().fill('cua rieng Thu')
  await own.getByLabel('Nhập lại mật khẩu mới').fill('cua rieng Thu')
  await own.locator('#uprofileChangePwdBtn').click()
  // The button for adding staff shows that the rights of the position have arrived.
  await own.getByText('➕ Thêm nhân sự').waitFor()

  const { documents } = suite.backend
  const { path } = documents.list('categoryPersonnel', { where: [['username', '==', user]] })[0]!
  documents.update(path, { role: 'manager' }) // as older programs spelt it
  await admin.reload()
  await admin.getByRole('treeitem', { name: 'Phòng Kế hoạch' }).click()
  await card.getByTitle('Sửa').click()
  await admin.locator('#hrEmployee_status').selectOption({ label: 'Nghỉ việc' })
  await admin.getByRole('button', { name: 'Lưu', exact: true }).click()
  await admin.getByRole('button', { name: 'Vẫn lưu' }).click() // his face data go for good
  // Nothing is done in this window after the resignation is saved; the form has to appear by
  // itself.
  await own.getByRole('button', { name: 'Đăng nhập' }).waitFor()
  await expect.poll(() => card.count()).toBe(0)
  // Saving the form also has to turn the role written above, manager, into vpp.
  expect(documents.get(path)).toMatchObject({ role: 'vpp', status: 'resigned' })
})
