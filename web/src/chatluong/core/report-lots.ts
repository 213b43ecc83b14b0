// Which lots of a production day can stand in a quality report: those with a result of every indicator they are tested for.
import { sameFactory } from '#records/factories'
import type { SvrSample } from '#records/laboratory-samples'
import type { ReportedLot } from '#records/quality-reports'
import { resultsOf, type SvrLot } from './evaluate'
import { INDICATOR_KEYS, indicatorOf } from './indicators'
import { type LotKey, lotKey } from './lot-identity'

export interface Chosen {
  /** Production day. */
  sampleDate: string
  /** '': all. */
  factory: string
  materialSource: string
}

export const isChosen = ({ factory, materialSource }: Omit<Chosen, 'sampleDate'>, sample: SvrSample) =>
  !sample.deletedAt &&
  (!factory || sameFactory(sample.factory, factory)) &&
  (!materialSource || (sample.materialSource ?? '') === materialSource)

/** Every lot of the day, those that still lack results with what is `missing`. */
export function lotsOfDay(
  samples: readonly SvrSample[],
  results: ReadonlyMap<LotKey, SvrLot>,
  chosen: Chosen,
): ReportedLot[] {
  return samples.flatMap((sample) => {
    if (sample.sampleDate !== chosen.sampleDate || !isChosen(chosen, sample)) return []
    const { batchPKN = '', batchNM = '', materialSuffix = '', grade = '', factory = '', materialSource = '' } = sample
    const found = results.get(lotKey(sample))
    const required = INDICATOR_KEYS.filter((flag) => sample[flag]).map(indicatorOf)
    return {
      pkn: String(batchPKN),
      nm: `${batchNM}${materialSuffix}`,
      grade,
      factory,
      source: materialSource,
      required,
      missing: required.filter((indicator) => !found || !resultsOf(found, indicator).length),
    }
  })
}
export const isComplete = ({ missing }: ReportedLot) => !missing.length
