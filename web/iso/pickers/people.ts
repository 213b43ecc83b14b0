// People and departments as the forms of the management system offer them.
import type { Item } from '#components/select'
import { getDeptName, personLabel } from '#iso/names'
import { allDepartments, allPersonnel, hasIsoRole, me } from '#iso/page'
import { isEmployed } from '#records/personnel'
import { modules } from '#utils/modules'
import { byText } from '#utils/text'

/** The administration and the secretary write documents for every department, others for their own. */
export const choosesDepartment = () => !!modules.isAdmin || hasIsoRole('iso_owner')

export const departmentItems = (): Item[] =>
  allDepartments.map(({ id }) => ({ value: id, text: getDeptName(id) })).sort(byText(({ text }) => text))

/**
 * Who works here, of one department or of all. `keep` stays among them, and comes first, whatever became of that person.
 */
export function personItemsOf(department = '', keep = ''): Item[] {
  const item = (person: (typeof allPersonnel)[number]): Item => ({
    value: person.id,
    text: `${personLabel(person)}${person.id === me() ? ' [chính tôi]' : ''}`,
    subtitle: person.department ? getDeptName(person.department) : '',
  })
  const offered = allPersonnel.filter((one) => isEmployed(one) && (!department || one.department === department))
  const kept = keep && !offered.some(({ id }) => id === keep) ? allPersonnel.find(({ id }) => id === keep) : undefined
  return (kept ? [kept, ...offered] : offered).map(item)
}
