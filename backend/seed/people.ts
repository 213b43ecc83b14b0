// Positions, and colleagues without an account of their own, so that work can be given to somebody.
import { type Personnel, PERSONNEL } from '#records/personnel'
import { accounts, type SampleRecords } from './index'
import { departmentNames } from './organisation'

/** Name and level, by id. */
const positions: Record<string, [string, number]> = {
  'tong-giam-doc': ['Tổng Giám đốc', 1],
  'pho-tong-giam-doc': ['Phó Tổng Giám đốc', 2],
  'truong-phong': ['Trưởng phòng', 3],
  'doi-truong': ['Đội trưởng', 3],
  'quan-doc': ['Quản đốc nhà máy', 3],
  'pho-phong': ['Phó phòng', 4],
  'chuyen-vien': ['Chuyên viên', 5],
  'nhan-vien': ['Nhân viên', 6],
}

const colleagues: [name: string, position: string, department: string][] = [
  ['Phan Quốc Trị', 'tong-giam-doc', 'hanh-chinh'],
  ['Lý Thị Thanh Tâm', 'pho-tong-giam-doc', 'ky-thuat'],
  ['Trương Đức Hòa', 'pho-tong-giam-doc', 'nha-may'],
  ['Đinh Văn Khải', 'truong-phong', 'ky-thuat'],
  ['Ngô Thị Bảo Trâm', 'chuyen-vien', 'ky-thuat'],
  ['Huỳnh Minh Đăng', 'nhan-vien', 'ky-thuat'],
  ['Cao Thị Hiền', 'truong-phong', 'chat-luong'],
  ['Mai Xuân Lộc', 'chuyen-vien', 'chat-luong'],
  ['Tạ Văn Nghĩa', 'quan-doc', 'nha-may'],
  ['Kiều Thị Sen', 'nhan-vien', 'nha-may'],
  ['Vũ Đình Phong', 'truong-phong', 'ke-hoach'],
  ['Lưu Thị Quỳnh', 'chuyen-vien', 'ke-hoach'],
  ['Châu Ngọc Diệp', 'truong-phong', 'ke-toan'],
  ['Thái Văn Bảo', 'doi-truong', 'doi-sarvel'],
  ['Điểu Krứt', 'doi-truong', 'doi-ubrel'],
]

const ofAccounts: Record<string, string> = {
  admin: 'truong-phong',
  giamsat: 'chuyen-vien',
  doitruong: 'doi-truong',
  sanxuat: 'nhan-vien',
  kiemnghiem: 'chuyen-vien',
  vanphong: 'chuyen-vien',
}

/** Where somebody works; those of the factories are at the first one. */
function place(position: string, department: string): Personnel {
  const [positionName = '', departmentName = ''] = [positions[position]?.[0], departmentNames[department]]
  const main = { isPrimary: true, departmentId: department, departmentName, positionId: position, positionName }
  const factory = ['nha-may', 'chat-luong'].includes(department) ? 'A1' : ''
  return { position, department, factory, assignments: [main] }
}

export function sample(): SampleRecords {
  const stamps = { createdAt: new Date(), updatedAt: new Date() }
  const records: SampleRecords = {}
  for (const [id, [name, level]] of Object.entries(positions))
    records[`categoryPositions/${id}`] = { name, level, ...stamps }
  for (const [uid, position] of Object.entries(ofAccounts))
    records[`${PERSONNEL}/${uid}`] = place(position, accounts[uid]?.department ?? 'hanh-chinh')
  for (const [row, [hoTen, position, department]] of colleagues.entries()) {
    const employeeCode = `NV${String(11 + row).padStart(4, '0')}`
    const person: Personnel = { hoTen, ...place(position, department), employeeCode, role: 'user', status: 'active' }
    records[`${PERSONNEL}/${employeeCode.toLowerCase()}`] = { ...person, ...stamps }
  }
  return records
}
