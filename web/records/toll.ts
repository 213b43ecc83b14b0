// Toll processing: firms that have rubber from their own suppliers' gardens processed by the company. A partner weighs in
// at its reception points (receipts), sends trucks from there (shipments), reloads them at the border gate onto vehicles
// to the company (transshipments), and the factory weighs those (acceptance).
import type { Declaration } from './declaration'
import { COAGULUM_DRC, DRC, LOAD_KG } from './rubber'
import type { StoredDate } from './values'

export const TOLL_PARTNERS = 'eudrTollPartners'

export interface TollPartner {
  name: string
  /** Short, for display. */
  code?: string
  /** In front of the plot codes that are made here; empty: `code`, else "GC". */
  plotPrefix?: string
  eori?: string
  address?: string
  country?: string
  note?: string
  /** Of plots without a planting year of their own. */
  defaultPlantYear?: string
  /** Who makes the due-diligence statement; "dorvan": the company. */
  ddsRole?: string
  upstreamDds?: string
  /** The laboratory's material source: its suffix is the link, its id the older form of it. */
  materialSuffix?: string
  materialSourceId?: string
  materialSourceName?: string
  deforestationFree?: boolean
  legalDocs?: LegalDoc[]
  plotCount?: number
  createdAt?: StoredDate
  /** Not offered any more; what was processed for the partner still finds its name. */
  deletedAt?: StoredDate
}
export interface LegalDoc {
  name: string
  url: string
}

/** A partner's plots in `app_settings` (`PARTNER_PLOTS`): the list of GeoJSON features as JSON text. */
export interface PartnerPlotsDocument {
  geojson?: string
  /** Older documents hold the list itself. */
  features?: unknown[]
  count?: number
  updatedAt?: StoredDate
}

/** Kinds of rubber that partners bring: cup lump, coagulum, tree lace. */
export const SUBTYPE = { chen: 'Mủ chén', dong: 'Mủ đông', day: 'Mủ dây' }
export type TollKind = keyof typeof SUBTYPE

/** What a truck carries, and the kinds of receipts that it takes from: the categories of the factory's compartments. */
export const TOLL_CATEGORIES = {
  dongchen: { label: 'Mủ đông + chén', kinds: ['dong', 'chen'] },
  dong: { label: 'Mủ đông', kinds: ['dong'] },
  chen: { label: 'Mủ chén', kinds: ['chen'] },
  day: { label: 'Mủ dây', kinds: ['day'] },
} satisfies Record<string, { label: string; kinds: TollKind[] }>
export type TollCategory = keyof typeof TOLL_CATEGORIES

interface Stamped {
  id: string
  /** Whose record it is. */
  tollPartnerId: string
  createdAt?: StoredDate
  updatedAt?: StoredDate
  createdBy?: string
  updatedBy?: string
}

export const TOLL_POINTS = 'eudrTollPoints'
export const PHASES = ['A', 'B', 'C', 'D'] as const
export type Phase = (typeof PHASES)[number]

export interface TollPoint extends Stamped {
  code: string
  name: string
  location: string
  note: string
  /** False: hidden, not offered for new receipts. */
  active: boolean
  /** Codes of the plots that are tapped in each session. */
  phases: Record<Phase, string[]>
}

export const TOLL_RECEIPTS = 'eudrTollDeliveries'

export interface TollReceipt extends Stamped {
  /** `YYYY-MM-DD`. */
  ngay: string
  receiptNo: string
  subtype: TollKind
  /** Empty where the partner has no reception points. */
  receptionPointId: string
  receptionPointName: string
  /** Where its plots were taken from; empty: picked by hand. */
  phase: Phase | ''
  freshKg: number
  /** Always 0: the factory settles them when it accepts the vehicle. */
  drc: 0
  dryKg: 0
  plotCodes: string[]
  vehicleNo?: string
}

export const TOLL_SHIPMENTS = 'eudrTollShipments'

