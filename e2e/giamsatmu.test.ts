import { expect, test } from 'vitest'
import { useSuite } from './journey'

const suite = useSuite()

test('a tapper is inspected in the field, and the month of the reception point knows it', async () => {
  const page = await suite.open('/app-giamsatmu?tab=kt', { as: 'doitruong', phone: true })
  await page.selectOption('#ktDoi', { label: 'Đội sản xuất Veloa' })
  await page.selectOption('#ktTo', { index: 1 })
  await page.selectOption('#ktCN', { index: 1 })
  await page.locator('#ktS_1_1').pressSequentially('08')
  expect(await page.inputValue('#ktS_1_1')).toBe('0,8')
  await page.check('#ktL_2_pham')
  const before = suite.backend.documents.list('giamsatMuEntries').length
  await page.getByText('💾 Lưu phiếu').click()
  await page.getByText('Đã lưu phiếu — Giỏi (5đ trừ)').waitFor()
  expect(suite.backend.documents.list('giamsatMuEntries')).toHaveLength(before + 1)
  await page.locator('#ktList tbody tr').first().getByText('Phạm Văn Đội').waitFor()

  await page.getByText('📊 Sản lượng').click()
  await page.getByText('Theo đội (lũy kế kỳ)').waitFor()
  await page.locator('[data-tab=bc]').first().click()
  await page.getByText('Phiếu kỹ thuật').first().waitFor({ state: 'attached' }) // a column's heading: on phones it stands in the cards
})
