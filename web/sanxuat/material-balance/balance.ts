// What went into the tanks of a factory beside what came out of them, for some days: from the days that the server keeps, or
// reckoned here when one of them is missing.
import { redraw } from '#components/screens'
import { BALANCE_DAYS, BALANCE_FORM, type BalanceDay, balanceDayId, MOST_BALANCE_DAYS } from '#records/balance-days'
import { BLENDING, type Tank } from '#records/blending'
import { BALE_TYPES } from '#records/packaging'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { HIGHEST_LOSS } from '#records/shift-schedules'
import { usualBaleType } from '#sanxuat/bales/core/bales'
import {
  forgetCompartmentBalances,
  balanceByCompartment,
  loadCompartmentBalances,
} from '#sanxuat/compartments/compartment-balance'
import { loadSources } from '#sanxuat/batches/material-sources'
import { highestLoss } from '#sanxuat/loss'
import { catalogs, loadLots, loadTypes, sourceOf } from '#sanxuat/lots/lot-book'
import { answered, collection, db, documentId, getDocs, query, where } from '#utils/db'
import { daysBetween, daysFrom, instantOf, isDay, today } from '#utils/dates'
import { callFunction } from '#utils/server/functions'
import { modules, publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { sum } from '#utils/numbers'
import { readMany } from '#utils/lists/whole-collection'
import { type CompartmentBalanceRow, compartmentRows } from './core/compartment-rows'
import {
  balanceOfDays,
  type BalanceFound,
  baleWeights,
  batchSpans,
  type MergedRow,
  mergeDays,
  tankCodeOf,
} from './core/tank-balance'
import { worksCoagulum } from '#sanxuat/page'

export interface BalanceReport {
  factory: string
  date: string
  dateTo: string
  /** By tank, or by compartment where coagulum is worked. */
  rows: MergedRow[]
  /**
   * Empty for a factory that is reckoned by tank, just as the rows are empty for one that works
   * coagulum.
   */
  compartments: CompartmentBalanceRow[]
  nXe: number
  /** How much may be lost, percent. */
  limit: number
  /** The oldest stored day is of this moment; undefined for one that was reckoned here. */
  at?: Date
  left?: Pick<BalanceFound, 'others' | 'compartments'>
}

/**
 * Shared by the loader and the tab, which both change its fields in place. An empty "to" means a
 * single day, the one in "from". The report stays while another one loads, so the state has to be
 * read with it.
 */
export const balance = {
  from: '',
  to: '',
  report: undefined as BalanceReport | undefined,
  state: 'quiet' as 'quiet' | 'loading' | 'refreshing' | 'failed',
}

/** Reports stay for a while: whoever goes back to a range sees it at once. */
const MAX_AGE_MS = 2 * 60_000
const cache = new Map<string, { report: BalanceReport; until: number }>()
// A change in any of these can touch any range, so everything goes and not just one key.
for (const news of ['tanks', 'compartments', 'countedBales'] as const) onChanged(news, () => cache.clear())
const keyOf = (factory: string, from: string, to: string) => `${factory}|${from}|${to}`

const here = () => modules.currentFactory ?? ''
const lastDay = () => balance.to || balance.from

// ---- the days that the server keeps

/** Nothing when a day is missing: days of both kinds are never mixed. Never fails. */
export async function loadStoredBalance(factory: string, from: string, to: string) {
  // Null tells the caller to reckon for itself, so days that are no days, a reversed range and one
  // that is too long need no error here.
  if (!isDay(from) || !isDay(to) || to < from || daysBetween(from, to) >= MOST_BALANCE_DAYS) return null
  try {
    // The ids are factory and ISO day, like "A1_2026-03-01". They sort by day within a factory, so
    // a range over the ids fetches the days without a further field.
    const ids = [from, to].map((day) => balanceDayId(factory, day))
    const range = [where(documentId(), '>=', ids[0]), where(documentId(), '<=', ids[1])]
    const { docs } = answered(await getDocs(query(collection(db, BALANCE_DAYS), ...range)))
    const found = docs
      .map((one) => {
        const stored = one.data() as BalanceDay
        // Where the field is missing, the last ten characters of the id are the day.
        return { ...stored, date: stored.date || one.id.slice(-10) }
      })
      .filter(({ cdVer = 0 }) => cdVer >= BALANCE_FORM)
    const days = daysFrom(from, to).length
    // Days of an older form were filtered out above and count as missing too. Two usable days out
    // of three therefore give null, and the whole range is reckoned on the page.
    if (found.length < days) {
      console.info(`[CanDoi] tính sẵn thiếu ${days - found.length}/${days} ngày → tính tại chỗ`)
      return null
    }
    // Days without a readable time drop out here. The earliest of the others is taken, so the
    // report does not look fresher than its oldest part.
    const times = found.flatMap(({ computedAt }) => instantOf(computedAt) ?? [])
    const at = times.length ? new Date(Math.min(...times.map(Number))) : undefined
    return { rows: mergeDays(found), nXe: sum(found.map(({ nXe }) => nXe)), meta: { at, days } }
  } catch (error) {
    console.warn('[CanDoi] đọc tính sẵn lỗi:', (error as Error).message)
    return null
  }
}

// ---- reckoned here

const inUse = ({ status, deletedAt }: { status?: string; deletedAt?: unknown }) =>
  !deletedAt && (!status || status === 'active')
/** What was pressed as a type that is not used any more weighs what it weighed. */
const weights = () => baleWeights(catalogs.baleTypes, usualBaleType(catalogs.baleTypes.filter(inUse)))

const span = ([from, to]: readonly [string | Date, string | Date]) =>
  [
    ['date', '>=', from],
    ['date', '<=', to],
  ] as const
/**
 * The id is spread last, so the document's own id wins over a field of that name in the data.
 */
const rowsOf = <Row>(found: { id: string; data: object }[]) => found.map(({ id, data }) => ({ ...data, id }) as Row)

/**
 * Reads tanks, batches and lots side by side and leaves the matching to balanceOfDays. The batches
 * may need several ranges, whose results are put into one list.
 */
async function reckon(factory: string, from: string, to: string) {
  const spans = batchSpans(from, to)
  const [tanks, batches, lots] = await Promise.all([
    readMany<Tank>(collection(db, BLENDING), span([from, to])),
    Promise.all(spans.map((days) => readMany<ProductionBatch>(collection(db, PRODUCTION_BATCHES), span(days)))),
    loadLots(),
    loadTypes(BALE_TYPES),
  ])
  // The result of loadTypes is not used directly: weights() reads the bale types from the
  // catalogs, so it must not be called before everything above has been awaited.
  const found = balanceOfDays({
    factory,
    from,
    to,
    lots,
    baleWeight: weights(),
    tanks: rowsOf<Tank>(tanks),
    batches: rowsOf<ProductionBatch>(batches.flat()),
  })
  for (const { batchNo, code, kg } of found.rescued)
    console.warn(`[CanDoi] cứu hồ đứt khóa: ${batchNo} → ${code} (${Math.round(kg)} kg)`)
  return { rows: mergeDays(found.days), nXe: sum(found.days.map(({ nXe }) => nXe)), left: found }
}

async function byCompartment(factory: string, from: string, to: string) {
  // No days in the query: a compartment filled in December may still be worked in January.
  // compartmentRows decides which ones belong to the range.
  const bins = [where('materialType', '==', 'coagulum'), where('factory', '==', factory)]
  // balanceByCompartment() below takes no arguments and relies on this load being finished.
  const [{ docs }, { cfg }] = await Promise.all([
    getDocs(query(collection(db, BLENDING), ...bins)).then(answered),
    loadCompartmentBalances(),
  ])
  const tanks = docs.map((one) => ({ ...one.data(), id: one.id }) as Tank)
  return { compartments: compartmentRows(tanks, balanceByCompartment(), { factory, from, to }), limit: cfg.haoHutMax }
}

/**
 * Chooses the source of the figures. Coagulum goes by compartment and knows no stored days, so
 * "force" changes nothing there. Otherwise stored days are preferred, and the page reckons when
 * they are incomplete or "force" is set.
 */
async function build(factory: string, from: string, to: string, force: boolean): Promise<BalanceReport> {
  const about = { factory, date: from, dateTo: to }
  // Not awaited, since only names depend on it: the table appears at once and is drawn again when
  // they arrive. If it fails, the fallback names stay.
  void loadSources().then(redraw, () => {})
  if (worksCoagulum()) {
    const found = await byCompartment(factory, from, to)
    return { ...about, rows: [], nXe: 0, ...found }
  }
  const stored = force ? null : await loadStoredBalance(factory, from, to)
  // A limit that cannot be read must not cost the whole report, so the constant stands in.
  const limit = await highestLoss().catch(() => HIGHEST_LOSS)
  if (stored) return { ...about, compartments: [], limit, rows: stored.rows, nXe: stored.nXe, at: stored.meta.at }
  return { ...about, compartments: [], limit, ...(await reckon(factory, from, to)) }
}

// ---- the report of the tab

/** With `force` nothing that is kept answers. */
export async function renderCanDoi(force = false) {
  balance.from ||= today()
  // Taken before the first await, because days and factory can change while the report is loading.
  const [factory, from, to] = [here(), balance.from, lastDay()]
  const key = keyOf(factory, from, to)
  const kept = force ? undefined : cache.get(key)
  if (kept && kept.until > Date.now()) return done(kept.report)
  balance.state = 'loading'
  redraw()
  // Tells whether this answer is still the one wanted. If the user goes from March to April while
  // March loads, March is cached under its own key but not shown, and its failure is not shown
  // either.
  const isCurrent = () => key === keyOf(here(), balance.from, lastDay())
  try {
    if (to < from) throw new Error('Ngày cuối đứng trước ngày đầu.')
    const report = await build(factory, from, to, force)
    cache.set(key, { report, until: Date.now() + MAX_AGE_MS })
    if (isCurrent()) done(report)
  } catch (error) {
    console.error('[CanDoi]', error)
    if (!isCurrent()) return
    balance.state = 'failed'
    redraw()
  }
}

function done(report: BalanceReport) {
  balance.report = report
  balance.state = 'quiet'
  redraw()
}

/** The server reckons the days anew; what it cannot do is done here. */
export async function reckonAnew() {
  const [factory, from, to] = [here(), balance.from, lastDay()]
  // Without a factory or a day the server is not asked; the page reckons by itself.
  if (!factory || !from) return renderCanDoi(true)
  balance.state = 'refreshing'
  redraw()
  try {
    await callFunction('refreshCanDoi', { factory, from, to })
  } catch (error) {
    const { code, message } = error as Error & { code?: string }
    console.warn('[CanDoi] tính lại trên máy chủ lỗi:', code ?? message)
    // Forced, so that neither the cache nor the old stored days answer after the server has
    // failed.
    return renderCanDoi(true)
  }
  // Must come before the load below, which would otherwise find the report from before the
  // reckoning. The compartment balances are forgotten for the same reason.
  cache.delete(keyOf(factory, from, to))
  forgetCompartmentBalances()
  await renderCanDoi()
}

// ---- names

const older: Record<string, string> = { company: 'Công ty', purchase: 'Thu mua', toll: 'Gia công' }
/**
 * A known source shows its name, or its id when the name is empty. Next come the older ids, so
 * "toll" reads "Gia công"; any other id stands for itself, and an empty one becomes a dash.
 */
export function balanceSourceName(id: string): string {
  const source = sourceOf(id)
  return source ? source.name || source.id : (older[id] ?? (id || '—'))
}

publish({
  renderCanDoi,
  _cdLoadPrecomputed: loadStoredBalance,
  _cdForceRefresh: reckonAnew,
  _cdSrcName: balanceSourceName,
  // Builds the weights at each call, so types that were loaded later are respected.
  _cdBaleW: (type?: string) => weights()(type),
  _cdTankCodeFromBatchNo: tankCodeOf,
})
