// What is done with folders: made, named, moved, deleted, filled. A refusal is an error with words for the person.
import { noteStep } from '#iso/documents/history'
import { getDeptName, getDocLevel } from '#iso/names'
import { allDocs, allFolders, hasIsoRole, loaded, isIsoAdmin } from '#iso/page'
import { ISO_DOCUMENTS, ISO_FOLDERS, type IsoDocument, type IsoFolder } from '#records/iso-documents'
import { collection, db, deleteDoc, doc, serverTimestamp, setDoc, updateDoc, writeBatch } from '#utils/db'
import { me } from '#utils/me'
import {
  type Branch,
  byPrefix,
  deptKeyOf,
  folderForPrefix,
  folderPath,
  foldersIn,
  hasFolders,
  isWithin,
  liesIn,
  mayArrange,
  nameProblem,
  NO_DEPARTMENT,
  parentOf,
  prefixName,
} from './core/folders'

/**
 * Asked afresh at each call, so a role or a record that arrives after this module was loaded still
 * counts. Without a record the department is undefined.
 */
const person = () => ({
  everywhere: isIsoAdmin() || hasIsoRole('iso_owner'),
  department: me.record?.department,
})
export const mayArrangeBranch = (deptKey: string) => me.writes && mayArrange(deptKey, person())
/**
 * Goes by the document's own department, not by the key of its branch, which deptKeyOf works out
 * from the level as well.
 */
export const mayFile = ({ department }: IsoDocument) => me.writes && mayArrange(department, person())

/** Documents without a level stand with the older ones, on the fourth. */
export const levelOf = (document: IsoDocument) => getDocLevel(document) || 4
/**
 * A document does not store its branch; it follows from level and department. When one of these
 * changes, the document changes branch while its folderId stays as it was, which is why liesIn is
 * asked besides comparing ids.
 */
export const branchOf = (document: IsoDocument): Branch => {
  const level = levelOf(document)
  return { level, deptKey: deptKeyOf(level, document.department) }
}
/**
 * Branches are compared with ===, where a level kept as the text '2' would not equal 2.
 */
export const branchOfFolder = ({ level, deptKey }: IsoFolder): Branch => ({ level: Number(level), deptKey })

/**
 * Both '' and the id of a folder that has gone give undefined, so callers treat them alike, as no
 * folder.
 */
export const folderOf = (id: string | undefined) => (id ? allFolders.find((one) => one.id === id) : undefined)
export const pathOf = (id: string | undefined) => {
  const folder = folderOf(id)
  return folder ? folderPath(allFolders, folder) : ''
}

/**
 * The return type never lets the compiler treat what follows a call as unreachable, so callers
 * need no return after a refusal.
 */
function refuse(why: string): never {
  throw new Error(why)
}
/** Before the server has answered, names could be given twice and full folders deleted. */
function known() {
  // Both lists are needed: names are compared with allFolders, and contentOf also counts allDocs.
  if (!loaded.has('folders') || !loaded.has('docs')) refuse('Danh sách thư mục chưa tải xong, thử lại sau')
}
const stamp = () => ({ updatedAt: serverTimestamp(), updatedBy: me.id })
const newFolder = ({ level, deptKey }: Branch, parentId: string, name: string) => ({
  name,
  level,
  deptKey,
  parentId,
  createdBy: me.id,
  createdAt: serverTimestamp(),
  updatedAt: serverTimestamp(),
})

export async function addFolder(branch: Branch, parentId: string, typed: string) {
  known()
  // Trimmed before the check, so the name that is compared is also the name that is stored.
  const name = typed.trim()
  if (!mayArrangeBranch(branch.deptKey)) refuse('Bạn chỉ tạo được thư mục trong nhánh phòng ban của mình')
  const problem = nameProblem(foldersIn(allFolders, branch), parentId, name)
  if (problem) refuse(problem)
  // A doc without a given id gets a new one, so two folders added at the same moment do not
  // overwrite each other.
  await setDoc(doc(collection(db, ISO_FOLDERS)), newFolder(branch, parentId, name))
}

export async function nameFolder(folder: IsoFolder, typed: string) {
  known()
  const name = typed.trim()
  const branch = branchOfFolder(folder)
  if (!mayArrangeBranch(branch.deptKey)) refuse('Không có quyền sửa thư mục này')
  const around = foldersIn(allFolders, branch)
  // The folder's own id is passed so that it does not clash with itself: folder 'a' may be renamed
  // to 'A'.
  const problem = nameProblem(around, parentOf(around, folder), name, folder.id)
  if (problem) refuse(problem)
  await updateDoc(doc(db, ISO_FOLDERS, folder.id), { name, updatedAt: serverTimestamp() })
}

/** What still lies in it, also drafts that the tree does not show; '' for an empty one. */
export function contentOf(folder: IsoFolder) {
  known()
  // Direct children are enough, since a deeper folder has a parent that is counted itself or
  // stands further down.
  const folders = allFolders.filter(({ parentId }) => parentId === folder.id).length
  // A document that points here but now belongs to another branch does not count. After a deletion
  // its folderId names a folder that has gone, and unfiled takes such a document as free.
  const documents = allDocs.filter((document) => liesIn(document, folder)).length
  // A count of 0 is falsy and drops out: 1 and 0 give '1 thư mục con', 2 and 3 give '2 thư mục con
  // và 3 tài liệu'.
  return [folders && `${folders} thư mục con`, documents && `${documents} tài liệu`].filter(Boolean).join(' và ')
}

