/*
 * The test takes the verdicts that the summary report shows for one month's lots as its reference
 * and holds every other place against them. Helpers turn a table, a printed PDF or a database
 * record into pairs of lot and verdict code, and `compare` checks these pairs against the map. So
 * the report must be read first. The order and certificate that the test writes itself hold lots
 * picked by those verdicts, and must be stored before the certificate tab opens.
 */
import { buffer } from 'node:stream/consumers'
import ExcelJS from 'exceljs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { SAMPLES, SAMPLING_TRACKING } from '#records/laboratory'
import { LAB_STATS, type Tracking } from '#records/laboratory-plan'
import type { SvrSample } from '#records/laboratory-samples'
import { type LotResult, LOT_RESULTS, QUALITY_REPORTS, type QualityReport } from '#records/quality-reports'
import { CERTIFICATES_SVR, SHIPPING_ORDERS, type ShippingOrder, type SvrCertificate } from '#records/quality-shipping'
import { addDays, lastDay, today } from '#utils/dates'
import { useSuite } from './journey'

const suite = useSuite()

/** "SVR 3L (A)" is an A. */
function codeOf(verdict: string) {
  // The letter in brackets comes first, then the words: "Rớt hạng" gives RH, "Chờ KN" gives
  // pending. Any other text comes back unchanged, so an unexpected wording appears in the failed
  // comparison.
  const met = /\(([AB])\)/.exec(verdict)
  return met ? met[1]! : verdict.includes('Rớt hạng') ? 'RH' : verdict.includes('Chờ KN') ? 'pending' : verdict
}

/** Number and verdict of each lot. */
type Found = readonly (readonly [lot: string, verdict: string | undefined])[]
async function shownIn(page: Page, table: string): Promise<Found> {
  const rows = page.locator(`${table} tbody tr`)
  await rows.first().waitFor({ timeout: 40_000 })
  // Lots are listed before their results are there.
  await rows.locator('.k-end', { hasText: '…' }).first().waitFor({ state: 'detached', timeout: 40_000 })
  const further = rows.locator('button', { hasText: 'dòng nữa' })
  // Each round clicks the first such button in the page and then counts anew. If the button goes
  // between counting and clicking, the list is empty and `more` is undefined, hence the `?.`.
  while (await further.count()) await further.evaluateAll(([more]) => (more as HTMLElement | undefined)?.click())
  // A row without a `b` or a `.k-end` throws here instead of dropping out unseen.
  const texts = await rows.evaluateAll((all) =>
    all.map((row) => ['b', '.k-end'].map((one) => row.querySelector<HTMLElement>(one)!.innerText)),
  )
  return texts.map(([lot, verdict]) => [lot!, codeOf(verdict!)])
}

async function fileOf(page: Page, button: string) {
  // Waiting for the download begins together with the click; begun after it, a quick download
  // could be missed.
  const [file] = await Promise.all([page.waitForEvent('download'), page.getByText(button).last().click()])
  return buffer(await file.createReadStream())
}

async function printedIn(file: Buffer): Promise<Found> {
  const { getDocument } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  const pdf = await getDocument({ data: new Uint8Array(file), verbosity: 0 }).promise
  const found: [string, string][] = []
  for (let number = 1; number <= pdf.numPages; number++) {
    const { items } = await (await pdf.getPage(number)).getTextContent()
    const text = items.map((item) => ('str' in item ? item.str : '')).join(' ')
    // A row is a day, the lot's number and the nearest verdict after it: "05/03 123 SVR 3L (A)"
    // gives 123 and A. The lazy `.*?` keeps a row from running on to the verdict of a later one.
    // White space is collapsed first, as the pieces of text are joined with spaces of their own.
    const lines = text.replace(/\s+/g, ' ').matchAll(/\d\d\/\d\d (\d+) .*?(Rớt hạng|Chờ KN|\([AB]\))/g)
    for (const [, lot, verdict] of lines) found.push([lot!, codeOf(verdict!)])
  }
  return found
}

