/*
 * Runs the page's loader and the server's function against one simulated database and compares
 * their reports. It then changes a lot, to see that a stored day is dropped and the page reckons
 * for itself. The steps build on each other: the stored days exist only after the server was
 * called, and the cached report must be dropped before the corrected lot can show.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { BALANCE_FORM } from '#records/balance-days'
import { db, doc, setDoc } from '#utils/db'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import { reckonAnew, loadStoredBalance, balance, renderCanDoi } from './balance'

afterEach(() => {
  publish({ currentFactory: undefined })
  Object.assign(balance, { from: '', to: '', report: undefined })
})

test('server and page reckon the same; what changes a day takes it from those that are kept', async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  const tank = { date: '2026-03-01', factory: 'A1', code: 'H1/1-01/03/26', tankNo: 1, inputDryKg: 1000 }
  const { documents } = await withBackend({
    'eudrBlending/t1': tank,
    'eudrBlending/t2': { ...tank, date: '2026-03-03', tankNo: 2, code: 'H2', factory: undefined },
    'productionBatches/b1': { date: new Date('2026-03-01'), factory: 'A1', sourceTankId: 't1', soBanhThucTe: 28 },
    'eudrFinishedLots/l1': { factory: 'A1', hoBanh: { b1: 20 }, baleWeight: 35, totalBales: 20 },
  })
  publish({ currentFactory: 'A1' })
  Object.assign(balance, { from: '2026-03-01', to: '2026-03-03' })
  await renderCanDoi()
  // Kept for comparison: this report was reckoned on the page, hence no time. Its 700 kg are 20
  // bales of 35 kg from the lot, not the 28 that the shift counted.
  const here = balance.report!
  expect([here.at, here.rows.map(({ tp, tpSrc }) => [tp, tpSrc])]).toEqual([
    undefined,
    [
      [700, 'lô'],
      [0, ''],
    ],
  ])

  await reckonAnew()
  expect(balance.report).toMatchObject({ at: expect.any(Date), nXe: here.nXe })
  expect(balance.report!.rows).toEqual(here.rows)

  // Now 28 bales of 35 kg, 980 of the 1000 kg. Only the day of that tank is dropped.
  await setDoc(doc(db, 'eudrFinishedLots/l1'), { hoBanh: { b1: 28 } }, { merge: true })
  expect(documents.get('sanxuat_candoi_daily/A1_2026-03-01')).toBeNull()
  expect(documents.get('sanxuat_candoi_daily/A1_2026-03-03')).toMatchObject({ cdVer: BALANCE_FORM })
  expect(await loadStoredBalance('A1', '2026-03-01', '2026-03-03')).toBeNull()
  expect(await loadStoredBalance('A1', '2026-03-02', '2026-03-03')).toMatchObject({ meta: { days: 2 } })
  changed('countedBales', []) // who corrects them here looks at the balance next
  await renderCanDoi()
  expect(balance.report!.rows[0]).toMatchObject({ tp: 980, diff: -20 })
  await renderCanDoi(true)
  expect(balance.report!.rows[0]).toMatchObject({ tp: 980, diff: -20 })
  // The page may read the stored days but not write them.
  await expect(setDoc(doc(db, 'sanxuat_candoi_daily/A1_2026-03-01'), { cdVer: BALANCE_FORM })).rejects.toThrow()
})
