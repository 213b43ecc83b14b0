import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { type DiaryRow, FERTILISER_DIARY } from '#records/fertiliser'
import { isTextKept, keptOnDevice, useSuite } from './journey'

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

test('the map: a lot opens its popup, and the lots in a drawn area are chosen', async () => {
  const page = await suite.open('/app-sanluong', { as: 'admin' })
  await page.getByRole('button', { name: 'Sản lượng' }).click()
  await page.locator('#slMapLegend').getByText('Kinh doanh (đang cạo)').waitFor()
  const map = page.locator('#slMap')
  const { width, height } = (await map.boundingBox())!
  const at = (x: number, y: number) => ({ position: { x: width / 2 + x, y: height / 2 + y } })
  await page.waitForFunction("SanluongMap.focusPlot('VA1.1' + EudrPlots.getPlots()[0].year)")
  await page.locator('.sl-popup').getByText('Lô 1.1', { exact: true }).waitFor()

  await page.evaluate('SanluongMap.startDraw((codes, hectares) => (globalThis.chosen = { codes, hectares }))')
  await expect.poll(() => page.locator('.sl-popup').count()).toBe(0)
  await map.click(at(-60, -40))
  await map.click(at(60, -40))
  await map.dblclick(at(0, 50))
  const chosen = await page.evaluate('chosen')
  expect(chosen).toEqual({
    codes: expect.arrayContaining([expect.stringMatching(/^VA1\.1/)]),
    hectares: expect.any(Number),
  })
  expect(await page.locator('.sl-popup').count()).toBe(0)
})

test('a lot is found by typing, and its popup tells the weather that its point declared', async () => {
  const page = await suite.open('/app-sanluong?tab=map', { as: 'doitruong' })
  await page.locator('#slMapLegend').getByText('Kinh doanh (đang cạo)').waitFor()
  await page.locator('#mlThoiTiet').click()
  await page.locator('#slWxPanel').getByText('điểm SX đã khai báo').waitFor()
  await page.locator('#slMapSearch').pressSequentially('va-1_1')
  await page.locator('#slSearchList').getByText('lô 1.1').waitFor()
  await page.keyboard.press('Enter')
  const popup = page.locator('.sl-popup')
  await popup.getByText('Lô 1.1', { exact: true }).waitFor()
  await popup
    .getByText(/khai báo/)
    .first()
    .waitFor()
  await page.locator('#mlStatus').click()
  await expect.poll(() => popup.getByText(/khai báo/).count()).toBe(0)
})

