// Which documents in force the registry shows: by level, standard, department and search.
import { typed } from '#components/screens'
import { docsByCode, getDocAttachments, getDocLevel, getDocStandards, isForAll } from '#iso/names'
import type { IsoDocument } from '#records/iso-documents'
import { publish } from '#utils/modules'
import { fold } from '#utils/text'

const _docHayCache = new Map<string, { stamp: string; hay: string }>()

/** What the search looks in, folded once per change of the document. */
export function _docHaystack(doc: IsoDocument): string {
  const { updatedAt } = doc
  const seconds = (updatedAt as { seconds?: number } | undefined)?.seconds
  const stamp = `${seconds ?? (updatedAt as string | undefined) ?? ''}|${doc.attachments?.length ?? 0}`
  const kept = _docHayCache.get(doc.id)
  if (kept?.stamp === stamp) return kept.hay
  const annexes = getDocAttachments(doc).map(({ code, name }) => `${code ?? ''} ${name ?? ''}`)
  const texts = [doc.docCode, doc.title, doc.description, ...(doc.keywords ?? []), doc.owner, ...annexes]
  const hay = fold(texts.map((text) => text ?? '').join(' '))
  _docHayCache.set(doc.id, { stamp, hay })
  return hay
}

export const chosen = () => ({
  search: fold(typed('searchActive')),
  standard: typed('filterStdScope'),
  department: typed('filterDept'),
  level: typed('filterLevel'),
})

/** Folders without a document in force are left out then. */
export const isSearching = () => !!chosen().search || !!chosen().standard

export function isShown(doc: IsoDocument, { search, standard, department, level }: ReturnType<typeof chosen>) {
  if (level && getDocLevel(doc) !== Number(level)) return false
  if (department && doc.department !== department) return false
  const codes = getDocStandards(doc)
  if (standard === 'ims' ? !isForAll(codes) : standard && !codes.includes(standard)) return false
  return !search || _docHaystack(doc).includes(search)
}

export function getFilteredActiveDocs(): IsoDocument[] {
  const choice = chosen()
  return docsByCode().filter((doc) => doc.status === 'active' && isShown(doc, choice))
}

publish({ getFilteredActiveDocs })
