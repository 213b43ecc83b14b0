// The indicators whose results the laboratory assures, as all records of that work name them.
import { confirmedMethod } from '#chatluong/terms/core/methods'

export interface AssuredIndicator {
  key: string
  label: string
  group: 'SVR' | 'Latex'
  /** The standard of its method: as the company has confirmed it, else as these records have always had it. */
  readonly method: string
}

const rows = (group: AssuredIndicator['group'], all: readonly (readonly [string, string, string])[]) =>
  all.map(([key, label, method]) => ({
    key,
    label,
    group,
    get method() {
      return confirmedMethod(key === 'P30' ? 'PRI' : key) || method
    },
  }))

export const INDICATORS: readonly AssuredIndicator[] = [
  ...rows('SVR', [
    ['CB', 'Tạp chất', 'TCVN 6089:2016'],
    ['TRO', 'Tro', 'TCVN 6087:2010'],
    ['BH', 'Bay hơi', 'TCVN 6088:2010'],
    ['NITO', 'Nitơ', 'TCVN 6091:2010'],
    ['Po', 'P₀', 'TCVN 5914:2007'],
    ['P30', 'P₃₀', 'TCVN 5914:2007'],
    ['PRI', 'PRI', 'TCVN 5914:2007'],
    ['ML', 'Mooney', 'TCVN 6090:2017'],
    ['MAU', 'Màu Lovibond', 'TCVN 6093:2013'],
  ]),
  ...rows('Latex', [
    ['TSC', 'TSC', 'ISO 124'],
    ['DRC', 'DRC', 'ISO 126'],
    ['NH3', 'NH₃ (độ kiềm)', 'ISO 125'],
    ['MST', 'MST', 'ISO 35'],
    ['VFA', 'VFA', 'ISO 506'],
    ['KOH', 'KOH', 'ISO 127'],
    ['Viscosity', 'Độ nhớt Brookfield', 'ISO 1652'],
    ['pH', 'pH', 'ISO 976'],
  ]),
]

export const assuredIndicator = (key: string | undefined) => INDICATORS.find((one) => one.key === key)
/** "Tạp chất (SVR)"; a key that is not in the table as it stands. */
export function indicatorLabel(key = '') {
  const one = assuredIndicator(key)
  return one ? `${one.label} (${one.group})` : key
}

/** Grades with built-in data for the validation of methods; the first covers both. */
export const SVR_GRADES_MV = ['SVR L, 3L', 'SVR 10', 'SVR 20', 'SVR CV50', 'SVR CV60'] as const
export const LATEX_GRADES_MV = ['HA'] as const
