// Names, documents and permissions of the accounts at the weighing stations.
import type { PermissionDocument, PermissionGroup, PurchaseAccount } from '#records/stations'
import { documentId } from '#utils/text'

/** "a b", "a/b" and "a#b" give one id: whoever makes an account must look whether it is taken. */
export const stationAccountId = (username: string) => documentId(username.replace(/[/\s#?]+/g, '_'))

export function purchaseAccountId(username: string) {
  const id = username.replace(/[/\s#?]+/g, '_')
  return documentId(/^__.*__$/.test(id) ? `u_${id.replace(/^_+|_+$/g, '')}` : id)
}

export const isGoodPassword = (password: string) =>
  password.length >= 8 && /[a-z]/i.test(password) && /\d/.test(password)

/** May always do everything. */
export const DEPUTY = 'tm_deputy'

export interface Permissions {
  groups: PermissionGroup[]
  /** All keys. */
  all: string[]
  /** The keys that a role has. */
  preset: (role: string) => string[]
}

/** Undefined while the purchase application has not sent its list, or an unreadable one. */
export function readPermissions({ nhom, preset }: PermissionDocument = {}): Permissions | undefined {
  try {
    const groups = JSON.parse(nhom ?? '') as PermissionGroup[]
    const presets = new Map(Object.entries(JSON.parse(preset ?? '') as Record<string, string[]>))
    const all = groups.flatMap(({ permissions }) => permissions.map(({ key }) => key))
    return { groups, all, preset: (role) => presets.get(role) ?? [] }
  } catch {
    return undefined
  }
}

/** Older records hold a list without saying so. */
export const hasOwnPermissions = ({ quyenTheoVaiTro, permissions }: PurchaseAccount) =>
  quyenTheoVaiTro !== 1 && Array.isArray(permissions)

export const sameKeys = (one: Iterable<string>, other: Iterable<string>) =>
  [...new Set(one)].sort().join('\n') === [...new Set(other)].sort().join('\n')

/** The list to store; undefined: the role decides. */
export const ownPermissions = (role: string, ticked: Set<string>, permissions: Permissions | undefined) =>
  !permissions || role === DEPUTY || sameKeys(ticked, permissions.preset(role)) ? undefined : [...ticked]
