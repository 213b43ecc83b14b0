// People and departments as the forms of the management system offer them.
import type { SelectItem } from '#components/fields/select'
import { drafterOf, mayApproveFor } from '#iso/documents/core/workflow'
import { getDeptName, personLabel } from '#iso/names'
import { allDepartments, allPersonnel, hasIsoRole, isIsoAdmin } from '#iso/page'
import type { IsoDocument } from '#records/iso-documents'
import { canAct, cannotActNote, employeeNumber } from '#records/personnel'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { me } from '#utils/me'
import { toldApart } from '#utils/lists/namesakes'
import { byText } from '#utils/text'

/** The administration and the secretary write documents for every department, others for their own. */
export const choosesDepartment = () => isIsoAdmin() || hasIsoRole('iso_owner')

/** A view asks at every redraw; the same list again is not folded anew for the search. */
const kept = new Map<string, SelectItem[]>()
let size = ''
function once(key: string, make: () => SelectItem[]) {
  const now = `${allPersonnel.length}/${allDepartments.length}`
  if (size !== now) kept.clear()
  size = now
  const items = kept.get(key) ?? make()
  kept.set(key, items)
  return items
}

export const departmentItems = () =>
  once('departments', () =>
    allDepartments.map(({ id }) => ({ value: id, text: getDeptName(id) })).sort(byText(({ text }) => text)),
  )

/**
 * For whom a document, an audit or a correction can wait: it does so on his page. Of one department or of all. `keep` stays
 * among them, and comes first, whatever became of that person.
 */
export const personItemsOf = (department = '', keep = '') =>
  once(`${department}|${keep}`, () => makePeople(department, keep))

function makePeople(department: string, keep: string): SelectItem[] {
  const shown = toldApart(allPersonnel, (one) => ({ name: personLabel(one), code: employeeNumber(one) }))
  const item = (person: (typeof allPersonnel)[number]): SelectItem => ({
    value: person.id,
    text: `${shown(person)}${person.id === me.id ? ' [chính tôi]' : ''}${cannotActNote(person)}`,
    subtitle: person.department ? getDeptName(person.department) : '',
  })
  const offered = allPersonnel.filter((one) => canAct(one) && (!department || one.department === department))
  const kept = keep && !offered.some(({ id }) => id === keep) ? allPersonnel.find(({ id }) => id === keep) : undefined
  return (kept ? [kept, ...offered] : offered).map(item)
}

/** Who may approve all of these documents. */
export const approverItemsOf = (...documents: IsoDocument[]) =>
  once(`approvers|${documents.map(drafterOf).join()}`, () =>
    personItemsOf().filter(({ value }) =>
      documents.every((one) => mayApproveFor(one, value, { uid: me.id, isAdmin: isIsoAdmin() })),
    ),
  )

type Next = 'reviewer' | 'approver'
const lastKey = (kind: Next, department = '') => `iso_last_${kind}_${department || '_'}`

/** Who reviewed or approved for this department last, if that person is among those who are offered. */
export function lastPerson(kind: Next, department?: string, offered = personItemsOf()) {
  const last = deviceText(lastKey(kind, department)) ?? ''
  return offered.some(({ value }) => value === last) ? last : ''
}
export const rememberPerson = (kind: Next, department: string | undefined, uid: string) =>
  keepOnDevice(lastKey(kind, department), uid)
