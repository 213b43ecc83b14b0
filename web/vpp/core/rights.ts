// What a person may do with office supplies; the page and the server ask the same.
import { ALL, type May } from '#utils/account/rights'

export interface SupplyRights {
  /** All rights on this page. */
  isAdmin: boolean
  /** Heads a unit: approved the orders of its people. */
  isApprover: boolean
  isLDKhoi: boolean
  /** Chief of the office. */
  isCVP: boolean
  isLD: boolean
  isWarehouse: boolean
  /** The clerk: sessions, catalogue, signed letters. */
  isVanthu: boolean
  canViewReport: boolean
  canExportReport: boolean
}

/** Positions of this level and above (smaller numbers) head a unit. */
export const HEAD_LEVEL = 4
export const headsUnit = (level: number | null | undefined) => typeof level === 'number' && level <= HEAD_LEVEL

/** Who decides on orders that wait in this state of the older approval. */
export function approvesAt(status: string, { isApprover, isCVP, isLD, isLDKhoi }: SupplyRights) {
  if (status === 'Chờ LĐĐV') return isApprover
  return status === 'Chờ CVP' ? isCVP : status === 'Chờ LĐ' && (isLD || isLDKhoi)
}

const grants: Record<Exclude<keyof SupplyRights, 'isAdmin'>, string[]> = {
  isApprover: ['approve:lddv', 'approve:cvp'],
  isLDKhoi: ['approve:ldkhoi'],
  isCVP: ['approve:cvp'],
  isLD: ['approve:ld'],
  isWarehouse: ['warehouse:issue'],
  isVanthu: ['session:manage', 'product:manage'],
  canViewReport: ['report:view'],
  canExportReport: ['report:export'],
}

/** `allows`: does the person have this permission of the application? */
export function supplyRights(globalAdmin: boolean, allows: (permission: string) => boolean, level?: number | null) {
  const isAdmin = globalAdmin || allows('vpp:*')
  const flags = Object.entries(grants).map(([flag, permissions]) => [flag, isAdmin || permissions.some(allows)])
  const rights = { isAdmin, ...Object.fromEntries(flags) } as SupplyRights
  rights.isApprover ||= headsUnit(level)
  return rights
}

/** The same by what the suite knows of somebody, on the page and at the server. */
export const rightsBy = (may: May, level?: number | null) =>
  supplyRights(may(ALL), (permission) => may(`vpp.${permission.replace(/:\*$/, '')}`), level)
