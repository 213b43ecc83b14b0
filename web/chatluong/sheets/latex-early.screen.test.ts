/*
 * Holds back the sample list's load behind a promise, so that a sheet of today can be opened,
 * typed and saved while the list is still empty. The order matters: the spy goes in before the tab
 * opens, the save starts before the promise is released, and the checks wait for both the save and
 * the book. The last checks then show a lot of yesterday stored under its own day and gone from
 * today's sheet.
 */
import { render } from 'lit-html'
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { LATEX_SAMPLES, TESTS_LATEX } from '#records/laboratory'
import type { TestSheet } from '#records/laboratory-sheets'
import { setCurrentUser } from '#utils/current-user'
import { addDays, today } from '#utils/dates'
import { latexSampleList, latexSamples } from '#chatluong/samples/samples'
import { bookFollows, bookThere } from './early-day'
import { open, view } from './latex-tab'
import { beginLots, latexDay, latexGrid, lotsWithoutRow, saveLatexSheet } from './sheet-latex'

test('latex of today is tested before the sample book has come; a lot of another day finds its sheet with the book', async () => {
  const yesterday = addDays(today(), -1)
  const sample = (batchPKN: string, sampleDate: string, more = {}) => ({
    batchPKN,
    sampleDate,
    grade: 'Latex HA',
    chkTSC: true,
    createdAt: new Date(),
    ...more,
  })
  const backend = await withBackend({
    [`${LATEX_SAMPLES}/a`]: sample('LTX-1', today(), { prepDate: today() }),
    [`${LATEX_SAMPLES}/b`]: sample('LTX-2', today()), // prepared on the day it was taken
    [`${LATEX_SAMPLES}/old`]: sample('LTX-0', yesterday, { prepDate: yesterday }),
  })
  setCurrentUser('tester', { role: 'admin' })
  // Taken out before the spy replaces it. If the mock looked `load` up on the list at call time it
  // would find itself and never reach the real one.
  const { load } = latexSampleList
  let come = () => {}
  const late = new Promise<void>((done) => (come = done))
  vi.spyOn(latexSampleList, 'load').mockImplementation(() => late.then(load))

  await open()
  expect([bookFollows('LATEX'), latexSamples.length]).toEqual([true, 0]) // a day is no book
  const missing = lotsWithoutRow('TSC')
  expect(missing.map(({ batchPKN }) => batchPKN)).toEqual(['LTX-1', 'LTX-2'])
  beginLots(missing)
  latexGrid.add('TSC', { lot: 'LTX-0', sampleNo: 1 })
  // Rows 0 and 2 are LTX-1 and LTX-0, and 1,24 out of 2 makes 62. Row 1, LTX-2, stays empty, so
  // its result is expected as undefined.
  for (const at of [0, 2]) {
    latexGrid.fill('TSC', at, 'm1', '2')
    latexGrid.fill('TSC', at, 'k1', '1,24')
  }
  render(view(), document.body)
  expect(document.querySelectorAll('#latexSheetBody tr')).toHaveLength(3)

  const saving = saveLatexSheet()
  come()
  await Promise.all([saving, bookThere('LATEX')])
  const stored = backend.documents.list<TestSheet>(TESTS_LATEX).map(({ data }) => data)
  const lots = stored.flatMap(({ testDate, rows = [] }) =>
    rows.map(({ lot, result }) => `${testDate} ${lot} ${String(result)}`),
  )
  expect(lots.sort()).toEqual([`${yesterday} LTX-0 62`, `${today()} LTX-1 62`, `${today()} LTX-2 undefined`])
  expect(latexDay.sheets.TSC!.rows.map(({ lot }) => lot)).toEqual(['LTX-1', 'LTX-2'])
})
