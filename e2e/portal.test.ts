import { expect, test } from 'vitest'
import { useSuite } from './journey'

const suite = useSuite()

test('whoever signed in on the device is greeted by name', async () => {
  const page = await suite.open('/', { as: 'doitruong', phone: true })
  await page.getByText('Phạm Văn Đội').waitFor()
  expect(await (await suite.open('/index', { as: null })).getByText('Phạm Văn Đội').count()).toBe(0)
})
