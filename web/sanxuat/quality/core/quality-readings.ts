// The factory's own quality tests: block rubber and centrifuged latex each have their set of readings.
import type { QualityTest } from '#records/quality-tests'

export interface Reading {
  key: string
  /** Element id of its field. */
  id: string
  label: string
}

export const svrReadings: readonly Reading[] = [
  { key: 'drc', id: 'testDRC', label: 'DRC (%)' },
  { key: 'ash', id: 'testAsh', label: 'Tro (%)' },
  { key: 'dirt', id: 'testDirt', label: 'Tạp Chất (%)' },
  { key: 'pri', id: 'testPRI', label: 'Độ Dẻo (PRI)' },
  { key: 'volatile', id: 'testVolatile', label: 'Bay Hơi (%)' },
  { key: 'nitrogen', id: 'testNitrogen', label: 'Nitrogen (%)' },
]
export const latexReadings: readonly Reading[] = [
  { key: 'tsc_latex', id: 'testTSC_Latex', label: 'TSC (%)' },
  { key: 'drc_latex', id: 'testDRC_Latex', label: 'DRC (%)' },
  { key: 'nh3_latex', id: 'testNH3_Latex', label: 'NH₃ (%)' },
  { key: 'vfa_latex', id: 'testVFA_Latex', label: 'VFA' },
  { key: 'koh_latex', id: 'testKOH_Latex', label: 'KOH' },
  { key: 'mst_latex', id: 'testMST_Latex', label: 'MST (s)' },
  { key: 'mg_latex', id: 'testMg_Latex', label: 'Magie (ppm)' },
  { key: 'can_latex', id: 'testCan_Latex', label: 'Cặn (%)' },
  { key: 'dongket_latex', id: 'testDongKet_Latex', label: 'Chất đông kết (%)' },
  { key: 'cu_latex', id: 'testCu_Latex', label: 'Đồng (mg/kg)' },
  { key: 'mn_latex', id: 'testMn_Latex', label: 'Mangan (mg/kg)' },
]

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
