// Who begins to lead others is asked for a password and a recovery address of his own: whoever made his account may know
// the present ones.
import { readerOf, rightsIn } from '#backend/rules/kept-rights'
import { decisive, leads, readerAfter, same } from '#backend/rules/rights-given'
import { rightsOf } from '#backend/rules/rights-of'
import { TEAMS } from '#records/departments'
import { EMPLOYEE_POSITIONS, PERSONNEL } from '#records/personnel'
import { ALL } from '#utils/rights'
import { onWrite, type Written } from './index'

function look({ backend: { store, identity, documents }, path, before }: Written, uid: unknown) {
  if (typeof uid !== 'string' || !uid) return
  // Administrators need no detour.
  if (identity.makersOf(uid).every((maker) => rightsIn(store, maker).has(ALL))) return
  const now = readerOf(store)
  const old = rightsOf(readerAfter(now, new Map([[path, before]])), uid)
  if (![...rightsOf(now, uid)].some((right) => leads(right) && !old.has(right))) return
  identity.askForPassword(uid)
  documents.delete(`accountRecovery/${uid}`)
}

onWrite(PERSONNEL, (written) => {
  const { id, before, after } = written
  if (after && decisive.some((field) => !same(before?.[field], after[field]))) look(written, id)
})
onWrite(TEAMS, (written) => look(written, written.after?.managerId))
onWrite(EMPLOYEE_POSITIONS, (written) => look(written, written.after?.userId))
