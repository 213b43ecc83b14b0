// `eudrFinishedLots`: a numbered quantity of baled rubber, or a storage tank of centrifuged latex, that leaves the
// factory as one unit. Factory, traceability and laboratory write it; some fields exist under two names: read them
// through `sanxuat/lots/core/finished-lots`. Days are texts `YYYY-MM-DD`.
import type { Declaration } from './declaration'
import { factories } from './factories'
import { BALE_KG } from './rubber'
import type { StoredDate } from './values'

export const FINISHED_LOTS = 'eudrFinishedLots'
/** The factory's older lot book: read once, to bring its lots over. */
export const OLD_LOTS = 'productionFinishedLots'
/** One document for each series of lot numbers: factory, grade, material source and year. */
export const LOT_COUNTERS = 'sanxuat_lot_counters'

export interface PackedTrolley {
  /** Line record. */
  recId: string
  trolleyNo: string
  /** Production day. */
  date?: string
  /** The same for all lots of one press: a trolley may end one of them and begin the next. */
  packedAt?: string
}

/** What bales were added to an unfinished lot, and what the lot was before. */
export interface TopUp {
  addBales: number
  prev: Partial<FinishedLot>
  at?: string
  by?: string
}

export interface Shipment {
  /** "eudr": from the container book; else entered by hand, in older records. */
  src?: string
  containerId?: string
  containerCode?: string
  orderCode?: string
  customer?: string
  bales?: number
  weight?: number
  date?: string
  /** By hand: the ranges of lot numbers. */
  segments?: unknown
  nms?: string[]
}

/** What one book of departures knows of a lot beyond what the other one knows. */
export interface Beside {
  /** Bales, or kilograms of latex; less than nothing came back. */
  units: number
  /** Number of the delivery instruction, by `codeKey`; none where nobody knows it. */
  delivery?: string
}

export interface FinishedLot {
  id: string
  /** A1 to A4; older lots may have none. */
  factory?: string
  warehouse?: string
  /** The lot number within its series, as text; for a range lot the first one. */
  batchNM?: string | number
  fromBatchNM?: string
  toBatchNM?: string
  isRange?: boolean
  /** What people read on the label: number and source suffix, "121K". Codes repeat; only the id names one lot. */
  code?: string
  lotCode?: string
  year?: number
  materialSource?: string
  materialSuffix?: string
  /** Grade code: keys the series of numbers and the stock. */
  product?: string
  grade?: string
  /** Former grades under which the laboratory has its samples: there no other lot gets its number. The server writes them. */
  sampledAs?: string[]
  hsCode?: string

  totalBales?: number
  soBanh?: number
  /** Kilograms. */
  totalWeight?: number | null
  weightKg?: number | null
  baleTypeId?: string
  baleTypeName?: string
  balesPerPackage?: number
  packagesPerLot?: number
  baleWeight?: number
  wrapTypeId?: string
  wrapTypeName?: string
  palletTypeId?: string
  palletTypeName?: string
  warehouseId?: string
  viTriKho?: string
  notes?: string

  productionDate?: string
  packDate?: string
  /** Earliest reception of the source tanks. */
  receptionDate?: string
  date?: string
  lastFillDate?: string

  /** Garden lots that the rubber came from. */
  declaredSource?: { plotCodes?: string[] }
  plotCodes?: string[]
  /** Tanks and compartments (`eudrBlending`). */
  blendingRefs?: string[]
  /** How many of them name their gardens (`inside`), and how many do not. The server counts. */
  tracing?: { outside: number; inside: number }
  coc?: 'PEFC' | 'CS' | '' | null
  materialType?: string
  origin?: 'opening' | 'external' | 'toll' | 'company'
  tollPartnerId?: string
  massBalance?: { inputDryKg?: number; yieldPct?: number }
  vehicleRefs?: { deliveryId?: string; soXe?: string; ngay?: string; tripNo?: number; kg?: number }[]

  /** A line record that a live lot names is not deleted. */
  sourceLineRecordIds?: string[]
  packedTrolleys?: PackedTrolley[]
  /** Bales taken from each tank (production batch) or storage compartment. */
  hoBanh?: Record<string, number>
  productionLine?: string
  topUps?: TopUp[]
  source?: 'sanxuat' | 'nhap_ngoai'
  /** It existed before the system was used. */
  openingSeed?: boolean
  status?: 'packed' | 'shipped' | 'open' | 'done'

