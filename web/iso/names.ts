// People, departments, standards and levels as the screens of the management system name them.
import { redraw } from '#components/screens'
import { departmentAbove, nameOfDepartment } from '#records/departments'
import type { IsoDocument } from '#records/iso-documents'
import { cannotActNote } from '#records/personnel'
import { STANDARDS } from './constants'
import { personLabel } from './core/person-name'
import { allDepartments, allDocs, personOf } from './page'
import { cachedResultInTurns } from '#utils/lists/reckoned'
import { sortInTurns } from '#utils/page/slices'
import { byText } from '#utils/text'

export { cleanPersonName, personLabel } from './core/person-name'

/** By their account; '' for none, the account itself for who is not in the lists. */
export function getPersonName(id: string | null | undefined): string {
  const person = personOf(id)
  return person ? personLabel(person) : (id ?? '')
}

/** Of somebody for whom work waits: says so when it waits in vain. */
export const getDoerName = (id: string | null | undefined) => `${getPersonName(id)}${cannotActNote(personOf(id)) ?? ''}`

/** Has somebody who is reminded of the document and can revise it: not only a name of who has left. */
export const hasOwner = ({ owner }: Pick<IsoDocument, 'owner'>) => !!owner && !cannotActNote(personOf(owner))

/** Each factory has its "Ca 1": what stands above them tells those apart. */
export function getDeptName(id: string | null | undefined): string {
  const found = id ? allDepartments.find((one) => one.id === id) : undefined
  const name = found && nameOfDepartment(found)
  if (!name) return id ?? ''
  const isAlone = allDepartments.every((one) => one === found || nameOfDepartment(one) !== name)
  const above = !isAlone && departmentAbove(found, allDepartments)
  return above ? `${name} (${nameOfDepartment(above)})` : name
}

/** A department and all above it. */
export function unitsOf(id: string | undefined): string[] {
  const units: string[] = []
  let at = allDepartments.find((one) => one.id === id)
  for (; at && !units.includes(at.id); at = departmentAbove(at, allDepartments)) units.push(at.id)
  return units.length || !id ? units : [id]
}

export const getActiveDocs = () => allDocs.filter(({ status }) => status === 'active')
/** All documents in the order of their codes; nothing while thousands of them are put in it, and a redraw then. */
export const docsByCode = cachedResultInTurns(
  [allDocs],
  () => [],
  () =>
    sortInTurns(
      [...allDocs],
      byText(({ docCode }) => docCode),
    ),
  redraw,
)
export { getDocLevel } from './core/level'
/** Empty for a record without any: its document tells. */
export const getDocStandards = ({ standards, standard }: Pick<IsoDocument, 'standards' | 'standard'>) =>
  standards ?? (standard ? [standard] : [])
export const getDocAttachments = (doc: Pick<IsoDocument, 'attachments'> | undefined) => doc?.attachments ?? []

/** A document for all standards stands for the whole integrated system. */
export const isForAll = (codes: readonly string[]) =>
  codes.length === STANDARDS.length && STANDARDS.every((code) => codes.includes(code))
