// Notices inside the pages: a person's own, and those for many.
import type { StoredDate } from './values'

/** One notice for one person. */
export const USER_NOTIFICATIONS = 'user_notifications'
export interface UserNotification {
  userId: string
  title: string
  body: string
  /** "VPP_ORDER_APPROVED", "VPP_ORDER_REJECTED", "VPP_NEW_SESSION", "VPP_GOODS_READY", "VPP_ORDER_SUBMITTED" … */
  type: string
  createdAt?: StoredDate
  read?: boolean
  orderId?: string
  orderCode?: string
  sessionId?: string
}

/** One notice for many. */
export const BROADCASTS = 'thongbao'
export interface Broadcast {
  /** "active": it is shown. */
  status: string
  title: string
  content: string
  /** "warning", "success", "error" or another text. */
  type?: string
  createdAt?: StoredDate
  /** E-mail addresses, account ids or names of departments; nobody named: everybody. */
  recipients?: string[]
  /** The application whose people it is for. */
  appTarget?: string
  category?: string
  /** Account ids or e-mail addresses. */
  readBy?: string[]
  orderId?: string
  orderCode?: string
}
