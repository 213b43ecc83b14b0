// What the traceability collections have in common: whose a record is, and which changes leave a trace.

/**
 * Shared with the processing partners: a partner's account reads and writes only documents that carry its partner id
 * in `tollPartnerId`. Whoever writes here sets the field, empty for the company's own records.
 */
export const PARTNER_SCOPED: readonly string[] = [
  'eudrFinishedLots',
  'eudrBales',
  'eudrBlending',
  'eudrContainers',
  'eudrOrders',
  'eudrDeliveryInstructions',
  'eudrDDS',
  'eudrDocuments',
  'eudrPlotOverrides',
  'eudrTollDeliveries',
  'eudrTollShipments',
  'eudrTollTransship',
]

/** Every write leaves an entry in the change log. The garden's corrections are logged by the plot store itself. */
export const AUDITED: readonly string[] = [
  ...PARTNER_SCOPED.filter((name) => name !== 'eudrPlotOverrides'),
  'eudrBuyers',
  'eudrTollPartners',
]

/** The change log. Entries are only ever added. */
export const AUDIT_LOG = 'eudrAuditLog'

/** Given to a partner's account without a partner id: it matches no document. */
export const NO_PARTNER = '__none__'
