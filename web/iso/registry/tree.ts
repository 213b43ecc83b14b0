// The documents in force as a tree: levels, departments, folders, documents with their annexes.
import { html, nothing } from 'lit-html'
import { openMenu } from '#components/page/menu'
import { narrow } from '#components/page/narrow'
import { tree, type TreeNode } from '#components/tables/tree'
import { LEVEL_LABELS, TYPE_LABELS } from '#iso/constants'
import { getDocAttachments } from '#iso/names'
import { openDocDetail } from '#iso/operations'
import { allFolders } from '#iso/page'
import type { Annex, IsoDocument, IsoFolder } from '#records/iso-documents'
import { groupsBy } from '#utils/lists/groups'
import { safeUrl } from '#utils/html'
import { publish } from '#utils/modules'
import { byText } from '#utils/text'
import { type Branch, byParent, deptKeyOf, foldersIn, hasFolders } from './core/folders'
import { chosen, getFilteredActiveDocs, isSearching } from './filters'
import { autoFolderByPrefix, createIsoFolder, deleteIsoFolder, openIsoMove, renameIsoFolder } from './folder-dialogs'
import { departmentLabel, levelOf, mayArrangeBranch, mayFile } from './folders'
import {
  departmentNode,
  documentNode,
  folderNode,
  levelNode,
  nodeId,
  openNodes,
  toggleTreeNode,
  treeExpandedNodes,
} from './open-nodes'

/**
 * Object keys are texts; they become numbers because levels are compared with `===` below.
 */
const LEVELS = Object.keys(LEVEL_LABELS).map(Number)

/**
 * Side by side, only the sign is shown and the title is its tooltip; in the menu both make up the
 * label. `danger` has an effect only in the menu.
 */
interface Act {
  sign: string
  title: string
  run: () => unknown
  danger?: boolean
}
/** Side by side, or behind one button where they would leave no room for the name. */
const actions = (list: Act[], count: number) =>
  html`${
      narrow.matches && list.length > 1
        ? html`<button
            type="button"
            class="btn btn-link"
            aria-label="Việc khác"
            @click=${(event: Event) =>
              openMenu(
                event,
                list.map(({ sign, title, run, danger }) => ({ label: `${sign} ${title}`, run, danger })),
              )}
          >
            ⋯
          </button>`
        : list.map(
            ({ sign, title, run }) =>
              html`<button type="button" class="btn btn-link px-1" title=${title} aria-label=${title} @click=${run}>
                ${sign}
              </button>`,
          )
    }<span class="badge text-bg-light border" title="Số tài liệu">${count}</span>`

/**
 * An empty list means no buttons, and `actions` then shows the count alone. That is so where the
 * level has no folders or the person may not arrange the branch.
 */
function branchActions({ level, deptKey }: Branch): Act[] {
  if (!hasFolders(level) || !mayArrangeBranch(deptKey)) return []
  return [
    { sign: '➕ Thư mục', title: 'Tạo thư mục', run: () => createIsoFolder(level, deptKey) },
    {
      sign: '⚡ Chia theo mã',
      title: 'Tự tạo thư mục theo tiền tố mã (KH, QĐ, TT…) và xếp các tài liệu chưa có thư mục',
      run: () => autoFolderByPrefix(level, deptKey),
    },
  ]
}

/**
 * Creating here passes the folder's own id as a third argument, which is what sets it apart from
 * creating at the top of the branch.
 */
const folderActions = ({ id }: IsoFolder, { level, deptKey }: Branch): Act[] =>
  mayArrangeBranch(deptKey)
    ? [
        { sign: '➕', title: 'Tạo thư mục con', run: () => createIsoFolder(level, deptKey, id) },
        { sign: '✏️', title: 'Đổi tên', run: () => renameIsoFolder(id) },
        { sign: '↔', title: 'Chuyển sang thư mục khác', run: () => openIsoMove('folder', id) },
        { sign: '🗑️', title: 'Xoá thư mục (chỉ khi trống)', run: () => deleteIsoFolder(id), danger: true },
      ]
    : []

