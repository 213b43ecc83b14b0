// The trucks of the day in the open form of a latex tank: what others have left of each, and what this tank takes.
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import type { Tank, TankStatus } from '#records/blending'
import { WORKBOOK_DAYS } from '#records/latex-workbook'
import { HARVEST } from '#records/harvest'
import {
  centrifugeDays,
  type CentrifugeFeed,
  feedsOf,
  freeKg,
  heldElsewhere,
  type Holder,
  type TankLines,
  relink,
  sumKg,
  TOLERANCE,
  dryOf,
  totalsOf,
} from '#eudr/blending/core/allocations'
import { areaConflict, areaOf } from '#eudr/blending/core/tanks'
import { mayBeOfEvening, readTruck, tappedOn, type Truck } from '#eudr/trucks/core/truck-days'
import { EudrSanLuongXe } from '#eudr/trucks/trucks'
import { addDays, today } from '#utils/dates'
import { db, doc, getDoc } from '#utils/db'
import { FirestoreService } from '#utils/documents/firestore-service'
import type { Settled } from '#utils/documents/settled'
import { unaccented, matchesQuery } from '#utils/text'
import { readWexVehicle, vehicleKey } from '#sanluong/transport/core/wex-vehicle'
import { companySource, isPurchase, partnerOf, purchaseSource } from './tank-sources'
import { tanks } from './tank-store'
import { ensureDay } from './tank-list'

export interface TankForm {
  id: string
  loaded?: Tank
  date: string
  factory: string
  tankNo: string
  grade: string
  source: string
  status: TankStatus
  lines: TankLines
  /** Amounts as they are being typed, by truck. */
  typing: Map<string, string>
  /** A bought truck that is being typed in; undefined while its row is closed. */
  typed?: Record<'mvBienSo' | 'mvKH' | 'mvKL' | 'mvDRC', string>
  search: string
  type: '' | 'company' | 'purchase'
  from: string
  to: string
  /** The day's trucks are being read, or could not be. */
  busy: boolean
  problem: string
  /** What the weighbridge recorded that day. */
  wex: string
  /** Both kinds of trucks feed the tank. */
  mixed: boolean
  /** By what has left of it, once that is known. */
  settled?: Settled
}

/** The open form. */
export let form: TankForm | undefined
export const showForm = (next?: TankForm) => (form = next)

/** Records found again for trucks whose own is gone, by vehicle, day and area; null: none, or several. */
const lost = new Map<string, Truck | null>()
const looking = new Set<string>()
const centrifuge = new Map<string, CentrifugeFeed[]>()

const keyOfLost = (id: string) => {
  const line = form?.lines.get(id)
  return line?.soXe && line.ngay ? [line.soXe.trim(), line.ngay.slice(0, 10), areaOf('', form?.factory)].join('|') : ''
}
export const truckFoundAgain = (id: string) => lost.get(keyOfLost(id)) ?? undefined
const truckOf = (id: string) => EudrSanLuongXe.getById(id) ?? truckFoundAgain(id)
export const areTrucksRead = () => !!form && EudrSanLuongXe.hasDay(form.date)

export interface Row {
  truck: Truck
  holders: Holder[]
  free: number
  /** Taken by this tank. */
  kg: number
}

const others = () => ({
  tanks,
  except: form?.id ?? '',
  trucks: EudrSanLuongXe.getItems(),
  centrifuge: [...centrifuge.values()].flat(),
})

/** Less than a kilogram is left by rounding: nobody pours it, and all gardens of the truck's team would come along. */
const ROUNDING_KG = 1

/** All trucks of the day, whether or not something is left of them; with them those that were weighed in after midnight. */
export function allRows(): Row[] {
  if (!form) return []
  const { factory, date } = form
  const next = EudrSanLuongXe.forFactory(factory, addDays(date, 1))
  const late = next.filter((truck) => tappedOn(truck) === date || mayBeOfEvening(truck))
  const trucks = [...EudrSanLuongXe.forFactory(factory, date), ...late]
  const more = [...form.lines.keys()].flatMap((id) => {
    const truck = EudrSanLuongXe.getById(id)
    return truck && !trucks.includes(truck) ? [truck] : []
  })
  const all = [...trucks, ...more]
  const held = heldElsewhere(all, others())
  return all.map((truck) => {
    const holders = held.get(truck.id)!
    const [free, kg] = [freeKg(truck, holders), form!.lines.get(truck.id)?.kg ?? 0]
    return { truck, holders, free: free < ROUNDING_KG && !kg ? 0 : free, kg }
  })
}

export function visibleRows(rows = allRows()): Row[] {
  const { search = '', type = '' } = form ?? {}
  return rows.filter(
    ({ truck }) =>
      (!type || (type === 'purchase') === !!truck._isThuMua) &&
      matchesQuery(search, truck.soXe, truck.donVi, truck._stt),
  )
}

/** What identifies a vehicle on all its trips. */
const plateOf = (vehicle: string) => vehicleKey(readWexVehicle(vehicle).plate)

