// The daily quality reports of the sample company: those of its oldest days are published, with their PDFs; the others wait
// for approval.
import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { drawUpReports } from '#backend/chatluong/jobs/quality-reports'
import { judgeLots } from '#backend/chatluong/rules/lot-verdicts'
import { readerFor } from '#backend/rules/reader'
import type { Backend } from '#backend/services'
import { placeName } from '#records/factories'
import { SAMPLES } from '#records/laboratory'
import type { SvrSample } from '#records/laboratory-samples'
import { QUALITY_REPORTS, type QualityReport, REPORT_NUMBERS, reportFile } from '#records/quality-reports'
import { lotKey } from '#chatluong/terms/core/lot-identity'
import { reportedKey } from '#chatluong/reports/core/report-lots-rules'
import { drawSummary } from '#chatluong/reports/core/summary-paper'
import { inWords, reportLotOf } from '#chatluong/reports/core/summary-report'
import { addDays, today } from '#utils/dates'
import { fontSource } from '#utils/papers/pdf'
import { accounts, type SampleRecords } from '#backend/seed/index'

/**
 * How many production days, counted from the oldest, get published reports.
 */
const DAYS = 3

/** The night after the last tests of the lots, or the morning on which somebody approves. */
const timeAfter = (day: string, clock: string) => new Date(`${addDays(day, 3)}T${clock}+07:00`).toISOString()

export async function sample(backend: Backend): Promise<SampleRecords> {
  const { documents, files } = backend
  // Comes first: the reports listed below are read back from the documents after this job has run,
  // and it needs the samples and tests there.
  await drawUpReports(backend)
  const records: SampleRecords = {}
  const reports = documents
    .list<Omit<QualityReport, 'id'>>(QUALITY_REPORTS)
    .map(({ id, data }): QualityReport => {
      // Replaces the job's own times, which would all be the moment of seeding. A lot sampled on
      // 2025-03-01 gets 04:30 on 4 March at +07:00, stored as 21:30 UTC on the 3rd.
      const createdAt = timeAfter(data.sampleDate, '04:30')
      const drawn = { createdAt, history: data.history.map((step) => ({ ...step, timestamp: createdAt })) }
      // The same object is extended further down when the report is published; a waiting report
      // keeps just these two fields here.
      records[`${QUALITY_REPORTS}/${id}`] = drawn
      return { ...data, ...drawn, id }
    })
    .sort((one, other) => `${one.sampleDate}${one.khoi}`.localeCompare(`${other.sampleDate}${other.khoi}`))
  // A Set keeps the order of insertion and the reports are sorted by date, so this takes the
  // oldest distinct days.
  const days = [...new Set(reports.map(({ sampleDate }) => sampleDate))].slice(0, DAYS)
  if (!days.length) return {}
  const samples = new Map(
    documents
      .list<Omit<SvrSample, 'id'>>(SAMPLES, { where: [['sampleDate', 'in', days]] })
      .map(({ id, data }) => [lotKey(data), { ...data, id }]),
  )
  const { standard, specOf, statusOfLot } = judgeLots(readerFor(documents), new Set(samples.keys()))
  // Set before the first PDF is drawn: fonts are read from the web app's public folder on disk.
  fontSource.read = (address) => readFile(resolve(import.meta.dirname, `../../../web/public${address}`))
  const year = today().slice(0, 4)
  const published = reports.filter(({ sampleDate }) => days.includes(sampleDate))
  for (const [at, waits] of published.entries()) {
    const { id, factory, sampleDate, lotsSnapshot } = waits
    // A lot of the snapshot whose sample or results cannot be found is left out of the PDF.
    const lots = lotsSnapshot.flatMap((item) => {
      const key = reportedKey(waits, item)
      const [own, { lot, status }] = [samples.get(key), statusOfLot(key)]
      return own && lot ? [{ sample: own, lot, status }] : []
    })
    // Each report is approved a minute after the one before it in the list, at 08:10, 08:11 and so
    // on. The minutes stay valid for up to fifty reports.
    const now = timeAfter(sampleDate, `08:${10 + at}`)
    const actorName = accounts.admin!.hoTen!
    const { pdf, signAnchors } = await drawSummary({
      lots: lots.map((one) => inWords(reportLotOf(one.sample, one.lot), one.status)),
      specOf,
      standard,
      dateFrom: sampleDate,
      dateTo: sampleDate,
      factoryLabel: placeName(factory) || 'TOÀN CÔNG TY',
      approved: { by: actorName, at: now },
    })
    // The PDF is stored under the name that `finalPdfUrl` is then built from, so the link and the
    // file belong together.
    const file = reportFile(id, 'final')
    await files.put(file, new Uint8Array(pdf.output('arraybuffer')), 'application/pdf')
    const step = { actor: 'admin', actorName, timestamp: now }
    // Certificate numbers follow the order of the list, KN-2025-0001 first. The approval is added
    // after the history that was dated above, so the steps stay in order of time.
    const changes = {
      status: 'PUBLISHED' as const,
      certNumber: `KN-${year}-${String(at + 1).padStart(4, '0')}`,
      publishedAt: now,
      signAnchors,
      finalPdfUrl: files.url(file)!,
      history: [...waits.history, { ...step, action: 'auto_approve', note: 'Duyệt và công bố báo cáo ngày' }],
    }
    Object.assign(records[`${QUALITY_REPORTS}/${id}`]!, changes)
  }
  // Equals the last certificate number given out above; the two must change together, or a later
  // report could repeat a number.
  records[`${REPORT_NUMBERS}/${year}`] = { last: published.length }
  return records
}
