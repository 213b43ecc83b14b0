// Deliveries of finished rubber as the laboratory sees them, and the books of the quality certificates.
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
  lotNamePallet: string
  lotNameLoose: string
  note: string
  status?: ShippingStatus
  certNo?: string
  certDate?: string
  certRecipient?: string
  createdAt?: StoredDate
  updatedAt?: StoredDate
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
