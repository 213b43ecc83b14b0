// Deliveries of finished rubber as the laboratory sees them, and the books of the quality certificates.
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

export const SHIPPING_ORDERS = 'qualityShippingOrders'
export type ShippingStatus = 'pending' | 'certified' | 'signed' | 'delivered'

export interface ShippingOrder {
  id: string
  /** Number of the delivery instruction. */
  orderNo: string
  orderDate: string
  customer: string
  contract: string
  productType: 'SVR' | 'Latex'
  grade: string
  factory: string
  /** Tonnes. */
  quantity: number
  shippingType: 'withCert' | 'noCert'
  /** Lots by year and number, "2026/57"; latex by its number. */
  selectedLots: string[]
  /** Of block rubber: tonnes that the delivery takes of each of them. Older orders have none: they take whole lots. */
  lotTons?: number[]
  lotNamePallet: string
  lotNameLoose: string
  note: string
  status?: ShippingStatus
  certNo?: string
  certDate?: string
  certRecipient?: string
  /** The lots that its certificate names: the order may have others by now. Written by the server. */
  certifiedLots?: string[]
  /** What it says of the delivery, in tonnes, and of its customer. */
  certifiedQuantity?: number
  certifiedCustomer?: string
  /**
   * Lots of the paper that have other results by now, and lots of the delivery that fail by now, also without a certificate.
   * Written by the server.
   */
  correctedLots?: string[]
  failedLots?: string[]
  createdAt?: StoredDate
  updatedAt?: StoredDate
}

/** One indicator on the paper. */
export interface PrintedIndicator {
  name: string
  /** Of each lot, in the order of the columns. */
  values: string[]
  limit: string
  method: string
  /** Beside the name: "Mean" over "Min-Max", or the unit. */
  beside: string[]
}
/** What the paper says, as it was when the certificate was issued. */
export interface PrintedCertificate {
  orderNo: string
  certNo: string
  contract: string
  product: string
  standard: string
  /** The lots in the heading, and over the columns. */
  names: string
  /** Of latex: what stands on its drums and tanks. */
  factoryLots?: string
  columns: string[]
  rows: PrintedIndicator[]
}

interface CertificateRow {
  id: string
  certDate: string
  quantity: number
  customer: string
  certRecipient: string
  shippingOrderId: string
  /** The order's lots at that time: it may be changed later, the certificate not. Older lines have none. */
  selectedLots?: string[]
  lotTons?: number[]
  /** Written by the server: later readings, numbers and limits do not change an issued certificate. */
  printed?: PrintedCertificate
  createdAt?: StoredDate
}
export const CERTIFICATES_SVR = 'qualityCertRegisterSVR'
export interface SvrCertificate extends CertificateRow {
  svrType: string
  /** The order's number. */
  soTT: string
  lotNamePallet: string
  lotNameLoose: string
}
export const CERTIFICATES_LATEX = 'qualityCertRegisterLatex'
export interface LatexCertificate extends CertificateRow {
  certNo: string
  contractRef: string
  lotNM: string
  productType: string
  note: string
}

const issued = {
  lotTons: { is: 'number', label: 'Số tấn của lô', unit: 'tấn', min: 0, max: 1000, many: true },
  certDate: { is: 'day', label: 'Ngày cấp', from: '2020-01-01', ahead: 31 }, // the books offer ten years to choose from
  quantity: { is: 'number', label: 'Số lượng', unit: 'tấn', min: 0, max: 20_000 },
} as const
export const SVR_CERTIFICATE_FIELDS: Declaration<SvrCertificate> = {
  name: CERTIFICATES_SVR,
  holds: issued,
  server: ['printed'],
  lists: ['selectedLots'],
  others: 'text',
}
export const LATEX_CERTIFICATE_FIELDS: Declaration<LatexCertificate> = {
  name: CERTIFICATES_LATEX,
  holds: issued,
  server: ['printed'],
  lists: ['selectedLots'],
  others: 'text',
}
export const SHIPPING_ORDER_FIELDS: Declaration<ShippingOrder> = {
  name: SHIPPING_ORDERS,
  orderedBy: 'orderDate',
  holds: {
    ...issued,
    orderDate: { is: 'day', label: 'Ngày', from: '2000-01-01', ahead: 366, usual: 31, usualPast: 60 },
    quantity: { ...issued.quantity, usual: [0, 2000] },
  },
  server: ['certifiedLots', 'certifiedQuantity', 'certifiedCustomer', 'correctedLots', 'failedLots'],
  lists: ['selectedLots'],
  others: 'text',
}