test('a lot has one verdict: in lists, prints and workbooks, on certificates, in the sampling plan and behind its code', async () => {
  const { documents } = suite.backend
  const all = <Row>(name: string) => documents.list<Row>(name).map(({ data }) => data)
  // The month in which the day two weeks ago lies: on the 10th that is the month before, on the
  // 20th the current one.
  const month = addDays(today(), -14).slice(0, 7)
  const own = all<SvrSample>(SAMPLES).filter(({ sampleDate }) => sampleDate!.startsWith(month))

  const page = await suite.open('/app-chatluong?tab=4')
  await page.locator('#reportDateFrom').fill(`${month}-01`)
  await page.locator('#reportDateTo').fill(lastDay(month))
  const verdicts = new Map(await shownIn(page, '#summaryReportTable'))
  const lotsWith = (...codes: string[]) => own.filter(({ batchPKN }) => codes.includes(verdicts.get(batchPKN!)!))
  // The map holds a lot number once, so a lot that is missing or listed twice makes it smaller
  // than the month's samples.
  expect(verdicts.size).toBe(own.length)
  expect(lotsWith('A').length).toBeGreaterThan(20)
  /** One with each verdict that the month has, the failed one first. */
  const different = ['RH', 'B', 'A'].flatMap((code) => lotsWith(code).slice(0, 1))
  /** `as`: what the verdict is called there. */
  const compare = (where: string, found: Found, as = (verdict: string) => verdict) => {
    // Lots that the report does not have are left out, as a place may show others too. At least
    // one must remain, or an empty place would pass.
    const known = found.filter(([lot]) => verdicts.has(lot))
    expect(known.length, where).toBeGreaterThan(0)
    const wrong = known.filter(([lot, verdict]) => verdict !== as(verdicts.get(lot)!))
    // `where` stands in both arrays, so a failure names the place and lists the wrong pairs beside
    // it.
    expect([where, ...wrong]).toEqual([where])
    return known.length
  }

  expect(compare('the list in print', await printedIn(await fileOf(page, 'Xuất PDF')))).toBe(own.length)
  // By the browser's own printing, too, the table has room for all its columns: on lying sheets.
  expect((await page.pdf({ preferCSSPageSize: true })).toString('latin1')).toMatch(/MediaBox \[0 0 84/)

  await page.getByText('📑 Báo cáo Tập đoàn').click()
  // The options have no leading zero: "03" becomes "3".
  await page.locator('#_rptMonth').selectOption(String(Number(month.slice(5))))
  await page.locator('#_rptYear').selectOption(month.slice(0, 4))
  const book = new ExcelJS.Workbook()
  await book.xlsx.load((await fileOf(page, 'Xuất Excel')) as never)
  // The column's values are indexed by row number, so the index found is the row of the totals.
  const total = book.worksheets[0]!.getColumn(1).values.indexOf('TỔNG CỘNG')
  const [made, passed, fell, none] = [3, 7, 11, 20].map((at) => Number(book.worksheets[0]!.getCell(total, at).value))
  const lotsIn = (tonnes: number) => Math.round((tonnes / made!) * own.length)
  // Tonnes become lots by their share of the total: 150 of 200 t among 40 lots makes 30. This
  // holds while the lots weigh about the same. The third and fourth columns together must make up
  // the failed lots.
  expect([passed!, fell! + none!].map(lotsIn)).toEqual([lotsWith('A', 'B').length, lotsWith('RH').length])

  await page.getByText('🚚 Chất lượng lô để xuất hàng').click()
  await page.locator('#xhMonth').fill(month)
  let ranked = 0
  // A ranking shows one factory at a time. The counts are added up, so that a lot missing from its
  // factory's ranking fails below although those shown agree.
  for (const factory of new Set(own.map((one) => one.factory!))) {
    await page.locator('#xhFactory').selectOption(factory)
    await page.locator('#xhPreview').click()
    ranked += compare(`ranking of ${factory}`, await shownIn(page, '#xhTable'))
  }
  expect(ranked).toBe(own.length)

  await page.goto('/app-chatluong?tab=1')
  // A value set by script fires no event, so `change` is sent by hand. The day goes in as an
  // argument because the function runs in the page, where the test's variables do not exist.
  await page.locator('#svrTestDate').evaluate((field: HTMLInputElement, day) => {
    field.value = day
    field.dispatchEvent(new Event('change'))
  }, different[0]!.prepDate!)
  await page.locator('#svrIndicatorTabs').getByText('Tổng hợp').click()
  // Without this wait the table could be read before it shows the chosen day.
  await page.locator('#svrSummaryTable').getByText(different[0]!.batchPKN!, { exact: true }).waitFor()
  compare('test sheets', await shownIn(page, '#svrSummaryTable'))

  // The order names its lots with the year in front, as "2024/123", and the certificate finds the
  // order by its id `thu`.
  documents.set(`${SHIPPING_ORDERS}/thu`, {
    orderNo: 'THU',
    orderDate: today(),
    productType: 'SVR',
    grade: different[0]!.grade!,
    selectedLots: different.map(({ batchPKN }) => `${month.slice(0, 4)}/${batchPKN}`),
    status: 'certified',
  } satisfies Partial<ShippingOrder>)
  documents.set(`${CERTIFICATES_SVR}/thu`, {
    certDate: today(),
    shippingOrderId: 'thu',
    lotNamePallet: 'LÔ THỬ',
  } satisfies Partial<SvrCertificate>)
  await page.goto('/app-chatluong?tab=3')
  await page.getByText('Sổ chứng chỉ SVR').click()
  await page.getByText('LÔ THỬ').click()
  const dialog = page.getByRole('dialog')
  await dialog.getByText(different[0]!.batchPKN!).first().waitFor()
  const certificate = await dialog.innerText()
  compare(
    'certificate',
    different.map(({ batchPKN = '' }) => {
      // Looks for the number between white space and takes the nearest verdict after it. `[^]`
      // also matches line breaks, which `.` does not. Where nothing is found, the whole text
      // stands in for the verdict and so appears in the failure.
      const said = new RegExp(`\\s${batchPKN}\\s[^]*?(Rớt hạng|Chờ KN|\\([AB]\\))`).exec(certificate)
      return [batchPKN, said ? codeOf(said[1]!) : certificate]
    }),
  )

  const plan = all<Tracking>(SAMPLING_TRACKING).filter(({ sampleDate }) => sampleDate?.startsWith(month))
  // The plan knows only A and NA, so B, RH and pending are all expected as NA.
  compare(
    'sampling plan',
    plan.map(({ lotPKN, result }) => [lotPKN!, result]),
    (verdict) => (verdict === 'A' ? 'A' : 'NA'),
  )
  const reported = all<QualityReport>(QUALITY_REPORTS).filter(({ sampleDate }) => sampleDate.startsWith(month))
  compare(
    'daily reports',
    reported.flatMap(({ lotsSnapshot }) => lotsSnapshot.map(({ pkn, ketLuan }) => [pkn, ketLuan] as const)),
  )
  const published = all<LotResult>(LOT_RESULTS).filter(({ productionDate }) => productionDate.startsWith(month))
  compare(
    'public results',
    published.map(({ pkn, status }) => [pkn, status]),
  )
  // What other pages read covers this year's lots.
  if (!today().startsWith(month.slice(0, 4))) return
  await page.goto('/app-chatluong')
  // Read anew at each poll: until the document with its `hang` is there, this gives undefined.
  const told = () => documents.get(`${LAB_STATS}/pendingLots`)?.hang as Record<string, string> | undefined
  await expect.poll(told, { timeout: 40_000 }).toBeTruthy()
  compare('other pages', Object.entries(told()!))
})
