// People, departments, standards and levels as the screens of the management system name them.
import type { IsoDocument } from '#records/iso-documents'
import type { Personnel } from '#records/personnel'
import { STANDARDS, TYPE_LEVEL } from './constants'
import { allDepartments, allDocs, allPersonnel } from './page'

/** Older lists carry the employee number or a remark behind the name: "Nguyễn Văn A (NV0012)", "A - NV0012". */
export const _cleanPersonName = (raw: unknown) =>
  String(raw ?? '')
    .replace(/\s*(?:\([^)]*\)|[-–|]\s*[A-Z]{0,4}\d+)\s*$/, '')
    .replace(/\s+/g, ' ')
    .trim()

type Named = Pick<Personnel, 'hoTen' | 'name' | 'username' | 'email'> & { id?: string }
export const personLabel = (person: Named) =>
  _cleanPersonName(person.hoTen || person.name) || person.username || person.email || person.id || ''

/** By their account; '' for none, the account itself for who is not in the lists. */
export function getPersonName(id: string | null | undefined): string {
  const person = id ? allPersonnel.find((one) => one.id === id) : undefined
  return person ? personLabel(person) : (id ?? '')
}
export function getDeptName(id: string | null | undefined): string {
  const found = id ? allDepartments.find((one) => one.id === id) : undefined
  return found?.tenPhongBan || found?.name || (id ?? '')
}

export const getActiveDocs = () => allDocs.filter(({ status }) => status === 'active')
export const getDocLevel = ({ level, type = '' }: Pick<IsoDocument, 'level' | 'type'>) => level || TYPE_LEVEL[type] || 0
/** Empty for a record without any: its document tells. */
export const getDocStandards = ({ standards, standard }: Pick<IsoDocument, 'standards' | 'standard'>) =>
  standards ?? (standard ? [standard] : [])
export const getDocAttachments = (doc: Pick<IsoDocument, 'attachments'> | undefined) => doc?.attachments ?? []

/** A document for all standards stands for the whole integrated system. */
export const isForAll = (codes: readonly string[]) =>
  codes.length === STANDARDS.length && STANDARDS.every((code) => codes.includes(code))
