/*
 * Plays laboratory staff at the quality page in a real browser and looks at the outcome both on
 * the screen and in the back end. The journeys cover what a single quiet visitor would not meet:
 * changes by others between two visits, two people saving together, a phone with its own number
 * pad, a lost network, and restoring from the trash. Changes by somebody else are written straight
 * into the back end, without a page. All journeys share one suite, so they look for their own
 * marks, such as lot numbers that begin with 90.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { ENV_SHEETS, type EnvSheet } from '#records/laboratory-registers'
import type { SvrSample } from '#records/laboratory-samples'
import { addDays, today } from '#utils/dates'
import { useSuite } from './journey'

const suite = useSuite()
const commit = (writes: { set?: string; delete?: string; data?: object }[]) =>
  suite.backend.documents.commit(writes as never)
const ready = (page: Page) => page.locator('#tab0').waitFor()

test('a device that knows a large list has what others changed since, and forgets what they deleted', async () => {
  // The day in createdAt decides the place in the list, newest first. _syncAt lies in the past
  // here; the changes further down carry the present time instead.
  const sample = (n: number, day = n) => ({
    n,
    createdAt: new Date(Date.UTC(2026, 0, day)),
    _syncAt: new Date(2026, 0, 9),
  })
  const { documents } = suite.backend
  commit(documents.list('qualitySamples').map(({ id }) => ({ delete: `qualitySamples/${id}` })))
  commit([1, 2, 3].map((n) => ({ set: `qualitySamples/s${n}`, data: sample(n) })))
  const page = await suite.open('/app-chatluong', { as: 'kiemnghiem' })
  const load = async () => {
    await page.reload() // each visit asks anew
    await ready(page)
    return page.evaluate(async () => {
      // Calls the page's own reader of large lists, so the result is what the page would work
      // with, whether it came from the device or from the back end.
      const read = (globalThis as any)._taiBangLon
      const { arr } = await read('qualitySamples', 'createdAt')
      return arr.map(({ n, createdAt }: any) => `${n} ${createdAt.toDate().getUTCDate()}`).join()
    })
  }
  expect(await load()).toBe('3 3,2 2,1 1')

  const now = new Date()
  // Sample 1 moves to the 8th and so to the front, and sample 4 is new. Sample 3 is not touched
  // and must still be in the list.
  commit([
    { set: 'qualitySamples/s1', data: { ...sample(1, 8), _syncAt: now } },
    { set: 'qualitySamples/s2', data: { n: 2, _syncAt: now } }, // no longer in the ordered list
    { set: 'qualitySamples/s4', data: { ...sample(4), _syncAt: now } },
  ])
  expect(await load()).toBe('1 8,4 4,3 3')

  // A deleted document has no _syncAt left that could tell of the change, so the page has to
  // notice by other means that it is gone.
  commit([{ delete: 'qualitySamples/s4' }])
  expect(await load()).toBe('1 8,3 3')
})

test('two people enter samples at the same moment: each lot gets a number of its own, and is received', async () => {
  const pages = await Promise.all([1, 2].map(() => suite.open('/app-chatluong', { as: 'kiemnghiem' })))
  const enter = async (page: Page, from: string, to: string) => {
    await page.getByText('➕ Soạn mẫu').click()
    await page.locator('#sampleFactory').selectOption('A1')
    await page.locator('#sampleProductionDate').fill(addDays(today(), -1))
    await page.locator('#sampleGradeRows select').first().selectOption('SVR 3L')
    await page.getByPlaceholder('Bắt đầu').fill(from)
    await page.getByPlaceholder('Kết thúc').fill(to)
  }
  // The first page enters 9001 to 9003, the second 9011 to 9013. Both are filled in completely
  // before either saves, so that the two saves fall together.
  await Promise.all(pages.map((page, nth) => enter(page, `90${nth}1`, `90${nth}3`)))
  await Promise.all(pages.map((page) => page.getByText('💾 Lưu 3 mẫu').click()))
  for (const page of pages) await page.locator('#sampleModal').waitFor({ state: 'detached' })
  const numbers = suite.backend.documents
    .list<SvrSample>('qualitySamples', { where: [['prepDate', '==', today()]] })
    .filter(({ data }) => data.batchNM?.startsWith('90'))
    .map(({ data }) => data.batchPKN)
  // Two times three lots: had both pages taken the same next number, the set would be smaller than
  // six.
  expect(new Set(numbers).size).toBe(6)

  const [page] = pages as [Page, Page]
  await page.getByText('9002').waitFor()
  // 9003 was stored above, so this single sample must be refused, and the form is left without
  // saving.
  await enter(page, '9003', '')
  await page.getByText('💾 Lưu 1 mẫu').click()
  await page.getByRole('alert').getByText('Lô NM 9003 hạng SVR 3L đã tồn tại').waitFor()
  await page.keyboard.press('Escape')
  await page.getByText('Bỏ, không lưu').click()
  await page.getByText('PL1 ·').click()
  await page.getByText('9001 - 9003').waitFor()
})

test('readings are typed with the pad, from field to field', async () => {
  const page = await suite.open('/app-chatluong', { as: 'kiemnghiem', phone: true })
  await ready(page)
  await page.evaluate(() => {
    const cell = (id: string, more = '') =>
      `<td><input id="${id}" class="spreadsheet-input" style="width:90px" type="number" step="any" ${more}></td>`
    // Two columns and three rows, with a2 readonly, to show where Enter and Tab lead.
    const sheet = document.createElement('table')
    sheet.innerHTML = `<tbody id="sheet"><tr>${cell('a1')}${cell('b1')}</tr><tr>${cell('a2', 'readonly')}${cell('b2')}</tr><tr>${cell('a3')}${cell('b3')}</tr></tbody>`
    // A sheet that draws the row anew when it takes a value.
    sheet.addEventListener('change', ({ target }) => {
      const input = target as HTMLInputElement
      // The old element leaves the document while the pad is still moving on from it. The copy has
      // the same id, so the fields are looked up by id each time.
      const fresh = input.cloneNode() as HTMLInputElement
      fresh.setAttribute('value', input.value)
      input.replaceWith(fresh)
    })
    document.getElementById('tab0')!.before(sheet)
  })
  const field = (id: string) => page.locator(`#${id}`)
  const press = async (keys: string) => {
    for (const key of keys.split(' ')) await page.locator('.numpad-overlay button', { hasText: key }).first().tap()
  }
  const pad = page.locator('.numpad-overlay')
  await page.locator('#a1[data-np-ready]').waitFor()
  await field('a1').tap()
  // The second point is ignored and the last key takes the 7 away, which leaves 1.5.
  await press('1 . . 5 7 ⌫')
  await press('Enter')
  await expect.poll(() => field('a3').getAttribute('class')).toContain('numpad-field') // a2 cannot be filled
  expect(await field('a1').inputValue()).toBe('1.5')
  // Enter went down the column; Tab goes along the row, from a3 to b3.
  await press('2 Tab')
  await expect.poll(() => field('b3').getAttribute('class')).toContain('numpad-field')
  await field('b1').tap()
  await expect.poll(() => field('b1').getAttribute('class')).toContain('numpad-field')
  await press('4 2')
  // A tap beside the pad closes it and must not lose the 42.
  await page.locator('.k-title').tap()
  await pad.waitFor({ state: 'hidden' })
  expect(await field('b1').inputValue()).toBe('42')
  expect(await field('a3').inputValue()).toBe('2')
  // No field follows b3, so Tab closes the pad here.
  await field('b3').tap()
  await press('Tab')
  await pad.waitFor({ state: 'hidden' })
  expect(await page.evaluate(() => document.body.style.paddingBottom)).toBe('')
})

test('a room is read without a network, on a tab that was never opened, and the reading is sent later', async () => {
  const page = await suite.open('/app-chatluong', { as: 'kiemnghiem', phone: true })
  // The network may go only when the sheets of the rooms have arrived in full, since the tab that
  // shows them is opened without it.
  const read = await page.waitForResponse((answer) => !!answer.request().postData()?.includes(ENV_SHEETS))
  await read.finished()
  await page.context().setOffline(true)
  await page.getByText('Hồ sơ kỹ thuật').click()
  await page.getByText('Điều kiện môi trường').click()
  await page.getByText('📝 Ghi nhận').first().click()
  await page.getByLabel('Số đọc nhiệt độ').fill('21,5')
  await page.getByLabel('Số đọc độ ẩm').fill('55')
  await page.getByLabel('Xử lý').fill('Đọc khi mất mạng')
  await page.getByText('💾 Ghi nhận').click()
  await page.getByRole('dialog').waitFor({ state: 'hidden' })
  await page.context().setOffline(false)
  const remarks = () =>
    suite.backend.documents.list<EnvSheet>(ENV_SHEETS).flatMap(({ data }) => data.dongDo.map(({ xuLy }) => xuLy))
  // The remark serves as the mark of this reading. Sending starts at a time the page chooses,
  // hence the long wait.
  await expect.poll(remarks, { timeout: 60_000 }).toContain('Đọc khi mất mạng')
})

test('an assignment gives its rights, goes into the trash and comes back with what was deleted beside it', async () => {
  const page = await suite.open('/app-chatluong?tab=5&kt=0', { as: 'admin' })
  const rows = page.locator('#staffTableBody tr')
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  await press('👥 Phân Công')
  await rows.nth(2).waitFor()
  await press('+ Phân công')
  await page.locator('#staffUser').selectOption({ label: 'Võ Thị Nghiệm' })
  // No position is chosen yet, so the form has to answer with an alert instead of saving.
  await press('Lưu phân công')
  await page.locator('#staffModal [role=alert]').waitFor()
  await page.locator('#staffPosition').selectOption('toTruong')
  await page.getByLabel('Duyệt, ký').check()
  await press('Lưu phân công')
  const added = rows.filter({ hasText: 'Tổ trưởng' })
  await added.waitFor()
  // The rights are read from the index kept for the user, not from the assignment itself; it has
  // to follow each change.
  const approves = () => suite.backend.documents.get('qualityPermIndex/kiemnghiem')?.canApprove
  await expect.poll(approves).toBe(true)
  for (const row of [added, rows.filter({ hasText: 'Trưởng phòng' }), rows.filter({ hasText: 'Latex' })]) {
    await row.getByText('Xóa').click()
    await press('Xóa phân công')
    await row.waitFor({ state: 'detached' })
  }
  expect(approves()).toBe(false)

  await page.locator('button[data-tab=quantri]').click()
  await page.getByText('🗑️ Thùng rác').click()
  await page.getByLabel('Chọn tất cả').check()
  // The page still lists three entries when one of them vanishes, so two are restored and one is
  // reported as an error.
  const [gone] = suite.backend.documents.list('_trash', { where: [['originalId', '==', 'nv0018-1']] })
  suite.backend.documents.delete(gone!.path) // by somebody else, meanwhile
  await press('↩ Khôi phục đã chọn (3)')
  await press('Khôi phục')
  await page.getByText('Khôi phục 2 mục, 1 lỗi').waitFor()
  await page.getByText('Thùng rác trống').waitFor()
  await page.locator('button[data-tab=kythuat]').click()
  // Three rows at first, one added, three deleted and two restored make three again.
  await expect.poll(() => rows.count()).toBe(3)
  expect(approves()).toBe(true)
})

test('a report is shown without its own button and its scripts; an old page is locked', async () => {
  const page = await suite.open('/app-chatluong', { as: 'kiemnghiem' })
  await ready(page)
  const button =
    '<div style="text-align:center;padding:10px"><button onclick="window.print()">In</button></div><style>@media print{button{display:none}}</style>'
  // The picture cannot be loaded, so its onerror would mark the outer page if scripts ran in the
  // preview.
  await page.evaluate(
    (markup) => (globalThis as any)._showReportPreview(markup),
    `<!doctype html><title>x</title><h1>PHIẾU</h1><img src=x onerror="parent.hacked=1">${button}<p>Hết</p>`,
  )
  const frame = page.frameLocator('#reportPreview iframe')
  // This text comes after the button, so finding it shows that only the button was cut out and not
  // the rest of the report.
  await frame.getByText('Hết').waitFor()
  expect(await frame.locator('button').count()).toBe(0)
  expect(await page.evaluate(() => 'hacked' in globalThis)).toBe(false)
  await page.getByText('✕ Đóng').click()
  await page.locator('#reportPreview').waitFor({ state: 'detached' })

  // Stands at the end because nothing takes this minimum version back, and the page stays locked
  // behind it.
  commit([{ set: 'appConfig/qlclVersionGate', data: { minVersion: '99991231' } }])
  await page.reload()
  await page.getByText('🔄 Tải lại ngay').waitFor()
})
