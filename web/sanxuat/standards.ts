// Checks what the factory enters against the in-house standard of the product.
import { html, type TemplateResult } from 'lit-html'
import type { ProductionBatch } from '#records/production-batches'
import type { StageParams } from '#records/production-stages'
import { TCCS_OVERRIDES } from '#records/standard-overrides'
import { collection, db, getDocs, onSnapshot, type QuerySnapshot } from '#utils/db'
import { publish } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { dryTonnes, isWithin, leadingNumber, type Limit, limitTables, type LimitTable } from './core/limits'
import { limitText, type Overrides, phBand, standardOf, withOverride } from './core/limits'
import { parameterLabel, shortLabels } from './core/parameters'
import { isParameter } from './core/stages'

/**
 * Changes by the code of the standard. They are read anew on each call of `getForProduct`, so
 * limits that a caller has kept from before do not follow a later change.
 */
let overrides: Overrides = {}

/**
 * The `SPECS_` tables are the limits without any override; a check that should respect the
 * administrators' changes has to go through `getForProduct`.
 */
export const TCCSSpecs = {
  SPECS_101: limitTables['101'],
  SPECS_102: limitTables['102'],
  SPECS_103: limitTables['103'],
  SPECS_107_HA: limitTables['107HA'],
  SPECS_107_LA: limitTables['107LA'],
  SPECS_118: limitTables['118'],

  /** The limits of the product's standard; to read only. */
  getForProduct(product?: string | null): LimitTable {
    // Several products can share a standard, so an override stored under 102 reaches SVR10 and
    // SVR20 alike and leaves the products of 101 alone.
    const { code } = standardOf(product)
    return withOverride(limitTables[code], overrides[code]?.specs)
  },
  getName: (product?: string | null) => standardOf(product).name,
  getSpecText: limitText,
  /** Replaces all that administrators have changed. */
  applyOverrides(changed: Overrides | null | undefined) {
    // Nothing is merged with the earlier overrides: a standard missing from `changed` goes back to
    // its table, and null or `{}` resets them all.
    overrides = changed ?? {}
  },
}

/**
 * The id of each document is the code of a standard. As the whole map is built again from the
 * snapshot, a deleted document also takes its changes away.
 */
const take = ({ docs }: QuerySnapshot) =>
  TCCSSpecs.applyOverrides(Object.fromEntries(docs.map((doc) => [doc.id, doc.data()])))

/** For the page's start: without it only those who open the editor of the standards would see the changed limits. */
export const loadOverrides = async () => take(await getDocs(collection(db, TCCS_OVERRIDES)))

/** Tablets stay open for days: a changed limit holds at once. Gives the way to stop. */
export const followOverrides = (changed: () => unknown) =>
  onSnapshot(
    collection(db, TCCS_OVERRIDES),
    (found) => {
      // A snapshot from the local cache may be older than the limits already applied, so only
      // those confirmed by the server count. `take` has to run before `changed`, or the page would
      // be redrawn with the old limits.
      if (found.metadata.fromCache) return
      take(found)
      void changed()
    },
    (error) => console.warn('[TCCS]', error.message),
  )

/**
 * `message` is empty when `ok` is true.
 */
export interface Check {
  ok: boolean
  message: string
}
/**
 * `value` is kept as it was entered, and `count` is the length of `warnings`.
 */
export interface StageCheck {
  ok: boolean
  warnings: { paramId: string; value: unknown; spec: Limit; message: string }[]
  count: number
}

/** The value to compare; null when there is nothing to compare. */
function measured(value: unknown, limit: Limit, params: StageParams): number | null {
  // Limits in any other unit are compared with the number itself; only kg/t needs the weights
  // among `params`.
  const number = leadingNumber(value)
  if (number === null || limit.unit !== 'kg/t') return number
  const tonnes = dryTonnes(params)
  // An unknown weight gives null, so that the dose is skipped and not reported. With 3 dry tonnes,
  // 6 kg becomes 2 kg/t.
  return tonnes && number / tonnes
}

const outside = (paramId: string, value: unknown, limit: Limit) =>
  `${parameterLabel(paramId)}: ${leadingNumber(value)} (chuẩn: ${limitText(limit)})`

/**
 * Compares the number as entered, for there are no weights here to turn a dose into kg/t;
 * `validateStage` does that.
 */
function validateParam(paramId: string, value: unknown, limit?: Limit | null): Check {
  const number = leadingNumber(value)
  // A missing limit and a value without a number both pass: an empty field is no deviation.
  if (!limit || number === null || isWithin(number, limit)) return { ok: true, message: '' }
  return { ok: false, message: outside(paramId, value, limit) }
}

function validateStage(stage: string, params: StageParams | null | undefined, product?: string): StageCheck {
  // A stage without limits in this standard gets an empty table and therefore no warnings.
  const limits = TCCSSpecs.getForProduct(product)[stage] ?? {}
  const warnings: StageCheck['warnings'] = []
  for (const [paramId, value] of Object.entries(params ?? {})) {
    const spec = limits[paramId]
    // Stage entries also hold notes and lists such as `channels`, which are not compared.
    if (!spec || !isParameter(paramId)) continue
    const compared = measured(value, spec, params!)
    if (compared === null || isWithin(compared, spec)) continue
    warnings.push({ paramId, value, spec, message: outside(paramId, value, spec) })
  }
  return { ok: !warnings.length, warnings, count: warnings.length }
}

