// Internal audits, and assessments by outside bodies.
import '#src/chatluong/assurance/correction-form'
import { renderAuditTab } from '#src/chatluong/assurance/audits'
import { assurancePart } from '#src/chatluong/assurance/assurance-tab'

export const { view, open } = assurancePart('adPane', renderAuditTab)
