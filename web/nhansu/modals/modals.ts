// `NhansuModals`: the dialogs of the personnel page. Each is loaded when it is first opened.
import { later, publish } from '#utils/modules'
import { confirmDialog } from './shared'

export const NhansuModals = {
  confirmDialog,
  ...later(() => import('./employee-form'), 'openEmployeeForm'),
  ...later(() => import('./employee-detail'), 'openEmployeeDetail'),
  ...later(() => import('./concurrent-positions'), 'openMultiPosition'),
  ...later(() => import('./catalogs'), 'openDeptForm', 'openFactoryForm', 'openTeamForm', 'openAssignManager'),
  ...later(() => import('./positions'), 'openPositionsList', 'openPosForm'),
  ...later(() => import('./my-permissions'), 'openMyPerms'),
  ...later(() => import('#nhansu/import/wizard'), 'openImport'),
}

/** The drivers' accounts, a dialog with a module of its own. */
export const NhansuTaiXe = { mo: async () => (await import('#nhansu/drivers/dialog')).openDrivers() }

publish({ NhansuModals, NhansuTaiXe })
