// Which lots of a production day can stand in a quality report: those that have all their results, and so a verdict.
import { gradeKey, sameFactory } from '#records/factories'
import type { SvrSample } from '#records/laboratory-samples'
import type { QualityReport, ReportedLot } from '#records/quality-reports'
import { emptyLot, type SvrLot, valuesOf } from '#chatluong/verdicts/core/evaluate'
import { INDICATOR_KEYS, indicatorOf } from '#chatluong/terms/core/indicators'
import { type LotKey, lotKey, lotNumber } from '#chatluong/terms/core/lot-identity'
import { type LotStatus, type Missing, waitsFor } from '#chatluong/verdicts/core/lot-status'
import { judgedIndicators } from '#chatluong/verdicts/core/standards-rules'

export interface Chosen {
  /** Production day. */
  sampleDate: string
  /** '': all. */
  factory: string
  materialSource: string
}

export const isChosen = ({ factory, materialSource }: Omit<Chosen, 'sampleDate'>, sample: SvrSample) =>
  !sample.deletedAt &&
  (!factory || sameFactory(sample.factory, factory)) &&
  (!materialSource || (sample.materialSource ?? '') === materialSource)

/** A lot of a report as everything else names it, "2026/57". */
export const reportedKey = (
  { sampleDate, fromDate = '' }: Pick<QualityReport, 'sampleDate' | 'fromDate'>,
  { pkn }: Pick<ReportedLot, 'pkn'>,
): LotKey => `${(sampleDate || fromDate).slice(0, 4)}/${pkn}`

/** Was the lot made on the day of the report, or in the period of an older one? Only such lots stand in its amendment. */
export const isOfReport = (
  { sampleDate, fromDate = '', toDate = '' }: Pick<QualityReport, 'sampleDate' | 'fromDate' | 'toDate'>,
  { sampleDate: day = '' }: SvrSample,
) => (sampleDate ? day === sampleDate : day >= fromDate && day <= toDate)

/** Does the number belong to another lot of the factories now than when the report was drawn up? */
export function isOtherLot(
  { nm, grade, factory }: Partial<ReportedLot>,
  { batchNM = '', materialSuffix = '', ...sample }: SvrSample,
): boolean {
  return (
    (!!nm && nm !== `${batchNM}${materialSuffix}`) ||
    (!!grade && gradeKey(grade) !== gradeKey(sample.grade ?? '')) ||
    (!!factory && !sameFactory(sample.factory, factory))
  )
}

/** Other results give another seal. */
export function sealOf(lot: SvrLot): string {
  const text = [lot.grade, ...judgedIndicators.map((key) => valuesOf(lot, key).join(' '))].join('|')
  let [one, other] = [5381, 52711]
  for (let at = 0; at < text.length; at++) {
    const sign = text.charCodeAt(at)
    one = Math.imul(one, 33) ^ sign
    other = Math.imul(other, 33) ^ sign
  }
  return (one >>> 0).toString(36) + (other >>> 0).toString(36)
}

export const SIGN_ANEW = 'Cần dựng lại PDF rồi ký lại; phiếu đã gửi duyệt thì trả lại trước.'

/**
 * Numbers of a report's lots that were taken out of a published one after this one had been drawn up: whoever signs it would
 * publish again what was withdrawn, and close it to its testers.
 */
export function withdrawnSince(
  {
    createdAt,
    history = [],
    lotsSnapshot,
  }: Pick<QualityReport, 'createdAt' | 'lotsSnapshot'> & Partial<Pick<QualityReport, 'history'>>,
  reportsOfDay: readonly Partial<Pick<QualityReport, 'lotsSnapshot'>>[],
): string[] {
  const drawnUp =
    history.filter(({ action }) => ['created', 'regen_draft'].includes(action)).at(-1)?.timestamp ?? createdAt
  const gone = reportsOfDay.flatMap(({ lotsSnapshot: lots = [] }) =>
    lots.filter(({ withdrawnAt = '' }) => withdrawnAt > drawnUp),
  )
  return lotsSnapshot.flatMap(({ pkn }) => (gone.some((lot) => lot.pkn === pkn) ? pkn : []))
}
export const sayWithdrawn = (numbers: readonly string[]) =>
  `Lô ${numbers.join(', ')} bị rút khỏi phiếu đã công bố sau khi lập báo cáo này. ${SIGN_ANEW}`

