// How long people wait for a page with a year of production, or three of office work, behind it: npx tsx bench/pages.ts [slower] [folder] [page]
// `slower`: by how much the device's processor is slower than this one. The data are made anew each time, or kept in the
// folder for the next. `page`: one of `parts` below, else all. On a busy machine look at the processor time, which others hardly change.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type BrowserContext, chromium } from 'playwright-core'
import { browserHere } from '#e2e/browser'
import { personsBrowser } from '#e2e/person'
import { companyIn } from './company'

const TIMES = 7
const slower = Number(process.argv[2] ?? 1)
const kept = process.argv[3]
const only = process.argv[4]
const dataDir = kept ?? mkdtempSync(join(tmpdir(), 'bench-'))

const backend = await companyIn(dataDir)
const browser = await chromium.launch(browserHere())

const median = (numbers: number[]) => numbers.sort((a, b) => a - b)[Math.floor(numbers.length / 2)]!.toFixed(0)

/** Milliseconds from the page's address, or from the press on an element, until `ready` holds, or is there. */
interface Opening {
  /** A function, or a selector. The pages' own policy lets no other text run. */
  ready: string | (() => unknown)
  press?: string
  /** A device that has been here before; else a new one each time. */
  known?: BrowserContext | undefined
  as?: string
  /** Chosen on this device; else the page's first. */
  factory?: string | undefined
}

async function device(as = 'sanxuat') {
  const context = await personsBrowser(browser, backend.url, { as })
  context.setDefaultTimeout(60_000)
  return context
}

async function measure(what: string, address: string, { ready, press, known, as, factory = '' }: Opening) {
  const took: number[] = []
  const worked: number[] = []
  for (let time = 0; time < TIMES; time++) {
    const context = known ?? (await device(as))
    const page = await context.newPage()
    if (factory) await page.addInitScript((code) => sessionStorage.setItem('currentFactory', code), factory)
    const session = await context.newCDPSession(page)
    await session.send('Performance.enable', { timeDomain: 'threadTicks' })
    const busy = async () => {
      const { metrics } = await session.send('Performance.getMetrics')
      return 1000 * metrics.find(({ name }) => name === 'TaskDuration')!.value
    }
    if (slower > 1) await session.send('Emulation.setCPUThrottlingRate', { rate: slower })
    await page.goto(address)
    let [start, worked0] = [0, 0]
    if (press) {
      await page.locator(press).waitFor()
      await page.waitForTimeout(1000 * slower)
      worked0 = await busy()
      start = await page.locator(press).evaluate((element: HTMLElement) => {
        const now = performance.now()
        element.click()
        return now
      })
    }
    if (typeof ready === 'string') await page.waitForFunction((one) => document.querySelector(one), ready)
    else await page.waitForFunction(ready)
    took.push((await page.evaluate(() => performance.now())) - start)
    worked.push((await busy()) - worked0)
    await (known ? page : context).close()
  }
  console.log(`${what.padEnd(62)}${median(took).padStart(6)} ms, processor ${median(worked).padStart(5)} ms`)
}

async function processing() {
  /** The batches are listed, and nothing in the tab is still being read. */
  const listed = () =>
    document.querySelectorAll('#batchesTableBody tr').length >= 50 &&
    !document.querySelector('#tab-mes section:not([hidden]) .placeholder')
  const wholeYear = () => document.querySelector('#batchTableDetails summary')?.textContent?.includes('/800)')

  const link = '/app-sanxuat?tab=2'
  const press = '[data-tab=mes]'
  const known = await device()
  const page = await known.newPage()
  await page.goto(link)
  await page.waitForFunction(wholeYear)
  await page.waitForTimeout(2000 * slower)
  await page.close()
  await measure('processing: press on the tab, a new device', '/app-sanxuat', { press, ready: listed })
  await measure('… until all batches of the year are there', '/app-sanxuat', { press, ready: wholeYear })
  await measure('processing: press on the tab, the device knows it', '/app-sanxuat', { press, ready: listed, known })
  await measure('processing: by a link, a new device', link, { ready: listed })
  await measure('processing: by a link, the device knows it', link, { ready: listed, known })
}

