/*
 * Runs the block rubber day screen against a test backend and checks that typed work survives what
 * others change meanwhile. Each test seeds documents, loads samples and stored sheets, points
 * `svrView` at a day and only then opens the sheet. It then changes documents behind the page's
 * back and waits for `svrDay` to show or save the result. View, day, user and device store are
 * shared by the tests, so those that change the user or the device store put it back at their end.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { LAB_READINGS, SAMPLES, TESTS_SVR } from '#records/laboratory'
import { PUBLISHED_LOTS } from '#records/quality-reports'
import { keepOnDevice } from '#utils/device-store'
import { modules } from '#utils/modules'
import { onChanged } from '#utils/news'
import { loadPublishedLots } from '#chatluong/reports/report-locks'
import { loadSamples, labLots } from '#chatluong/samples/samples'
import { openEquipment } from './sheet-equipment'
import { loadTestsSVR } from './sheets'
import { addSheetRow, svrDay, isPublishedRow, loadSVRIndicatorSheet, saveSVRSheet, svrView } from './svr'

/**
 * The sheet ids below end in this day without its dashes, 20260512; the two must change together.
 */
const testDate = '2026-05-12'
/**
 * A sample that asks for one CB row. It was produced two days before it was prepared, and its
 * results are filed under the day of preparation.
 */
const sample = (batchPKN: string, grade = 'SVR 3L') => ({
  batchPKN,
  grade,
  chkCB: true,
  qtyCB: 1,
  sampleDate: '2026-05-10',
  prepDate: testDate,
  createdAt: new Date(),
  _syncAt: new Date(),
})
const run = (name: string) => ({ lots: ['57'], equipNames: [name] })
/**
 * A stored sheet with one reading of lot 57 and one instrument run for each name: `sheet(11, 'A',
 * 'B')` has two runs.
 */
const sheet = (m0: number, ...names: string[]) => ({
  indicator: 'CB',
  testDate,
  rows: [{ lot: '57', sampleNo: 1, grade: 'SVR 3L', m0 }],
  equipAssignments: names.map(run),
  createdAt: new Date(),
  _syncAt: new Date(),
})

test('what colleagues change shows once the cell is left; instruments that are being chosen stay', async () => {
  const path = `${TESTS_SVR}/svr_CB_20260512`
  const backend = await withBackend({ [`${SAMPLES}/a`]: sample('57'), [path]: sheet(10, 'A') })
  const before = modules.currentUser
  modules.currentUser = { id: 'a', role: 'admin' } as typeof modules.currentUser
  await loadSamples()
  await loadTestsSVR()
  Object.assign(svrView, { tab: 'CB', by: 'prepDate', date: testDate })
  await loadSVRIndicatorSheet()
  // Looked up at each call, because every reading of the day replaces the rows; a list taken once
  // would go on showing the old ones.
  const shown = () => svrDay.sheets.CB!.rows.map(({ lot, grade, m0 }) => [lot, grade, m0])

  const cell = document.body.appendChild(document.createElement('div'))
  cell.id = 'svrSheetBody'
  const input = cell.appendChild(document.createElement('input'))
  input.focus()
  const state = () => svrDay.sheets.CB!
  openEquipment({ kind: 'SVR', indicator: 'CB', state, lots: [], date: testDate, readOnly: false })
  // Focus goes back to the cell after the equipment dialogue has opened, so that the page still
  // counts as being typed in.
  input.focus()
  const known = vi.fn()
  onChanged('sheets', known)
  // In one commit lot 57 gets another grade, lot 58 is new, and the sheet has reading 11 and a
  // second run.
  backend.documents.commit([
    { set: `${SAMPLES}/a`, data: sample('57', 'SVR 5') },
    { set: `${SAMPLES}/b`, data: sample('58') },
    { set: path, data: sheet(11, 'A', 'B') },
  ])
  // Without waiting for the news, the next check would pass merely because nothing had arrived
  // yet.
  await vi.waitFor(() => expect(known).toHaveBeenCalled())
  expect(shown()).toEqual([['57', 'SVR 3L', 10]])

  // Leaving the cell lets the day catch up after a short delay, hence the waiting.
  input.blur()
  await vi.waitFor(() =>
    expect(shown()).toEqual([
      ['57', 'SVR 5', 11],
      ['58', 'SVR 3L', null],
    ]),
  )
  // The dialogue opened with run A alone. Removing A must leave the colleague's B: the removal is
  // merged into the stored A and B, not written over them as an empty list.
  document.querySelector<HTMLButtonElement>('#equipAssignModal [aria-label="Xóa lần 1"]')!.click()
  const done = [...document.querySelectorAll('button')].find(({ textContent }) => textContent?.includes('Xong'))!
  done.click()
  await vi.waitFor(() => expect(svrDay.sheets.CB!.equipAssignments).toEqual([run('B')]))
  // A focused cell left behind would hold back refreshes in the tests that follow.
  cell.remove()
  modules.currentUser = before
})

