// Daily reports that the system draws up by itself: for each production day and block of factories, the lots that have all
// their results and no report yet. Nothing is read here.
import { factories, factoriesOf } from '#records/factories'
import type { SvrSample } from '#records/laboratory-samples'
import type { QualityReport, ReportedLot } from '#records/quality-reports'
import type { SvrLot } from '#chatluong/verdicts/core/evaluate'
import type { LotKey } from '#chatluong/terms/core/lot-identity'
import { lotKey } from '#chatluong/terms/core/lot-identity'
import type { LotStatus } from '#chatluong/verdicts/core/lot-status'
import { daysBetween } from '#utils/dates'
import { groupsBy } from '#utils/lists/groups'
import { isOfReport, reportedKey, reportedLot } from './report-lots-rules'

type Block = NonNullable<QualityReport['khoi']>
/** What the report's PDF names: the site with both of its factories. */
export const blockFactories: Record<Block, string> = { VA: 'NMVALT', MO: 'NMMO', CTY: '' }

const blockOf = (factory: string | undefined): Block => {
  const [one] = factoriesOf(factory)
  return one ? (factories[one].area === 'A01' ? 'VA' : 'MO') : 'CTY'
}

/** After so many days nobody goes on with a draft: its lots come into the daily report. */
const DRAFTED_FOR = 7
function isLeftLying({ status, history = [], createdAt = '' }: Partial<QualityReport>, now: string) {
  const days = daysBetween(history.at(-1)?.timestamp ?? createdAt, now)
  return (status === 'DRAFT' || status === 'REJECTED') && !(Math.abs(days) <= DRAFTED_FOR)
}

/**
 * Lots that people have taken into a report, or out of one, are theirs until its amendment takes its place: one that was not
 * complete by then would never be reported. Withdrawn and moved to another day, a lot stands in no amendment, and its number may
 * be another's. `now`: ISO time.
 */
export function openLots(
  samples: readonly SvrSample[],
  reports: readonly QualityReport[],
  { from, now }: { from: string; now: string },
) {
  const standing = reports.filter((report) => report.status !== 'SUPERSEDED' && !isLeftLying(report, now))
  const { groups: taken, add } = groupsBy<{ report: QualityReport; lot: ReportedLot }>(({ report, lot }) =>
    reportedKey(report, lot),
  )
  for (const report of standing) for (const lot of report.lotsSnapshot ?? []) add({ report, lot })
  const isTaken = (key: LotKey, sample: SvrSample) =>
    !!taken.get(key)?.some(({ report, lot }) => !lot.withdrawn || isOfReport(report, sample))
  const own = new Map<LotKey, SvrSample>()
  for (const sample of samples) {
    const { sampleDate = '', batchPKN, deletedAt } = sample
    const key = lotKey(sample)
    if (batchPKN && !deletedAt && sampleDate >= from && !isTaken(key, sample) && !own.has(key)) own.set(key, sample)
  }
  return own
}

interface Judged {
  lot: SvrLot | undefined
  status: LotStatus
}

/** New reports, oldest day first. A later one of the same day and block is a supplement. */
export function dailyReports(
  open: ReadonlyMap<LotKey, SvrSample>,
  reports: readonly QualityReport[],
  judge: (key: LotKey) => Judged,
  { standard, now }: { standard: string; now: string },
): Omit<QualityReport, 'id'>[] {
  const groups = new Map<string, QualityReport['lotsSnapshot']>()
  for (const [key, sample] of open) {
    const { lot, status } = judge(key)
    if (status === 'pending') continue
    const group = `${sample.sampleDate}|${blockOf(sample.factory)}`
    groups.set(group, [...(groups.get(group) ?? []), { ...reportedLot(sample, lot), ketLuan: status }])
  }
  return [...groups]
    .sort(([one], [other]) => (one < other ? -1 : 1))
    .map(([group, lots]) => {
      const [sampleDate, block] = group.split('|') as [string, Block]
      const earlier = reports.filter((one) => one.auto && one.sampleDate === sampleDate && one.khoi === block)
      const lan = earlier.length ? Math.max(...earlier.map((one) => one.lan ?? 0)) + 1 : 0
      const note = `Hệ thống tự lập từ ${lots.length} lô đủ kết quả`
      return {
        type: 'SVR',
        auto: true,
        khoi: block,
        ...(lan && { lan }),
        factory: blockFactories[block],
        materialSource: '',
        sampleDate,
        standard,
        status: 'PENDING_APPROVAL',
        createdBy: null,
        createdByName: 'Hệ thống',
        createdAt: now,
        lotsSnapshot: lots.sort((one, other) => Number(one.pkn) - Number(other.pkn)),
        signAnchors: [],
        certNumber: '',
        history: [{ action: 'created', actor: null, actorName: 'Hệ thống', timestamp: now, note }],
        draftPdfUrl: '',
        signedPdfUrl: '',
        finalPdfUrl: '',
      }
    })
}