/** Withdrawn to be corrected, and still with the results that were published. */
export const uncorrectedLots = (withdrawnFrom: Pick<QualityReport, 'lotsSnapshot'>, lots: readonly ReportedLot[]) =>
  lots.flatMap(({ pkn, seal }) =>
    withdrawnFrom.lotsSnapshot.some((lot) => lot.pkn === pkn && lot.withdrawn && lot.seal === seal) ? pkn : [],
  )

const verdicts = { A: 'đạt hạng', B: 'đạt, cần theo dõi', RH: 'RỚT HẠNG' }

/** What has become of a lot since the report was drawn up, in words; undefined: nothing. Without a `status` verdicts are left out. */
export function lotChange(
  item: ReportedLot,
  sample: SvrSample | undefined,
  lot: SvrLot | undefined,
  status?: LotStatus,
): string | undefined {
  const { pkn, nm, grade, ketLuan, seal } = item
  if (!sample || sample.deletedAt) return `lô ${pkn} không còn trong sổ`
  if (isOtherLot(item, sample)) {
    const { batchNM = '', materialSuffix = '' } = sample
    return `số ${pkn} là lô ${nm} ${grade} trong báo cáo, nay là lô ${batchNM}${materialSuffix} ${sample.grade ?? ''}`
  }
  if (status && ketLuan && status !== ketLuan)
    return `lô ${pkn}: ${verdicts[ketLuan]} → ${status === 'pending' ? 'chưa đủ kết quả' : verdicts[status]}`
  return seal && (!lot || sealOf(lot) !== seal) ? `kết quả lô ${pkn} đã đổi` : undefined
}

/** One sample as an entry of a report. */
export function reportedLot(
  sample: SvrSample,
  found: SvrLot | undefined,
  missing: readonly Missing[] = [],
): ReportedLot {
  const { batchPKN = '', batchNM = '', materialSuffix = '', grade = '', factory = '', materialSource = '' } = sample
  return {
    pkn: String(batchPKN),
    nm: `${batchNM}${materialSuffix}`,
    grade,
    factory,
    source: materialSource,
    required: INDICATOR_KEYS.filter((flag) => sample[flag]).map(indicatorOf),
    missing: missing.map(({ indicator }) => indicator),
    ...(found && { seal: sealOf(found) }),
  }
}

/** A lot that cannot be reported yet, with what it `waits` for. */
export type SkippedLot = ReportedLot & { waits: string }

/** The lots of the day: with their verdict those that have one. */
export function lotsOfDay(
  samples: readonly SvrSample[],
  results: ReadonlyMap<LotKey, SvrLot>,
  chosen: Chosen,
  judge: (lot: SvrLot) => { status: LotStatus; missing: readonly Missing[] },
) {
  const [eligible, skipped]: [ReportedLot[], SkippedLot[]] = [[], []]
  for (const sample of samples) {
    if (sample.sampleDate !== chosen.sampleDate || !isChosen(chosen, sample)) continue
    const key = lotKey(sample)
    const lot = results.get(key) ?? emptyLot(lotNumber(key), { key, grade: sample.grade ?? '' })
    const { status, missing } = judge(lot)
    const item = reportedLot(sample, lot, missing)
    if (status === 'pending') skipped.push({ ...item, waits: waitsFor(lot, missing) })
    else eligible.push({ ...item, ketLuan: status })
  }
  return { eligible, skipped }
}

/** "KN-2026-0007" */
export const numberOfReport = (number: number, year: string) => `KN-${year}-${String(number).padStart(4, '0')}`
