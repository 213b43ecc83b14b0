// What somebody may do with the fuel station and its wallets: asked by the page and by the server.
import type { WalletSettings } from '#records/fuel'
import type { DepartmentAccess } from '#records/rights'

export interface FuelRights {
  admin: boolean
  /** Allocates, adjusts, cancels; opens wallets and attaches cards. */
  quanLy: boolean
  /** Sees all wallets and the whole ledger. */
  xemTatCa: boolean
  /** Sees what the station dispensed. */
  dashboard: boolean
}

export const NO_RIGHTS: FuelRights = { admin: false, quanLy: false, xemTatCa: false, dashboard: false }

interface Somebody {
  id: string
  role?: string
  isAdmin?: boolean
  department?: string
}

/** `access`: of the departments; null when nobody has set it up, undefined when it could not be read. */
export function fuelRights(
  { id, role = '', isAdmin, department = '' }: Somebody,
  settings: WalletSettings,
  access: DepartmentAccess | null | undefined,
): FuelRights {
  const kind = role.toLowerCase()
  const auditor = kind === 'auditor' // changes nothing, whatever else is said of him
  const admin = !auditor && (['admin', 'superadmin'].includes(kind) || isAdmin === true)
  const quanLy = !auditor && (admin || !!settings.quanLy?.includes(id))
  const xemTatCa = quanLy || auditor || !!settings.xem?.includes(id)
  const byDepartment = access
    ? access.allowAll === true || !!access.departments?.includes(department)
    : access === null && ['vpp', 'manager'].includes(kind)
  return { admin, quanLy, xemTatCa, dashboard: xemTatCa || byDepartment }
}
