/*
 * Follows a reading that comes too late: somebody else has stored another value for the same
 * sample, and the lot has been published. The function open stores one sheet with empty rows for
 * lots 57 and 58, shows the notice and returns helpers that type, read the backend and change it
 * behind the page. Lot 58 is there to prove that the refusal of 57 does not hold it back. One test
 * goes through the readings waiting on the device, the other through a save on the open page. Both
 * must end with the stored value in the sheet and the typed one in the notice.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { cutNetwork, withBackend } from '#backend/testing'
import { redraw, show } from '#components/screens'
import { SAMPLES, TESTS_SVR } from '#records/laboratory'
import type { TestSheet } from '#records/laboratory-sheets'
import { PUBLISHED_LOTS } from '#records/quality-reports'
import { lockPublishedRows } from '#chatluong/reports/report-locks'
import { loadSamples } from '#chatluong/samples/samples'
import { refusedChanges, sendSheets, waitingChanges } from './sheet-sending'
import { keepOnDevice } from '#utils/device-store'
import { modules } from '#utils/modules'
import { refusedNotice } from './sheet-refused'
import { svrDay, svrGrid, isPublishedRow, loadSVRIndicatorSheet, saveSVRSheet, svrView } from './svr'

const testDate = '2026-05-12'
const path = `${TESTS_SVR}/svr_CB_20260512`
const before = modules.currentUser

// The waiting readings, the view and the user outlive a test. The backend is emptied before the
// locks are read again, so that lot 57 does not stay locked.
afterEach(async () => {
  document.getElementById('notice')?.remove()
  keepOnDevice('qualityTests__waiting', undefined)
  Object.assign(svrView, { tab: 'CB', by: 'prepDate', date: '' })
  modules.currentUser = before
  await withBackend({})
  await lockPublishedRows(true)
})

const lot = (batchPKN: string) => ({
  batchPKN,
  grade: 'SVR 3L',
  chkCB: true,
  qtyCB: 1,
  sampleDate: '2026-05-10',
  prepDate: testDate,
  createdAt: new Date(),
})
/**
 * The result fits the readings: (20.001 - 20) / 9.9 * 100 is about 0.0101.
 */
const theirs = { lot: '57', sampleNo: 1, grade: 'SVR 3L', m0: 9.9, m1: 20, m2: 20.001, result: 0.0101 }
const publish = { lots: { 57: { report: '2026-05-10' } } }

async function open() {
  const empty = { lot: '57', sampleNo: 1, grade: 'SVR 3L' }
  const backend = await withBackend({
    [`${SAMPLES}/a`]: lot('57'),
    [`${SAMPLES}/b`]: lot('58'),
    [path]: { indicator: 'CB', testDate, rows: [empty, { ...empty, lot: '58' }], createdAt: new Date() },
  })
  modules.currentUser = { id: 'tester', role: 'admin' } as typeof before
  await lockPublishedRows(true)
  await loadSamples()
  Object.assign(svrView, { tab: 'CB', by: 'prepDate', date: testDate })
  await loadSVRIndicatorSheet()
  const place = document.body.appendChild(document.createElement('div'))
  place.id = 'notice'
  show('notice', () => refusedNotice('SVR'))
  // Looks the row up at each call, since a refresh may have put other row objects into the sheet.
  const rowOf = (number: string) => svrDay.sheets.CB!.rows.find((row) => row.lot === number)!
  const type = (number: string, text: string) =>
    svrGrid.fill('CB', svrDay.sheets.CB!.rows.indexOf(rowOf(number)), 'm0', text)
  const stored = () => (backend.documents.get(path) as TestSheet).rows!
  /** Another tester fills in the same sample, and the lot is published. */
  const meanwhile = () => {
    // The update replaces the whole list of rows, so the stored row of lot 58 has to be passed
    // along or it would be gone.
    backend.documents.update(path, { rows: [theirs, stored()[1]!] })
    backend.documents.commit([{ set: `${PUBLISHED_LOTS}/2026`, data: publish }])
  }
  const notice = async () => {
    // The notice reads the refused readings when it is drawn, so it is drawn again before its text
    // is awaited.
    redraw()
    await vi.waitFor(() => expect(place.textContent).toContain('Có số liệu bạn nhập chưa vào phiếu'))
    return place.textContent!.replace(/\s+/g, ' ')
  }
  return { rowOf, type, stored, meanwhile, notice, place }
}
const both = 'm₀ mẫu (g): bạn nhập 10, phiếu đang có 9,9'

test('typed without a network, while somebody else stored another value and the lot was published', async () => {
  const { rowOf, type, stored, meanwhile, notice, place } = await open()
  type('57', '10')
  type('58', '11')
  cutNetwork()
  await saveSVRSheet()
  // Two lots were typed but one change waits, because the cells of one sheet are joined.
  expect([rowOf('57').m0, waitingChanges('SVR').length]).toEqual([10, 1])
  meanwhile()
  const cell = place.parentElement!.appendChild(document.createElement('div')) // the tester goes on typing
  cell.id = 'svrSheetBody'
  cell.appendChild(document.createElement('input')).focus()
  // Takes the stubs and mocks away, which brings the network back.
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  // A sending that does not get through leaves its change waiting, so it is tried again until
  // nothing waits.
  await vi.waitFor(async () => {
    await sendSheets()
    expect(waitingChanges('SVR')).toHaveLength(0)
  }, 15_000)

  expect(stored()).toMatchObject([
    { lot: '57', m0: 9.9 },
    { lot: '58', m0: 11 },
  ])
  await vi.waitFor(() => expect([rowOf('57').m0, isPublishedRow(rowOf('57'))]).toEqual([9.9, true]))
  expect(await notice()).toContain(both)
  cell.remove()
  // For a clash this is the first button in the notice. It drops the typed reading and leaves the
  // sheet as it is.
  place.querySelector('button')!.click() // "Giữ số trong phiếu"
  expect(refusedChanges('SVR')).toHaveLength(0)
  expect(rowOf('57').m0).toBe(9.9)
}, 30_000)

test('typed on the open page while the lot was published: the locked row shows what is stored', async () => {
  const { rowOf, type, stored, meanwhile, notice } = await open()
  type('57', '10')
  type('58', '11')
  meanwhile()
  await saveSVRSheet()
  // A save stores all its rows or none, so the refusal of lot 57 can keep 58 out too. The second
  // save then carries 58 alone.
  if (stored()[1]!.m0 !== 11) await saveSVRSheet()
  expect(stored()).toMatchObject([{ m0: 9.9 }, { m0: 11 }])
  // Zero unsaved cells means that the typed 10 no longer counts as waiting in the grid; it lives
  // on only in the notice.
  await vi.waitFor(() => expect([rowOf('57').m0, rowOf('58').m0, svrDay.unsaved('CB')]).toEqual([9.9, 11, 0]))
  expect(await notice()).toContain(both)
}, 30_000)
