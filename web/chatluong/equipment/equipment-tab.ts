// Measuring equipment: the next steps of its records, its register, and the forms of its procedure below.
import './certificate-import'
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import type { SheetType } from '#records/equipment-sheets'
import { loadEquipment } from './equipment'
import { equipmentView } from './equipment-table'
import { loadFormTemplates } from '#chatluong/frame/form-templates'
import { tabOfParts } from '#components/page/tab-parts'
import { publish } from '#utils/modules'

const sheets = (type: SheetType) => async () => (await import('./equipment-sheets')).sheetsTab(type)
/** By the numbers of their appendices. */
const forms = tabOfParts({
  of: 'kythuat',
  name: 'pl',
  box: 'plSub',
  label: 'Phụ lục của thủ tục thiết bị',
  parts: [
    { key: '0', label: '1. Nhãn thiết bị', file: () => import('./device-labels') },
    { key: '1', label: '2. Danh mục hiệu chuẩn', file: () => import('./calibration-list') },
    { key: '2', label: '3. Lịch năm', file: () => import('./year-schedule') },
    { key: '3', label: '4. Phiếu kiểm tra nội bộ', file: sheets('KT') },
    { key: '4', label: '5. Nhãn kiểm tra', file: () => import('./check-labels') },
    { key: '5', label: '6. Phiếu bảo trì', file: sheets('BT') },
    { key: '6', label: '7. Sổ lý lịch', file: () => import('./history-book') },
    { key: '7', label: '8. Phiếu kiểm tra giữa kỳ', file: sheets('GKHC') },
    { key: '8', label: '9. Kế hoạch năm', file: () => import('./issued-plans') },
  ],
})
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
  await forms.open(String(number - 1))
}

export const open = () => Promise.all([loadEquipment(), loadFormTemplates(), formsOpen && forms.open()])

export const view = () =>
  html`<div id="qlclBuocTomTat"></div>
    ${equipmentView()}
    <section class="card mb-3">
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

publish({ equipMoBanIn, showPLTab })
