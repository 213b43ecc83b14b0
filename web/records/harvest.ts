// What the factory accepted: a copy of the records of the outside weighbridge system Wex, one for each truck or seller
// and day. Ids are not stable: a new import of a day writes its records anew.
import type { Declaration } from './declaration'
import { LATEX_DRC, LOAD_KG } from './rubber'
import type { StoredDate } from './values'

export const HARVEST = 'harvestData'

/** Weights in kg: fresh (`mu…`) and accepted as dry rubber (`qk…`). */
export interface HarvestRecord {
  /** Day of acceptance `YYYY-MM-DD`, and its month. */
  importDate: string
  month: string
  /** "WEX": imported; "WEX_PURCHASE": purchased latex, imported or typed; "EXCEL": row of the acceptance spreadsheet. */
  source: 'WEX' | 'WEX_PURCHASE' | 'EXCEL'
  /** Receiving area: "A01" for the factories A1 and A2, "A02" for A3 and A4; "ALL" or empty: none. */
  wexDvcs?: string
  /** Grade, vehicle with its trip letter and further parts ("1-9A-2-TLL"); of a purchase the seller's code or the plate. */
  soXe?: string
  /** Weigh ticket: the day as `YYMMDD` and a number that rises with the time of arrival. */
  soCt?: string
  /** The unit's name as Wex writes it, and its customer code there. */
  donVi?: string
  maKH?: string
  muNuoc?: number
  /** DRC of the field latex in percent. */
  drc?: number
  qkMuNuoc?: number
  muChen?: number
  qkMuChen?: number
  muDay?: number
  qkMuDay?: number
  muDong?: number
  qkMuDong?: number
  /** All kinds together, dry. */
  tongQKho?: number
  /** A purchase truck that was typed in. */
  manual?: boolean
  /**
   * Counts no more: a spreadsheet's row whose day the weighbridge has supplied since, or the ticket of a truck that was
   * typed in (then the typed one's id).
   */
  replaced?: boolean | string
  /** Typed in before this ticket came, it is none of the small purchases that tanks know as one truck. */
  apart?: boolean
  importedAt?: StoredDate
  importedBy?: string
  createdAt?: StoredDate
  createdBy?: string | null
  /** Only read, where present: trip, and what the load was assigned to. */
  tripNo?: number | string
  chuyen?: number | string
  assignedTo?: string
  /** Names of older records, read when the field above is missing. */
  ngay?: string
  date?: string
  vehicleNo?: string
  idphongban?: string
  quyKho?: number
  plantation?: string
  nongTruong?: string
}

/** The vehicle as the weighbridge wrote it. */
export const weighedPlate = ({ soXe, vehicleNo }: Pick<HarvestRecord, 'soXe' | 'vehicleNo'>) => soXe || vehicleNo || ''

const kg = (label: string) => ({ ...LOAD_KG, label })

/** A purchase truck that somebody types in; what Wex accepted is taken as it says. */
export const TYPED_TRUCK_FIELDS: Declaration<HarvestRecord> = {
  name: '',
  holds: {
    importDate: { is: 'day', label: 'Ngày', from: '2000-01-01', ahead: 1, usualPast: 31 },
    muNuoc: kg('KL tươi'),
    drc: LATEX_DRC,
    qkMuNuoc: kg('Quy khô'),
    muChen: kg('Mủ chén'),
    muDay: kg('Mủ dây'),
    muDong: kg('Mủ đông'),
    qkMuChen: kg('Quy khô mủ chén'),
    qkMuDay: kg('Quy khô mủ dây'),
    qkMuDong: kg('Quy khô mủ đông'),
    tongQKho: kg('Tổng quy khô'),
  },
  rising: [['qkMuNuoc', 'muNuoc']],
  texts: ['soXe', 'donVi', 'maKH', 'month'],
}
