// Shipping containers and the finished lots in them. A line of a container counts as shipped from the moment it is saved,
// whatever the container's status.
import type { Declaration } from './declaration'
import { FINISHED_LOTS } from './finished-lots'
import { MOST_CONTAINERS, ORDERS } from './orders'
import type { StoredDate } from './values'

export const CONTAINERS = 'eudrContainers'

export const containerStatus = {
  packing: 'Đang đóng',
  sealed: 'Đã niêm phong',
  shipped: 'Đã xuất',
  delivered: 'Đã giao',
}
export type ContainerStatus = keyof typeof containerStatus

export interface LotEntry {
  lotId: string
  /** Units: bales, or kilograms of a latex storage tank. */
  bales: number
  /** Kilograms. */
  weight: number
  /** Fewer units than the lot has. */
  partial?: boolean
}

export interface Container {
  id: string
  containerCode: string
  sealCode?: string
  containerNo?: string
  billNo?: string
  destination?: string
  status?: ContainerStatus
  /** Older containers name whole lots in `lotIds` alone. */
  lotEntries?: LotEntry[]
  lotIds?: string[]
  totalBales?: number
  totalWeight?: number
  /** Delivery instruction, and the container's place in its plan from 1. */
  diId?: string
  contSeq?: number
  /** Contract, copied from the instruction. */
  orderId?: string
  orderCode?: string
  origin?: 'toll' | 'company'
  tollPartnerId?: string
  channel?: string
  /** May strangers see where the gardens lie? */
  publicTraceGeo?: boolean
  compliance?: { ok: boolean; badCount: number }
  date?: string
  createdAt?: StoredDate
  createdBy?: string
  updatedAt?: StoredDate
  updatedBy?: string
}

/** Units are bales, or kilograms of latex. */
const units = { is: 'number', min: 0, max: 40_000, whole: true } as const
const weight = { is: 'number', label: 'Khối lượng', unit: 'kg', min: 0, max: 40_000 } as const
export const CONTAINER_FIELDS: Declaration<Container> = {
  name: CONTAINERS,
  holds: {
    containerCode: { is: 'code', label: 'Mã container', written: 'joined' },
    status: { is: 'choice', label: 'Trạng thái', of: Object.keys(containerStatus) as ContainerStatus[] },
    lotEntries: { is: 'rows', label: 'Lô', by: ['lotId'], of: { bales: { ...units, label: 'số bành' }, weight } },
    lotIds: { is: 'reference', label: 'Lô', to: FINISHED_LOTS, many: true },
    orderId: { is: 'reference', label: 'Hợp đồng', to: ORDERS },
    totalBales: { ...units, label: 'Số bành' },
    totalWeight: weight,
    date: { is: 'day', label: 'Ngày đóng', from: '2015-01-01', ahead: 0 },
    // The plan of its delivery has a place for each number up to this one.
    contSeq: { is: 'number', label: 'Số thứ tự container', min: 0, max: MOST_CONTAINERS, whole: true },
  },
  texts: ['containerCode', 'diId', 'orderId', 'orderCode', 'tollPartnerId', 'containerNo', 'destination', 'status'],
  lists: ['lotIds'],
}
