// Measuring equipment: the next steps of its records, its register, and the forms of its procedure below.
import '#src/chatluong/equipment/certificate-import'
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import { loadEquipment } from '#src/chatluong/equipment/equipment'
import { equipmentView } from '#src/chatluong/equipment/equipment-table'
import { loadFormTemplates } from '#src/chatluong/frame/form-templates'
import { subTabs } from '#src/chatluong/frame/sub-tabs'
import { equipmentForms, isOffered } from '#src/chatluong/tabs'
import { publish } from '#utils/modules'

const forms = subTabs(equipmentForms, 'plSub', 'Phụ lục của thủ tục thiết bị', ['kythuat', 'pl'])
let formsOpen = false

/** Opens or closes the panel of forms; what it shows is loaded when it opens. */
export async function equipMoBanIn() {
  formsOpen = !formsOpen
  redraw()
  if (formsOpen) await forms.open()
}

/** Shows a form by the number of its appendix, from 1. */
export async function showPLTab(number: number) {
  formsOpen = true
  await forms.open(number - 1)
}

export const open = () => Promise.all([loadEquipment(), loadFormTemplates(), formsOpen && forms.open()])

export const view = () =>
  html`<div id="qlclBuocTomTat"></div>
    ${equipmentView()}
    ${
      equipmentForms.some(isOffered)
        ? html`<section class="card mb-3">
            <button
              type="button"
              class="card-header text-start border-0 w-100"
              aria-expanded=${formsOpen}
              @click=${equipMoBanIn}
            >
              <b>${formsOpen ? '▾' : '▸'} 🖨 Biểu mẫu thiết bị (TT-QLCL-03)</b>
            </button>
            ${formsOpen ? html`<div class="card-body pt-1">${forms.view()}</div>` : nothing}
          </section>`
        : nothing
    }`

publish({ equipMoBanIn, showPLTab })
