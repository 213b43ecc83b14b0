import { readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { read, utils } from '@e965/xlsx'
import readQr from 'jsqr'
import { expect, test } from 'vitest'
import type { Container } from '#records/containers'
import type { FinishedLot } from '#records/finished-lots'
import type { Statement } from '#records/statements'
import { today } from '#utils/dates'
import { useSuite } from './journey'

const suite = useSuite()

// Before the next one screens the garden anew.
test('a delivery is declared, exported, filed and signed, and its contract is locked', async () => {
  const page = await suite.open('/app-eudr?tab=dds')
  const { documents, files } = suite.backend
  documents.set('appConfig/kySoThu', { seconds: 0 })
  await page.getByRole('button', { name: '+ Lập DDS' }).click()
  await page.locator('#dds-instruction').selectOption('chi-thi-1')
  await page.getByText('Thông tin theo Điều 9').waitFor()
  await page.getByRole('button', { name: 'Lưu DDS' }).click()
  const row = page.locator('#ddsBody tr', { hasText: 'MAU1' })
  await row.getByText('Nháp').waitFor()
  const made = documents.list<Statement>('eudrDDS').find(({ data }) => data.diId === 'chi-thi-1')!
  const stored = () => documents.get<Statement>(`eudrDDS/${made.id}`)!
  expect(made.data).toMatchObject({ orderId: 'hop-dong-1', riskLevel: 'low', containerCount: 2, missingPlots: [] })

  const download = page.waitForEvent('download')
  await row.getByRole('button', { name: 'Xuất GeoJSON' }).click()
  const file = join(tmpdir(), `${process.pid}.geojson`)
  await (await download).saveAs(file)
  const { features } = JSON.parse(readFileSync(file, 'utf8')) as { features: unknown[] }
  expect(features).toHaveLength(made.data.plotCodes!.length)

  // Somebody else approves it first.
  documents.update(`eudrDDS/${made.id}`, { status: 'approved' })
  await row.getByRole('button', { name: 'Nộp' }).click()
  await page.getByRole('button', { name: 'Đồng ý' }).click()
  await page.getByText('vừa chuyển sang “Đã duyệt” trên máy khác').waitFor()
  expect(stored().status).toBe('approved')

  // Signed without having been filed, the paper bears the day of its signature.
  documents.update(`eudrDDS/${made.id}`, { status: 'draft', createdAt: new Date('2026-01-05') })
  await page.reload()
  await row.getByRole('button', { name: 'Ký số' }).click()
  await row.getByRole('link', { name: 'PDF đã ký' }).waitFor({ timeout: 60_000 })
  const signature = { status: 'approved', signedPdfTam: false, signedBy: 'Lê Minh Quản' }
  await expect.poll(stored).toMatchObject(signature)
  const signed = await files.get(`eudr_docs/dds/${made.id}/${made.data.code}_signed.pdf`)
  const { getDocument } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  const paper = await getDocument({ data: new Uint8Array(signed!.bytes), verbosity: 0 }).promise
  const { items } = await (await paper.getPage(1)).getTextContent()
  expect(items.map((item) => ('str' in item ? item.str : '')).join(' ')).toContain(`${made.data.code} · ${today()}`)

  await page.getByRole('button', { name: 'Khách & hợp đồng' }).click()
  await page.getByRole('button', { name: `Sửa ${made.data.orderCode}` }).click()
  await page.locator('#orderDdsLock', { hasText: made.data.code }).waitFor()
})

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
  expect(lines.find(([code]) => String(code).startsWith('VA-1.2-'))).toMatchObject({ 4: 12.5, 5: 2011 })
})

test('a link from the factory shows a lot on the map, also one of a partner', async () => {
  const page = await suite.open('/app-eudr?plot=HT-007&mode=toll&partner=doitac-1')
  await page.locator('.leaflet-popup', { hasText: 'HT-007' }).waitFor()
  expect(await page.locator('#eudrPlotsBody .plot-row-active').getAttribute('data-id')).toBe('HT-007')
})

test("a partner's account sees its own plots, and nothing of the company's garden", async () => {
  const page = await suite.open('/app-eudr?tab=vuon', { as: 'doitac' })
  const plots = page.locator('#eudrPlotsBody tr[data-id]')
  await plots.first().waitFor()
  const further = async () => {
    await plots.last().scrollIntoViewIfNeeded() // the others are drawn when somebody comes near
    return plots.count()
  }
  await expect.poll(further).toBe(48)
  const codes = await plots.locator('td:first-child').allTextContents()
  expect(codes.every((code) => code.trim().startsWith('HT-'))).toBe(true)
  expect(await page.locator('#eudrGardenFile').count()).toBe(0)
})

test('a packed container leads whoever scans its label to the garden plots', async () => {
  const { documents } = suite.backend
  // A declared delivery takes no more containers until its statement is withdrawn.
  for (const { id, data } of documents.list<Statement>('eudrDDS'))
    if (data.diId === 'chi-thi-1') documents.delete(`eudrDDS/${id}`)
  const page = await suite.open('/app-eudr?tab=container', { as: 'vanphong' })
  await page.getByRole('button', { name: '+ Thêm container' }).click()
  await page.locator('#containerDi').selectOption('chi-thi-1')
  const code = await page.locator('#containerCode').inputValue()
  const lots = page.locator('#containerLots [data-lot]:visible', { hasText: '✓' })
  await lots.nth(0).getByRole('button').click()
  await lots.nth(1).locator('input').fill('30')
  await page.getByRole('button', { name: 'Lưu container' }).click()
  const row = page.locator('tr', { hasText: code })
  await row.getByText('174').waitFor()
  const stored = documents.list<Container>('eudrContainers').find(({ data }) => data.containerCode === code)!.data
  const packed = () => stored.lotEntries!.map(({ lotId }) => documents.get<FinishedLot>(`eudrFinishedLots/${lotId}`)!)
  await expect.poll(() => packed().map(({ shippedBales }) => shippedBales)).toEqual([144, 30])

  await row.getByTitle('In tem QR').click()
  const label = page.getByAltText('Mã QR container')
  const pixels = await label.evaluate(async (image: HTMLImageElement) => {
    await image.decode()
    const canvas = Object.assign(document.createElement('canvas'), { width: 300, height: 300 })
    const context = canvas.getContext('2d')!
    context.drawImage(image, 0, 0, 300, 300)
    return [...context.getImageData(0, 0, 300, 300).data]
  })
  const address = readQr(Uint8ClampedArray.from(pixels), 300, 300)!.data

  const phone = await suite.open(address, { as: null, phone: true })
  await phone.getByText(code).first().waitFor()
  const plots = new Set(packed().flatMap((lot) => lot.declaredSource?.plotCodes ?? lot.plotCodes!)).size
  await phone.getByText(`${plots}/${plots} plots located · ${plots} compliant`).waitFor()
  await expect.poll(() => phone.locator('#traceMap canvas').evaluate(hasDrawing)).toBe(true)
})

/** Runs in the page: is anything drawn on it? */
function hasDrawing(element: Element) {
  const { width, height } = element as HTMLCanvasElement
  const { data } = (element as HTMLCanvasElement).getContext('2d')!.getImageData(0, 0, width, height)
  return data.some((value) => value > 0)
}
