// The weights of troughs that nobody measured: they share what the treatment gave, and follow when that is corrected.
import type { BatchStageData, ProductionBatch, Trough } from '#records/production-batches'
import type { StageParams } from '#records/production-stages'
import { dryRubber } from '#utils/dry-rubber'
import { round, sum } from '#utils/numbers'
import { frothIn } from './batch-params'
import { isEqual } from '#utils/together/merge'

const kg = (value: unknown) => Number(value) || 0
const added = ({ boSung }: Trough) => kg(boSung?.kl)

/** What the treatment gives to the coagulation, kg. */
export function dilutedIn(treated: StageParams | undefined): number {
  const tank = kg(treated?.paramKLHoThucTe)
  return kg(treated?.paramKLSauPhaLoang) || (tank > 0 ? tank + kg(treated?.paramNuocPhaLoang) : 0)
}

/**
 * The coagulation once the latex weighs, or holds, something else after its dilution: each from before, to now. `froth`: what
 * was taken off before the troughs shared the rest.
 */
function pouredAnew(
  coagulation: BatchStageData['taodong'],
  [before, now]: [number, number],
  [drcBefore, drcNow]: [number, number] = [0, 0],
  froth = frothIn(coagulation?.params),
): BatchStageData['taodong'] {
  const poured = coagulation?.params
  if (!poured) return coagulation
  const follows = !!now && kg(poured.paramKLPhaLoang_TD) === before
  const [shared, left] = [before - froth, now - frothIn(poured)]
  const troughs = poured.channels ?? []
  const isShared =
    follows && shared > 0 && left > 0 && Math.abs(sum(troughs.map((one) => kg(one.klTuoi) - added(one))) - shared) < 1 // else they were weighed
  const share = isShared ? left / shared : 1
  const dryness = drcBefore && drcNow ? drcNow / drcBefore : 1
  const channels = troughs.map((one) => {
    if (!one.klTuoi || (share === 1 && drcBefore === drcNow)) return one
    const fresh = round((one.klTuoi - added(one)) * share + added(one), 1)
    if (one.klKho) return { ...one, klTuoi: fresh, klKho: round((one.klKho * dryness * fresh) / one.klTuoi, 1) }
    return { ...one, klTuoi: fresh, ...(!drcBefore && drcNow && { klKho: dryRubber(fresh, drcNow, 1) }) }
  })
  const each = kg(poured.paramKLMoiMuong)
  const params = {
    ...poured,
    ...(follows && { paramKLPhaLoang_TD: now }),
    ...(isShared && each && { paramKLMoiMuong: round(each * share, 1) }),
    ...(troughs.length && { channels }),
  }
  return { ...coagulation, params }
}

/** The troughs share what is left of the latex, also where one person entered them and another one the froth. */
export function sharedBeside(params: StageParams, froth: number): StageParams {
  if (froth === frothIn(params)) return params
  const poured = kg(params.paramKLPhaLoang_TD)
  return pouredAnew({ params }, [poured, poured], undefined, froth)?.params ?? params
}

/** The coagulation after somebody corrected the treatment alone; undefined where nothing of it follows. */
export function afterTreatment(was: Partial<ProductionBatch>, is: Partial<ProductionBatch>): BatchStageData['taodong'] {
  const [before, now] = [was, is].map(({ stageData }) => stageData?.xulymu?.params)
  const coagulation = is.stageData?.taodong
  if (!before || !now || !isEqual(was.stageData?.taodong?.params, coagulation?.params)) return undefined
  const next = pouredAnew(
    coagulation,
    [dilutedIn(before), dilutedIn(now)],
    [kg(before.paramDRCSau), kg(now.paramDRCSau)],
  )
  return isEqual(next, coagulation) ? undefined : next
}
