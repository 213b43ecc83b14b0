// What people are called. Many records name somebody twice: by account or number, which the server goes by, and as people
// read it.
import type { Data } from '#backend/contract'
import type { Condition } from '#backend/documents/admin'
import type { Declaration } from '#records/declaration'
import { COL } from '#records/garden'
import { type Personnel, PERSONNEL } from '#records/personnel'
import type { Worker } from '#records/workers'
import { personLabel } from '#iso/core/person-name'
import { userName } from '#utils/current-user'
import { fold, isDocumentId } from '#utils/text'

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
  const person = uid ? (known.get(`${PERSONNEL}/${String(uid)}`) as (Personnel & { ten?: string }) | null) : null
  if (!person || typeof name !== 'string' || !name) return false
  const { hoTen, ten, username, email } = person
  const names = [hoTen, person.name, ten, username, email, userName(person), personLabel(person)]
  // An accent may have been corrected since.
  return names.includes(name) || (names.some((one) => fold(one) === fold(name)) && !isOfAnother(known, uid, name))
}

/** The names that stand beside an account: `approvedBy` and `approvedByName`, `userId` and `userName`, `tao_boi` and `tao_boi_ten`. */
function namesBeside(uid: string, value: unknown): string[] {
  if (!value || typeof value !== 'object') return []
  const record = value as Data
  return Object.entries(record).flatMap(([field, one]) => {
    if (one !== uid) return namesBeside(uid, one)
    const beside = [`${field}Name`, field.replace(/Id$/, 'Name'), `${field}_ten`].filter((name) => name !== field)
    return beside.flatMap((name) => (typeof record[name] === 'string' ? record[name] : []))
  })
}
/** A colleague's name that somebody writes beside his own account: lists and prints show that alone. */
export function signedAs(known: Known, uid: string, before: Data, after: Data): string | undefined {
  const old = new Set(namesBeside(uid, before))
  const names = new Set(namesBeside(uid, after))
  return [...names].find((name) => !old.has(name) && !isNameOf(known, uid, name) && isOfAnother(known, uid, name))
}

type Pair = readonly [kind: 'accounts' | 'workers', id: string, name: string]

/** Of the record, and of what its maps and lists hold. */
function pairsIn(value: unknown, declaration: Declaration): Pair[] {
  if (!value || typeof value !== 'object') return []
  const record = value as Data
  const own = (['accounts', 'workers'] as const).flatMap((kind) =>
    Object.entries(declaration[kind] ?? {}).flatMap(([id, name]): Pair[] =>
      record[id] && record[name] ? [[kind, String(record[id]), String(record[name])]] : [],
    ),
  )
  return [...own, ...Object.values(record).flatMap((one) => pairsIn(one, declaration))]
}

/** A number that the register does not know, or an older record's address in place of the account, tells nothing. */
function isBorrowed(known: Known, [kind, id, name]: Pair) {
  const at = (collection: string, place: string) => (isDocumentId(place) ? known.get(`${collection}/${place}`) : null)
  if (kind === 'accounts') return !!at(PERSONNEL, id) && !isNameOf(known, id, name) && isOfAnother(known, id, name)
  const places = [id, ...known.earlier(COL.workers, 'idnhanvien', '==', id).map((worker) => String(worker.id))]
  const own = places.flatMap((place) => (at(COL.workers, place) as Partial<Worker> | null) ?? [])
  const isOwn = !own.length || own.some((worker) => fold(worker.ten_nhanvien) === fold(name))
  return !isOwn && known.earlier(COL.workers, 'ten_nhanvien', '==', name).length > 0
}

/**
 * A colleague's name that stands beside somebody else's account or number. One that nobody has is that of a former colleague,
 * or of before it was corrected; `before`: records that may have had it so already.
 */
export function borrowedName(known: Known, declaration: Declaration, now: () => Data, before: () => Data[]) {
  if (!declaration.accounts && !declaration.workers) return undefined
  const borrowed = pairsIn(now(), declaration).filter((pair) => isBorrowed(known, pair))
  if (!borrowed.length) return undefined
  const old = new Set(before().flatMap((one) => pairsIn(one, declaration).map(String)))
  return borrowed.find((pair) => !old.has(String(pair)))?.[2]
}
