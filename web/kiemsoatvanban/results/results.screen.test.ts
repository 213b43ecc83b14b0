/*
 * Checks the results from stored analysis to screen, workbook and paper. Small analyses are made
 * by one helper and passed either to the pure functions, whose return values are compared, or to
 * displayResults, after which the tab is drawn into a bare element and its text is read. The
 * drawing test works on the shared `page` object and on the document body, so its steps build on
 * each other: the element must exist before the view is shown, and printing comes before the
 * analysis is replaced.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { show } from '#components/screens'
import { page } from '#kiemsoatvanban/page'
import type { Analysis, Finding } from '#records/assessments'
import { sheetsOf } from './core/workbook'
import { timeLeft } from './core/words'
import { displayResults } from './display'
import { exportPDF } from './export'
import { view } from './tab'

// Takes away the elements of the last test, so that the next one can't find their text.
afterEach(() => document.body.replaceChildren())

/**
 * The findings are cast, so a test may give just the members it is about and leave the others
 * undefined.
 */
const analysis = (...items: object[]): Analysis => ({
  overallScore: 60,
  externalScore: null,
  internalScore: 0,
  summary: 'ổn',
  inconsistencies: [],
  items: items as Finding[],
})

// The limits of the wording, counted from 2026-06-01: 30 days are told in days, 31 as about one
// month, 90 as about three months, and 91 not at all.
test.each([
  ['2026-07-01', ' (còn 30 ngày)'],
  ['2026-07-02', ' (còn ~1 tháng)'],
  ['2026-08-30', ' (còn ~3 tháng)'],
  ['2026-08-31', ''],
])('in force until %s%s', (day, expected) => expect(timeLeft(day, '2026-06-01')).toBe(expected))

test('the workbook', () => {
  const [sheet, ...more] = sheetsOf(
    analysis({ source: 'general', status: 'lạ', detail: 'từ 2025-08-04', quote: '2025-08-04' }),
  )
  expect(more).toEqual([])
  // The date in the detail is rewritten, while the one in the quote stays as the document has it.
  // A score of 0 gets its row, but the null external score gets none.
  expect(sheet!.rows.slice(1)).toEqual([
    [1, 'Pháp luật', undefined, undefined, 'lạ', 'từ 04/08/2025', '', '2025-08-04'],
    [],
    ['Điểm tổng thể', 60],
    ['Điểm nội bộ', 0],
    ['Tóm tắt', 'ổn'],
  ])
  const contradiction = { internalDoc: 'A', severity: 'high' as const }
  expect(sheetsOf({ ...analysis(), inconsistencies: [contradiction] })[1]!.rows[1]).toEqual([
    'A',
    undefined,
    undefined,
    'Cao',
    undefined,
  ])
})

// Markup in a detail must come out as visible text, and a quote of one space must not produce its
// heading.
test('findings on the screen and on paper', async () => {
  document.body.innerHTML = '<div id="tab-results"></div>'
  page.extractedText = ''
  page.currentAnalysis = analysis(
    { source: 'general', status: 'lạ', quote: ' ', detail: '<i>x</i>' },
    { status: 'fail' },
  )
  displayResults(page.currentAnalysis)
  show('tab-results', view)
  const text = () => document.body.textContent.replace(/\s+/g, ' ')
  for (const said of ['Kiến thức chung', 'lạ', '📚 Đối chiếu CSDL: <i>x</i>', '❌ Vi phạm'])
    expect(text()).toContain(said)
  expect(text()).not.toContain('📄 Nội dung file upload')
  let printed = ''
  // The text is caught inside the stub, because the footer exists only while printing is under
  // way.
  vi.stubGlobal('print', () => (printed = text()))
  exportPDF()
  vi.unstubAllGlobals()
  expect(printed).toMatch(/Xuất từ Rud Edad Ire Vizi Dur Ev - \d\d\/\d\d\/\d{4} \d\d:\d\d/)
  expect(text()).not.toContain('Xuất từ')
  // This one has no items at all, though the tab reads their length. The new text is polled for,
  // so the test doesn't depend on the drawing being finished when displayResults returns.
  displayResults({ overallScore: 55 } as Analysis) // as older ones were stored
  await expect.poll(text).toContain('Các mục đã kiểm tra (0)')
})
