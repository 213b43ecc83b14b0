/*
 * Checks that whatever refers to a lot by its number or day follows when the lot is renumbered,
 * removed, restored or edited. The first test calls the renumbering on plain lists. The other two
 * seed a test backend, sign in a laboratory user, load the lists and then act through the dialogs
 * or the save function, reading the stored documents back afterwards. User, staff assignments and
 * filter live in modules that the tests share, so they are reset after each one.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { LAB_ASSIGNMENTS, SAMPLES, SAMPLING_TRACKING, TESTS_SVR } from '#records/laboratory'
import { TRASH_COLLECTION, type TrashEntry } from '#records/lab-trash'
import { PUBLISHED_LOTS } from '#records/quality-reports'
import { TEST_CHANGES } from '#records/laboratory-audit'
import type { SvrSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import '#utils/documents/change-stamps'
import { checksFor } from '#chatluong/samples/core/batch'
import { renumberLots } from '#chatluong/samples/core/renumbering'
import { refill, staffAssignments } from '#chatluong/frame/page'
import { collectGradeRows, saveSample } from './sample-entry'
import { loadSamples, sampleList, samples } from './samples'
import { loadSampTracking } from '#chatluong/sampling/sampling-plan'
import { loadTestsSVR } from '#chatluong/sheets/sheets'
import { restoreFromTrash } from '#chatluong/trash/trash'
import { setCurrentUser } from '#utils/current-user'
import { modules } from '#utils/modules'
import { openRecodePKN } from './sample-recode'
import { deleteAllSamplesByDate, restoreSample } from './sample-removal'
import { sampleFilter } from './sample-state'

/**
 * Lot 105 becomes factory number 5 and P.KN 105, with an id made of day and number. Two lots with
 * the same day and number therefore need an id of their own in `more`, which is spread last and
 * wins.
 */
const lot = (number: number, prepDate = '2026-03-07', more: Partial<SvrSample> = {}): SvrSample => ({
  id: `${prepDate}-${number}`,
  factory: 'A1',
  grade: 'SVR 3L',
  batchNM: String(number - 100),
  batchPKN: String(number),
  sampleDate: prepDate,
  prepDate,
  ...more,
})

// These values outlive a test; a user or a chosen day left behind would reach the next one.
afterEach(() => {
  modules.currentUser = null
  refill(staffAssignments, [])
  sampleFilter.prepDate = ''
})

test('the year moves along by what the list grows or shrinks, and no number is given twice', () => {
  const list = Array.from({ length: 10 }, (_, at) => lot(105 + at))
  const later = [lot(116, '2026-03-08'), lot(115, '2026-03-08', { deletedAt: 'x' })]
  const book = [...list, ...later, lot(300, '2025-03-08')]
  // Sums up a renumbering as the shift of the later lots, the first and last new number, the later
  // lots that move, and the problem if there is one.
  const moves = (start: number, chosen = list, all = book) => {
    const { delta, lots, later: behind, problem } = renumberLots(chosen, all, start)
    return [delta, lots[0]!.to, lots.at(-1)!.to, behind.map(({ from, to }) => `${from}→${to}`).join(), problem]
  }
  // Ten lots from 105 end at 114 as before, so nothing behind them moves.
  expect(moves(105)).toEqual([0, '105', '114', '', ''])
  // Ten lots from 101 end at 110 instead of 114, a shift of −4 that the later lots take over. Lot
  // 115 moves although it is deleted; lot 300 belongs to the year before and stays.
  expect(moves(101)).toEqual([-4, '101', '110', '115→111,116→112', ''])
  // Two lots without a number lengthen the list to twelve, 105 to 116. The end moves from 114 to
  // 116, so those behind go up by 2.
  const unnumbered = [lot(1, undefined, { id: 'a', batchPKN: '' }), lot(2, undefined, { id: 'b', batchPKN: '' })]
  expect(moves(105, [...list, ...unnumbered])).toEqual([2, '105', '116', '115→117,116→118', ''])
  // Lot 102 was prepared earlier in the same year. It is not pushed along, so its number collides
  // with the new range of 101 to 110.
  expect(moves(101, list, [...book, lot(102, '2026-03-01')])[4]).toContain('102 đã có trong năm 2026')
  // Choosing lots of two years at once is refused, and the message names both years.
  expect(moves(1, book)[4]).toContain('2025, 2026')
})

