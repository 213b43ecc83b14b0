import { chromium } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { LIVE_GUARDS, type LiveGuard } from '#records/guards'
import type { IsoDocument } from '#records/iso-documents'
import { browserHere } from './browser'
import { PASSWORD, useSuite } from './journey'
import { httpsBefore } from './tls-proxy'

const suite = useSuite()

test('behind a proxy with HTTPS people sign in, read, write, send files and follow live values, and what is kept opens while the server is away', async () => {
  const { backend } = suite
  const proxy = await httpsBefore(backend.port)
  const { args, ...here } = browserHere()
  // Service workers want more than a page that was told to overlook the certificate.
  const browser = await chromium.launch({ ...here, args: [...args, '--ignore-certificate-errors'] })
  onTestFinished(async () => {
    await browser.close()
    proxy.close()
  })
  const context = await browser.newContext({ baseURL: proxy.origin, locale: 'vi-VN' })
  const page = await context.newPage()
  const elsewhere: string[] = []
  page.on('request', (request) => {
    if (request.url().startsWith('http:')) elsewhere.push(request.url())
  })

  await page.goto('/')
  await page.locator('#u').fill('admin')
  await page.locator('#p').fill(PASSWORD)
  await page.locator('#dongy').check()
  await page.locator('#btn').click()
  await page.locator('.k-app').first().waitFor()
  await page.evaluate(() => navigator.serviceWorker.ready.then(() => {}))

  await backend.runJob('guards')
  await page.goto('/app-diemdanh')
  await page.locator('.k-nav').getByText('GPS').click()
  const row = page.locator('#guardControl .dd-board-row', { hasText: 'Nguyễn Văn Gác' })
  const node = `${LIVE_GUARDS}/baove1`
  const say = (more: LiveGuard) =>
    backend.live.set(node, { ...(backend.live.get(node) as LiveGuard), trackingState: 'tracking', ...more })
  say({ lastHeartbeatAt: Date.now(), moving: true, battery: 80 })
  await row.getByText('Đang tuần tra').waitFor()
  say({ lastHeartbeatAt: Date.now() - 6 * 60_000, battery: 3 })
  await row.getByText('Hết pin (lần cuối 3%)').waitFor()

  const pdf = await backend.files.get(backend.documents.get<IsoDocument>('isoDocuments/iso-tt-cl')!.pdfPath!)
  await page.goto('/app-isohoso?tab=active')
  await page.getByRole('button', { name: '+ Tạo tài liệu' }).click()
  await page.getByRole('button', { name: 'Đề xuất mã' }).click()
  await page.getByText('đề xuất số tiếp theo').waitFor()
  await page.locator('#docTitle').fill('Xác định chỉ số PRI')
  await page.getByRole('button', { name: 'Tiếp →' }).click()
  await page.locator('#inputPdf').setInputFiles({ name: 'PRI.pdf', mimeType: 'application/pdf', buffer: pdf!.bytes })
  await page.getByRole('button', { name: '4 Tóm tắt & gửi' }).click()
  await page.getByRole('button', { name: '💾 Lưu nháp' }).click()
  const found = () =>
    backend.documents.list<IsoDocument>('isoDocuments').find(({ data }) => data.title === 'Xác định chỉ số PRI')
  await expect.poll(() => found()?.data.pdfPath).toBeTruthy()
  await page.goto(`/app-isohoso?docId=${found()!.id}`)
  await page.locator('#detailPdf canvas').first().waitFor()
  expect(elsewhere).toEqual([])

  proxy.serverStops()
  await page.goto('/')
  await page.locator('.k-app').first().waitFor()
  // The proxy's answer is not kept as the page.
  await page.evaluate(() => navigator.serviceWorker.controller!.postMessage({ keep: `${location.origin}/app-vpp` }))
  await page.goto('/app-diemdanh')
  await page.getByText('Mất mạng').waitFor()
  await page.goto('/app-vpp')
  await page.getByText('Trang này chưa mở được.').waitFor()
})
