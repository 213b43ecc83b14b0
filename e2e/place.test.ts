// What stands open outlives F5, goes along in a link, and Back leads through it.
import { expect, test } from 'vitest'
import { addDays, showDay, today } from '#utils/dates'
import { isTextKept, useSuite } from './journey'

const suite = useSuite()

test('F5, Back and a sent link keep tab, part and factory; Back closes a form first', async () => {
  const page = await suite.open('/app-chatluong?tab=5&kt=1')
  // Reads the active tabs in view, from the main tab to the part within it. The expression drops
  // the first run of non-blank characters and the space after it, so an icon before 'Thống kê'
  // goes and the words stay.
  const front = () =>
    page
      .locator('.k-tabs .active:visible')
      .allTextContents()
      .then((texts) => texts.map((text) => text.trim().replace(/^\S+ /, '')))
  await expect.poll(front).toEqual(['Hồ sơ kỹ thuật', 'Thiết bị đo'])
  await page.getByRole('button', { name: 'Hóa chất & chất chuẩn' }).click()
  await expect.poll(front).toEqual(['Hồ sơ kỹ thuật', 'Hóa chất & chất chuẩn'])
  await page.getByRole('button', { name: 'Thống kê' }).click()
  await expect.poll(front).toEqual(['Thống kê', 'Kết quả các lô'])
  await page.reload()
  await expect.poll(front).toEqual(['Thống kê', 'Kết quả các lô'])
  // One step back leaves both the tab and its part, so the reload before it must not have added a
  // step to the history.
  await page.goBack()
  await expect.poll(front).toEqual(['Hồ sơ kỹ thuật', 'Hóa chất & chất chuẩn'])

  await page.locator('.k-user').click()
  await page.getByText('Đổi mật khẩu').click()
  await page.getByRole('dialog').waitFor()
  // This step must be spent on the dialog: the tabs stay as they were, and it takes another step
  // back to reach the former part.
  await page.goBack()
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0)
  expect(await front()).toEqual(['Hồ sơ kỹ thuật', 'Hóa chất & chất chuẩn'])
  await page.goBack()
  await expect.poll(front).toEqual(['Hồ sơ kỹ thuật', 'Thiết bị đo'])

  const garden = await suite.open('/app-sanluong', { as: 'doitruong' })
  await garden.getByRole('button', { name: /Nhân sự/ }).click()
  await garden.getByRole('button', { name: /Chấm công/ }).click()
  // Waiting for the address matters before the reload, which would otherwise start from the former
  // one.
  await expect.poll(() => garden.url()).toContain('tab=hr-chamcong')
  await garden.reload()
  await garden.locator('#hr-chamcong:visible').waitFor()

  // The tank board stands on the day in view, and so does a new tank.
  const yesterday = addDays(today(), -1)
  const factory = await suite.open('/app-sanxuat?nm=A1', { as: 'sanxuat' })
  await factory.locator('[data-tab=mes]').click()
  // Yesterday, because a page that forgot the day and fell back to today would go unnoticed if
  // today were chosen.
  await factory.locator('#mesDate').fill(yesterday)
  await expect.poll(() => factory.url()).toContain(`ngay=${yesterday}`)
  await factory.reload()
  await factory.locator('#blendingAddBtn').click()
  await factory.locator('#blendingDate').waitFor()
  // The address holds the day as stored, the field as it is shown to people, hence the conversion.
  expect(await factory.locator('#blendingDate').inputValue()).toBe(showDay(yesterday))

  const purchase = await suite.open('/app-hosomuasam?goi=mau-may-lanh', { as: 'vanphong' })
  await purchase.getByRole('button', { name: 'Hàng hoá & báo giá' }).click()
  await expect.poll(() => purchase.url()).toContain('phan=hang')
  await purchase.reload()
  await purchase.getByLabel('Số lượng, dòng 1').waitFor()
  // A question on the way to the next field leads on to it.
  await purchase.getByLabel('Giá báo giá 1, dòng 1').fill('149000000')
  // Leaving the field raises a question, and the dialog takes the focus. Once it is answered, the
  // focus has to land in the second price, where Tab was heading; it is polled as the move may
  // follow the click a little later.
  await purchase.keyboard.press('Tab')
  await purchase.getByRole('button', { name: 'Vẫn lưu' }).click()
  await expect
    .poll(() => purchase.getByLabel('Giá báo giá 2, dòng 1').evaluate((field) => field.matches(':focus')))
    .toBe(true)
})

test('what somebody was typing comes back after F5, and says nothing of others who changed nothing', async () => {
  const page = await suite.open('/app-sanluong?tab=alert', { as: 'doitruong', phone: true })
  const begin = () => page.getByRole('button', { name: 'Báo cảnh báo' }).click()
  await begin()
  await page.keyboard.type('VA1.1') // the first field has the focus
  await page.getByRole('option').first().click()
  await page.locator('#al_note').fill('Gãy 15 cây')
  // The reload has to wait until the text is kept, or it could come too early and lose it.
  await isTextKept(page, 'Gãy 15 cây')
  await page.reload()
  // The reload closes the form. Opening it again brings back the text together with a note, which
  // must not mention other people, since nobody else changed the data.
  await begin()
  const note = page.getByRole('dialog').getByText('Đây là nội dung bạn đang nhập dở lúc')
  expect(await note.textContent()).not.toContain('người khác')
  expect(await page.locator('#al_note').inputValue()).toBe('Gãy 15 cây')
})
