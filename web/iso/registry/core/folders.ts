// Folders of documents: their branches, places and names, and whose they are. For the page and for the access rules.
import { FOLDER_PREFIX_NAMES } from '#iso/constants'
import { getDocLevel } from '#iso/core/level'
import type { IsoDocument, IsoFolder } from '#records/iso-documents'
import { byText } from '#utils/text'

/** Level 1 is one branch; levels 2 and 3 have one for each department. Other documents lie in no folder. */
export interface Branch {
  level: number
  deptKey: string
}
const WHOLE_LEVEL = '__all__'
export const NO_DEPARTMENT = '__none__'
export const LONGEST_NAME = 120

export const hasFolders = (level: number) => level >= 1 && level <= 3
export const deptKeyOf = (level: number, department: string | undefined) =>
  level === 1 ? WHOLE_LEVEL : department || NO_DEPARTMENT

/** The secretary and the administrators arrange everything, others what is their department's. */
export const mayArrange = (department: string | undefined, who: { everywhere: boolean; department?: string }) =>
  who.everywhere || (!!department && department === who.department)

export const foldersIn = (folders: readonly IsoFolder[], { level, deptKey }: Branch) =>
  folders.filter((folder) => Number(folder.level) === level && (folder.deptKey ?? '') === deptKey)

/** From the top down to this folder; a folder whose parents run in a circle begins a way of its own. */
function wayTo(folders: readonly IsoFolder[], folder: IsoFolder): IsoFolder[] {
  const way = [folder]
  for (;;) {
    const { parentId } = way[0]!
    const parent = parentId ? folders.find(({ id }) => id === parentId) : undefined
    if (!parent) return way
    if (way.includes(parent)) return [folder]
    way.unshift(parent)
  }
}
export const folderPath = (folders: readonly IsoFolder[], folder: IsoFolder) =>
  wayTo(folders, folder)
    .map(({ name }) => name || '(không tên)')
    .join(' / ')

/** The folder's id, and those of all that it lies in. */
export const idsOnWay = (folders: readonly IsoFolder[], folder: IsoFolder) => wayTo(folders, folder).map(({ id }) => id)

/** '' at the top, also for what hangs on nothing: no folder is lost. */
export const parentOf = (branch: readonly IsoFolder[], folder: IsoFolder) => wayTo(branch, folder).at(-2)?.id ?? ''

/** The folders of a branch by their parent, in order. */
export function byParent(branch: readonly IsoFolder[]): Map<string, IsoFolder[]> {
  const found = new Map<string, IsoFolder[]>()
  for (const folder of [...branch].sort(byText(({ name }) => name))) {
    const parent = parentOf(branch, folder)
    found.set(parent, [...(found.get(parent) ?? []), folder])
  }
  return found
}

export const isWithin = (folders: readonly IsoFolder[], folder: IsoFolder, id: string) =>
  idsOnWay(folders, folder).includes(id)

const sameName = (a: string, b: string) => a.trim().toLowerCase() === b.trim().toLowerCase()

/** What speaks against this name at this place; '' when nothing does. `own`: the folder that is to bear it. */
export function nameProblem(branch: readonly IsoFolder[], parentId: string, name: string, own = ''): string {
  if (name.length > LONGEST_NAME) return `Tên thư mục tối đa ${LONGEST_NAME} ký tự`
  const taken = (byParent(branch).get(parentId) ?? []).some((one) => one.id !== own && sameName(one.name, name))
  return taken ? 'Đã có thư mục cùng tên ở vị trí này' : ''
}

/**
 * A revision goes with its document, which has a folder of its own and may be moved meanwhile. A document that went to another
 * department or level has left the folder: those who arrange it neither see the document there nor may take it out.
 */
export const liesIn = (doc: Partial<IsoDocument>, { id, level, deptKey }: IsoFolder) =>
  doc.folderId === id &&
  !doc.revisionOfDocId &&
  getDocLevel(doc) === Number(level) &&
  deptKeyOf(Number(level), doc.department) === deptKey

// ---- folders by code

/** The letters in front of the first hyphen: "KH-QLCL-03" → "KH". */
export const codePrefix = (code: string | undefined) =>
  /^(\p{L}+)-/u.exec((code ?? '').trim())?.[1]!.toUpperCase() ?? ''
export const prefixName = (prefix: string) =>
  Object.hasOwn(FOLDER_PREFIX_NAMES, prefix) ? FOLDER_PREFIX_NAMES[prefix]! : prefix

export const folderForPrefix = (branch: readonly IsoFolder[], prefix: string) =>
  byParent(branch)
    .get('')
    ?.find(({ name }) => sameName(name, prefixName(prefix)))

/** Documents by the first letters of their codes; those without letters stay where they are. */
export function byPrefix<Doc extends Pick<IsoDocument, 'docCode'>>(docs: readonly Doc[]): [string, Doc[]][] {
  const groups = new Map<string, Doc[]>()
  for (const doc of docs) {
    const prefix = codePrefix(doc.docCode)
    if (prefix) groups.set(prefix, [...(groups.get(prefix) ?? []), doc])
  }
  return [...groups].sort(([a], [b]) => (a < b ? -1 : 1))
}
