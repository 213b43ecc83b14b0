// Teams of the offices, people with several positions, and what roles mean on the personnel page.
import { type Team, TEAMS } from '#records/departments'
import { EMPLOYEE_POSITIONS, type EmployeePosition, PERSONNEL } from '#records/personnel'
import type { RoleDefinition } from '#records/rights'
import type { SampleRecords } from '#backend/seed/index'
import { departmentNames } from '#backend/seed/organisation'

const teams: [id: string, name: string, department: string, type: string, leader: string, leaderName: string][] = [
  ['to-thi-nghiem', 'Tổ thí nghiệm', 'chat-luong', 'kythuat', 'nv0018', 'Mai Xuân Lộc'],
  ['to-ho-so', 'Tổ hồ sơ ISO', 'chat-luong', 'vanphong', 'nv0017', 'Cao Thị Hiền'],
  ['to-ban-do', 'Tổ bản đồ', 'ky-thuat', 'kythuat', 'nv0015', 'Ngô Thị Bảo Trâm'],
]

/** Members by their accounts. */
const members: Record<string, string> = { kiemnghiem: 'to-thi-nghiem', nv0018: 'to-thi-nghiem', nv0016: 'to-ban-do' }

const about: Record<string, { gender: 'male' | 'female'; dateOfBirth: string; hireDate: string }> = {
  doitruong: { gender: 'male', dateOfBirth: '1984-11-02', hireDate: '2010-02-15' },
  sanxuat: { gender: 'female', dateOfBirth: '1992-07-21', hireDate: '2016-09-01' },
  kiemnghiem: { gender: 'female', dateOfBirth: '1995-01-30', hireDate: '2019-03-04' },
  vanphong: { gender: 'female', dateOfBirth: '1990-05-08', hireDate: '2014-08-11' },
  nv0018: { gender: 'male', dateOfBirth: '1988-12-19', hireDate: '2012-04-02' },
}

const held: [id: string, user: string, department: string, position: string, positionName: string][] = [
  ['nv0014-chat-luong', 'nv0014', 'chat-luong', 'pho-phong', 'Phó phòng'],
]

export function sample(): SampleRecords {
  const stamps = { createdAt: new Date(), updatedAt: new Date() }
  const records: SampleRecords = {}
  for (const [at, [id, name, department, teamType, managerId, managerName]] of teams.entries())
    records[`${TEAMS}/${id}`] = {
      name,
      department,
      departmentName: departmentNames[department],
      teamType,
      managerId,
      managerName,
      note: '',
      order: at + 1,
      ...stamps,
    } satisfies Team
  for (const [uid, team] of Object.entries(members)) records[`${PERSONNEL}/${uid}`] = { team }
  for (const [uid, facts] of Object.entries(about)) {
    const [dateOfBirth, hireDate] = [new Date(facts.dateOfBirth), new Date(facts.hireDate)]
    records[`${PERSONNEL}/${uid}`] = { ...records[`${PERSONNEL}/${uid}`], ...facts, dateOfBirth, hireDate }
  }
  for (const [id, userId, departmentId, positionId, positionName] of held)
    records[`${EMPLOYEE_POSITIONS}/${id}`] = {
      userId,
      departmentId,
      departmentName: departmentNames[departmentId],
      positionId,
      positionName,
      isPrimary: false,
      assignmentType: 'concurrent',
      startDate: null,
    } satisfies EmployeePosition
  records['roleDefinitions/nhansu_nhan_su'] = {
    appId: 'nhansu',
    roleId: 'nhan_su',
    roleName: 'Cán bộ nhân sự',
    description: 'Cập nhật hồ sơ nhân sự và cơ cấu tổ chức trong phạm vi được giao',
    color: '#1f7a4d',
    permissions: ['employee:edit', 'organisation:manage'],
  } satisfies Omit<RoleDefinition, 'id'>
  records[`${PERSONNEL}/vanphong`] = {
    ...records[`${PERSONNEL}/vanphong`],
    appRolesCache: { nhansu: { roles: ['nhan_su'], scopes: { departments: ['*'] } } },
  }
  return records
}
