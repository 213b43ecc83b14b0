// The company's organisation: `categoryDepartments`, `categoryPositions`, `categoryTeams` and `categoryFactories`.
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

export const DEPARTMENTS = 'categoryDepartments'
export const POSITIONS = 'categoryPositions'
export const TEAMS = 'categoryTeams'
export const FACTORIES = 'categoryFactories'

export interface Department {
  name?: string
  /** The name in older records. */
  tenDonVi?: string
  tenPhongBan?: string
  ten?: string
  /** Of a production shift: the code of the shift. */
  code?: string
  /** Within a factory: production shift, reception shift, management. */
  type?: 'ca_sx' | 'ca_tn' | 'quan_ly'
  description?: string
  /** The factory that it belongs to. */
  factory?: string
  /** The department above it. */
  parentId?: string | null
  /** Smaller comes first; none stands last. */
  order?: number | null
  createdAt?: StoredDate
  updatedAt?: StoredDate
}

export const nameOfDepartment = (one: Department | null | undefined) =>
  one?.name || one?.tenDonVi || one?.tenPhongBan || one?.ten || ''

/** The department above this one: a factory's shift may only name the factory, which has a department of its code. */
export const departmentAbove = <One extends Department & { id: string }>(of: One, all: readonly One[]) =>
  all.find((one) => (of.parentId ? one.id === of.parentId : one !== of && !!of.factory && one.code === of.factory))

export interface Position {
  name?: string
  code?: string
  /** 1 is the highest. */
  level?: number | null
  /** The name in older records. */
  tenChucVu?: string
  ten?: string
  description?: string
  createdAt?: StoredDate
  updatedAt?: StoredDate
}

export const nameOfPosition = (one: Position | null | undefined) => one?.name || one?.tenChucVu || one?.ten || ''

/** People of a department who work together. */
export interface Team {
  name?: string
  department?: string
  departmentName?: string
  /** Key of `teamTypes` in `nhansu/constants`. */
  teamType?: string
  managerId?: string | null
  managerName?: string | null
  note?: string
  order?: number | null
  createdAt?: StoredDate
  updatedAt?: StoredDate
}

export const TEAMS_FIELDS: Declaration<Team> = { name: TEAMS, holds: {} }

/** The document's id is the factory's code, which people and departments name. */
export interface FactoryRecord {
  name?: string
  icon?: string
  order?: number | null
  updatedAt?: StoredDate
}