/** Other trips of a used-up truck that still have latex. */
export function otherTrips({ truck }: Row, rows: Row[]) {
  const plate = plateOf(truck.soXe)
  if (!plate || truck._isThuMua) return []
  return rows.filter(
    ({ truck: other, free, kg }) =>
      other !== truck &&
      !other._isThuMua &&
      other.ngay === truck.ngay &&
      plateOf(other.soXe) === plate &&
      unaccented(other.donVi) === unaccented(truck.donVi) &&
      !kg &&
      free > TOLERANCE,
  )
}

/** Trucks of this tank whose record is gone. */
export const trucksWithoutRecord = () =>
  areTrucksRead() ? [...form!.lines].filter(([id, { kg }]) => kg > 0 && !EudrSanLuongXe.getById(id)) : []

/** Until the trucks are there the stored figures hold. */
export function tankTotals() {
  if (!areTrucksRead() && form?.loaded?.allocations?.length) {
    const { totalWeight = 0, inputDryKg = 0, drc = 0, allocations } = form.loaded
    return { fresh: totalWeight, dry: inputDryKg, drc, nVeh: allocations.length }
  }
  return totalsOf(form?.lines ?? new Map(), truckOf)
}

/** Their dry rubber is not known yet. */
export const untestedTrucks = () =>
  areTrucksRead() ? [...(form?.lines ?? [])].filter(([id, line]) => line.kg > 0 && !dryOf(line, truckOf(id))).length : 0

/** The source follows the trucks; a mixed tank keeps what was chosen. */
export function followSource() {
  if (!form) return
  const kinds = new Set<boolean>()
  for (const [id, { kg }] of form.lines) {
    const truck = kg > 0 && EudrSanLuongXe.getById(id)
    if (truck) kinds.add(!!truck._isThuMua)
  }
  form.mixed = kinds.size > 1
  if (form.mixed || !kinds.size) return
  // A partner's latex is weighed in as purchases are.
  if (kinds.has(true)) form.source = isPurchase(form.source) || partnerOf(form.source) ? form.source : purchaseSource()
  else if (isPurchase(form.source)) form.source = companySource()
}

let reads = 0
/** Reads the day's trucks, and links lines to the records that they have now. */
export async function readTrucks(again = false) {
  const open = form
  if (!open?.date) return
  const own = ++reads // of a day that was left since, the answer may come first
  open.busy = true
  open.problem = ''
  redraw()
  try {
    ensureDay(open.date, again ? Date.now() : undefined).catch(() => {}) // for what others took; the save reads it once more
    const fed = centrifugeDays([open.date]).map(readCentrifuge)
    await EudrSanLuongXe.loadForDate(open.date)
    const after = addDays(open.date, 1)
    if (after <= today()) await EudrSanLuongXe.ensureDate(after, again)
    if (again) await EudrSanLuongXe.load()
    for (const { ngay } of open.lines.values()) await EudrSanLuongXe.ensureDate(ngay)
    await Promise.all(fed)
    if (form !== open || own !== reads) return
    open.lines = relink(open.lines, EudrSanLuongXe.getItems(), open.factory)
    followSource()
    await findLost()
  } catch (error) {
    console.warn('[Blending] trucks', error)
    if (own === reads) open.problem = reasonOf(error) || 'không rõ'
  } finally {
    if (own === reads) open.busy = false
    redraw()
  }
}

/** The centrifuge takes trucks without a tank. */
async function readCentrifuge(day: string) {
  if (centrifuge.has(day)) return
  try {
    centrifuge.set(day, feedsOf((await getDoc(doc(db, WORKBOOK_DAYS, `A2_${day}`))).data(), day))
    redraw()
  } catch (error) {
    console.warn('[Blending] ly tâm:', (error as Error).message) // the save reads it once more
  }
}

/** Looks for the record of trucks that the list does not have any more. */
async function findLost() {
  for (const [id] of trucksWithoutRecord()) {
    const key = keyOfLost(id)
    if (!key || lost.has(key) || looking.has(key)) continue
    looking.add(key)
    const [vehicle = '', day = '', area = ''] = key.split('|')
    // One that turned round to a factory of the other area is in no tank here.
    const isSame = ({ soXe, ngay, wexDvcs }: Truck) =>
      soXe === vehicle && ngay === day && !areaConflict(areaOf(wexDvcs), area)
    try {
      const here = EudrSanLuongXe.getItems().filter(isSame)
      const found = here.length
        ? here
        : (await FirestoreService.getDocs(HARVEST, { where: [['soXe', '==', vehicle]] }))
            .map((record) => readTruck(record))
            .filter(isSame)
      if (found.length > 1) console.warn('[Blending] several records', vehicle, found.length)
      lost.set(key, found.length === 1 ? found[0]! : null)
    } catch (error) {
      console.warn('[Blending] lost truck:', (error as Error).message) // asked again at the next opening
    } finally {
      looking.delete(key)
    }
  }
}

/** Kg of a truck that tanks, the open form or the centrifuge hold. */
export async function heldKg(truck: Truck) {
  await readCentrifuge(truck.ngay)
  if (!centrifuge.has(truck.ngay)) throw new Error('Chưa đọc được sổ ly tâm của ngày này.')
  await ensureDay(truck.ngay, Date.now()).catch(() => {
    throw new Error('Chưa đọc được các hồ.')
  })
  return (form?.lines.get(truck.id)?.kg ?? 0) + sumKg(heldElsewhere([truck], others()).get(truck.id))
}
