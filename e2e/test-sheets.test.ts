import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { SAMPLES, SAMPLING_TRACKING, TESTS_SVR } from '#records/laboratory'
import type { Tracking } from '#records/laboratory-plan'
import type { SvrSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import { computeRow, SVR_INDICATORS } from '#chatluong/terms/core/indicators'
import { addDays, today } from '#utils/dates'
import { useSuite } from './journey'

const suite = useSuite()
const sheet = () =>
  suite.backend.documents.get(`${TESTS_SVR}/svr_CB_${today().replaceAll('-', '')}`) as TestSheet | undefined
const body = (page: Page) => page.locator('#svrSheetBody')
/** A cell by the name of its column. */
const cell = (page: Page, row: number, name: string) =>
  body(page).locator(`tr:nth-child(${row}) td[data-col=${name}] input`)
async function open(more: { phone?: boolean } = {}) {
  const page = await suite.open('/app-chatluong?tab=1', more)
  await cell(page, 1, 'm0').waitFor()
  return page
}
const save = (page: Page) => page.getByRole('button', { name: 'Lưu phiếu' }).click()

/** How many lots are tested today differs from day to day: these come on top. */
beforeAll(() => {
  const sample = (nth: number): Omit<SvrSample, 'id'> => ({
    factory: 'A1',
    grade: 'SVR 3L',
    batchNM: String(9000 + nth),
    batchPKN: String(9000 + nth),
    sampleDate: addDays(today(), -1),
    prepDate: today(),
    chkCB: true,
    qtyCB: 4,
    createdAt: new Date(),
  })
  suite.backend.documents.commit(
    Array.from({ length: 60 }, (_, nth) => ({ set: `${SAMPLES}/x${nth}`, data: sample(nth) as object })),
  )
})

test('four testers fill one sheet at the same moment: every reading is there afterwards', async () => {
  const testers = await Promise.all([1, 2, 3, 4].map(() => open()))
  await Promise.all(
    testers.map(async (page, nth) => {
      await cell(page, 1 + nth * 4, 'm0').click()
      for (const reading of ['10,01', '10.02', '10', '10,04']) {
        await page.keyboard.type(reading)
        await page.keyboard.press('Enter')
      }
    }),
  )
  await Promise.all(testers.map(save))
  const filled = () => sheet()?.rows?.filter(({ m0 }) => m0 !== null && m0 !== undefined).length
  await expect.poll(filled).toBe(16)
  // On a busy machine a save may end as one that is sent later: only its button tells of both that it is over.
  await Promise.all(testers.map((page) => page.getByRole('button', { name: 'Lưu phiếu' }).waitFor()))

  // Two fill the rest of one row; then both correct one cell.
  const [first, second] = testers as [Page, Page]
  await first.reload()
  await cell(first, 1, 'm1').fill('20')
  await cell(second, 1, 'm2').fill('20,002')
  await Promise.all([save(first), save(second)])
  await expect.poll(() => sheet()?.rows?.[0]?.result).toBe(0.02)
  await first.reload()
  await second.reload()
  await cell(second, 2, 'm0').fill('12') // before the other's reading arrives
  await cell(first, 2, 'm0').fill('11')
  await save(first)
  await expect.poll(() => sheet()?.rows?.[1]?.m0).toBe(11)
  await save(second)
  await second.getByText('người khác nhập số khác').waitFor()
  expect(sheet()?.rows?.[1]?.m0).toBe(11)
  expect(await cell(second, 2, 'm0').inputValue()).toBe('12')
  await save(second)
  await expect.poll(() => sheet()?.rows?.[1]?.m0).toBe(12)

  // Typed without a network, and the page closed before it was back: the next opening sends it.
  await second.context().setOffline(true)
  await cell(second, 3, 'm0').fill('13')
  await save(second)
  await second.getByText('1 mục chờ gửi').waitFor()
  await second.goto('about:blank')
  await second.context().setOffline(false)
  await second.goto('/app-chatluong?tab=1')
  await expect.poll(() => sheet()?.rows?.[2]?.m0).toBe(13)
})

test('a sheet of 60 lots follows the typing within a frame; what is typed survives another day', async () => {
  const rowsOfToday = suite.backend.documents
    .list<SvrSample>(SAMPLES)
    .reduce((sum, { data }) => sum + (data.prepDate === today() ? data.qtyCB! : 0), 0)
  const page = await open()
  await expect.poll(() => body(page).locator('tr').count()).toBe(rowsOfToday)
  const times = await page.evaluate(async () => {
    const frame = () => new Promise<number>((done) => requestAnimationFrame(() => done(performance.now())))
    const all: number[] = []
    for (let row = 100; row < 140; row++) {
      const input = document.querySelector<HTMLInputElement>(
        `#svrSheetBody tr:nth-child(${row}) td[data-col=m0] input`,
      )!
      const before = frame()
      input.focus()
      input.value = `10,${row}`
      input.dispatchEvent(new Event('change', { bubbles: true }))
      const after = new Promise<number>((done) =>
        requestAnimationFrame(() => {
          document.body.getBoundingClientRect() // with the layout
          done(performance.now())
        }),
      )
      all.push((await after) - (await before))
    }
    return all.sort((a, b) => a - b)
  })
  const undisturbed = times[Math.floor(times.length / 4)]! // others work on this machine, too
  console.info(`one row of ${rowsOfToday}: ${undisturbed.toFixed(1)} ms`)
  expect(undisturbed).toBeLessThan(16)

  const date = page.locator('#svrTestDate')
  const show = (day: string) =>
    date.evaluate((field: HTMLInputElement, value) => {
      field.value = value
      field.dispatchEvent(new Event('change'))
    }, day)
  await show(addDays(today(), -1))
  await expect.poll(() => body(page).locator('tr').count()).toBeLessThan(60)
  expect(await cell(page, 1, 'result').inputValue()).toMatch(/^0,0\d\d$/)
  await show(today())
  await expect.poll(() => body(page).locator('tr').count()).toBe(rowsOfToday)
  expect(await cell(page, 120, 'm0').inputValue()).toBe('10,12')
})

test('readings are typed with the number pad', async () => {
  const page = await open({ phone: true })
  await cell(page, 5, 'm1').and(page.locator('[data-np-ready]')).tap()
  // As fast as a practised hand: the next field takes over while the sheet still draws.
  await page.evaluate((keys) => {
    const buttons = [...document.querySelectorAll<HTMLElement>('.numpad-overlay button')]
    for (const key of keys.split(' ')) buttons.find((one) => one.textContent!.includes(key))!.click()
  }, '2 1 . 5 Tab 2 1 . 5 0 1 Enter')
  await expect.poll(() => cell(page, 6, 'm2').getAttribute('class')).toContain('numpad-field')
  const isSeen = () => cell(page, 6, 'm2').evaluate((field) => field.getBoundingClientRect().right <= innerWidth)
  await expect.poll(isSeen).toBe(true)
  expect([await cell(page, 5, 'm1').inputValue(), await cell(page, 5, 'm2').inputValue()]).toEqual(['21,5', '21,501'])
  await expect.poll(() => cell(page, 5, 'result').inputValue()).toBe('0,010')
  // Saving takes along what still stands under the pad.
  await page.locator('.numpad-overlay button', { hasText: '7' }).tap()
  await page.getByRole('button', { name: '💾 Lưu phiếu' }).tap()
  await page.getByText('Đã lưu phiếu').waitFor()
  expect(await page.getByText('ô chưa lưu').count()).toBe(0)
})

test('the last results of a lot give it its verdict, and the sampling plan its record', async () => {
  const { documents } = suite.backend
  const yesterday = addDays(today(), -1)
  const { id, data: sample } = documents
    .list<SvrSample>(SAMPLES)
    .find(({ data }) => data.prepDate === yesterday && data.grade === 'SVR 3L')!
  const number = sample.batchPKN!
  // Some lots of the sample company fail already by what was measured first: not this one.
  const known = {
    CB: { m0: 10, m1: 22, m2: 22.0016 },
    PRI: { Po1: 41, Po2: 41, Po3: 41, P30_1: 33, P30_2: 33, P30_3: 33 },
  }
  for (const [indicator, readings] of Object.entries(known)) {
    const path = `${TESTS_SVR}/svr_${indicator}_${yesterday.replaceAll('-', '')}`
    const { rows = [] } = documents.get(path) as TestSheet
    for (const row of rows.filter(({ lot }) => lot === number))
      computeRow(SVR_INDICATORS[indicator as keyof typeof known], Object.assign(row, readings))
    documents.update(path, { rows: rows as object[] })
  }
  const page = await open()
  await page.locator('#svrTestDate').evaluate((field: HTMLInputElement, value) => {
    field.value = value
    field.dispatchEvent(new Event('change'))
  }, yesterday)
  const missing = {
    Tro: { m0: '5,01', m1: '30', m2: '30,015' },
    Nitơ: { m: '0,1', Vmt: '2,6', Vmtr: '0,1' },
    'Bay hơi': { m7: '250', m8: '249,7', m9: '10', m10: '9,98' },
  }
  const tabs = page.locator('#svrIndicatorTabs')
  for (const [tab, readings] of Object.entries(missing)) {
    await tabs.getByText(tab, { exact: true }).click()
    await page.locator('#svrLotTags').getByText(number, { exact: true }).click()
    await expect.poll(() => body(page).locator('tr').count()).toBe(4)
    await cell(page, 1, Object.keys(readings)[0]!).click()
    // Down one column and on to the next, and at last the button that saves.
    for (const text of Object.values(readings))
      for (let row = 0; row < 4; row++) {
        await page.keyboard.type(text)
        await page.keyboard.press('Enter')
      }
    await page.keyboard.press('Enter')
    await page.getByText(`Đã lưu phiếu ${tab}!`).waitFor()
  }
  await tabs.getByText('Tổng hợp').click()
  await page.locator('#svrSummaryTable tr', { hasText: number }).getByText('SVR 3L (A)').waitFor()
  await expect.poll(() => documents.get(`${SAMPLES}/${id}`)?.status).toBe('completed')
  const records = () => documents.list<Tracking>(SAMPLING_TRACKING).map(({ data }) => data)
  await expect
    .poll(() => records().find(({ lotPKN, date }) => lotPKN === number && date === yesterday)?.result)
    .toBe('A')
})
