// Who can be checked in by hand: people with a face enrolment, then everybody else who works here.
import type { FaceEnrolment } from '#records/faces'
import { isEmployed, type Personnel } from '#records/personnel'
import type { Person } from './record'

export interface Listed extends Person {
  employeeCode: string
  assignedLot: string
  photo?: string
}
/** Older records name the code otherwise. */
type Staff = Personnel & { displayName?: string; maNV?: string; maNhanVien?: string }

export function peopleOf(faces: [id: string, face: FaceEnrolment][], staff: [id: string, person: Staff][]): Listed[] {
  const gone = new Set(staff.filter(([, person]) => !isEmployed(person)).map(([id]) => id))
  const enrolled = faces
    .filter(([id]) => !gone.has(id))
    .map(([id, { name = '', employeeCode = '', assignedLot = '', faceImages }]) => {
      return { id, name, employeeCode, assignedLot, photo: faceImages?.[0]?.url }
    })
  const known = new Set(faces.map(([id]) => id))
  const others = staff.flatMap(([id, person]) => {
    const name = person.hoTen || person.name || person.displayName
    if (!name || known.has(id) || gone.has(id)) return []
    return [{ id, name, employeeCode: person.employeeCode || person.maNV || person.maNhanVien || '', assignedLot: '' }]
  })
  return [...enrolled, ...others]
}

const ROWS = 30
export function findPeople(people: readonly Listed[], text: string) {
  const part = text.trim().toLowerCase()
  const has = (value: string) => value.toLowerCase().includes(part)
  return people.filter(({ name, employeeCode }) => has(name) || has(employeeCode)).slice(0, ROWS)
}