test('results, instruments and history follow a lot to its new number; a day goes into the trash and comes back', async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  const day = '2026-03-07'
  const createdAt = new Date()
  // Number 106 occurs in 2026 and in 2025. The last entry is there to show that the earlier year
  // is left alone.
  const all = [lot(105), lot(106), lot(107, '2026-03-08'), lot(106, '2025-03-07')]
  // Each result is the lot's old number. After the renumbering `106:105` thus reads: lot 106 now
  // carries what was measured as lot 105.
  const sheet = (testDate: string, ...lots: string[]): Omit<TestSheet, 'id'> => ({
    indicator: 'CB',
    testDate,
    rows: lots.map((number) => ({ lot: number, sampleNo: 1, result: Number(number) })),
    equipAssignments: [{ lots, equipNames: ['Cân 01'] }],
    createdAt,
  })
  const path = (date: string) => `${TESTS_SVR}/svr_CB_${date.replaceAll('-', '')}`
  // The note is the place in `all`, by which a record can be recognised after its id and lot have
  // changed.
  const history = (nth: number) => {
    const { factory, grade, batchPKN: lotPKN, sampleDate } = all[nth]!
    return { factory, grade, lotPKN, date: sampleDate, sampleDate, result: 'A', note: String(nth), createdAt }
  }
  const backend = await withBackend(
    {
      'appPermissions/chatluong_department_access': { allowAll: false, departments: ['lab'] },
      [`${LAB_ASSIGNMENTS}/a`]: { userId: 'lan', permissions: { canDelete: true } },
      ...Object.fromEntries(all.map(({ id, ...sample }) => [`${SAMPLES}/${id}`, { ...sample, createdAt }])),
      [path(day)]: sheet(day, '105', '106'),
      [path('2026-03-08')]: sheet('2026-03-08', '107'),
      [path('2025-03-07')]: sheet('2025-03-07', '106'),
      [`${SAMPLING_TRACKING}/auto_A1_SVR_3L_none_105`]: history(0),
      [`${SAMPLING_TRACKING}/auto_A1_SVR_3L_none_2026_106`]: history(1),
      [`${SAMPLING_TRACKING}/auto_A1_SVR_3L_none_106`]: history(3),
      [`${TEST_CHANGES}/first`]: { lot: '105', testDate: day },
      [`${TEST_CHANGES}/second`]: { lot: '106', testDate: day },
      [`${TEST_CHANGES}/year-before`]: { lot: '106', testDate: '2025-03-07' },
    },
    { as: { uid: 'lan', role: 'user', department: 'lab' } },
  )
  await backend.settled()
  setCurrentUser('lan', { hoTen: 'Lan', role: 'user' })
  refill(staffAssignments, [{ id: 'a', userId: 'lan', permissions: { canDelete: true } }])
  await Promise.all([loadSamples(), loadTestsSVR(), loadSampTracking()])
  // Gives the rows as `lot:result` and the lots of the first instrument assignment, as both name
  // lots and both have to follow. A sheet that does not exist gives an empty text.
  const rows = (date: string) => {
    const { rows: own = [], equipAssignments } = (backend.documents.get(path(date)) ?? {}) as unknown as TestSheet
    return [own.map(({ lot: number, result }) => `${number}:${result}`).join(), equipAssignments?.[0]?.lots?.join()]
  }
  const tracked = () =>
    backend.documents
      .list<{ lotPKN: string; note: string }>(SAMPLING_TRACKING)
      .map(({ id, data }) => `${id.replace('auto_A1_SVR_3L_none_', '')} ${data.lotPKN} ${data.note}`)
      .sort()

  // The chosen day decides which lots are renumbered: 105 and 106 of 7 March.
  Object.assign(sampleFilter, { prepDate: day, sampleDate: '', status: '', search: '' })
  openRecodePKN()
  const start = document.querySelector<HTMLInputElement>('#recodeStart')!
  expect(start.value).toBe('105')
  // Starting at 106 turns 105 and 106 into 106 and 107. That takes the number of lot 107 of the
  // next day, which moves on to 108 and is the one lot that the dialog announces.
  start.value = '106'
  start.dispatchEvent(new Event('input', { bubbles: true }))
  await vi.waitFor(() => expect(document.getElementById('recodeModal')!.textContent).toContain('Dồn 1 lô phía sau'))
  document.querySelector<HTMLElement>('#recodeModal .btn-primary')!.click()
  // The dialog disappears when the work is done, so the stored documents are read only after that.
  await vi.waitFor(() => expect(document.getElementById('recodeModal')).toBeNull(), 10_000)
  expect(rows(day)).toEqual(['106:105,107:106', '106,107'])
  expect(rows('2026-03-08')).toEqual(['108:107', '108'])
  expect(rows('2025-03-07')).toEqual(['106:106', '106'])
  // The record that had no year in its id gets one with its new number. Without the year it would
  // land on `106`, the id that the record of 2025 holds.
  expect(tracked()).toEqual(['106 106 3', '2026_106 106 0', '2026_107 107 1'])
  // The log of changes is matched by lot and test day: the entry for 106 in 2025 keeps its number
  // while that of 2026 becomes 107.
  const corrected = ['first', 'second', 'year-before'].map((id) => backend.documents.get(`${TEST_CHANGES}/${id}`)!.lot)
  expect(corrected).toEqual(['106', '107', '106'])
  expect(samples.map((one) => String(one.batchPKN)).sort()).toEqual(['106', '106', '107', '108'])

  // The deletion is started without awaiting it, because it waits for an answer in the dialog;
  // awaiting it first would hang. The text is read from the element kept in `asked`, so it does
  // not matter if the dialog is gone by then.
  const remove = async (kept: object, answer: string) => {
    backend.documents.set(`${PUBLISHED_LOTS}/2026`, { lots: kept })
    const deleting = deleteAllSamplesByDate()
    await vi.waitFor(() => expect(document.querySelector('[role=alertdialog]')).toBeTruthy())
    const asked = document.querySelector('[role=alertdialog]')!
    asked.querySelector<HTMLElement>(answer)!.click()
    await deleting
    return asked.textContent
  }
  // Lot 107 stands among the published lots, so of the day's two lots one may be deleted and one
  // is kept. The answer is the secondary button, and both lots are still there for the next round.
  expect(await remove({ 107: { report: day } }, '.btn-outline-secondary')).toMatch(
    /Xóa 1 mẫu.*Giữ lại 1 mẫu.*P.KN 107/s,
  )
  await remove({}, '.btn-danger')
  // With nothing published both lots of the day go. Left are 106 of 2025 and 108 of 8 March.
  expect(samples.map((one) => String(one.batchPKN)).sort()).toEqual(['106', '108'])
  expect(rows(day)[0]).toBe('')
  expect(tracked()).toEqual(['106 106 3'])
  const trash = backend.documents.list<TrashEntry>(TRASH_COLLECTION)
  expect(trash).toHaveLength(5)
  await restoreFromTrash(trash.find(({ data }) => data.originalCollection === TESTS_SVR)!.id)
  // The rows come back under the new numbers, with the results that they had when they were
  // deleted.
  expect(rows(day)[0]).toBe('106:105,107:106')

  // A hidden sample does not come back beside the one that was taken in its stead, whoever asks.
  const [hidden] = samples
  hidden!.deletedAt = '2026-03-09T01:00:00Z'
  const { id: _id, ...fields } = hidden!
  backend.documents.set(`${SAMPLES}/${hidden!.id}`, fields)
  // Differs from the hidden sample in its P.KN number and in not being deleted. The other fields
  // are the same, which is enough for it to count as the replacement.
  backend.documents.set(`${SAMPLES}/second`, { ...fields, batchPKN: '110', deletedAt: null })
  await restoreSample(hidden!.id)
  expect(backend.documents.get(`${SAMPLES}/${hidden!.id}`)!.deletedAt).toBeTruthy()

  // What the server refuses stays as it was.
  vi.spyOn(console, 'error').mockReturnValue()
  // The mark is set on the local sample only and its document is removed, so the server has
  // nothing to restore. The sample in the list must then keep its mark and not look restored.
  hidden!.deletedAt = 'x'
  backend.documents.delete(`${SAMPLES}/${hidden!.id}`)
  await restoreSample(hidden!.id)
  expect(hidden!.deletedAt).toBe('x')
}, 30_000)

