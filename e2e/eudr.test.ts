import { readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { read, utils } from '@e965/xlsx'
import { expect, test } from 'vitest'
import { useSuite } from './journey'

const suite = useSuite()

test('a plot is corrected, the garden screened, and all of it exported', async () => {
  const page = await suite.open('/app-eudr?tab=vuon')
  const dialog = page.locator('#dialogs')
  const row = page.locator('#eudrPlotsBody tr', { hasText: 'VA-1.2-' })
  await page.locator('#eudrPlotSearch').fill('VA-1.2-')
  await row.click()
  await page.getByText('✏️ Sửa thông tin lô').click()
  await page.getByLabel('Diện tích (ha)').fill('12,5')
  await page.getByLabel('Năm trồng').fill('2011')
  await dialog.getByRole('button', { name: 'Lưu lô' }).click()
  await page.getByText('Đã lưu sửa lô VA-1.2-').waitFor()
  await row.getByText('12,50').waitFor()
  await expect
    .poll(() => suite.backend.documents.list('eudrAuditLog').map(({ data }) => data))
    .toContainEqual(expect.objectContaining({ action: 'create', collection: 'eudrPlotOverrides' }))

  await page.getByRole('button', { name: 'Kiểm mất rừng' }).click()
  await dialog.getByRole('button', { name: 'Đồng ý' }).click()
  await dialog.getByText('✅ Whisp toàn vườn DORVAN XONG').waitFor()
  await dialog.getByRole('button', { name: 'Đóng' }).click()
  await row.getByText('trồng 2011').waitFor()
  const total = Number((await page.locator('#eudrStatTotal').textContent())!.replace('.', ''))
  expect(await page.locator('#eudrStatPending').textContent()).toBe('0')

  const download = page.waitForEvent('download')
  await page.getByRole('button', { name: 'Xuất Excel' }).click()
  const file = join(tmpdir(), `${process.pid}.xlsx`)
  await (await download).saveAs(file)
  const book = read(readFileSync(file))
  const lines = utils.sheet_to_json<unknown[]>(book.Sheets['Lô EUDR']!, { header: 1 }).slice(3)
  expect(lines).toHaveLength(total)
  expect(lines.find(([code]) => String(code).startsWith('VA-1.2-'))).toMatchObject({ 4: '12.50', 5: 2011 })
})

test("a partner's account sees its own plots, and nothing of the company's garden", async () => {
  const page = await suite.open('/app-eudr?tab=vuon', { as: 'doitac' })
  await page.locator('#eudrPlotsBody tr[data-id]').first().waitFor()
  const codes = await page.locator('#eudrPlotsBody tr td:first-child').allTextContents()
  expect(codes).toHaveLength(48)
  expect(codes.every((code) => code.trim().startsWith('HT-'))).toBe(true)
  expect(await page.locator('#eudrGardenFile').count()).toBe(0)
})
