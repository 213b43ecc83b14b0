/*
 * Types a truck for today that matches one stored under yesterday's date, saves it against the
 * test backend, and checks that a question comes up and that declining leaves a single record.
 */
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow } from '#components/screens'
import { EudrSanLuongXe } from '#eudr/trucks/trucks'
import { addDays, today } from '#utils/dates'
import { manualTrucks } from './manual-truck'
import { showForm, type TankForm } from './tank-form-trucks'

test('a truck of midnight that was typed for the evening is not typed for the next day without a question', async () => {
  const day = today()
  const truck = { soXe: '70C-1', donVi: 'Hộ Bình', muNuoc: 900, drc: 30, source: 'WEX_PURCHASE', manual: true }
  const { documents } = await withBackend({ 'harvestData/eve': { ...truck, importDate: addDays(day, -1) } })
  vi.stubGlobal('currentUser', { id: 'ca1', role: 'admin' })
  await EudrSanLuongXe.loadForDate(day)
  // In lower case, unlike the stored plate, so the match can't rest on identical text.
  const typed = { mvBienSo: '70c-1', mvKH: 'Hộ Bình', mvKL: '900', mvDRC: '30' }
  showForm({ date: day, factory: 'A1', lines: new Map(), typed } as unknown as TankForm)
  // Not awaited yet: the save waits for the answer that the click below gives.
  const saving = manualTrucks.saveManualVehicle()
  await vi.waitFor(() => {
    drawNow()
    expect(document.body.textContent).toContain('một chuyến chỉ nhập một lần')
  })
  ;[...document.querySelectorAll('button')].find((one) => one.textContent?.trim() === 'Xem lại')!.click()
  await saving
  expect(documents.list('harvestData')).toHaveLength(1)
  showForm()
})
