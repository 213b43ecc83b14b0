// Rules of blending tanks and compartments: what identifies a truck, what a compartment holds, how things are called.
import type { Allocation, BlendingTank, Fill, Tank, VehicleRef } from '#records/blending'
import { factories, type FactoryCode } from '#records/factories'
import { normCode } from '#utils/text'
import { round } from '#utils/numbers'

/** A truck's latex may lie in tanks of so many days around it. */
export const DAYS_AROUND = 3

/** A truck by vehicle text, day and trip: new imports give its record another id. */
export const vehicleKey = (vehicle: unknown, day: unknown, trip?: unknown) =>
  `${normCode(vehicle)}|${String(day ?? '').slice(0, 10)}|${Number(trip) || 1}`

/** Former records write the plate under `soXe`. */
export const plateOfTruck = ({ vehicleNo, soXe }: Pick<VehicleRef, 'vehicleNo' | 'soXe'>) => vehicleNo || soXe || ''
export const keyOfRef = (ref: VehicleRef) => vehicleKey(plateOfTruck(ref), ref.ngay, ref.tripNo)
export const keyOfAllocation = ({ soXe, ngay, tripNo }: Pick<Allocation, 'soXe' | 'ngay' | 'tripNo'>) =>
  vehicleKey(soXe, ngay, tripNo)

export const isCompartment = ({ materialType }: Pick<BlendingTank, 'materialType'>) => materialType === 'coagulum'
/** Records without a factory belong to the one that is looked at. */
export const ofFactory = ({ factory }: Pick<BlendingTank, 'factory'>, wanted: string) =>
  !factory || !wanted || factory === wanted

/** Does it say from which gardens its rubber came? */
export const isTraced = ({ noTrace, plotCodes }: Pick<BlendingTank, 'noTrace' | 'plotCodes'>) =>
  !noTrace && !!plotCodes?.length

const areaOfFactory = (factory: unknown) => factories[String(factory) as FactoryCode]?.area ?? ''
/** Where the latex was received; an allocation that does not say it has the area of its tank's factory. */
export const areaOf = (site: unknown, factory?: unknown) => {
  const area = String(site ?? '')
    .trim()
    .toUpperCase()
  return areaOfFactory(area) || (area === 'ALL' ? '' : area) || areaOfFactory(factory)
}
/** Trucks of different areas are never the same, whatever their plates say. */
export const areaConflict = (one: string, other: string) => !!one && !!other && one !== other

export const drcOf = (fresh: number, dry: number, decimals = 1) => (fresh ? round((dry / fresh) * 100, decimals) : 0)

const number = (value: unknown) => Number(value) || 0
export const union = (lists: Iterable<readonly string[] | undefined>) => [
  ...new Set([...lists].flatMap((list) => list ?? []).filter(Boolean)),
]

/** What a compartment holds by its intakes. */
export function compartmentTotals(fills: readonly Fill[] = []) {
  const trucks = new Map<string, VehicleRef>()
  for (const ref of fills.flatMap(({ vehicleRefs }) => vehicleRefs ?? []))
    if (!trucks.has(keyOfRef(ref))) trucks.set(keyOfRef(ref), ref)
  const days = fills
    .map(({ date }) => date)
    .filter(Boolean)
    .sort()
  const totalWeight = round(
    fills.reduce((sum, { freshKg }) => sum + number(freshKg), 0),
    2,
  )
  const inputDryKg = round(
    fills.reduce((sum, { dryKg }) => sum + number(dryKg), 0),
    2,
  )
  return {
    totalWeight,
    inputDryKg,
    drc: drcOf(totalWeight, inputDryKg),
    plotCodes: union(fills.map(({ plotCodes }) => plotCodes)),
    vehicleRefs: [...trucks.values()],
    startDate: days[0] ?? '',
    lastInputDate: days.at(-1) ?? '',
    subtypes: [...new Set(fills.map(({ subtype }) => subtype))],
  }
}

/** "Ngăn 28/3", "H3/2-19/07/26" */
export const tankLabel = (tank: Tank) =>
  isCompartment(tank)
    ? `Ngăn ${tank.code || `${tank.binNumber ?? '?'}/${tank.binCycle ?? 1}`}`
    : tank.code || `Hồ ${tank.tankNo ?? '?'}`

/**
 * Where each truck's material of a kind already is, by `KEY|kind` and by `RECORD|kind`, with the label of the container. A
 * truck that brought several kinds is taken kind by kind. `known`: the records at hand. Their ids tell two deliveries of one
 * seller apart, which have the same key.
 */
export function usedTrucks(
  tanks: readonly Tank[],
  open: { id: string; fills: readonly Fill[] },
  known: ReadonlySet<string> = new Set(),
) {
  const used = new Map<string, string>()
  const note = (refs: VehicleRef[] | undefined, kind: string, label: string) => {
    for (const ref of refs ?? [])
      used.set(`${known.has(ref.deliveryId ?? '') ? ref.deliveryId : keyOfRef(ref)}|${kind}`, label)
  }
  const labels = tanks.map(tankLabel)
  const seen = new Set<string>()
  const again = new Set(labels.filter((label) => seen.has(label) || !seen.add(label)))
  for (const [at, tank] of tanks.entries()) {
    if (tank.id === open.id || tank.deletedAt) continue
    // Compartments are numbered anew each year.
    const label = `${labels[at]}${tank.binYear && again.has(labels[at]!) ? ` năm ${tank.binYear}` : ''}`
    if (isCompartment(tank)) for (const { vehicleRefs, subtype } of tank.fills ?? []) note(vehicleRefs, subtype, label)
    else note(tank.vehicleRefs, 'latex', label)
  }
  for (const { vehicleRefs, subtype } of open.fills) note(vehicleRefs, subtype, 'ngăn này')
  return used
}

export const holderOf = (
  used: ReadonlyMap<string, string>,
  { id, key }: { id: string | undefined; key: string },
  kind: string,
) => used.get(`${id}|${kind}`) ?? used.get(`${key}|${kind}`)

const compartmentStatus: Record<string, string> = {
  filling: 'Đang nhập mủ',
  full: 'Ngăn đầy',
  processing: 'Đang sản xuất',
  done: 'Xong',
}
/** `feed`: at the centrifuge, where tanks are feed tanks. */
export function statusLabel(tank: BlendingTank, feed: boolean) {
  const status = tank.status ?? 'filling'
  if (status === 'full' && !isCompartment(tank)) return feed ? 'Bồn đầy' : 'Hồ đầy'
  return compartmentStatus[status] ?? ''
}
