// A page begins with the person's record: where nobody can read it, the page says so, and opens when the network is back.
import { expect, test } from 'vitest'
import { useSuite } from './journey'

const suite = useSuite()

test('an unread record is no missing right; with the line the page opens by itself', async () => {
  const page = await suite.open('/chinh-sach-bao-mat', { as: 'sanxuat' }) // it reads no documents
  const documents = /Firestore|documents:|getUserRoles/
  await page.route(documents, (route) => route.abort())
  await page.goto('/app-sanxuat')
  const unread = page.getByText('Chưa đọc được hồ sơ của bạn')
  await unread.waitFor({ timeout: 60_000 }) // a slow network gets its time first
  expect(await page.getByText('Chưa có phần nào mở').count()).toBe(0)
  await page.unroute(documents)
  await page.evaluate(() => dispatchEvent(new Event('online')))
  await page.getByRole('button', { name: 'Giao nhận' }).waitFor()
  expect(await unread.count()).toBe(0)
})

test('a page whose files did not come, as while the server is started anew, opens by itself', async () => {
  const page = await suite.open('/chinh-sach-bao-mat', { as: 'sanxuat' })
  await page.route('**/assets/app-sanxuat-*.js', (route) => route.abort(), { times: 1 })
  await page.goto('/app-sanxuat')
  await page.getByRole('button', { name: 'Giao nhận' }).waitFor()
})

test('a page whose connection to the documents broke for good asks to be loaded again', async () => {
  const page = await suite.open('/app-sanxuat', { as: 'sanxuat' })
  await page.getByRole('button', { name: '+ Tạo Phiếu' }).waitFor()
  // Without any room on the device its client fails for good, and tells nobody.
  await page.evaluate(() => {
    Storage.prototype.setItem = () => {
      throw new DOMException('full', 'QuotaExceededError')
    }
  })
  await page.getByRole('button', { name: 'Tiếp nhận' }).click()
  await page.getByRole('alert').getByRole('button', { name: 'Tải lại' }).click()
  await page.getByRole('button', { name: 'Tiếp nhận' }).and(page.locator('[aria-current]')).waitFor()
  expect(await page.getByRole('alert').getByText('mất kết nối').count()).toBe(0)
})

test('a page that stayed open over an update of the suite says so, and moves to it when its person wants', async () => {
  const page = await suite.open('/chinh-sach-bao-mat', { as: 'sanxuat' })
  await page.route('**/version.json*', (route) => route.fulfill({ json: { build: 'a later one' } }))
  await page.goto('/app-sanxuat')
  await page.getByText('Đã có bản cập nhật mới').waitFor()
  await page.unroute('**/version.json*')
  await page.getByRole('alert').getByRole('button', { name: 'Tải lại' }).click()
  await page.getByRole('button', { name: '+ Tạo Phiếu' }).waitFor()
  expect(await page.getByText('Đã có bản cập nhật mới').count()).toBe(0)
})