  shippedNMs?: string[]
  shippedThroughNM?: string
  shippedBales?: number
  shippedWeight?: number
  eudrShippedBales?: number
  eudrShippedWeight?: number
  shipments?: Shipment[]
  /** Buyers read its result, for all of its bales. The server writes it. */
  published?: boolean
  /**
   * The laboratory has sampled it, under this grade; more bales may join up to this day, '' once anything is measured. The server
   * writes it.
   */
  sampled?: { until: string; grade?: string } | null
  /** What left the store beside its containers: by vouchers, latex by export slips. The server counts. */
  leftBeside?: Beside[]
  /** Containers that hold the lot, where packing does not count as shipping. The server counts. */
  packVersion?: number

  /** A storage tank of centrifuged latex. */
  latexStorage?: boolean
  tankNo?: number
  cycle?: number
  binYear?: number | string
  dailyFills?: { date: string; feedingId?: string; feedingCode?: string; kg: number; emptied?: boolean }[]
  totalKg?: number
  nguon?: string
  lyTamLoId?: string
  /** The tank's own state in the workbook, what it has shipped, and its trucks without a garden lot. */
  lyTamTrangThai?: string
  kgDaXuatLyTam?: number
  xeThieuLoVuon?: number
  dongBoLuc?: string

  createdAt?: StoredDate
  createdBy?: string
  updatedAt?: StoredDate
  updatedBy?: string
  deletedAt?: StoredDate
  deletedBy?: string
  migratedFrom?: string
  migratedFromId?: string
}

export interface LotCounter {
  factory: string
  year: number
  /** After the last number of the latest reservation. */
  next: number
  /** Numbers handed out for lots that are not written yet; `until` in ms. */
  held?: { from: number; to: number; until: number }[]
  updatedAt?: StoredDate
}

const units = { is: 'number', min: 0, max: 1_000_000, whole: true } as const
const weight = { is: 'number', label: 'Khối lượng', unit: 'kg', min: 0, max: 40_000_000 } as const
const day = { is: 'day', from: '2010-01-01', ahead: 1 } as const
const number = { is: 'code', label: 'Số lô', written: 'number' } as const
/** Of one purchase: the laboratory looks for the samples of each. */
export const MOST_LOTS = 10_000

/** One document may stand for a range of lots, or for a tank of latex, whose units are kilograms. */
export const FINISHED_LOT_FIELDS: Declaration<FinishedLot> = {
  name: FINISHED_LOTS,
  holds: {
    factory: { is: 'choice', label: 'Nhà máy', of: Object.keys(factories) },
    product: { is: 'code', label: 'Hạng' },
    materialSource: { is: 'code', label: 'Nguồn nguyên liệu' },
    batchNM: number,
    fromBatchNM: number,
    toBatchNM: number,
    totalBales: { ...units, label: 'Số bành' },
    soBanh: { ...units, label: 'Số bành' },
    totalWeight: weight,
    weightKg: weight,
    baleWeight: BALE_KG,
    balesPerPackage: { is: 'number', label: 'Số bành một kiện', min: 0, max: 1000 },
    packagesPerLot: { is: 'number', label: 'Số kiện một lô', min: 0, max: 1000 },
    productionDate: { ...day, label: 'Ngày sản xuất' },
    packDate: { ...day, label: 'Ngày đóng gói' },
    year: { is: 'year', label: 'Năm', from: 2010, ahead: 1 },
    packVersion: { is: 'number', label: 'Lần đóng gói', min: 0, max: 1_000_000_000, whole: true },
    sourceLineRecordIds: { is: 'reference', label: 'Phiếu DC', to: 'productionLineRecords', many: true },
    // What has left say the containers; "shipped" stands in older lots alone.
    status: { is: 'choice', label: 'Trạng thái', of: ['packed', 'open', 'done'] },
  },
  texts: ['factory', 'product', 'tollPartnerId'],
  lists: ['blendingRefs', 'plotCodes', 'sourceLineRecordIds', 'sampledAs'],
  server: ['sampled', 'sampledAs', 'published', 'vehicleRefs'],
}