/** A tab with what stands in it once it is read; where somebody is who presses on it, and the factory. */
type Tab = readonly [what: string, tab: string, selector: string, from?: string, press?: string, factory?: string]

function traceability() {
  const tabs: Tab[] = [
    ['overview', '?tab=tongquan', '.k-kpi:nth-child(8)'],
    ['tanks', '?tab=hotron', ':is(#blendingHead, .k-state)', '', 'text=🏭 Chế biến'],
    ['compartments', '?tab=hotron', '[data-bin-balance]', '', 'text=🏭 Chế biến', 'A4'],
    ['lots', '?tab=lo', ':is(#lotsBody, .k-state)', '?tab=hotron', 'button[data-tab=lo]'],
    ['storage tanks', '?tab=lo', '#latexTanksBody tr', '?tab=hotron', 'button[data-tab=lo]', 'A2'],
    ['containers', '?tab=container', '#containersBody tr', '?tab=hopdong', 'button[data-tab=container]'],
  ]
  return open('/app-eudr', tabs)
}

const office = () =>
  open('/app-', [
    ['ISO, my work', 'isohoso', '.k-kpi'],
    ['ISO documents', 'isohoso?tab=active', 'tbody td', 'isohoso?tab=audit', 'button[data-tab=active]'],
    ['ISO records', 'isohoso?tab=records', 'tbody td', 'isohoso?tab=audit', 'button[data-tab=records]'],
    ['procurement', 'hosomuasam', 'tbody td'],
    ['people', 'nhansu', '[data-person], .card'],
    ['checked texts', 'kiemsoatvanban?tab=history', 'tbody td', 'kiemsoatvanban', 'button[data-tab=history]'],
    ['computers', 'itam', 'tbody td'],
    ['waste water', 'moitruong', 'tbody td'],
    ['supervision', 'giamsatmu', '.k-kpi'],
    ['supervision minutes', 'giamsatmu?tab=bb', '#bbSheet'],
    ['supplies', 'vpp', '.card'],
  ])

const laboratory = () =>
  open(
    '/app-chatluong',
    [
      ['samples', '?tab=0', '#samplesTableBody td', '?tab=8', 'button[data-tab=mau]'],
      ['SVR sheet', '?tab=1', '#svrSheetBody td', '?tab=8', 'button[data-tab=svr]'],
      ['results of all lots', '?tab=4', '#summaryReportTable tr:nth-child(20)', '?tab=8', 'button[data-tab=thongke]'],
    ],
    'kiemnghiem',
  )

const garden = () =>
  open('/app-sanluong', [
    ['garden map', '?tab=map', '#slMapLegend li', '?tab=nongvu', 'button[data-tab=map]'],
    ['yield of lots', '?tab=sanluong', 'tr:nth-child(20)', '?tab=giaoxe', 'button[data-tab=sanluong]'],
  ])

const factoryLots = () =>
  open('/app-sanxuat', [['finished lots', '?tab=5', '#finishedLotsBody td', '?tab=1', '[data-tab=donggoi]']], 'sanxuat')

async function open(start: string, tabs: readonly Tab[], as = 'admin') {
  /** By then a device has its copy of the large lists, ms. */
  const settled = 10_000
  const known = await device(as)
  const visit = await known.newPage()
  for (const [, tab] of tabs) {
    await visit.goto(start + tab)
    await visit.waitForTimeout(tab === tabs[0]![1] ? settled : 5000)
  }
  await visit.close()
  for (const [what, tab, selector, from, press, factory] of tabs) {
    const ready = `main:not([hidden]) ${selector}`
    for (const [who, context] of [
      ['a new device', undefined],
      ['the device knows it', known],
    ] as const) {
      const opening = { as, ready, factory, known: context }
      await measure(`${what}: by a link, ${who}`, start + tab, opening)
      if (press) await measure(`${what}: press on the tab, ${who}`, start + from, { ...opening, press })
    }
  }
}

const parts = { processing, traceability, laboratory, garden, factoryLots, office }
for (const [name, measured] of Object.entries(parts)) if (!only || only === name) await measured()
await browser.close()
await backend.close()
if (!kept) rmSync(dataDir, { recursive: true })
