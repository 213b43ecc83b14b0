// Office supplies: orders, the sessions in which they are taken, the catalogue, templates and notices.
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

export const SUPPLY_ORDERS = 'vpp_orders'
/** Signed letters that became orders, by their digest. */
export const SUPPLY_LETTERS = 'vpp_letters'
export const SUPPLY_SESSIONS = 'vpp_sessions'
export const SUPPLY_PRODUCTS = 'vpp_products'
export const SUPPLY_TEMPLATES = 'vpp_templates'
export const SUPPLY_NOTICES = 'vpp_notification_queue'
export const SUPPLY_SUBSCRIPTIONS = 'vpp_subscriptions'

/** A stored text in which letter case counts. The first three are the way of today's orders. */
export type OrderStatus =
  | 'Chờ ký eOffice'
  | 'Chờ Xuất Kho'
  | 'Đã Xuất Kho'
  // approval inside the page, as older orders have it
  | 'Chờ LĐĐV'
  | 'Chờ CVP'
  | 'Chờ LĐ'
  | 'Chờ LĐ Khối'
  | 'LĐ Đã Duyệt'
  | 'LĐ Khối Đã Duyệt'
  | 'Từ chối LĐĐV'
  | 'Từ chối CVP'
  | 'Từ chối LĐ'
  | 'Từ Chối'
  | 'Đã Từ Chối'
  | 'Cần Chỉnh Sửa'
  // found in records only
  | 'Cần chỉnh sửa'
  | 'Đã Nhận'
  | 'Đã nhận'
  | 'Đã Phát'
  | 'Hoàn thành'
  | 'bị trả lại'
  | 'Đã hủy'

export interface OrderLine {
  /** Of a line outside the catalogue: `outsideId(name)` of `vpp/core/lines`. */
  productId: string
  name: string
  unit: string
  /** Whole, at least 1. */
  quantity: number
  /** In older records, in place of `name`. */
  productName?: string
  price?: number
}

/** Photocopies are counted by the page. */
export const ORDER_LINES = {
  name: `${SUPPLY_ORDERS}/items`,
  holds: { quantity: { is: 'number', label: 'Số lượng', min: 1, max: 100_000, usual: [1, 60], whole: true } },
} satisfies Declaration<OrderLine>

/** Who did what at one stage. */
export interface StageEntry {
  approvedAt?: StoredDate
  approvedBy?: string
  approvedByName?: string
  rejectedAt?: StoredDate
  rejectedBy?: string
  rejectedByName?: string
  reason?: string
  notes?: string
  routedAt?: StoredDate
  routedBy?: string
  routedByName?: string
  /** "BATCH_" and the time: orders that were routed together. */
  batchId?: string
  batchApproved?: boolean
  issuedAt?: StoredDate
  issuedBy?: string
  issuedByName?: string
  receivedAt?: StoredDate
  receivedBy?: string
  receivedByName?: string
  // decisions on a whole department
  role?: string
  userId?: string
  userName?: string
  action?: 'approved' | 'rejected' | 'requestEdit'
  timestamp?: StoredDate
}

export type Stage =
  | 'warehouse'
  | 'received'
  | 'unitLeader'
  | 'ldkhoi'
  | 'cvp'
  | 'executive'
  | 'ld'
  | 'director'
  | 'lddv'
  // in older orders
  | 'lđđv'
  | 'lđ'

/** What an edit did to the lines; stored orders have either form. */
export interface LineChanges {
  added?: Pick<OrderLine, 'name' | 'quantity' | 'unit'>[]
  removed?: Pick<OrderLine, 'name' | 'quantity' | 'unit'>[]
  modified?: { name: string; oldQuantity: number; newQuantity: number; unit: string }[]
  itemsChanged?: { type: string; name: string; oldQty?: number; newQty?: number; qty?: number }[]
}

export interface HistoryEntry {
  /** "created", "approved", "rejected", "routed", "returned", "edited", "issued", "received" */
  action: string
  /** ISO text of the device's clock; a database time in older orders. */
  timestamp: StoredDate
  userId: string
  userName: string
  level: string
  notes: string
  changes: LineChanges | null
  oldStatus: string
  newStatus: string
}

export interface RecallEntry {
  recalledAt: string
  recalledBy: string | null
  recalledByName: string
  previousIssuedAt: string | null
  previousIssuedByName: string | null
  previousReceiverName: string
}

