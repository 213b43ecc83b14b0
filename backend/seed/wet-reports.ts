// The daily quality reports of the sample company: those of its oldest days are published, the others wait for approval.
import { judgeLots, lapBaoCaoTuDong } from '#backend/jobs/quality-reports'
import type { Backend } from '#backend/services'
import { SAMPLES } from '#records/laboratory'
import type { SvrSample } from '#records/laboratory-samples'
import { LOT_RESULTS, QUALITY_REPORTS, type QualityReport, REPORT_NUMBERS } from '#records/quality-reports'
import { lotKey } from '#src/chatluong/core/lot-identity'
import { lotResult } from '#src/chatluong/core/public-results'
import { reportedKey } from '#src/chatluong/core/report-lots'
import { today } from '#utils/dates'
import { accounts, type SampleRecords } from './index'

const DAYS = 3

/**
 * Unlike a plain list of records, this works on the live back end: the job makes the reports
 * first, and what is returned then publishes part of them.
 */
export function sample(backend: Backend): SampleRecords {
  const { documents } = backend
  lapBaoCaoTuDong(backend)
  const waiting = documents.list<Omit<QualityReport, 'id'>>(QUALITY_REPORTS).map(({ id, data }) => ({ ...data, id }))
  // Sorting as text puts year-first dates in order, so the first three distinct ones are the
  // oldest. Several reports of one day count as one date.
  const days = [...new Set(waiting.map(({ sampleDate }) => sampleDate))].sort().slice(0, DAYS)
  // Without a report there is no first day to judge from.
  if (!days.length) return {}
  // Keyed by lot, to be found again from the lines of a report; of two samples with the same key
  // the later in the list stays.
  const samples = new Map(
    documents
      .list<Omit<SvrSample, 'id'>>(SAMPLES, { where: [['sampleDate', 'in', days]] })
      .map(({ id, data }) => [lotKey(data), { ...data, id }]),
  )
  const { judge, statusOfLot } = judgeLots(documents, samples, days[0]!)
  const year = today().slice(0, 4)
  const records: SampleRecords = {}
  // Certificate numbers follow this order, by day and then by `khoi`.
  const chosen = waiting
    .filter(({ sampleDate }) => days.includes(sampleDate))
    .sort((one, other) => `${one.sampleDate}${one.khoi}`.localeCompare(`${other.sampleDate}${other.khoi}`))
  for (const [at, waits] of chosen.entries()) {
    const now = new Date().toISOString()
    const step = { actor: 'admin', actorName: accounts.admin!.hoTen!, timestamp: now }
    const changes = {
      status: 'PUBLISHED' as const,
      certNumber: `KN-${year}-${String(at + 1).padStart(4, '0')}`,
      publishedAt: now,
      history: [...waits.history, { ...step, action: 'auto_approve', note: 'Duyệt và công bố báo cáo ngày' }],
    }
    // Holds just the changed fields, so whoever writes the records has to merge them into the
    // stored report. `report` below is the whole, as `lotResult` needs it.
    records[`${QUALITY_REPORTS}/${waits.id}`] = changes
    const report = { ...waits, ...changes }
    for (const item of report.lotsSnapshot) {
      const key = reportedKey(report, item)
      const [own, { lot, status }] = [samples.get(key), statusOfLot(key)]
      // A line whose sample or lot is not found gets no public result, though its report is
      // published.
      if (!own || !lot) continue
      const [id, result] = lotResult({ report, sample: own, lot, status, verdict: judge(lot, lot.grade), now })
      records[`${LOT_RESULTS}/${id}`] = result
    }
  }
  // The last number handed out: after seven reports, 0007 is taken and this says 7.
  records[`${REPORT_NUMBERS}/${year}`] = { last: chosen.length }
  return records
}