test('a sample that gets another day, or year, takes its results along, also where a colleague measured them', async () => {
  const day = '2026-01-04'
  // The result fits the weights: (20.002 − 20) / 10 × 100 = 0.02.
  const row = { lot: '4', sampleNo: 1, m0: 10, m1: 20, m2: 20.002, result: 0.02, testers: { an: 'An' } }
  // Shares the sheet with lot 4 but not its sample, so it has to stay behind when that lot moves
  // to another day.
  const other = { ...row, lot: '5' }
  const sheet = (testDate: string, ...rows: object[]) => ({ indicator: 'CB', testDate, rows, createdAt: new Date() })
  const sample = (number: number, sampleDate: string) => {
    const { id, ...more } = lot(number, sampleDate, { chkCB: true, qtyCB: 4, prepDate: day })
    return { ...more, batchNM: id, createdAt: new Date() }
  }
  const backend = await withBackend(
    {
      'appPermissions/chatluong_department_access': { allowAll: false, departments: ['lab'] },
      [`${LAB_ASSIGNMENTS}/a`]: { userId: 'lan', permissions: {} },
      [`${SAMPLES}/a`]: { ...sample(4, '2026-01-02'), batchNM: '1' },
      [`${SAMPLES}/b`]: { ...sample(4, '2025-01-03'), batchNM: '2', prepDate: '2025-01-03' },
      [`${TESTS_SVR}/svr_CB_20260104`]: sheet(day, row, other),
      [`${SAMPLING_TRACKING}/auto_A1_SVR_3L_none_2026_4`]: {
        factory: 'A1',
        grade: 'SVR 3L',
        lotPKN: '4',
        result: 'NA',
        createdBy: '_auto',
        date: day,
        sampleDate: '2026-01-02',
      },
      [`${TESTS_SVR}/svr_CB_20260105`]: sheet('2026-01-05', { lot: '4', sampleNo: 1, grade: 'SVR 3L' }),
    },
    { as: { uid: 'lan', role: 'user', department: 'lab' } },
  )
  await backend.settled()
  setCurrentUser('lan', { hoTen: 'Lan', role: 'user' })
  refill(staffAssignments, [{ id: 'a', userId: 'lan', permissions: {} }])
  // What was still being read when the accounts were made anew is refused, also to who asks in that moment.
  await expect.poll(() => loadSamples().then(() => sampleList.problem)).toBe('')
  // Looks the sample up at each call, so every save starts from what the one before has left. An
  // empty `to` means a single lot.
  const save = (prepDate: string, sampleDate: string) => {
    const common = { factory: 'A1', prepDate, sampleDate, liquidDate6: '', liquidDate9: '', preparer: 'Lan' }
    const empty = { materialSource: '', baleTypeId: '', wrapTypeId: '', palletTypeId: '' }
    const rows = collectGradeRows([{ idx: 1, grade: 'SVR 3L', from: '1', to: '', ...empty }])
    return saveSample(sampleList.byId('a')!, { common, rows, boxes: checksFor(['SVR 3L'], sampleDate) })
  }
  const rowsOf = (date: string) => (backend.documents.get(`${TESTS_SVR}/svr_CB_${date}`) as TestSheet).rows
  await save('2026-01-05', '2026-01-02')
  // The sheet of 5 January already had a row for lot 4 without a result. The measured row takes
  // its place, so the lot does not stand there twice.
  expect([rowsOf('20260104'), rowsOf('20260105')]).toEqual([[other], [row]])
  // Made on the last day of the old year, where another lot has its number.
  await save('2026-01-05', '2025-12-31')
  // In 2025 number 4 belongs to sample `b`, so this one gets 5, and its row on the sheet of 5
  // January is renamed with it.
  expect(backend.documents.get(`${SAMPLES}/a`)).toMatchObject({ sampleDate: '2025-12-31', batchPKN: '5' })
  expect(rowsOf('20260105')).toEqual([{ ...row, lot: '5' }])
  // Polled, because the automatic record may disappear only after the save has returned.
  await vi.waitFor(() => expect(backend.documents.list(SAMPLING_TRACKING), 'one lot failed once').toEqual([]))
  // No: after midnight, and its sample was prepared a day later.
  await save('2026-01-06', '2026-01-01')
  // Back in 2026 the number starts again at 1, as `b` counts for 2025 only. The row changes both
  // its lot and its sheet, since the day of preparation moved too.
  expect(backend.documents.get(`${SAMPLES}/a`)).toMatchObject({ sampleDate: '2026-01-01', batchPKN: '1' })
  expect(rowsOf('20260106')).toEqual([{ ...row, lot: '1' }])
  // Typed without a network on a day that the sample had before.
  backend.documents.set(`${TESTS_SVR}/svr_TRO_20260103`, {
    ...sheet('2026-01-03', { ...row, lot: '1' }),
    indicator: 'TRO',
  })
  // The sheet was put straight into the backend, so the list is read again before the next save.
  await loadTestsSVR()
  await save('2026-01-06', '2026-01-05')
  // Nothing was stored for this indicator on 6 January before. The row arrives there although this
  // save leaves the day of preparation unchanged.
  expect(backend.documents.get(`${TESTS_SVR}/svr_TRO_20260106`)).toMatchObject({ rows: [{ lot: '1' }] })
})
