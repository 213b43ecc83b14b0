// What a finished lot keeps once the laboratory has sampled it, by state (`STATES`): results count for whatever bears its name by
// then. Slips are corrected by who leads the packing, and what stood there before stays in the factory's log. What the sample and
// its results keep stands in `laboratory-samples` and `test-sheets`; which samples are a lot's, says `known-by`. Latex in storage
// tanks has rules of its own: `latex-samples`, `latex-results`.
import { BLENDING } from '#records/blending'
import { gradeKey } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { SAMPLES } from '#records/laboratory'
import type { SvrSample } from '#records/laboratory-samples'
import { wholeNumber } from '#sanxuat/bales/core/bales'
import { lotBales, lotCode, lotGrade, lotWeight, numberedOn } from '#sanxuat/lots/core/finished-lots'
import {
  isPackedAfter,
  isSampleOf,
  isTakenFor,
  lotOfSample,
  maybeSampleOf,
  sharesNumbers,
} from '#sanxuat/lots/core/known-by'
import { hasNumber, numbersOf } from '#sanxuat/lots/core/lot-ranges'
import { addDays, showDay } from '#utils/dates'
import { normOf } from '#backend/sanxuat/rules/balance'
import { isFactoryAdmin, mayInFactory } from '#backend/sanxuat/rules/factory-rights'
import type { Ask } from '#backend/rules/index'
import { isTested } from './lot-verdicts'
import { changed } from '#backend/rules/people'
import { once } from '#backend/rules/per-commit'
import { oneOf, type Reader } from '#backend/rules/reader'
import { insist } from '#backend/rules/refusal'

/** Lots of this number; bought ones may stand together in one record. */
export const lotsNumbered = (earlier: Reader['earlier'], batchNM: string): FinishedLot[] => [
  ...once<FinishedLot>({ earlier }, FINISHED_LOTS, 'batchNM', batchNM),
  ...once<FinishedLot>({ earlier }, FINISHED_LOTS, 'isRange', true).filter(
    (lot) => lot.batchNM !== batchNM && hasNumber(lot, batchNM),
  ),
]
/** Another lot for which the laboratory would take this one. */
export function takenFor({ id, find }: Pick<Ask, 'id' | 'find'>, lot: FinishedLot): FinishedLot | undefined {
  const numbers = lot.isRange ? numbersOf(lot) : [String(lot.batchNM)]
  const runs = find(FINISHED_LOTS, 'isRange', '==', true) as unknown as FinishedLot[]
  const named = [
    ...oneOf<FinishedLot>({ earlier: find }, FINISHED_LOTS, 'batchNM', numbers),
    ...runs.filter((run) => sharesNumbers(run, lot)),
  ]
  return named.find((one) => one.id !== id && isTakenFor(one, lot))
}

/** A tested sample that got another grade is still its lot's: the next one of that number and grade would have its results untested. */
export function takesNoResults({ id, doc, next, earlier, find }: Ask): boolean {
  const [was, is] = [doc, next] as (FinishedLot | null)[]
  if (!is?.batchNM || is.deletedAt || is.latexStorage) return true
  const samples = oneOf<SvrSample>({ earlier }, SAMPLES, 'batchNM', numbersOf(is))
  const isMine = (lot: FinishedLot | null | undefined, sample: SvrSample) =>
    !!lot && !lot.deletedAt && isSampleOf(lot)(sample)
  for (const sample of samples) {
    if (!sample.testedAs?.length || !isMine(is, sample) || (isMine(was, sample) && numberedOn(was!) === numberedOn(is)))
      continue
    const owner = lotOfSample(sample, lotsNumbered(earlier, sample.batchNM!), samples)
    const now = [{ ...is, id }, ...lotsNumbered(find, sample.batchNM!)]
    const isTaken = !!owner && owner.id !== id && lotOfSample(sample, now, samples)?.id !== owner.id
    insist(
      !isTaken,
      `Lô ${lotCode(owner ?? {})} hạng ${lotGrade(owner ?? {})} đã có kết quả kiểm nghiệm, nay theo hạng ${sample.grade} (P.KN ${sample.batchPKN}): dùng số lô khác.`,
    )
  }
  return true
}

