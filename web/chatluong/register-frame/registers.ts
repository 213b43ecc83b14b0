// Registers of the laboratory: page-wide objects that load their records once and draw themselves into a pane.
import { html } from 'lit-html'
import { redraw, show, skeleton } from '#components/screens'
import { modules, publish } from '#utils/modules'
import { loadMissingLists, publishLists } from '#chatluong/frame/page'

export interface LabRegister {
  /** Loads the collections; the device's copies first. False when the server did not answer. */
  loadAll: () => Promise<unknown>
  /** Draws the register into its pane. */
  render: () => unknown
  /** Its records, or its sheets: those that the device has kept are shown before the server has answered. */
  ds?: () => readonly unknown[]
  dsPhieu?: () => readonly unknown[]
}

const loaded = new Set<LabRegister>()

export const showLoading = (pane: string) => show(pane, () => skeleton())

/** Brings a register to the front. Opened again it is there at once, and what colleagues have entered since comes behind it. */
async function showRegister(register: LabRegister, pane: string, needsEquipment: boolean) {
  function draw() {
    publishLists()
    register.render()
    redraw()
  }
  const reading = register.loadAll().catch((error: unknown) => {
    console.error('Không nạp được', pane, error)
    return false
  })
  if (loaded.has(register)) return draw()
  showLoading(pane)
  const lists = loadMissingLists(needsEquipment)
  // The device's copies are there long before the server has answered.
  const early = setInterval(() => {
    if (!(register.ds ?? register.dsPhieu)?.().length) return
    clearInterval(early)
    draw()
  }, 20)
  const read = await reading
  clearInterval(early)
  if (read !== false) loaded.add(register)
  draw()
  await lists
  draw()
}

/** The same by its page-wide name. */
async function showRegisterByName(name: string, pane: string, needsEquipment = false) {
  const register = (modules as Record<string, LabRegister | undefined>)[name]
  if (register) await showRegister(register, pane, needsEquipment)
}

/**
 * The whole file of a part that shows one register: `export const { view, open, prepare } = registerTab(QlclNCC, 'nccPane')`.
 * `prepare` reads what its forms need without a network, before anybody opens the part.
 */
export const registerTab = (register: LabRegister, pane: string, needsEquipment = false) => ({
  view: () => html`<div id=${pane}></div>`,
  open: () => showRegister(register, pane, needsEquipment),
  prepare: () => register.loadAll(),
})

publish({ _veModule: showRegisterByName, _dangTai: showLoading })
