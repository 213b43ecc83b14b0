// What speaks against a person's record as it was typed.
import { SHORTEST_PASSWORD } from '#nhansu/constants'
import { isPhone } from '#records/personnel-fields'
import type { Employee } from './people'

type Texts = Partial<Record<string, string>>

/** The first field that cannot be stored, and why. `others`: who works here besides; `holders`: who has the typed identity card. */
export function problemOf(typed: Texts, changed: Texts, others: readonly Employee[], holders: readonly string[]) {
  const { cccd, phone, accountNo = '', employeeCode: code } = changed
  const twin = others.find((one) => code && one.employeeCode.toUpperCase() === code)
  const holder = others.find(({ id }) => holders.includes(id))
  const wrong = (field: string, text: string) => ({ field, text })
  if (!typed.hoTen) return wrong('hoTen', 'Nhập họ tên')
  if (cccd && !/^\d{12}$/.test(cccd)) return wrong('cccd', 'Số CCCD gồm 12 chữ số')
  if (phone && !isPhone(phone)) return wrong('phone', 'Số điện thoại chỉ gồm chữ số')
  if (/[^\d\s.-]/.test(accountNo)) return wrong('accountNo', 'Số tài khoản chỉ gồm chữ số')
  if (twin) return wrong('employeeCode', `Mã ${twin.employeeCode} đã là của ${twin.hoTen}`)
  if (holder) return wrong('cccd', `Số CCCD này đã là của ${holder.hoTen} (${holder.employeeCode})`)
  // Only the form of a new person has these two.
  const { username, password } = typed
  if (username === '') return wrong('username', 'Nhập tên đăng nhập')
  const isShort = password !== undefined && password.length < SHORTEST_PASSWORD
  return isShort ? wrong('password', `Mật khẩu ≥ ${SHORTEST_PASSWORD} ký tự`) : undefined
}
