// The daily quality reports, drawn up from all samples and reports, which takes too long beside people's requests.
import { judgeLots } from '#backend/chatluong/rules/lot-verdicts'
import { readerFor } from '#backend/rules/reader'
import { onThread, type Reader } from '#backend/threads/index'
import { SAMPLES } from '#records/laboratory'
import type { SvrSample } from '#records/laboratory-samples'
import { APPROVAL_SETTINGS, type ApprovalSettings, QUALITY_REPORTS, type QualityReport } from '#records/quality-reports'
import { dailyReports, openLots } from '#chatluong/reports/core/auto-reports'
import { AUTO_REPORTS_FROM } from '#chatluong/terms/core/constants'
import { isDay } from '#utils/dates'

/**
 * The document's id is set after its data and wins over an `id` that is stored there.
 */
const all = <Row extends { id: string }>(documents: Reader, name: string) =>
  documents.list(name).map(({ id, data }) => ({ ...data, id }) as Row)

/** The reports that are missing. `now`: ISO time. */
export const draftReports = onThread(import.meta.url, 'draftReports', (documents, now: string) => {
  const { autoFrom } = documents.get<Partial<ApprovalSettings>>(APPROVAL_SETTINGS) ?? {}
  // Without settings, or with an entry that is no day, the constant decides from when lots are
  // reported.
  const from = isDay(autoFrom) ? autoFrom : AUTO_REPORTS_FROM
  const reports = all<QualityReport>(documents, QUALITY_REPORTS)
  const open = openLots(all<SvrSample>(documents, SAMPLES), reports, { from, now })
  // Most of the work is still to come: without an open lot no verdict has to be reckoned.
  if (!open.size) return []
  // Verdicts are asked for the open lots alone, by the keys that openLots gave them.
  const { standard, statusOfLot } = judgeLots(readerFor(documents), new Set(open.keys()))
  // The same `now` chose the open lots, so both steps reckon from one moment. The drafts are
  // returned, not stored here.
  return dailyReports(open, reports, statusOfLot, { standard, now })
})
