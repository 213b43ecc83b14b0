// Centrifuged latex in the laboratory: numbers of its samples, the results and the verdict of each lot, what is still to
// be tested, and the figures of the year.
import type { LabSample, LatexFlag, LatexSample, SampleStatus } from '#records/laboratory-samples'
import type { TestRow, TestSheet } from '#records/laboratory-sheets'
import type { LatexSpec } from '#records/laboratory-standards'
import { isMeasured } from './typing'
import {
  definitionOf,
  hasResult,
  hasValue,
  LATEX_INDICATORS_CONFIG,
  type LatexIndicator,
  latexFlags,
} from '#chatluong/terms/core/indicators'

export const latexIndicators = Object.keys(LATEX_INDICATORS_CONFIG) as LatexIndicator[]

/** What samples are tested for, in the order of the book; a new one for all but the last. */
export const latexTests: readonly (readonly [flag: LatexFlag, label: string])[] = [
  ['chkTSC', 'TSC'],
  ['chkDRC', 'DRC'],
  ['chkNH3', 'NH3'],
  ['chkMST', 'MST'],
  ['chkVFA', 'VFA'],
  ['chkKOH', 'KOH'],
  ['chkPH', 'pH'],
  ['chkViscosity', 'Độ nhớt'],
]

// ---- numbers

/** "LTX261120-058": one more than the book has samples, or the next that nothing is filed under. */
export function nextLatexNumber(count: number, used: ReadonlySet<string>, day: string) {
  const prefix = `LTX${day.slice(2).replaceAll('-', '')}-`
  for (let next = count + 1; ; next++) {
    const number = prefix + String(next).padStart(3, '0')
    if (!used.has(number)) return number
  }
}

/** Whose results they are: rows of test sheets name the number, and lie under the day of the sample. */
export interface FiledAs {
  lot: string
  day: string
}
export const filedAs = ({ batchPKN, prepDate, sampleDate }: Partial<LabSample>): FiledAs => ({
  lot: String(batchPKN ?? ''),
  day: prepDate || sampleDate || '',
})

/** The sheets that change when a sample gets another number or day: its results go along. `idOf` a sheet of the new day. */
export function refileResults(
  sheets: readonly TestSheet[],
  from: FiledAs,
  to: FiledAs,
  idOf: (indicator: string) => string,
) {
  const all = new Map(sheets.map((sheet) => [sheet.id, sheet]))
  const changed = new Set<string>()
  const isOwn = (lot: unknown) => String(lot) === from.lot
  for (const { id, indicator, testDate, tester = '', testMethod } of sheets) {
    const { rows = [], equipAssignments: runs = [] } = all.get(id)!
    if (!rows.some(({ lot }) => isOwn(lot))) continue
    const target = testDate === to.day ? id : idOf(indicator)
    const renamed = (row: TestRow) => (isOwn(row.lot) ? { ...row, lot: to.lot } : row)
    if (target === id)
      all.set(id, {
        ...all.get(id)!,
        rows: rows.map(renamed),
        equipAssignments: runs.map((run) => ({ ...run, lots: run.lots?.map((lot) => (isOwn(lot) ? to.lot : lot)) })),
      })
    else {
      const there = all.get(target) ?? {
        id: target,
        indicator,
        testDate: to.day,
        tester,
        ...(testMethod && { testMethod }),
      }
      const definition = definitionOf(indicator in LATEX_INDICATORS_CONFIG ? 'LATEX' : 'SVR', indicator)!
      /** Begun for the sample, and empty. */
      const isPlace = (row: TestRow) => String(row.lot) === to.lot && !isMeasured(definition, row)
      all.set(target, {
        ...there,
        rows: [
          ...(there.rows ?? []).filter((row) => !isPlace(row)),
          ...rows.filter(({ lot }) => isOwn(lot)).map(renamed),
        ],
        equipAssignments: [
          ...(there.equipAssignments ?? []),
          ...runs.filter(({ lots }) => lots?.some(isOwn)).map((run) => ({ ...run, lots: [to.lot] })),
        ],
      })
      const left = runs.map((run) => ({ ...run, lots: run.lots?.filter((lot) => !isOwn(lot)) }))
      all.set(id, {
        ...all.get(id)!,
        rows: rows.filter(({ lot }) => !isOwn(lot)),
        equipAssignments: left.filter(({ lots }) => !lots || lots.length),
      })
    }
    changed.add(id).add(target)
  }
  return [...changed].map((id) => all.get(id)!)
}

// ---- results and verdicts

const columns = {
  TSC: 'tsc',
  DRC: 'drc',
  NH3_PH: 'nh3',
  VFA: 'vfa',
  KOH: 'koh',
  MST: 'mst',
  VISCOSITY: 'viscosity',
} as const satisfies Record<LatexIndicator, string>
export type LatexValue = (typeof columns)[LatexIndicator]

export interface LatexLot extends Partial<Record<LatexValue, number>> {
  lot: string
  grade: string
  /** Some of its rows were filled in for practice and left out. */
  generated?: boolean
}