function validateBatch(batch: Partial<ProductionBatch>) {
  const stageResults: Record<string, StageCheck> = {}
  // A stage without `params` gets no result at all, which differs from a result with a count of 0.
  for (const [stage, entry] of Object.entries(batch.stageData ?? {}))
    if (entry?.params) stageResults[stage] = validateStage(stage, entry.params, batch.product)
  const { processStage, techParams } = batch
  // `techParams` belong to the batch's present stage. `??=` lets the result from `stageData`
  // stand, so the same stage is not counted twice.
  if (processStage && techParams) stageResults[processStage] ??= validateStage(processStage, techParams, batch.product)
  const totalWarnings = Object.values(stageResults).reduce((total, { count }) => total + count, 0)
  return { totalWarnings, stageResults }
}

function validateAcidConcentration(acidType: string | null | undefined, concentration: unknown, product?: string) {
  const limits = TCCSSpecs.getForProduct(product).taodong?._acidSpec
  const tccsName = TCCSSpecs.getName(product)
  // The cast is for the type checker only: another acid finds no entry and ends as null.
  const maxVal = limits?.[acidType as 'acetic' | 'formic']?.max ?? null
  // Three cases pass without a message: a standard without acid limits, no acid chosen, and an
  // acid without a limit. The name stays empty when the standard has no acid limits.
  if (!limits || !acidType || maxVal === null)
    return { ok: true, maxVal: null, acidName: (limits && acidType) || '', tccsName, message: '' }
  const acidName = acidType === 'acetic' ? 'Acetic (CH₃COOH)' : 'Formic (HCOOH)'
  const value = leadingNumber(concentration)
  // There is only an upper bound, and it is included: with a limit of 3, 3 passes and 3.5 does
  // not. Without a number the message just tells the limit.
  const ok = value === null || value <= maxVal
  const message =
    value === null
      ? `${acidName}: ≤ ${maxVal}% theo ${tccsName}`
      : ok
        ? `${acidName}: ${value}% ≤ ${maxVal}% ✓`
        : `${acidName}: ${value}% > ${maxVal}% VƯỢT CHUẨN`
  return { ok, maxVal, acidName, tccsName, message }
}

/** The pH in which latex coagulates, by the standard as it is now. */
export const troughBand = (product?: string | null) => ({
  ...phBand(product),
  ...TCCSSpecs.getForProduct(product).taodong?._phSpec,
})

/** The pH of a trough. */
function validateMuongPH(phValue: unknown, product?: string) {
  const value = leadingNumber(phValue)
  // The zeros stand for "not compared" and are not a band.
  if (value === null) return { ok: true, min: 0, max: 0 }
  const band = troughBand(product)
  return { ok: isWithin(value, band), ...band }
}

function getDryTempHint(product: string | null | undefined, fuel?: string | null): string {
  // Any fuel other than the two known ones, null included, gets the text that names both.
  const by = (oil: string, biomass: string, unknown: string) =>
    fuel === 'DO' ? oil : fuel === 'biomass' ? biomass : unknown
  if (product === 'SVR10' || product === 'SVR20') return 'TCCS 102: ≤ 120°C (tất cả nhiên liệu)'
  if (product === 'SVRL')
    return by(
      'TCCS 118: ≤ 115°C (DO) - SVR L yêu cầu nhiệt độ thấp hơn',
      'TCCS 118: ≤ 120°C (Biomass) - SVR L yêu cầu nhiệt độ thấp hơn',
      'SVR L - DO: ≤ 115°C | Biomass: ≤ 120°C',
    )
  if (product?.startsWith('SVRCV'))
    return by(
      'TCCS 103: ≤ 125°C (DO) / ≤ 130°C (PP Mooney)',
      'TCCS 103: ≤ 130°C (Biomass) / ≤ 135°C (PP Mooney)',
      'CV - DO: ≤ 125-130°C | Biomass: ≤ 130-135°C',
    )
  return by('TCCS 101: ≤ 120°C (DO)', 'TCCS 101: ≤ 125°C (Biomass)', 'DO: ≤ 120°C | Biomass: ≤ 125°C')
}

/** "DRC:22.5, pH:6.4": the parameters of the batch's stage, those outside the standard marked. */
function getTCCSSummary({ techParams, processStage, product }: Partial<ProductionBatch>): TemplateResult | string {
  // No parameters at all give a dash; parameters of which none can be shown as short text give an
  // empty string further down.
  if (!techParams || !Object.keys(techParams).length) return html`<span class="text-secondary">—</span>`
  const limits = TCCSSpecs.getForProduct(product)[processStage ?? ''] ?? {}
  const parts = Object.entries(techParams).filter(
    ([paramId, value]) => isParameter(paramId) && typeof value !== 'object', // lists have no short text
  )
  if (!parts.length) return ''
  return html`${parts.map(([paramId, value], at) => {
    const compared = limits[paramId] ? measured(value, limits[paramId], techParams) : null
    const text = `${shortLabels[paramId] ?? parameterLabel(paramId)}: ${typeof value === 'number' ? showNumber(value) : String(value)}`
    const wrong = compared !== null && !isWithin(compared, limits[paramId]!)
    return html`${at ? ', ' : ''}${wrong ? html`<b class="text-danger">${text}</b>` : text}`
  })}`
}

export const TCCSValidator = {
  SHORT_LABELS: shortLabels,
  validateParam,
  validateStage,
  validateBatch,
  validateAcidConcentration,
  validateMuongPH,
  // Uses the same band as `validateMuongPH`, so the text and the check agree after an override.
  getPHSpecText: (product?: string | null) => limitText(troughBand(product)),
  getDryTempHint,
  getTCCSSummary,
}

publish({ TCCSSpecs, TCCSValidator })
