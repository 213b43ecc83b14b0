// Standards and the rules by which lots are judged. Everybody reads them, administrators change them.
import { html, nothing } from 'lit-html'
import { inPlace } from '#chatluong/catalogs/catalog-table'
import { loadTestMethods, methodsView } from '#chatluong/catalogs/test-methods'
import { loadDecisionRules, loadUncertaintySettings } from './decision-rules'
import { decisionsView, openDecisions, uncertaintyView } from './verdict-decisions'
import { editableTable, openTables, standardInfo, standards } from './verdict-tables'
import { _isAdminUser } from '#chatluong/frame/rights'
import { loadActiveStandard, loadStandardSpecs } from './standards'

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
}

export const view = () =>
  inPlace(
    html`<section class="card card-body mb-2">${standardInfo()}</section>
      ${methodsView()}
      ${_isAdminUser() ? html`${standards.map(editableTable)} ${decisionsView()} ${uncertaintyView()}` : nothing}`,
  )
