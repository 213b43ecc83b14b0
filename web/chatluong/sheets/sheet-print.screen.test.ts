/*
 * Runs the PDF exports against a backend filled with samples and sheets, and checks the text a
 * person would read. The first test parses the preview's markup and compares its sections page by
 * page. The second types readings without saving them and expects the summary to name their sheet
 * twice: on the screen, and in the toast that answers the export. Samples are loaded before
 * anything else, because the exports find their lots in the sample book. The second test has to
 * empty the shared grid and view itself when it is done.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { SAMPLES, TESTS_SVR } from '#records/laboratory'
import { loadSamples } from '#chatluong/samples/samples'
import '#chatluong/verdicts/verdict-summary'
import { changed } from '#utils/news'
import { exportAllIndicatorSheetsPDF, exportSummaryPDF } from './sheet-print'
import { svrGrid, loadSVRIndicatorSheet, SUMMARY, svrView } from './svr'

// A preview left in the document would still be there for the next test.
afterEach(() => document.getElementById('reportPreview')?.remove())

test('all sheets of a production day: a page for each indicator and lot, with its own days and tester', async () => {
  const lot = (batchPKN: string, prepDate: string, sampleDate = '2026-05-10') => ({
    batchPKN,
    batchNM: `N${batchPKN}`,
    prepDate,
    sampleDate,
    grade: 'SVR 3L',
    createdAt: new Date(),
  })
  const sheet = (indicator: string, testDate: string, tester: string, ...rows: object[]) => ({
    indicator,
    testDate,
    tester,
    rows,
    createdAt: new Date(),
  })
  // Lot 9 was prepared on two days, so its page has to name both. Lot 11 has another production
  // day, and sheet 3 holds only a generated row, so neither may add a page. That leaves two: CB
  // for lot 10 and ML for lot 9.
  await withBackend({
    [`${SAMPLES}/a`]: lot('9', '2026-05-12'),
    [`${SAMPLES}/b`]: lot('9', '2026-05-13'),
    [`${SAMPLES}/c`]: lot('10', '2026-05-12'),
    [`${SAMPLES}/other`]: lot('11', '2026-05-12', '2026-05-11'),
    [`${TESTS_SVR}/1`]: sheet(
      'CB',
      '2026-05-12',
      'Lan <b>',
      { lot: '10', sampleNo: 1, m0: 10, m1: 20, m2: 20.0105, result: 0.105 },
      { lot: '11', sampleNo: 1, m0: 7.7777 },
    ),
    [`${TESTS_SVR}/2`]: {
      ...sheet('ML', '2026-05-13', 'Mai', { lot: '9', sampleNo: 1, result: 61.5 }),
      testMethod: 'TCVN 6090:2004', // the list names another one by now
    },
    [`${TESTS_SVR}/3`]: sheet('ML', '2026-05-12', 'Lan', { lot: '10', sampleNo: 1, result: 99.9, generated: true }),
  })
  await loadSamples()
  await exportAllIndicatorSheetsPDF('SVR', '2026-05-10')
  const markup = document.querySelector<HTMLIFrameElement>('#reportPreview iframe')!.srcdoc
  const pages = [...new DOMParser().parseFromString(markup, 'text/html').querySelectorAll('section')]
  const texts = pages.map(({ textContent }) => textContent!.replace(/\s+/g, ' '))
  expect(texts).toHaveLength(2)
  // The tester's name holds a tag on purpose. If it reached the markup unescaped, the parser would
  // turn it into an element and the text would lose its brackets.
  for (const text of ['Tạp chất', 'Lô P.KN: 10', 'N10', '12/05/2026', 'Lan <b>', '20,0105'])
    expect(texts[0]).toContain(text)
  for (const text of ['Mooney', 'Lô P.KN: 9', '12/05/2026, 13/05/2026', 'Mai', 'TCVN 6090:2004', '61,5'])
    expect(texts[1]).toContain(text)
}, 30_000)

test('the summary of a day says which readings nobody has saved, and is not put on paper with them', async () => {
  const testDate = '2026-05-12'
  const row = { lot: '9', sampleNo: 1, grade: 'SVR 3L' }
  await withBackend({
    [`${SAMPLES}/a`]: { batchPKN: '9', grade: 'SVR 3L', chkCB: true, prepDate: testDate, createdAt: new Date() },
    [`${TESTS_SVR}/svr_CB_20260512`]: { indicator: 'CB', testDate, rows: [row], createdAt: new Date() },
  })
  await loadSamples()
  Object.assign(svrView, { tab: 'CB', by: 'prepDate', date: testDate })
  await loadSVRIndicatorSheet()
  for (const [field, text] of [
    ['m0', '10'],
    ['m1', '20'],
    ['m2', '20,001'],
  ] as const)
    svrGrid.fill('CB', 0, field, text)
  const place = document.body.appendChild(document.createElement('div'))
  place.id = 'svrSummary'
  svrView.tab = SUMMARY
  changed('openSummary')
  const warning = 'Phiếu Tạp chất còn số liệu chưa lưu'
  await vi.waitFor(() => expect(place.textContent).toContain(warning))
  // The export stops at the unsaved readings, before it looks for a table or loads the PDF
  // library, so a toast is all it leaves.
  await exportSummaryPDF('SVR')
  expect([...document.querySelectorAll('.toast')].map((one) => one.textContent).join()).toContain(warning)
  place.remove()
  svrView.tab = 'CB'
  for (const field of ['m0', 'm1', 'm2'] as const) svrGrid.fill('CB', 0, field, '') // what is not saved stays open
  svrView.date = ''
}, 30_000)
