// What people may do with the carbon footprint: the page and the access rules ask here.
import type { CarbonPeriod } from '#records/carbon'
import type { AppRights } from '#records/personnel'

/** Administration; changing data and saving runs; exporting. */
export type CarbonRight = 'quan_tri' | 'sua_du_lieu' | 'xuat'

/** By role, highest first. */
export const RIGHTS_OF = {
  QUAN_TRI: ['quan_tri', 'sua_du_lieu', 'xuat'],
  NHAP_LIEU: ['sua_du_lieu', 'xuat'],
  XEM: ['xuat'],
} as const satisfies Record<string, readonly CarbonRight[]>
export type CarbonRole = keyof typeof RIGHTS_OF

const roles = Object.keys(RIGHTS_OF) as CarbonRole[]

/** A closed account keeps its role, and everything is denied to it. */
export const isClosed = (grant?: AppRights | null) => !!grant?.customPermissions?.denied?.includes('*')

/** The role in this application: the highest that was granted. Whoever finds the page in the menu may look. */
export function carbonRole(suiteRole = 'user', grant?: AppRights | null): CarbonRole {
  if (suiteRole === 'admin') return 'QUAN_TRI'
  if (suiteRole === 'auditor') return 'XEM'
  return roles.find((role) => grant?.roles?.includes(role)) ?? 'XEM'
}

/** The rights that follow from the role in the suite and what was granted here. */
export const quyenCua = (suiteRole?: string, grant?: AppRights | null): CarbonRight[] =>
  isClosed(grant) && suiteRole !== 'admin' ? [] : [...RIGHTS_OF[carbonRole(suiteRole, grant)]]

/** States of a period. */
export const PERIOD_STATES: Record<string, string> = {
  DANG_LAM: 'Đang làm',
  KHOA: 'Khóa số liệu',
  DA_THAM_TRA: 'Đã thẩm tra',
}

/** The figures of a closed or verified period stay as they are; only an administrator opens it again. */
export const isLocked = (period?: Pick<CarbonPeriod, 'trang_thai'> | null) =>
  ['KHOA', 'DA_THAM_TRA'].includes(period?.trang_thai ?? '')

export const LOCKED = 'Kỳ báo cáo đang khóa số liệu'

export const REFUSALS: Record<CarbonRight, string> = {
  quan_tri: 'Chỉ tài khoản quản trị mới làm được việc này',
  sua_du_lieu: 'Tài khoản chỉ có quyền xem',
  xuat: 'Tài khoản không có quyền xuất hồ sơ',
}

/** The rights as screens name them. */
export const RIGHT_LABELS: Record<CarbonRight, string> = {
  quan_tri: 'Quản trị',
  sua_du_lieu: 'Sửa số liệu',
  xuat: 'Xuất hồ sơ',
}

/** The roles as screens name them. */
export const ROLE_LABELS: Record<CarbonRole, string> = {
  QUAN_TRI: 'Quản trị',
  NHAP_LIEU: 'Nhập liệu',
  XEM: 'Chỉ xem',
}