/** `vpp_orders`: what one person asks for in one session. */
export interface SupplyOrder {
  id: string
  sessionId: string
  sessionName: string
  requesterId: string
  requesterName: string
  requesterEmail: string
  /** The department's name. */
  department: string
  items: OrderLine[]
  /** Sum of the quantities. */
  itemCount: number
  status: OrderStatus
  /** "VPP-2702-A7KD", as printed on the request letter. */
  maDK: string
  createdAt: StoredDate
  updatedAt?: StoredDate
  history?: HistoryEntry[]
  approvals?: Partial<Record<Stage, StageEntry | null>>
  deliveryStatus?: 'Chờ xác nhận' | 'Đã nhận'
  /** Absent: "individual". */
  deliveryType?: 'individual' | 'department'
  receiverId?: string
  receiverName?: string
  delegateReceiverId?: string
  delegateReceiverName?: string
  recallHistory?: RecallEntry[]
  returnedByCvp?: { at?: StoredDate; by?: string; byName?: string; reason?: string }
  rejectionReason?: string
  /** Of the signed request letter: its number, the digest of its file, what was read from it. */
  vbSo?: string
  vbHash?: string
  vanBanKy?: Record<string, unknown>
  departmentId?: string
  requesterDeptId?: string
  requesterDept?: string
  unitLeaderId?: string
  total?: number
  notes?: { employee?: string; approver?: string }
}

export const ORDERS_FIELDS: Declaration<SupplyOrder> = {
  name: SUPPLY_ORDERS,
  holds: { items: { is: 'rows', label: 'Dòng', by: ['productId'], of: ORDER_LINES.holds } },
}

/** What the buyer notes of a product. */
export interface PurchaseMark {
  purchased: boolean
  notes: string
  /** How many were wanted when it was marked: orders that come later want more. */
  quantity?: number
}

/** `vpp_sessions`: a period in which people order. */
export interface SupplySession {
  id: string
  name: string
  /** First and last day, each at 00:00 UTC. */
  startDate: StoredDate
  endDate: StoredDate
  status: 'open' | 'closed'
  description?: string
  /** Kept by the server. */
  orderCount?: number
  createdAt?: StoredDate
  createdBy?: string
  createdByName?: string
  updatedAt?: StoredDate
  updatedBy?: string
  updatedByName?: string
  closedAt?: StoredDate
  closedBy?: string
  closedByName?: string
  /** When its goods were announced. */
  notifiedAt?: StoredDate
  notifiedBy?: string
  notifiedByName?: string
  /** By product id. */
  purchaseStatus?: Record<string, PurchaseMark>
  purchaseUpdatedAt?: StoredDate
}

export const SESSIONS_FIELDS: Declaration<SupplySession> = {
  name: SUPPLY_SESSIONS,
  holds: {
    startDate: { is: 'day', label: 'Từ ngày', from: '2015-01-01', ahead: 400, usual: 100, usualPast: 200 },
    endDate: { is: 'day', label: 'Đến ngày', from: '2015-01-01', ahead: 800, usual: 200 },
    status: { is: 'choice', label: 'Trạng thái', of: ['open', 'closed'] },
  },
  rising: [['startDate', 'endDate']],
}

/** `vpp_products` */
export interface SupplyProduct {
  id: string
  name: string
  unit: string
  /** One of `PRODUCT_GROUPS`. */
  category?: string
  /** "active" is offered; any other value is paused. */
  status?: string
  imageUrl?: string
  code?: string
  /** Other names by which letters call it. */
  tenGoiKhac?: string[]
  createdAt?: StoredDate
  createdBy?: string
  updatedAt?: StoredDate
}

/** `vpp_notification_queue`: a push message that the server is to send. */
export interface SupplyNotice {
  type: 'NEW_SESSION' | 'GOODS_ARRIVED' | 'ORDER_STATUS_CHANGE'
  message: { title: string; body: string }
  createdBy: string
  createdByName: string
  createdAt: StoredDate
  status: string
  sendToAll?: true
  userIds?: string[]
  sessionId?: string
  sessionName?: string
  /** `YYYY-MM-DD` */
  endDate?: string
  orderId?: string
  orderCode?: string
  action?: string
  approverLevel?: string
  notes?: string
}