/** What the laboratory has sampled of a lot, also under the grade that this had before. */
export function samplesOf(
  { id, earlier }: Pick<Ask, 'id' | 'earlier'>,
  lot: FinishedLot,
  counts = (one: SvrSample) => !one.deletedAt,
): SvrSample[] {
  if (!lot.batchNM) return []
  const samples = oneOf<SvrSample>({ earlier }, SAMPLES, 'batchNM', numbersOf(lot)).filter(counts)
  const own = samples.filter(isSampleOf(lot))
  const named = oneOf<FinishedLot>({ earlier }, FINISHED_LOTS, 'batchNM', numbersOf(lot))
  const others = named.filter((one) => one.id !== id && !one.deletedAt)
  // The factory may have given it another grade since, and another day; then no other lot has this sample.
  const isRegraded = (sample: SvrSample) =>
    (!own.length || sample.sampleDate === numberedOn(lot)) &&
    maybeSampleOf(lot)(sample) &&
    !others.some((one) => isSampleOf(one)(sample))
  const isFrom = (sample: SvrSample) => lotOfSample(sample, [{ ...lot, id }, ...others], samples)?.id === id
  return [...own, ...samples.filter((one) => !own.includes(one) && (isFrom(one) || isRegraded(one)))]
}

/** Those that no other lot could have: they follow what the factory corrects of this one. */
export function takenFrom(from: Pick<Ask, 'id' | 'earlier'>, lot: FinishedLot): SvrSample[] {
  const { id, earlier } = from
  return samplesOf(from, lot).filter((sample) => {
    const others = lotsNumbered(earlier, sample.batchNM!).filter((one) => one.id !== id)
    const named = oneOf<SvrSample>({ earlier }, SAMPLES, 'batchNM', [sample.batchNM!])
    return lotOfSample(sample, [{ ...lot, id }, ...others], named)?.id === id
  })
}

/** Those to which its bales are bound. Hidden, one with results is, too: it may come back when other bales are there. */
export const samplesBinding = (from: Pick<Ask, 'id' | 'get' | 'earlier'>, lot: FinishedLot): SvrSample[] =>
  samplesOf(from, lot, (one) => !one.deletedAt || isTested(from, one))

/** Kilograms of a bale, by whatever certificates and containers weigh it. */
const baleOf = (lot: FinishedLot) =>
  Math.max(Number(lot.baleWeight) || 0, lotWeight(lot) / (wholeNumber(lotBales(lot)) || Infinity))

/** So many days after its samples were prepared the last lot of an evening is filled up; then others begin. */
const FILLED_WITHIN = 1
/** Which bales of a lot its verdict is about, and until when others join them: `sampled` of the lot, as it stands now. */
export function sampledOf(from: Pick<Ask, 'id' | 'get' | 'earlier'>, lot: FinishedLot): FinishedLot['sampled'] {
  const { latexStorage, published, sampled: known } = lot
  const samples = latexStorage ? [] : samplesBinding(from, lot)
  if (!samples.length) return null
  const isClosed = published || samples.some((one) => isTested(from, one))
  const last = samples.map(({ prepDate, sampleDate = '' }) => prepDate || sampleDate).sort()
  const until = isClosed ? '' : addDays(last.at(-1)!, FILLED_WITHIN)
  // What had joined them by the first result counts as sampled, too.
  const stays = known && (!known.until || !!until)
  return {
    bales: stays ? known.bales : wholeNumber(lotBales(lot)),
    baleWeight: known?.baleWeight || baleOf(lot),
    until,
  }
}

/**
 * The grade that all tanks of a lot have passes to it, whatever it is called; what was tested of it decides `saysAsLaboratory`. Of
 * tanks with several grades none does.
 */
