/*
 * Prints sixty made-up certificates into one PDF, has the quality page import it, and compares
 * what the back end then holds. The numbers begin with the current time, by which the records of
 * this run are found again. The same file is read three times: the first time saving is cut off by
 * a reload, the second time the rest is stored and the two incomplete ones are filled in by hand,
 * and the third time nothing may be left to apply.
 */
import { PDFDocument, StandardFonts } from '@cantoo/pdf-lib'
import { expect, test } from 'vitest'
import { LAB_EQUIPMENT } from '#records/laboratory'
import { type DeviceRecord, EQUIPMENT_RECORDS, type LabDevice } from '#records/laboratory-devices'
import { addDays, showDay, today } from '#utils/dates'
import { useSuite } from './journey'

const suite = useSuite()

/** As a scanner delivers them: one page after the other. */
async function bundle(pages: string[][]) {
  const document = await PDFDocument.create()
  const font = await document.embedFont(StandardFonts.Helvetica)
  for (const lines of pages) {
    // In points, counted from the lower edge: the first line stands at 780, the third at 740.
    const page = document.addPage([595, 842])
    lines.forEach((line, at) => page.drawText(line, { x: 60, y: 780 - at * 20, size: 12, font }))
  }
  return Buffer.from(await document.save())
}

const codes = ['CB-01', 'TS-01', 'MW-01']
const day = addDays(today(), -10)
const next = addDays(day, 365)
/**
 * Number 0 names no device and number 1 has no readable date, so 58 of the 60 can be applied at
 * once. The others take turns: 4 belongs to TS-01, 5 to MW-01.
 */
const certificate = (number: string, nth: number) => [
  `So: ${number}`,
  'Thiet bi: May do',
  ...(nth ? [`Ma quan ly: ${codes[nth % 3]}`] : []),
  `Ngay hieu chuan: ${nth === 1 ? '?' : showDay(day)}`,
  `Han ke tiep: ${showDay(next)}`,
]

test('sixty scanned certificates reach the dossiers of their devices once, however often they are read', async () => {
  const series = `HC${Date.now()}-`
  const records = () =>
    suite.backend.documents.list<DeviceRecord>(EQUIPMENT_RECORDS).filter(({ data }) => data.soGiay?.startsWith(series))
  const pages = Array.from({ length: 60 }, (_, nth) => certificate(series + nth, nth))
  pages.splice(6, 0, [`So: ${series}5`, 'U = 0,4 mg (k = 2)']) // its second page begins another batch
  const buffer = await bundle(pages)
  const page = await suite.open('/app-chatluong?tab=5&kt=1', { as: 'kiemnghiem' })
  const dialog = page.locator('#calibImportModal')
  const read = async () => {
    const [chooser] = await Promise.all([
      page.waitForEvent('filechooser'),
      page.getByRole('button', { name: 'Đọc giấy hiệu chuẩn' }).click(),
    ])
    await chooser.setFiles({ name: 'giay.pdf', mimeType: 'application/pdf', buffer })
  }
  const apply = async (count: number) => {
    await dialog.getByRole('button', { name: `Áp dụng ${count} giấy` }).click()
    await page.getByRole('button', { name: 'Áp dụng', exact: true }).click()
  }

  // Somebody closes the page in the middle of it.
  await read()
  await apply(58)
  await dialog.getByText('đã lưu').first().waitFor()
  await page.reload()
  await read()
  const known = await dialog.getByText(/^\d+ giấy đã có trong hệ thống$/).innerText()
  // If 7 were stored before the reload, 51 are left.
  const rest = 58 - parseInt(known)
  await apply(rest)
  await page.getByText(`Đã lưu ${rest} giấy`).waitFor({ timeout: 60_000 })

  // One was hard to read, and one has no device.
  await dialog.getByLabel('Ngày', { exact: true }).pressSequentially(showDay(addDays(day, 1)))
  await dialog.getByLabel(`Thiết bị của giấy ${series}0`, { exact: true }).fill('ln 01')
  await dialog.getByLabel(`Thiết bị của giấy ${series}0`, { exact: true }).press('Tab')
  await apply(2)
  await page.getByText('Đã lưu 2 giấy').waitFor()

  // The set shows that none is missing, the length that none was stored twice.
  expect(new Set(records().map(({ data }) => data.soGiay)).size).toBe(60)
  expect(records()).toHaveLength(60)
  // The uncertainty stands only on the second page, so 0.4 proves that both pages were read as one
  // certificate.
  const joined = records().find(({ data }) => data.soGiay === `${series}5`)!.data
  expect(joined).toMatchObject({ equipId: 'MW-01', uValue: 0.4, unit: 'mg', ngay: day })
  const file = await PDFDocument.load(await (await fetch(new URL(joined.fileUrl!, suite.backend.url))).arrayBuffer())
  expect(file.getPageCount()).toBe(2)
  // Certificate 1 belongs to TS-01. Its date, typed by hand, is a day later than those of the
  // device's other certificates, and the latest one counts.
  const device = suite.backend.documents.get(`${LAB_EQUIPMENT}/TS-01`) as unknown as LabDevice
  expect(device).toMatchObject({ calibDate: addDays(day, 1), nextCalibDate: next })

  await dialog.getByRole('button', { name: 'Đóng', exact: true }).last().click()
  await read()
  await dialog.getByText('60 giấy đã có trong hệ thống').waitFor()
  expect(await dialog.getByRole('button', { name: /Áp dụng \d+ giấy/ }).count()).toBe(0)
})
