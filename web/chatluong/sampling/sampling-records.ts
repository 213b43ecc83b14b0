// Tracking records from test results: a lot that has all its results gets its verdict into the history of its combination.
import { ask } from '#components/dialog'
import { withProgress } from '#components/page/progress'
import { showToast } from '#components/toast'
import type { InspectionMode, Tracking } from '#records/laboratory-plan'
import type { SvrSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import { isInternalGrade } from '#chatluong/terms/core/constants'
import type { SvrLot } from '#chatluong/verdicts/core/evaluate'
import { type LotKey, lotKey, lotNumber, productionYear } from '#chatluong/terms/core/lot-identity'
import { isAutomatic, type TrackedLot } from '#chatluong/sampling/core/sampling-chain'
import { productionNumber } from '#chatluong/sampling/core/quantity-rules'
import { switchingAdvice } from '#chatluong/sampling/core/switching'
import { factoryFullName } from '#chatluong/frame/organisation'
import { labLots, samples } from '#chatluong/samples/samples'
import { sheetLists } from '#chatluong/sheets/sheets'
import { testedLots } from '#chatluong/verdicts/tested-lots'
import { lotStatus } from '#chatluong/verdicts/verdict'
import { today } from '#utils/dates'
import { me } from '#utils/me'
import { modules, publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { oneAtATime } from '#utils/offline/upload-queue'
import { planLoaded } from './sampling-loaded'
import { autoUpdateReducedSampleQty } from './sampling-repair'
import {
  isLotFullyTested,
  getCurrentInspectionMode,
  getPhaseForFactoryGrade,
  loadSampTracking,
  sampTrackingData,
} from './sampling-plan'
import { storedTracking, isRecorded, trackingOf, upsertSamplingTracking } from './tracking'

/** From where a verdict comes. A lot with a warning counts against its combination only once somebody has seen the summary. */
type Origin = 'results' | 'summary'

/**
 * A finished lot's result on its way to the history: which lot it is, and what its record should
 * say. Phase, method and mode are still missing here, because store adds them at the moment of
 * writing.
 */
interface Verdict {
  /**
   * The year goes with the lot because lot numbers begin again each year.
   */
  lot: TrackedLot & { year: string }
  fields: Partial<Tracking>
}

/** Nothing for lots that wait for results, and for the laboratory's own grades. */
function verdictOf(sample: SvrSample | undefined, lot: SvrLot, origin: Origin): Verdict | undefined {
  const { factory, grade, materialSource = '', sampleDate, prepDate, batchPKN, batchNM = '' } = sample ?? {}
  // Without a factory, grade and sampling day the lot fits no combination and snapshot would have
  // no day to reckon by; store relies on sampleDate being set here.
  if (!sample || sample.deletedAt || !factory || !grade || !sampleDate || isInternalGrade(grade)) return undefined
  const status = lotStatus(lot)
  // Status B from saved sheets is held back. The same lot coming from the summary passes and is
  // recorded as NA below.
  if (status === 'pending' || (status === 'B' && origin === 'results')) return undefined
  // Whatever is not A becomes NA. An A counts towards reduced inspection only if the lot is also
  // fully tested, so an A with tests outstanding is recorded but does not qualify. An empty
  // prepDate falls back to the sampling day.
  return {
    lot: { factory, grade, materialSource, lotPKN: String(batchPKN), year: productionYear(sample) },
    fields: {
      factoryName: factoryFullName(factory),
      date: prepDate || sampleDate,
      sampleDate,
      lotNM: batchNM,
      result: status === 'A' ? 'A' : 'NA',
      qualifiesForReductionTrigger: status === 'A' && isLotFullyTested(lotKey(sample)),
      archived: false,
      ...(origin === 'results' ? { autoCreated: true } : { autoSynced: true }),
    },
  }
}

/** How the combination stands when the record is written. */
function snapshot({ factory, grade, materialSource }: TrackedLot, day: string) {
  // Phase and mode are asked for the lot's own sampling day, so a lot recorded late still gets the
  // state of that day. Phase 2 means reduced inspection with the sigma method whatever the history
  // says; other phases use the s method and take their mode from the history.
  const phase = getPhaseForFactoryGrade(factory, grade, materialSource, day)
  const mode: InspectionMode = phase === 2 ? 'reduced' : getCurrentInspectionMode(factory, grade, materialSource, day)
  return { phase, method: phase === 2 ? 'sigma' : 's', mode } as const
}

/**
 * A missing source gives an empty last part, as in "F|G|", and such lots form a combination of
 * their own.
 */
const combinationOf = ({ lot }: Verdict) => [lot.factory, lot.grade, lot.materialSource].join('|')

/** The lots of a combination one after the other: each is written by the records of those before it. */
async function store(verdicts: readonly Verdict[], done = (_count: number) => {}) {
  // The stored records of all lots are looked up once, before the first write, and handed to each
  // upsert.
  const precheck = await storedTracking(verdicts.map(({ lot }) => lot.lotPKN))
  const written: Verdict[] = []
  let [failed, count] = [0, 0]
  const one = async (verdict: Verdict) => {
    const { lot, fields } = verdict
    try {
      // The snapshot must be taken here, inside the loop, and not for all lots beforehand: the
      // mode can depend on the records of the lots just written.
      const whole = { ...fields, ...snapshot(lot, fields.sampleDate!) }
      const { action } = await upsertSamplingTracking(lot, whole, { precheck })
      // Any other action is neither written nor failed, so the two results need not add up to the
      // number of verdicts.
      if (action === 'created' || action === 'updated') written.push(verdict)
    } catch (error) {
      // A lot that fails is counted and the loop goes on with the next one.
      failed++
      console.warn(`Auto-create tracking error: lô ${lot.lotPKN}:`, (error as Error).message)
    }
    // Called after failures too, so that a progress display reaches its total.
    done(++count)
  }
  // Combinations run side by side, since they do not share a history; inside one, the await keeps
  // the lots in the order of the list.
  await Promise.all(
    [...new Set(verdicts.map(combinationOf))].map(async (name) => {
      for (const verdict of verdicts) if (combinationOf(verdict) === name) await one(verdict)
    }),
  )
  return { written, failed }
}

/**
 * Sorts by year, then by production number, so that store meets the lots in the order of their
 * making: 2024/950 comes before 2025/3. Lots without a verdict drop out through the empty array.
 */
const verdictsOf = (origins: ReadonlyMap<LotKey, Origin>) =>
  [...testedLots(new Set(origins.keys()))]
    .sort(
      ([one], [other]) =>
        one.slice(0, 4).localeCompare(other.slice(0, 4)) ||
        productionNumber(lotNumber(one)) - productionNumber(lotNumber(other)),
    )
    .flatMap(([key, lot]) => verdictOf(labLots().get(key), lot, origins.get(key)!) ?? [])

// ---- when sheets are saved, and when the summary is drawn

const waiting = new Map<LotKey, Origin>()
let planned: ReturnType<typeof setTimeout> | undefined

async function trackWaiting() {
  // Copied and cleared before the first await, so lots that arrive while this runs are kept for
  // the next run.
  const origins = new Map(waiting)
  waiting.clear()
  if (!(await planLoaded())) return
  const { written } = await store(verdictsOf(origins).filter(({ lot, fields }) => !isRecorded(lot, fields)))
  // One entry for each combination, however many of its lots were written, so ten lots of one
  // combination cause one repair and one round of advice.
  const combinations = new Map(written.map((verdict) => [combinationOf(verdict), verdict.lot]))
  for (const { factory, grade, materialSource } of combinations.values()) {
    // Runs after the records are written, because the quantities asked of samples can follow from
    // the mode those records lead to.
    await autoUpdateReducedSampleQty(factory!, grade!, materialSource!)
    checkSwitchingRules(factory, grade, materialSource)
  }
}

/** Several sheets are often saved one after the other; nobody waits for this. */
function trackSoon(keys: Iterable<LotKey>, origin: Origin) {
  if (!me.writes) return
  // A lot already waiting from the summary keeps that origin. If a sheet saved afterwards set it
  // back to results, its status B would be held back again.
  for (const key of keys) if (waiting.get(key) !== 'summary') waiting.set(key, origin)
  // Each call starts the wait of 1.5 seconds anew, so a series of saved sheets ends in one run.
  clearTimeout(planned)
  if (waiting.size)
    planned = setTimeout(() => {
      // Runs under one name, so that two of them do not write at once. Errors end in the console,
      // as no caller waits for them.
      oneAtATime('sampling records', trackWaiting).catch((error: unknown) =>
        console.warn('Sync tracking error:', error),
      )
    }, 1500)
}

/** The lots of sheets that have just been stored. */
export const trackTestedLots = (sheets: readonly TestSheet[]) =>
  trackSoon(
    sheets.flatMap(({ testDate, rows = [] }) => rows.map(({ lot }) => labLots().keyOfRow(testDate, lot))),
    'results',
  )

onChanged('readings', trackTestedLots)

/** The lots of the summary, by their stored results: what is being typed does not count yet. */
export const syncSummaryToTracking = () =>
  trackSoon(
    (modules._summaryLots ?? []).flatMap(({ key }) => key ?? []),
    'summary',
  )

// ---- for all lots, on request

export async function migrateAutoCreateTrackingForCompletedLots() {
  if (!samples.length) return showToast('Không có samples để quét', 'info')
  if (!sheetLists.SVR.fresh) showToast('⚠️ Đang tải testsSVR...', 'info')
  if (!(await planLoaded())) return showToast('❌ Không tải được testsSVR', 'error')
  // Every lot enters with the origin results, so those with status B are passed over here too.
  // Samples with the same lot key fall together into one entry.
  const tested = new Map<LotKey, Origin>(
    samples.flatMap((one): [LotKey, Origin][] =>
      !one.deletedAt && one.batchPKN && one.factory && !isInternalGrade(one.grade) ? [[lotKey(one), 'results']] : [],
    ),
  )
  if (!tested.size) return showToast('Không có lô nào để quét', 'info')
  const verdicts = verdictsOf(tested)
  const found = verdicts.map((verdict) => ({ verdict, record: trackingOf(sampTrackingData, verdict.lot) }))
  const manual = found.filter(({ record }) => record && !isAutomatic(record)).length
  const news = found.filter(({ record }) => !record)
  const old = found.filter(({ record, verdict: { lot, fields } }) => record && !isRecorded(lot, fields))
  if (!news.length && !old.length)
    return showToast(`Không có gì để cập nhật (${tested.size} lô đã đồng bộ hoặc chưa đủ data)`, 'success')
  // Lots without a verdict are the difference: of 120 lots with 90 verdicts, 30 are shown as
  // passed over. Nothing has been written up to this question.
  const text = `• Tạo mới: ${news.length} record
• Cập nhật (auto-created cũ): ${old.length} record
• Bỏ qua (chưa đủ data / B / pending): ${tested.size - verdicts.length} lô
• Bỏ qua (manual record của user): ${manual} lô

Manual records sẽ KHÔNG bị đụng đến. Tiếp tục?`
  if (!(await ask({ title: 'Auto-tạo tracking cho lô đã đủ data testsSVR:', text, yes: 'Tiếp tục' }))) return
  const all = [...news, ...old].map(({ verdict }) => verdict)
  const { written, failed } = await withProgress('Đang ghi theo dõi lấy mẫu…', ({ say }) =>
    store(all, (count) => say('Đang ghi theo dõi lấy mẫu…', count, all.length)),
  )
  showToast(
    `✔ Hoàn tất: ${written.length} record xử lý${failed ? `, ${failed} lỗi` : ''}`,
    failed ? 'warning' : 'success',
  )
  await loadSampTracking()
}

// ---- advice

function checkSwitchingRules(factory = '', grade = '', source = '') {
  // Days are compared as text, which works for year-month-day: with today 2025-06-10 the limit is
  // 2025-01-01, and a record of 2024-12-30 or one without a date is left out.
  const since = `${today().slice(0, 4)}-01-01`
  const records = sampTrackingData.filter(
    (one) =>
      one.factory === factory &&
      one.grade === grade &&
      (one.materialSource ?? '') === source &&
      (one.date ?? '') >= since,
  )
  // The advice is only shown; nothing is switched here.
  for (const advice of switchingAdvice(getCurrentInspectionMode(factory, grade, source), records)) showToast(...advice)
}

publish({
  _autoCreateTrackingFromTestResults: trackTestedLots,
  syncSummaryToTracking,
  migrateAutoCreateTrackingForCompletedLots,
  checkSwitchingRules,
})
