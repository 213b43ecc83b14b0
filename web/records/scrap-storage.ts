// `miscStorageLogs`: scrap latex (cup lump, tree scrap, coagulum …) put into a storage compartment at reception; and
// `miscCompartments`: how full each compartment is, by its name. A name belongs to one factory only.
import type { Declaration } from './declaration'
import { COAGULUM_DRC, COMPARTMENT_KG, TANK_KG } from './rubber'
import type { StoredDate } from './values'

export const SCRAP_ENTRIES = 'miscStorageLogs'
export const SCRAP_COMPARTMENTS = 'miscCompartments'

/** Weights in kg. */
export interface ScrapEntry {
  /** Name of the compartment. */
  compartment: string
  date: string
  /** Weigh tickets of the trucks that it came on; the same joined by ", ". */
  sourceReceipts?: string[]
  sourceReceipt?: string
  /** Their plates, in the same order; the same joined by ", ". */
  vehicleNos?: string[]
  vehicleNo?: string
  miscType: string
  weight: number
  /** In percent; 0: unknown. */
  drcPercent: number
  dryWeight: number
  /** "SVR10", "SVR20", "SVR20*", "ngoaile" or empty. */
  targetProduct: string
  factory: string
  createdAt?: StoredDate
  createdBy?: string | null
  updatedAt?: StoredDate
  updatedBy?: string | null
}

export interface ScrapCompartment {
  /** Open for entries, marked full, or being worked. */
  status: 'filling' | 'full' | 'processing'
  /** Day of the first entry. */
  startDate: string
  fullDate: string | null
  /** Follow the entries by increments. */
  totalWeight: number
  totalDry: number
  factory: string
  updatedAt?: StoredDate
  updatedBy?: string | null
}

export const SCRAP_ENTRY_FIELDS: Declaration<ScrapEntry> = {
  name: SCRAP_ENTRIES,
  holds: {
    date: { is: 'day', label: 'Ngày', from: '2010-01-01', ahead: 0, usualPast: 60 },
    weight: { ...TANK_KG, label: 'Khối lượng tươi' },
    drcPercent: COAGULUM_DRC,
    dryWeight: { ...TANK_KG, label: 'Quy khô' },
  },
  rising: [['dryWeight', 'weight']],
  lists: ['sourceReceipts'],
}

/** Sums of decimals that were added and taken away again. */
const total = { ...COMPARTMENT_KG, min: -1 } as const
export const SCRAP_COMPARTMENT_FIELDS: Declaration<ScrapCompartment> = {
  name: SCRAP_COMPARTMENTS,
  holds: {
    status: { is: 'choice', label: 'Trạng thái', of: ['filling', 'full', 'processing'] },
    totalWeight: { ...total, label: 'Tổng tươi của ngăn' },
    totalDry: { ...total, label: 'Tổng khô của ngăn' },
  },
}
