// A sheet of trees becomes points, counts of faults and a grade.
import type { InspectedTree } from '#records/supervision-entries'
import { round } from '#utils/numbers'
import { KT_LOI, KT_SAU, ktDiem, ktXepLoai } from './scale'

/** The class of a depth; '' for a correct one, or none. */
function depthFault(depth: number | null, age: keyof typeof KT_SAU) {
  if (!depth || depth < 0) return ''
  const { dungMin, nheMin, nheMax } = KT_SAU[age]
  if (depth < dungMin) return 'sat'
  if (depth > nheMax) return 'canNang'
  return depth >= nheMin ? 'canNhe' : ''
}

/** One fault of depth, the worst; then the ticked ones. */
export function treeFaults(
  { doSau, loi }: Pick<InspectedTree, 'doSau' | 'loi'>,
  cut: string,
  age: keyof typeof KT_SAU,
) {
  const found = doSau.map((depth) => depthFault(depth, age)).filter(Boolean)
  const worst = found.reduce((one, other) => (ktDiem(other, cut) > ktDiem(one, cut) ? other : one), found[0] ?? '')
  const ticked = KT_LOI.filter(({ code, computed }) => !computed && loi.includes(code)).map(({ code }) => code)
  return worst ? [worst, ...ticked] : ticked
}

/** Without a reading or a fault a sheet would be the best of all. */
export const isInspected = (trees: readonly Pick<InspectedTree, 'doSau' | 'haoDamCm' | 'loi'>[]) =>
  trees.some(({ doSau, haoDamCm, loi }) => doSau.some(Boolean) || !!haoDamCm || loi.length > 0)

export interface Score {
  /** Points and faults of each tree. */
  trees: { points: number; faults: string[] }[]
  total: number
  grade: string
  /** Trees by fault, in the order in which the faults were met. */
  counts: Record<string, number>
}

export function scoreSheet(
  trees: readonly Pick<InspectedTree, 'doSau' | 'loi'>[],
  cut: string,
  age: keyof typeof KT_SAU,
): Score {
  const counts: Record<string, number> = {}
  const scored = trees.map((tree) => {
    const faults = treeFaults(tree, cut, age)
    for (const code of faults) counts[code] = (counts[code] ?? 0) + 1
    return { faults, points: faults.reduce((sum, code) => sum + ktDiem(code, cut), 0) }
  })
  const total = round(
    scored.reduce((sum, { points }) => sum + points, 0),
    2,
  )
  return { trees: scored, total, grade: ktXepLoai(total, cut), counts }
}

/** Most frequent first. */
export const byCount = (counts: Record<string, number> = {}) => Object.entries(counts).sort(([, a], [, b]) => b - a)