// The sample is now on the 14th, but its readings arrive in the sheet of the 12th. The page has to
// notice that one more sheet concerns its day, and the blank row added by hand must stay, after
// the rows that were read.
test('readings that waited for the network while their sample got another day show on that day', async () => {
  const moved = '2026-05-14'
  const backend = await withBackend({ [`${SAMPLES}/a`]: { ...sample('57'), prepDate: moved } })
  await loadSamples()
  await loadTestsSVR()
  Object.assign(svrView, { tab: 'CB', by: 'prepDate', date: moved })
  await loadSVRIndicatorSheet()
  const shown = () => svrDay.sheets.CB!.rows.map(({ lot, m0 }) => [lot, m0])
  expect(shown()).toEqual([['57', null]])
  addSheetRow() // for a second test, which he has not begun when a colleague's come
  backend.documents.set(`${TESTS_SVR}/svr_CB_20260512`, sheet(10))
  await vi.waitFor(() =>
    expect(shown()).toEqual([
      ['57', 10],
      ['', null],
    ]),
  )
})

test('what is typed stays with its sample when somebody numbers the day anew', async () => {
  const path = `${TESTS_SVR}/svr_CB_20260512`
  const backend = await withBackend({ [`${SAMPLES}/a`]: sample('57'), [`${SAMPLES}/b`]: sample('58') })
  const before = modules.currentUser
  modules.currentUser = { id: 'tester', role: 'admin' } as typeof modules.currentUser
  await loadSamples()
  await loadTestsSVR()
  Object.assign(svrView, { tab: 'CB', by: 'prepDate', date: testDate })
  await loadSVRIndicatorSheet()
  const rows = () => svrDay.sheets.CB!.rows
  // Set on the row itself, without an input event: what is typed is found by comparing the row
  // with its stored copy.
  rows().find((row) => row.lot === '57')!.m0 = 10
  // The two samples swap numbers: a, which was 57 when 10 was typed, is now 58.
  backend.documents.commit([
    { set: `${SAMPLES}/a`, data: sample('58') },
    { set: `${SAMPLES}/b`, data: sample('57') },
  ])
  // Saving before the sample book knows the swap would not test it.
  await vi.waitFor(() => expect(labLots().get('2026/58')?.id).toBe('a'))
  await saveSVRSheet()
  const stored = (backend.documents.get(path) as { rows: { lot: string; m0?: number }[] }).rows
  // The reading followed sample a to number 58; rows without a reading are left out of the
  // comparison.
  expect(stored.filter(({ m0 }) => m0).map((row) => [row.lot, row.m0])).toEqual([['58', 10]])
  modules.currentUser = before
})

test('readings that wait for the network bear the name of who typed them; a lot that is withdrawn is free on open pages', async () => {
  const path = `${TESTS_SVR}/svr_CB_20260512`
  const published = `${PUBLISHED_LOTS}/2026`
  const backend = await withBackend({
    [`${SAMPLES}/a`]: sample('57'),
    [path]: { ...sheet(10), tester: 'An' },
    [published]: { lots: { 57: { report: '2026-05-10' } } },
  })
  await loadSamples()
  await loadTestsSVR()
  await loadPublishedLots(true) // an earlier file has asked
  Object.assign(svrView, { tab: 'CB', by: 'prepDate', date: testDate })
  await loadSVRIndicatorSheet()
  // The same row object is asked before and after the withdrawal, so the answer must come from the
  // current list and not from the row.
  const [row] = svrDay.sheets.CB!.rows
  await vi.waitFor(() => expect(isPublishedRow(row!)).toBe(true))
  backend.documents.set(published, { lots: {} })
  await vi.waitFor(() => expect(isPublishedRow(row!)).toBe(false))

  // Lan's m1 waits on the device while An's m0 is stored. After the refresh one row shows both, 10
  // and 20, with Lan named as a tester.
  const cells = { m1: { was: [null], now: 20 } }
  const typed = { kind: 'SVR', indicator: 'CB', testDate, id: 'svr_CB_20260512', tester: { id: 'lan', name: 'Lan' } }
  keepOnDevice(LAB_READINGS, [{ ...typed, rows: [{ lot: '57', sampleNo: 1, cells }] }])
  await svrDay.refresh()
  expect(svrDay.sheets.CB!.rows).toMatchObject([{ m0: 10, m1: 20, testers: { lan: 'Lan' } }])
  // Emptied, or these readings would be laid over the sheets of later tests.
  keepOnDevice(LAB_READINGS, undefined)
})
