// The parts that show the records of the assurance module. Its lists are read at each opening, and waited for at the first.
import { html } from 'lit-html'
import { loadMissingLists, publishLists } from '#chatluong/frame/page'
import { showLoading } from '#chatluong/register-frame/registers'
import { QlclAssurance } from './assurance-module'

let loaded = false

/** People and the lists; what failed is loaded at the next opening. */
async function load() {
  await loadMissingLists()
  publishLists()
  const reading = QlclAssurance.loadAll().then(
    () => (loaded = true),
    (error: Error) => console.error('[Hồ Sơ Hệ Thống] nạp Đảm bảo KQ:', error.message),
  )
  if (!loaded) await reading
}

/** Internal audits and corrective actions stand by themselves. */
export const assurancePart = (pane: string, render: () => unknown) => ({
  view: () => html`<div id=${pane}></div>`,
  open: async () => {
    if (!loaded) showLoading(pane)
    await load()
    render()
  },
})

/** Plan, evaluations, proficiency tests and validations. */
export const view = () => html`<div id="adminSubTab9"></div>`
export async function open() {
  await load()
  await QlclAssurance.init()
}
