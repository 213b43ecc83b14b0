import { expect, test } from 'vitest'
import { LIVE_GUARDS, type LiveGuard } from '#records/guards'
import { addDays, showDay, today } from '#utils/dates'
import { useSuite } from './journey'

const suite = useSuite()

test("a supervisor opens the morning's report, sees a guard fall silent, and looks at his way", async () => {
  const { backend } = suite
  await backend.runJob('guards')
  const node = `${LIVE_GUARDS}/baove1`
  const say = (more: LiveGuard) =>
    backend.live.set(node, { ...(backend.live.get(node) as LiveGuard), trackingState: 'tracking', ...more })
  say({ lastHeartbeatAt: Date.now(), moving: true, battery: 80 })

  const yesterday = addDays(today(), -1)
  const page = await suite.open(`/app-diemdanh?baocao=${yesterday}`, { as: 'admin' })
  await page.locator('#bcKq').getByText('Nguyễn Văn Gác').waitFor()
  expect(await page.locator('#bcNgay').inputValue()).toBe(showDay(yesterday))
  expect(page.url()).not.toContain('baocao')

  const row = page.locator('#guardControl .dd-board-row', { hasText: 'Nguyễn Văn Gác' })
  await row.getByText('Đang tuần tra').waitFor()
  say({ lastHeartbeatAt: Date.now() - 6 * 60_000, battery: 3 })
  await row.getByText('Hết pin (lần cuối 3%)').waitFor()

  await row.getByRole('button', { name: 'Xem lộ trình' }).click()
  await page.locator('#gfcDate').fill(yesterday)
  await page
    .locator('#gfcRoute')
    .getByText(/\d,\d km/)
    .waitFor()
  await page.locator('#gfcPlayBtn').click()
  await expect.poll(() => page.locator('#gfcTime').textContent()).toMatch(/^\d\d:\d\d:\d\d$/)
})
