// What people are called. Many records name somebody twice: by account or number, which the server goes by, and as people
// read it.
import type { Data } from '#backend/contract'
import type { Condition } from '#backend/documents/admin'
import { type Personnel, PERSONNEL, nameOfPerson } from '#records/personnel'
import { personLabel } from '#iso/core/person-name'
import { unaccented } from '#utils/text'

/** As rules are asked (`Ask`). */
interface Known {
  get: (path: string) => Data | null
  earlier: (collection: string, ...where: Condition) => Data[]
}

/** Older records of people have the second alone. */
export const fullNames = ['hoTen', 'name'] as const
export const isOfAnother = ({ earlier }: Pick<Known, 'earlier'>, uid: unknown, name: unknown): boolean =>
  fullNames.some((field) => earlier(PERSONNEL, field, '==', name).some(({ id }) => id !== uid))

/** Is this person called so? For what others sign or approve by: a title or a remark beside the name is none. */
export function isNameOf(known: Known, uid: unknown, name: unknown): boolean {
  const person = uid ? (known.get(`${PERSONNEL}/${String(uid)}`) as Personnel | null) : null
  if (!person || typeof name !== 'string' || !name) return false
  const { hoTen, ten, username, email } = person
  const names = [hoTen, person.name, ten, username, email, nameOfPerson(person), personLabel(person)]
  // An accent may have been corrected since.
  return (
    names.includes(name) ||
    (names.some((one) => unaccented(one) === unaccented(name)) && !isOfAnother(known, uid, name))
  )
}
