import { expect, test } from 'vitest'
import { useSuite } from './journey'

const suite = useSuite()

test('from the choice of the mode into the garden, into the workforce and back', async () => {
  const page = await suite.open('/app-sanluong', { as: 'admin' })
  const garden = page.getByRole('button', { name: 'Sản lượng' })
  await garden.click()
  await page.locator('#mapKpis').getByText('Lô trên bản đồ').waitFor()
  expect(await page.locator('#slTitle').textContent()).toContain('Quản Lý Lô & Sản Lượng')
  await page.getByRole('button', { name: 'Đổi chế độ' }).click()
  await page.getByRole('button', { name: 'Nhân sự' }).click()
  await page.locator('#hr-workers').waitFor()
  expect(await page.locator('#appWrap').isVisible()).toBe(false)
})

test('a link leads into a tab and leaves the address clean; the live page shows inside', async () => {
  const page = await suite.open('/app-sanluong?tab=dienbien', { as: 'doitruong', phone: true })
  await page.frameLocator('#dienBienFrame').getByText('Công nhân đã cân').waitFor()
  expect(new URL(page.url()).search).toBe('')
})

test('the yield of the lots stands in its table; any days are computed on request', async () => {
  const page = await suite.open('/app-sanluong?tab=sanluong', { as: 'doitruong' })
  const tab = page.locator('#tab-sanluong')
  await tab.getByText('Chốt đến hết').waitFor()
  const first = tab.locator('tbody tr').first()
  const code = (await first.locator('small').first().textContent())!
  await page.locator('#ylTim').fill(code)
  await tab.getByText('Hiển thị 1-1 / 1').waitFor()
  await tab.getByRole('button', { name: 'Hôm qua' }).click()
  await page.locator('#ylXem').click()
  await tab.getByText('Nghiệm thu toàn công ty').waitFor()
})

test('strangers are sent to the portal', async () => {
  const page = await suite.open('/app-sanluong', { as: null })
  await page.waitForURL((url) => !url.pathname.includes('sanluong'))
})
