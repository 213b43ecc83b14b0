// The documents in a real browser: every call, two people at once, and without a network.
import { resolve } from 'node:path'
import type { Page, Route } from 'playwright-core'
import { build } from 'vite'
import { beforeAll, expect, test } from 'vitest'
import { useSuite } from './journey'
import type { SdkWindow } from './sdk-window'

/**
 * There is no value behind this in the test process: used outside a function given to evaluate(),
 * it would throw a ReferenceError.
 */
declare const page: SdkWindow // in the browser

const suite = useSuite()
let content = ''

beforeAll(async () => {
  // The bundle stays in memory and is built once for all tests. As an iife it runs from a plain
  // script tag, without module loading.
  const options = {
    write: false,
    rolldownOptions: { input: resolve('e2e/sdk-window.ts'), output: { format: 'iife' } },
  } as const
  const built = await build({ configFile: false, publicDir: false, logLevel: 'error', build: options })
  content = (built as unknown as { output: { code: string }[] }).output[0]!.code
})

/**
 * A script tag belongs to one document, so every new page, and every page after a navigation,
 * needs this again.
 */
async function withSdk(window: Page) {
  await window.addScriptTag({ content })
  return window
}
/**
 * The address is a JSON file that brings no scripts of an app, so the bundle is alone in the page.
 */
const open = async (as: string) => withSdk(await suite.open('/version.json', { as }))

test('every call that the pages rely on', async () => {
  const window = await open('admin')
  const { answers, expected } = await window.evaluate(() => page.runSuite())
  expect(answers).toEqual(expected)
})

test('two people see each other’s changes, and what was written without a network arrives later', async () => {
  const [writer, reader] = [await open('admin'), await open('giamsat')]
  await reader.evaluate(() => {
    const { onSnapshot, doc, db } = page.sdk
    // The title serves as the way out of the browser: the callback writes it, and the test polls
    // it.
    onSnapshot(doc(db, 'roleDefinitions/shared'), (one) => (document.title = String(one.get('text'))))
  })
  const write = (window: Page, text: string) =>
    window.evaluate((text) => {
      const { setDoc, doc, db } = page.sdk
      // The outcome isn't awaited, so evaluate returns at once even while the network is off.
      void setDoc.later(doc(db, 'roleDefinitions/shared'), { text })
    }, text)
  await write(writer, 'đầu tiên')
  await expect.poll(() => reader.title()).toBe('đầu tiên')

  const context = writer.context()
  await context.setOffline(true)
  await write(writer, 'khi mất mạng')
  const cached = () =>
    writer.evaluate(
      async () =>
        (await page.sdk.getDocFromCache(page.sdk.doc(page.sdk.db, 'roleDefinitions/shared'))).get('text') as string,
    )
  // The write has to be kept on the device before its page closes; otherwise the next page would
  // have nothing to send.
  await expect.poll(cached).toBe('khi mất mạng')
  await writer.close()
  await context.setOffline(false)
  // The old text shows that closing the page and regaining the network sent nothing yet; the next
  // page in the same context has to do it.
  expect(await reader.title()).toBe('đầu tiên')
  const next = await context.newPage()
  await next.goto('/version.json')
  await withSdk(next)
  await expect.poll(() => reader.title(), { timeout: 20_000 }).toBe('khi mất mạng')
})

test('a tab that the browser had halted for an hour gets news again, though another has come to ask the server for all', async () => {
  const anHourOn = () => {
    // The previous clock is kept and called, so the page's time goes on running, 3,600,000 ms
    // ahead.
    const now = Date.now
    Date.now = () => now.call(Date) + 3_600_000
  }
  const read = (window: Page) =>
    window.evaluate(async () => {
      await page.sdk.getDocFromServer(page.sdk.doc(page.sdk.db, 'roleDefinitions/halted'))
    })
  const writer = await open('admin')
  const write = (text: string) =>
    writer.evaluate((text) => page.sdk.setDoc(page.sdk.doc(page.sdk.db, 'roleDefinitions/halted'), { text }), text)
  const first = await open('giamsat')
  await read(first)
  const next = async () => {
    const window = await first.context().newPage()
    await window.goto('/version.json')
    return withSdk(window)
  }
  const halted = await next()
  await halted.evaluate(() => {
    const { onSnapshot, doc, db } = page.sdk
    onSnapshot(doc(db, 'roleDefinitions/halted'), (one) => (document.title = String(one.get('text'))))
  })
  await write('trước')
  await expect.poll(() => halted.title(), { timeout: 20_000 }).toBe('trước')

  const browser = await halted.context().newCDPSession(halted)
  // Freezing halts the page's own tasks, as browsers do with tabs in the background. The clock is
  // moved on meanwhile, so on waking the tab finds an hour gone.
  await browser.send('Page.setWebLifecycleState', { state: 'frozen' })
  await halted.evaluate(anHourOn)
  // Tabs opened from now on live in the same later hour as the halted one; with different clocks
  // they would disagree on how long it has been silent.
  await first.context().addInitScript(anHourOn)
  await first.close()
  await read(await next())
  await browser.send('Page.setWebLifecycleState', { state: 'active' })
  // Written after the tab woke, so this text can reach its title only if the listener works again.
  await write('sau')
  await expect.poll(() => halted.title(), { timeout: 20_000 }).toBe('sau')
})

