// Files that belong to a garden lot: drawings, minutes, decisions.
import type { Attachment } from './attachments'

export const LOT_DOCUMENTS = 'sanluong_lo_tailieu'

export interface LotDocument extends Attachment {
  loCode: string
  loKey: string
  /** Key of its kind. */
  loai: string
  /** Account of the person who uploaded it; `nguoi` is the name. */
  createdBy: string
}
