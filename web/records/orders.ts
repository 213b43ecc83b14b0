// From contract to container: buyers, contracts, and the delivery instructions that a contract is carried out by.
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

interface Stamped {
  id: string
  createdAt?: StoredDate
  createdBy?: string
  updatedAt?: StoredDate
  updatedBy?: string
}

export const BUYERS = 'eudrBuyers'
export interface Buyer extends Stamped {
  /** Contracts find their buyer by this exact name. */
  name: string
  country?: string
  eori?: string
  address?: string
  port?: string
  /** Empty: the company's own. */
  tollPartnerId?: string
}

export const BUYER_FIELDS: Declaration<Buyer> = {
  name: BUYERS,
  holds: {},
  texts: ['name', 'country', 'eori', 'address', 'port', 'tollPartnerId'],
}

export const ORDERS = 'eudrOrders'

export const orderStatus = {
  pending: { label: 'Chờ xử lý', look: 'k-st' },
  producing: { label: 'Đang chuẩn bị hàng', look: 'k-st info' },
  delivering: { label: 'Đang giao', look: 'k-st warn' },
  completed: { label: 'Hoàn tất', look: 'k-st ok' },
  cancelled: { label: 'Đã hủy', look: 'k-st bad' },
}
export type OrderStatus = keyof typeof orderStatus

/** What is attached to a contract, by a link. */
export const ORDER_DOCUMENTS = [
  'Hợp đồng',
  'Phụ lục',
  'Hóa đơn',
  'Packing list',
  'Vận đơn (B/L)',
  'C/O',
  'Chứng thư kiểm nghiệm',
  'Khác',
]

/** How centrifuged latex is packed. */
export const latexPackaging: Record<string, string> = {
  phuy: 'Phuy 205 kg',
  flexitank: 'Flexitank',
  ibc: 'Bồn IBC 1.000 L',
  bon: 'Xe bồn',
}

export interface Order extends Stamped {
  orderCode?: string
  /** Missing: `eudr`. */
  channel?: string
  buyerName?: string
  buyerCountry?: string
  buyerEori?: string
  product?: string
  hsCode?: string
  baleTypeId?: string
  baleTypeName?: string
  tons?: number
  deliveryDate?: string
  contractDate?: string
  status?: OrderStatus
  origin?: 'company' | 'toll'
  tollPartnerId?: string
  documents?: { type: string; url: string }[]
  /** Kept by the container book. */
  containerIds?: string[]
  compliance?: { ok: boolean; badCount: number; empty?: boolean }
  /** The contract's due-diligence statement: while there is one, what it declares stays as it is. */
  ddsId?: string
  ddsCode?: string
}

export const INSTRUCTIONS = 'eudrDeliveryInstructions'

export const instructionStatus = {
  new: { label: 'Mới', look: 'k-st' },
  packing: { label: 'Đang đóng hàng', look: 'k-st info' },
  delivered: { label: 'Đã giao', look: 'k-st ok' },
  cancelled: { label: 'Đã hủy', look: 'k-st bad' },
}
export type InstructionStatus = keyof typeof instructionStatus

export interface Instruction extends Stamped {
  diCode?: string
  orderId?: string
  orderCode?: string
  buyerName?: string
  factory?: string
  product?: string
  tons?: number
  /** Another quantity than the contract's: it stays when that is changed. */
  isPart?: boolean
  /** Kilograms. */
  quantity?: number
  /** Kilograms of a bale; 1 for latex, whose units are kilograms. */
  baleWeight?: number
  /** Units to deliver. */
  bales?: number
  baleTypeId?: string
  baleTypeName?: string
  contTons?: number
  balesPerCont?: number
  soCont?: number
  deliveryDate?: string
  contractDate?: string
  vessel?: string
  port?: string
  approvedBy?: string
  status?: InstructionStatus
  notes?: string
  origin?: 'company' | 'toll'
  tollPartnerId?: string
  channel?: string
}

/** Tonnes that a container takes when nobody says otherwise. */
export const CONT_TONS_MAC_DINH = 20

const tons = { is: 'number', label: 'Khối lượng', unit: 'tấn', min: 0, max: 100_000, usual: [0.5, 800] } as const
const contractDate = {
  is: 'day',
  label: 'Ngày hợp đồng',
  from: '2010-01-01',
  ahead: 366,
  usual: 31,
  usualPast: 300,
} as const
/** Rubber is sold up to a year ahead, now and then for longer. */
const deliveryDate = { is: 'day', label: 'Ngày giao', from: '2010-01-01', ahead: 1100, usual: 400 } as const

export const ORDER_FIELDS: Declaration<Order> = {
  name: ORDERS,
  holds: {
    orderCode: { is: 'code', label: 'Số hợp đồng' },
    buyerEori: { is: 'code', label: 'Số EORI', written: 'joined' },
    tons,
    contractDate,
    deliveryDate,
    status: { is: 'choice', label: 'Trạng thái', of: Object.keys(orderStatus) as OrderStatus[] },
    documents: { is: 'rows', label: 'Chứng từ', of: {} },
  },
  texts: [
    'orderCode',
    'buyerName',
    'buyerCountry',
    'buyerEori',
    'product',
    'hsCode',
    'baleTypeId',
    'baleTypeName',
    'tollPartnerId',
  ],
  lists: ['containerIds'],
}

/** Of one delivery. Its plan has a place for each of them. */
export const MOST_CONTAINERS = 5000

const count = (label: string, max: number) => ({ is: 'number', label, min: 0, max, whole: true }) as const
export const INSTRUCTION_FIELDS: Declaration<Instruction> = {
  name: INSTRUCTIONS,
  holds: {
    diCode: { is: 'code', label: 'Số chỉ thị' },
    orderId: { is: 'reference', label: 'Hợp đồng', to: ORDERS },
    tons: { ...tons, usual: [0.5, 300] },
    contractDate,
    deliveryDate,
    quantity: { is: 'number', label: 'Số lượng', unit: 'kg', min: 0, max: 100_000_000 },
    bales: count('Số bành', 100_000_000), // kilograms of latex
    baleWeight: { is: 'number', label: 'Khối lượng một bành', unit: 'kg', min: 0, max: 40_000 },
    contTons: { is: 'number', label: 'Khối lượng một container', unit: 'tấn', min: 0, max: 40, usual: [5, 28] },
    balesPerCont: count('Số bành một container', 40_000),
    soCont: count('Số container', MOST_CONTAINERS),
    status: { is: 'choice', label: 'Trạng thái', of: Object.keys(instructionStatus) as InstructionStatus[] },
  },
  texts: [
    'diCode',
    'orderId',
    'orderCode',
    'buyerName',
    'factory',
    'product',
    'baleTypeId',
    'baleTypeName',
    'vessel',
    'port',
    'approvedBy',
    'notes',
    'tollPartnerId',
  ],
}
