/*
 * Two devices look at the same compartment: the factory's desktop enters a delivery, and a phone
 * opened from the label's address must show it without a reload. The phone signs in first, and its
 * consent is checked in the backend. At the end the phone goes offline and has to show the same
 * weight from what it has kept.
 */
import { expect, test } from 'vitest'
import { PASSWORD, useSuite } from './journey'

const suite = useSuite()

test('what the factory puts into a compartment shows at once on the phone that scanned its label', async () => {
  const factory = await suite.open('/app-sanxuat', { as: 'sanxuat' })
  const door = await suite.open('/ngan?id=ngan-A4-9', { as: null, phone: true })
  await door.getByRole('link', { name: 'Đăng nhập' }).click()
  await door.locator('#u').fill('sanxuat')
  await door.locator('#p').fill(PASSWORD)
  await door.locator('#dongy').check()
  await door.locator('#btn').click()
  await door.getByText('Ngăn 9 · Lần 1').waitFor()
  expect(suite.backend.documents.get('pdpConsents/sanxuat')).toMatchObject({ action: 'agree' })

  await factory.locator('#factorySelect').selectOption('A4')
  await factory.locator('[data-tab=mes]').click()
  await factory.locator('[data-bin="ngan-A4-9"]').getByText('Mở ngăn').click()
  await factory.getByText('➕ Thêm đợt nhập').click()
  await factory.locator('#fillCompanyManualBtn').click()
  for (const [label, value] of [
    ['Biển số xe, dòng 1', '61K-17657'],
    ['KL tươi, dòng 1', '1.234'],
    ['DRC, dòng 1', '60'],
  ] as const)
    await factory.getByLabel(label).pressSequentially(value) // key by key: the field keeps its caret
  await factory.locator('#fillSubmitBtn').click()
  await factory.getByText('💾 Lưu ngăn').click()
  await factory.getByText('Đã lưu ngăn 9/1').waitFor()
  // No digit may stand before the weight, so 11.234 kg would not pass; both 1.234 kg and 1.234,0
  // kg do.
  await door.getByText(/^\D*1\.234(,0)? kg/).waitFor()
  expect(suite.backend.documents.get('eudrBlending/ngan-A4-9')).toMatchObject({
    fills: expect.arrayContaining([expect.objectContaining({ entryMode: 'manual', freshKg: 1234, dryKg: 740.4 })]),
  })

  await door.reload() // by now the device keeps what it opens
  await door.getByText(/^\D*1\.234(,0)? kg/).waitFor()
  await door.context().setOffline(true)
  await door.reload()
  await door.getByText(/^\D*1\.234(,0)? kg/).waitFor()
})
