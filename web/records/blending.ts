// Blending tanks of field latex and storage compartments of coagulum: which trucks went in, and with them the garden lots
// that everything made of it comes from.
import type { Declaration } from './declaration'
import { factories } from './factories'
import { COMPARTMENT_KG, DRC, TANK_KG } from './rubber'
import type { StoredDate } from './values'

export const BLENDING = 'eudrBlending'

/** Still being filled; ready for processing; being processed; used up. Missing: `filling`. */
export type TankStatus = 'filling' | 'full' | 'processing' | 'done'

/** Coagulum, cup lump, both, scrap. */
export type BinCategory = 'dong' | 'chen' | 'dongchen' | 'day'

/** What a tank took from one truck. A truck may be divided among several tanks. */
export interface Allocation {
  /** The truck's record in `harvestData`; "TDIEN|…": all small purchases of a day; in older tanks a hand-over. */
  deliveryId: string
  /** Vehicle as the weighbridge writes it. */
  soXe: string
  tripNo: number
  /** Name of the team. */
  doi: string
  ngay: string
  /** Fresh kg. */
  allocatedKg: number
  /** Reception area: "A01", "A02". */
  wexDvcs?: string
  /** In percent. */
  drc?: number
  plotCodes?: string[]
  /** So much more than came hold all tanks of this truck together, since it was weighed anew. */
  excessKg?: number
}

export interface VehicleRef {
  /** Missing on trucks that were typed in. */
  deliveryId?: string
  vehicleNo?: string
  tripNo?: number
  doi?: string
  ngay?: string
  /** Only of a truck that was typed in. */
  freshKg?: number
  drc?: number
  dryKg?: number
  manual?: boolean
  /** Names in older entries. */
  soXe?: string
  donVi?: string
}

/** One intake of a compartment. */
export interface Fill {
  date: string
  subtype: BinCategory
  freshKg: number
  dryKg: number
  drc?: number
  plotCodes?: string[]
  vehicleRefs?: VehicleRef[]
  /** Shipments of a processing partner, and the vehicle that brought them. */
  shipmentRefs?: string[]
  transportVehicle?: string
  origin?: 'toll'
  /** Typed in: without weigh tickets and garden lots, and the only kind that may be corrected. */
  entryMode?: 'manual'
}

export interface BlendingTank {
  /** A tank unless it says `coagulum`. */
  materialType?: 'latex' | 'coagulum'
  /** "H3/2-19/07/26": tank 3, its second run of the day; "BN…": feed tank of the centrifuge; "28/3": compartment 28, cycle 3. */
  code?: string
  /** Day of reception. Every record has it: lists are read in its order. */
  date: string
  /** Missing: that of whoever looks at it. */
  factory?: string
  status?: TankStatus
  /** Material source by its id; in older records `company`, `purchase` or `toll`. */
  sourceType?: string
  origin?: 'company' | 'toll'
  /** Processing partner; empty: the company's own. */
  tollPartnerId?: string
  /** Fresh kg, dry kg, and DRC in percent. */
  totalWeight?: number
  inputDryKg?: number
  drc?: number
  vehicleRefs?: VehicleRef[]
  plotCodes?: string[]
  /** Chain of custody: "CS" is shown as "XP" in the factory. */
  coc?: 'PEFC' | 'CS' | null

  /** Tank. */
  tankNo?: number | string
  grade?: string
  allocations?: Allocation[]
  /** The how-manieth run of this tank on its day. */
  dailySeq?: number

  /** Compartment. */
  binNumber?: number
  /** The how-manieth filling in `binYear`; 1 when missing. */
  binCycle?: number
  binYear?: number
  binCategory?: BinCategory | ''
  fills?: Fill[]
  startDate?: string
  lastInputDate?: string
  /** Material without garden lots is in it: its trucks are typed in, or some of its latex was bought. Of tanks the server says it. */
  noTrace?: boolean

