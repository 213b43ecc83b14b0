// Which documents in force the registry shows: by level, standard, department and search.
import { typed } from '#components/screens'
import { docsByCode, getDocAttachments, getDocLevel, getDocStandards, isForAll } from '#iso/names'
import type { IsoDocument } from '#records/iso-documents'
import { publish } from '#utils/modules'
import { ofEach } from '#iso/of-each'
import { unaccented, unaccentedTexts } from '#utils/text'

/** What the search looks in. */
export const docTexts = ofEach((doc: IsoDocument) =>
  unaccentedTexts([
    doc.docCode,
    doc.title,
    doc.description,
    ...(doc.keywords ?? []),
    doc.owner,
    ...getDocAttachments(doc).flatMap(({ code, name }) => [code, name]),
  ]),
)

export const chosen = () => ({
  search: unaccented(typed('searchActive')),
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
  return !search || docTexts.of(doc).includes(search)
}

/** Nothing while thousands of documents are put in order. */
export function getFilteredActiveDocs(): IsoDocument[] | undefined {
  const choice = chosen()
  return docsByCode()?.filter((doc) => doc.status === 'active' && isShown(doc, choice))
}

publish({ getFilteredActiveDocs })
