// `productionLineRecords`: the sheet of one processing line, shift and production day ("phiếu DC"). It takes troughs of
// production batches from rolling to packing; on the coagulum line it is one campaign of a storage compartment.
import { BLENDING } from './blending'
import type { Declaration } from './declaration'
import { factories } from './factories'
import { PRODUCTION_BATCHES } from './production-batches'
import { LINE_STAGES } from './production-stages'
import type { BaleCounts, CountedBy, ExtraBales, LineStage, ShiftName, StageEntry } from './production-stages'
import type { StageParams, TimelineEntry } from './production-stages'
import type { StoredDate } from './values'

export const LINE_RECORDS = 'productionLineRecords'

// All days are texts `YYYY-MM-DD`, all times of day `HH:MM`.

export interface RolledTrough {
  /** Place in the record's list of troughs, from 0. */
  idx?: number
  muong?: number
  tgBatDau?: string
  /** When the next trough was begun; null for the last one. */
  tgKetThuc?: string | null
  /** Day of rolling. */
  canDate?: string
}

/** A drying trolley as it was filled. */
export interface FilledTrolley {
  trolleyNo: number | null
  muongNo?: number | string | null
  /** First and last box; without both it is the whole trolley. */
  fromBox?: number | null
  toBox?: number | null
  /** Coagulum line: the compartment in place of a trough. */
  bin?: string
  binLabel?: string
  xhTime?: string
  /** Its number on the device that filled it without a network, where another one had it by then: its times arrive under it. */
  numberedAs?: number
  /** Older records. */
  boxMappings?: { fromBox?: number; toBox?: number; muongNo?: number | string }[]
}

/** Found by the time, or chosen by hand; `fromNextDay`: by the plan of the day after the sheet's. */
export interface TrolleyShift extends ShiftName {
  resolved?: boolean
  fromNextDay?: boolean
}

/** A trolley's way through the oven. */
export interface DryingTrolley {
  /** Begins again at 1 each production day. */
  trolleyNo: number
  dateIn?: string
  timeIn?: string
  timeOut?: string
  dateOut?: string
  /** Coagulum line: the day of the trolley's row in a campaign of several days. */
  date?: string
  /** Production day and shift of its bales: those in which it left the oven. */
  ngaySanXuat?: string
  raLoCa?: string
  muongNos?: number[]
  /** When it was filled. */
  xhTime?: string
  /** Minutes since 1970 by the clock of Vietnam. */
  entryAbs?: number | null
  exitAbs?: number | null
  /** Coagulum line: false where somebody took a reckoned exit away. */
  exitConfirmed?: boolean
  /** The shift that ended with this trolley out of the oven. */
  exitedByShift?: string
  shiftIn?: string | TrolleyShift | null
  shiftOut?: string | TrolleyShift | null
  overnight?: boolean
  /** Taken over from another line. */
  transferred?: boolean
  fromRecordId?: string
  fromDCLine?: string
}

/** Degrees Celsius of both burners over a time; `time`, `b1` and `b2` in older rows. */
export interface TemperatureRow {
  /** Coagulum line: its day in a campaign of several days. */
  date?: string
  from?: string
  to?: string | null
  burner1?: number | null
  burner2?: number | null
  time?: string
  b1?: number | null
  b2?: number | null
}

/** Coagulum line: from this moment on the oven takes another number of trolleys, or another time between two of them. */
export interface OvenChange {
  date?: string
  time?: string
  intMin?: number | null
  intSec?: number | null
  cap?: number | null
}

export interface ShiftHandover {
  action: 'end_shift' | 'accept_shift'
  shiftCode: string
  userId?: string | null
  userName?: string
  /** ISO time. */
  at: string
  trolleysExited?: number[]
  trolleysInOven?: number[]
}

/** Null where the list of an older record has moved beside its parameters. */
type OlderDrying = StageParams & { trolleyDrying?: DryingTrolley[] | null }

export interface DryingStage extends StageEntry<OlderDrying> {
  ovenId?: string
  /** Burners lit, oven at its temperature, burners off, oven empty and switched off. */
  ovenStartTime?: string
  ovenReadyTime?: string
  ovenShutdownTime?: string
  ovenOffTime?: string
  /** Minutes between two trolleys that leave the oven: 4.5 is 4 min 30 s. */
  exitInterval?: number | null
  /** Coagulum line: the last trolley is in; places in the oven; later changes of both figures. */
  productionEndTime?: string
  ovenTrolleys?: number | null
  ovenChanges?: OvenChange[]
  /** Coagulum line: the times of each day of the campaign; beside them stand those of the last one. */
  ovenDays?: Record<
    string,
    Partial<Record<'ovenStartTime' | 'ovenReadyTime' | 'productionEndTime' | 'ovenShutdownTime', string>>
  >
  tempLog?: TemperatureRow[]
  /** Older records keep it in `params`; read it with `dryingTrolleys` of `sanxuat/lines/core/line-days`. */
  trolleyDrying?: DryingTrolley[]
  /** The record whose trolleys were still in the oven when this one began. */
  overnightFrom?: { recordId: string; [more: string]: unknown } | null
  shiftHandovers?: ShiftHandover[]
}

