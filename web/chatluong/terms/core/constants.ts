// Values of the laboratory that its head may want to correct. Grades are written as the standards write them: "SVR 3L".
import type { SvrFlag } from '#records/laboratory-samples'

/** As it stands on printed forms. */
export const department = 'PHÒNG QUẢN LÝ CHẤT LƯỢNG'

/** The laboratory's own grades, outside both standards: no limits, no sampling plan, four samples for each indicator. */
export const INTERNAL_GRADES: readonly string[] = ['SVR 20*']
export const INTERNAL_QTY = 4
export const isInternalGrade = (grade: string | undefined) => INTERNAL_GRADES.includes(grade ?? '')

/** What the sample book offers. */
export const SAMPLE_GRADE_OPTIONS: readonly string[] = [
  'SVR L',
  'SVR 3L',
  'SVR 5',
  'SVR CV40',
  'SVR CV50',
  'SVR CV60',
  'SVR 10',
  'SVR 10CV',
  'SVR 20',
  'SVR 20CV',
  ...INTERNAL_GRADES,
]

/** "SVR3L", as factories write a product, is the grade "SVR 3L". */
export const gradeOfProduct = (product = '') => product.trim().replace(/^SVR\s*/i, 'SVR ')

/** From this production day on SVR 10 is tested for its Mooney viscosity, with so many samples. */
export const SVR10_ML_FROM_DATE = '2025-01-01'
export const SVR10_ML_FIXED_QTY = 2
/** Does that number stand on the sample, whatever the rules of the other indicators are? */
export const hasFixedMooney = (grade: string | undefined, day = '') => grade === 'SVR 10' && day >= SVR10_ML_FROM_DATE

const always: readonly SvrFlag[] = ['chkCB', 'chkTRO', 'chkBH', 'chkNITO', 'chkPRI']
const flags = (...more: SvrFlag[]) => new Set<SvrFlag>([...always, ...more])
/** Colour is promised for the light grades, viscosity for the stabilised ones. */
const tested: Record<string, ReadonlySet<SvrFlag>> = {
  'SVR L': flags('chkMAU'),
  'SVR 3L': flags('chkMAU'),
  'SVR 5': flags(),
  'SVR CV40': flags('chkML'),
  'SVR CV50': flags('chkML'),
  'SVR CV60': flags('chkML'),
  'SVR 10': flags(),
  'SVR 10CV': flags('chkML'),
  'SVR 20': flags(),
  'SVR 20CV': flags('chkML'),
}

/**
 * On what lots of the grade that were produced on that day are tested: the seven flags, true or false. Undefined for
 * grades without a rule of their own: then the sample's flags decide.
 */
export function getGradeIndicatorsAt(grade: string | undefined, day = ''): Record<SvrFlag, boolean> | undefined {
  const set = Object.hasOwn(tested, grade ?? '') ? tested[grade!]! : undefined
  if (!set) return undefined
  const has = (flag: SvrFlag) => set.has(flag) || (flag === 'chkML' && hasFixedMooney(grade, day))
  return {
    chkCB: has('chkCB'),
    chkTRO: has('chkTRO'),
    chkBH: has('chkBH'),
    chkNITO: has('chkNITO'),
    chkPRI: has('chkPRI'),
    chkMAU: has('chkMAU'),
    chkML: has('chkML'),
  }
}

/** First production day of the quality reports that are drawn up by themselves, until administrators name another. */
export const AUTO_REPORTS_FROM = '2026-01-01'