const signs: Record<string, string> = { form: '📋', diagram: '📊', checklist: '✅', guideline: '📘' }
/**
 * The position stands in for what an annex lacks: without an id it becomes part of the node's id,
 * and without a code the first annex (position 0) is called "Phụ lục 1".
 */
const annexNode = (doc: IsoDocument, annex: Annex, at: number): TreeNode => ({
  id: nodeId('annex', doc.id, annex.id || at),
  label: html`<span title=${annex.fileName ?? nothing}
    >${signs[annex.type ?? ''] ?? '📎'} <b>${annex.code || `Phụ lục ${at + 1}`}</b> ${annex.name}</span
  >`,
  extra: annex.fileUrl
    ? html`<a class="btn btn-link" href=${safeUrl(annex.fileUrl)} target="_blank" rel="noopener">⤓ Tải</a>`
    : '—',
})

/**
 * The annexes are the children of the document. The button for moving appears only where the level
 * has folders and the person may file this document.
 */
function documentBranch(doc: IsoDocument): TreeNode {
  const annexes = getDocAttachments(doc)
  const open = () => openDocDetail(doc.id)
  return {
    id: documentNode(doc.id),
    label: html`📄 <b>${doc.docCode}</b> — ${doc.title}
      <small class="text-secondary"
        >${TYPE_LABELS[doc.type ?? ''] ?? doc.type} ·
        v${doc.currentVersion || 0}${
          annexes.length ? html` · <span title="Số phụ lục">📎${annexes.length}</span>` : nothing
        }</small
      >`,
    extra: html`${
        hasFolders(levelOf(doc)) && mayFile(doc)
          ? html`<button
              type="button"
              class="btn btn-link px-1"
              title="Chuyển sang thư mục khác"
              aria-label="Chuyển ${doc.docCode} sang thư mục khác"
              @click=${() => openIsoMove('doc', doc.id)}
            >
              ↔
            </button>`
          : nothing
      }<button type="button" class="btn btn-link px-1" @click=${open}>Xem</button>`,
    children: annexes.map((annex, at) => annexNode(doc, annex, at)),
  }
}

/** Where documents without a folder are kept: no folder has this id. */
const TOP = '/'
/** The folders of a branch with their documents, then those that lie in none. `open` gets what a search opens. */
function branchNodes(branch: Branch, docs: readonly IsoDocument[], open: Set<string>): TreeNode[] {
  const folders = foldersIn(allFolders, branch)
  const places = byParent(folders)
  // Only folders of this branch count as places. A document whose folder id belongs to another
  // branch, or to no folder at all, goes to `TOP` and so stays visible instead of dropping out of
  // the tree.
  const ids = new Set(folders.map(({ id }) => id))
  const { groups: inside, add } = groupsBy<IsoDocument>(({ folderId }) =>
    folderId && ids.has(folderId) ? folderId : TOP,
  )
  docs.forEach(add)
  const searching = isSearching()
  // Works from the deepest folders upwards. The empty text stands for the top of the branch: its
  // folders are looked up under '' and its documents under `TOP`.
  const contents = (place: string): { nodes: TreeNode[]; count: number } => {
    const own = inside.get(place || TOP) ?? []
    // Counts the documents of the folder and of all folders below it: 2 of its own and 3 in a
    // subfolder show as 5.
    let count = own.length
    const nodes: TreeNode[] = []
    for (const folder of places.get(place) ?? []) {
      const below = contents(folder.id)
      count += below.count
      // A search hides folders with no hit in or below them. Without a search they stay, with a
      // line saying that they are empty.
      if (searching && !below.count) continue
      const id = folderNode(folder.id)
      // Must come before the label is made, which reads `open` to choose between the open and the
      // closed folder sign.
      if (searching) open.add(id)
      nodes.push({
        id,
        label: html`${open.has(id) ? '📂' : '📁'} ${folder.name || '(không tên)'}`,
        extra: actions(folderActions(folder, branch), below.count),
        children: below.nodes.length
          ? below.nodes
          : [{ id: nodeId('empty', folder.id), label: html`<i class="text-secondary">Thư mục trống</i>` }],
      })
    }
    // Folders come before the documents that lie beside them, at each depth.
    return { nodes: [...nodes, ...own.map(documentBranch)], count }
  }
  return contents('').nodes
}

