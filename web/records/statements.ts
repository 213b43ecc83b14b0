// Due-diligence statements under the deforestation regulation: what the operator declares about a delivery, above all the
// garden plots that its rubber came from.
import type { Declaration } from './declaration'
import type { Plot } from './plots'
import type { StoredDate } from './values'

export const STATEMENTS = 'eudrDDS'

export const statementStatus = {
  draft: { label: 'Nháp', look: 'k-st' },
  submitted: { label: 'Đã nộp', look: 'k-st info' },
  approved: { label: 'Đã duyệt', look: 'k-st ok' },
  rejected: { label: 'Từ chối', look: 'k-st bad' },
}
export type StatementStatus = keyof typeof statementStatus

export const riskLooks = { low: 'k-st ok', medium: 'k-st warn', high: 'k-st bad' }

/** The information that Article 9 of the regulation asks for. */
export interface Article9 {
  /** The geolocation of every source plot is known. */
  geoLocation: boolean
  operator: boolean
  commodity: boolean
  quantity: boolean
  country: boolean
  buyer: boolean
  deforestationFree: boolean
}

export interface Statement {
  id: string
  code?: string
  /** Missing: `draft`. */
  status?: StatementStatus
  orderId?: string
  orderCode?: string
  /** Delivery instruction; older statements were made for a whole contract and have none. */
  diId?: string
  diCode?: string
  deliveryDate?: string
  containerCount?: number
  /** Which they were at the filing; the server writes it. */
  containerIds?: string[]
  origin?: 'company' | 'toll'
  tollPartnerId?: string
  tollPartnerName?: string
  plotCodes?: string[]
  /** Those of them that cannot be found on a map. */
  missingPlots?: string[]
  riskStats?: { compliant?: number; non_compliant?: number; pending?: number }
  riskLevel?: 'low' | 'medium' | 'high'
  checklist?: Partial<Article9>
  mitigationMeasures?: string
  operatorName?: string
  eori?: string
  prodCountry?: string
  /** Of older statements. */
  country?: string
  commodity?: string
  hsCode?: string
  netMassKg?: number
  /** Given by the EU's information system after filing. */
  euReferenceNumber?: string
  euVerificationNumber?: string
  submittedAt?: StoredDate
  approvedAt?: StoredDate
  signedAt?: StoredDate
  signedBy?: string
  signedPdfUrl?: string
  /** The address is the signing service's own and works for a quarter of an hour. */
  signedPdfTam?: boolean
  createdAt?: StoredDate
  createdBy?: string
  updatedAt?: StoredDate
  updatedBy?: string
}

/** The source plots as they were when the statement was filed, under their places in `plotCodes`. */
export const filedPlots = (statement: string) => `${STATEMENTS}/${statement}/plots`

export interface FiledPlot extends Pick<
  Plot,
  'id' | 'code' | 'name' | 'team' | 'area' | 'year' | 'certificate' | 'status' | 'tollPartnerId'
> {
  /** As the statement names it. */
  named: string
  /** JSON of its pieces: the database keeps no lists in lists. */
  outlines: string
}

export const STATEMENT_FIELDS: Declaration<Statement> = {
  name: STATEMENTS,
  holds: {
    status: { is: 'choice', label: 'Trạng thái', of: Object.keys(statementStatus) as StatementStatus[] },
    netMassKg: { is: 'number', label: 'Khối lượng tịnh', unit: 'kg', min: 0, max: 100_000_000 },
    euReferenceNumber: { is: 'code', label: 'EU Reference No', written: 'joined' },
    euVerificationNumber: { is: 'code', label: 'EU Verification No', written: 'joined' },
  },
  texts: ['code', 'orderCode', 'diId', 'orderId'],
  lists: ['plotCodes'],
  server: ['containerIds'],
}
