/*
 * Checks the kept days of the balance from the outside: records go into a backend, days are
 * reckoned directly or by the nightly job, and the rows are read back. The cases cover a change in
 * the middle of a reckoning, the weight of bales and days kept in an older form.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { BALANCE_FORM, type BalanceDay } from '#records/balance-days'
import { addDays, today } from '#utils/dates'
import { keepBalanceDays } from './material-balance'

test('what changes while a day is reckoned counts', async () => {
  const tank = { date: '2026-03-01', factory: 'A1', code: 'H1/1-01/03/26', tankNo: 1, inputDryKg: 1000 }
  const backend = await withBackend({ 'eudrBlending/t1': tank, 'eudrBlending/t2': { ...tank, date: '2026-03-02' } })
  // Not awaited yet, so the update below falls into the reckoning. It marks 1 March as old, and
  // that day is reckoned again with 1500, while 2 March keeps its 1000.
  const kept = keepBalanceDays(backend, 'A1', '2026-03-01', '2026-03-02')
  backend.documents.update('eudrBlending/t1', { inputDryKg: 1500 })
  await kept
  const days = backend.documents.list<BalanceDay>('sanxuat_candoi_daily')
  expect(days.map(({ data }) => data.rows?.map(({ nl }) => nl))).toEqual([[1500], [1000]])
})

// 40 bales of 20 kg make 800; by the active type they would be 1400. They were pressed on 2 March
// but count for the tank's day, 1 March.
test('bales of a type that is not used any more weigh what they weighed', async () => {
  const backend = await withBackend({
    'baleTypes/now': { name: 'Bành 35', baleWeight: 35, status: 'active' },
    'baleTypes/then': { name: 'Bành 20', baleWeight: 20, status: 'inactive' },
    'eudrBlending/t1': { date: '2026-03-01', factory: 'A1', code: 'H1/1-01/03/26', tankNo: 1, inputDryKg: 1000 },
    'productionBatches/b': {
      batchNo: 'H01/01_01/03/26',
      date: '2026-03-01',
      factory: 'A1',
      sourceTankId: 't1',
      baleTypeId: 'then',
      soBanhByCa: { '2026-03-02|SX-1': 40 },
    },
  })
  await keepBalanceDays(backend, 'A1', '2026-03-01', '2026-03-01')
  const [day] = backend.documents.list<BalanceDay>('sanxuat_candoi_daily')
  expect(day!.data.rows![0]).toMatchObject({ nl: 1000, tp: 800 })
})

// The stored 590 can only give way to the lot's 980 if the job goes by cdVer, as a record for that
// day exists.
test('days that were kept by an earlier reckoning are reckoned anew at night', async () => {
  const date = addDays(today(), -3)
  const path = `sanxuat_candoi_daily/A1_${date}`
  const { documents, runJob } = await withBackend({
    'eudrBlending/t1': { date, factory: 'A1', code: 'H1', tankNo: 1, inputDryKg: 1000 },
    'eudrFinishedLots/l': { blendingRefs: ['t1'], totalBales: 28, totalWeight: 980 },
    [path]: {
      cdVer: BALANCE_FORM - 1,
      factory: 'A1',
      date,
      rows: [{ id: 't1', label: 'H1', date, nl: 1000, tp: 590 }],
    },
  })
  await runJob('material balance')
  expect(documents.get<BalanceDay>(path)!.rows![0]).toMatchObject({ tp: 980 })
})
