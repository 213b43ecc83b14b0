// Results of proficiency tests: the z-score, and what it means.
import type { PtRound, PtRow, PtSymbol } from '#records/laboratory-assurance'
import { readNumber, round } from '#utils/numbers'
import { _getIndicator, INDICATORS } from './assured'

export const symbolOf = (z: number | null): PtSymbol | null =>
  z === null ? null : Math.abs(z) <= 2 ? 'Đạt' : Math.abs(z) < 3 ? '1*' : '2*'

/** To three decimals: a result exactly on a bound is not moved over it by the computer's rounding. */
export function scoreOf({ kqPhong, giaTriGan, sd }: Pick<PtRow, 'kqPhong' | 'giaTriGan' | 'sd'>) {
  return kqPhong === null || giaTriGan === null || !sd ? null : round((kqPhong - giaTriGan) / sd, 3)
}

/** A cell of the row has changed: what is reckoned follows, what was taken from the provider's report stays. */
export function changeCell(row: PtRow, field: keyof PtRow, typed: unknown): PtRow {
  const next: PtRow = { ...row }
  if (field === 'kyHieu') return { ...next, kyHieu: (typed as PtSymbol) || null, kyHieuTay: true }
  if (field === 'z') {
    const z = readNumber(typed)
    next.zTay = z !== null
    next.z = z ?? scoreOf(next)
  } else if (field === 'kqPhong' || field === 'giaTriGan' || field === 'sd') {
    next[field] = readNumber(typed)
    if (!next.zTay) next.z = scoreOf(next)
  } else return { ...next, [field]: typed }
  if (!next.kyHieuTay) next.kyHieu = symbolOf(next.z)
  return next
}

export const groupOf = ({ nhom }: Partial<PtRound>) => nhom || 'SVR'
const inYear = (rounds: readonly PtRound[], { nam, nhom }: Partial<PtRound>) =>
  rounds.filter((one) => +one.nam === nam && groupOf(one) === groupOf({ nhom }))

/** There are two rounds in a year; whoever needs a third types it. */
export const nextRound = (rounds: readonly PtRound[], one: Partial<PtRound>) =>
  Math.min(inYear(rounds, one).length + 1, 2)

export const isDouble = (rounds: readonly PtRound[], one: PtRound) =>
  inYear(rounds, one).some((other) => other.id !== one.id && +other.dot === +one.dot)

export const indicatorsOf = (group: 'SVR' | 'Latex') => INDICATORS.filter((one) => one.group === group)
export const belongsTo = (group: 'SVR' | 'Latex', { ma }: PtRow) => _getIndicator(ma)?.group === group
