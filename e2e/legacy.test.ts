import { expect, test } from 'vitest'
import { PASSWORD, useSuite } from './journey'

const suite = useSuite()

test('who still has the address of the older page signs in there, sees the people and checks somebody in', async () => {
  const page = await suite.open('/app-legacy', { as: null })
  await page.fill('#loginUsername', 'Admin')
  await page.fill('#loginPassword', PASSWORD)
  await page.keyboard.press('Enter')
  await page.click('.k-app:has-text("Nhân sự")')
  await page.locator('#personnelTableContainer tbody tr').first().waitFor()
  const shown = async () => Number(await page.textContent('#personnelStatTotal'))
  expect(await shown()).toBe(suite.backend.documents.list('categoryPersonnel', { orderBy: 'hoTen' }).length)

  await page.click('#personnelPanel >> text=← Ứng dụng')
  await page.click('.k-app:has-text("Điểm danh")')
  await page.locator('#attendancePanel [data-run="check"]').first().click()
  await page.click('.confirm-btn')
  await page.locator('#attendancePanel [data-run="edit"]').waitFor()
  await page.reload()
  await page.click('.k-app:has-text("Điểm danh")')
  await page.locator('#attendancePanel [data-run="edit"]').waitFor()
  await page.click('text=Đăng xuất')
  await page.locator('#loginUsername').waitFor()
})
