import { PDFDocument } from 'pdf-lib'
import { expect, test } from 'vitest'
import { type DeviceRecord, EQUIPMENT_RECORDS } from '#records/laboratory-devices'
import { useSuite } from './journey'

const suite = useSuite()

/** A bundle of one-page certificates that the stand-in for the AI can read. */
async function bundle(certificates: object[]) {
  const document = await PDFDocument.create()
  for (const certificate of certificates) {
    const said = `%GIAY ${Buffer.from(JSON.stringify(certificate)).toString('base64')}\n`
    document.addPage().node.addContentStream(document.context.register(document.context.stream(said)))
  }
  return Buffer.from(await document.save())
}

test('sixty scanned certificates reach the dossiers of their devices once, however often they are read', async () => {
  const series = `HC${Date.now()}-`
  const records = () =>
    suite.backend.documents.list<DeviceRecord>(EQUIPMENT_RECORDS).filter(({ data }) => data.soGiay?.startsWith(series))
  const codes = ['BH-01', 'BH-02', 'MAY-LA']
  const certificates = Array.from({ length: 60 }, (_, nth) => ({
    certNo: series + nth,
    idCode: codes[nth % 3],
    calibratedAt: '2026-11-02',
    calibDueAt: '2027-11-02',
    calibResult: 'dat',
  }))
  const buffer = await bundle(certificates)
  const page = await suite.open('/app-chatluong?tab=5&kt=1', { as: 'admin' })
  const read = async () => {
    const [chooser] = await Promise.all([
      page.waitForEvent('filechooser'),
      page.getByRole('button', { name: 'Đọc giấy hiệu chuẩn' }).click(),
    ])
    await chooser.setFiles({ name: 'giay.pdf', mimeType: 'application/pdf', buffer })
    await page.getByText('20 giấy chưa gán được thiết bị').waitFor()
  }
  await read()
  await page.getByRole('button', { name: 'Áp dụng 40 giấy' }).click()
  await page.getByRole('button', { name: 'Áp dụng', exact: true }).click()
  await page.getByText('Đã lưu 40 giấy').waitFor()
  expect(records()).toHaveLength(40)

  await page.locator('#calibImportModal').getByRole('button', { name: 'Đóng', exact: true }).last().click()
  await read()
  await page.getByText('40 giấy đã có trong hệ thống').waitFor()
  expect(await page.getByRole('button', { name: /Áp dụng \d+ giấy/ }).count()).toBe(0)
})
