// The company as a tree: factories, departments, teams, each with a head count; and the people of one of its units.
import { nameOfDepartment } from '#records/departments'
import { factoryOf, type DepartmentRow, type Employee, type FactoryRow, type TeamRow, worksIn } from './people'

export interface Unit {
  type: 'root' | 'factory' | 'department' | 'team' | 'unteamed'
  id: string
  label: string
  /** Of a team, and of people without one. */
  deptId?: string
  factoryId?: string
}
export interface UnitNode extends Unit {
  icon: string
  order?: number | null
  /** People who work there now. */
  count: number
  children: UnitNode[]
}

export interface Organisation {
  departments: readonly DepartmentRow[]
  teams: readonly TeamRow[]
  factories: readonly FactoryRow[]
}

export const WHOLE: Unit = { type: 'root', id: 'root', label: 'Toàn công ty' }
export const WITHOUT_TEAM = 'Trực thuộc phòng'

const place = ({ order }: { order?: number | null }) => order ?? Infinity
/** What has no order stands last, in its former sequence. */
export const sortByOrder = <One extends { order?: number | null }>(nodes: readonly One[]): One[] =>
  [...nodes].sort((a, b) => (place(a) === place(b) ? 0 : place(a) - place(b)))

/** What is to be asked before a production shift gets another code: plans, sheets and counts of bales keep the one that they have. */
export const recodedShift = ({ type, code: known }: Partial<DepartmentRow> = {}, code = '') =>
  type === 'ca_sx' && known && known !== code
    ? [
        `Lịch ca, phiếu sấy và số bành đã ghi mã ca ${known}: đổi mã thì người của ca không sửa được dữ liệu những ngày đó. Chỉ đổi tên ca thì giữ nguyên mã.`,
      ]
    : []

let last: { of: readonly unknown[]; tree: UnitNode } | undefined

/** The same lists give the same tree: screens ask for it at every redraw. */
export function unitTree(everybody: readonly Employee[], organisation: Organisation): UnitNode {
  const of = [everybody, organisation.departments, organisation.teams, organisation.factories]
  if (!last || of.some((list, at) => list !== last!.of[at])) last = { of, tree: treeOf(everybody, organisation) }
  return last.tree
}

function treeOf(everybody: readonly Employee[], { departments, teams, factories }: Organisation): UnitNode {
  const people = everybody.filter(({ disabled }) => !disabled)
  // In one pass: there are hundreds of units and thousands of people. Each counts in his own factory and in the company.
  const heads = new Map<string, number>()
  const headsOf = (kind: 'factory' | 'department' | 'team' | 'unteamed', id?: string, factoryId = '') =>
    `${kind}/${id}/${factoryId}`
  for (const person of people) {
    const { department, team, concurrentPositions } = person
    const factory = factoryOf(person, departments)
    const places = new Set([department, ...concurrentPositions.map(({ departmentId }) => departmentId)])
    const units = [headsOf('factory', factory)]
    for (const within of new Set([factory, undefined])) {
      for (const id of places) units.push(headsOf('department', id, within))
      units.push(team ? headsOf('team', team, within) : headsOf('unteamed', department, within))
    }
    for (const unit of units) heads.set(unit, (heads.get(unit) ?? 0) + 1)
  }
  const count = (...unit: Parameters<typeof headsOf>) => heads.get(headsOf(...unit)) ?? 0

  const department = (one: DepartmentRow, factoryId?: string): UnitNode => {
    const under = factoryId ? { factoryId } : {}
    const ofTeams = teams
      .filter((team) => team.department === one.id)
      .map(({ id, name = '', order }): UnitNode => ({
        type: 'team',
        id,
        label: name,
        icon: '👥',
        order: order ?? 999,
        deptId: one.id,
        ...under,
        count: count('team', id, factoryId),
        children: [],
      }))
    const teamless = count('unteamed', one.id, factoryId)
    const rest: UnitNode[] =
      ofTeams.length && teamless
        ? [
            {
              type: 'unteamed',
              id: `unteamed_${one.id}_${factoryId || 'co'}`,
              label: WITHOUT_TEAM,
              icon: '👤',
              order: 0,
              deptId: one.id,
              ...under,
              count: teamless,
              children: [],
            },
          ]
        : []
    return {
      type: 'department',
      id: one.id,
      label: nameOfDepartment(one),
      icon: '🏢',
      order: one.order,
      ...under,
      count: count('department', one.id, factoryId),
      children: sortByOrder([...rest, ...ofTeams]),
    }
  }

  const ofFactories = factories.map(({ id, name, icon, order }): UnitNode => ({
    type: 'factory',
    id,
    label: name || id,
    icon: icon || '🏭',
    order,
    count: count('factory', id),
    children: sortByOrder(departments.filter((one) => one.factory === id).map((one) => department(one, id))),
  }))
  const ofCompany = departments.filter((one) => !one.factory).map((one) => department(one))
  return { ...WHOLE, icon: '🏛️', count: people.length, children: sortByOrder([...ofFactories, ...ofCompany]) }
}

/** Everybody of a unit, also who has left. */
export function peopleIn(unit: Unit, people: readonly Employee[], departments: readonly DepartmentRow[]) {
  if (unit.type === 'factory') return people.filter((person) => factoryOf(person, departments) === unit.id)
  if (unit.type === 'team') return people.filter(({ team }) => team === unit.id)
  if (unit.type === 'unteamed') return people.filter(({ department, team }) => department === unit.deptId && !team)
  if (unit.type !== 'department') return [...people]
  const factory = departments.find(({ id }) => id === unit.id)?.factory || unit.factoryId
  return people.filter((person) => worksIn(person, unit.id) && (!factory || factoryOf(person, departments) === factory))
}

/** The unit and all below it. */
export const withChildren = (node: UnitNode): UnitNode[] => [node, ...node.children.flatMap(withChildren)]

export const unitOf = ({ type, id, label, deptId, factoryId }: UnitNode): Unit => ({
  type,
  id,
  label,
  ...(deptId && { deptId }),
  ...(factoryId && { factoryId }),
})

/** A unit as it is now; in place of one that was deleted the department that it belonged to, else the whole company. */
export function unitNow(root: UnitNode, { id, deptId }: Pick<Unit, 'id' | 'deptId'>): Unit {
  const all = withChildren(root)
  const found = all.find((node) => node.id === id) ?? all.find((node) => node.id === deptId)
  return found ? unitOf(found) : WHOLE
}
