import { expect, test } from 'vitest'
import { PASSWORD, useSuite } from './journey'

const suite = useSuite()

test('a stranger sees the gardens; who signs in there sees their alerts too', async () => {
  const page = await suite.open('/app-danduong', { as: null, phone: true })
  await page.locator('.dd-legend').getByText('Tirnu').waitFor()
  await page.getByRole('button', { name: 'Đăng nhập' }).click()
  await page.locator('#loginUsername').fill(' DoiTruong ')
  await page.locator('#loginPassword').fill('wrong')
  await page.locator('#loginSubmitBtn').click()
  await expect.poll(() => page.locator('#loginError').textContent()).toBe('Mật khẩu không đúng')
  await page.locator('#loginPassword').fill(PASSWORD)
  await page.locator('#loginSubmitBtn').click()
  await expect.poll(() => page.locator('#alertsBtn').getAttribute('title')).toMatch(/^\d+ lô có cảnh báo$/)
})
