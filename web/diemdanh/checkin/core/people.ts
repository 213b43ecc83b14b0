// Who can be checked in by hand: people with a face enrolment, then everybody else who works here, with an account or
// without one: whoever refuses the use of his face has no enrolment.
import type { FaceEnrolment } from '#records/faces'
import { isEmployed, type Personnel, nameOfPerson, employeeNumber } from '#records/personnel'
import { unaccented, matchesQuery } from '#utils/text'
import type { Person } from './record'

export interface Listed extends Person {
  employeeCode: string
  assignedLot: string
  /** The unit of a worker whom others lead: his check-in waits for them. */
  elsewhere?: string
  photo?: string
}
/** Older imports have left numbers there: one of them would stop the whole list. */
const plainText = (value: unknown) => String(value ?? '')

/** `workers` are those of the gardens, under the ids that their enrolments would have; a leader's `own` are met each day. */
export function peopleOf(
  faces: [id: string, face: FaceEnrolment][],
  staff: [id: string, person: Personnel][],
  workers: readonly { id: string; name: string; code: string; own?: boolean; elsewhere?: string }[] = [],
): Listed[] {
  const gone = new Set(staff.filter(([, person]) => !isEmployed(person)).map(([id]) => id))
  const enrolled = faces
    .filter(([id]) => !gone.has(id))
    .map(([id, { name, employeeCode, assignedLot = '', faceImages }]) => {
      return {
        id,
        name: plainText(name),
        employeeCode: plainText(employeeCode),
        assignedLot,
        photo: faceImages?.[0]?.url,
      }
    })
  const known = new Set(faces.map(([id]) => id))
  const others = staff.flatMap(([id, person]) => {
    const name = nameOfPerson(person)
    if (!name || known.has(id) || gone.has(id)) return []
    const code = employeeNumber(person)
    return [{ id, name: plainText(name), employeeCode: plainText(code), assignedLot: '' }]
  })
  const listed = new Set([...known, ...staff.map(([id]) => id)])
  const withoutAccount = (isOwn: boolean) =>
    workers
      .filter(({ id, name, own = false }) => name && !listed.has(id) && own === isOwn)
      .map(({ id, name, code: employeeCode, elsewhere }) => ({ id, name, employeeCode, assignedLot: '', elsewhere }))
  return [...enrolled, ...withoutAccount(true), ...others, ...withoutAccount(false)]
}

/** At dawn, with gloves, nobody types accents: who is called Hoa stands before all Hoàngs, and Yến before all Nguyễns. */
export function findPeople(people: readonly Listed[], text: string) {
  const typed = unaccented(text)
  const distance = ({ name }: Listed) => {
    const called = ` ${unaccented(name)}`
    if (called.endsWith(` ${typed}`)) return 0
    return typed.split(' ').every((word) => called.includes(` ${word}`)) ? 1 : 2
  }
  return people
    .filter(({ name, employeeCode }) => matchesQuery(text, name, employeeCode))
    .sort((a, b) => distance(a) - distance(b))
}