  note?: string
  noteUpdatedAt?: string
  noteBy?: string | null
  noteByName?: string
  /** The last recalculation: when, by whom, fresh and dry kg before and after. */
  _tinhLai?: { at: string; by: string; freshTruoc: number; freshSau: number; khoTruoc: number; khoSau: number }

  createdAt?: StoredDate
  createdBy?: string
  /** The factory page writes ISO text. */
  updatedAt?: StoredDate
  updatedBy?: string
  deletedAt?: StoredDate
}

/** A tank as the lists hold it. */
export type Tank = BlendingTank & { id: string }

/**
 * One document for each day of reception. Whoever pours trucks of that day into a tank writes it too, so that two people
 * who divide the same truck at the same moment cannot both succeed. All compartments share one document: they are filled
 * from many days.
 */
export const BLENDING_DAYS = 'eudrBlendingDays'
export const COMPARTMENT_SAVES = 'ngan'
export interface BlendingDay {
  saves: number
}
/** Of one that is no number, or beyond counting, nobody could tell whether somebody else has saved. */
const saves = { is: 'number', label: 'Số lần lưu', min: 0, max: 1_000_000_000, whole: true } as const
export const BLENDING_DAY_FIELDS: Declaration<BlendingDay> = { name: BLENDING_DAYS, holds: { saves } }

/** Blending tanks of former years; nothing writes them any more. */
export const OLD_TANKS = 'blendingBatches'
export interface OldTank {
  date: string
  factory: string
  tankNo: string | number
  /** How often it was filled that day; missing: 1. */
  sequence?: number
  batchCode?: string
  /** Ids or numbers of the receipts whose latex it took. */
  sourceReceipts?: string[]
}

const day = { is: 'day', label: 'Ngày', from: '2015-01-01', ahead: 1 } as const
export const TANK_FIELDS: Declaration<BlendingTank> = {
  name: BLENDING,
  orderedBy: 'date',
  holds: {
    factory: { is: 'choice', label: 'Nhà máy', of: Object.keys(factories) },
    status: { is: 'choice', label: 'Trạng thái', of: ['filling', 'full', 'processing', 'done'] },
    materialType: { is: 'choice', label: 'Loại mủ', of: ['latex', 'coagulum'] },
    date: { ...day, label: 'Ngày tiếp nhận' },
    totalWeight: { ...COMPARTMENT_KG, label: 'Khối lượng tươi' },
    inputDryKg: { ...COMPARTMENT_KG, label: 'Khối lượng khô' },
    drc: DRC,
    allocations: {
      is: 'rows',
      label: 'Xe',
      by: ['deliveryId'],
      // All small purchases of a day count as one truck.
      of: { allocatedKg: { ...TANK_KG, label: 'khối lượng' }, drc: DRC, ngay: day },
    },
    // The factory sees a card for each number up to the highest one of a day.
    tankNo: { is: 'number', label: 'Số hồ', min: 0, max: 200, texts: true },
    dailySeq: { is: 'number', label: 'Lần trong ngày', min: 0, max: 1000 },
    // The next filling gets the number after the highest one.
    binNumber: { is: 'number', label: 'Số ngăn', min: 0, max: 10_000, texts: true },
    binCycle: { is: 'number', label: 'Lần', min: 0, max: 1000, texts: true },
    binYear: { is: 'year', label: 'Năm', from: 2010, ahead: 1, texts: true },
    startDate: { ...day, label: 'Ngày bắt đầu' },
    lastInputDate: { ...day, label: 'Ngày nhập cuối' },
    fills: {
      is: 'rows',
      label: 'Đợt nhập',
      of: {
        freshKg: { ...TANK_KG, label: 'khối lượng tươi' },
        dryKg: { ...TANK_KG, label: 'khối lượng khô' },
        drc: DRC,
        date: day,
      },
    },
  },
  rising: [['inputDryKg', 'totalWeight']],
  texts: ['factory', 'tollPartnerId'],
  lists: ['plotCodes'],
}
