/*
 * Follows one excessive reading from the stored day of a station to an exported workbook. The test
 * writes the reading, runs the station job by hand and expects an open alert; then a person
 * resolves it in the browser and finds the same value in the report and the Excel file. The
 * records in the backend are checked after the job and after the resolution.
 */
import { buffer } from 'node:stream/consumers'
import ExcelJS from 'exceljs'
import { expect, test } from 'vitest'
import { ENV_ALERTS, type EnvAlert, type ReadingDay } from '#records/environment'
import { timeNow, today } from '#utils/dates'
import { useSuite } from './journey'

const suite = useSuite()

test('an exceedance raises an alert, somebody deals with it, and the report of the period shows it', async () => {
  const { documents, runJob } = suite.backend
  const tag = 'NT-VELOA'
  const path = `envReadings/${tag}_${today()}`
  const { points = [] } = documents.get<ReadingDay>(path) ?? {}
  // Read once so that both records use the same minute. At 10:15 the reading is stamped 10:15:30
  // and the station state 10:15, which leaves the new reading later than the state.
  const now = timeNow()
  documents.set(path, { tag, date: today(), points: [...points, { t: `${now}:30`, COD: 432.1 }] })
  // A day with a null in place of a point: the job has to get past it and still raise the alert
  // for the other tag.
  documents.set('envReadings/half', { tag: 'NT-OLD', date: today(), points: [null] })
  documents.set(`envStationStates/${tag}`, { water: {}, to: `${today()} ${now}` }, { merge: true }) // all was well until now
  await runJob('waterStations')
  const alerts = () => documents.list<EnvAlert>(ENV_ALERTS, { where: [['value', '==', 432.1]] }).map(({ data }) => data)
  expect(alerts()).toMatchObject([{ tag, kind: 'exceed', status: 'open', param: 'COD' }])

  const page = await suite.open('/app-moitruong', { as: 'sanxuat' })
  await page.getByRole('button', { name: '🔔 Cảnh báo' }).click()
  const card = page.locator('#alerts .card', { hasText: 'COD = 432,10 mg/L' })
  await card.getByRole('button', { name: 'COD = 432,10' }).click()
  await card.getByText('Vì sao cảnh báo?').waitFor()
  await card.getByRole('button', { name: '✓ Đã xử lý' }).click()
  await page.getByLabel('Ghi hành động').fill('Hồi lưu về hồ điều hòa')
  await page.getByRole('dialog').getByRole('button', { name: '✓ Đã xử lý' }).click()
  await page.getByText('Đã ghi nhận xử lý').waitFor()
  expect(alerts()).toMatchObject([{ status: 'resolved', resolvedNote: 'Hồi lưu về hồ điều hòa' }])

  await page.getByRole('button', { name: '🧾 Báo cáo' }).click()
  await page.getByRole('button', { name: /432,1 ⚠/ }).waitFor()
  // The wait begins before the click, since a download that started earlier would be missed.
  const download = page.waitForEvent('download')
  await page.getByRole('button', { name: '⬇ Xuất Excel' }).click()
  const book = new ExcelJS.Workbook()
  await book.xlsx.load((await buffer(await (await download).createReadStream())) as never)
  // The sheet has to hold the value with a decimal point, although the page writes it as 432,10.
  expect(JSON.stringify(book.worksheets[0]!.getSheetValues())).toContain('432.1')

  await page.goto('/app-moitruong?tab=map')
  await page.locator('.leaflet-tooltip', { hasText: 'Veloa' }).waitFor()
})
