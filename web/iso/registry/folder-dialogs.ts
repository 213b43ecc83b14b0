// The questions around folders: their names, where to move something, and the folders that are made from the codes.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { ask, openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { allFolders, docOf } from '#iso/page'
import { publish } from '#utils/modules'
import { byText } from '#utils/text'
import { type Branch, foldersIn, hasFolders, isWithin, parentOf, prefixName } from './core/folders'
import {
  addFolder,
  branchLabel,
  branchOf,
  branchOfFolder,
  contentOf,
  deleteFolder,
  fileByPrefix,
  fileDocument,
  folderOf,
  mayArrangeBranch,
  mayFile,
  moveFolder,
  nameFolder,
  pathOf,
  unfiled,
} from './folders'
import { openBranch } from './open-nodes'

/** The dialog stays, with what was typed, while the name cannot be taken. */
function askName(title: string, text: string, value: string, save: (name: string) => Promise<void>) {
  // Shared by creating and renaming. A rejected save passes on through run to the dialog, which is
  // how a name that is taken or too long gets reported.
  openDialog({
    title,
    guard: false,
    // The label and the input are tied by the dialog's own id. defaultValue gives just the
    // starting text, so drawing the body again does not overwrite what was typed.
    body: ({ element }) =>
      html`<label class="form-label" for="${element.id}-name">${text}</label>
        <input class="form-control" id="${element.id}-name" autocomplete="off" .defaultValue=${value} />`,
    save: {
      label: 'Lưu',
      run: async ({ element }) => {
        const name = element.querySelector('input')!.value.trim()
        // An empty or unchanged name ends here without a write.
        if (name && name !== value) await save(name)
      },
    },
  })
}

/**
 * An empty parentId stands for the top of the branch.
 */
export function createIsoFolder(level: number, deptKey: string, parentId = '') {
  const branch = { level, deptKey }
  if (!mayArrangeBranch(deptKey)) return showToast('Bạn chỉ tạo được thư mục trong nhánh phòng ban của mình', 'error')
  // At the top there is no path, so the branch's own label names the place.
  const place = pathOf(parentId) || branchLabel(branch)
  askName('➕ Tạo thư mục', `Tên thư mục mới (trong "${place}"):`, '', async (name) => {
    await addFolder(branch, parentId, name)
    // Comes after the write, so nothing opens when the folder could not be added.
    openBranch(branch, parentId)
    showToast(`Đã tạo thư mục "${name}"`, 'success')
  })
}

export function renameIsoFolder(id: string) {
  const folder = folderOf(id)
  if (!folder) return
  // The right is judged by the folder's own department key, not by what the page happens to show.
  if (!mayArrangeBranch(folder.deptKey)) return showToast('Không có quyền sửa thư mục này', 'error')
  askName('✏️ Đổi tên thư mục', `Đổi tên thư mục "${pathOf(id)}":`, folder.name, async (name) => {
    await nameFolder(folder, name)
    showToast('Đã đổi tên thư mục', 'success')
  })
}

