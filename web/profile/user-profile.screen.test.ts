import { afterEach, expect, test, vi } from 'vitest'
import { openPassword } from './password-dialog'
import type { Me, ProfileHost } from './person'
import { UserProfile } from './user-profile'

// The host outlives a test: without options `init` puts back the default one, without `onLogout`.
afterEach(() => void UserProfile.init())

const items = () => [...document.querySelectorAll('#uprofileDropdown button')] as HTMLButtonElement[]

// The last row shows that `isAuditor` is enough beside the plain role "user".
test.each<[Me, boolean]>([
  [{ role: 'user' }, false],
  [{ role: 'admin' }, true],
  [{ role: 'admin', _realRole: 'auditor' }, true],
  [{ role: 'user', isAuditor: true }, true],
])('the menu of %o: with the compliance page %s', async (me, compliance) => {
  // `attachToTrigger` removes the inner `onclick`; `toggleMenu` stops the click before it reaches
  // the outer one.
  document.body.innerHTML = '<div onclick="document.title = \'old\'"><b class="user-info" onclick="x()">An</b></div>'
  const onLogout = vi.fn()
  UserProfile.init({ getCurrentUser: () => ({ hoTen: 'An', ...me }), onLogout }).attachToTrigger('.user-info')
  const trigger = document.querySelector<HTMLElement>('.user-info')!
  const isOpen = () => vi.waitFor(() => expect(items()).not.toEqual([]))
  trigger.click()
  await isOpen()
  const labels = ['Hồ sơ cá nhân', 'Đổi mật khẩu', 'Dữ liệu cá nhân', 'Hồ sơ tuân thủ DLCN', 'Đăng xuất']
  // Without compliance index 3 drops out and four labels remain, so index 2 below is the same item
  // in each row.
  expect(items().map((item) => item.textContent.trim())).toEqual(labels.filter((_, i) => compliance || i !== 3))

  items()[2]!.click()
  const dialog = () => document.querySelector('[role=dialog]')
  await vi.waitFor(() => expect(dialog()?.textContent).toContain('Dữ liệu cá nhân'))
  ;[...dialog()!.querySelectorAll('button')].find(({ textContent }) => textContent?.trim() === 'Đóng')!.click()
  await vi.waitFor(() => expect(dialog()).toBeNull())
  trigger.click()
  await isOpen()
  items().at(-1)!.click()
  await vi.waitFor(() => expect(onLogout).toHaveBeenCalledOnce())
  // The first click opens the menu again, the second must close it.
  trigger.click()
  await isOpen()
  trigger.click()
  await vi.waitFor(() => expect(items()).toEqual([]))
})

test('whoever is choosing a new password is not asked for one beside it', async () => {
  const host = { getCurrentUser: () => null } as unknown as ProfileHost
  const dialogs = () => [...document.querySelectorAll('[role=dialog]')]
  const pressed = openPassword(host)
  document.getElementById('uprofileCurPwd')!.dispatchEvent(new Event('input', { bubbles: true }))
  const byItself = openPassword(host, 'Hãy chọn mật khẩu của riêng bạn')
  expect(dialogs()).toHaveLength(1)
  ;[...dialogs()[0]!.querySelectorAll('button')].find(({ textContent }) => textContent?.trim() === 'Hủy')!.click()
  // One click on "Hủy" settles both calls, as they share the dialog.
  expect(await Promise.all([pressed, byItself])).toEqual([false, false])
  expect(dialogs()).toHaveLength(0)
})

test('among the trees nobody signs out unaware that he cannot sign in again there', async () => {
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  document.body.innerHTML = '<b class="user-info">An</b>'
  const onLogout = vi.fn()
  UserProfile.init({ getCurrentUser: () => ({ hoTen: 'An' }), onLogout }).attachToTrigger('.user-info')
  document.querySelector<HTMLElement>('.user-info')!.click()
  await vi.waitFor(() => expect(items()).not.toEqual([]))
  items().at(-1)!.click()
  await vi.waitFor(() => expect(document.body.textContent).toContain('đến khi có mạng mới đăng nhập lại được'))
  // Checked only once the question is shown: `signOut` is then waiting for its answer.
  expect(onLogout).not.toHaveBeenCalled()
  vi.restoreAllMocks()
})
