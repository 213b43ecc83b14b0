// The in-house standards (TCCS): which one a product follows, and its limits by stage and parameter. The limits are the
// company's to confirm; administrators change single ones for all devices.
import type { StandardOverride } from '#records/standard-overrides'
import { readNumber } from '#utils/numbers'

/** Both bounds belong to what is allowed. "kg/t": for each tonne of dry rubber. */
export interface Limit {
  min?: number
  max?: number
  unit?: string
}

/** Highest concentration in percent by kind of acid. */
export interface AcidLimits {
  acetic?: Limit
  formic?: Limit
}

/** By parameter; beside them coagulation has `_acidSpec` and `_phSpec`, the pH of the troughs. */
export type StageLimits = Record<string, (Limit & AcidLimits) | undefined>
export type LimitTable = Record<string, StageLimits | undefined>

export type StandardCode = '101' | '102' | '103' | '107HA' | '107LA' | '118'

export function standardOf(product: string | null | undefined): { code: StandardCode; name: string } {
  if (!product) return { code: '101', name: 'TCCS 101' }
  if (product === 'LatexHA') return { code: '107HA', name: 'TCCS 107:2020' }
  if (product === 'LatexLA') return { code: '107LA', name: 'TCCS 107:2020' }
  if (product === 'SVRL') return { code: '118', name: 'TCCS 118:2023' }
  if (['SVR10', 'SVR20', 'SVR20*'].includes(product)) return { code: '102', name: 'TCCS 102:2015' }
  return product.startsWith('SVRCV') ? { code: '103', name: 'TCCS 103:2025' } : { code: '101', name: 'TCCS 101:2025' }
}

/** The pH in which latex coagulates well. */
export function phBand(product: string | null | undefined): { min: number; max: number } {
  if (product === 'SVRL') return { min: 5.5, max: 5.8 }
  return { min: product?.startsWith('SVRCV') ? 5 : 5.2, max: 5.6 }
}

// ---- the tables

const machines: LimitTable = {
  canmu: {
    paramDayCanKeo: { min: 50, max: 70, unit: 'mm' },
    paramKheCan1: { min: 4, max: 6, unit: 'mm' },
    paramKheCan2: { min: 1, max: 3, unit: 'mm' },
    paramKheCan3: { min: 0.4, max: 0.6, unit: 'mm' },
    paramDayTruocBam: { max: 8, unit: 'mm' },
  },
  taohat: { paramKichThuocHat: { max: 6, unit: 'mm' }, paramTGDeRao: { min: 0.5, unit: 'giờ' } },
}

const pressing: LimitTable = {
  epbanh: { paramNhietDoNguoi: { max: 60, unit: '°C' } },
  baogoi: { paramKhoiLuongBanh: { min: 33, max: 35, unit: 'kg' } },
}

/** Block rubber of field latex. The standards differ in the pH, the doses and the heat of drying. */
const fieldLatex = (product: string, doses: StageLimits, heat: number): LimitTable => ({
  xulymu: {
    paramDRCSau: { min: 18, max: 25, unit: '%' },
    paramPHTruocPL: { min: 6.2, max: 8 },
    paramMeshLoc: { min: 40, unit: 'mesh' },
    ...doses,
  },
  taodong: { _acidSpec: { acetic: { max: 3 }, formic: { max: 2 } }, _phSpec: phBand(product) },
  ...machines,
  say: { paramNhietDoSay: { max: heat, unit: '°C' } },
  ...pressing,
})

