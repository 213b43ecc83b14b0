// What a journey stands on: a back end of its own with the built pages and the sample company, and signed-in windows.
import { cpSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Browser, type BrowserContext, type Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect, inject, onTestFailed } from 'vitest'
import { startBackend } from '#backend/server'
import type { Backend } from '#backend/services'
import { PASSWORD } from './browser'
import { personsBrowser, type WindowOptions } from './person'

export { PASSWORD }

/**
 * Say it once at the top of a test file:
 *   const suite = useSuite()
 *   test('…', async () => { const page = await suite.open('/app-sanluong', { as: 'doitruong' }) … })
 * Windows close after each test; the back end and its data stay for the whole file. Wait with locators and `expect.poll`.
 */
export function useSuite() {
  let browser: Browser
  let backend: Backend
  let contexts: BrowserContext[] = []
  /** What the pages' own policy kept from running or loading: nothing of the suite may need that. */
  const refused: string[] = []
  const dataDir = mkdtempSync(join(tmpdir(), 'journey-'))

  beforeAll(async () => {
    cpSync(inject('company'), dataDir, { recursive: true })
    backend = await startBackend({ dataDir, pages: 'dist', timers: false, identity: { cheapHash: true } })
    browser = await chromium.connect(inject('browser'))
  })
  afterAll(async () => {
    await browser?.close()
    await backend?.close()
    rmSync(dataDir, { recursive: true, force: true })
  })

  beforeEach(({ task }) => {
    onTestFailed(async () => {
      const folder = join(tmpdir(), 'journeys')
      mkdirSync(folder, { recursive: true })
      const pages = contexts.flatMap((context) => context.pages())
      for (const [i, page] of pages.entries()) {
        const path = join(folder, `${task.name.replace(/[^\p{L}\d]+/gu, '-').slice(0, 60)}-${i + 1}.png`)
        await page.screenshot({ path }).then(
          () => console.error(`${page.url()}: ${path}`),
          () => {},
        )
      }
      await closeWindows()
    })
  })
  // A failed test's windows stay open until their pictures are taken.
  afterEach(({ task }) => (task.result?.state === 'fail' ? undefined : closeWindows()))
  afterEach(() => expect(refused.splice(0)).toEqual([]))
  async function closeWindows() {
    await Promise.all(contexts.splice(0).map((context) => context.close()))
  }

  return {
    get backend() {
      return backend
    },
    /** Opens a page in a browser of its own, as another person on another device would. */
    async open(path: string, options: WindowOptions = {}): Promise<Page> {
      const context = await personsBrowser(browser, backend.url, options)
      contexts.push(context)
      context.on('console', (message) => {
        if (/Content Security Policy/.test(message.text())) refused.push(message.text())
      })
      const page = await context.newPage()
      page.on('pageerror', (error) => console.error(`[${path}]`, error))
      await page.goto(path)
      return page
    },
  }
}

/** What this device holds: `typed` into forms, or `entries` that wait for the network. */
export const keptOnDevice = (page: Page, kind: 'typed' | 'entries') =>
  page.evaluate(async (name) => {
    const opening = indexedDB.open('field')
    await new Promise((done) => (opening.onsuccess = done))
    const kept = opening.result.transaction(name).objectStore(name).getAll()
    await new Promise((done) => (kept.onsuccess = done))
    opening.result.close()
    return kept.result as unknown[]
  }, kind)

/** Forms keep what is typed in them some moments later. */
export const isTextKept = (page: Page, text: string) =>
  expect.poll(async () => JSON.stringify(await keptOnDevice(page, 'typed'))).toContain(text)
