// The weights of a batch that nobody measured: they came from the trucks of its tank, and follow when those are corrected.
import type { ProductionBatch, Trough } from '#records/production-batches'
import { dryRubber } from '#utils/dry-rubber'
import { round, sum } from '#utils/numbers'
import { frothIn } from './batch-params'

const kg = (value: unknown) => Number(value) || 0
/** The form takes over whole kilograms. */
const taken = (weight: number) => Math.round(weight)
const added = ({ boSung }: Trough) => kg(boSung?.kl)

/** The stages as they are once the tank holds `is` kg instead of `was`; undefined where somebody measured the tank. */
export function afterCorrection(
  { stageData }: Pick<ProductionBatch, 'stageData'>,
  was: number,
  is: number,
): ProductionBatch['stageData'] {
  const { xulymu: treatment, taodong: coagulation } = stageData ?? {}
  const treated = treatment?.params
  if (!treated || kg(treated.paramKLHoThucTe) !== taken(was)) return undefined
  const water = kg(treated.paramNuocPhaLoang)
  const [before, now] = [was, is].map((weight) => round(taken(weight) + water, 1)) as [number, number]
  const isReckoned = kg(treated.paramKLSauPhaLoang) === before
  const drc = kg(treated.paramDRCSau)
  const params = {
    ...treated,
    paramKLHoThucTe: taken(is),
    ...(isReckoned && { paramKLSauPhaLoang: now, ...(drc && { paramQuyKhoSauPL: dryRubber(now, drc, 1) }) }),
  }
  const next = { ...stageData, xulymu: { ...treatment, params } }
  const poured = coagulation?.params
  if (!poured || !isReckoned || kg(poured.paramKLPhaLoang_TD) !== before) return next

  const [shared, left] = [before - frothIn(poured), now - frothIn(poured)]
  const troughs = poured.channels ?? []
  const isShared =
    shared > 0 && left > 0 && Math.abs(sum(troughs.map((one) => kg(one.klTuoi) - added(one))) - shared) < 1 // else they were weighed
  const share = left / shared
  const channels = troughs.map((one) => {
    const fresh = round((kg(one.klTuoi) - added(one)) * share + added(one), 1)
    return {
      ...one,
      klTuoi: fresh,
      ...(one.klKho && one.klTuoi && { klKho: round((one.klKho * fresh) / one.klTuoi, 1) }),
    }
  })
  const each = kg(poured.paramKLMoiMuong)
  const coagulated = {
    ...poured,
    paramKLPhaLoang_TD: now,
    ...(isShared && { channels, ...(each && { paramKLMoiMuong: round(each * share, 1) }) }),
  }
  return { ...next, taodong: { ...coagulation, params: coagulated } }
}