export interface PackingStage extends StageEntry {
  /** What was chosen for packing; `trolleys` are packed and not offered again. */
  cratePack?: {
    trolleys?: string[]
    baleTypeId?: string
    wrapTypeId?: string
    palletTypeId?: string
    soBanh?: number | null
    startNum?: number | string | null
    warehouseId?: string
  }
  /** Bales of each trolley by package letter, A to H. */
  crateAllocations?: {
    cells?: ({ trolleyNo: number | string; muongNos?: number[] } & Record<
      string,
      number | string | number[] | undefined
    >)[]
  }
}

export interface LineStageData {
  canmu?: StageEntry<StageParams & { canmuChannels?: RolledTrough[] }>
  taohat?: StageEntry<
    StageParams & {
      trolleys?: FilledTrolley[]
      /** Trolleys filled from each trough. */
      muongThung?: { muong: number; soThung: number }[]
      /** When the first trolley was filled. */
      paramTGXepHoc?: string
      /** Coagulum line: wet crumb in a box, kg. */
      paramKLHoc?: number
    }
  >
  say?: DryingStage
  epbanh?: StageEntry
  baogoi?: PackingStage
}

/** Troughs of the record by the batch that they come from. */
export interface TroughLink {
  batchId: string
  batchNo: string
  /** Ascending. */
  muongs: number[]
}

export interface LineRecord {
  id: string
  /** "MN1-SX1-20260214"; `recordNo` in older records. */
  recordCode?: string
  recordNo?: string
  factory: string
  productionLine?: string
  /** "muTap": coagulum. So is every record with a `storageCompartment`. */
  lineGroup?: string
  shift?: string
  crew?: string
  /** Production day by which the lists of a day find the record. Which day it counts for: `_thPhieuCanDay`. */
  date?: string
  shiftStartDate?: string
  /** Day on which its troughs coagulated. */
  taodongDate?: string
  prodDay?: string
  canDate?: string
  product?: string
  muongNumbers?: number[]
  linkedBatches?: TroughLink[]
  currentStage?: LineStage
  status?: 'processing' | 'completed'

  // ---- coagulum line
  /** The compartment (`eudrBlending`), its name and what it holds. */
  storageCompartment?: string
  storageBinLabel?: string
  storageInfo?: {
    binId?: string
    binLabel?: string
    /** Fresh and dry kg. */
    weight?: number
    dry?: number
    drc?: number | null
    category?: string
    coc?: string
    source?: string
  }
  nganClosed?: boolean
  nganClosedAt?: string
  nganMoLaiAt?: string
  /** Bales of the compartment; after a write only its main campaign holds them. */
  soBanhByCa?: BaleCounts
  soBanhByCaGhi?: Record<string, CountedBy>
  banhExtra?: ExtraBales[]
  baleTypeId?: string

  stageData?: LineStageData
  /** Both only ever appended to, with `arrayUnion`. */
  timeline?: TimelineEntry[]
  sayPurgeLog?: {
    at: string
    by: string | null
    byName: string
    removed: number
    sample: { trolleyNo?: number; timeIn?: string; dateIn?: string }[]
  }[]

  /** Only on its way from a device without a network: what stood in the fields that come. See `lines/core/late-changes`. */
  madeFrom?: { field: string; before: unknown }[]

  createdAt?: StoredDate
  createdBy?: string | null
  updatedAt?: StoredDate
  updatedBy?: string | null
  /** In the bin: every list leaves it out. */
  deletedAt?: StoredDate
  deletedBy?: string | null
}

/** A night shift enters the day on which it ends. */
const day = { is: 'day', from: '2010-01-01', ahead: 2 } as const
export const LINE_RECORD_FIELDS: Declaration<LineRecord> = {
  name: LINE_RECORDS,
  holds: {
    factory: { is: 'choice', label: 'Nhà máy', of: Object.keys(factories) },
    date: { ...day, label: 'Ngày sản xuất' },
    shiftStartDate: { ...day, label: 'Ngày bắt đầu ca' },
    taodongDate: { ...day, label: 'Ngày tạo đông' },
    prodDay: { ...day, label: 'Ngày sản xuất' },
    canDate: { ...day, label: 'Ngày cán' },
    currentStage: { is: 'choice', label: 'Công đoạn', of: LINE_STAGES },
    status: { is: 'choice', label: 'Trạng thái', of: ['processing', 'completed'] },
    storageCompartment: { is: 'reference', label: 'Ngăn', to: BLENDING },
    linkedBatches: {
      is: 'rows',
      label: 'Hồ',
      of: { batchId: { is: 'reference', label: 'lô tạo đông', to: PRODUCTION_BATCHES } },
    },
  },
  rising: [['taodongDate', 'date']],
}
