// Quality reports: daily ones are drawn up at night. The lots of published ones are kept by their numbers, by which test
// sheets are locked, and buyers see their results.
import { newId } from '#backend/documents/admin'
import { judgeLots } from '#backend/chatluong/rules/lot-verdicts'
import { readerFor } from '#backend/rules/reader'
import type { Backend } from '#backend/services'
import { lotIdOf } from '#backend/eudr/trace/journey'
import {
  isPublished,
  LOT_RESULTS,
  type LotResult,
  PUBLISHED_LOTS,
  type PublishedLots,
  QUALITY_REPORTS,
  type QualityReport,
} from '#records/quality-reports'
import { isOfLot, lotResult } from '#chatluong/reports/core/public-results'
import { isOtherLot, reportedKey } from '#chatluong/reports/core/report-lots-rules'
import type { LotKey } from '#chatluong/terms/core/lot-identity'
import { draftReports } from './daily-reports'
import { daily, onWrite } from '#backend/jobs/index'

type Documents = Backend['documents']

// ---- which lots are published

/** An approved report is about to be published: its lots keep the results that were signed. */
const lotsOf = (report: QualityReport | null, id: string) => {
  const one = report && { ...report, id }
  return one && (isPublished(one) || one.status === 'APPROVED')
    ? new Set((one.lotsSnapshot ?? []).filter(({ withdrawn }) => !withdrawn).map((lot) => reportedKey(one, lot)))
    : new Set<string>()
}

let reportsWritten = 0
onWrite(QUALITY_REPORTS, ({ backend: { documents }, id, before, after }) => {
  reportsWritten++
  const [was, now] = [lotsOf(before, id), lotsOf(after, id)]
  const changed = [...was, ...now].filter((key) => was.has(key) !== now.has(key))
  for (const year of new Set(changed.map((key) => key.slice(0, 4)))) {
    const path = `${PUBLISHED_LOTS}/${year}`
    const lots = { ...documents.get<PublishedLots>(path)?.lots }
    for (const key of changed.filter((one) => one.startsWith(`${year}/`))) {
      const number = key.slice(year.length + 1)
      const { [id]: _own, ...others } = lots[number] ?? {}
      if (now.has(key)) lots[number] = { ...others, [id]: String(after!.sampleDate || after!.fromDate) }
      else if (Object.keys(others).length) lots[number] = others
      else delete lots[number]
    }
    documents.set(path, { lots } satisfies PublishedLots)
  }
  showResults(documents, id, before, after)
})

// ---- what buyers see of them

type Told = Pick<LotResult, 'status' | 'statusText' | 'indicators'>
/** What each report has told buyers of its lots. Only the server reads it. */
const TOLD = 'qualityToldResults'

/**
 * Stores the results of a published report's lots as the test sheets have them, which are closed by then; answers how many.
 * A verdict that buyers have seen stays, whatever the limits are now: another one needs another report. Of one that is only
 * approved, its verdicts are kept until it is published: they stand in the signed file.
 */
export function publishResults(documents: Documents, report: QualityReport, only?: ReadonlySet<LotKey>): number {
  const named = new Map(
    report.lotsSnapshot.flatMap((lot) => (lot.withdrawn ? [] : [[reportedKey(report, lot), lot] as const])),
  )
  const keys = new Set([...named.keys()].filter((key) => !only || only.has(key)))
  const { sampleOf, statusOfLot, judge } = judgeLots(readerFor(documents), keys, report.standard)
  const now = new Date().toISOString()
  const told = { ...documents.get<{ lots: Record<LotKey, Told> }>(`${TOLD}/${report.id}`)?.lots }
  const writes = [...keys].flatMap((key) => {
    const sample = sampleOf(key)
    const { lot, status } = statusOfLot(key)
    if (!sample || !lot || isOtherLot(named.get(key)!, sample)) return []
    const [id, result] = lotResult({ report, sample, lot, status, verdict: judge(lot, lot.grade), now })
    const path = `${LOT_RESULTS}/${id}`
    const shown = documents.get<LotResult>(path)
    if (shown && shown.reportId !== report.id && shown.publishedAt > result.publishedAt) return []
    const { status: own, statusText, indicators } = shown?.reportId === report.id ? shown : result
    told[key] ??= { status: own, statusText, indicators }
    // Published once more it is still about the same lot, whatever numbers were given since.
    const lotId = (shown?.pkn === result.pkn && shown.lotId) || lotIdOf(documents, sample)
    return [{ set: path, data: { ...result, ...told[key], lotId }, merge: true }]
  })
  const results = isPublished(report) ? writes : []
  if (writes.length) documents.commit([...results, { set: `${TOLD}/${report.id}`, data: { lots: told } }])
  return writes.length
}

function showResults(documents: Documents, id: string, before: QualityReport | null, after: QualityReport | null) {
  const asReport = (report: QualityReport | null) => (report && isPublished(report) ? { ...report, id } : undefined)
  const [old, report] = [asReport(before), asReport(after)]
  const [wasApproved, isApproved] = [before, after].map((one) => one?.status === 'APPROVED')
  if (isApproved && !wasApproved) publishResults(documents, { ...after!, id })
  if (wasApproved && !isApproved && !report) documents.delete(`${TOLD}/${id}`) // sent back: it is drawn up anew
  if (!old && !report) return
  const [was, now] = [old, report].map((one) => (one ? lotsOf(one, id) : new Set<LotKey>()))
  const gone = [...was!].filter((key) => !now!.has(key))
  if (gone.length) {
    const shown = documents.list<LotResult>(LOT_RESULTS, { where: [['reportId', '==', id]] })
    const own = shown.filter(({ data }) => gone.some((key) => isOfLot(data, key)))
    documents.commit(own.map(({ path }) => ({ delete: path })))
  }
  const added = new Set([...now!].filter((key) => !was!.has(key)))
  if (report && added.size) publishResults(documents, report, added)
}

// ---- daily reports

/** Answers how many reports were drawn up. Once more at the same moment: none. */
export async function drawUpReports(backend: Pick<Backend, 'documents' | 'threads'>): Promise<number> {
  let drafts: Awaited<ReturnType<typeof draftReports>>
  let seen: number
  do {
    seen = reportsWritten
    drafts = await draftReports(backend, new Date().toISOString())
  } while (seen !== reportsWritten) // somebody may have taken the same lots into a report meanwhile
  backend.documents.commit(drafts.map((data) => ({ set: `${QUALITY_REPORTS}/${newId()}`, data })))
  return drafts.length
}

daily('quality reports', '04:30', drawUpReports)
