// What a finished lot keeps once the laboratory has sampled it: results count for whatever bears its name by then. Lot, sample
// and results hold each other, and each state keeps what stands above it, too:
//
//              the lot (here, `finished-lots`)           its sample (`laboratory-samples`)       its results (`test-sheets`)
//   packed     has a number that no other has, nor       is the only one of its lot, with the
//              could be taken for another (`takenFor`)   next number of the book
//   sampled    keeps number, factory, source, year and   may still be corrected, and follows
//              bales, and stays out of the bin; more     the lot's grade and day
//              bales may join until the next day
//   tested     keeps its grade, unless its tank gets     keeps lot, factory, source and day;     change with a reason; one
//              another by which the sample can be        takes its results to a new number       for each part and indicator
//              judged anew; no bales join
//   reported   keeps grade and day (`regraded-lots`)     keeps number and day
//   failed     loses no bale, not even a miscounted one  is not hidden, nor tested more or less
//   published  is not deleted; what left of it stays     keeps all that was said of it           stay, whoever asks
//              as it was declared (`lotSettled`)         (`sampleSettled`)
//
// Slips in a lot are corrected by the factory's administrators, in a tested sample by who may delete or approve (`mayCorrect`).
// Which samples are a lot's, says `known-by`. Latex in storage tanks has rules of its own: `latex-samples`, `latex-results`.
import { BLENDING } from '#records/blending'
import { gradeKey } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { SAMPLES } from '#records/laboratory'
import type { SvrSample } from '#records/laboratory-samples'
import { lotKey } from '#chatluong/terms/core/lot-identity'
import { wholeNumber } from '#sanxuat/bales/core/bales'
import { firstDay, lotBales, lotCode, lotGrade, lotWeight, lotYear, numberedOn } from '#sanxuat/lots/core/finished-lots'
import {
  isPackedAfter,
  isSampleOf,
  isTakenFor,
  lotOfSample,
  maybeSampleOf,
  sharesNumbers,
} from '#sanxuat/lots/core/known-by'
import { hasNumber, lotRange, numbersOf } from '#sanxuat/lots/core/lot-ranges'
import { addDays, showDay, today } from '#utils/dates'
import { showNumber, sum } from '#utils/numbers'
import { isFactoryAdmin } from './factory-rights'
import type { Ask } from './index'
import { isTested, judgeLots } from './lot-verdicts'
import { once } from './per-commit'
import { oneOf, type Reader } from './reader'
import { insist } from './refusal'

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