test('a link leads into a tab, and F5 leads there again; the live page shows inside', async () => {
  const page = await suite.open('/app-sanluong?tab=dienbien', { as: 'doitruong', phone: true })
  await page.frameLocator('#dienBienFrame').getByText('Công nhân đã cân').waitFor()
  await page.reload()
  await page.frameLocator('#dienBienFrame').getByText('Công nhân đã cân').waitFor()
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

test('a link opens the company report on its days; a sheet that was imported is not counted again unasked', async () => {
  const page = await suite.open('/app-sanluong?tab=baocao&tu=2026-01-05&den=2026-01-06', { as: 'admin' })
  await page.getByText('Bình quân/ngày trong kỳ').waitFor()
  expect(await page.locator('#bcInfo').textContent()).toContain('05/01/2026 – 06/01/2026')

  await page.getByRole('button', { name: 'Quản lý sản lượng đội SX' }).click()
  await page.getByRole('button', { name: 'Năng suất theo lô' }).click()
  const sheet = {
    name: 'nghiem-thu.csv',
    mimeType: 'text/csv',
    buffer: Buffer.from('\ufeffĐơn vị;Mủ nước;DRC;Q.Khô\nĐội SX Veloa;1500;"22,5";"337,5"'),
  }
  const choose = async () => {
    await page.locator('#ylExcel').setInputFiles(sheet)
    await page.locator('#ylNgayExcel').fill('2026-01-05')
    await page.getByRole('button', { name: 'Tiếp tục' }).click()
    await page.getByRole('button', { name: 'Đồng ý' }).click()
  }
  await choose()
  await page.getByText('✅ Đã nhập 1 dòng nghiệm thu').waitFor()
  await page.getByRole('button', { name: 'Đóng', exact: true }).click()
  await choose()
  await page.getByText('File này đã được nhập cho ngày 05/01/2026.').waitFor()
  await page.getByRole('button', { name: 'Không nhập' }).click()

  await page.getByRole('button', { name: 'Báo cáo sản lượng toàn công ty' }).first().click()
  await page.locator('#bcTable tbody tr').first().getByText('1.500,00').waitFor()
})

test('strangers are sent to the portal', async () => {
  const page = await suite.open('/app-sanluong', { as: null })
  await page.waitForURL((url) => !url.pathname.includes('sanluong'))
})

test('a lot is entered, gets another code, and is found again after a reload', async () => {
  const page = await suite.open('/app-sanluong?tab=lo', { as: 'admin' })
  const lot = (code: string) => page.getByRole('button', { name: `Sửa lô ${code}` })
  await page.getByRole('button', { name: 'Thêm lô' }).click()
  await page.locator('#f_doi').selectOption({ label: 'Đội sản xuất Veloa' })
  await page.locator('#f_tenlo').fill('99_1')
  await page.locator('#f_namtrong').fill('2024')
  await page.getByRole('button', { name: 'Lưu' }).click()
  await page.locator('#loOv').waitFor({ state: 'detached' })
  await page.locator('#loSearch').fill('99.1')
  await lot('VA99.12024').click()
  await page.locator('#f_malo').fill('VA99.12025')
  await page.getByRole('button', { name: 'Lưu' }).click()
  await page.locator('#loOv').waitFor({ state: 'detached' })
  await page.goto('/app-sanluong?tab=lo')
  await page.locator('#loSearch').fill('99.1')
  await lot('VA99.12025').waitFor()
  expect(await lot('VA99.12024').count()).toBe(0)
})

test('a lot in a list opens its dossier, where a visit is written down; a half-written one survives another tab', async () => {
  const page = await suite.open('/app-sanluong?tab=lo', { as: 'doitruong' })
  await page.locator('#loRows .btn-link').first().click()
  const tab = (name: string) => page.locator('#sldTabs').getByText(name)
  await tab('Giám sát').click()
  await page.getByRole('button', { name: 'Ghi biên bản đi lô' }).click()
  await page.locator('#gs_noiDung').fill('Cỏ cao ở cuối lô')
  await tab('Phần cạo').click()
  await page.getByText('Phiên A').waitFor()
  await tab('Giám sát').click()
  await page.locator('#gs_save').click()
  await page.locator('#sldBody').getByText('Cỏ cao ở cuối lô').waitFor()
  await page.keyboard.press('Escape')
  await expect.poll(() => page.locator('#sldPanel').isVisible()).toBe(false)
})

test('a page that was left as soon as it stood there has its other tabs on the device', async () => {
  const page = await suite.open('/', { as: 'doitruong' })
  await page.waitForFunction(() => navigator.serviceWorker.controller)
  await page.goto('/app-sanluong')
  await page.getByRole('button', { name: 'Sản lượng' }).waitFor()
  await page.goto('/404') // of the same address: it sees what is kept
  const isKept = async () =>
    (await Promise.all((await caches.keys()).map(async (name) => (await caches.open(name)).keys())))
      .flat()
      .some(({ url }) => url.includes('/settings-tab-'))
  await expect.poll(() => page.evaluate(isKept), { timeout: 30_000 }).toBe(true)
})

test('in a garden without a network: the diary opens, keeps what is typed over a reload, and the portal sends it, also after the browser has deleted its databases', async () => {
  const page = await suite.open('/', { as: 'doitruong', phone: true })
  const lines = page.getByRole('button', { name: /Ghi nhật ký/ })
  const openDiary = async () => {
    await page.goto('/app-sanluong?tab=bonphan')
    await page.getByRole('button', { name: /Nhật ký bón/ }).click()
    await lines.waitFor()
  }
  await page.evaluate(() => navigator.serviceWorker.ready.then(() => {}))
  await openDiary()
  await page.waitForTimeout(3000) // the copy of the year is written when the page is idle
  await page.context().setOffline(true)
  await openDiary()
  await page.getByText(/lưu trên máy lúc/).waitFor()
  await lines.click()
  const lot = page.getByLabel('Lô', { exact: true })
  const code = await page.locator('#bpNkLots option').first().getAttribute('value')
  await lot.fill(code!)
  await lot.blur()
  await page.getByLabel('Urê (U) (bao)').fill('1')
  await page.getByLabel('DT đã bón (ha)').fill('0,5')
  await isTextKept(page, '0,5')
  await openDiary()
  await lines.click()
  await expect.poll(() => lot.inputValue()).toBe(code)
  await page.getByRole('button', { name: /Lưu nhật ký/ }).click()
  const yes = page.getByRole('button', { name: 'Vẫn lưu' })
  const waits = page.getByText(/1 mục chờ gửi/)
  await yes.or(waits).first().waitFor()
  if (await yes.isVisible()) await yes.click()
  await waits.waitFor()
  await page.getByRole('button', { name: 'Xem', exact: true }).click()
  await page.getByRole('dialog').getByText('Urê (U) 1 bao · 0,50 ha').waitFor() // readable, also if it is refused later
  await page.evaluate(async () => {
    const deleting = indexedDB.deleteDatabase('field')
    await new Promise((done) => (deleting.onsuccess = done))
  })
  await page.context().setOffline(false)
  await page.goto('/')
  await expect.poll(() => page.evaluate(() => localStorage.getItem('fieldEntries')), { timeout: 15_000 }).toBe(null)
  const diary = suite.backend.documents.list<DiaryRow>(FERTILISER_DIARY)
  expect(diary.filter(({ data }) => data.createdBy === 'doitruong' && data.dtBon === 0.5)).toHaveLength(1)
})

test('closed right after a save on a dead network: the diary is sent by the next page, though the device is full by then, and does not lie in its form as well', async () => {
  const page = await suite.open('/app-sanluong?tab=bonphan', { as: 'doitruong', phone: true })
  const lines = (on: Page) => on.getByRole('button', { name: /Ghi nhật ký/ })
  const bags = (on: Page) => on.getByLabel('Urê (U) (bao)')
  const open = async (on: Page) => {
    await on.getByRole('button', { name: /Nhật ký bón/ }).click()
    await lines(on).click()
    await bags(on).waitFor()
  }
  await open(page)
  const lot = page.getByLabel('Lô', { exact: true })
  await lot.fill((await page.locator('#bpNkLots option').nth(2).getAttribute('value'))!)
  await lot.blur()
  await bags(page).fill('1')
  await page.getByLabel('DT đã bón (ha)').fill('0,25')
  await page.context().setOffline(true)
  const photo = Buffer.from('no picture, and sent as it is')
  await page.locator('input[type=file]').last().setInputFiles({ name: '1.jpg', mimeType: 'image/jpeg', buffer: photo })
  await page.getByRole('button', { name: 'Xem ảnh 1' }).waitFor()
  await page.context().setOffline(false)
  await page.route(/Firestore|documents:|version\.json|\/v0\/b\//, () => {}) // takes everything, answers nothing
  await page.getByRole('button', { name: /Lưu nhật ký/ }).click()
  const yes = page.getByRole('button', { name: 'Vẫn lưu' })
  await expect
    .poll(async () => {
      if (await yes.isVisible()) await yes.click()
      return keptOnDevice(page, 'entries')
    })
    .toHaveLength(1)
  await page.context().addInitScript(() => {
    const put = Reflect.get(IDBObjectStore.prototype, 'put') as (...entry: unknown[]) => IDBRequest<IDBValidKey>
    IDBObjectStore.prototype.put = function (...entry) {
      if (this.name === 'entries') throw new DOMException('full', 'QuotaExceededError')
      return put.apply(this, entry)
    }
  })
  const next = await page.context().newPage()
  await page.close()
  await next.goto('/app-sanluong?tab=bonphan')
  const stored = () =>
    suite.backend.documents
      .list<DiaryRow>(FERTILISER_DIARY)
      .flatMap(({ data }) => (data.dtBon === 0.25 ? [data.photos?.length] : []))
  await expect.poll(stored, { timeout: 30_000 }).toEqual([1])
  await open(next)
  await next.waitForTimeout(1000) // what was typed comes back behind the opening
  expect(await bags(next).inputValue()).toBe('')
})
