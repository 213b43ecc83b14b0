// Internal audits, and assessments by outside bodies.
import './correction-form'
import { renderAuditTab } from './audits'
import { assurancePart } from './assurance-tab'

export const { view, open } = assurancePart('adPane', renderAuditTab)
