// Consent to the processing of personal data: `pdpConsents`, one document per account, with what it said before in `history`.
import type { StoredDate } from './values'

export const CONSENTS = 'pdpConsents'

export type ConsentAction = 'agree' | 'withdraw'

/** What is asked for by itself and may be withdrawn at any time: face pictures, positions. */
export type ConsentItem = 'khuonMat' | 'viTri'

export interface ItemConsent {
  action: ConsentAction
  at: StoredDate
  /** Version of the policy that the person saw. */
  version: string
  /** The application that asked. */
  app: string
}

/** That the person has read the policy. */
export interface PolicyConsent extends ItemConsent {
  loai: 'doc_chinh_sach'
  /** The browser's identification. */
  ua: string
}

export interface Consents extends Partial<PolicyConsent>, Partial<Record<ConsentItem, ItemConsent>> {}

export type ConsentEntry = (ItemConsent | PolicyConsent) & { muc: 'chung' | ConsentItem; ua: string }

/** What administrators have to do after somebody withdrew a consent. */
export const DELETION_REQUESTS = 'pdpYeuCau'

export interface DeletionRequest {
  uid: string
  ten: string
  loai: 'xoa_khuon_mat'
  at: StoredDate
  trangThai: 'moi'
  app: string
}
