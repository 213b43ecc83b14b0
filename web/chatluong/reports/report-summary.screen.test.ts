/*
 * Renders the summary view over a test backend that holds one sample, and stores its result sheet
 * only after the sheets have already been read once. "Tải lại" is clicked at that very moment,
 * while the first reading is still under way. The figure can therefore reach the table only if the
 * click leads to a second reading.
 */
import { expect, test, vi } from 'vitest'
import { show } from '#components/screens'
import { withBackend } from '#backend/testing'
import { SAMPLES, TESTS_SVR } from '#records/laboratory'
import { sheetLists } from '#chatluong/sheets/sheets'
import { today } from '#utils/dates'
import { open, view } from './summary-tab'

test('"Tải lại" while the lists are being read shows what somebody stored meanwhile', async () => {
  const day = today()
  const sample = {
    batchPKN: '57',
    batchNM: '7',
    grade: 'SVR 3L',
    sampleDate: day,
    prepDate: day,
    chkCB: true,
    qtyCB: 1,
  }
  const backend = await withBackend({ [`${SAMPLES}/a`]: { ...sample, factory: 'A1', createdAt: new Date() } })
  document.body.append(Object.assign(document.createElement('div'), { id: 'page' }))
  show('page', view)
  const cells = () =>
    [...document.querySelectorAll('#summaryReportModal tbody td')].map(({ textContent }) => textContent)
  const reload = () =>
    [...document.querySelectorAll('button')].find(({ textContent }) => textContent?.includes('Tải lại'))!.click()
  const read = sheetLists.SVR.load
  // Replaced for one call only: the second reading goes to the real loader and finds the sheet.
  vi.spyOn(sheetLists.SVR, 'load').mockImplementationOnce(async () => {
    const answer = await read()
    const rows = [{ lot: '57', sampleNo: 1, result: 0.0123 }]
    backend.documents.set(`${TESTS_SVR}/s`, { indicator: 'CB', testDate: day, rows, createdAt: new Date() })
    reload()
    return answer
  })
  await open()
  // 0.0123 is shown with three decimals and a comma.
  await vi.waitFor(() => expect(cells().join(' ')).toContain('0,012'))
})