export function isGradeOfTank({ after }: Ask, lot: FinishedLot) {
  const tanks = (lot.blendingRefs ?? []).map((id) => after(`${BLENDING}/${id}`))
  const grades = new Set(tanks.flatMap((tank) => (tank && !tank.deletedAt && gradeKey(tank.grade)) || []))
  return grades.size === 1 && grades.has(gradeKey(lotGrade(lot)))
}

const NAME = 'batchNM code lotCode factory materialSource materialSuffix year deletedAt'
const SIZE = 'totalBales soBanh totalWeight weightKg baleWeight'
const leadsPacking = (ask: Ask) => mayInFactory(ask, 'donggoi', 'delete')
/** The first that fits counts. `mends`: who corrects a slip all the same. */
const STATES: {
  is: string
  when: (lot: FinishedLot) => boolean
  keeps: string
  mends: (ask: Ask) => boolean
  by: string
}[] = [
  {
    is: 'đã công bố kết quả',
    when: ({ published }) => !!published,
    keeps: `${NAME} ${SIZE} product grade`,
    mends: isFactoryAdmin,
    by: 'quản trị nhà máy',
  },
  {
    is: 'đã có kết quả kiểm nghiệm',
    when: ({ sampled }) => sampled?.until === '',
    keeps: `${NAME} ${SIZE} product grade`,
    mends: leadsPacking,
    by: 'quản đốc',
  },
  { is: 'đã lấy mẫu', when: ({ sampled }) => !!sampled, keeps: NAME, mends: leadsPacking, by: 'quản đốc' },
]

/** A bale more or less is a slip of the count; slip after slip is held against what was sampled. */
function isMiscounted(ask: Ask, { sampled }: FinishedLot) {
  const is = ask.next as FinishedLot | null
  if (!is || !sampled) return false
  const differs = (now: number, then: number) => then > 0 && Math.abs(now - then) > then * normOf(ask)
  return !differs(wholeNumber(lotBales(is)), sampled.bales) && !differs(baleOf(is), sampled.baleWeight ?? 0)
}

/** The grade that its tanks got, or the laboratory gave it, passes to a lot. */
function isGiven(ask: Ask, was: FinishedLot, is: FinishedLot) {
  const known = [lotGrade(was), ...samplesBinding(ask, was).map(({ grade = '' }) => grade)]
  return known.some((grade) => gradeKey(grade) === gradeKey(lotGrade(is))) || isGradeOfTank(ask, is)
}

export function keepsSampled(ask: Ask): boolean {
  const was = ask.doc as FinishedLot | null
  if (!was?.batchNM || was.latexStorage || was.deletedAt) return true
  const names = ask.next ? changed(ask) : ['deletedAt']
  if (!names.some((name) => STATES[0]!.keeps.split(' ').includes(name) || name === 'productionDate')) return true
  // Of those sampled before lots said so, their samples tell.
  const lot = { ...was, sampled: was.sampled ?? sampledOf(ask, was) }
  const state = STATES.find(({ when }) => when(lot))
  if (!state) return true
  const is = ask.next as FinishedLot | null
  const early = is && samplesBinding(ask, was).find(({ prepDate }) => isPackedAfter(is, prepDate))
  insist(
    !early || !names.includes('productionDate'),
    `Lô ${lotCode(was)} đã soạn mẫu ngày ${showDay(early?.prepDate)} (P.KN ${early?.batchPKN}): ngày đóng gói không thể sau ngày đó.`,
  )
  if (state.mends(ask)) return true
  const isFree = (name: string) =>
    !state.keeps.split(' ').includes(name) ||
    (SIZE.split(' ').includes(name) && isMiscounted(ask, lot)) ||
    (/^(product|grade)$/.test(name) && isGiven(ask, was, is!))
  return insist(names.every(isFree), `Lô ${lotCode(was)} ${state.is}: ghi nhầm thì nhờ ${state.by} sửa.`)
}
