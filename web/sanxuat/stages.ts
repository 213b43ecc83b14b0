// The stages of production and what each factory works with, as the factory page and its modules call them.
import { lineGroups, ovens, processingLines, productsOf } from '#records/factories'
import type { FactoryCode, ProcessingLine } from '#records/factories'
import { BATCH_STAGES, LINE_STAGES, type Stage, STAGES } from '#records/production-stages'
import { modules, publish } from '#utils/modules'
import { parameterLabel, parameterLabels } from './core/parameters'
import {
  familyOf,
  longStages,
  mergedStages,
  productionLines,
  stageFields,
  stageLabels,
  workspaces,
} from './core/stages'
import { limitText } from './core/limits'
import { TCCSSpecs } from './standards'

const labels = stageLabels.other

export const SanxuatStages = {
  STAGE_ORDER: STAGES,
  BATCH_STAGE_ORDER: BATCH_STAGES,
  LINE_STAGE_ORDER: LINE_STAGES,
  STAGE_FIELDS: stageFields.other,
  STAGE_FIELDS_102: stageFields.svr1020,
  STAGE_FIELDS_107: stageFields.latex,
  DEFAULT_LABELS: labels,
  SVR1020_LABELS: stageLabels.svr1020,
  LATEX_LABELS: stageLabels.latex,
  PRODUCTION_LINES: productionLines,
  WORKSPACE_CONFIG: workspaces,
  LINE_GROUPS: lineGroups,
  OVEN_CONFIG: ovens,

  isBatchStage: (stage: unknown) => (BATCH_STAGES as readonly unknown[]).includes(stage),
  isLineStage: (stage: unknown) => (LINE_STAGES as readonly unknown[]).includes(stage),
  getDCLinesForFactory: (factory: string): readonly ProcessingLine[] => processingLines[factory as FactoryCode] ?? [],

  getFieldsForStage: (stage: string, product?: string | null): readonly string[] =>
    stageFields[familyOf(product)][stage as Stage] ?? [],
  /** The label that a line of the factory has of its own, else the usual one. */
  getStageLabel(stage: string, factory?: string, line?: string): string | undefined {
    const own = productionLines[factory as FactoryCode]?.find(({ id }) => id === line)
    return own?.stageLabels?.[stage] ?? labels[stage]
  },
  getStageLabelByProduct: (stage: string, product?: string | null): string =>
    stageLabels[familyOf(product)][stage] ?? labels[stage] ?? stage,
}

const SanxuatParams = { getLabel: parameterLabel }

// ---- the product at work

/** The product of the open batch form, else the one that the processing tab shows. */
export const currentProduct = () =>
  document.querySelector<HTMLSelectElement>('#batchProduct')?.value || modules.currentProduct || ''

/** For the product at work, else the factory's usual one. */
export const getStageLabel = (stage: string) =>
  SanxuatStages.getStageLabelByProduct(stage, currentProduct() || productsOf(modules.currentFactory ?? '')[0])

/** Does the open form run pressing and packing, and rolling and crumbing, as one stage? */
export const mergesPacking = () => mergedStages(modules.currentFactory ?? '', currentProduct()).packing
export const mergesCrumbing = () => mergedStages(modules.currentFactory ?? '', currentProduct()).crumbing

/** Lines that work coagulum out of storage compartments. */
export const coagulumLines = () =>
  SanxuatStages.getDCLinesForFactory(modules.currentFactory ?? '').filter(({ lineGroup }) => lineGroup === 'muTap')
export const isCoagulumLine = (line: string) => coagulumLines().some(({ id }) => id === line)

/** Cup lump makes the better grade; what lay longer or on the bark the other. Nothing for an unknown category. */
export const gradeOfScrap = (category: string | null | undefined) =>
  ({ chen: 'SVR10', dongchen: 'SVR10', dong: 'SVR20', day: 'SVR20' })[category ?? ''] ?? null

publish({
  SanxuatStages,
  SanxuatParams,
  PARAM_LABELS: parameterLabels,
  getSpecText: limitText,
  PRODUCTION_LINES: productionLines,
  OVEN_CONFIG: ovens,
  STAGE_FIELDS: stageFields.other,
  STAGE_FIELDS_102: stageFields.svr1020,
  STAGE_FIELDS_107: stageFields.latex,
  LONG_STAGES: longStages,
  SVR1020_STAGE_LABELS: stageLabels.svr1020,
  LATEX_STAGE_LABELS: stageLabels.latex,
  getStageLabel,

  isProductLatex: () => familyOf(currentProduct()) === 'latex',
  isProductSVR10_20: () => familyOf(currentProduct()) === 'svr1020',
  isProductCV: () => currentProduct().startsWith('SVRCV'),
  isProductSVRL: () => currentProduct() === 'SVRL',
  getTCCSSpecs: () => TCCSSpecs.getForProduct(currentProduct()),
  _isMergedEB: mergesPacking,
  _isMergedCH: mergesCrumbing,

  _muTapDcLines: coagulumLines,
  _isMuTapDc: isCoagulumLine,
  _suggestTapProduct: gradeOfScrap,
})
