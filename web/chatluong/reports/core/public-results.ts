// The result of a lot as buyers see it behind the code on its label.
import { gradeKey } from '#records/factories'
import type { SvrIndicator, SvrSample } from '#records/laboratory-samples'
import type { LotResult, PublishedCheck, QualityReport } from '#records/quality-reports'
import { documentId } from '#utils/text'
import type { Check, SvrLot, Verdict } from '#chatluong/verdicts/core/evaluate'
import { SVR_INDICATORS } from '#chatluong/terms/core/indicators'
import { lotKey, productionYear } from '#chatluong/terms/core/lot-identity'
import type { LotStatus } from '#chatluong/verdicts/core/lot-status'

export const publicStatusTexts: Record<LotStatus, string> = {
  pending: 'Chờ kiểm nghiệm',
  A: 'Đạt hạng',
  B: 'Đạt hạng, cần theo dõi',
  RH: 'Rớt hạng',
}

type Named = Pick<LotResult, 'factory' | 'grade' | 'batchNM' | 'materialSource'>
/** Factories begin their numbers again each year, so the year of production belongs to the name. */
const resultDocumentId = ({ factory, grade, batchNM, materialSource }: Named, year: string) =>
  documentId([year, factory, gradeKey(grade), batchNM, materialSource].join('|'))

const indicatorNames: Partial<Record<string, SvrIndicator>> = {
  'Tạp chất': 'CB',
  Tro: 'TRO',
  'Bay hơi': 'BH',
  Nitơ: 'NITO',
  'P₀': 'PRI',
  PRI: 'PRI',
  Màu: 'MAU',
  Mooney: 'ML',
}

const publishedChecks = (checks: readonly Check[]) =>
  checks.flatMap(({ name, display, limit, status }): PublishedCheck[] => {
    if (status === 'skip') return []
    const [base = ''] = name.split('(')
    const indicator = indicatorNames[base.trim()]
    const method = indicator ? SVR_INDICATORS[indicator].testMethod : ''
    return [{ name, display, limit, status, primary: !name.includes('('), method }]
  })

interface Published {
  report: QualityReport
  sample: SvrSample
  lot: SvrLot
  status: LotStatus
  verdict: Verdict
  /** ISO time. */
  now: string
}

export function lotResult({ report, sample, lot, status, verdict, now }: Published): [id: string, LotResult] {
  const { batchNM = '', materialSource = '', materialSuffix = '', factory = '' } = sample
  const result: LotResult = {
    factory: factory || report.factory,
    grade: lot.grade || sample.grade || '',
    batchNM: String(batchNM),
    materialSource,
    materialSuffix,
    lotCode: `${batchNM}${materialSuffix}`,
    pkn: String(sample.batchPKN ?? ''),
    productionDate: sample.sampleDate ?? '',
    testDate: sample.prepDate ?? '',
    standard: report.standard,
    status,
    statusText: publicStatusTexts[status],
    indicators: publishedChecks(verdict.items),
    certNumber: report.certNumber,
    reportId: report.id,
    reportType: report.type,
    publishedAt: report.publishedAt || now,
    finalPdfUrl: report.finalPdfUrl,
    updatedAt: now,
  }
  return [resultDocumentId(result, productionYear(sample)), result]
}

/** Does the result belong to this lot of the laboratory? */
export const isOfLot = ({ pkn, productionDate, testDate }: LotResult, key: string) =>
  lotKey({ batchPKN: pkn, sampleDate: productionDate, prepDate: testDate }) === key
