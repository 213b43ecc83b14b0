// Registers of the laboratory: page-wide objects that load their records once and draw themselves into a pane.
import { html } from 'lit-html'
import { redraw, show, skeleton } from '#components/screens'
import { modules, publish } from '#utils/modules'
import { _capState, _dongBoStateChoModule } from '#src/chatluong/frame/page'

export interface LabRegister {
  /** Loads the collections; the device's copies first. */
  loadAll: () => Promise<unknown>
  /** Draws the register into its pane. */
  render: () => unknown
}

const loaded = new Set<string>()

export const _dangTai = (pane: string) => show(pane, () => skeleton())

/** Brings a register to the front: loaded once per page, drawn at every opening. What failed is loaded at the next one. */
export async function _veModule(name: string, pane: string, needsEquipment = false) {
  const register = (modules as Record<string, LabRegister | undefined>)[name]
  if (!register) return
  if (!loaded.has(name)) {
    _dangTai(pane)
    await _capState(needsEquipment)
    try {
      await register.loadAll()
      loaded.add(name)
    } catch (error) {
      console.error('Không nạp được', name, error)
    }
  }
  _dongBoStateChoModule()
  register.render()
  redraw()
}

/**
 * The whole file of a part that shows one register: `export const { view, open } = registerTab('QlclNCC', 'nccPane')`,
 * below the import of the register.
 */
export const registerTab = (name: string, pane: string, needsEquipment = false) => ({
  view: () => html`<div id=${pane}></div>`,
  open: () => _veModule(name, pane, needsEquipment),
})

let peopleLoaded = false

/** People and competence: the personnel module around the table of assignments. */
export const peopleTab = {
  view: () => html`<div id="adminSubTab1"></div>`,
  open: async () => {
    if (!peopleLoaded) _dangTai('adminSubTab1')
    await _capState()
    if (!peopleLoaded) peopleLoaded = (await modules.QlclHR?.loadAll()) === true
    _dongBoStateChoModule()
    await modules.QlclHR?.init()
    modules.renderStaff?.()
    redraw()
  },
}

let assuranceLoaded = false

/** People and the assurance module's lists, once per page; what failed is loaded at the next opening. */
async function loadAssurance() {
  await _capState()
  if (assuranceLoaded) return
  _dongBoStateChoModule()
  try {
    await modules.QlclAssurance?.loadAll()
    assuranceLoaded = true
  } catch (error) {
    console.error('[Hồ Sơ Hệ Thống] nạp Đảm bảo KQ:', (error as Error).message)
  }
}

/** A part that shows the assurance module's records: internal audits and corrective actions stand by themselves. */
export const assurancePart = (pane: string, render: () => unknown) => ({
  view: () => html`<div id=${pane}></div>`,
  open: async () => {
    if (!assuranceLoaded) _dangTai(pane)
    await loadAssurance()
    render()
  },
})

/** Plan, evaluations, proficiency tests and validations. */
export const assuranceTab = {
  view: () => html`<div id="adminSubTab9"></div>`,
  open: async () => {
    await loadAssurance()
    await modules.QlclAssurance?.init()
  },
}

publish({ _veModule, _dangTai })
declare module '#utils/modules' {
  interface Modules {
    _veModule: typeof _veModule
    _dangTai: typeof _dangTai
  }
}
