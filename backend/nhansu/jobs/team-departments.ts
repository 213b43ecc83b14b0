// A department belongs to a team by its name alone. When another team takes that name, the department goes on with its own
// one: its people would get the faces, check-ins and rights of strangers. People bear the name of their department.
import type { Backend } from '#backend/services'
import { isSameUnit, unitsNamed } from '#diemdanh/enrolment/core/roster'
import { DEPARTMENTS, nameOfDepartment } from '#records/departments'
import { COL } from '#records/garden'
import { PERSONNEL } from '#records/personnel'
import type { Unit } from '#records/units'
import { correct } from '#backend/jobs/correct'
import { onChange, onWrite } from '#backend/jobs/index'

function keepDepartments({ documents }: Backend, id: string, before: Unit | null, after: Unit) {
  const others = documents.list(COL.doi).flatMap((one) => (one.id === id ? [] : { ...one.data, id: one.id }))
  const [was, is] = [before, after].map((unit) => [...others, ...(unit ? [{ ...unit, id }] : [])]) as [
    typeof others,
    typeof others,
  ]
  const departments = documents.list(DEPARTMENTS)
  for (const { path, data } of departments) {
    const [owner] = unitsNamed(was, nameOfDepartment(data))
    const name = owner?.ten_doi
    if (!name || owner.id === id || unitsNamed(is, nameOfDepartment(data)).some((one) => one.id === owner.id)) continue
    // Somebody has already made one for each of the two.
    if (!departments.some((one) => isSameUnit(nameOfDepartment(one.data), name))) documents.update(path, { name })
  }
}

onWrite(COL.doi, ({ backend, id, before, after }) => {
  if (after?.ten_doi && after.ten_doi !== before?.ten_doi) keepDepartments(backend, id, before, after)
})

/** The other way round: the personnel office gives a department a new name, which its team goes by from now on. */
function keepUnits({ documents }: Backend, old: string, name: string) {
  const departments = documents.list(DEPARTMENTS)
  const bearing = (one: string) => departments.filter(({ data }) => isSameUnit(nameOfDepartment(data), one)).length
  if (bearing(old)) return // of two that had one name the other goes on with the team
  const units = documents.list(COL.doi).map(({ path, data }) => ({ ...data, path }))
  // Nor may people of another department that is called so come by the team's faces and check-ins.
  const isTaken = bearing(name) > 1 || unitsNamed(units, name).length > 0
  for (const { path, tenPhong = [] } of unitsNamed(units, old)) {
    const others = tenPhong.filter((one) => !isSameUnit(one, old))
    if (!isTaken || others.length < tenPhong.length)
      documents.update(path, { tenPhong: isTaken ? others : [...others, name] })
  }
}

onChange(DEPARTMENTS, nameOfDepartment, ({ backend, id, before, after }) => {
  const { documents } = backend
  const [old, name] = [nameOfDepartment(before), nameOfDepartment(after)]
  if (!name) return
  if (old) keepUnits(backend, old, name)
  correct(documents, PERSONNEL, {}, ({ assignments: held }) => {
    const isHere = Array.isArray(held) && held.some((one) => one?.departmentId === id)
    if (!isHere) return undefined
    return { assignments: held.map((one) => (one?.departmentId === id ? { ...one, departmentName: name } : one)) }
  })
})
