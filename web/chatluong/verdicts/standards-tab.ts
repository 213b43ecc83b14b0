// Standards and the rules by which lots are judged. Everybody reads them, administrators change them.
import { html, nothing } from 'lit-html'
import { failure, redraw } from '#components/screens'
import { inPlace } from '#chatluong/catalogs/catalog-table'
import { loadTestMethods, methodsView } from '#chatluong/catalogs/test-methods'
import { areSettingsMissed } from '#chatluong/frame/setting'
import { me } from '#utils/me'
import { loadDecisionRules, loadUncertaintySettings } from './decision-rules'
import { decisionsView, openDecisions, uncertaintyView } from './verdict-decisions'
import { editableTable, openTables, standardInfo, standards } from './verdict-tables'
import { loadActiveStandard, loadStandardSpecs } from './standards'

/** Tables and rules are edited as they stood when the tab was opened: what was missing then would be saved over. */
let isRead: boolean | undefined

export async function open() {
  await Promise.all([
    loadActiveStandard(),
    loadStandardSpecs(),
    loadTestMethods(),
    loadDecisionRules(),
    loadUncertaintySettings(),
  ])
  openTables()
  openDecisions()
  isRead = !areSettingsMissed()
  redraw()
}

export const view = () =>
  inPlace(
    html`${isRead === false ? failure('Không đọc được tiêu chuẩn đang áp dụng.', 'Đang hiện bản trên máy hoặc giá trị thông dụng.', open) : nothing}
      <section class="card card-body mb-2">${standardInfo()}</section>
      ${methodsView()}
      ${me.sees('laboratory') && isRead ? html`${standards.map(editableTable)} ${decisionsView()} ${uncertaintyView()}` : nothing}`,
  )
