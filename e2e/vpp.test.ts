/*
 * Two tests drive the order page for office supplies in the browser and then look at what
 * `vpp_orders` holds in the back end. The first hands one order back and forth between the
 * requester's page and the clerk's, tied together by the code on the printed letter. The second
 * cuts the network before sending and counts the requester's orders before and after.
 */
import { expect, test } from 'vitest'
import { useSuite } from './journey'

const suite = useSuite()

test('an order is signed on paper, taken in by the clerk, handed out and confirmed', async () => {
  const page = await suite.open('/app-vpp', { as: 'sanxuat' })
  // The lookahead passes over buttons whose name goes on with "vào" after the article.
  await page.getByRole('button', { name: /^Thêm Ổ khóa bấm (?!vào)/ }).click()
  const quantity = page.getByLabel('Số lượng Ổ khóa bấm').last()
  await quantity.click()
  await page.keyboard.type('5')
  // Listening starts before the clicks, or the window could open unnoticed; it is awaited only
  // after the order is confirmed.
  const opened = page.waitForEvent('popup')
  await page.getByRole('button', { name: '📤 Gửi đơn đăng ký' }).last().click()
  await page.getByRole('button', { name: 'Gửi đơn', exact: true }).click()
  const letter = await opened
  await letter.waitForSelector('table')
  // This code finds the same order again in the clerk's list, on the requester's card and in the
  // back end.
  const code = /VPP-\d{4}-\w{4}/.exec(await letter.locator('body').innerText())![0]
  // The signature line must be in the letter before it is printed, as the PDF made next is what
  // the clerk uploads.
  await letter.evaluate(() => document.body.append('Ký số: Tổng Giám đốc Lê Văn A'))
  const buffer = await letter.pdf()

  const clerk = await suite.open('/app-vpp?tab=vanban', { as: 'vanphong' })
  await clerk.getByRole('cell', { name: code }).waitFor()
  await clerk.setInputFiles('input[type=file]', { name: 'giay.pdf', mimeType: 'application/pdf', buffer })
  await clerk.getByRole('button', { name: /Xác nhận/ }).click()
  await clerk.getByText(`Đã nhận văn bản — đơn ${code}`).first().waitFor()
  await clerk.getByRole('button', { name: '📦 Xuất kho' }).first().click()
  await clerk
    .locator('tr', { hasText: code })
    .getByRole('button', { name: /[Xx]uất/ })
    .first()
    .click()
  await clerk
    .locator('#issueModal')
    .getByRole('button', { name: /Xuất kho/ })
    .click()
  await clerk.getByText('Đã xuất kho cho Nguyễn Thị Ca').waitFor()

  await page.getByRole('button', { name: '✅ Nhận hàng' }).click()
  await page.locator('.card', { hasText: code }).getByRole('button', { name: '✓ Xác nhận' }).last().click()
  await page.locator('#dialogs').getByRole('button').last().click()
  await page.getByText('Đã xác nhận nhận VPP').waitFor()
  const [order] = suite.backend.documents.list('vpp_orders', { where: [['maDK', '==', code]] })
  // The count is that of the pieces typed above, not of the kinds of article.
  expect(order!.data).toMatchObject({ itemCount: 5, status: 'Đã Xuất Kho', deliveryStatus: 'Đã nhận' })
})

test('an order that is sent without a network waits on the device and arrives once', async () => {
  const page = await suite.open('/app-vpp', { as: 'kiemnghiem' })
  const sent = () =>
    suite.backend.documents.list('vpp_orders', { where: [['requesterId', '==', 'kiemnghiem']] }).map(({ data }) => data)
  // Orders that this person already has are counted first, so the test does not depend on an empty
  // collection.
  const before = sent().length
  await page.getByRole('button', { name: /^Thêm Ổ khóa bấm (?!vào)/ }).click()
  await page.selectOption('#orderSession', { index: 1 })
  await page.context().setOffline(true)
  let fail = () => {}
  const isBack = new Promise<void>((done) => (fail = done))
  // The request for the sending script is held until `fail` is called and then aborted. `times: 1`
  // lets a later request through, so a second try can load the file.
  await page.route('**/outgoing-*.js', (route) => isBack.then(() => route.abort()), { times: 1 })
  await page.getByRole('button', { name: '📤 Gửi đơn đăng ký' }).last().click()
  await page.getByRole('button', { name: 'Gửi đơn', exact: true }).click()
  await page.getByText('Đơn đã giữ trên máy').waitFor()
  // The message alone does not prove that the order waits: nothing may have reached the back end
  // yet.
  expect(sent()).toHaveLength(before)
  await page.context().setOffline(false)
  fail() // the file that sends was asked for without a network, and says so late
  await expect.poll(sent).toHaveLength(before + 1)
  expect(sent()).toContainEqual(expect.objectContaining({ status: 'Chờ ký eOffice', itemCount: 1 }))
})
