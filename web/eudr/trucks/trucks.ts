// The trucks that reached the factories, by day, and the garden lots that their latex came from.
import { openDialog } from '#components/dialog'
import { goToTab } from '#components/page/frame'
import { redraw, typed } from '#components/screens'
import { type Handover, HANDOVERS } from '#records/handovers'
import type { Unit } from '#records/units'
import { type Weighing, WEIGHINGS } from '#records/weighings'
import { readWeighingsFor } from '#sanluong/handovers/weighed'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { addDays, showDay, today } from '#utils/dates'
import { db } from '#utils/db'
import { type StoredDocument, FirestoreService } from '#utils/documents/firestore-service'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { html } from 'lit-html'
import { button } from '#components/button'
import { lotsOfWeighings } from './core/truck-lots'
import {
  codeOfHandover,
  type DayRecords,
  fitsFactory,
  hasGardens,
  tappedOn,
  type TeamCatalog,
  teamCatalog,
  type Truck,
  truckList,
  type TruckList,
} from './core/truck-days'
import { EudrFactories, factoryNow } from '#eudr/factories'
import { weighRecords } from './weigh-records'
import type {} from '#eudr/page'

export type { Truck }

/** Days that are read when nobody named one. */
const RECENT_DAYS = 60
const SLOW_MS = 800

interface Day extends TruckList {
  records: DayRecords
  teams: TeamCatalog
}
const days = new Map<string, Day>()
const reading = new Map<string, Promise<void>>()
/** The day that somebody works on: reading again reads this one. */
let focus = ''
let recent = false

// ---- the catalog of teams

let catalog: Promise<TeamCatalog> | undefined
/** A failed read is tried again by the next caller. */
const teams = () =>
  (catalog ??= CatalogCache.list<Unit>(db, 'cansanluong_doi').then(teamCatalog, (error: unknown) => {
    catalog = undefined
    throw error
  }))

// ---- reading

/** Without an end: all that came since. */
const between = (field: string, from: string, to: string): [string, string, string][] => [
  [field, '>=', from],
  ...(to ? [[field, '<=', to] as [string, string, string]] : []),
]
async function handoversOf(from: string, to: string): Promise<StoredDocument[]> {
  try {
    return await FirestoreService.getDocs(HANDOVERS, { where: between('ngay', from, to) })
  } catch (error) {
    console.warn('[SLXe] phiếu giao:', (error as Error).message)
    const newest = await FirestoreService.getDocs(HANDOVERS, { orderBy: 'ngay', limit: 3000 })
    return newest.filter(({ ngay }) => ngay >= from && (!to || ngay <= to))
  }
}

function keep(day: string, records: DayRecords, known: TeamCatalog) {
  days.set(day, { records, teams: known, ...truckList(records, known) })
}

/** Callers who want the same at the same time share a read. */
function once(key: string, read: () => Promise<void>) {
  const running = reading.get(key) ?? read().finally(() => reading.delete(key))
  reading.set(key, running)
  return running
}

/** With the day before, of which the first trucks after midnight are. */
async function readDays(from: string, to = '') {
  const before = addDays(from, -1)
  const [known, harvest, handovers] = await Promise.all([
    teams(),
    weighRecords((field) => between(field, before, to)),
    handoversOf(before, to),
  ])
  const weighings = await readWeighingsFor(handovers as unknown as Handover[])
  const byDay = new Map<string, { harvest: StoredDocument[]; handovers: StoredDocument[]; weighings: Weighing[] }>()
  const of = (day: string) => {
    if (!byDay.has(day)) byDay.set(day, { harvest: [], handovers: [], weighings: [] })
    return byDay.get(day)!
  }
  if (to) of(to)
  for (const record of harvest) of(record.importDate).harvest.push(record)
  for (const record of handovers) of(record.ngay).handovers.push(record)
  for (const record of weighings) of(record.ngay).weighings.push(record)
  for (const [day, records] of byDay)
    if (day >= from) keep(day, { ...records, before: byDay.get(addDays(day, -1)) } as unknown as DayRecords, known)
}

const readDay = (day: string) => once(day, () => readDays(day, day))

const readRecent = () =>
  once('', async () => {
    await readDays(addDays(today(), -RECENT_DAYS))
    recent = true
  })

const dayIn = (date: string | undefined) => String(date ?? '').slice(0, 10)
const rows = () => [...days.values()].flatMap((day) => day.rows)
const hasRows = (day: string) => !!days.get(day)?.rows.length

// ---- garden lots

/** What is needed of a truck to find its lots. */
export type TruckOrigin = Partial<Pick<Truck, 'donVi' | 'ngay' | '_doiCode' | '_points' | '_isThuMua'>> & {
  _delivery?: { idbophan?: string; ngay?: string }
}

const lots = new Map<string, Promise<string[]>>()
/** Weighings and teams are corrected: whoever looks lots up anew must not get what the page found in the morning. */
export function forgetLots() {
  lots.clear()
  catalog = undefined
}

/**
 * The garden lots of a truck. Fails when the weighings cannot be read: whoever stores lots must not take that for none.
 */
