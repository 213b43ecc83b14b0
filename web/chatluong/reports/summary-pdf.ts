// The report on many lots as a PDF, by the standard and the limits that hold on the page.
import type { Standard } from '#records/laboratory-standards'
import type { SignAnchor } from '#records/quality-reports'
import { standardLabels } from '#chatluong/verdicts/core/standards-rules'
import { drawSummary, type SummaryPaper } from '#chatluong/reports/core/summary-paper'
import type { ReportLot } from '#chatluong/reports/core/summary-report'
import { loadLibrary } from '#chatluong/frame/libraries'
import { activeStandard, getActiveSpecs } from '#chatluong/verdicts/standards'
import { publish } from '#utils/modules'
import { judgeLot } from './report-lots'

export interface SummaryReport extends Omit<SummaryPaper, 'lots' | 'specOf' | 'standard'> {
  data: readonly ReportLot[]
  /** Answers the document instead of saving it. */
  returnDoc?: boolean
  standard?: Standard
}

/** The places for signatures on the last page of the document that was built last. */
export let lastSignAnchors: SignAnchor[] = []

/** Nothing without lots. */
export async function exportReportPDF({ data, returnDoc, standard = activeStandard(), ...paper }: SummaryReport) {
  if (!data.length) return undefined
  await loadLibrary('pdf')
  const { pdf, signAnchors } = await drawSummary({
    ...paper,
    lots: data.map((lot) => judgeLot(lot, standard)),
    specOf: (grade) => getActiveSpecs(grade, standard),
    standard: standardLabels[standard],
  })
  lastSignAnchors = signAnchors
  publish({ _lastPdfSignAnchors: lastSignAnchors })
  if (returnDoc) return pdf
  pdf.save(`Bao-cao-tong-hop-SVR_${paper.dateFrom}_${paper.dateTo}.pdf`)
  return undefined
}
