// `productionBatches`: one run of a blending tank, from its treatment to the troughs in which the latex coagulates.
import { BLENDING } from './blending'
import type { Declaration } from './declaration'
import { factories } from './factories'
import type { BaleCounts, BatchStage, CountedBy, ExtraBales, StageEntry, StageParams } from './production-stages'
import type { TimelineEntry } from './production-stages'
import { TANK_KG } from './rubber'
import type { StoredDate } from './values'

export const PRODUCTION_BATCHES = 'productionBatches'

/** A trough in which latex coagulated. */
export interface Trough {
  muong: number
  /** Older entries have three readings instead: at the head, the middle and the end. */
  ph?: number | null
  phDau?: number | null
  phGiua?: number | null
  phCuoi?: number | null
  /** Wet and dry kg. */
  klTuoi?: number | null
  klKho?: number | null
  /** Only of the last trough: what another batch added. It is part of `klTuoi`. */
  boSung?: { batchId: string; batchNo: string; kl: number }
}

/** Parameters of the coagulation that others read. */
export interface CoagulationParams extends StageParams {
  /** In the order of coagulation. */
  channels?: Trough[]
  muongRanges?: { from: number; to: number }[]
  /** Expected time of rolling, `HH:MM`. */
  paramTGCanDuKien?: string
  /** Froth and tank bottom that went to the accumulation channel, kg. */
  paramKLBotDayHo?: number
}

export interface BatchStageData {
  xulymu?: StageEntry
  taodong?: StageEntry<CoagulationParams>
  /** Batches from before there were line records went through the later stages themselves. */
  [stage: string]: StageEntry<any> | undefined
}

export interface ProductionBatch {
  id: string
  /** "H03/02_19/07/26": tank, its run, day. */
  batchNo: string
  /** The day of reception and coagulation; queries by day find only the texts. Read it with `dayOf`. */
  date?: StoredDate
  product: string
  /** Older batches may be at a later stage. */
  processStage: BatchStage | (string & {})
  /** "taodong_done": its troughs can be rolled. "active": made from an accumulation channel, like "processing". */
  status: 'processing' | 'active' | 'taodong_done' | 'completed'
  /** Kilograms. */
  inputWeight?: number
  outputWeight?: number
  notes?: string
  /** The parameters of the stage that was saved last; older batches have no others. */
  techParams?: CoagulationParams
  /** The tank or compartment (`eudrBlending`); older batches have only its code. */
  sourceTankId?: string | null
  sourceTankCode?: string
  sourceTankNo?: number | null
  /** Older batches may have none: they belong to the factory that is shown. */
  factory?: string
  lineGroup?: string
  materialSource?: string
  sourceType?: string
  /** Restored from the bin: its froth had left the accumulation channel, and comes back when the coagulation is saved. */
  frothLeft?: boolean
  /** `coagulumStorage`, of a batch that was made from froth and tank bottoms. */
  sourceCoagAccumId?: string
  stageData?: BatchStageData
  /** Only ever appended to, with `arrayUnion`. */
  timeline?: TimelineEntry[]

  // ---- bales out of this batch
  soBanhByCa?: BaleCounts
  soBanhByCaGhi?: Record<string, CountedBy>
  hoBanhExtra?: ExtraBales[]
  /** A total without day and shift; counts by shift go before it. */
  soBanhThucTe?: number | string | null
  soBanhManualCleared?: { at: string; by: string | null; value: number }
  baleTypeId?: string
  /** The balance of its bales is closed. */
  hoChot?: true
  hoChotAt?: StoredDate
  hoChotBy?: string

  createdAt?: StoredDate
  createdBy?: string | null
  updatedAt?: StoredDate
  updatedBy?: string | null
  /** In the bin: every list leaves it out. */
  deletedAt?: StoredDate
  deletedBy?: string | null
}

export const BATCH_FIELDS: Declaration<ProductionBatch> = {
  name: PRODUCTION_BATCHES,
  orderedBy: 'createdAt',
  holds: {
    factory: { is: 'choice', label: 'Nhà máy', of: Object.keys(factories) },
    date: { is: 'day', label: 'Ngày', from: '2010-01-01', ahead: 2 },
    inputWeight: { ...TANK_KG, label: 'KL đầu vào' },
    outputWeight: { ...TANK_KG, label: 'KL đầu ra' },
    sourceTankId: { is: 'reference', label: 'Hồ / ngăn', to: BLENDING },
    status: { is: 'choice', label: 'Trạng thái', of: ['processing', 'active', 'taodong_done', 'completed'] },
  },
}