test('what was saved without a network and is refused after its page was closed is told on the next one', async () => {
  const writer = await open('sanxuat')
  const context = writer.context()
  await writer.waitForTimeout(1500) // what is kept is named after the account, once that is known
  await writer.evaluate(() => page.sdk.getDoc(page.sdk.doc(page.sdk.db, 'roleDefinitions/shared')))
  await context.setOffline(true)
  await writer.evaluate(async () => {
    const place = page.sdk.doc(page.sdk.db, 'roleDefinitions/mine')
    void page.sdk.setDoc.later(place, { text: 'x' })
    // Reading the text back from the cache is what gets awaited, so the write is kept before the
    // page closes; its own promise can't settle in the server's favour here.
    await page.sdk.getDocFromCache(place)
  })
  await writer.close()
  await context.setOffline(false)
  const next = await context.newPage()
  await next.goto('/app-sanxuat')
  await next.getByText(/Máy chủ từ chối số liệu đã lưu trên máy lúc .* Bạn không có quyền/).waitFor()
})

test('on a network where nothing passes a transaction ends soon, and stores nothing when its answers come after all', async () => {
  const window = await open('admin')
  const held: Route[] = []
  let isDead = true
  // Held requests neither fail nor get an answer, unlike with setOffline, where they fail at once.
  // The transaction must therefore give up by itself.
  await window.context().route('**/*', (route) => (isDead ? void held.push(route) : route.continue()))
  const problem = await window.evaluate(() => {
    const { runTransaction, doc, db } = page.sdk
    const place = doc(db, 'roleDefinitions/dead')
    const work = runTransaction(db, async (transaction) => {
      await transaction.get(place)
      transaction.set(place, { text: 'muộn' })
    })
    // Caught inside the page to bring the code across as a plain string. Had the transaction
    // succeeded, the result would be undefined and the check would fail.
    return work.catch((error: { code: string }) => error.code)
  })
  expect(problem).toBe('unavailable')
  isDead = false
  await Promise.all(held.map((route) => route.continue()))
  // Gives the late answers time to set off a write, if they still could; the backend is looked at
  // after that.
  await window.waitForTimeout(2000)
  expect(suite.backend.documents.get('roleDefinitions/dead')).toBeNull()
})

test('where the browser opens no database, what cannot be sent fails and does not wait in the page', async () => {
  const bare = await suite.open('/version.json', { as: 'admin' })
  await bare.evaluate(() => {
    // Replaced before the bundle is added, which is why this test takes suite.open and withSdk
    // apart instead of calling open().
    IDBFactory.prototype.open = () => {
      throw new DOMException('', 'InvalidStateError')
    }
  })
  const window = await withSdk(bare)
  const write = (text: string) =>
    window.evaluate((text) => {
      const { setDoc, doc, db } = page.sdk
      const stored = setDoc.later(doc(db, 'roleDefinitions/unkept'), { text })
      return stored.then(
        () => 'stored',
        (error: { code: string }) => error.code,
      )
    }, text)
  await window.evaluate(() => page.sdk.getDoc(page.sdk.doc(page.sdk.db, 'roleDefinitions/unkept')))
  expect(await write('có mạng')).toBe('stored')
  await window.context().setOffline(true)
  // A write that waited for the network would leave evaluate hanging until the test timed out.
  expect(await write('mất mạng')).toBe('unavailable')
})
