// One small record for each account: does it approve, does it manage people in the laboratory. The server makes it of the
// assignments, for whoever cannot look through them all.
import type { LabAssignment, LabRights } from '#records/laboratory'
import type { Personnel } from '#records/personnel'
import { holdsOn } from '#chatluong/frame/core/assignments'

type Person = Pick<Personnel, 'email'> & { id: string }

/** Finds the account behind an assignment's `userId`: an id, or in older records an e-mail address or a user name. */
function accountFinder(people: readonly Person[]) {
  const ids = new Set(people.map(({ id }) => id))
  const byName = new Map<string, string>()
  const add = (name: string | undefined, id: string) => {
    // A name that two people have is nobody's: rights must not go to the wrong one.
    if (name) byName.set(name, (byName.get(name) ?? id) === id ? id : '')
  }
  for (const { email, id } of people) add(email, id)
  for (const { email, id } of people) add(email?.split('@')[0], id)
  return (userId = '') => (ids.has(userId) ? userId : (byName.get(userId) ?? ''))
}

const same = (a: LabRights, b: Partial<LabRights> | undefined) =>
  a.canManageHR === b?.canManageHR &&
  a.canApprove === b.canApprove &&
  a.assigned === b.assigned &&
  a.assignments.join() === b.assignments?.join()

/** What has to change in the stored records, by account. While an assignment cannot be tied to anybody, no right goes. */
export function rightsToStore(
  day: string,
  assignments: readonly LabAssignment[],
  people: readonly Person[],
  stored: ReadonlyMap<string, Partial<LabRights>>,
) {
  const account = accountFinder(people)
  const wanted = new Map<string, LabRights>()
  let unresolved = 0
  for (const one of assignments) {
    if (!holdsOn(day, one)) continue
    const id = account(one.userId)
    if (!id) {
      unresolved++
      continue
    }
    const before = wanted.get(id)
    wanted.set(id, {
      canManageHR: !!before?.canManageHR || one.permissions?.canManageHR === true,
      canApprove: !!before?.canApprove || one.permissions?.canApprove === true,
      assigned: true,
      assignments: [...(before?.assignments ?? []), one.id].sort(),
    })
  }
  const changes = new Map([...wanted].filter(([id, rights]) => !same(rights, stored.get(id))))
  if (!unresolved)
    for (const [id, { canManageHR, canApprove, assigned }] of stored)
      if (!wanted.has(id) && (canManageHR || canApprove || assigned))
        changes.set(id, { canManageHR: false, canApprove: false, assigned: false, assignments: [] })
  return { changes, unresolved }
}
