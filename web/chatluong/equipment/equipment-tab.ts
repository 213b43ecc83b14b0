// Measuring equipment: the next steps of its records, its register, and the forms of its procedure below.
import './certificate-import'
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import type { SheetType } from '#records/equipment-sheets'
import { loadEquipment } from './equipment'
import { equipmentView } from './equipment-table'
import { loadFormTemplates } from '#chatluong/frame/form-templates'
import { subTabs } from '#chatluong/frame/sub-tabs'
import { publish } from '#utils/modules'

const sheets = (type: SheetType) => async () => (await import('./equipment-sheets')).sheetsTab(type)
/** By the numbers of their appendices. */
const forms = subTabs(
  'plSub',
  'Phụ lục của thủ tục thiết bị',
  ['kythuat', 'pl'],
  [
    { icon: '1.', label: 'Nhãn thiết bị', screen: () => import('./device-labels') },
    { icon: '2.', label: 'Danh mục hiệu chuẩn', screen: () => import('./calibration-list') },
    { icon: '3.', label: 'Lịch năm', screen: () => import('./year-schedule') },
    { icon: '4.', label: 'Phiếu kiểm tra nội bộ', screen: sheets('KT') },
    { icon: '5.', label: 'Nhãn kiểm tra', screen: () => import('./check-labels') },
    { icon: '6.', label: 'Phiếu bảo trì', screen: sheets('BT') },
    { icon: '7.', label: 'Sổ lý lịch', screen: () => import('./history-book') },
    { icon: '8.', label: 'Phiếu kiểm tra giữa kỳ', screen: sheets('GKHC') },
    { icon: '9.', label: 'Kế hoạch năm', screen: () => import('./issued-plans') },
  ],
)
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
