// The factory's own quality tests: block rubber and centrifuged latex each have their set of readings.
import type { QualityTest } from '#records/quality-tests'
import { showNumber } from '#utils/numbers'

export interface QualityReading {
  key: string
  /** Element id of its field. */
  id: string
  label: string
  max: number
  /** Beyond it a slip is likelier than the reading. */
  usual: readonly [least: number, most: number]
}

export const svrReadings: readonly QualityReading[] = [
  { key: 'drc', id: 'testDRC', label: 'DRC (%)', max: 100, usual: [15, 100] },
  { key: 'ash', id: 'testAsh', label: 'Tro (%)', max: 100, usual: [0, 2] },
  { key: 'dirt', id: 'testDirt', label: 'Tạp Chất (%)', max: 100, usual: [0, 0.5] },
  { key: 'pri', id: 'testPRI', label: 'Độ Dẻo (PRI)', max: 120, usual: [20, 110] },
  { key: 'volatile', id: 'testVolatile', label: 'Bay Hơi (%)', max: 100, usual: [0, 2] },
  { key: 'nitrogen', id: 'testNitrogen', label: 'Nitrogen (%)', max: 100, usual: [0, 1] },
]
export const latexReadings: readonly QualityReading[] = [
  { key: 'tsc_latex', id: 'testTSC_Latex', label: 'TSC (%)', max: 100, usual: [20, 70] },
  { key: 'drc_latex', id: 'testDRC_Latex', label: 'DRC (%)', max: 100, usual: [15, 65] },
  { key: 'nh3_latex', id: 'testNH3_Latex', label: 'NH₃ (%)', max: 100, usual: [0, 2] },
  { key: 'vfa_latex', id: 'testVFA_Latex', label: 'VFA', max: 10, usual: [0, 0.5] },
  { key: 'koh_latex', id: 'testKOH_Latex', label: 'KOH', max: 10, usual: [0, 1.5] },
  { key: 'mst_latex', id: 'testMST_Latex', label: 'MST (s)', max: 10000, usual: [50, 3000] },
  { key: 'mg_latex', id: 'testMg_Latex', label: 'Magie (ppm)', max: 10000, usual: [0, 1000] },
  { key: 'can_latex', id: 'testCan_Latex', label: 'Cặn (%)', max: 100, usual: [0, 0.5] },
  { key: 'dongket_latex', id: 'testDongKet_Latex', label: 'Chất đông kết (%)', max: 100, usual: [0, 0.5] },
  { key: 'cu_latex', id: 'testCu_Latex', label: 'Đồng (mg/kg)', max: 1000, usual: [0, 20] },
  { key: 'mn_latex', id: 'testMn_Latex', label: 'Mangan (mg/kg)', max: 1000, usual: [0, 20] },
]

/** Why such readings cannot be; '' when they can. What `before` held already is no reason. */
export function readingFault(results: object | null | undefined, before: object | null | undefined = {}): string {
  const [now, old] = [results, before].map((one) => (one ?? {}) as Record<string, unknown>)
  const isNew = (key: string) => now![key] != null && now![key] !== old![key]
  for (const { key, label, max } of [...svrReadings, ...latexReadings])
    if (isNew(key) && !(typeof now![key] === 'number' && now![key] >= 0 && now![key] <= max))
      return `${label}: từ 0 đến ${showNumber(max)}`
  const [drc, tsc] = [now!.drc_latex, now!.tsc_latex] as (number | null | undefined)[]
  return drc != null && tsc != null && drc > tsc && (isNew('drc_latex') || isNew('tsc_latex'))
    ? 'DRC không thể lớn hơn TSC'
    : ''
}

type Results = Pick<Partial<QualityTest>, 'testResults'>
const has =
  (...keys: string[]) =>
  ({ testResults }: Results) =>
    keys.some((key) => typeof testResults?.[key] === 'number')

/** A test of centrifuged latex, as lists and files tell it. */
export const isLatexTest = has('tsc_latex')

/** Readings that were not taken are stored, too: their keys say which set a test carries. */
export const carriesLatex = ({ testResults }: Results) => 'tsc_latex' in (testResults ?? {})

/** A list of centrifuged latex alone has headings of its own. */
export const latexList = (tests: readonly Results[]) =>
  tests.some(has('tsc_latex', 'nh3_latex')) && !tests.some(has('ash', 'pri'))

/** The four readings that a list shows. */
export function shownReadings(test: Results, latexHeadings: boolean): (number | null)[] {
  const keys = latexHeadings
    ? ['tsc_latex', 'drc_latex', 'nh3_latex', 'vfa_latex']
    : isLatexTest(test)
      ? ['drc_latex', 'nh3_latex', 'vfa_latex', 'mst_latex']
      : ['drc', 'ash', 'dirt', 'pri']
  return keys.map((key) => test.testResults?.[key] ?? null)
}
