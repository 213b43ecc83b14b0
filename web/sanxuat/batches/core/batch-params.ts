// The parameters of a batch, stage by stage.
import type { ProductionBatch } from '#records/production-batches'
import type { StageParams } from '#records/production-stages'

/** Older batches have only those of the stage that they are at. */
export function batchParams({ stageData = {}, techParams, processStage }: Partial<ProductionBatch>, stage: string) {
  const older = processStage === stage && !Object.values(stageData).some((entry) => entry?.params)
  return (stageData[stage]?.params as StageParams | undefined) ?? (older ? techParams : undefined)
}

/** Froth and tank bottom, kg. */
export const frothIn = (params: StageParams | undefined) => Number(params?.paramKLBotDayHo) || 0
/** What of a stored batch lies in the accumulation channel, kg. */
export const frothOf = ({ frothLeft, stageData }: Partial<ProductionBatch>) =>
  frothLeft ? 0 : frothIn(stageData?.taodong?.params)

type Stored = Partial<ProductionBatch> | null | undefined
const madeOf = (batch: Stored) => (batch?.sourceCoagAccumId ? Number(batch.inputWeight) || 0 : 0)
/** What the channel gains by a change of a batch, kg: its froth; and one that was made of the channel's gives that back in the bin. */
export function intoChannel(was: Stored, is: Stored): number {
  const [before, now] = [was, is].map((batch) => (batch?.deletedAt ? null : batch))
  const froth = frothOf(now ?? {}) - frothOf(before ?? {})
  return before && now ? froth : froth + madeOf(before) - madeOf(now)
}
