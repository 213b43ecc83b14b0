// The factory's administration: people and accounts, departments and positions, standards, rights, settings, the bin.
import { html } from 'lit-html'
import { tabBar } from '#components/page/frame'
import { partInAddress } from '#components/page/place'
import { drawNow, redraw } from '#components/screens'
import {
  deleteDepartment,
  departmentsView,
  loadDepartments,
  openDepartmentModal,
  saveDepartment,
} from './administration/departments'
import {
  loadPersonnel,
  openPersonnelModal,
  peopleView,
  savePersonnel,
  togglePersonnelStatus,
} from './administration/people'
import {
  deletePosition,
  loadPositions,
  openPositionModal,
  positionsView,
  savePosition,
} from './administration/positions'
import {
  rightsBadge,
  openPermEditor,
  permToggle,
  permToggleFactory,
  removePerm,
  renderFactoryPerm,
  rightsView,
  savePerm,
  toggleFactoryPerm,
} from './administration/rights'
import {
  addCrewRow,
  loadSettings,
  removeCrewRow,
  saveCrews,
  saveNganCfg,
  saveTscDrcCfg,
  settingsView,
} from './administration/settings'
import { requireAdmin, isFactoryAdmin } from './administration/shared'
import {
  loadTCCSOverrides,
  resetTCCSToDefault,
  saveTCCSOverride,
  selectTCCS,
  standardsView,
} from './administration/standards'
import { purgeAllSxTrash, purgeSxItem, reloadSxTrash, restoreSxItem, trashView } from './administration/trash'
import { deleteWarehouse, openWarehouseModal, saveWarehouse } from './administration/warehouses'
import { TabAdmin } from './organisation'

interface Part {
  /** In the element id of its section, and for `showSubTab`. */
  at: number
  /**
   * The text on the tab.
   */
  label: string
  /**
   * Called at every drawing, but just for the part that is open.
   */
  view: () => unknown
  /**
   * Called whenever the part is opened, even if it was loaded before; what it returns is awaited.
   */
  load: () => unknown
}
/**
 * The order here is the order of the tabs. The numbers are no indexes: the bin is 7 but stands at
 * index 6, so a part is looked up by `at`. The numbers also stand in addresses, and changing one
 * would make an existing link open something else.
 */
const parts: readonly Part[] = [
  { at: 0, label: '👥 Nhân sự', view: peopleView, load: loadPersonnel },
  { at: 1, label: '🏢 Bộ phận', view: departmentsView, load: loadDepartments },
  { at: 2, label: '🎖️ Chức vụ', view: positionsView, load: loadPositions },
  { at: 3, label: '📏 Tiêu chuẩn', view: standardsView, load: loadTCCSOverrides },
  { at: 4, label: '🔐 Phân quyền', view: rightsView, load: renderFactoryPerm },
  { at: 5, label: '🏬 Kho & cấu hình', view: settingsView, load: loadSettings },
  { at: 7, label: '🗑️ Thùng rác', view: trashView, load: reloadSxTrash },
]
const linked = partInAddress({
  of: 'quantri',
  keys: parts.map(({ at }) => String(at)),
  // `current` is declared further down, so this function and the next may run only after that
  // declaration; an earlier call would throw.
  read: () => String(current.at),
  open: (at) => showSubTab(Number(at)),
})
/**
 * An address that names no known part opens the first one, the people.
 */
let current: Part = parts.find(({ at }) => String(at) === linked) ?? parts[0]!

/**
 * Number() lets callers pass the number as text, too. An unknown number keeps the open part and
 * loads it again: showSubTab(6) while the bin is open reloads the bin.
 */
export async function showSubTab(at: number) {
  current = parts.find((part) => part.at === Number(at)) ?? current
  // The chosen part appears at once with what is known so far, and does not wait for its reading.
  drawNow()
  await current.load()
}

/**
 * All sections stand in the page with their ids, but those not chosen are hidden and empty. Fields
 * of another part are therefore not in the document, and code that looks them up by id finds
 * nothing until that part is drawn.
 */
export const view = () =>
  html`${tabBar(
    parts.map(({ at, label }) => ({ key: String(at), label })),
    String(current.at),
    (key) => void showSubTab(Number(key)),
    'Quản trị nhà máy',
  )}
  ${parts.map(
    (part) =>
      html`<section id="adminSubTab${part.at}" ?hidden=${part !== current}>
        ${part === current ? part.view() : ''}
      </section>`,
  )}`

/** Also after a change of the factory. */
export const open = () => showSubTab(current.at)

// Adds to the object that the organisation module exports instead of making a new one, so whoever
// already holds it sees these methods, and its other members, such as getDepartmentsByType,
// remain. Callers depend on these keys, which in places differ from the functions' names.
Object.assign(TabAdmin, {
  init: open,
  showSubTab,
  // Goes through the modal's own close button so that its handler runs; without an open modal
  // nothing happens.
  closeModal: () => document.querySelector<HTMLElement>('#dialogs .modal .btn-close')?.click(),
  _isSxAdmin: isFactoryAdmin,
  _guardAdmin: requireAdmin,
  loadPersonnel,
  openPersonnelModal,
  savePersonnel,
  togglePersonnelStatus,
  filterPersonnel: redraw,
  openDepartmentModal,
  saveDepartment,
  deleteDepartment,
  openPositionModal,
  savePosition,
  deletePosition,
  selectTCCS,
  saveTCCSOverride,
  resetTCCSToDefault,
  renderFactoryPerm,
  _permBadge: rightsBadge,
  openPermEditor,
  permToggle,
  permToggleFactory,
  savePerm,
  removePerm,
  toggleFactoryPerm,
  openWarehouseModal,
  saveWarehouse,
  deleteWarehouse,
  saveNganCfg,
  addCrewRow,
  removeCrewRow,
  saveCrews,
  saveTscDrcCfg,
  reloadSxTrash,
  restoreSxItem,
  purgeSxItem,
  purgeAllSxTrash,
})
