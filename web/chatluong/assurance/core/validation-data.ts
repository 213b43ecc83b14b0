// The figures with which the register of method validations begins, which are the laboratory's to confirm, and those in force.
import type { MethodValidation, ValidationEntry, ValidationTable } from '#records/laboratory-assurance'
import { LATEX_GRADES_MV, SVR_GRADES_MV } from './assured'

type Figures = readonly [r: number, rPct: number, R: number, RPct: number, bias: number | null, U: number | null]
const entry = ([r, rPct, R, RPct, bias, U]: Figures): ValidationEntry => ({ r, rPct, R, RPct, bias, U })
const svr = (...figures: Figures[]) =>
  Object.fromEntries(figures.map((one, at) => [SVR_GRADES_MV[at]!, entry(one)])) as Record<string, ValidationEntry>
const latex = (...figures: Figures) => ({ [LATEX_GRADES_MV[0]]: entry(figures) })

export const MV_2023_DATA: ValidationTable = {
  CB: svr(
    [0.006, 30, 0.009, 45, 2.1, 0.008],
    [0.011, 22, 0.018, 36, 1.8, 0.015],
    [0.015, 19, 0.026, 33, 1.6, 0.021],
    [0.006, 30, 0.009, 45, 2.1, 0.008],
    [0.006, 30, 0.009, 45, 2.1, 0.008],
  ),
  TRO: svr(
    [0.028, 9.3, 0.045, 15, 1.2, 0.035],
    [0.034, 7.6, 0.056, 12.4, 1.1, 0.043],
    [0.042, 7, 0.068, 11.3, 1, 0.052],
    [0.028, 9.3, 0.045, 15, 1.2, 0.035],
    [0.028, 9.3, 0.045, 15, 1.2, 0.035],
  ),
  BH: svr(
    [0.05, 15.6, 0.09, 28.1, 1.5, 0.07],
    [0.05, 15.6, 0.09, 28.1, 1.5, 0.07],
    [0.06, 17.1, 0.1, 28.6, 1.5, 0.08],
    [0.05, 15.6, 0.09, 28.1, 1.5, 0.07],
    [0.05, 15.6, 0.09, 28.1, 1.5, 0.07],
  ),
  NITO: svr(
    [0.02, 5.4, 0.04, 10.8, 0.9, 0.03],
    [0.02, 5.4, 0.04, 10.8, 0.9, 0.03],
    [0.03, 7.5, 0.05, 12.5, 0.9, 0.04],
    [0.02, 5.4, 0.04, 10.8, 0.9, 0.03],
    [0.02, 5.4, 0.04, 10.8, 0.9, 0.03],
  ),
  Po: svr(
    [2, 4.9, 3.5, 8.5, 0.8, 2.6],
    [2.2, 5.8, 3.8, 10, 0.8, 2.8],
    [2.4, 6.5, 4, 10.8, 0.9, 3],
    [1.8, 6, 3.2, 10.7, 0.8, 2.4],
    [1.8, 5.3, 3.2, 9.4, 0.8, 2.4],
  ),
  P30: svr(
    [2.2, 6.6, 4, 12, 1, 3],
    [2.4, 10.2, 4.2, 17.9, 1, 3.1],
    [2.6, 13, 4.4, 22, 1.1, 3.3],
    [2, 8.8, 3.6, 15.8, 1, 2.7],
    [2, 7.6, 3.6, 13.7, 1, 2.7],
  ),
  PRI: svr(
    [4.5, 5.5, 8, 9.8, 1.1, 6],
    [5, 8.1, 9, 14.5, 1.2, 6.7],
    [5.5, 10, 9.5, 17.3, 1.3, 7.1],
    [4.5, 5.9, 8, 10.5, 1.1, 6],
    [4.5, 5.8, 8, 10.4, 1.1, 6],
  ),
  ML: svr(
    [1.6, 2, 3, 3.8, 0.5, 2.3],
    [1.8, 2.2, 3.3, 4, 0.5, 2.5],
    [1.8, 2.2, 3.3, 4, 0.5, 2.5],
    [1.3, 2.6, 2.5, 5, 0.6, 1.9],
    [1.4, 2.3, 2.7, 4.5, 0.6, 2],
  ),
  MAU: { [SVR_GRADES_MV[0]]: entry([0.5, 16.7, 1, 33.3, null, 0.8]) },
  TSC: latex(0.12, 0.2, 0.25, 0.4, 0.1, 0.19),
  DRC: latex(0.15, 0.25, 0.3, 0.5, 0.1, 0.23),
  NH3: latex(0.015, 2.1, 0.03, 4.3, 0.6, 0.023),
  MST: latex(60, 6, 150, 15, 2, 115),
  VFA: latex(0.002, 10, 0.005, 25, 2.2, 0.004),
  KOH: latex(0.015, 2.7, 0.04, 7.3, 1.1, 0.03),
  Viscosity: latex(4, 4.4, 8, 8.9, 1, 6),
  pH: latex(0.08, 0.8, 0.2, 1.9, 0.3, 0.15),
}

export const MV_VERSION_INFO = {
  version: '2023',
  effectiveDate: '2023-12-01',
  decisionRef: 'Bảng giá trị sử dụng phương pháp năm 2023 (cần phòng xác nhận)',
  reference: 'TCVN 6910-2:2001, TCVN 10861:2015',
  note: '',
}

/** Its id: the first version is stored once, however many pages find the register empty. */
export const FIRST_VALIDATION = `mv_${MV_VERSION_INFO.version}`

/** Which figures a product's grade goes by; null for none. */
export function validationGrade(grade: string | null | undefined): string | null {
  const text = grade?.trim()
  if (!text) return null
  if (['SVR L', 'SVR 3L', 'SVR LoV'].includes(text)) return SVR_GRADES_MV[0]
  if (text === 'SVR 10CV') return 'SVR 10'
  if (text === 'SVR 20CV') return 'SVR 20'
  if ((SVR_GRADES_MV as readonly string[]).includes(text)) return text
  return text === 'Zudor AD' || text.includes('HA') ? 'HA' : text
}

const listed: readonly string[] = [...SVR_GRADES_MV, ...LATEX_GRADES_MV]
const place = (grade: string) => (listed.includes(grade) ? listed.indexOf(grade) : listed.length)
/** Grades with their figures as people list them: some databases answer a record's parts by the alphabet. */
export const byGrade = (entries: Record<string, ValidationEntry> = {}) =>
  Object.entries(entries).sort(([one], [other]) => place(one) - place(other))

type InForce = Pick<MethodValidation, 'data' | 'version' | 'effectiveDate' | 'decisionRef'>

/** Should there be two, the one that was approved last. */
export const activeOf = <Version extends MethodValidation>(versions: readonly Version[]): Version | undefined =>
  versions
    .filter(({ status }) => status === 'active')
    .sort((a, b) => (b.decision?.approvedAt ?? '').localeCompare(a.decision?.approvedAt ?? ''))[0]

/** Table and heading in force: those that come with the system while no version is active. */
export function tableInForce(versions: readonly MethodValidation[]): InForce {
  const active = activeOf(versions)
  return active?.data ? active : { ...MV_VERSION_INFO, data: MV_2023_DATA }
}

/** A grade without figures of its own goes by the indicator's first. */
export function gradeFigures(
  { data }: Pick<InForce, 'data'>,
  indicator: string,
  grade?: string,
): ValidationEntry | null {
  const entries = data[indicator] ?? {}
  const key = validationGrade(grade)
  return (key !== null && entries[key]) || byGrade(entries)[0]?.[1] || null
}
