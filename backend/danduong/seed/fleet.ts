// The latex trucks of the sample company and who drives them; the drivers have no accounts yet.
import { type Driver, DRIVERS, type Vehicle, VEHICLES } from '#records/drivers'
import { settings } from '#utils/settings'
import { driverNames } from './drivers'
import type { SampleRecords } from '#backend/seed/index'

const trucks = ['10A', '11A', '12A', '13A', '14A', '15A']

export function sample(): SampleRecords {
  const stamps = { createdAt: new Date(), updatedAt: new Date() }
  const records: SampleRecords = {}
  for (const [at, code] of trucks.entries()) {
    const email = `taixe.${code.toLowerCase()}@${settings.mailDomain}`
    const hoTen = driverNames[parseInt(code) % driverNames.length]
    const plate = `61C-${String(204.15 + at * 37.11).replace(/(\d+)\.(\d\d).*/, '$1.$2')}`
    const vehicle: Vehicle = { vehicleNo: code, vehicleName: plate, vehicleType: 'company', active: true, ...stamps }
    const driver: Driver = { email, hoTen, vehicles: [code], active: true, source: 'doi-xe-import', ...stamps }
    records[`${VEHICLES}/${code}`] = vehicle
    records[`${DRIVERS}/${email}`] = driver
  }
  return records
}
