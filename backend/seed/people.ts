// Positions, and colleagues without an account of their own, so that work can be given to somebody.
import { type Personnel, PERSONNEL } from '#records/personnel'
import type { FactoryCode } from '#records/factories'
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

/**
 * The place in this list gives the employee code, so a row put in the middle renumbers those after
 * it. `place` looks up the position and department ids in `positions` and `departmentNames`.
 */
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

/**
 * `doitac` is absent because it has claims, and `makeAccounts` gives such accounts no personnel
 * record.
 */
const ofAccounts: Record<string, string> = {
  admin: 'truong-phong',
  giamsat: 'chuyen-vien',
  doitruong: 'doi-truong',
  sanxuat: 'nhan-vien',
  kiemnghiem: 'chuyen-vien',
  vanphong: 'chuyen-vien',
  quandoc: 'quan-doc',
}

/** Of the factories, with their shift or office. */
const crew: [name: string, position: string, factory: FactoryCode, part: string][] = [
  ['Bùi Văn Lâm', 'quan-doc', 'A1', 'dieu-hanh'],
  ['Nguyễn Hữu Thắng', 'nhan-vien', 'A1', 'ca-1'],
  ['Đặng Thị Nhàn', 'nhan-vien', 'A1', 'ca-2'],
  ['Lâm Văn Sóc', 'nhan-vien', 'A1', 'ca-3'],
  ['Trịnh Thị Út', 'nhan-vien', 'A1', 'tiep-nhan'],
  ['Hồ Quang Vinh', 'quan-doc', 'A2', 'dieu-hanh'],
  ['Phùng Thị Lài', 'nhan-vien', 'A2', 'ca-1'],
  ['Nguyễn Văn Kiệt', 'nhan-vien', 'A2', 'ca-2'],
  ['Dương Thị Mận', 'quan-doc', 'A3', 'dieu-hanh'],
  ['Thạch Sa Rươl', 'nhan-vien', 'A3', 'ca-1'],
  ['Lê Thị Hồng Gấm', 'quan-doc', 'A4', 'dieu-hanh'],
  ['Trần Văn Đực', 'nhan-vien', 'A4', 'ca-1'],
]

/** Where somebody works; those of the factories are at the first one. */
function place(position: string, department: string): Personnel {
  // An id that its table does not know gives an empty name, not an error.
  const [positionName = '', departmentName = ''] = [positions[position]?.[0], departmentNames[department]]
  const main = { isPrimary: true, departmentId: department, departmentName, positionId: position, positionName }
  const factory = ['nha-may', 'chat-luong'].includes(department) ? 'A1' : ''
  return { position, department, factory, assignments: [main] }
}

/**
 * Writes the positions, then three groups of people: holders of accounts under their uid, the
 * others under their employee code in lower case. The codes must stay apart: accounts have NV0001
 * to NV0007, colleagues begin at NV0011 and the crew at NV0101, which leaves room for 90
 * colleagues.
 */
export function sample(): SampleRecords {
  const stamps = { createdAt: new Date(), updatedAt: new Date() }
  const records: SampleRecords = {}
  for (const [id, [name, level]] of Object.entries(positions))
    records[`categoryPositions/${id}`] = { name, level, ...stamps }
  // Only the place of work is given here: `makeAccounts` has already written name and email, and
  // `store` merges these fields into that record. `admin` and `giamsat` name no department in
  // `accounts`, so they go to `hanh-chinh`.
  for (const [uid, position] of Object.entries(ofAccounts))
    records[`${PERSONNEL}/${uid}`] = place(position, accounts[uid]?.department ?? 'hanh-chinh')
  for (const [row, [hoTen, position, department]] of colleagues.entries()) {
    const employeeCode = `NV${String(11 + row).padStart(4, '0')}`
    const person: Personnel = { hoTen, ...place(position, department), employeeCode, role: 'user', status: 'active' }
    records[`${PERSONNEL}/${employeeCode.toLowerCase()}`] = { ...person, ...stamps }
  }
  for (const [row, [hoTen, position, factory, part]] of crew.entries()) {
    const employeeCode = `NV${String(101 + row).padStart(4, '0')}`
    // The step spreads the numbers: after the 09, row 0 has 11000101 and row 1 has 18301214.
    // `slice` keeps the length at ten digits should the sum grow to nine.
    const phone = `09${String(11_000_101 + row * 7_301_113).slice(0, 8)}`
    // The joined id is one that `factoryDepartments` makes, such as nm-a1-ca-1. Those ids are not
    // in `departmentNames`, so `place` could not name them, and the crew have no `assignments`.
    const work = { position, factory, department: `nm-${factory.toLowerCase()}-${part}` }
    const person: Personnel = { hoTen, ...work, employeeCode, phone, role: 'user', status: 'active' }
    records[`${PERSONNEL}/${employeeCode.toLowerCase()}`] = { ...person, ...stamps }
  }
  return records
}
