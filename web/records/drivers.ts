// The drivers of the company's latex trucks, who confirm hand-overs in an application of their own; and the vehicles.
import type { StoredDate } from './values'

export const DRIVERS = 'driverProfiles'

/** The document's id is the driver's sign-in address. */
export interface Driver {
  email: string
  hoTen?: string
  /** Codes in capitals of the vehicles that the driver may drive. */
  vehicles?: string[]
  active?: boolean
  /** From the fleet sheet, or added by hand. */
  source?: 'doi-xe-import' | 'them-tay'
  /** The sign-in account exists. */
  authCreated?: boolean
  /** That account. Missing in older profiles: then it is the one with this address. */
  uid?: string
  /** Of the PIN that signs; the drivers' application writes it. Without one the next signature sets it. */
  pinHash?: string
  createdAt?: StoredDate
  updatedAt?: StoredDate
}

export const VEHICLES = 'categoryVehicles'

export interface Vehicle {
  /** In capitals; in older records the document's id. */
  vehicleNo?: string
  /** Plate or name. */
  vehicleName?: string
  /** None: the company's own. */
  vehicleType?: string
  /** False: out of use. */
  active?: boolean
  driverEmail?: string
  driverName?: string
  createdAt?: StoredDate
  updatedAt?: StoredDate
}
