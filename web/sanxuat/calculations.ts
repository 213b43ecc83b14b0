// Process calculations of the factory forms. Each gives its result together with the formula that is shown below the field.
import type { Trough } from '#records/production-batches'
import { publish } from '#utils/modules'
import { mean, round, showNumber } from '#utils/numbers'
import { isWithin } from './core/limits'
import { troughBand } from './standards'

const fixed = (value: number, decimals: number) => round(value, decimals).toFixed(decimals)
const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)
const isPositive = (value: unknown): value is number => isNumber(value) && value > 0

export interface Dilution {
  /** Latex before dilution, kg. */
  weight?: number | null
  /** Percent. */
  drcBefore?: number | null
  drcAfter?: number | null
  /** Litres; one weighs a kilogram. */
  water?: number | null
  /** The field that was changed: DRC before, DRC after, water. */
  changed: 'truoc' | 'sau' | 'nuoc'
}

/** Water changes the weight, not the dry rubber: weight × DRC before = (weight + water) × DRC after. */
function calcDilution({ weight, drcBefore, drcAfter, water, changed }: Dilution) {
  const nothing = { drcBefore: null, drcAfter: null, water: null, formula: '' } as Record<
    'drcBefore' | 'drcAfter' | 'water',
    number | null
  > & { formula: string }
  if (!isPositive(weight)) return { ...nothing, formula: 'Nhập NL Đầu Vào (kg) trước để tự tính' }
  const shown = showNumber(weight)
  const [before, after, poured] = [isPositive(drcBefore), isPositive(drcAfter), isNumber(water) && water >= 0]

  if (changed !== 'nuoc' && before && after) {
    const litres = weight * (drcBefore! / drcAfter! - 1)
    if (litres < 0) return nothing
    const result = fixed(litres, 1)
    return { ...nothing, water: +result, formula: `V = ${shown} x (${drcBefore}/${drcAfter} - 1) = ${result} L` }
  }
  if (!poured) return nothing
  if (before && changed !== 'sau') {
    const result = fixed((drcBefore! * weight) / (weight + water!), 1)
    const formula = `DRC sau = ${drcBefore} x ${shown} / (${shown} + ${water}) = ${result}%`
    return { ...nothing, drcAfter: +result, formula }
  }
  if (!before && after && changed !== 'truoc') {
    const result = fixed((drcAfter! * (weight + water!)) / weight, 1)
    const formula = `DRC trước = ${drcAfter} x (${shown} + ${water}) / ${shown} = ${result}%`
    return { ...nothing, drcBefore: +result, formula }
  }
  return nothing
}

/** Sodium metabisulfite in kg. */
function calcNa2S2O5(weight?: number | null, drcAfter?: number | null, product?: string) {
  if (!isPositive(weight) || !isPositive(drcAfter)) return { value: 0, formula: 'Cần nhập NL Đầu Vào + DRC sau trước' }
  const dry = (weight * drcAfter) / 100
  const rate = product === 'SVRL' ? 1 : 1.2
  const dose = fixed((dry / 1000) * rate, 2)
  const tonnes = `${fixed(dry, 0)} kg = ${fixed(dry / 1000, 3)} tấn`
  return {
    value: +dose,
    formula: `Q.khô = ${showNumber(weight)} x ${drcAfter}% = ${tonnes} × ${rate} kg/t = ${dose} kg`,
  }
}

/** Shapes a time at each key: 730 → 07:30. It never shows an hour or minute that no clock has. */
function maskTime24(rawValue: string | null | undefined) {
  let digits = String(rawValue ?? '').replace(/\D/g, '')
  if (digits[0]! > '2') digits = `0${digits}`
  if (digits.length >= 2 && +digits.slice(0, 2) > 23) digits = `23${digits.slice(2)}`
  if (digits.length >= 4 && +digits.slice(2, 4) > 59) digits = `${digits.slice(0, 2)}59`
  const formatted = digits.length > 2 ? `${digits.slice(0, 2)}:${digits.slice(2, 4)}` : digits
  return { formatted, valid: formatted.length === 5 }
}

/** Readings of troughs outside the band of the product. */
function analyzeMuongPH(channels: readonly Trough[] | null | undefined, product?: string) {
  const band = troughBand(product)
  const all: number[] = []
  const analyzed = (channels ?? []).map(({ muong, ph, phDau, phGiua, phCuoi }) => {
    const readings = [ph, phDau, phGiua, phCuoi].filter(isNumber)
    all.push(...readings)
    return { muong, phDau, phGiua, phCuoi, warnings: readings.filter((reading) => !isWithin(reading, band)).length }
  })
  const average = mean(all)
  return {
    channels: analyzed,
    avgPH: average === null ? null : round(average, 2),
    warnings: analyzed.reduce((total, { warnings }) => total + warnings, 0),
  }
}

/** What the centrifuge keeps of the rubber, in percent. */
function calcLatexEfficiency(drcLT?: number, tscNL?: number, drcNL?: number, tscLT?: number) {
  if (!drcLT || !tscNL || !drcNL || !tscLT) return { value: 0, formula: '' }
  const result = fixed(((drcLT * tscNL) / (drcNL * tscLT)) * 100, 1)
  return { value: +result, formula: `HS = (${drcLT} × ${tscNL}) / (${drcNL} × ${tscLT}) × 100 = ${result}%` }
}

/** Diammonium phosphate that binds the magnesium. */
function calcDAHP(mg?: number | null) {
  if (!isPositive(mg)) return { value: 0, formula: '' }
  const result = fixed(mg * 5.43, 2)
  return { value: +result, formula: `DAHP = ${mg} × 5.43 = ${result} (TCCS 107 Đ8.6)` }
}

export const SanxuatCalculations = {
  calcDilution,
  calcNa2S2O5,
  maskTime24,
  analyzeMuongPH,
  calcLatexEfficiency,
  calcDAHP,
  formatNumber: (value: number | null | undefined) => showNumber(value) || '—',
}

publish({ SanxuatCalculations })
