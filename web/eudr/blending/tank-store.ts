// The store of tanks and compartments: what other modules ask of it by name, and their way from status to status.
import { redraw } from '#components/screens'
import { BLENDING, type Tank, type TankStatus } from '#records/blending'
import { type Handover, HANDOVERS } from '#records/handovers'
import { FirestoreService } from '#utils/documents/firestore-service'
import { changed } from '#utils/news'
import { union } from '#eudr/blending/core/tanks'
import { EudrCompliance } from '#eudr/compliance'
import { EudrSanLuongXe, forgetLots, lotsOfTruck } from '#eudr/trucks/trucks'
import { areHeld, ensureDay, ensureStatus, ensureTanks, tankList, tanks } from './tank-list'

export { tanks }

export const tankStore = {
  load: tankList.load,
  ensureLoaded: tankList.ensureLoaded,
  getItems: () => tanks,
  getById: (id: string) => tankList.byId(id),
  loadedAt: tankList.loadedAt,
  lamMoiBatDau: tankList.refreshBegan,
  taiMayChu: tankList.refresh,
  ensureDay,
  ensureTanks,
  ensureStatus,
  areHeld,

  /** Used up: lots were made of it. */
  markDone: (ids: readonly string[]) => move('markDone', ids, 'done', (status) => status !== 'done'),
  /** No lot uses it any more. */
  reopenIfDone: (ids: readonly string[]) => move('reopenIfDone', ids, 'full', (status) => status === 'done'),
  markProcessing: (ids: readonly string[]) =>
    move('markProcessing', ids, 'processing', (status) => status === 'filling' || status === 'full'),

  /** Finds the garden lots of a tank again and stores them. Fails, and changes nothing, when weighings cannot be read. */
  async refreshBinPlots(id: string): Promise<string[] | null> {
    const tank = tankStore.getById(id)
    if (!tank) return null
    if (tank.origin === 'toll') return tank.plotCodes ?? []
    forgetLots()
    const days = new Set(
      [
        tank.date,
        ...(tank.fills ?? []).map(({ date }) => date),
        ...(tank.allocations ?? []).map(({ ngay }) => ngay),
      ].map((day) => String(day ?? '').slice(0, 10)),
    )
    for (const day of days) if (day) await EudrSanLuongXe.ensureDate(day)

    const found = new Map<string, string[]>()
    const keyOf = (truck: Origin, day: string) =>
      [truck.deliveryId, truck.doi || truck.donVi, truck.ngay || day].join('|')
    const trucks = [
      ...(tank.allocations ?? []).map((truck) => [truck, tank.date] as const),
      ...(tank.fills ?? []).flatMap(({ vehicleRefs, date }) =>
        (vehicleRefs ?? []).map((truck) => [truck, date] as const),
      ),
    ]
    for (const [truck, day] of trucks) found.set(keyOf(truck, day), await lotsOf(truck, day))

    // A truck that somebody added meanwhile keeps its lots.
    const lotsNow = (truck: Origin & { plotCodes?: string[] }, day: string, instead?: string[]) =>
      found.get(keyOf(truck, day)) ?? truck.plotCodes ?? instead
    const written = await FirestoreService.changeDoc(BLENDING, id, (stored) => {
      const now = stored as unknown as Tank
      if (now.materialType === 'coagulum') {
        const fills = (now.fills ?? []).map((fill) => {
          if (fill.origin === 'toll') return fill // its lots are those of the partner's shipments
          const lots = (fill.vehicleRefs ?? []).map((truck) => lotsNow(truck, fill.date, fill.plotCodes))
          return { ...fill, plotCodes: union(lots) }
        })
        return { fills, plotCodes: union(fills.map(({ plotCodes }) => plotCodes)) }
      }
      const allocations = (now.allocations ?? []).map((truck) => ({
        ...truck,
        plotCodes: lotsNow(truck, now.date) ?? [],
      }))
      return { allocations, plotCodes: union(allocations.map(({ plotCodes }) => plotCodes)) }
    })
    if (!written) return null
    const { allocations, fills, plotCodes } = written as unknown as Tank
    Object.assign(tank, { plotCodes, ...(fills && { fills }), ...(allocations && { allocations }) })
    return plotCodes ?? []
  },

  render: redraw,
}

interface Origin {
  deliveryId?: string
  doi?: string
  donVi?: string
  ngay?: string
  manual?: boolean
}

async function lotsOf(truck: Origin, day: string) {
  if (truck.manual) return []
  const origin = { donVi: truck.doi || truck.donVi || '', ngay: truck.ngay || day }
  const { deliveryId } = truck
  if (!deliveryId || deliveryId.startsWith('TDIEN|')) return lotsOfTruck(origin)
  const known = EudrSanLuongXe.getById(deliveryId)
  if (known) return lotsOfTruck(known)
  // Older tanks name the hand-over itself.
  const handover = (await FirestoreService.getDoc(HANDOVERS, deliveryId)) as unknown as Handover | null
  return lotsOfTruck({ ...origin, ...(handover && { _delivery: handover }) })
}

async function move(name: string, ids: readonly string[], to: TankStatus, allowed: (status: TankStatus) => boolean) {
  let moved = false
  for (const id of ids) {
    const tank = tankStore.getById(id)
    if (!tank) continue
    try {
      const stored = await FirestoreService.changeDoc(BLENDING, id, ({ status }) =>
        allowed(status ?? 'filling') ? { status: to } : null,
      )
      if (!stored) continue
      tank.status = stored.status
      moved = true
    } catch (error) {
      console.error(`[EUDR] ${name}`, error)
    }
  }
  if (moved) changed('tanks')
  redraw()
}

/** Chain of custody of garden lots by the certificates of their plots; null without plots. Fails where they cannot be read. */
export async function cocOfLots(lots: readonly string[]) {
  const { EudrPlots } = await import('#eudr/plots/plots')
  await EudrPlots.ensureLoaded()
  const certificates = lots.map((lot) => EudrPlots.findPlot(lot)?.certificate)
  return EudrCompliance.deriveCoc(certificates)
}

declare module '#utils/news' {
  interface News {
    /** A tank or compartment was written. */
    tanks: void
    /** A compartment was written: it may hold another weight. */
    compartments: void
  }
}
