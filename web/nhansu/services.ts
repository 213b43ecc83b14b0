// `NhansuServices`: people with their sign-in accounts and private data, and the catalogs of the organisation.
import type { CatalogName } from '#records/catalogs'
import {
  type Department,
  DEPARTMENTS,
  type FactoryRecord,
  FACTORIES,
  type Position,
  POSITIONS,
  type Team,
  TEAMS,
  nameOfDepartment,
  nameOfPosition,
} from '#records/departments'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID, type FactoryRightsDocument, isAtFactories } from '#records/factory-rights'
import { FUEL_WALLETS, type FuelWallet } from '#records/fuel'
import { COL, type ManagerMap } from '#records/garden'
import { LAB_ASSIGNMENTS, type LabAssignment } from '#records/laboratory'
import {
  type Assignment,
  EMPLOYEE_POSITIONS,
  type EmployeePosition,
  isEmployed,
  type Personnel,
  PERSONNEL,
  type PersonnelPrivate,
  nameOfPerson,
} from '#records/personnel'
import type { DepartmentAccess } from '#records/rights'
import { FACTORY_MANAGERS, FACTORY_SETTINGS } from '#records/shift-schedules'
import { grantsByAccount } from '#sanluong/workforce/core/hr-grants'
import { applications } from '#utils/account/applications'
import { holdsOn } from '#chatluong/frame/core/assignments'
import { auth } from '#utils/server/backend'
import { inBatches } from '#utils/documents/batches'
import { CatalogCache } from '#utils/lists/catalog-cache'
import {
  answered,
  collection,
  db,
  deleteDoc,
  deleteField,
  doc,
  FieldPath,
  getDoc,
  getDocs,
  getDocsFromServer,
  limit,
  query,
  runTransaction,
  serverTimestamp,
  setDoc,
  updateDoc,
  where,
  writeBatch,
} from '#utils/db'
import { today } from '#utils/dates'
import { callFunction, fetchFunction } from '#utils/server/functions'
import { accountEmail } from '#utils/account/identity'
import { publish } from '#utils/modules'
import { createAccount } from '#utils/account/new-account'
import { builtInFactories, SHORTEST_PASSWORD } from './constants'
import {
  assignmentsOf,
  besideMain,
  byName,
  type DepartmentRow,
  employeeOf,
  misplaced,
  type PositionRow,
  positionsByPerson,
  type Row,
  splitPrivate,
  type TeamRow,
} from './core/people'
import { NhansuPerms } from './permissions'
import { NhansuState } from './state'

/**
 * These two fields belong in the `private/info` document under a person; main records may still
 * carry them from earlier.
 */
type Private = Pick<PersonnelPrivate, 'cccd' | 'bankAccount'>
/**
 * What a form hands over in one object, main and private fields mixed. It must pass through
 * `splitPrivate` before it is written, or private values would land in the main record.
 */
type Fields = Partial<Personnel> & Private
type Progress = (done: number, all: number) => void

const personRef = (id: string) => doc(db, PERSONNEL, id)
const privateRef = (id: string) => doc(db, PERSONNEL, id, 'private', 'info')
/** Older entries name the person in `personnelId`. */
async function heldBy(id: string, read = getDocsFromServer) {
  const named = (field: keyof EmployeePosition) => query(collection(db, EMPLOYEE_POSITIONS), where(field, '==', id))
  // Two queries, as one with both conditions would match only entries that carry the id in both
  // fields. Callers that go on to write keep the default read from the server, so they do not work
  // from a cached list.
  const found = await Promise.all([read(named('userId')), read(named('personnelId'))])
  // An entry with the id in both fields comes back twice. Keyed by document id it stays once:
  // results a, b and b, c give a, b, c.
  return [...new Map(found.flatMap((part) => answered(part).docs).map((one) => [one.id, one])).values()]
}
const stamp = () => ({ updatedAt: serverTimestamp() })
/**
 * These markers delete fields and are accepted only by an update or a merging set; a plain set
 * refuses them.
 */
