// A company that begins without sample records: every page opens, and the first team is entered.
import { readdirSync } from 'node:fs'
import { chromium, type Browser } from 'playwright-core'
import { afterAll, beforeAll, expect, inject, test, vi } from 'vitest'
import { seed } from '#backend/seed/index'
import { startBackend } from '#backend/server'
import type { Backend } from '#backend/services'
import { PASSWORD } from './browser'
import { personsBrowser } from './person'

let backend: Backend
let browser: Browser
beforeAll(async () => {
  // Set before the seeding, because this is the password the administrator then first signs in
  // with.
  vi.stubEnv('SAMPLE_PASSWORD', 'from the terminal')
  backend = await startBackend({ pages: 'dist', identity: { cheapHash: true } })
  await seed(backend, { empty: true })
  browser = await chromium.connect(inject('browser'))
})
afterAll(async () => {
  // If the setup failed halfway, one of these is unset; the question marks keep the cleanup from
  // adding an error of its own.
  await browser?.close()
  await backend?.close()
})

/**
 * Each call gets a browser context of its own, so no sign-in is shared. A caller that passes no
 * list of faults lets script errors and failed responses go unnoticed.
 */
async function open(path: string, faults: string[] = [], as: string | null = 'admin') {
  const context = await personsBrowser(browser, backend.url, { as })
  const page = await context.newPage()
  page.on('pageerror', (error) => faults.push(`${path}: ${error.stack}`))
  page.on('response', (response) => {
    if (response.status() >= 400) faults.push(`${path}: ${response.status()} ${response.url()}`)
  })
  await page.goto(path)
  return page
}

test('the password from the terminal opens nothing but the way to one of his own', async () => {
  const page = await open('/', [], null)
  await page.locator('#u').fill('admin')
  await page.locator('#p').fill('from the terminal')
  await page.locator('#dongy').check()
  await page.locator('#btn').click()
  const dialog = page.locator('#dialogs .modal')
  await dialog.getByText('Người lập tài khoản có thể còn biết mật khẩu này.').waitFor()
  const fields = dialog.locator('input')
  // The fields are the present password, the new one, and the new one again.
  await fields.nth(0).fill('from the terminal')
  await fields.nth(1).fill(PASSWORD)
  await fields.nth(2).fill(PASSWORD)
  await dialog.getByRole('button', { name: 'Đổi mật khẩu' }).click()
  // passwordBy must be gone once the person has chosen a password; polled, because the change
  // reaches the backend after the click.
  await expect.poll(() => backend.identity.getUser('admin')!.passwordBy).toBeUndefined()
  await page.locator('.k-app[href="/app-phanquyen"]').waitFor()
})

test('every page opens for the first administrator', async () => {
  const faults: string[] = []
  // Taken from the built folder, so a new page is tested without being listed: app-danduong.html
  // gives app-danduong, while a name that doesn't match gives nothing.
  const left = readdirSync('dist').flatMap((name) => /^(app-[\w-]+)\.html$/.exec(name)?.[1] ?? [])
  const inTurn = async () => {
    // Three of these loops share the list. pop() takes a name in one step, so no page is opened
    // twice, and undefined ends a loop when the list is empty.
    for (let name = left.pop(); name; name = left.pop()) {
      const page = await open(`/${name}`, faults)
      // Some pages show a canvas or app links instead of the name in the frame. first() is needed
      // because several matches would otherwise be an error.
      await page.locator('#page').getByText('Quản trị viên').or(page.locator('canvas, .k-app')).first().waitFor()
      await page.waitForTimeout(1500) // what a tab reads comes behind the frame
      const alarms = await page.locator('.alert-danger').filter({ visible: true }).allInnerTexts()
      faults.push(...alarms.map((text) => `${name}: ${text}`))
      // Closed at once, so that no more than three pages are open at a time.
      await page.context().close()
    }
  }
  await Promise.all([inTurn(), inTurn(), inTurn()])
  expect(faults).toEqual([])
})

test('the first team, reception point and lot are entered', async () => {
  const page = await open('/app-sanluong')
  await page.locator('[data-mode=sanluong]').click()
  await page.getByRole('button', { name: 'Danh mục vườn cây' }).click()
  await page.getByRole('button', { name: 'Thiết lập chung' }).click()
  await page.getByRole('button', { name: 'Đơn vị & điểm tiếp nhận' }).click()
  await page.getByRole('button', { name: 'Thêm đội sản xuất' }).click()
  await page.locator('#doi_ten').fill('Đội Một')
  await page.locator('#doi_ma').fill('D1')
  await page.locator('#doi_prefix').fill('DM')
  await page.getByRole('button', { name: '💾 Lưu đơn vị' }).click()
  await page.getByRole('button', { name: 'Thêm điểm tiếp nhận' }).click()
  // The team is picked by its label, so it must have been saved before; the lot further down
  // depends on it in the same way.
  await page.locator('#to_doi').selectOption({ label: 'Đội Một' })
  await page.locator('#to_ten').fill('Điểm Một')
  await page.locator('#to_ma').fill('D1-1')
  await page.getByRole('button', { name: '💾 Lưu điểm tiếp nhận' }).click()
  // While the dialog is open it lies over the tabs, and the next click would not get through.
  await page.locator('#dialogs .modal').waitFor({ state: 'detached' })
  await page.locator('[data-tab=lo]').click()
  await page.getByRole('button', { name: '+ Thêm lô' }).click()
  await page.locator('#f_doi').selectOption({ label: 'Đội Một' })
  await page.locator('#f_tenlo').fill('1')
  await page.locator('#f_namtrong').fill('2015')
  await page.getByRole('button', { name: '💾 Lưu' }).click()
  // The lot's code is put together from the team's prefix DM, the lot's name 1 and the planting
  // year 2015.
  await page.locator('tr', { hasText: 'DM12015' }).waitFor()
  // The row alone could come from the page's own state; the count shows that the backend holds the
  // lot, and holds it once.
  expect(backend.documents.count('cansanluong_lo')).toBe(1)
})
