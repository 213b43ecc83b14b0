// What a new version of a quantity rule would change for lots that have their samples already.
import type { SvrFlag, SvrSample } from '#records/laboratory-samples'
import { quantityRuleApplies, productionNumber } from './quantity-rules'

export interface Candidate {
  factory: string
  grade: string
  source: string
  indicator: SvrFlag
  qty: number
  fromBatchNM: number
  fromDate: string
}
export interface AffectedLot {
  pkn: string
  lotNM: string
  /** Production day. */
  date: string
  oldQty: number
  newQty: number
  /** Samples that have their result. */
  filled: number
}
export interface Impact {
  affected: AffectedLot[]
  /** Complete until now, waiting for results then; and the other way round. */
  toShort: AffectedLot[]
  toOk: AffectedLot[]
}

/** The version is judged alone: later ones may take some of the lots over. */
export function quantityRuleImpact(
  { factory, grade, source, indicator, qty, ...from }: Candidate,
  samples: readonly SvrSample[],
  required: (sample: SvrSample) => number,
  filled: (sample: SvrSample) => number,
): Impact {
  const affected = samples.flatMap((sample): AffectedLot[] => {
    const { batchPKN = '', batchNM = '', materialSuffix = '', sampleDate = '' } = sample
    if (sample.deletedAt || !sample[indicator] || sample.factory !== factory || sample.grade !== grade) return []
    if ((sample.materialSource ?? '') !== source) return []
    if (!quantityRuleApplies(from, { day: sampleDate, number: productionNumber(batchNM) })) return []
    const oldQty = required(sample)
    if (oldQty === qty) return []
    const lotNM = `${batchNM}${materialSuffix}`
    return [{ pkn: String(batchPKN), lotNM, date: sampleDate, oldQty, newQty: qty, filled: filled(sample) }]
  })
  affected.sort((one, other) => productionNumber(one.pkn) - productionNumber(other.pkn))
  return {
    affected,
    toShort: affected.filter(({ filled: done, oldQty }) => done >= oldQty && done < qty),
    toOk: affected.filter(({ filled: done, oldQty }) => done < oldQty && done >= qty),
  }
}
