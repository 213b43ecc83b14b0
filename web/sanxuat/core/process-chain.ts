// The stages of a factory as it shows them: those that it does in one go are one step.
import { productsOf } from '#records/factories'
import { type Stage, STAGES } from '#records/production-stages'
import { mergedStages, NOT_APPLICABLE, stageText } from './stages'

export interface ChainStep {
  stage: Stage
  label: string
  /** The stage at work belongs to this step. */
  current: boolean
}

export function processChain(factory: string, atWork = ''): ChainStep[] {
  const product = productsOf(factory)[0] ?? ''
  const merged = mergedStages(factory, product)
  const elsewhere = new Set<Stage>()
  if (merged.packing) elsewhere.add('baogoi')
  if (merged.crumbing) elsewhere.add('taohat')
  if (merged.mechanical) elsewhere.add('canmu')
  const own: Partial<Record<Stage, string>> = {}
  if (merged.packing) own.epbanh = 'Ép Bành & Bao Gói'
  if (merged.mechanical) own.say = 'Gia Công & Sấy'
  else if (merged.crumbing) own.canmu = 'Gia Công Cơ Học'

  const current = merged.mechanical && (atWork === 'canmu' || atWork === 'taohat') ? 'say' : atWork
  return STAGES.map((stage) => ({ stage, label: stageText(stage, product) }))
    .filter(({ stage, label }) => label && !elsewhere.has(stage) && !label.includes(NOT_APPLICABLE))
    .map(({ stage, label }) => ({ stage, label: own[stage] ?? label, current: stage === current }))
}