const latex = (ammonia: Limit): LimitTable => ({
  xulymu: { paramVFA_LT: { max: 0.1 }, paramMg_PL: { max: 0.05, unit: '%' } },
  taodong: {
    paramThoiGianLang: { min: 8, unit: 'giờ' },
    paramVFA_Lang: { max: 0.1 },
    paramMg_Lang: { max: 0.01, unit: '%' },
  },
  canmu: {
    paramDRC_LT: { min: 60, unit: '%' },
    paramTSC_LT: { min: 61.5, unit: '%' },
    paramHieuSuatLT: { min: 85, unit: '%' },
  },
  taohat: { paramNH3_HC: ammonia },
  say: {
    paramTSC_TC: { min: 61.5, unit: '%' },
    paramDRC_TC: { min: 60, unit: '%' },
    paramNH3_TC: ammonia,
    paramVFA_TC: { max: 0.06 },
  },
  epbanh: {
    paramTSC_TT: { min: 61.5, unit: '%' },
    paramDRC_TT: { min: 60, unit: '%' },
    paramNH3_TT: ammonia,
    paramVFA_TT: { max: 0.06 },
    paramKOH_TT: { max: 0.7 },
    paramMST_TT: { min: 650, unit: 'giây' },
  },
  baogoi: {
    paramCan: { max: 0.1, unit: '%' },
    paramDongKet: { max: 0.03, unit: '%' },
    paramCu: { max: 8, unit: 'mg/kg' },
    paramMn: { max: 8, unit: 'mg/kg' },
  },
})

export const limitTables: Record<StandardCode, LimitTable> = {
  '101': fieldLatex('SVR3L', { paramNa2S2O5: { max: 1.5, unit: 'kg/t' } }, 125),
  '102': {
    xulymu: { paramDRC: { min: 40, unit: '%' } },
    ...machines,
    say: { paramNhietDoSay: { max: 120, unit: '°C' } },
    ...pressing,
  },
  '103': fieldLatex(
    'SVRCV60',
    { paramNa2S2O5: { max: 1.5, unit: 'kg/t' }, paramHAS: { min: 1.2, max: 2, unit: 'kg/t' } },
    135,
  ),
  '107HA': latex({ min: 0.6, unit: '%' }),
  '107LA': latex({ max: 0.29, unit: '%' }),
  '118': fieldLatex('SVRL', { paramNa2S2O5: { max: 1.2, unit: 'kg/t' } }, 120),
}

// ---- overrides

/** By the code of the standard. */
export type Overrides = Record<string, StandardOverride | undefined>

/** A table with changed bounds; what the override does not name stays. */
export function withOverride(table: LimitTable, specs: StandardOverride['specs']): LimitTable {
  if (!specs) return table
  const merged: LimitTable = {}
  for (const [stage, limits] of Object.entries(table)) {
    merged[stage] = { ...limits }
    for (const [parameter, limit] of Object.entries(specs[stage] ?? {}))
      merged[stage][parameter] = { ...limits?.[parameter], ...limit }
  }
  return merged
}

// ---- comparing

/** The number with which a value begins, decimal comma or point; null for none. */
export function leadingNumber(value: unknown): number | null {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null
  return readNumber(/^\s*[-+]?\d+(?:[.,]\d+)?/.exec(String(value ?? ''))?.[0])
}

export const isWithin = (value: number, { min, max }: Limit) =>
  (min === undefined || value >= min) && (max === undefined || value <= max)

/** "50 - 70 mm", "≤ 8 mm", "5.0 - 5.6"; '' without bounds. */
export function limitText(limit: Limit | null | undefined): string {
  const { min, max, unit } = limit ?? {}
  const decimals = Math.max(...[min, max].map((bound) => String(bound ?? '').split('.')[1]?.length ?? 0))
  const range =
    min !== undefined && max !== undefined
      ? `${min.toFixed(decimals)} - ${max.toFixed(decimals)}`
      : max !== undefined
        ? `≤ ${max}`
        : min !== undefined
          ? `≥ ${min}`
          : ''
  return range && unit ? `${range} ${unit}` : range
}

/** Dry rubber of a batch in tonnes from its treatment, before dilution or else after it; null while a value is missing. */
export function dryTonnes(treatment: Record<string, unknown>, inputWeight?: unknown): number | null {
  const positive = (value: unknown) => Math.max(0, leadingNumber(value) ?? 0)
  const before = (positive(treatment.paramKLHoThucTe) || positive(inputWeight)) * positive(treatment.paramDRCTruoc)
  const dry = before || positive(treatment.paramKLSauPhaLoang) * positive(treatment.paramDRCSau)
  return dry ? dry / 100_000 : null
}