export interface TollShipment extends Stamped {
  ngay: string
  vehicleNo: string
  category: TollCategory
  /** To the company, also when missing, or sold to somebody else. */
  exportType?: 'congty' | 'khac'
  receptionPointId: string
  receptionPointName: string
  /** What it took from which receipt. Older shipments have none: they took their receipts whole. */
  allocations?: TollAllocation[]
  receiptRefs: string[]
  /** The sum of what it took. */
  freshKg: number
  plotCodes: string[]
}
export interface TollAllocation {
  receiptId: string
  ngay: string
  kg: number
}

export const TOLL_TRANSSHIPMENTS = 'eudrTollTransship'

export interface TollTransshipment extends Stamped {
  ngay: string
  category: TollCategory
  inputShipmentIds: string[]
  /** Vehicles to the company. Their position is their name (`ID#0`), so it never changes once they are in use. */
  outputs: TollOutput[]
  plotCodes: string[]
}
export interface TollOutput {
  vehicleNo: string
  /** At the factory's scales; missing until then. */
  weighedKg?: number | null
  /** In percent; null: not measured. */
  drc?: number | null
  dryKg?: number | null
}

/** A vehicle to the company, as the factory's compartments and the trace see it. */
export interface CompanyVehicle {
  id: string
  vehicleNo: string
  /** Plates of the trucks whose load it took over: they tell two trips of a day apart. */
  loadedFrom: string[]
  ngay: string
  category: TollCategory
  weighedKg: number | null
  drc: number | null
  dryKg: number | null
  accepted: boolean
  /** 0 until it is accepted. */
  freshKg: number
  /** Of everything that was reloaded together: plots and receipts are not divided between the vehicles. */
  plotCodes: string[]
  receiptRefs: string[]
  transshipId: string
  outIndex: number
  isVehicle: true
}

/**
 * One document for each partner. Whoever takes stock writes it too, so that two people who take the same stock at the
 * same moment cannot both succeed.
 */
export const TOLL_STOCK = 'eudrTollStock'
export interface TollStock {
  tollPartnerId: string
  saves: number
}
export const STOCK_FIELDS: Declaration<TollStock> = {
  name: TOLL_STOCK,
  holds: { saves: { is: 'number', label: 'Số lần lưu', min: 0, max: 1_000_000_000, whole: true } },
}

const day = { is: 'day', label: 'Ngày', from: '2015-01-01', ahead: 0, usualPast: 60 } as const

export const POINT_FIELDS: Declaration<TollPoint> = {
  name: TOLL_POINTS,
  holds: {},
  texts: ['code', 'name', 'location', 'note'],
  maps: ['phases'],
}
export const RECEIPT_FIELDS: Declaration<TollReceipt> = {
  name: TOLL_RECEIPTS,
  holds: {
    ngay: day,
    freshKg: { ...LOAD_KG, label: 'Khối lượng tươi' },
    drc: DRC,
    dryKg: { ...LOAD_KG, label: 'Khối lượng khô' },
  },
  texts: ['receiptNo', 'subtype', 'receptionPointId', 'receptionPointName', 'vehicleNo'],
  lists: ['plotCodes'],
  lacking: { plotCodes: [] },
}
export const SHIPMENT_FIELDS: Declaration<TollShipment> = {
  name: TOLL_SHIPMENTS,
  holds: {
    ngay: day,
    freshKg: { ...LOAD_KG, label: 'Khối lượng xuất' },
    allocations: { is: 'rows', label: 'Phiếu nhập', by: ['receiptId'], of: { kg: LOAD_KG } },
    receiptRefs: { is: 'reference', label: 'Phiếu nhập', to: TOLL_RECEIPTS, many: true },
  },
  texts: ['vehicleNo', 'category', 'receptionPointId', 'receptionPointName'],
  lists: ['receiptRefs', 'plotCodes'],
  lacking: { receiptRefs: [], plotCodes: [] },
}
export const TRANSSHIPMENT_FIELDS: Declaration<TollTransshipment> = {
  name: TOLL_TRANSSHIPMENTS,
  holds: {
    ngay: day,
    outputs: { is: 'rows', label: 'Xe', of: { weighedKg: { ...LOAD_KG, label: 'khối lượng cân' }, drc: COAGULUM_DRC } },
  },
  texts: ['category'],
  lists: ['inputShipmentIds', 'plotCodes'],
  lacking: { inputShipmentIds: [], outputs: [], plotCodes: [] },
}