/** The lots of these sheets. Of several results the last counts; a row without one takes nothing away. */
export function latexLots(sheets: Iterable<Pick<TestSheet, 'indicator' | 'rows'>>) {
  const lots = new Map<string, LatexLot>()
  for (const { indicator, rows = [] } of sheets) {
    if (!Object.hasOwn(columns, indicator)) continue
    for (const row of rows) {
      const number = String(row.lot ?? '')
      if (!number) continue
      const lot: LatexLot = lots.get(number) ?? { lot: number, grade: '' }
      lots.set(number, lot)
      lot.grade = row.grade || lot.grade
      if (row.generated) lot.generated = true
      else if (hasResult(LATEX_INDICATORS_CONFIG[indicator as LatexIndicator], row))
        lot[columns[indicator as LatexIndicator]] = Number(row.result)
    }
  }
  return lots
}

/** The limits that decide; ammonia is shown against its own and decides nothing. */
const deciding = [
  ['tsc', 'tscMin', 1],
  ['drc', 'drcMin', 1],
  ['koh', 'kohMax', -1],
  ['mst', 'mstMin', 1],
] as const

/** What a grade has a limit for, by the heads of the columns. */
const limited = ({ tscMin, drcMin, alkalinityMin, alkalinityMax, kohMax, mstMin }: LatexSpec) =>
  (
    [
      ['tsc', 'TSC', tscMin],
      ['drc', 'DRC', drcMin],
      ['nh3', 'NH₃', alkalinityMin ?? alkalinityMax],
      ['koh', 'KOH', kohMax],
      ['mst', 'MST', mstMin],
    ] as const
  ).filter(([, , limit]) => hasValue(limit))
/** What a lot still lacks: the certificate names the limits of its grade, whatever the sample was to be tested for. */
export function latexLacks(lot: LatexLot | undefined, specs: LatexSpec): string {
  const own = limited(specs)
  const missing = own.flatMap(([value, label]) => (lot?.[value] === undefined ? label : []))
  return own.length ? missing.join(', ') : 'giới hạn của hạng'
}

export type LatexVerdict = 'pending' | 'passed' | 'failed'

/** "pending": nothing has failed, and something is still to be measured. */
export function latexVerdict(lot: LatexLot, specs: LatexSpec): LatexVerdict {
  const fails = deciding.some(([value, limit, sign]) => {
    const [found, bound] = [lot[value], specs[limit]]
    return found !== undefined && hasValue(bound) && (found - bound!) * sign < 0
  })
  if (fails) return 'failed'
  return latexLacks(lot, specs) ? 'pending' : 'passed'
}

// ---- what is still to be tested

/**
 * Samples with results in these sheets whose status is another one now. Without a result a sample keeps its status.
 */
export function latexStatuses(
  samples: readonly LatexSample[],
  rowsOf: (indicator: LatexIndicator) => readonly TestRow[],
): { sample: LatexSample; status: SampleStatus }[] {
  const done = new Map<string, Set<LatexFlag>>()
  const started = new Set<string>()
  for (const indicator of latexIndicators)
    for (const row of rowsOf(indicator)) {
      const lot = String(row.lot)
      const flags = done.get(lot) ?? new Set()
      done.set(lot, flags)
      if (row.generated) continue
      // One sheet answers for ammonia and pH; a sample may be tested for its pH alone.
      const answered = hasResult(LATEX_INDICATORS_CONFIG[indicator], row)
        ? latexFlags[indicator]
        : hasValue(row.pH)
          ? (['chkPH'] as const)
          : []
      for (const flag of answered) flags.add(flag)
      if (answered.length) started.add(lot)
    }
  return samples.flatMap((sample) => {
    const lot = String(sample.batchPKN ?? '')
    if (!started.has(lot)) return []
    const complete = latexTests.every(([flag]) => !sample[flag] || done.get(lot)!.has(flag))
    const status = complete ? 'completed' : 'testing'
    return status === sample.status ? [] : [{ sample, status }]
  })
}

// ---- the year

export interface LatexYear {
  total: number
  passed: number
  failed: number
  waiting: number
}

/** The samples of the year up to `today`; `sheets` with the newest first. */
export function latexYear(
  samples: readonly LatexSample[],
  sheets: readonly TestSheet[],
  specsOf: (grade: string) => LatexSpec,
  today: string,
): LatexYear {
  const first = `${today.slice(0, 4)}-01-01`
  const own = samples.filter(
    ({ sampleDate = '', deletedAt }) => !deletedAt && sampleDate >= first && sampleDate <= today,
  )
  const grades = new Map(own.map(({ batchPKN, grade }) => [String(batchPKN || ''), grade]))
  const count = { passed: 0, failed: 0, pending: 0 }
  for (const lot of latexLots([...sheets].reverse()).values())
    if (grades.has(lot.lot)) count[latexVerdict(lot, specsOf(grades.get(lot.lot) || lot.grade))]++
  const { passed, failed } = count
  return { total: own.length, passed, failed, waiting: own.length - passed - failed }
}
