// What a finished lot keeps once the laboratory has sampled it, by state: results count for whatever bears its name by then. What
// stood there before a correction stays in the factory's log. Which samples are a lot's, says `known-by`; what the sample and its
// results keep, `laboratory-samples` and `test-sheets`. Latex in storage tanks has rules of its own: `latex-samples`.
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { SAMPLES } from '#records/laboratory'
import type { SvrSample } from '#records/laboratory-samples'
import { lotCode } from '#sanxuat/lots/core/finished-lots'
import { lotOfSample } from '#sanxuat/lots/core/known-by'
import { hasNumber, numbersOf } from '#sanxuat/lots/core/lot-ranges'
import { addDays } from '#utils/dates'
import { isFactoryAdmin, mayInFactory } from '#backend/sanxuat/rules/factory-rights'
import type { Ask } from '#backend/rules/index'
import { isTested } from './lot-verdicts'
import { changed } from '#backend/rules/people'
import { readOnce } from '#backend/rules/per-commit'
import { findByValues, type Reader } from '#backend/rules/reader'
import { insist } from '#backend/rules/refusal'

/** Lots of this number; bought ones may stand together in one record. */
export const lotsNumbered = (earlier: Reader['earlier'], batchNM: string): FinishedLot[] => [
  ...readOnce<FinishedLot>({ earlier }, FINISHED_LOTS, 'batchNM', batchNM),
  ...readOnce<FinishedLot>({ earlier }, FINISHED_LOTS, 'isRange', true).filter(
    (lot) => lot.batchNM !== batchNM && hasNumber(lot, batchNM),
  ),
]

/** The samples that were taken from it, and from no other lot. */
export function samplesOf({ id, earlier }: Pick<Ask, 'id' | 'earlier'>, lot: FinishedLot): SvrSample[] {
  if (!lot.batchNM || lot.latexStorage) return []
  const samples = findByValues<SvrSample>({ earlier }, SAMPLES, 'batchNM', numbersOf(lot)).filter(
    (one) => !one.deletedAt,
  )
  return samples.filter((sample) => {
    const others = lotsNumbered(earlier, sample.batchNM!).filter((one) => one.id !== id)
    const named = samples.filter(({ batchNM }) => batchNM === sample.batchNM)
    return lotOfSample(sample, [{ ...lot, id }, ...others], named)?.id === id
  })
}

/** So many days after its samples were prepared the last lot of an evening is filled up; then others begin. */
const FILLED_WITHIN = 1
/** Until when other bales join those that were sampled, and what the laboratory calls them: `sampled` of the lot. */
export function sampledOf(from: Pick<Ask, 'id' | 'get' | 'earlier'>, lot: FinishedLot): FinishedLot['sampled'] {
  const samples = samplesOf(from, lot)
  if (!samples.length) return null
  const { grade } = samples[0]!
  if (lot.published || samples.some((one) => isTested(from, one))) return { until: '', grade }
  const days = samples.map(({ prepDate, sampleDate = '' }) => prepDate || sampleDate).sort()
  return { until: addDays(days.at(-1)!, FILLED_WITHIN), grade }
}

const name = 'batchNM code lotCode factory materialSource materialSuffix year deletedAt'.split(' ')
const size = 'totalBales soBanh totalWeight weightKg baleWeight'.split(' ')
interface State {
  is: string
  when: (lot: FinishedLot, ask: Ask<FinishedLot>) => boolean
  keeps: readonly string[]
  /** Who corrects a slip all the same, and how people call him. */
  mends: (ask: Ask<FinishedLot>) => boolean
  by: string
}
/** The first that fits counts. Its grade the laboratory keeps itself: `regraded-lots`. */
const states: readonly State[] = [
  {
    is: 'đã công bố kết quả',
    when: ({ published }) => !!published,
    keeps: [...name, ...size],
    mends: isFactoryAdmin,
    by: 'quản trị viên',
  },
  {
    is: 'đã lấy mẫu',
    // Those of older books do not say so.
    when: (lot, ask) => !!lot.sampled || samplesOf(ask, lot).length > 0,
    keeps: name,
    mends: (ask) => mayInFactory(ask, 'donggoi', 'delete'),
    by: 'quản đốc',
  },
]

export function keepsSampled(ask: Ask<FinishedLot>): boolean {
  const was = ask.doc
  if (!was || was.deletedAt) return true
  const names = ask.next ? changed(ask) : ['deletedAt']
  const state = states.find(({ keeps, when }) => names.some((one) => keeps.includes(one)) && when(was, ask))
  return insist(!state || state.mends(ask), `Lô ${lotCode(was)} ${state?.is}: ghi nhầm thì nhờ ${state?.by} sửa.`)
}
