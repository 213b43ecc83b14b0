// A new garden team is a department of the same name, too: to it its leader belongs, and by it the attendance knows his people.
// It goes with the team while nobody belongs to it.
import { onWrite } from '#backend/jobs/index'
import { BEGINNING } from '#backend/outside/stand-ins'
import { isSameUnit, unitsNamed } from '#diemdanh/enrolment/core/roster'
import { type Department, DEPARTMENTS, TEAMS, nameOfDepartment } from '#records/departments'
import { COL } from '#records/garden'
import { EMPLOYEE_POSITIONS, PERSONNEL } from '#records/personnel'
import { isProductionTeam, type Unit } from '#records/units'

const members: [collection: string, field: string][] = [
  [PERSONNEL, 'department'],
  [EMPLOYEE_POSITIONS, 'departmentId'],
  [TEAMS, 'department'],
  [DEPARTMENTS, 'parentId'],
]

onWrite(COL.doi, ({ backend: { documents }, id, before, after }) => {
  const team = after as Unit | null
  const isUsed = () => members.some(([of, field]) => documents.count(of, { where: [[field, '==', id]] }))
  // Somebody may give a team the id of an office.
  const known = documents.get<Department>(`${DEPARTMENTS}/${id}`)
  const isItsOwn = known && before && unitsNamed([before as Unit], nameOfDepartment(known)).length > 0
  if (!after && isItsOwn && !isUsed()) documents.delete(`${DEPARTMENTS}/${id}`)
  if (before || known || !team?.ten_doi || !isProductionTeam(team)) return
  if (!documents.get(BEGINNING)) return // the sample's departments are still to come
  const departments = documents.list<Department>(DEPARTMENTS).map(({ data }) => data)
  if (departments.some((one) => isSameUnit(nameOfDepartment(one), team.ten_doi!))) return
  const now = new Date()
  documents.set(`${DEPARTMENTS}/${id}`, { name: team.ten_doi, createdAt: now, updatedAt: now })
})
