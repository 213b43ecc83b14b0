// Standards and the rules by which lots are judged. Everybody reads them, administrators change them.
import { html, nothing } from 'lit-html'
import { inPlace } from '#src/chatluong/catalogs/catalog-table'
import { loadTestMethods, methodsView } from '#src/chatluong/catalogs/test-methods'
import { loadDecisionRules, loadUncertaintySettings } from '#src/chatluong/verdicts/decision-rules'
import { decisionsView, openDecisions, uncertaintyView } from '#src/chatluong/verdicts/verdict-decisions'
import { editableTable, openTables, standardInfo, standards } from '#src/chatluong/verdicts/verdict-tables'
import { _isAdminUser } from '#src/chatluong/frame/rights'
import { loadActiveStandard, loadStandardSpecs } from '#src/chatluong/verdicts/standards'

/**
 * The five loads are independent and run side by side. The tables and decisions are opened only
 * after all have finished; if one load fails, the promise rejects and neither is opened.
 */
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

/**
 * The right is asked at each draw, so a change shows at the next one. Those who are not
 * administrators get the standard in force and the test methods, without the editable tables,
 * decisions and uncertainty.
 */
export const view = () =>
  inPlace(
    html`<section class="card card-body mb-2">${standardInfo()}</section>
      ${methodsView()}
      ${_isAdminUser() ? html`${standards.map(editableTable)} ${decisionsView()} ${uncertaintyView()}` : nothing}`,
  )
