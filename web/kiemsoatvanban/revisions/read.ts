// Stored revisions: the newest ones, and one with its full texts.
import {
  DOCUMENT_REVISIONS,
  type DocumentRevision,
  type Edit,
  REVISION_CONTENT,
  type RevisionTexts,
} from '#records/document-revisions'
import { collection, db, doc, getDocFromServer, getDocsFromServer, limit, orderBy, query } from '#utils/db'
import { fileAt, getBytes } from '#utils/server/files'

/**
 * What the list and the readers below pass around: the stored record with its document id added.
 */
export interface Revision extends DocumentRevision {
  id: string
  /** The full texts, once somebody has needed them. */
  _nd?: RevisionTexts
}

export const MOST_SHOWN = 30

/** Those of the list; read anew with it. */
export const revisionCache = new Map<string, Revision>()

/** Older ones may lack members of their edits. */
function revisionOf(id: string, stored: object): Revision {
  const revision = stored as DocumentRevision
  // The defaults come first, so members that were stored override them. An edit with just `find`
  // and `replace` keeps both and gains an empty reason, no items and the kind "replace".
  const whole = (edit: Partial<Edit>): Edit => ({
    items: [],
    kind: 'replace',
    find: '',
    replace: '',
    reason: '',
    ...edit,
  })
  const edits = (revision.edits ?? []).map(whole)
  return { ...revision, id, edits }
}

/**
 * The cache is emptied only after the read has succeeded; a failed one leaves the former entries
 * usable. Full texts fetched earlier go with the old entries and are read again when needed.
 */
export async function readRevisions() {
  const newest = query(collection(db, DOCUMENT_REVISIONS), orderBy('createdAt', 'desc'), limit(MOST_SHOWN))
  const found = (await getDocsFromServer(newest)).docs.map((one) => revisionOf(one.id, one.data()))
  revisionCache.clear()
  for (const one of found) revisionCache.set(one.id, one)
  return found
}

/**
 * Takes the revision from the cache or the server, then makes sure that its texts are there. They
 * are put on the cached object itself, so viewing and exporting one revision fetches them once. If
 * reading them fails, `_nd` stays unset and the next call tries again.
 */
export async function readRevision(id: string): Promise<Revision & { _nd: RevisionTexts }> {
  const ref = doc(db, DOCUMENT_REVISIONS, id)
  let revision = revisionCache.get(id)
  if (!revision) {
    const stored = await getDocFromServer(ref)
    if (!stored.exists()) throw new Error('Bản chỉnh sửa không còn')
    revision = revisionOf(id, stored.data())
    revisionCache.set(id, revision)
  }
  revision._nd ??= await readTexts(revision)
  return revision as Revision & { _nd: RevisionTexts }
}

async function readTexts({ id, textPath }: Revision) {
  // A path means that the texts were too long for a document and lie as JSON in the file store. An
  // empty path leads to the document below the revision, where short ones are kept.
  if (textPath) return JSON.parse(new TextDecoder().decode(await getBytes(fileAt(textPath)))) as RevisionTexts
  const stored = await getDocFromServer(doc(db, DOCUMENT_REVISIONS, id, REVISION_CONTENT, 'toan_van'))
  // Reached when a save broke off before its long texts were recorded: no path and no document
  // either.
  if (!stored.exists()) throw new Error('Bản này lưu dở — không có toàn văn')
  return stored.data() as RevisionTexts
}
