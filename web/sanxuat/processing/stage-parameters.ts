// The parameters of a stage in the open form of a batch or line record: filled, read back, and held against the in-house
// standard of the product.
import { html } from 'lit-html'
import { redraw } from '#components/screens'
import type { LineRecord } from '#records/line-records'
import type { ProductionBatch } from '#records/production-batches'
import type { StageParams } from '#records/production-stages'
import { dryTonnes, isWithin, limitText } from '#sanxuat/core/limits'
import { parameterField, proposedParameters } from '#sanxuat/core/parameter-fields'
import { stageFields } from '#sanxuat/core/stages'
import { mergesPacking, SanxuatStages } from '#sanxuat/stages'
import { batchParams } from '#sanxuat/batches/core/batch-params'
import { TCCSSpecs, TCCSValidator } from '#sanxuat/standards'
import { batches, processing } from './processing-state'
import { dryRubber } from '#utils/dry-rubber'
import { publish } from '#utils/modules'
import { round, showNumber } from '#utils/numbers'
import { formState, fieldNumber, fieldAmount, setField, fieldText } from './form-state'
import { getFactoryProducts } from '#sanxuat/page'

export const productInForm = () => fieldText('batchProduct')
export const fieldsOf = (stage: string) => SanxuatStages.getFieldsForStage(stage, productInForm())

/** All parameters that any product has at any stage. */
const allFields = new Set(Object.values(stageFields).flatMap((stages) => Object.values(stages).flat()))

/** How the lists of a stage come into the form, by stage: troughs, trolleys. Without parameters they are emptied. */
export const listLoaders: Record<string, (params: StageParams) => void> = {}

/** Fills the fields of a stage; unless `noReset`, those of all stages are emptied first and take what a new sheet proposes. */
export function populateStageParams(params: StageParams | null | undefined, stage?: string, noReset = false) {
  if (!noReset) {
    const proposed = proposedParameters(productInForm())
    proposedFor = productInForm()
    for (const id of allFields) setField(id, proposed[id])
    formState.hints = {}
    for (const load of Object.values(listLoaders)) load({})
  }
  if (!params || !stage) return
  for (const id of fieldsOf(stage)) if (params[id] !== undefined) setField(id, params[id])
  listLoaders[stage]?.(params)
  if (stage === 'xulymu') recalcQuyKhoSauPL()
}

let proposedFor = ''
/** Another product: what was only proposed changes with it. */
export function proposeAnew() {
  const [before, now] = [proposedParameters(proposedFor), proposedParameters(productInForm())]
  proposedFor = productInForm()
  for (const id of Object.keys({ ...before, ...now })) if (fieldText(id) === (before[id] ?? '')) setField(id, now[id])
}

/** What the fields of a stage hold; empty ones are left out. */
export function collectStageParamsFor(stage: string): StageParams {
  const params: StageParams = {}
  for (const id of fieldsOf(stage)) {
    if (!fieldText(id)) continue
    const value = parameterField(id).kind === 'number' ? fieldNumber(id) : fieldText(id)
    if (value !== null) params[id] = value
  }
  return params
}

/** The grade of the packed rubber, unless one was chosen. */
export function proposeGrade(grade?: string) {
  const wanted = grade || processing.product
  if (!fieldText('paramPhanHang') && gradeChoices().includes(wanted)) setField('paramPhanHang', wanted)
}
export const gradeChoices = (): readonly string[] => getFactoryProducts()

/** After the stage or the product of the form has changed. */
export function toggleStageParams() {
  if (fieldText('batchStage') === 'epbanh' && mergesPacking()) proposeGrade()
  redraw()
}

// ---- the standard

/** Within the standard or not; '' where there is nothing to compare. */
export function validateTCCSField(id: string, stage = fieldText('batchStage')): '' | 'param-ok' | 'param-warning' {
  const limit = TCCSSpecs.getForProduct(productInForm())[stage]?.[id]
  const value = fieldNumber(id)
  if (!limit || value === null || parameterField(id).kind !== 'number') return ''
  const treated = ['paramKLHoThucTe', 'paramDRCTruoc', 'paramKLSauPhaLoang', 'paramDRCSau']
  const tonnes =
    limit.unit === 'kg/t'
      ? dryTonnes(Object.fromEntries(treated.map((one) => [one, fieldNumber(one)])), fieldNumber('batchInputWeight'))
      : null
  return isWithin(value / (tonnes ?? 1), limit) ? 'param-ok' : 'param-warning'
}
export const limitOf = (id: string, stage: string) => limitText(TCCSSpecs.getForProduct(productInForm())[stage]?.[id])

export const dryTempHint = () => TCCSValidator.getDryTempHint(productInForm(), fieldText('paramNhienLieu'))

/** Dilution does not change the dry rubber: what stands before and after it is compared. */
export function recalcQuyKhoSauPL() {
  const [tank, before, after] = [
    fieldAmount('paramKLHoThucTe'),
    fieldAmount('paramDRCTruoc'),
    fieldAmount('paramDRCSau'),
  ]
  const diluted = fieldAmount('paramKLSauPhaLoang') || (tank && tank + fieldAmount('paramNuocPhaLoang'))
  if (!diluted || !after) {
    setField('paramQuyKhoSauPL', '')
    formState.hints.quyKhoSauPLHint = '= KL sau pha loãng × DRC sau pha loãng'
    return
  }
  const dry = dryRubber(diluted, after, 1)
  setField('paramQuyKhoSauPL', dry)
  const formula = `= ${showNumber(diluted)} × ${after}%`
  if (!tank || !before) {
    formState.hints.quyKhoSauPLHint = formula
    return
  }
  const dryBefore = dryRubber(tank, before, 1)
  const off = round(dry - dryBefore, 1)
  const percent = dryBefore ? Math.abs((off / dryBefore) * 100) : 0
  formState.hints.quyKhoSauPLHint = html`${formula} · trước pha loãng ${showNumber(dryBefore)} kg ·
  ${
    percent <= 1
      ? html`<b class="text-success">khớp ✓</b>`
      : html`<b class="text-danger"
            >lệch ${off > 0 ? '+' : ''}${showNumber(off)} kg (${percent.toFixed(1).replace('.', ',')}%)</b
          >
          — pha loãng không làm đổi khối cao su khô, kiểm lại KL/DRC`
  }`
}

// ---- what a record was made of

const ofFirstBatch = (record: Partial<LineRecord> | null | undefined, field: 'product' | 'materialSource') => {
  for (const { batchId } of record?.linkedBatches ?? []) {
    const value = batches.find(({ id }) => id === batchId)?.[field]
    if (value) return value
  }
  return ''
}
export const predictedGrade = (record?: Partial<LineRecord> | null) => ofFirstBatch(record, 'product')
export const materialSourceOf = (record?: Partial<LineRecord> | null) => ofFirstBatch(record, 'materialSource')

/** In one line, those outside the standard marked. */
export const getTCCSSummary = (batch: Partial<ProductionBatch>) =>
  TCCSValidator.getTCCSSummary({ ...batch, techParams: batchParams(batch, batch.processStage ?? '') })

publish({
  toggleStageParams,
  populateStageParams,
  collectStageParamsFor,
  recalcQuyKhoSauPL,
  getTCCSSummary,
  _recordPredictedGrade: predictedGrade,
  _recordMaterialSource: materialSourceOf,
  _autofillPhanHang: proposeGrade,
  /** Where rolling and crumbing are one stage: the crumbing of the record. */
  _populateMergedTaohat: (params?: StageParams) => populateStageParams(params, 'taohat', true),
})
