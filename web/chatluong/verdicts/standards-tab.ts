// Standards and the rules by which lots are judged. Everybody reads them, administrators change them.
import { html, nothing } from 'lit-html'
import { failure, redraw } from '#components/screens'
import { inPlace } from '#chatluong/catalogs/catalog-table'
import { loadTestMethods, methodsView } from '#chatluong/catalogs/test-methods'
import { me } from '#utils/me'
import { loadDecisionRules, loadUncertaintySettings } from './decision-rules'
import { decisionsView, openDecisions, uncertaintyView } from './verdict-decisions'
import { editableTable, openTables, standardInfo, standards } from './verdict-tables'
import { areTablesUnread, loadActiveStandard, loadStandardSpecs } from './standards'

/** The tables begin as what has been read: one made before that would be saved over it. */
let isOpened = false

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
  isOpened = true
  redraw()
}

export const view = () =>
  inPlace(
    html`${isOpened && areTablesUnread() ? failure('Không đọc được tiêu chuẩn đang áp dụng.', 'Đang hiện bản trên máy hoặc giá trị thông dụng.', open) : nothing}
      <section class="card card-body mb-2">${standardInfo()}</section>
      ${methodsView()}
      ${me.sees('laboratory') && isOpened && !areTablesUnread() ? html`${standards.map(editableTable)} ${decisionsView()} ${uncertaintyView()}` : nothing}`,
  )
