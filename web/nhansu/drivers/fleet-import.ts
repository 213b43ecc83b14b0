// The workbook of the vehicle fleet: its drivers get accounts and their vehicles.
import { showToast } from '#components/toast'
import type { Driver } from '#records/drivers'
import { readSheets } from '#utils/papers/excel'
import { reasonOf } from '#utils/reason'
import { settings } from '#utils/settings'
import {
  drivers,
  grantAccount,
  loadDrivers,
  loadVehicles,
  saveDriver,
  saveVehiclesOf,
  shortError,
  usedAddresses,
  vehicleOf,
} from './accounts'
import { driversOf, newAddress, sameDriver } from './core/fleet'
import { readyPassword } from './first-password'

/** `say`: how far it is. */
export async function importFleet(file: File, say: (progress: string) => unknown) {
  try {
    const idle: string[] = []
    const found = driversOf(await readSheets(file, { merged: true }), idle)
    if (!found.size) throw new Error('Không thấy dòng "Vận chuyển" nào trong file.')
    // Asked only once the sheet has proved to hold drivers. Undefined means the dialog was closed:
    // the import ends before any write, and `finally` still clears the progress.
    const password = await readyPassword()
    if (!password) return
    const used = await usedAddresses()
    // Sorted by name, so that new addresses are given out in the same order whatever the order of
    // the sheets. Each address joins `used` before the next name has its turn, which keeps two new
    // drivers of one run from getting the same one.
    const all = [...found]
      .sort(([a], [b]) => (a < b ? -1 : Number(a > b)))
      .flatMap(([name, codes]) => {
        const email =
          drivers.find(({ hoTen }) => sameDriver(hoTen, name))?.email ?? newAddress(name, used, settings.mailDomain)
        if (!email) return []
        used.add(email)
        return { hoTen: name, email, codes: [...new Set(codes)] }
      })
    const [failures, unknown]: [string[], string[]] = [[], []]
    for (const [at, { hoTen, email, codes }] of all.entries()) {
      say(`Đang nhập ${at + 1}/${all.length}…`)
      // A code outside the loaded vehicles is reported at the end and does not stop its driver: of
      // three codes with one unknown, two are saved.
      const known = codes.filter(vehicleOf)
      if (known.length < codes.length) unknown.push(`${hoTen}: ${codes.filter((code) => !vehicleOf(code)).join(', ')}`)
      // One driver at a time, each with his own catch: a failure skips the rest of his steps,
      // keeps what was already written for him, and lets the next driver go on.
      try {
        const driver: Driver = { email, hoTen, vehicles: known, source: 'doi-xe-import' }
        await saveDriver(driver)
        await grantAccount(driver, password)
        await saveVehiclesOf({ ...driver, vehicles: [] }, known) // the sheet may have moved him: all are new to him
      } catch (error) {
        console.error('[drivers]', email, error)
        failures.push(`${hoTen}: ${shortError(error)}`)
      }
    }
    await Promise.all([loadDrivers(), loadVehicles()])
    // `driversOf` filled `idle`. Names that also stand with vehicles elsewhere in the workbook are
    // not reported as left out.
    const without = idle.filter((name) => ![...found.keys()].some((other) => sameDriver(name, other)))
    const left = without.length ? ` ⚠ Không có số xe nên chưa nhập: ${without.join(', ')}` : ''
    const missing = unknown.length ? ` ⚠ Mã xe không có trong danh mục: ${unknown.join(' | ')}` : ''
    const wrong = failures.length ? ` Lỗi: ${failures.join(' | ')}` : ''
    // An error outranks a warning: of 10 drivers with 2 failures the toast says 8/10 and is red
    // even if codes are missing too.
    showToast(
      `Nhập xong ${all.length - failures.length}/${all.length} tài xế.${missing}${left}${wrong}`,
      failures.length ? 'error' : missing || left ? 'warning' : 'success',
    )
  } catch (error) {
    console.error('[drivers]', error)
    showToast(`Lỗi import: ${reasonOf(error)}`, 'error')
  } finally {
    say('')
  }
}