const gone = { cccd: deleteField(), bankAccount: deleteField() }
/**
 * Looks at keys alone, so a key whose value is undefined or empty counts as a field.
 */
const hasFields = (fields: object) => Object.keys(fields).length > 0

/** What a person typed or cleared, over the older values of the main record; a value that is there already stays. */
const privatePart = (own: Private, older: Private, stored: Private | undefined): Private => ({
  ...(older.cccd && !stored?.cccd && { cccd: older.cccd }),
  ...(older.bankAccount &&
    !hasFields(misplaced({ bankAccount: stored?.bankAccount })) && {
      bankAccount: older.bankAccount,
    }),
  ...own,
})

/**
 * Both callers run this before their first request, so a password that is missing or too short
 * leaves no account or record touched.
 */
function checkPassword(password: string) {
  if (!password || password.length < SHORTEST_PASSWORD) throw new Error(`Mật khẩu ≥ ${SHORTEST_PASSWORD} ký tự`)
}

/**
 * Handed to `assignmentsOf` to turn ids into names. The lookups read the lists in `NhansuState` at
 * the moment of the call, so departments and positions have to be loaded before anybody is saved.
 */
const names = { department: NhansuState.deptName, position: NhansuState.posName }

/**
 * `Fields` is the caller's word for what the catalog holds; nothing checks the stored rows against
 * it.
 */
const rowsOf = async <Fields>(name: CatalogName) => CatalogCache.list<Fields>(db, name)

/** A new record, or what was changed in one since it was `shown`; a deleted one does not come back. */
async function saveRow<Fields extends object>(
  name: string,
  id: string | null | undefined,
  mine: Fields,
  shown?: Fields,
) {
  // Without an id (null, undefined or empty) the reference gets a fresh one here, before anything
  // is stored; that is how the new id can be returned at the end.
  const at = id ? doc(db, name, id) : doc(collection(db, name))
  // `shown` alone tells a new record from a changed one: without it `createdAt` is added, with it
  // only `updatedAt` is set. An id does not decide this.
  const stamps = { ...stamp(), ...(!shown && { createdAt: serverTimestamp() }) }
  const { saveForm } = await import('#components/forms/save-form') // the page begins without it
  await saveForm<Fields>({ at, shown, mine, stamps, waits: true, done: 'Đã lưu' })
  return at.id
}
/**
 * Resolves to the id of the record, a newly made one when none was passed.
 */
type SaveRow<Fields> = (
  id: string | null | undefined,
  fields: Partial<Fields>,
  shown?: Partial<Fields>,
) => Promise<string>

/**
 * One person is spread over the main record, the private document beneath it and entries in
 * `EMPLOYEE_POSITIONS`. A change that concerns both the main record and the private document goes
 * through one transaction or batch, so neither is stored without the other.
 */