export async function deleteFolder(folder: IsoFolder) {
  if (!mayArrangeBranch(folder.deptKey)) refuse('Không có quyền xoá thư mục này')
  // contentOf also refuses while the lists are loading, so this must stay ahead of the deletion.
  const content = contentOf(folder)
  if (content) refuse(`Thư mục còn ${content} — chuyển hết ra ngoài trước khi xoá`)
  await deleteDoc(doc(db, ISO_FOLDERS, folder.id))
}

/** `to`: '' for the top of the branch. */
export async function moveFolder(folder: IsoFolder, to: string) {
  known()
  const branch = branchOfFolder(folder)
  if (!mayArrangeBranch(branch.deptKey)) refuse('Không có quyền chuyển thư mục này')
  const target = folderOf(to)
  // With b inside a, moving a into b would close a circle that no longer hangs from the top. The
  // top itself has no target and needs no such check.
  if (target && isWithin(allFolders, target, folder.id))
    refuse('Không chuyển thư mục vào chính nó hoặc thư mục con của nó')
  if (nameProblem(foldersIn(allFolders, branch), to, folder.name, folder.id))
    refuse(`Nơi đến đã có thư mục cùng tên "${folder.name}" — đổi tên trước`)
  await updateDoc(doc(db, ISO_FOLDERS, folder.id), { parentId: to, updatedAt: serverTimestamp() })
}

export async function fileDocument(document: IsoDocument, to: string) {
  if (!mayFile(document)) refuse('Bạn chỉ xếp được tài liệu của phòng ban mình')
  // One batch holds the move and its step in the history, so neither is stored without the other.
  const batch = writeBatch(db)
  batch.update(doc(db, ISO_DOCUMENTS, document.id), { folderId: to, ...stamp() })
  // Both paths are worked out before the commit, while folderId still names the old place. From
  // the top into 'Kế hoạch' the comment reads '(gốc) → Kế hoạch'.
  const comment = `Chuyển thư mục: ${pathOf(document.folderId) || '(gốc)'} → ${pathOf(to) || '(gốc)'}`
  noteStep(batch, { documentId: document.id, step: 'move_folder', comment })
  await batch.commit()
}

const gone = new Set(['obsolete', 'expired'])
/** The documents of a branch, drafts too, that lie in no folder, by the first letters of their codes. */
export function unfiled({ level, deptKey }: Branch) {
  known()
  const free = (document: IsoDocument) => {
    const branch = branchOf(document)
    const here = branch.level === level && branch.deptKey === deptKey && hasFolders(level)
    const folder = folderOf(document.folderId)
    // An id that leads to no folder, or to a folder of another branch, leaves the document free to
    // be filed again.
    const isFree = !folder || !liesIn(document, folder)
    return here && !document.revisionOfDocId && !gone.has(document.status ?? '') && isFree && mayFile(document)
  }
  return byPrefix(allDocs.filter(free))
}

/** Counts as it goes: what is filed stays so when a later write fails. */
export async function fileByPrefix(branch: Branch, count: { filed: number; made: number }) {
  if (!mayArrangeBranch(branch.deptKey)) refuse('Không có quyền')
  // unfiled makes sure the lists are there and filters the documents before the first write, so
  // changes that come in during the loop do not alter what is filed.
  for (const [prefix, documents] of unfiled(branch)) {
    const found = folderForPrefix(foldersIn(allFolders, branch), prefix)
    // Two people who press at the same moment make one folder.
    const own = `auto-${branch.level}-${branch.deptKey}-${prefix}`
    // The fixed id can be taken by a folder that no longer matches the prefix, for instance after
    // a new name. A fresh id then keeps batch.set from overwriting it.
    const place = found?.id ?? (folderOf(own) ? doc(collection(db, ISO_FOLDERS)).id : own)
    // 900 documents go in three batches, of 400, 400 and 100.
    for (let at = 0; at < documents.length; at += 400) {
      const batch = writeBatch(db)
      const some = documents.slice(at, at + 400)
      // The new folder goes into the first batch together with its first documents, so no document
      // points to a folder whose write failed.
      const makes = !found && !at
      if (makes)
        batch.set(doc(db, ISO_FOLDERS, place), { ...newFolder(branch, '', prefixName(prefix)), autoPrefix: prefix })
      for (const { id } of some) batch.update(doc(db, ISO_DOCUMENTS, id), { folderId: place, ...stamp() })
      await batch.commit()
      // Raised after the commit, so the caller's object holds only what was really written, even
      // if the next batch throws.
      count.filed += some.length
      if (makes) count.made++
    }
  }
}

/**
 * Level 1 is not divided by department, so its key is left out of the label.
 */
export const branchLabel = ({ level, deptKey }: Branch) =>
  level === 1 ? 'Cấp 1' : `Cấp ${level} · ${departmentLabel(deptKey)}`
export const departmentLabel = (deptKey: string) =>
  deptKey === NO_DEPARTMENT ? 'Chưa phân phòng ban' : getDeptName(deptKey)
