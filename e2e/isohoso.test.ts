import { expect, test } from 'vitest'
import type { IsoDocument } from '#records/iso-documents'
import { useSuite } from './journey'

const suite = useSuite()

test('a procedure is drafted, reviewed, issued, read and withdrawn, and opens stamped from then on', async () => {
  const { documents, files } = suite.backend
  const found = () =>
    documents.list<IsoDocument>('isoDocuments').find(({ data }) => data.title === 'Xác định chỉ số PRI')!
  const pdf = await files.get(documents.get<IsoDocument>('isoDocuments/iso-tt-cl')!.pdfPath!)

  const drafter = await suite.open('/app-isohoso?tab=active', { as: 'kiemnghiem' })
  await drafter.getByRole('button', { name: '+ Tạo tài liệu' }).click()
  await drafter.getByRole('button', { name: 'Đề xuất mã' }).click()
  await drafter.getByText('đề xuất số tiếp theo').waitFor() // it looks through all documents
  await drafter.locator('#docTitle').fill('Xác định chỉ số PRI')
  await drafter.getByRole('button', { name: 'Tiếp →' }).click()
  await drafter.locator('#inputPdf').setInputFiles({ name: 'PRI.pdf', mimeType: 'application/pdf', buffer: pdf!.bytes })
  await drafter.getByRole('button', { name: '4 Tóm tắt & gửi' }).click()
  await drafter.getByLabel('Ký số khi soạn').uncheck()
  await drafter.getByLabel('Gửi xem xét').check()
  await drafter.locator('#docReviewer').fill('do thi van')
  await drafter.getByRole('option', { name: 'Đỗ Thị Văn' }).click()
  await drafter.getByRole('button', { name: '👀 Lưu & Gửi xem xét' }).click()
  await drafter.getByText('✅ Đã gửi xem xét').waitFor()
  const { id, data } = found()
  expect(data).toMatchObject({ docCode: 'TT-QLCL-03', status: 'review', pendingFor: 'vanphong' })

  const reviewer = await suite.open(`/app-isohoso?docId=${id}`, { as: 'vanphong' })
  await reviewer.getByText('Tài liệu đang chờ').waitFor()
  await reviewer.getByRole('button', { name: '✅ Ký xác nhận' }).click()
  await reviewer.locator('#wfPickApprover').fill('le minh')
  await reviewer.getByRole('option', { name: 'Lê Minh Quản' }).click()
  await reviewer.getByRole('button', { name: 'Xác nhận & gửi phê duyệt' }).click()
  await reviewer.getByText('✅ Đã gửi phê duyệt').waitFor()

  const approver = await suite.open('/app-isohoso?tab=workflow', { as: 'admin' })
  const row = approver.locator('tr', { hasText: 'TT-QLCL-03' })
  await row.getByRole('button', { name: '⚡ Ban hành' }).click()
  await approver.locator('#modalWfAction').getByRole('button', { name: 'Ban hành' }).click()
  await approver.getByText('✅ Đã ban hành tài liệu').waitFor()
  expect(found().data).toMatchObject({ status: 'active', approvedBy: 'admin' })

  await drafter.locator('tr', { hasText: 'TT-QLCL-03' }).click()
  await drafter.locator('#detailPdf canvas').waitFor()
  await drafter.getByRole('button', { name: '✅ Đã đọc và hiểu' }).click()
  await expect.poll(() => documents.get(`isoDocReadAcks/${id}_kiemnghiem_v00`)).toMatchObject({ version: '00' })

  documents.update(`isoDocuments/${id}`, { status: 'expired' })
  await drafter.getByText('Không dùng để làm việc.').waitFor()
  const download = drafter.waitForEvent('download')
  await drafter.getByRole('button', { name: '⤓ Tải kèm watermark' }).click()
  await drafter.getByRole('button', { name: 'Đồng ý' }).click()
  expect((await download).suggestedFilename()).toBe('TT-QLCL-03_BAN_SAO.pdf')
})

test('a draft that is saved without a network waits on the device with its file', async () => {
  const { documents, files } = suite.backend
  const page = await suite.open('/app-isohoso?tab=active', { as: 'kiemnghiem' })
  await page.getByRole('button', { name: '+ Tạo tài liệu' }).click()
  await page.locator('#docCode').fill('TT-QLCL-77')
  await page.locator('#docTitle').fill('Lấy mẫu mủ nước')
  await page.getByRole('button', { name: 'Tiếp →' }).click()
  await page
    .locator('#inputPdf')
    .setInputFiles({ name: 'mau.pdf', mimeType: 'application/pdf', buffer: Buffer.from('%PDF') })
  await page.context().setOffline(true)
  await page.getByRole('button', { name: '💾 Lưu nháp' }).click()
  await page.getByText('Bản nháp đã giữ trên máy').waitFor()
  await page.context().setOffline(false)
  const found = () => documents.list<IsoDocument>('isoDocuments', { where: [['docCode', '==', 'TT-QLCL-77']] })
  await expect
    .poll(found)
    .toMatchObject([{ data: { status: 'draft', createdBy: 'kiemnghiem', pdfFileName: 'mau.pdf' } }])
  expect(files.find(found()[0]!.data.pdfPath!)?.custom).toEqual({ by: 'kiemnghiem' })
})

test('three people sign one document, each in the place of his choice', async () => {
  const { documents, files } = suite.backend
  const path = 'isoDocuments/iso-nhap'
  documents.update(path, { requireSign: true })
  documents.set('appConfig/kySoThu', { seconds: 0 })
  const boxes: number[] = []

  const sign = async (as: string, button: string, y: number, next?: [field: string, name: string]) => {
    documents.set(`isoSignerIdentity/${as}`, { phone: '0901234567', email: `${as}@dorvan.example` })
    const page = await suite.open('/app-isohoso?tab=workflow', { as })
    await page.locator('tr', { hasText: 'HD-QLCL-02' }).getByRole('button', { name: button }).click()
    await page.waitForFunction(() => document.getElementById('signPageInfo')?.textContent)
    await page.locator('#signCanvas').dblclick({ position: { x: 300, y } })
    await page.locator('.sign-box').waitFor()
    await page.getByRole('button', { name: 'Bắt đầu ký' }).click()
    if (next) {
      await page.locator(next[0]).fill(next[1])
      await page.getByRole('option', { name: next[1] }).click()
      await page.getByRole('button', { name: '✅ Gửi' }).click()
    }
    await page.getByRole('button', { name: '✅ Hoàn thành — Đóng' }).click()
    const { pdfPath } = documents.get<IsoDocument>(path)!
    boxes.push((await files.get(pdfPath!))!.bytes.length)
  }
  await sign('kiemnghiem', '👀 Gửi xem xét', 300, ['#signReviewerSelect', 'Đỗ Thị Văn'])
  await sign('vanphong', '✅ Ký xác nhận', 420, ['#signApproverSelect', 'Lê Minh Quản'])
  await sign('admin', '⚡ Ban hành', 540)
  expect(documents.get(path)).toMatchObject({
    status: 'active',
    pdfFileName: 'HD-QLCL-02_signed.pdf',
    digitalSignatureDrafter: { signedBy: 'kiemnghiem' },
    digitalSignatureReviewer: { signedBy: 'vanphong' },
    digitalSignature: { signedBy: 'admin' },
  })
  expect(boxes).toEqual([...boxes].sort((a, b) => a - b)) // each signature adds its picture to the file before
})