export async function deleteIsoFolder(id: string) {
  const folder = folderOf(id)
  if (!folder) return
  if (!mayArrangeBranch(folder.deptKey)) return showToast('Không có quyền xoá thư mục này', 'error')
  // Covers the look at the content, the question and the deletion, so a failure in any of them
  // ends in a toast.
  try {
    const content = contentOf(folder)
    // Asked before the confirmation: nobody has to confirm the deletion of a folder that still
    // holds something.
    if (content) return showToast(`Thư mục còn ${content} — chuyển hết ra ngoài trước khi xoá`, 'warning')
    const title = `Xoá thư mục trống "${pathOf(id)}"?`
    if (!(await ask({ title, yes: 'Xoá thư mục', no: 'Giữ lại', danger: true }))) return
    await deleteFolder(folder)
    showToast('Đã xoá thư mục', 'success')
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
}

/**
 * What askPlace needs to know of a document or a folder, so that one dialog serves both.
 */
interface Move {
  branch: Branch
  head: unknown
  /** Where it lies now; '' for the top. */
  from: string
  /** A folder does not go into itself. */
  without?: string
  /**
   * Gets the chosen folder's id, or '' for the top, and is not called when the place stays the
   * same.
   */
  run: (to: string) => Promise<void>
  done: string
}

/**
 * Offers the folders of one branch, so nothing moves to another department or level from here.
 */
function askPlace({ branch, head, from, without, run, done }: Move) {
  const label = branchLabel(branch)
  // Leaves out the moved folder and all below it. With A / B / C and "without" set to B, both B
  // and C drop out, as B lies on the way to each; A remains. Moving B into C would close a circle.
  const targets = foldersIn(allFolders, branch)
    .filter((folder) => !without || !isWithin(allFolders, folder, without))
    .map(({ id }) => ({ value: id, label: `📁 ${pathOf(id)}` }))
    .sort(byText((one) => one.label))
  // Lives outside the body: the select field writes it, and the save step reads it. It starts at
  // the present place, so saving at once changes nothing.
  let to = from
  openDialog({
    id: 'modalIsoMove',
    title: '↔ Chuyển thư mục',
    guard: false,
    body: ({ element }) =>
      html`<p class="mb-1">${head}</p>
        <p class="text-secondary">Nhánh: ${label} · Đang ở: ${pathOf(from) || '(gốc nhánh)'}</p>
        ${selectField(
          `${element.id}-to`,
          'Chuyển đến',
          choices(targets, to, `— Gốc: ${label} (không nằm trong thư mục) —`),
          (value) => (to = value),
        )}
        ${
          targets.length
            ? nothing
            : html`<div class="form-text">
                Nhánh này chưa có thư mục nào khác để chuyển đến — hãy tạo thư mục trước.
              </div>`
        }`,
    save: {
      id: 'btnIsoMove',
      label: 'Chuyển',
      busy: 'Đang chuyển…',
      // A failed move throws before the branch is opened or success is announced.
      run: async () => {
        if (to === from) return
        await run(to)
        openBranch(branch, to)
        showToast(done, 'success')
      },
    },
  })
}

/**
 * Checks that the thing exists, then the rights, then gathers what askPlace needs. A document
 * whose folder can no longer be found is shown as lying at the top.
 */
export function openIsoMove(kind: 'doc' | 'folder', id: string) {
  if (kind === 'doc') {
    const document = docOf(id)
    if (!document) return
    if (!mayFile(document)) return showToast('Bạn chỉ xếp được tài liệu của phòng ban mình', 'error')
    const branch = branchOf(document)
    // Folders exist for levels 1 to 3 alone; for any other level there is no place to offer.
    if (!hasFolders(branch.level))
      return showToast('Tài liệu Cấp 4 cũ không xếp thư mục — đổi loại sang Cấp 2/3 trước', 'warning')
    return askPlace({
      branch,
      head: html`📄 <b>${document.docCode}</b> — ${document.title}`,
      from: folderOf(document.folderId)?.id ?? '',
      run: (to) => fileDocument(document, to),
      done: `Đã chuyển ${document.docCode || 'tài liệu'}`,
    })
  }
  // Reached for folders only, since the part for documents returns on all its ways.
  const folder = folderOf(id)
  if (!folder) return
  if (!mayArrangeBranch(folder.deptKey)) return showToast('Không có quyền chuyển thư mục này', 'error')
  const branch = branchOfFolder(folder)
  // The present place is worked out within the folder's own branch, so one whose parent is missing
  // there counts as lying at the top.
  askPlace({
    branch,
    head: html`📁 <b>${pathOf(id)}</b><br />Chuyển cả thư mục con và tài liệu bên trong.`,
    from: parentOf(foldersIn(allFolders, branch), folder),
    without: id,
    run: (to) => moveFolder(folder, to),
    done: `Đã chuyển thư mục "${folder.name}"`,
  })
}

/**
 * Shows first what would be filed where, and writes after a yes. Documents whose codes lack a
 * prefix are not part of it.
 */
export async function autoFolderByPrefix(level: number, deptKey: string) {
  const branch = { level, deptKey }
  if (!mayArrangeBranch(deptKey)) return showToast('Không có quyền', 'error')
  // Handed to fileByPrefix, which counts in it while it works. It is declared outside the try, so
  // that after a failure the catch can still tell how many documents were already filed.
  const count = { filed: 0, made: 0 }
  try {
    const groups = unfiled(branch)
    if (!groups.length) return showToast('Không còn tài liệu chưa xếp thư mục có tiền tố mã (KH-, QĐ-, TT-…)', 'info')
    // Four documents under KH and two under TT make a total of 6 in the title and two lines below
    // it.
    const total = groups.reduce((sum, [, documents]) => sum + documents.length, 0)
    const title = `Xếp ${total} tài liệu chưa có thư mục trong "${branchLabel(branch)}" vào thư mục theo tiền tố mã:`
    // A prefix without a name of its own is shown as it is.
    const lines = groups.map(([prefix, documents]) => `  • ${prefixName(prefix)}: ${documents.length} tài liệu`)
    const note = 'Thư mục cùng tên đã có sẽ được dùng lại. Sau đó vẫn chuyển / đổi tên / tạo thư mục con được.'
    if (!(await ask({ title, text: [...lines, '', note].join('\n'), yes: 'Xếp thư mục' }))) return
    await fileByPrefix(branch, count)
    openBranch(branch)
    // Folders that were already there are reused and not counted, so the addition disappears when
    // none was made.
    const made = count.made ? ` (tạo mới ${count.made})` : ''
    showToast(`Đã xếp ${count.filed} tài liệu vào ${groups.length} thư mục${made}`, 'success')
  } catch (error) {
    console.error('[folders]', error)
    // A failure does not mean that nothing happened: the number shows how far the filing got.
    showToast(`Lỗi (đã xếp ${count.filed}): ${reasonOf(error)}`, 'error')
  }
}

publish({ createIsoFolder, renameIsoFolder, deleteIsoFolder, openIsoMove, autoFolderByPrefix })
