// `NhansuTree`: the organisation on the left of the personnel page. The chosen unit decides whom the panel shows.
import { html, nothing } from 'lit-html'
import { narrow } from '#components/page/narrow'
import { redraw } from '#components/screens'
import { tree } from '#components/tables/tree'
import { publish } from '#utils/modules'
import { unitOf, unitTree, WHOLE, withChildren } from './core/units'
import { isUnread } from './page'
import { NhansuState } from './state'
import { nodeOf } from './unit-node'

/**
 * Matters on narrow screens only; the wide layout shows the tree without looking at it.
 */
let drawer = false

/**
 * Built anew from the shared state at each call, so no copy of the tree has to be kept in step
 * with people, departments and teams.
 */
const build = () => {
  const { allPersonnel, departments, allTeams } = NhansuState
  return unitTree(allPersonnel, { departments, teams: allTeams, factories: NhansuState.getFactories() })
}

/** As a press on it in the tree. */
function select(id: string) {
  const found = withChildren(build()).find((node) => node.id === id)
  // An id that is no longer in the tree changes nothing: the former selection stays.
  if (!found) return
  const { type, children } = found
  NhansuState.selection = unitOf(found)
  if (children.length) NhansuState.expanded.add(id)
  // On a narrow screen the root and the factories leave the drawer as it is, so that one can go on
  // to a unit beneath them. Other units close it, which uncovers the panel with their people.
  if (narrow.matches && type !== 'root' && type !== 'factory') drawer = false
  redraw()
}

function turnDrawer(open: boolean) {
  drawer = open
  redraw()
}

export const NhansuTree = {
  build,
  render: redraw,
  select,
  expandAll: () => {
    // Adds to the same set that `treeView` hands to the tree; the ids come from a fresh build, so
    // units that are new are opened, too.
    for (const { id } of withChildren(build())) NhansuState.expanded.add(id)
    redraw()
  },
  collapseAll: () => {
    NhansuState.expanded.clear()
    // Clearing takes the root along, so it is put back; otherwise its own branch would be shut as
    // well, and the units right below it hidden.
    NhansuState.expanded.add(WHOLE.id)
    redraw()
  },
  // Goes through `select`, so it behaves like a press on the root and opens its branch.
  selectRoot: () => select(WHOLE.id),
  openDrawer: () => turnDrawer(true),
  closeDrawer: () => turnDrawer(false),
  toggleDrawer: () => turnDrawer(!drawer),
}

const toolButton = (label: string, title: string, run: () => void) =>
  html`<button type="button" class="btn btn-sm btn-outline-secondary" title=${title} @click=${run}>${label}</button>`

/** Beside the panel, on phones a drawer above it. */
export function treeView() {
  const root = build()
  // The same content serves both layouts below; only the frame around it differs. Until the data
  // are read, the place of the tree stays empty while the buttons are there.
  const inside = html`<div class="k-bar p-2 border-bottom">
      ${toolButton('⊞ Mở hết', 'Mở tất cả các nhánh', NhansuTree.expandAll)}
      ${toolButton('⊟ Thu gọn', 'Thu gọn tất cả các nhánh', NhansuTree.collapseAll)}
      ${toolButton('🏛️ Tất cả', 'Chọn toàn công ty', NhansuTree.selectRoot)}
      ${
        narrow.matches
          ? html`<button
              type="button"
              class="btn-close k-push"
              aria-label="Đóng"
              @click=${NhansuTree.closeDrawer}
            ></button>`
          : nothing
      }
    </div>
    <div class="p-2 overflow-auto">
      ${
        isUnread()
          ? nothing
          : tree({
              nodes: [nodeOf(root)],
              open: NhansuState.expanded,
              chosen: NhansuState.selection.id,
              pick: select,
              label: 'Cơ cấu tổ chức',
              steady: true,
            })
      }
    </div>`
  if (!narrow.matches)
    return html`<aside class="d-flex flex-column flex-shrink-0 bg-white border-end no-print" style="width:21rem">
      ${inside}
    </aside>`
  // Reached on narrow screens only. A press on the backdrop closes the drawer, and a closed one
  // leaves nothing on the page.
  return drawer
    ? html`<div class="offcanvas-backdrop show" @click=${NhansuTree.closeDrawer}></div>
        <aside class="offcanvas offcanvas-start show" style="width:min(22rem,90vw)">${inside}</aside>`
    : nothing
}

publish({ NhansuTree })
