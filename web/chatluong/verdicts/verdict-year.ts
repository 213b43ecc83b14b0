// The verdicts of all lots as the page knows them: the figure cards follow them, and other pages read which lots wait.
import { LAB_STATS } from '#records/laboratory-plan'
import type { SvrSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import { hasResults, type SvrLot } from '#chatluong/verdicts/core/evaluate'
import { type LotKey, lotKey, productionYear } from '#chatluong/terms/core/lot-identity'
import { type LastWrite, pendingLots, waitForWrite } from '#chatluong/verdicts/core/pending-lots'
import { INDICATOR_KEYS, quantityOf } from '#chatluong/terms/core/indicators'
import { loadPublishedLots } from '#chatluong/reports/report-locks'
import { areSettingsMissed } from '#chatluong/frame/setting'
import { settingsLoaded } from '#chatluong/settings-loaded'
import { labLots, sampleList, samples } from '#chatluong/samples/samples'
import { ruleList } from '#chatluong/sampling/sampling-quantities'
import { indexSheets, sheetLists } from '#chatluong/sheets/sheets'
import { me } from '#utils/me'
import { testedLots } from './tested-lots'
import { lotStatus, failedChecks } from './verdict'
import type { LotResults } from '#chatluong/samples/core/sample-book'
import { auth } from '#utils/server/backend'
import { today } from '#utils/dates'
import { db, doc, serverTimestamp, setDoc } from '#utils/db'
import { whenIdle } from '#utils/page/idle'
import { publish } from '#utils/modules'
import { changed, onChanged } from '#utils/news'
import { mapInSlices } from '#utils/page/slices'

let planned: ReturnType<typeof setTimeout> | undefined
const tested = new Map<LotKey, SvrLot>()
const verdicts = new Map<LotKey, string>()
/** Lots whose verdict may be another; undefined: any. */
let touched: Set<LotKey> | undefined
let reckoned = false
/** The verdicts of all lots by their keys, once they have been reckoned. */
export const lotVerdicts = (): LotResults | undefined => (reckoned ? verdicts : undefined)
/** Rises with every change: a run that began before it ends. */
let turn = 0

/** Samples or quantities have changed, or only these sheets. Several calls at once are one. */
export function updateSVRStats(sheets?: readonly TestSheet[]) {
  turn++
  if (!sheets) touched = undefined
  for (const { testDate, rows = [] } of sheets ?? [])
    for (const { lot } of rows) touched?.add(labLots().keyOfRow(testDate, lot))
  planned ??= setTimeout(() => {
    planned = undefined
    reckon().catch((error: unknown) => console.error('[thống kê SVR]', error))
  }, 50)
}

/** What the verdict of a lot takes from the book, by lot, as it was judged last. */
let grounds = new Map<LotKey, string>()
/** The lots whose samples are others now: entered, corrected, hidden or back. */
async function touchBySamples() {
  const now = new Map<LotKey, string>()
  await mapInSlices([...samples], (sample) => {
    const { deletedAt, factory, grade, materialSource, sampleDate, prepDate, batchNM } = sample
    const own = [!deletedAt, factory, grade, materialSource, sampleDate, prepDate, batchNM]
    for (const flag of INDICATOR_KEYS) own.push(sample[flag] && String(sample[quantityOf(flag)]))
    const key = lotKey(sample)
    now.set(key, `${now.get(key) ?? ''}${own.join('|')}\n`)
  })
  const before = grounds
  grounds = now
  if (!touched) return // all of them are judged anyway
  for (const [key, own] of now) if (before.get(key) !== own) touched.add(key)
  for (const key of before.keys()) if (!now.has(key)) touched.add(key)
}

onChanged('samples', () => updateSVRStats([]))
for (const topic of ['samplesRead', 'sheetsRead'] as const)
  onChanged(topic, (kind) => kind === 'SVR' && updateSVRStats())
onChanged('sheets', ({ kind, written }) => kind === 'SVR' && written && updateSVRStats(written))
onChanged('standards', () => updateSVRStats())

/** So many lots at once: people go on typing in between. */
const BATCH_SIZE = 40

/** The open tab comes first: what it reads brings a call of its own. Longer than this nobody waits for a slow network, ms. */
const TIMEOUT_MS = 3000
let late: ReturnType<typeof setTimeout> | undefined
const isReading = ({ fresh, problem }: typeof sampleList | typeof sheetLists.SVR) => !fresh && !problem

async function reckon() {
  if (!samples.length) return
  if (isReading(sampleList) || (sheetLists.SVR.rows.length && isReading(sheetLists.SVR))) {
    late ??= setTimeout(() => reckonNow().catch(console.error), TIMEOUT_MS)
    return
  }
  await reckonNow()
}

async function reckonNow() {
  if (!sheetLists.SVR.rows.length) return changed('verdicts')
  const own = turn
  await settingsLoaded()
  await loadPublishedLots().catch(() => {}) // without a network by what the page knows
  await touchBySamples()
  const all = touched ? [] : samples.filter(({ deletedAt }) => !deletedAt)
  const keys = [...(touched ?? new Set(await mapInSlices(all, lotKey)))]
  if (keys.length) await whenIdle(1000)
  if (keys.length > BATCH_SIZE) await indexSheets()
  for (let at = 0; at < keys.length; at += BATCH_SIZE) {
    if (at) await whenIdle(50)
    if (own !== turn) return
    const chunk = keys.slice(at, at + BATCH_SIZE)
    const results = testedLots(new Set(chunk))
    for (const key of chunk) {
      const lot = results.get(key)
      if (lot && hasResults(lot)) {
        tested.set(key, lot)
        verdicts.set(key, lotStatus(lot))
      } else {
        tested.delete(key)
        verdicts.delete(key)
      }
    }
  }
  touched = new Set()
  reckoned = true
  publish({ _svrLotResults: verdicts })
  changed('verdicts')
  // A device's old copy tells nobody anything.
  if (areSettingsMissed() || ![sampleList, sheetLists.SVR, ruleList].every(({ fresh }) => fresh)) return
  const year = today().slice(0, 4)
  const living = samples.filter((one) => !one.deletedAt && !one.archived && productionYear(one) === year)
  publishPendingLots(living, verdicts, tested)
}

// ---- what other pages read

let last: LastWrite = { signature: '', at: -Infinity }
let writing: ReturnType<typeof setTimeout> | undefined

/** At most once in two minutes, with the latest figures. */
function publishPendingLots(
  own: readonly SvrSample[],
  verdicts: ReadonlyMap<LotKey, string>,
  tested: ReadonlyMap<LotKey, SvrLot>,
) {
  if (!auth.currentUser || !me.writes) return
  const { digest, signature } = pendingLots(own, verdicts, (key) => {
    const lot = tested.get(key)
    return lot ? failedChecks(lot).map(({ name, display, limit }) => `${name} = ${display} (giới hạn ${limit})`) : []
  })
  const wait = waitForWrite(last, signature, Date.now())
  if (wait === undefined) return
  clearTimeout(writing)
  writing = setTimeout(() => {
    last = { signature, at: Date.now() }
    const by = auth.currentUser?.uid ?? ''
    setDoc
      .unasked(doc(db, LAB_STATS, 'pendingLots'), { ...digest, by, computedAt: serverTimestamp() })
      .catch((error: unknown) => console.warn('[pendingLots] ghi lỗi:', error))
  }, wait)
}

publish({ updateSVRStats, _publishPendingLots: publishPendingLots })
declare module '#utils/news' {
  interface News {
    /** Lots have been judged anew. */
    verdicts: void
  }
}
