// Results of proficiency tests: the z-score, and what it means.
import { type Attachment, isSameAttachment } from '#records/attachments'
import type { PtRound, PtRow, PtSymbol } from '#records/laboratory-assurance'
import { readNumber, round } from '#utils/numbers'
import { assuredIndicator, INDICATORS } from './assured'
import { isEqual } from '#utils/together/merge'

const symbolOf = (z: number | null): PtSymbol | null =>
  z === null ? null : Math.abs(z) <= 2 ? 'Đạt' : Math.abs(z) < 3 ? '1*' : '2*'

/** To three decimals: a result exactly on a bound is not moved over it by the computer's rounding. */
function scoreOf({ kqPhong, giaTriGan, sd }: Pick<PtRow, 'kqPhong' | 'giaTriGan' | 'sd'>) {
  return typeof kqPhong !== 'number' || typeof giaTriGan !== 'number' || !sd
    ? null
    : round((kqPhong - giaTriGan) / sd, 3)
}

/** A cell of the row has changed: what is reckoned follows, what was taken from the provider's report stays. */
export function changeCell(row: PtRow, field: keyof PtRow, typed: unknown): PtRow {
  const next: PtRow = { ...row }
  if (field === 'kyHieu') {
    next.kyHieuTay = !!typed // without a choice it follows the score again
    next.kyHieu = typed as PtSymbol
  } else if (field === 'z') {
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

type Keyed = Map<string, PtRow>
/** An indicator may stand in a round more than once. */
function byIndicator(rows: readonly PtRow[]): Keyed {
  const keyed: Keyed = new Map()
  for (const row of rows) {
    let nth = 1
    while (keyed.has(`${row.ma} ${nth}`)) nth++
    keyed.set(`${row.ma} ${nth}`, row)
  }
  return keyed
}
const figures = new Set(['kqPhong', 'giaTriGan', 'sd', 'z', 'zTay', 'kyHieu', 'kyHieuTay'])

/** Analysts enter their results in the same round: what one has changed is put into the rows as they are by now. */
export function mergeResults(before: readonly PtRow[], mine: readonly PtRow[], stored: readonly PtRow[]): PtRow[] {
  const [old, own, now] = [before, mine, stored].map(byIndicator) as [Keyed, Keyed, Keyed]
  const kept = [...now].flatMap(([key, row]) => {
    const [was, is] = [old.get(key), own.get(key)]
    if (!is) return was ? [] : [row]
    const changed = Object.entries(is).filter(([field, value]) => !isEqual(value, was?.[field as keyof PtRow]))
    if (!changed.length) return [row]
    // What is reckoned follows from the figures of both.
    const typed = changed.filter(([field]) => (field !== 'z' || is.zTay) && (field !== 'kyHieu' || is.kyHieuTay))
    const next: PtRow = { ...row, ...Object.fromEntries(typed) }
    const has = (list: PtRow['hoSo'] | undefined, file: Attachment) =>
      !!list?.some((one) => isSameAttachment(one, file))
    next.hoSo = [
      ...(row.hoSo ?? []).filter((file) => has(is.hoSo, file) || !has(was?.hoSo, file)),
      ...(is.hoSo ?? []).filter((file) => !has(row.hoSo, file) && !has(was?.hoSo, file)),
    ]
    if (changed.some(([field]) => figures.has(field))) {
      if (!next.zTay) next.z = scoreOf(next)
      if (!next.kyHieuTay) next.kyHieu = symbolOf(next.z)
    }
    return [next]
  })
  const added = [...own].filter(([key, row]) => !now.has(key) && !isEqual(row, old.get(key)))
  return [...kept, ...added.map(([, row]) => row)]
}

export const groupOf = ({ nhom }: Partial<PtRound>) => nhom || 'SVR'
const inYear = (rounds: readonly PtRound[], { nam, nhom }: Partial<PtRound>) =>
  rounds.filter((one) => +one.nam === nam && groupOf(one) === groupOf({ nhom }))

/** There are two rounds in a year; whoever needs a third types it. */
export const nextRound = (rounds: readonly PtRound[], one: Partial<PtRound>) =>
  Math.min(inYear(rounds, one).length + 1, 2)

export const isDouble = (rounds: readonly PtRound[], one: PtRound) =>
  inYear(rounds, one).some((other) => other.id !== one.id && +other.dot === +one.dot)

export const groupIndicators = (group: 'SVR' | 'Latex') => INDICATORS.filter((one) => one.group === group)
export const belongsTo = (group: 'SVR' | 'Latex', { ma }: PtRow) => assuredIndicator(ma)?.group === group
