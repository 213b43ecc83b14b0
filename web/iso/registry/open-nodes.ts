// Which branches of the registry's tree are open; the device remembers them.
import { redraw } from '#components/screens'
import { allFolders } from '#iso/page'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { publish } from '#utils/modules'
import { type Branch, idsOnWay } from './core/folders'

const KEY = 'iso_tree_open'
/**
 * Gives ids such as 'lvl|2|dept|kt'. The device keeps them, so another form would no longer match
 * what was remembered.
 */
export const nodeId = (...parts: (string | number)[]) => parts.join('|')
export const levelNode = (level: number) => nodeId('lvl', level)
export const departmentNode = (level: number, deptKey: string) => nodeId('lvl', level, 'dept', deptKey)
export const folderNode = (id: string) => nodeId('fold', id)
export const documentNode = (id: string) => nodeId('doc', id)

const kept = deviceValue<string[]>(KEY)
/**
 * Anything but a list, as on a first visit, opens the three upper levels.
 */
export const treeExpandedNodes = new Set(Array.isArray(kept) ? kept : [1, 2, 3].map(levelNode))

/**
 * Only adds, then stores and redraws; an empty list therefore just saves the present state.
 */
export function openNodes(ids: Iterable<string>) {
  for (const id of ids) treeExpandedNodes.add(id)
  keepOnDevice(KEY, [...treeExpandedNodes])
  redraw()
}

export function toggleTreeNode(id: string) {
  // delete tells whether the id was there, so one line closes an open node or opens a closed one.
  if (!treeExpandedNodes.delete(id)) treeExpandedNodes.add(id)
  openNodes([])
}

/** Opens the way to a folder, or to the top of its branch. */
export function openBranch({ level, deptKey }: Branch, id = '') {
  // The default '' matches no folder, and then only the branch is opened.
  const folder = allFolders.find((one) => one.id === id)
  openNodes([
    levelNode(level),
    ...(level > 1 ? [departmentNode(level, deptKey)] : []),
    ...(folder ? idsOnWay(allFolders, folder).map(folderNode) : []),
  ])
}

publish({ treeExpandedNodes, toggleTreeNode })
