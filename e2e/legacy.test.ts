/*
 * Two browser journeys through the page at /app-legacy, run against the suite's backend. The first
 * signs in by the form, compares the personnel total with the stored records, opens an edit and
 * records an attendance check that must outlive a reload. The second opens two tabs of one browser
 * context, so that a sign-out and a sign-in in one of them must reach the other through the
 * storage they share.
 */
import { expect, test } from 'vitest'
import { PASSWORD, useSuite } from './journey'

const suite = useSuite()

test('who still has the address of the older page signs in there, sees the people and checks somebody in', async () => {
  const page = await suite.open('/app-legacy', { as: null })
  await page.fill('#loginUsername', 'Admin')
  await page.fill('#loginPassword', PASSWORD)
  await page.keyboard.press('Enter')
  await page.click('.k-app:has-text("Nhân sự")')
  // The total is read once, without retrying, so the rows have to be there first.
  await page.locator('#personnelTableContainer tbody tr').first().waitFor()
  const shown = async () => Number(await page.textContent('#personnelStatTotal'))
  expect(await shown()).toBe(suite.backend.documents.list('categoryPersonnel', { orderBy: 'hoTen' }).length)

  await page.locator('#personnelPanel [data-run="edit"]').first().click()
  expect(await page.locator('#personnelUsername').isDisabled()).toBe(true) // an edit does not change it
  await page.click('#personnelModal >> text=Hủy')

  await page.click('#personnelPanel >> text=← Ứng dụng')
  await page.click('.k-app:has-text("Điểm danh")')
  await page.locator('#attendancePanel [data-run="check"]').first().click()
  await page.click('.confirm-btn')
  await page.locator('#attendancePanel [data-run="edit"]').waitFor()
  // After a reload the edit button can come from stored data alone, which shows that the check-in
  // was saved.
  await page.reload()
  await page.click('.k-app:has-text("Điểm danh")')
  await page.locator('#attendancePanel [data-run="edit"]').waitFor()
  await page.click('text=Đăng xuất')
  await page.locator('#loginUsername').waitFor()
})

test('on a shared computer the next person signs in beside an open tab, and nothing of the former one is left', async () => {
  const page = await suite.open('/app-legacy')
  await page.click('.k-app:has-text("Nhân sự")')
  await page.locator('#personnelTableContainer tbody tr').first().waitFor()
  const tab = await page.context().newPage()
  await tab.goto('/app-legacy')
  await tab.click('text=Đăng xuất')
  for (const one of [page, tab]) await one.locator('#loginUsername').waitFor()
  // Looks for a database whose name holds the admin's part. It is polled because the deletion may
  // end after the sign-in form has appeared.
  const ofAdmin = () =>
    tab.evaluate(async () => (await indexedDB.databases()).some(({ name }) => name?.includes('/admin/')))
  await expect.poll(ofAdmin).toBe(false)

  await tab.fill('#loginUsername', 'vanphong')
  await tab.fill('#loginPassword', PASSWORD)
  await tab.keyboard.press('Enter')
  for (const one of [page, tab]) await one.locator('#loggedInName:has-text("Đỗ Thị Văn")').waitFor()
})
