// The people of the company: `categoryPersonnel`, one document per sign-in account, and its private part.
import type { StoredDate } from './values'

export const PERSONNEL = 'categoryPersonnel'

export const GLOBAL_ROLES = ['admin', 'auditor', 'vpp', 'user'] as const
export type GlobalRole = (typeof GLOBAL_ROLES)[number]

export interface Assignment {
  isPrimary: boolean
  departmentId: string
  departmentName: string
  positionId: string
  positionName: string
}

/** What a person may do in one application. Written by the server only. */
export interface AppRights {
  roles?: string[]
  /** Ids within reach; "*" stands for all. */
  scopes?: { departments?: string[]; teams?: string[]; factories?: string[] }
  customPermissions?: { granted?: string[]; denied?: string[] }
  departments?: string[]
  source?: 'position_role'
  hasPositionRoles?: boolean
}

/** Older records lack fields: `nameOfPerson` and `employeeNumber` know where else the name and the number stand. */
export interface Personnel {
  hoTen?: string
  name?: string
  ten?: string
  displayName?: string
  username?: string
  email?: string
  personalEmail?: string
  phone?: string
  employeeCode?: string
  code?: string
  maNV?: string
  maNhanVien?: string
  gender?: 'male' | 'female' | ''
  dateOfBirth?: StoredDate
  hireDate?: StoredDate
  contractType?: string
  permanentAddress?: string
  currentAddress?: string
  placeOfBirth?: string
  ethnicity?: string
  religion?: string
  maritalStatus?: string
  emergencyContact?: { name?: string; relation?: string; phone?: string }
  photoUrl?: string
  /** Ids in their catalogs, empty for none. */
  factory?: string
  department?: string
  position?: string
  /** The position whose roles the person has: the same, written by the personnel page. */
  positionId?: string
  team?: string
  status?: 'active' | 'inactive' | 'resigned' | 'deleted'
  /** Absent in older records: then the status decides. */
  disabled?: boolean
  role?: GlobalRole
  isAdmin?: boolean
  assignments?: Assignment[]
  /** Place among the people of a department, by its id. */
  orderByDept?: Record<string, number>
  /** By application id. */
  appRolesCache?: Record<string, AppRights>
  lastLogin?: StoredDate
  lastLoginDevice?: string
  /** Account id of who had the server make the account. */
  createdBy?: string
  createdAt?: StoredDate
  updatedAt?: StoredDate
}

type Called = Pick<Personnel, 'hoTen' | 'name' | 'ten' | 'displayName' | 'username' | 'email'>
/** What somebody is called on every page, in lists, prints and logs: without a name as he signs in; '' for nobody. */
export const nameOfPerson = (person: Called | null | undefined) =>
  person?.hoTen ||
  person?.name ||
  person?.ten ||
  person?.displayName ||
  person?.username ||
  person?.email?.split('@')[0] ||
  ''

type Numbered = Pick<Personnel, 'employeeCode' | 'code' | 'maNV' | 'maNhanVien'>
/** The employee number, by which workbooks and the garden know him. */
export const employeeNumber = (person: Numbered | null | undefined) =>
  person?.employeeCode || person?.code || person?.maNV || person?.maNhanVien || ''

/** The department and position that somebody mainly holds. */
export const mainAssignment = ({ assignments }: Pick<Personnel, 'assignments'>) =>
  assignments?.find(({ isPrimary }) => isPrimary) ?? assignments?.[0]

/** Whose default roles somebody has. People whom no page has placed anew lately have only the last. */
export const positionOf = ({
  positionId,
  assignments,
  position,
}: Pick<Personnel, 'positionId' | 'assignments' | 'position'>) => positionId || assignments?.[0]?.positionId || position

/** `vpp` keeps the people of his department. Written by the closed list; older records spell it otherwise. */
export function roleOf({ role, isAdmin }: { role?: string; isAdmin?: boolean }): GlobalRole {
  const kind = String(role ?? '')
    .trim()
    .toLowerCase()
  if (kind === 'auditor') return 'auditor'
  if (isAdmin === true || kind === 'admin' || kind === 'superadmin') return 'admin'
  return kind === 'vpp' || kind === 'manager' ? 'vpp' : 'user'
}

/** Works here now: neither disabled nor gone. Everybody else has no rights anywhere. Older records may leave the status empty. */
export const isEmployed = ({ disabled, status }: { disabled?: boolean; status?: string }) =>
  !disabled && /^\s*(active)?\s*$/i.test(status ?? '')

/** Can sign in: older accounts have an address only, and people without one neither. */
export const hasAccount = ({ username, email }: Personnel) => !!(username || email)

/** What waits for this person can go on: who only looks, or has no account, can neither sign nor confirm. */
export const canAct = (person: Personnel) => isEmployed(person) && hasAccount(person) && roleOf(person) !== 'auditor'
/** Stands after the name of somebody for whom something waits in vain. */
export const cannotActNote = (person: Personnel | undefined) =>
  person && !canAct(person) ? ' (không xử lý được, cần giao người khác)' : ''

/** `categoryPersonnel/{uid}/private/info`: for the person and administrators only. */
export interface PersonnelPrivate {
  cccd?: string
  bankAccount?: { accountNo?: string; bankName?: string; accountName?: string; branch?: string } | null
  updatedAt?: StoredDate
}

export const EMPLOYEE_POSITIONS = 'employeePositions'

/** A position that somebody holds, perhaps one of several; names as they were when it was added. */
export interface EmployeePosition {
  userId?: string
  /** In older records, in place of `userId`. */
  personnelId?: string
  departmentId?: string
  departmentName?: string
  positionId?: string
  positionName?: string
  /** Decides; `assignmentType` says only how the entry was added. */
  isPrimary?: boolean
  assignmentType?: 'primary' | 'concurrent'
  teamId?: string
  /** 00:00 UTC of that day. */
  startDate?: StoredDate
}