export async function lotsOfTruck(truck: TruckOrigin | null | undefined): Promise<string[]> {
  if (truck && !hasGardens(truck)) return []
  const day = dayIn(truck ? tappedOn(truck) : '')
  const team = truck && day && (truck._doiCode || (truck.donVi && (await teams()).named(truck.donVi, day).code))
  if (!team) return []
  const points = truck._points ?? [truck._delivery?.idbophan ?? ''].filter(Boolean)
  const key = `${team}|${points.join('+')}|${day}`
  const known = lots.get(key)
  if (known) return known
  const found = weighingsOf(team, points, day, key).then((weighings) => lotsOfWeighings(weighings, points))
  lots.set(key, found)
  found.catch(() => lots.delete(key))
  return found
}

/** Of its points, where they are known: a truck may carry latex of several teams. */
async function weighingsOf(team: string, points: readonly string[], day: string, key: string) {
  const start = Date.now()
  const origin = points.length ? (['idbophan', 'in', points] as const) : (['idphongban', '==', team] as const)
  const where = [origin, ['ngay', '==', day]] as const
  // The device may hold some of them only, and what is found is stored as the latex's origin.
  const found = await FirestoreService.getDocs(WEIGHINGS, { where, source: 'server' })
  const took = Date.now() - start
  if (took > SLOW_MS) console.warn('[SLXe] ⏱ lô nguồn', key, `${(took / 1000).toFixed(2)}s`, found.length)
  return found as unknown as Weighing[]
}

// ---- the module

export const EudrSanLuongXe = {
  /** Reads again: the day that somebody works on, else the last weeks. */
  async load(): Promise<Truck[]> {
    await (focus ? readDay(focus) : readRecent())
    return rows()
  },

  async ensureLoaded(): Promise<Truck[]> {
    if (!recent) await readRecent()
    return rows()
  },

  /** The day's trucks; later reads read this day again. */
  async loadForDate(date: string): Promise<Truck[]> {
    const day = dayIn(date)
    if (!day) return EudrSanLuongXe.ensureLoaded()
    focus = day
    if (!hasRows(day)) await readDay(day)
    return rows()
  },

  /** Adds a day; true when it had to be read. */
  async ensureDate(date: string, again = false): Promise<boolean> {
    const day = dayIn(date)
    if (!day || (!again && hasRows(day))) return false
    await readDay(day)
    return true
  },

  /** Has the day been read, whether or not it has trucks? */
  hasDay: (date: string) => days.has(dayIn(date)),
  getItems: rows,
  getById: (id: string): Truck | undefined => {
    for (const day of days.values()) {
      const found = day.rows.find((truck) => truck.id === id)
      if (found) return found
    }
    return undefined
  },

  /** The day's trucks that the factory may take in; without a factory all. */
  forFactory(factory: string, date: string): Truck[] {
    const found = days.get(dayIn(date))?.rows ?? []
    if (!factory) return found
    const wanted = { coagulum: EudrFactories.material(factory) === 'TAP', area: EudrFactories.wexArea(factory) }
    return found.filter((truck) => fitsFactory(truck, wanted))
  },

  /** The garden lots of a truck, as far as they can be found now. */
  async getPlotCodes(truck: TruckOrigin | null | undefined): Promise<string[]> {
    try {
      return await lotsOfTruck(truck)
    } catch (error) {
      console.warn('[EUDR] weighings:', (error as Error).message)
      return []
    }
  },

  async showPlots(id: string) {
    const truck = EudrSanLuongXe.getById(id)
    if (!truck) return
    const vehicle = truck.soXe || codeOfHandover(truck)
    notify(`Đang truy xuất lô của xe ${vehicle}...`, 'info')
    const found = await lotsOfTruck(truck)
    const none = truck._noCanSL ? ' (xe chưa có phiếu cân SL).' : ' (đội không cân lô nào trong ngày này).'
    openDialog({
      title: '🌳 Truy xuất lô nguồn — bấm để xem trên bản đồ',
      leaveOutside: true,
      body: (dialog) =>
        html`<p>Xe ${vehicle} · ${truck.donVi} · ${showDay(truck.ngay)} · ${found.length} lô</p>
          ${
            found.length
              ? html`<div class="k-bar">
                  ${found.map((lot) =>
                    button(html`📍 ${lot}`, () => {
                      dialog.close()
                      void EudrSanLuongXe.gotoPlot(lot)
                    }),
                  )}
                </div>`
              : html`<p class="text-danger">⚠ Không truy được lô nào${none}</p>`
          }`,
    })
  },

  /** The lot on the map of the traceability page; other pages open that page beside them. */
  async gotoPlot(lot: string) {
    if (!modules.__isEudrApp || !(await goToTab('vuon', lot)))
      open(`/app-eudr?plot=${encodeURIComponent(lot)}`, '_blank', 'noopener')
  },

  /** The truck tab's day field was changed. */
  async onDateChange() {
    const day = dayIn(typed('slxeDate'))
    if (day) await (await import('./truck-tab')).turnTo(day)
    else redraw()
  },
  render: redraw,
}

/** What the traceability shows of a day: purchases have no garden lots and stand among what is left out. */
export function tracedTrucks(date: string, factory = factoryNow()): TruckList {
  const day = days.get(date)
  if (!day) return { rows: [], excluded: [] }
  const { rows: traced, excluded } = truckList(day.records, day.teams, false)
  const wanted = { coagulum: EudrFactories.material(factory) === 'TAP', area: EudrFactories.wexArea(factory) }
  const fits = (truck: Truck) => !factory || fitsFactory(truck, wanted)
  return { rows: traced.filter(fits), excluded: excluded.filter(fits) }
}

publish({ EudrSanLuongXe })