/** Has the laboratory a result by which the lot fails its grade, whatever is still to be tested? */
export function hasFailed(ask: Pick<Ask, 'id' | 'get' | 'earlier'>, lot: FinishedLot): boolean {
  const own = samplesOf(ask, lot)
  if (!own.length) return false
  const { judge, allResults } = judgeLots(ask, new Set(own.map(lotKey)))
  return [...allResults().values()].some((one) => judge(one, one.grade).status === 'RH')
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

/** Bales of a lot that somebody may have counted wrongly, of one. */
const MISCOUNTED = 0.05
/** Another type of bale may have been meant. */
const HEAVIER = 1.125
/**
 * A verdict is about the bales that were sampled: none joins them once they are tested, also not as kilograms, and none goes
 * into another lot, which would leave without the result that is still to come.
 */
export function keepsSampledBales(ask: Ask): boolean {
  const [was, is] = [ask.doc, ask.next] as (FinishedLot | null)[]
  if (!was || !is || was.deletedAt || is.deletedAt) return true
  const [had, has] = [was, is].map((lot) => wholeNumber(lotBales(lot))) as [number, number]
  const [old, now] = [was, is].map(({ hoBanh }) => hoBanh ?? {}) as [Record<string, number>, Record<string, number>]
  const exchanged = sum(Object.keys(old).map((tank) => Math.max(0, wholeNumber(old[tank]) - wholeNumber(now[tank]))))
  const gone = Math.max(had - has, exchanged)
  if ((had === has && !gone && baleOf(is) <= baleOf(was)) || isFactoryAdmin(ask)) return true
  const sampled = sampledOf(ask, was)
  if (!sampled) return true
  const { bales, baleWeight, until } = sampled
  const slip = Math.ceil(bales * MISCOUNTED)
  const isFilledUp = (is.topUps?.length ?? 0) > (was.topUps?.length ?? 0) || has > bales + slip
  const room = wholeNumber(was.balesPerPackage) * wholeNumber(was.packagesPerLot) * lotRange(was).count || Infinity
  const isOpen = until >= today() && has <= room
  const name = `Lô ${lotCode(was)} đã ${until ? 'lấy mẫu' : 'có kết quả kiểm nghiệm'}`
  return (
    insist(has <= had || !isFilledUp || isOpen, `${name}: không nhận thêm bành, đóng vào lô khác.`) &&
    insist(
      !baleWeight || baleOf(is) <= Math.max(baleOf(was), baleWeight * HEAVIER),
      `${name} với bành ${showNumber(baleWeight)} kg: xem lại khối lượng.`,
    ) &&
    insist(
      !gone || had - gone >= bales - slip,
      `${name} với ${bales} bành: giữ nguyên số bành. Nếu đếm nhầm, nhờ ${until ? 'Phòng QLCL ẩn mẫu hoặc ' : ''}quản trị nhà máy sửa.`,
    )
  )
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

/**
 * Once a lot is sampled it keeps the name by which its results will find it, in other letters, too; once it is tested also its
 * grade: no other gets its results.
 */
export function keepsTestedName(ask: Ask): boolean {
  const [was, is] = [ask.doc, ask.next] as (FinishedLot | null)[]
  if (!was?.batchNM || !is || was.latexStorage || was.deletedAt) return true
  const named = (lot: FinishedLot) =>
    [lot.batchNM, lot.factory, lot.materialSource, lotYear(lot), lotGrade(lot), firstDay(lot)].join()
  if (named(was) === named(is) || isFactoryAdmin(ask)) return true
  const isGiven = isGradeOfTank(ask, is)
  const samples = samplesBinding(ask, was)
  /** One that was found without a source still is; no other loses its own. */
  const isLeft = (sample: SvrSample) =>
    !isSampleOf({ ...is, product: sample.grade })(sample) &&
    !((!was.materialSource || !sample.materialSource) && maybeSampleOf(is)(sample))
  const isRegraded = !isGiven && gradeKey(lotGrade(was)) !== gradeKey(lotGrade(is))
  const hasGrade = (sample: SvrSample) => gradeKey(sample.grade) === gradeKey(lotGrade(is))
  const isFollowing = isRegraded && samples.some((one) => !one.deletedAt && hasGrade(one))
  /**
   * The laboratory may have given it another grade, which the lot then takes over, and no other. A hidden sample, in whose place
   * that one was taken, has no say in it.
   */
  const isOther = (sample: SvrSample) =>
    !(isFollowing && sample.deletedAt) &&
    ((isRegraded && !hasGrade(sample)) || (!isGiven && isSampleOf(was)(sample) && !isSampleOf(is)(sample)))
  const lost = samples.filter((one) => isLeft(one) || isOther(one))
  const early = lost.find(({ prepDate }) => isPackedAfter(is, prepDate))
  insist(
    !early,
    `Lô ${lotCode(was)} đã soạn mẫu ngày ${showDay(early?.prepDate)} (P.KN ${early?.batchPKN}): ngày đóng gói không thể sau ngày đó.`,
  )
  const tested = lost.find((sample) => isTested(ask, sample))
  insist(
    !tested,
    `Lô ${lotCode(was)} đã có kết quả kiểm nghiệm (P.KN ${tested?.batchPKN}): giữ nguyên số lô, nhà máy, hạng, nguồn và năm. Ghi nhầm thì nhờ quản trị nhà máy sửa.`,
  )
  // A tank's grade may have given two lots one name: then only their days tell whose sample it is.
  const others = lotsNumbered(ask.find, String(was.batchNM)).filter(({ id }) => id !== ask.id)
  const taking = (sample: SvrSample) => {
    const lot = others.length ? lotOfSample(sample, [{ ...is, id: ask.id }, ...others], samples) : undefined
    return lot?.id === ask.id ? undefined : lot
  }
  const mixed = lost.length ? undefined : samples.find((one) => taking(one) && isTested(ask, one))
  insist(
    !mixed,
    `Lô ${lotCode(was)} đã có kết quả kiểm nghiệm (P.KN ${mixed?.batchPKN}), có lô khác cùng tên: giữ nguyên ngày. Ghi nhầm thì nhờ quản trị nhà máy sửa.`,
  )
  const sampled = lost.find(isLeft)
  return insist(
    !sampled,
    `Lô ${lotCode(was)} đã lấy mẫu (P.KN ${sampled?.batchPKN}): nhờ Phòng QLCL sửa số lô, nhà máy, nguồn, năm ở sổ mẫu trước.`,
  )
}
