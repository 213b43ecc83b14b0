/*
 * Drives the navigation page as a person would: signing in from the map, waiting for alerts on a
 * slow network, and making a whole trip without any network. The tests share one suite, which
 * opens their first pages. In the trip the fixes of DRIVE and then END go to the browser's
 * geolocation one after another, while a script put in before the page's own replaces speech
 * recognition, speech output and the clock. What the page says aloud gathers in a list inside the
 * page, which the test reads back and compares at the end.
 */
import { expect, test } from 'vitest'
import { PASSWORD, useSuite } from './journey'

const suite = useSuite()

test('a stranger sees the gardens; who signs in there sees their alerts too', async () => {
  const page = await suite.open('/app-danduong', { as: null, phone: true })
  await page.locator('.dd-legend').getByText('Tirnu').waitFor()
  await page.getByRole('button', { name: 'Đăng nhập' }).click()
  // The attendance test uses this account as doitruong, so signing in passes here if spaces around
  // the name and capitals are ignored.
  await page.locator('#loginUsername').fill(' DoiTruong ')
  await page.locator('#loginPassword').fill('wrong')
  await page.locator('#loginSubmitBtn').click()
  await expect.poll(() => page.locator('#loginError').textContent()).toBe('Mật khẩu không đúng')
  await page.locator('#loginPassword').fill(PASSWORD)
  await page.locator('#loginSubmitBtn').click()
  // The count itself is left open, since it depends on the sample data; even 0 would match.
  await expect.poll(() => page.locator('#alertsBtn').getAttribute('title')).toMatch(/^\d+ lô có cảnh báo$/)
})

test('on a slow network the alerts come late, but they come', async () => {
  // Another page of the site comes first, because the route has to be in place before the app
  // sends its first request.
  const page = await suite.open('/404.html')
  const until = Date.now() + 10_000
  await page.route(/version\.json|documents:|Listen/, async (route) => {
    // The time is checked when a request arrives: one at 9.9 seconds still waits until 14.9, one
    // at 10 seconds passes at once.
    if (Date.now() < until) await new Promise((done) => setTimeout(done, 5000))
    await route.continue()
  })
  await page.goto('/app-danduong')
  await page.locator('#alertsBtn').waitFor({ timeout: 50_000 })
  await page.getByText('Lê Minh Quản').waitFor()
})

/** Fixes of a drive to lot 3.6 of Tirnu, [lng, lat]: it misses the road to the south, and finds the way back. */
const DRIVE = [
  [106.78, 11.2035],
  [106.7799, 11.2039],
  [106.77977, 11.20419],
  [106.7794, 11.20407],
  [106.779, 11.20394],
  [106.7786, 11.20381],
  [106.77815, 11.20366],
  [106.7782, 11.2032],
  [106.77823, 11.2028],
  [106.77826, 11.2024],
  [106.77829, 11.20196],
  [106.778, 11.20183],
  [106.77765, 11.20167],
  [106.7773, 11.20153],
  [106.77705, 11.20143],
  [106.777, 11.2014],
  [106.77695, 11.2014],
]
const END = [106.77757, 11.19901]

test('without a network from the start: opens, hears the lot, finds the road, leads there and back on the way', async () => {
  const first = await suite.open('/app-danduong', { as: null, phone: true })
  const context = first.context()
  // The pairs hold longitude first, as the map data does; swapped, 106 would be no valid latitude.
  const drive = ([longitude, latitude]: number[]) =>
    context.setGeolocation({ longitude: longitude!, latitude: latitude!, accuracy: 5 })
  await context.grantPermissions(['geolocation'])
  await drive(DRIVE[0]!)
  // Until the page has defined the function the answer is undefined and the poll goes on. The
  // network may go only after this, since nothing can be fetched for the trip later.
  await expect
    .poll(() => first.evaluate(() => (globalThis as { kiemSanSangOffline?: () => unknown }).kiemSanSangOffline?.()))
    .toMatchObject({ ready: true })
  await first.close()
  await context.setOffline(true)
  // A recogniser that hears what the test says, a voice that is written down, and a clock ten times as fast.
  await context.addInitScript(() => {
    const page = globalThis as unknown as Record<string, unknown>
    const [start, now] = [Date.now(), Date.now.bind(Date)]
    // Time read from Date.now runs tenfold while timers keep their pace: a wait of 400 ms below
    // counts as 4 seconds for the page.
    Date.now = () => start + (now() - start) * 10
    const said: string[] = (page.said = [])
    speechSynthesis.speak = ({ text }) => void said.push(text)
    page.SpeechRecognition = class {
      onresult: (event: object) => void = () => {}
      onend = () => {}
      abort() {}
      start() {
        // A recognition result is a list of alternatives that also carries isFinal, hence an array
        // with a property put on it.
        const heard = Object.assign([{ transcript: 'đi đến lô ba chấm sáu đội Tirnu' }], { isFinal: true })
        this.onresult({ results: [heard] })
        this.onend()
      }
    }
  })
  const page = await context.newPage()
  await page.goto('/app-danduong')
  await page.locator('.dd-legend').getByText('Tirnu').waitFor()
  const said = () => page.evaluate(() => (globalThis as unknown as { said: string[] }).said)
  await page.getByLabel('Tìm bằng giọng nói').click()
  await page.locator('.route-option').getByText('Theo bản đồ đường trong máy').waitFor()
  await page.getByRole('button', { name: 'Bắt đầu dẫn đường' }).click()
  await expect.poll(said).toContain('Tirnu lô 3.6')
  await page.getByRole('button', { name: 'Dừng dẫn đường' }).waitFor()
  await page.reload() // as a phone does that ran out of memory
  // Nobody searches for the lot again, so the route must have outlived the reload for this button
  // to be there.
  await page.getByRole('button', { name: 'Bắt đầu dẫn đường' }).click()
  for (const fix of DRIVE) {
    await drive(fix)
    await page.waitForTimeout(400)
  }
  await expect.poll(said).toContain('Đang tính lại tuyến đường')
  await page.getByText('Đã cập nhật tuyến đường mới').waitFor()
  // About halfway between the last fix of DRIVE and END, so that the arrival is not one single
  // jump.
  await drive([106.7772, 11.2002])
  await page.waitForTimeout(400)
  await drive(END)
  await page.getByText('Đã đến nơi!').waitFor()
  // The reload ran the init script again and emptied the list, so 'Tirnu lô 3.6' from before it is
  // missing here. Order and number count too: one prompt more or fewer fails.
  expect(await said()).toEqual([
    'Bắt đầu dẫn đường đến Tirnu lô 3.6.',
    'Còn 100 mét, rẽ trái',
    'Còn 100 mét, rẽ trái',
    'Đang tính lại tuyến đường',
    'Bạn đã đến Tirnu lô 3.6. Kết thúc dẫn đường.',
  ])
})
