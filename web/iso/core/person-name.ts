// What a person is called in the management system, for its page and for the access rules.
import { type Personnel, nameOfPerson } from '#records/personnel'

/** Older lists carry the employee number or a remark behind the name: "Nguyễn Văn A (NV0012)", "A - NV0012". */
export const cleanPersonName = (raw: unknown) =>
  String(raw ?? '')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/ ?(?:\([^()]*\)|[-–|] ?[A-Z]{0,4}\d+)$/, '')
    .trim()

type Named = Pick<Personnel, 'hoTen' | 'name' | 'username' | 'email'> & { id?: string }
export const personLabel = (person: Named) => cleanPersonName(nameOfPerson(person)) || person.id || ''
