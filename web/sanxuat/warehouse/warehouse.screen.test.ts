/*
 * Runs the warehouse screen against a test back end, from reading the records to filling in the
 * form and checking what was stored. The first test is one long course: each step builds on the
 * stock and the vouchers left by the step before, so their order matters. It covers the sum of the
 * stock, a refused quantity, an issue, an edit that meets somebody else's correction, and a
 * voucher for a run of lots. The second test checks the question asked when a receipt is turned
 * into an issue. Both set the factory and the user in the shared modules, which are put back at
 * the end.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { forget } from '#components/page/drawing'
import { drawNow, show } from '#components/screens'
import type { WarehouseVoucher } from '#records/warehouse-vouchers'
import '#sanxuat/page'
import { TabWarehouse, view } from './warehouse-tab'
import { dayOf, today } from '#utils/dates'
import { modules, publish } from '#utils/modules'

const before = { currentFactory: modules.currentFactory, currentUser: modules.currentUser }
afterAll(() => {
  forget('kho')
  publish(before)
})

test('the stock counts every voucher of the factory, also one that was just typed', async () => {
  const voucher = { code: 'PK', type: 'in', product: 'SVR3L', quantity: 100, date: new Date('2026-01-05') }
  const older = Array.from({ length: 120 }, (_, at) => [`warehouseItems/${at}`, { ...voucher, factory: 'A1' }])
  const { documents } = await withBackend({
    ...Object.fromEntries(older),
    'warehouseItems/all': voucher,
    'warehouseItems/other': { ...voucher, factory: 'A3' },
    'eudrFinishedLots/lot': { factory: 'A1', product: 'SVR3L', weightKg: 1900 },
    'eudrFinishedLots/gone': { factory: 'A1', product: 'SVR3L', weightKg: 5000, deletedAt: new Date() },
  })
  publish({ currentFactory: 'A1', currentUser: { id: 'tester', role: 'admin' } })
  document.body.innerHTML = '<div id="kho"></div>'
  show('kho', view)
  await TabWarehouse.loadWarehouse()
  // Draws at once before reading the text, so that an expectation does not depend on a redraw
  // still pending.
  const shown = (selector: string) => {
    drawNow()
    return document.querySelector(selector)?.textContent.trim()
  }
  // 120 vouchers of 100 kg, the one without a factory and the lot of 1900 kg make 14,000 kg. The
  // voucher of A3 and the deleted lot are left out.
  expect(shown('#totalInventory')).toBe('14,0')

  TabWarehouse.openWarehouseModal()
  drawNow()
  const field = (id: string) => document.getElementById(id) as HTMLInputElement
  field('warehouseProduct').value = 'SVR3L'
  field('warehouseQuantity').value = '0'
  await TabWarehouse.saveWarehouse()
  // Still 120 + 2 records: a quantity of 0 was not accepted. The form stays open, and the next
  // lines fill it in further.
  expect(documents.list('warehouseItems')).toHaveLength(122)
  drawNow()
  field('warehouseProduct').value = 'SVR3L'
  // Vietnamese notation for 1012.5. The stock falls from 14,000 to 12,987.5 kg, shown as 13,0
  // tonnes.
  field('warehouseQuantity').value = '1.012,5'
  field('warehouseType').value = 'out'
  await TabWarehouse.saveWarehouse()
  // Saving does not wait for the reload it starts, so the new total has to be waited for.
  await vi.waitFor(() => expect(shown('#totalInventory')).toBe('13,0'))
  const [saved] = TabWarehouse.getItems()
  const stored = documents.get<WarehouseVoucher>(`warehouseItems/${saved!.id}`)!
  expect(stored).toMatchObject({ type: 'out', quantity: 1012.5, factory: 'A1', createdBy: 'tester' })
  expect(dayOf(stored.date)).toBe(today())

  TabWarehouse.editWarehouse(saved!.id)
  drawNow()
  // The open form still shows 1012.5. As the quantity is not touched there, it is not sent, and
  // the 900 must survive the save.
  documents.update(`warehouseItems/${saved!.id}`, { quantity: 900 }) // by somebody else
  field('warehouseProduct').value = 'SVR3L'
  field('warehouseType').value = 'out'
  field('warehouseNotes').value = 'Kho 2'
  await TabWarehouse.saveWarehouse()
  expect(documents.get(`warehouseItems/${saved!.id}`)).toMatchObject({ quantity: 900, notes: 'Kho 2', type: 'out' })

  // Lots that were bought in together
  const run = {
    factory: 'A1',
    product: 'SVR3L',
    code: '20–23K',
    isRange: true,
    productionDate: '2026-01-05',
    year: 2026,
  }
  documents.set('eudrFinishedLots/run', { ...run, totalWeight: 20_000 })
  await TabWarehouse.loadWarehouse()
  TabWarehouse.openWarehouseModal()
  drawNow()
  field('warehouseProduct').value = 'SVR3L'
  field('warehouseType').value = 'out'
  // Typed with a plain hyphen and a small k, while the lot's code has a longer dash and a capital.
  // The voucher must still find the lot by its id.
  field('warehouseBatchNo').value = '20-23k'
  field('warehouseQuantity').value = '500'
  await TabWarehouse.saveWarehouse()
  const vouchers = documents.list<WarehouseVoucher>('warehouseItems').map(({ data }) => data)
  expect(vouchers.filter(({ lotId }) => lotId)).toMatchObject([{ lotId: 'run', batchNo: '20-23K', quantity: 500 }])
})

test('goods typed as received that had gone out are asked about when the stock never had them', async () => {
  const voucher = { code: 'PK', type: 'in', product: 'SVR3L', quantity: 1000, date: new Date('2026-01-05') }
  const { documents } = await withBackend({ 'warehouseItems/a': { ...voucher, factory: 'A1' } })
  publish({ currentFactory: 'A1', currentUser: { id: 'tester', role: 'admin' } })
  document.body.innerHTML = '<div id="kho"></div>'
  show('kho', view)
  await TabWarehouse.loadWarehouse()
  TabWarehouse.editWarehouse('a')
  drawNow()
  const field = (id: string) => document.getElementById(id) as HTMLSelectElement
  field('warehouseProduct').value = 'SVR3L'
  field('warehouseType').value = 'out'
  // Not awaited: the save hangs on a question that this test never answers.
  void TabWarehouse.saveWarehouse()
  // The stored receipt is all the stock there is. Without it 1000 - 1000 = 0 kg are left to go
  // out.
  await vi.waitFor(() => expect(document.body.textContent).toContain('Xuất 1.000 kg, mà kho chỉ còn 0 kg'))
  expect(documents.get('warehouseItems/a')).toMatchObject({ type: 'in' })
})
