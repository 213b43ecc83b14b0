/*
 * Takes laboratory results through the life of a report: one person compiles and signs it, another
 * approves and publishes it, and a buyer without an account sees the lot by its link. Then a lot
 * is withdrawn, which must hide its result from the buyer, and an amended report replaces the
 * first. The pages of these people stay open side by side, and the steps depend on their order, as
 * each works on the state that the one before has stored. Between them the test reads the backend
 * to compare records with what the pages show.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { type LotResult, LOT_RESULTS, QUALITY_REPORTS, type QualityReport } from '#records/quality-reports'
import { addDays, monthOf, showDay, thisMonth, today } from '#utils/dates'
import { useSuite } from './journey'

const suite = useSuite()

test('results become a report that two people sign; buyers see them until a lot is withdrawn, and again as amended', async () => {
  const { documents } = suite.backend
  documents.set('appConfig/kySoThu', { seconds: 0 })
  // Six days back can cross at most one month boundary, so a single click on the previous month is
  // enough below. On the 3rd of May, for instance, the day is the 27th of April.
  const day = addDays(today(), -6)
  const began = new Date().toISOString()
  // Leaves out the daily reports and those that existed before this test. The oldest comes first,
  // since ISO timestamps sort as text in order of time; the last step relies on this to tell the
  // old report from the amended one.
  const reports = () =>
    documents
      .list<QualityReport>(QUALITY_REPORTS, { where: [['sampleDate', '==', day]] })
      .filter(({ data }) => !data.auto && data.createdAt > began)
      .map(({ data }) => data)
      .sort((one, other) => (one.createdAt < other.createdAt ? -1 : 1))
  const say = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
  const choose = async (page: Page, field: string, chosen: string) => {
    await page.locator(field).click()
    if (monthOf(chosen) !== thisMonth()) await page.getByLabel('Tháng trước').click()
    await page.locator(`[data-day="${chosen}"]`).click()
  }
  /** A signature takes as long as its owner. */
  const signed = (page: Page, text: string) => page.getByText(text).waitFor({ timeout: 40_000 })

  const compiler = await suite.open('/app-chatluong?tab=7', { as: 'kiemnghiem' })
  await compiler.getByText('📝 Tạo báo cáo').click()
  await choose(compiler, '#qrCreateSampleDate', day)
  await compiler.getByRole('button', { name: /Tạo nháp \(\d/ }).click()
  await say(compiler, 'Đồng ý')
  await compiler.getByText('✍️ Ký và gửi duyệt').click()
  await signed(compiler, 'Đã ký và gửi báo cáo cho TPKN duyệt')

  // The server, which drew up the daily reports, and the page judge every lot alike, by the same results.
  const daily = documents.list<QualityReport>(QUALITY_REPORTS).flatMap(({ data }) => (data.auto ? [data] : []))
  // Runs the page's own function on the stored daily reports, so its judgement can be laid beside
  // the server's, lot by lot.
  const judged = await compiler.evaluate(
    (all) => all.map((one) => (globalThis as any)._qrAutoLotHienTai(one).kept as QualityReport['lotsSnapshot']),
    daily,
  )
  const verdicts = (lots: QualityReport['lotsSnapshot']) => lots.map(({ pkn, ketLuan, seal }) => [pkn, ketLuan, seal])
  expect(judged.map(verdicts)).toEqual(daily.map(({ lotsSnapshot }) => verdicts(lotsSnapshot)))
  // Without a minimum the comparison above would also pass on two empty lists.
  expect(daily.length).toBeGreaterThan(10)

  const approver = await suite.open('/app-chatluong?tab=7', { as: 'admin' })
  const openReport = async (page: Page, state: string) => {
    const row = page.locator('#qualityReportTable tr', { hasText: 'Võ Thị Nghiệm' }).filter({ hasText: state }).first()
    await row.getByText('Chi tiết').click()
  }
  await openReport(approver, 'Chờ duyệt')
  await approver.getByText('✍️ Ký duyệt và công bố').click()
  await say(approver, 'Đồng ý')
  await signed(approver, '📢 Đã công bố báo cáo')
  const [report] = reports()
  expect(report).toMatchObject({ status: 'PUBLISHED', finalPdfUrl: expect.stringContaining('final.pdf') })

  // A buyer scans the lot: its own result, and nothing of the others.
  const lot = report!.lotsSnapshot[0]!
  // The snapshot has no id of the finished lot, so it is found by day, factory, code and product.
  // The grade loses its first space for this: 'AB 10' would match the product 'AB10'.
  const made = documents
    .list<FinishedLot>(FINISHED_LOTS, { where: [['productionDate', '==', day]] })
    .find(
      ({ data }) => data.factory === lot.factory && data.code === lot.nm && data.product === lot.grade.replace(' ', ''),
    )!
  const buyer = await suite.open(`/trace-eudr?lot=${made.id}`, { as: null })
  const result = buyer.locator('details', { hasText: report!.certNumber })
  await result.waitFor()
  expect(await result.innerText()).toContain('TCVN')
  // Reads the server's answer itself, because a page could receive the address of the signed file
  // without showing it.
  const seen = await (await fetch(`${suite.backend.url}/suite/asia-southeast1/truyXuatEudr?lot=${made.id}`)).text()
  expect(seen).toContain(report!.certNumber)
  expect(seen).not.toContain('final.pdf')

  // Its rows are locked.
  const tester = await suite.open('/app-chatluong?tab=1', { as: 'kiemnghiem' })
  await choose(tester, '#svrTestDate', addDays(day, 2))
  const cell = tester.locator(`#svrSheetBody tr[data-lot="${lot.pkn}"] [data-col="m0"] input`).first()
  // The lock note has to be there before the cell is read, as the property is read once without
  // waiting.
  await tester.locator('#svrPubLockNote b').first().waitFor()
  expect(await cell.evaluate((input: HTMLInputElement) => input.readOnly)).toBe(true)

  await approver
    .getByRole('row', { name: new RegExp(`^${lot.pkn} `) })
    .getByText('Rút lô khỏi phiếu')
    .click()
  await approver.locator('textarea').fill('Cân lại mẫu')
  await say(approver, 'Rút lô')
  await approver.getByText(`Đã rút lô ${lot.pkn}`).waitFor()
  // The daily report of the same lots, which waits all the while, does not bring it back.
  await approver.keyboard.press('Escape')
  // Approving the whole day now would publish the withdrawn lot again by another way; the page has
  // to answer that it belongs to another published report.
  await approver
    .locator('#qrAutoPanel tr', { hasText: showDay(day) })
    .getByText('Duyệt cả ngày')
    .click()
  await say(approver, 'Đồng ý')
  await approver.getByText('đã thuộc phiếu công bố khác').waitFor()
  await buyer.reload()
  // Waits for the lot to be shown before counting, since a page still loading would also have no
  // result.
  await buyer.locator('#traceResult').getByText(lot.nm).first().waitFor()
  expect(await result.count()).toBe(0)

  // What was published stays as it was; a new report takes its place.
  await compiler.reload()
  await openReport(compiler, 'Đã công bố')
  await compiler.getByText('✏️ Lập bản sửa đổi').click()
  await say(compiler, 'Đồng ý')
  await compiler.getByText('✍️ Ký và gửi duyệt').click()
  await signed(compiler, 'Đã ký và gửi báo cáo cho TPKN duyệt')
  await approver.reload()
  await openReport(approver, 'Chờ duyệt')
  await approver.getByText('✍️ Ký duyệt và công bố').click()
  await say(approver, 'Đồng ý')
  await signed(approver, '📢 Đã công bố báo cáo')
  const [old, amended] = reports()
  // The number and the file of the first report stay the same; its status is what changes.
  expect(old).toMatchObject({ status: 'SUPERSEDED', certNumber: report!.certNumber, finalPdfUrl: report!.finalPdfUrl })
  expect(amended).toMatchObject({ status: 'AMENDED', amendsNumber: report!.certNumber })
  // As many lots as at first, so the withdrawn one is back in the amended report.
  expect(amended!.lotsSnapshot).toHaveLength(report!.lotsSnapshot.length)
  const published = documents.list<LotResult>(LOT_RESULTS, { where: [['pkn', '==', lot.pkn]] })
  // One published result for the lot, under the new number: the former one must not remain beside
  // it.
  expect(published.map(({ data }) => data.certNumber)).toEqual([amended!.certNumber])
})
