// A Word document is checked, and comes back with its corrections as tracked changes.
import { buffer } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { taoDocx } from '#kiemsoatvanban/docx/build'
import { docZip } from '#kiemsoatvanban/docx/container'
import { useSuite } from './journey'

const suite = useSuite()

test('an outdated citation is found, corrected in the Word file, and kept in the history', async () => {
  const page = await suite.open('/app-kiemsoatvanban', { as: 'vanphong' })
  const text = 'Căn cứ Nghị định số 24/2024/NĐ-CP;\nPhòng Hành chính trình mua 20 máy in.'
  await page.setInputFiles('#fileInput', {
    name: 'to-trinh.docx',
    mimeType: '',
    buffer: Buffer.from(taoDocx([{ loai: 'giu', text, sua: -1 }])),
  })
  await page.getByRole('link', { name: 'Nghị định số 24/2024/NĐ-CP' }).waitFor()
  await page.getByRole('button', { name: 'Phân tích tuân thủ' }).click()
  await page.getByRole('button', { name: 'Tự chỉnh & xuất Word' }).click()
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('button', { name: 'Word có đánh dấu sửa' }).click(),
  ])
  const parts = await docZip(await buffer(await download.createReadStream()))
  const part = (name: string) => new TextDecoder().decode(parts.find(({ ten }) => ten === name)!.du)
  expect(part('word/document.xml')).toMatch(/<w:ins [^>]*>.*Viện dẫn 214\/2025\/NĐ-CP/)
  expect(part('word/comments.xml')).toContain('Điểm #1 (Vi phạm)')

  await page.getByText('Đã tự lưu bản chỉnh sửa vào tab Lịch sử').waitFor()
  await page.getByRole('button', { name: '✕ Đóng' }).click()
  await page.getByRole('button', { name: 'Lịch sử' }).click()
  await page.getByRole('button', { name: 'Xem toàn văn' }).first().click()
  await page.locator('#banSuaModal ins', { hasText: 'Viện dẫn 214/2025/NĐ-CP' }).waitFor()
})

test('whose department has no part in it reads so, and does not wait for lists that never come', async () => {
  const page = await suite.open('/app-kiemsoatvanban', { as: 'doitruong' })
  await page.getByText('Bạn chưa được dùng app Kiểm soát văn bản.').waitFor()
})
