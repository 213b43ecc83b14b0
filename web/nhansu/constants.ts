// Values of the personnel page that the company may change.
import { factories } from '#records/factories'

export const roleLabels: Record<string, string> = {
  admin: 'Quản trị viên',
  auditor: 'Giám sát',
  vpp: 'Văn phòng phẩm',
  user: 'Nhân viên',
}

export const teamTypes: Record<string, string> = {
  sanxuat: 'Tổ sản xuất',
  kythuat: 'Tổ kỹ thuật',
  vanphong: 'Tổ văn phòng',
  baove: 'Tổ bảo vệ',
  phucvu: 'Tổ phục vụ',
}

/** Shown before anybody has stored a factory. */
export const builtInFactories = Object.entries(factories).map(([id, { name }], at) => ({
  id,
  name,
  icon: '🏭',
  order: at + 1,
}))

/** Letters of a password that the administration gives. */
export const SHORTEST_PASSWORD = 8

/** So long a note of several lines stands over the page, ms. */
export const TO_READ = 30_000

/** Somebody hired so many days ago still counts as new. */
export const NEW_DAYS = 90
