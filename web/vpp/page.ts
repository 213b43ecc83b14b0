// What all parts of the office-supplies page share: who is here, what they may do, and the lists of the page.
import type { Department, Position } from '#records/departments'
import { nameOfPerson } from '#records/personnel'
import type { OrderLine, SupplyProduct, SupplySession } from '#records/supplies'
import type { View } from '#components/screens'
import { showToast } from '#components/toast'
import { auth } from '#utils/server/backend'
import type { CurrentUser } from '#utils/current-user'
import { askBeforeLeaving } from '#utils/page/leaving'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import type { MessageType } from '#utils/notify'
import type { SupplyRights } from './core/rights'

/** A position that the person holds. */
export interface HeldPosition {
  positionId: string
  positionName: string
  departmentId: string
  departmentName: string
  /** False: held beside the main one. */
  isPrimary: boolean
  /** Smaller is more senior. */
  level: number | null
}

export interface SupplyUser extends CurrentUser {
  /** Of the main position; the record itself has the ids. */
  departmentName: string
  positionName: string
  allPositions: HeldPosition[]
  /** Names and ids of the departments that the person heads. */
  approverDepartments: string[]
  /** Of the most senior position. */
  positionLevel: number | null
}

/** Who is signed in, with names in place of ids. */
export function myRecord() {
  const user = me.record as SupplyUser | null | undefined
  return {
    id: user?.id ?? auth.currentUser?.uid ?? '',
    name: nameOfPerson(user),
    email: user?.email ?? '',
    department: user?.departmentName || '',
    departmentId: user?.department || '',
    approverDepartments: user?.approverDepartments ?? [],
  }
}

export const userPermissions: SupplyRights = {
  isAdmin: false,
  isApprover: false,
  isLDKhoi: false,
  isCVP: false,
  isLD: false,
  isWarehouse: false,
  isVanthu: false,
  canViewReport: false,
  canExportReport: false,
}

// Lists are refilled, not replaced: whoever holds one sees the new rows.

/** All sessions, the latest start first: `loadSessions` of `vpp/sessions/sessions`. */
export const allSessions: SupplySession[] = []
/** The active products by name: `loadProducts` of `vpp/products/products`. */
export const allProducts: SupplyProduct[] = []
export const cart: (OrderLine & { category?: string })[] = []
askBeforeLeaving(() => cart.length > 0)

/** Somebody who works here, with names beside the ids. */
export interface Colleague {
  id: string
  name: string
  /** Name of the department. */
  department: string
  departmentId: string
  /** Name of the position. */
  position: string
  status?: string
  /** Has no account, or only looks: `canAct`. */
  cannotAct?: boolean
}
export const unitOf = ({ departmentId: id, department: name }: Colleague) => ({ id, name })
// The next three: `loadPersonnelData` of `vpp/people`.
export const allPersonnel: Colleague[] = []
export const allDepartments: (Department & { id: string; name: string })[] = []
export const allPositions: (Position & { id: string; name: string })[] = []

export function refill<Row>(list: Row[], rows: readonly Row[]) {
  list.length = 0
  for (const row of rows) list.push(row)
}

/** Views beside the account, from a file in `src/vpp/background`: `slots.topBar.push(bell)`. */
export const slots: Record<'topBar', View[]> = { topBar: [] }

const types: unknown[] = ['success', 'error', 'warning', 'info'] satisfies MessageType[]

publish({ userPermissions, allSessions, allProducts, cart, allPersonnel, allDepartments, allPositions })
publish(
  {
    // Under its page-wide name it also takes the type first, as this page's own scripts say it.
    showToast: (one: string, other: string = 'success') =>
      types.includes(one) && !types.includes(other)
        ? showToast(other, one as MessageType)
        : showToast(one, other as MessageType),
  },
  'instead',
)