export const NhansuServices = {
  // ---- people

  async loadCurrentUser(uid: string): Promise<Row<Personnel> | null> {
    const found = await getDoc(personRef(uid))
    // The account's uid is also the id of the person's document. `id` is spread last, so a stored
    // field of that name cannot displace it.
    return found.exists() ? { ...(found.data() as Personnel), id: uid } : null
  },

  async loadPersonnel() {
    // The two reads fail differently: without people the whole call rejects, without positions it
    // goes on with an empty list, and people appear with what their own records tell.
    const [people, positions] = await Promise.all([
      rowsOf<Personnel>(PERSONNEL),
      getDocs(collection(db, EMPLOYEE_POSITIONS))
        .then((found) => answered(found).docs.map((one) => ({ ...(one.data() as EmployeePosition), id: one.id })))
        .catch((error: unknown) => {
          console.warn('[personnel]', error)
          return []
        }),
    ])
    // Grouped once, so that joining takes one lookup per person. Somebody without entries passes
    // undefined to `employeeOf`.
    const held = positionsByPerson(positions)
    return people.map((one) => employeeOf(one, held.get(one.id))).sort(byName)
  },

  async loadPersonnelPrivate(id: string) {
    // Undefined for somebody whose private document was never written; a refused read rejects
    // instead.
    return (await getDoc(privateRef(id))).data() as PersonnelPrivate | undefined
  },

  /** Whose identity card has this number: signatures are asked for by it, from whoever it belongs to. */
  holdersOfCard: (cccd: string) => callFunction<string[]>('holdersOfCard', { cccd }),
  /** The same for each of a list. */
  holdersOfCards: (cards: readonly string[]) => callFunction<string[][]>('holdersOfCards', { cards }),

  async savePersonnelPrivate(id: string, data: Private) {
    // Main fields in `data` are dropped here without a word, and if no private field is left,
    // nothing is written.
    const { own } = splitPrivate(data)
    // The merge creates the document where there is none and keeps what is not given: a change of
    // `cccd` alone leaves a stored `bankAccount` as it was.
    if (id && hasFields(own)) await setDoc(privateRef(id), { ...own, ...stamp() }, { merge: true })
  },

  /** `look` sees the record as it is stored by now. One commit: main record, its assignments, and the private part with what older records held at the wrong place. */
  async savePersonnel(id: string | null | undefined, changes: Fields, look?: (stored: Personnel) => void) {
    // A person's document id is the uid of his account, so a record cannot start here.
    if (!id) throw new Error('Use createPersonnel() for new users (needs Auth)')
    const { main, own } = splitPrivate(changes)
    // The function may run again when somebody else writes the record meanwhile. It should
    // therefore change nothing outside the transaction, and `look` must bear being called more
    // than once.
    await runTransaction(db, async (transaction) => {
      const stored = (await transaction.get(personRef(id))).data() as (Personnel & Private) | undefined
      if (!stored) throw new Error('Không còn hồ sơ của người này.')
      // Runs before any write, so an error thrown in `look` ends the save with nothing stored.
      look?.(stored)
      // Only administrators reach the private part; elsewhere older values wait for one of them.
      const older = NhansuPerms.isAdmin(NhansuState.currentUser) ? misplaced(stored) : {}
      // Firestore wants all reads of a transaction before its first write, so this is fetched here
      // though it is needed only at the end. With no older values there is nothing to compare, and
      // the read is saved.
      const before = hasFields(older)
        ? ((await transaction.get(privateRef(id))).data() as Private | undefined)
        : undefined
      const moved = hasFields(older) || hasFields(own)
      // The assignments are worked out from the stored record with the changes laid over it. If
      // only the department changes from d1 to d2 and the stored position is p1, `assignmentsOf`
      // sees d2 with p1.
      transaction.update(personRef(id), {
        ...main,
        ...assignmentsOf({ ...stored, ...main }, names),
        ...(moved && gone),
        ...stamp(),
      })
      // For an administrator, with `cccd` 1 still in the main record, no private document yet and
      // `bankAccount` 2 typed, this writes both 1 and 2. What was typed comes last in
      // `privatePart` and so wins over an older value.
      if (moved) transaction.set(privateRef(id), { ...privatePart(own, older, before), ...stamp() }, { merge: true })
    })
    return id
  },

  /** When the record cannot be stored, the account goes again. */
  async createPersonnelWithAuth(username: string, password: string, fields: Fields) {
    checkPassword(password)
    // The trimmed name serves the search, the address and the record, so that the three agree.
    const name = username.trim()
    const same = query(collection(db, PERSONNEL), where('username', '==', name), limit(1))
    const taken = await getDocs(same).catch((error: unknown) => console.warn('[personnel]', error)) // the account tells
    // `taken` is undefined when the search failed; creation then goes on.
    if (taken?.size) {
      const holder = taken.docs[0]!.data() as Personnel
      // The record of somebody who has left still occupies its username, so the message says whose
      // it is.
      const whose = isEmployed(holder) ? '' : ` (của ${nameOfPerson(holder)}, đã nghỉ việc): chọn tên khác`
      throw new Error(`Username đã tồn tại trong danh sách nhân sự${whose}`)
    }
    const email = accountEmail(name)
    const { main, own } = splitPrivate(fields)
    // The callback gets the uid of the new account and returns the promise of the commit. Without
    // that return `createAccount` could not learn that storing failed.
    return createAccount(email, password, (uid) => {
      const at = serverTimestamp()
      // The username, address and times stand after the form's fields, so nothing in `fields` can
      // replace them.
      const record = { ...main, ...assignmentsOf(main, names), username: name, email, createdAt: at, updatedAt: at }
      // One batch for both documents: either the person is stored with his private part or not at
      // all.
      const batch = writeBatch(db)
      batch.set(personRef(uid), record)
      if (hasFields(own)) batch.set(privateRef(uid), { ...own, updatedAt: at }, { merge: true })
      return batch.commit()
    })
  },

  async setUserPassword(uid: string, newPassword: string) {
    if (!uid) throw new Error('Thiếu tài khoản đích')
    checkPassword(newPassword)
    if (!auth.currentUser) throw new Error('Chưa đăng nhập')
    // The client library changes the password of the signed-in account only, so another person's
    // goes through a function on the server.
    const response = await fetchFunction('hrSetUserPasswordHttp', {
      method: 'POST',
      body: JSON.stringify({ uid, newPassword }),
    })
    // An answer that is not JSON becomes an empty object, and the check below then reports the
    // status: an HTML page with status 502 ends as "Lỗi máy chủ (502)".
    const answer = (await response.json().catch(() => ({}))) as { success?: boolean; error?: string }
    // Both signs are required: a status of 200 without `success: true` is an error, too.
    if (!response.ok || answer.success !== true) throw new Error(answer.error || `Lỗi máy chủ (${response.status})`)
    return true
  },

  async setEmployeeOrder(id: string, department: string, order?: number | string | null) {
    if (!id || !department) throw new Error('Cần empId + deptId')
    // Zero is an order like any other, so a plain test for falsy values would delete it. Only
    // null, undefined and the empty string remove the entry; '3' is stored as the number 3.
    const none = order === null || order === undefined || order === ''
    // A path made of parts keeps a department id with a dot in one piece, where a dotted string
    // would be split. Only this department's order changes, the others in the map stay.
    const path = new FieldPath('orderByDept', department)
    await updateDoc(personRef(id), path, none ? deleteField() : Number(order), 'updatedAt', serverTimestamp())
  },

  async migratePersonnelPrivate(people: readonly Row<Personnel & Private>[], progress?: Progress) {
    const result = { migrated: 0, skipped: 0 }
    // One person after the other. A failure stops the run, but those before it are finished, and
    // in a new run with freshly loaded people they no longer count as misplaced.
    for (const [at, { id, ...person }] of people.entries()) {
      if (hasFields(misplaced(person))) {
        await runTransaction(db, async (transaction) => {
          // The list may be older than the store, so the record is read again and only what it
          // holds now is moved.
          const older = misplaced(((await transaction.get(personRef(id))).data() ?? {}) as Private)
          if (!hasFields(older)) return
          const before = (await transaction.get(privateRef(id))).data() as Private | undefined
          // Nothing was typed, hence the empty first part. If the private document has `cccd` 5
          // and the main record 4, then 5 stays and 4 is only removed.
          transaction.set(privateRef(id), { ...privatePart({}, older, before), ...stamp() }, { merge: true })
          // In the same commit as the copy, so a value cannot vanish from the old place without
          // having reached the new one.
          transaction.update(personRef(id), gone)
        })
        result.migrated++
      } else result.skipped++
      progress?.(at + 1, people.length)
    }
    return result
  },

  /** Once, for records from before the assignments: the roles of positions follow them. */
  async migrateAssignments(
    people: readonly Row<Personnel>[],
    departments: readonly DepartmentRow[],
    positions: readonly PositionRow[],
    progress?: Progress,
  ) {
    const placed = people.filter(({ department, position }) => department || position)
    // Names come from the lists passed in, not from `NhansuState`. A unit that is not in them gets
    // an empty name, while its id is kept.
    const department = new Map(departments.map((one) => [one.id, nameOfDepartment(one)]))
    const position = new Map(positions.map((one) => [one.id, nameOfPosition(one)]))
    let updated = 0
    await inBatches(db, placed, (batch, person) => {
      const main = {
        isPrimary: true,
        departmentId: person.department || '',
        departmentName: department.get(person.department ?? '') ?? '',
        positionId: person.position || '',
        positionName: position.get(person.position ?? '') ?? '',
      }
      // Replaces the whole `assignments` array with this single entry, so whatever stood there
      // before is gone.
      batch.update(personRef(person.id), { assignments: [main], positionId: main.positionId, ...stamp() })
      progress?.(++updated, people.length)
    })
    // Skipped are those with neither department nor position: 10 people of whom 8 are placed give
    // 2.
    return { updated, skipped: people.length - placed.length }
  },

  // ---- the organisation

  loadManagedTeams: async (uid: string): Promise<TeamRow[]> =>
    (await rowsOf<Team>(TEAMS)).filter(({ managerId }) => managerId === uid),
  /** Cards that go on filling at the pumps after their holder has left. */
  async fuelCardsOf(uid: string) {
    const wallet = (await getDoc(doc(db, FUEL_WALLETS, uid))).data() as FuelWallet | undefined
    return wallet?.the ?? []
  },

  /** Where else he was given teams or factories by his name: pages with lists of their own. */
  async chargesOf(uid: string) {
    // Started here and awaited further down, so this query runs beside the five reads that follow.
    const tasks = getDocs(query(collection(db, LAB_ASSIGNMENTS), where('userId', '==', uid)))
    // The names on the left follow the order of the paths below; a path added or moved needs the
    // same change here. One refused read rejects the whole call.
    const [teams, points, files, factories, rights] = await Promise.all(
      [
        `${COL.config}/doi_managers`,
        `${COL.config}/to_managers`,
        `${COL.rights}/hr_access`,
        `${FACTORY_SETTINGS}/${FACTORY_MANAGERS}`,
        `${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`,
      ].map(async (path) => (await getDoc(doc(db, path))).data()),
    )
    // A missing document, a person not in the map and an empty list all give false: with `u1: []`
    // u1 is not named, with `u1: ['x']` he is.
    const isNamed = (managers: unknown) => !!(managers as ManagerMap | undefined)?.map?.[uid]?.length
    const atFactories = isNamed(factories) || isAtFactories((rights as FactoryRightsDocument | undefined) ?? null, uid)
    const inLaboratory = answered(await tasks).docs.some((one) => holdsOn(today(), one.data() as LabAssignment))
    const inGardens = isNamed(teams) || isNamed(points) || !!grantsByAccount(files)[uid]
    // The false entries are filtered out, so gardens and laboratory without factories give two
    // names.
    return [inGardens && 'Sản lượng vườn', atFactories && 'Nhà máy', inLaboratory && 'Kiểm nghiệm'].filter(
      (one) => !!one,
    )
  },
  /** Applications whose departments the administration has named, without this one: its people do not find them in the menu. */
  async closedTo(department: string) {
    const { docs } = await getDocs(collection(db, 'appPermissions'))
    return docs.flatMap((one) => {
      // A document without `departments` counts as an empty list: unless `allowAll` is set, it is
      // closed to every department.
      const { allowAll, departments = [] } = one.data() as DepartmentAccess
      const named = !allowAll && !departments.includes(department)
      // The empty array makes `flatMap` drop the entry. That happens when the application is open
      // to the department, and when the document id fits no known application. With `departments:
      // ['a']`, asking for b gives the name and asking for a gives nothing.
      return (named && applications.find(({ id }) => one.id === `${id}_department_access`)?.name) || []
    })
  },
  loadDepartments: () => rowsOf<Department>(DEPARTMENTS),
  loadPositions: () => rowsOf<Position>(POSITIONS),
  loadTeams: () => rowsOf<Team>(TEAMS),
  loadFactories: () => rowsOf<FactoryRecord>(FACTORIES),

  saveDepartment: ((id, fields, shown) => saveRow(DEPARTMENTS, id, fields, shown)) as SaveRow<Department>,
  savePosition: ((id, fields, shown) => saveRow(POSITIONS, id, fields, shown)) as SaveRow<Position>,
  saveTeam: ((id, fields, shown) => saveRow(TEAMS, id, fields, shown)) as SaveRow<Team>,
  /** A built-in factory gets its document with the first change. */
  saveFactory: ((id, fields, shown) =>
    saveRow(
      FACTORIES,
      id,
      fields,
      builtInFactories.some((one) => one === shown) ? undefined : shown,
    )) as SaveRow<FactoryRecord>,

  // Removes this one document; the call does not touch people or teams that still carry its id.
  deleteDepartment: (id: string) => deleteDoc(doc(db, DEPARTMENTS, id)),
  deletePosition: (id: string) => deleteDoc(doc(db, POSITIONS, id)),
  deleteTeam: (id: string) => deleteDoc(doc(db, TEAMS, id)),
  deleteFactory: (id: string) => deleteDoc(doc(db, FACTORIES, id)),

  // ---- positions held beside the main one

  async loadEmployeePositions(id: string): Promise<Row<EmployeePosition>[]> {
    // For display a cached answer will do, so the read from the server is replaced by `getDocs`.
    return (await heldBy(id, getDocs)).map((one) => ({ ...(one.data() as EmployeePosition), id: one.id }))
  },
  /** Those that stand in the person's own record, from former days. */
  async loadOlderPositions(id: string) {
    const person = (await getDoc(doc(db, PERSONNEL, id))).data() as Personnel | undefined
    return besideMain(person?.assignments ?? [])
  },
  async deleteOlderPosition(id: string, { departmentId, positionId }: Assignment) {
    // The array is written back as a whole, so it has to be read in the same transaction, or an
    // assignment added meanwhile would be lost.
    await runTransaction(db, async (transaction) => {
      const place = doc(db, PERSONNEL, id)
      const { assignments = [] } = ((await transaction.get(place)).data() ?? {}) as Personnel
      // Searched among those beside the main one, so the main assignment is not a candidate even
      // with the same department and position.
      const ended = besideMain(assignments).filter(
        (one) => one.departmentId === departmentId && one.positionId === positionId,
      )
      // `includes` compares objects by identity, so this relies on `besideMain` handing on the
      // very elements of the array and not copies.
      transaction.update(place, { assignments: assignments.filter((one) => !ended.includes(one)), ...stamp() })
    })
  },
  /** A primary one takes the place of the former. */
  async addEmployeePosition(fields: EmployeePosition) {
    const added = doc(collection(db, EMPLOYEE_POSITIONS))
    const batch = writeBatch(db)
    // The former entries lose the mark in the batch that stores the new one, so no reader finds
    // the change half done. `userId` must be filled in for a primary entry.
    if (fields.isPrimary) for (const { ref } of await heldBy(fields.userId!)) batch.update(ref, { isPrimary: false })
    batch.set(added, fields)
    await batch.commit()
    return added.id
  },
  deleteEmployeePosition: (id: string) => deleteDoc(doc(db, EMPLOYEE_POSITIONS, id)),

  async setPrimaryEmployeePosition(id: string, entry?: string | null) {
    const batch = writeBatch(db)
    // Every entry of the person is written, not just the chosen one: with a, b, c and b chosen, a
    // and c become false. Without `entry` no id matches, and none is primary.
    for (const one of await heldBy(id)) batch.update(one.ref, { isPrimary: one.id === entry })
    await batch.commit()
  },
}

publish({ NhansuServices })
