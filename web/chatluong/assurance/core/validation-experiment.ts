// A validation experiment as it is pasted from a workbook: its analysts, and the figures of each grade.
import type { UncertaintyFields, ValidationEntry } from '#records/laboratory-assurance'
import { isTotal } from '#utils/papers/excel'
import { round } from '#utils/numbers'
import { type PastedCell, docDan, type PrecisionLimits, tinhDoChum, tinhU } from './mv-calc'

const hasNames = (rows: readonly PastedCell[][]) => rows.some(([first]) => typeof first === 'string')

/**
 * Rows of each analyst without the names, which stand in a first column when there is any text in it: in his first
 * row, or in all of them. In rounds (An, Bình, An, Bình) each comes again: one person is one analyst.
 */
export function analystsOf(rows: readonly PastedCell[][], nLap: number): { name: string; rows: PastedCell[][] }[] {
  const found: { name: string; rows: PastedCell[][] }[] = []
  if (hasNames(rows)) {
    let name = 'KNV 1'
    for (const [first, ...values] of rows) {
      if (typeof first === 'string') name = first
      const own = found.find((one) => one.name === name)
      if (own) own.rows.push(values)
      else found.push({ name, rows: [values] })
    }
    return found
  }
  const each = Math.max(1, Math.trunc(nLap)) // also in what is stored
  for (let at = 0; at < rows.length; at += each)
    found.push({ name: `KNV ${found.length + 1}`, rows: rows.slice(at, at + each) })
  return found
}

/** Cells that no figure rests on: texts among the results, numbers among the names or beyond the grades. */
export function leftOut(rows: readonly PastedCell[][], grades: number): PastedCell[] {
  const names = hasNames(rows) ? 1 : 0
  return rows.flatMap((row) =>
    row.filter((cell, at) => {
      if (cell === null) return false
      return at < names ? typeof cell === 'number' : typeof cell === 'string' || at - names >= grades
    }),
  )
}

/** Rows that sum up others are no analyst's. "SD", "Trung bình", "RSD (%)" … */
const isSummary = ([first]: readonly PastedCell[]) =>
  typeof first === 'string' &&
  (isTotal(first) ||
    /^(tb|trung bình|giá trị tb|mean|average|sd|độ lệch|rsd|cv ?%)(?!\p{L})/u.test(
      first.normalize('NFC').toLowerCase(),
    ))

export interface Experiment {
  dan: string
  hang: readonly string[]
  nLap: number
  gh: PrecisionLimits
  u: Record<string, UncertaintyFields>
}

/** Of each grade that has results. */
export function computeExperiment({ dan, hang, nLap, gh, u }: Experiment) {
  const all = docDan(dan)
  const pasted = all.filter((row) => !isSummary(row))
  // The heading of the columns is nobody.
  const analysts = analystsOf(pasted, nLap).filter(({ rows }) =>
    rows.some((row) => row.some((cell) => typeof cell === 'number')),
  )
  const kq = hang.flatMap((grade, column) => {
    const dc = tinhDoChum(
      analysts.map(({ rows }) => rows.map((row) => row[column])),
      gh,
    )
    if (!dc.p) return []
    const given = u[grade]
    const complete = given && Object.values(given).length === 6 && Object.values(given).every(Number.isFinite)
    // The figures of each analyst, in the order of all: who has no result of this grade has none.
    const own = [...dc.knv]
    const analyst = analysts.map(({ rows }) =>
      rows.some((row) => typeof row[column] === 'number') ? own.shift() : undefined,
    )
    return [{ hang: grade, dc, analyst, u: complete ? tinhU(given) : null }]
  })
  return {
    kq,
    knv: analysts.map(({ name }) => name),
    leftOut: [...leftOut(pasted, hang.length), ...all.filter(isSummary).map((row) => row[0]!)],
  }
}
export type ExperimentResult = ReturnType<typeof computeExperiment>

/** For the table of the version: four significant digits; what cannot be reckoned is no figure. */
function toSignificantDigits(value: number, digits = 4): number | null {
  if (!Number.isFinite(value)) return null
  return value && round(value, Math.max(0, digits - 1 - Math.floor(Math.log10(Math.abs(value)))))
}

/** What a grade's result sets in its entry; the rest of the entry stays. Single results show no precision. */
export function entryFigures({ dc, u }: ExperimentResult['kq'][number]): Partial<ValidationEntry> {
  if (dc.loi !== undefined) return {}
  const { r, rPct, R, RPct } = dc
  const figures: Partial<ValidationEntry> = Number.isFinite(R)
    ? {
        r: toSignificantDigits(r),
        rPct: toSignificantDigits(rPct),
        R: toSignificantDigits(R),
        RPct: toSignificantDigits(RPct),
      }
    : {}
  if (u && u.loi === undefined) {
    figures.U = toSignificantDigits(u.U)
    if (u.biasPct !== null) figures.bias = toSignificantDigits(u.biasPct, 5)
  }
  return figures
}

export const isReckoned = (one: ExperimentResult['kq'][number]) => Object.keys(entryFigures(one)).length > 0
