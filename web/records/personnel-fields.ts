// What a personnel record may hold. Every page's start knows people's names, and needs none of this.
import type { Declaration } from './declaration'
import { GLOBAL_ROLES, PERSONNEL, type Personnel } from './personnel'

export const PERSONNEL_FIELDS = {
  name: PERSONNEL,
  holds: {
    role: { is: 'choice', of: GLOBAL_ROLES, label: 'Vai trò' },
    employeeCode: { is: 'code', label: 'Mã NV', written: 'joined' },
    username: { is: 'code', label: 'Tên đăng nhập' },
    // Nobody works here before his fifteenth birthday.
    dateOfBirth: { is: 'day', label: 'Ngày sinh', from: '1920-01-01', ahead: -5475 },
    hireDate: { is: 'day', label: 'Ngày vào', from: '1950-01-01', ahead: 366 },
  },
  rising: [['dateOfBirth', 'hireDate']],
  texts: ['hoTen', 'name', 'username', 'email', 'phone', 'employeeCode', 'department', 'position', 'team', 'photoUrl'],
} satisfies Declaration<Personnel>

/** For the person himself and those who keep people: colleagues read the record without them. */
export const PRIVATE_LIFE = [
  'ethnicity',
  'religion',
  'maritalStatus',
  'placeOfBirth',
  'permanentAddress',
  'currentAddress',
  'emergencyContact',
] as const satisfies (keyof Personnel)[]

/** Digits, with what people write between them; two numbers may stand there. */
export const isPhone = (text: unknown) => typeof text === 'string' && /^[\d\s+().,;/-]*$/.test(text)

/** "+84 912 …", "+84 (0) 912 …", "912 …" and "0912…" are one number. */
export const phoneKey = (phone: unknown) =>
  String(phone ?? '')
    .replace(/\D/g, '')
    .replace(/^0*(84)?0*(?=\d{9,10}$)/, '0')
/** Some people have two in one field. */
export const phonesIn = (phone: unknown) =>
  String(phone ?? '')
    .split(/[,;/]/)
    .map(phoneKey)
