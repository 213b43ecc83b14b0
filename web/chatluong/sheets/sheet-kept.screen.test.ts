/*
 * Plays a page that ends while somebody types in a test sheet: hiding it keeps the typing on the
 * device, and a newly made day reads the stored sheet and takes that typing back.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { SAMPLES, TESTS_SVR } from '#records/laboratory'
import { setCurrentUser } from '#utils/current-user'
import { modules } from '#utils/modules'
import { loadSamples } from '#chatluong/samples/samples'
import { sheetDay } from './sheet-day'

afterEach(() => {
  vi.restoreAllMocks()
  modules.currentUser = null
})

test('what was typed comes back when the page was closed, once', async () => {
  const testDate = '2026-05-12'
  const sheet = `${TESTS_SVR}/svr_CB_20260512`
  const sample = { batchPKN: '57', grade: 'SVR 3L', chkCB: true, sampleDate: testDate, prepDate: testDate }
  const { documents } = await withBackend({
    [`${SAMPLES}/a`]: { ...sample, createdAt: new Date() },
    [sheet]: { indicator: 'CB', testDate, rows: [{ lot: '57', sampleNo: 1, m0: 5 }] },
  })
  setCurrentUser('tester', { role: 'admin' })
  await loadSamples()
  const hidden = vi.spyOn(document, 'hidden', 'get')
  // The listener reads `document.hidden` when the event comes, so the getter must answer first.
  const turn = (away: boolean) => {
    hidden.mockReturnValue(away)
    document.dispatchEvent(new Event('visibilitychange'))
  }
  const open = async () => {
    const day = sheetDay('SVR')
    await day.open('prepDate', testDate)
    return day.sheets.CB!.rows[0]!
  }
  let row = await open()
  const told = () => document.getElementById('toasts')?.textContent?.includes('Đã lấy lại số liệu chưa lưu') ?? false
  row.m1 = 20.1
  turn(true) // as it is closed
  // The store now has 20.1 too, so nothing is left unsaved and no toast may come.
  documents.update(sheet, { rows: [{ lot: '57', sampleNo: 1, m0: 5, m1: 20.1 }] }) // while it was saving
  row = await open()
  expect([row.m1, told()]).toEqual([20.1, false])
  row.m1 = 20.3
  turn(true)
  // 20.3 still differs from the stored 20.1: it returns with the toast.
  expect([await open(), told()]).toMatchObject([{ m0: 5, m1: 20.3 }, true])
  // Taking the typing removed it from the device, so the stored 20.1 shows again.
  expect((await open()).m1).toBe(20.1)
}, 20_000)