/** Departments with folders that the person arranges: also where nothing is in force any more he finds them, to delete them. */
function ownBranches(level: number): string[] {
  // A department comes up once for each of its folders. The caller passes over repeats, since it
  // adds a department only while the groups lack it. The level of a folder goes through `Number`
  // because the comparison is strict.
  const { department } = chosen()
  if (isSearching() || !hasFolders(level)) return []
  return allFolders.flatMap(({ level: own, deptKey }) =>
    Number(own) === level && deptKey && (!department || department === deptKey) && mayArrangeBranch(deptKey)
      ? deptKey
      : [],
  )
}

function departments(level: number, docs: readonly IsoDocument[], open: Set<string>): TreeNode[] {
  const { groups, add } = groupsBy<IsoDocument>(({ department }) => deptKeyOf(level, department))
  docs.forEach(add)
  // These groups start without documents. The tree then shows the department with a count of 0 and
  // its folders below it.
  for (const deptKey of ownBranches(level)) if (!groups.has(deptKey)) groups.set(deptKey, [])
  return [...groups].sort(byText(([key]) => departmentLabel(key))).map(([deptKey, own]) => {
    const branch = { level, deptKey }
    return {
      id: departmentNode(level, deptKey),
      label: html`🏢 ${departmentLabel(deptKey)}`,
      extra: actions(branchActions(branch), own.length),
      // A function, unlike the list that level 1 gets, so the branch is worked out only when it is
      // called. With a search running, the folders of the department join `open` only at that
      // moment.
      children: () => (hasFolders(level) ? branchNodes(branch, own, open) : own.map(documentBranch)),
    }
  })
}

/** Of documents in the order of their codes. */
export function treeView(docs: readonly IsoDocument[]) {
  // A copy, because `branchNodes` adds the folders that a search opens. The nodes that the person
  // unfolded himself stay as they were when the search ends.
  const open = new Set(treeExpandedNodes)
  // Without a chosen level this is 0 or NaN, both of which count as "all levels" below.
  const level = Number(chosen().level)
  const nodes = LEVELS.flatMap((one): TreeNode[] => {
    const own = docs.filter((doc) => levelOf(doc) === one)
    // A level without documents is still shown, so that its folders can be reached; level 4 is
    // left out when empty, and during a search so is each level without a hit.
    if ((level && level !== one) || (!own.length && (one === 4 || isSearching()))) return []
    // Level 1 has no departments between itself and its folders: the whole level is one branch,
    // and its folder buttons stand on the level's own line.
    const whole = { level: one, deptKey: deptKeyOf(one, '') }
    return [
      {
        id: levelNode(one),
        label: html`<b>${LEVEL_LABELS[one]}</b>`,
        extra: actions(one === 1 ? branchActions(whole) : [], own.length),
        children: one === 1 ? branchNodes(whole, own, open) : departments(one, own, open),
      },
    ]
  })
  // Node ids are parts joined by "|" with the kind in front: "doc|A7" opens the document A7.
  // Picking any other kind of node does nothing here.
  const pick = (id: string) => {
    const [kind, doc] = id.split('|')
    if (kind === 'doc') void openDocDetail(doc!)
  }
  return tree({ nodes, open, turn: toggleTreeNode, pick, label: 'Tài liệu theo cấp, phòng ban và thư mục' })
}

/** Levels, departments and folders; documents are folded. */
export function expandAllTree() {
  // Clearing comes first, as otherwise documents unfolded earlier would keep their annexes open.
  // Departments are taken from the filtered documents, so one that is shown only for its empty
  // folders stays folded.
  treeExpandedNodes.clear()
  openNodes([
    ...LEVELS.map(levelNode),
    ...(getFilteredActiveDocs() ?? []).map((doc) =>
      departmentNode(levelOf(doc), deptKeyOf(levelOf(doc), doc.department)),
    ),
    ...allFolders.map(({ id }) => folderNode(id)),
  ])
}

publish({ expandAllTree })
