// Figures and verdicts of the lots of a period.
import { html } from 'lit-html'
import { reopenSummary, summaryReport } from './report-summary'

export const view = () => html`<div id="summaryReportModal" class="d-grid gap-2">${summaryReport()}</div>`
export const open = reopenSummary
