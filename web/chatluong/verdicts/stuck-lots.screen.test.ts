/*
 * Runs the search for stuck lots and their release against a small backend with five lots that
 * each ask for five results. A new rule lowers the number to three, and the lots differ in
 * results, preparation day and practice data, so each takes another path through the search. The
 * release is then confirmed through the real dialog while one of the chosen samples has been
 * deleted, which checks that one failure doesn't hold up the rest.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { AUDIT_LOG_COLLECTION } from '#records/lab-trash'
import { SAMPLES, TESTS_SVR } from '#records/laboratory'
import { QTY_RULES } from '#records/laboratory-plan'
import { sampleList } from '#chatluong/samples/samples'
import { ruleList } from '#chatluong/sampling/sampling-quantities'
import { sheetLists } from '#chatluong/sheets/sheets'
import { addDays, today } from '#utils/dates'
import { findStuckLots, releaseStuckLots } from './stuck-lots'

const day = addDays(today(), -3)
const lot = (number: number, more = {}) => ({
  batchPKN: String(number),
  batchNM: String(number),
  factory: 'A1',
  grade: 'SVR 5',
  sampleDate: day,
  prepDate: day,
  createdAt: new Date(),
  chkCB: true,
  qtyCB: 5,
  ...more,
})
/**
 * Gives five rows whatever `count` is, the later ones empty: a count of 3 gives 0.02 three times
 * and then null twice.
 */
const results = (number: number, count: number, more = {}) =>
  Array.from({ length: 5 }, (_, at) => ({
    lot: String(number),
    sampleNo: at + 1,
    result: at < count ? 0.02 : null,
    ...more,
  }))

test('a lot that has what the table asks for today is released; its results and the others stay', async () => {
  // Starting today, the rule sets today's number without covering lots sampled three days ago. If
  // it covered them, they would not count as fixable.
  const rule = {
    factory: 'A1',
    grade: 'SVR 5',
    indicator: 'chkCB',
    qty: 3,
    fromDate: today(),
    createdAt: `${day}T01:00`,
  }
  const { documents } = await withBackend({
    [`${SAMPLES}/enough`]: lot(1),
    [`${SAMPLES}/few`]: lot(2),
    [`${SAMPLES}/practice`]: lot(3),
    [`${SAMPLES}/tomorrow`]: lot(4, { prepDate: addDays(today(), 1) }),
    [`${SAMPLES}/gone`]: lot(5),
    [`${TESTS_SVR}/svr_CB_${day.replaceAll('-', '')}`]: {
      indicator: 'CB',
      testDate: day,
      createdAt: new Date(),
      rows: [results(1, 3), results(2, 2), results(3, 3, { generated: true }), results(4, 3), results(5, 3)].flat(),
    },
    [`${QTY_RULES}/lower`]: { ...rule, materialSource: '', fromBatchNM: 0 },
  })
  vi.stubGlobal('currentUser', { id: 'tester', role: 'admin' })
  await Promise.all([sampleList, sheetLists.SVR, ruleList].map((list) => list.load()))
  const numbers = () => {
    const { fixable, others } = findStuckLots()
    return [fixable, others].map((lots) => lots.map(({ sample }) => sample.batchPKN).join(' '))
  }
  // Lots 1 and 5 have the three results now asked for and lot 2 has only two. Lot 3 has practice
  // results and lot 4 is prepared tomorrow, so neither is listed.
  expect(numbers()).toEqual(['1 5', '2'])
  const { fixable } = findStuckLots()
  // The status was worked out with a quantity of 3, yet the sample still says 5: the trial puts
  // the old number back.
  expect(fixable[0]).toMatchObject({ after: 'A', sample: { qtyCB: 5 } })
  expect(await releaseStuckLots(fixable, ' ')).toBe(false)

  // Somebody else has taken one of them out meanwhile.
  documents.update(`${SAMPLES}/gone`, { deletedAt: new Date() })
  // Not awaited yet, because the promise stays open until the button in the dialog is pressed.
  const applied = releaseStuckLots(fixable, 'Bảng mới')
  const yes = await vi.waitFor(() => {
    const button = [...document.querySelectorAll('button')].find(
      ({ textContent }) => textContent?.trim() === 'Áp số mẫu',
    )
    expect(button).toBeDefined()
    return button!
  })
  yes.click()
  expect(await applied).toBe(true)
  expect(documents.get(`${SAMPLES}/enough`)).toMatchObject({
    qtyCB: 3,
    qtyAdjustLog: [{ reason: 'Bảng mới', before: { qtyCB: 5 }, after: { qtyCB: 3 }, tool: 'ra-soat-lo-ket' }],
  })
  expect(documents.get(`${SAMPLES}/gone`)).toMatchObject({ qtyCB: 5 })
  // Arrays must match in length too, so this also proves that nothing was logged for the deleted
  // lot.
  expect(documents.list(AUDIT_LOG_COLLECTION).map(({ data }) => data)).toMatchObject([
    { action: 'sample_qty_adjust', docId: 'enough', reason: 'Bảng mới' },
  ])
  // Lot 1 has left the list, its new quantity being met. Lot 5 is still there because the list
  // loaded earlier doesn't know of the deletion.
  expect(numbers()).toEqual(['5', '2'])
})
