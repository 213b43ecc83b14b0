// No kilogram of a truck is poured twice: not by a copy of a tank, nor by two people who fill from one truck.
import { isDeepStrictEqual } from 'node:util'
import { centrifugeDays, feedsOf, freeKg, heldElsewhere, TOLERANCE } from '#eudr/blending/core/allocations'
import { kgOfKind, SUBTYPE } from '#eudr/blending/core/fills'
import {
  AROUND,
  areaConflict,
  areaOf,
  holderOf,
  isCompartment,
  keyOfAllocation,
  keyOfRef,
  usedTrucks,
  vehicleKey,
} from '#eudr/blending/core/tanks'
import {
  hasGardens,
  isTotal,
  readTruck,
  recordsOfDay,
  teamCatalog,
  type Truck,
  truckList,
} from '#eudr/trucks/core/truck-days'
import { type Allocation, BLENDING, type BlendingTank, CENTRIFUGE_DAYS, type Fill, type Tank } from '#records/blending'
import { COL } from '#records/garden'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { addDays, daysBetween, isDay, showDay } from '#utils/dates'
import { showNumber, sum } from '#utils/numbers'
import { isDocumentId } from '#utils/text'
import { added } from '#backend/rules/added'
import { isSlip } from '#backend/sanxuat/rules/balance'
import type { Ask } from '#backend/rules/index'
import { insist, noted } from '#backend/rules/refusal'

/** As the forms offer them. */
function trucksOf({ find }: Ask, days: readonly string[]): Truck[] {
  const teams = teamCatalog(find(COL.doi, 'ten_doi', '>', '') as never)
  const on = (name: string, field: string, day: string) => find(name, field, '==', day)
  return days.flatMap((day) => truckList(recordsOfDay(day, on), teams).rows)
}
/** One that a day's list leaves out was weighed all the same; rows that add up others were not. */
function weighedTruck({ get }: Ask, trucks: readonly Truck[], id = ''): Truck | undefined {
  const record = isDocumentId(id) && !trucks.some((truck) => truck.id === id) ? get(`${HARVEST}/${id}`) : null
  const truck = record ? readTruck({ ...record, id }) : trucks.find((one) => one.id === id)
  return truck && !isTotal(truck) ? truck : undefined
}
const daysOf = (parts: readonly { ngay?: string }[]) =>
  [...new Set(parts.map(({ ngay = '' }) => ngay.slice(0, 10)))].filter((day) => isDay(day))

const kgOf = (tank: BlendingTank | null, truck: string) =>
  sum((tank?.allocations ?? []).map((one) => (one.deliveryId === truck ? Number(one.allocatedKg) || 0 : 0)))

/** All that may hold latex of these days' trucks. */
function tanksAround({ find }: Ask, days: readonly string[]) {
  const around = days.flatMap((day) => Array.from({ length: 2 * AROUND + 1 }, (_, at) => addDays(day, at - AROUND)))
  return [...new Set(around)].flatMap((day) => find(BLENDING, 'date', '==', day)) as unknown as Tank[]
}

/** Kilograms of each of a day's trucks, by its id, that this factory may take and no blending tank holds. */
export function besideTanks(ask: Ask, day: string, factory: string): ReadonlyMap<string, number> {
  const trucks = trucksOf(ask, [day]).filter(({ wexDvcs }) => !areaConflict(areaOf(wexDvcs), areaOf('', factory)))
  const held = heldElsewhere(trucks, { tanks: tanksAround(ask, [day]), except: '', trucks })
  return new Map(trucks.map((truck) => [truck.id, freeKg(truck, held.get(truck.id))]))
}

function fillsOnce(ask: Ask, was: BlendingTank | null, is: BlendingTank): boolean {
  const { allocations = [], date } = is
  const known = ({ deliveryId, ngay }: Allocation) =>
    was?.allocations?.some((one) => one.deliveryId === deliveryId && one.ngay === ngay)
  const more = allocations.filter(
    (one) => kgOf(is, one.deliveryId) > kgOf(was, one.deliveryId) + TOLERANCE || !known(one),
  )
  const moved = was && was.date !== date ? allocations : more
  // Beyond these days nobody looks for the rest of a truck.
  const far = moved.find(({ ngay }) => !isDay(ngay) || Math.abs(daysBetween(ngay, date)) > AROUND)
  insist(!far, `Xe ${far?.soXe}: không phải xe của ngày này.`)
  if (!more.length) return true
  const days = daysOf(more)
  const trucks = trucksOf(ask, days)
  const tanks = tanksAround(ask, days)
  const centrifuge = centrifugeDays(days).flatMap((day) => feedsOf(ask.after(`${CENTRIFUGE_DAYS}/A2_${day}`), day))
  const wanted = trucks.filter(({ id }) => more.some(({ deliveryId }) => deliveryId === id))
  const held = heldElsewhere(wanted, { tanks, except: ask.id, trucks, centrifuge })
  return more.every(({ deliveryId, soXe, ngay }) => {
    // By its day others find what this tank took of it.
    const truck = wanted.find((one) => one.id === deliveryId && one.ngay === ngay)
    insist(truck, `Xe ${soXe}: không có trong số cân của ngày, tải lại danh sách xe.`)
    const free = freeKg(truck!, held.get(deliveryId))
    const codes = (held.get(deliveryId) ?? []).map(({ code }) => code).join(', ')
    const where = codes && ` Phần kia ở ${codes}: ghi nhầm thì gỡ ở đó trước.`
    return insist(kgOf(is, deliveryId) <= free + TOLERANCE, `Xe ${soXe} chỉ còn ${showNumber(free)} kg.${where}`)
  })
}

type Fills = BlendingTank['fills']
const refsOf = (fills: Fills = []) =>
  fills.flatMap(({ subtype, date, vehicleRefs = [] }) =>
    vehicleRefs.flatMap((ref) => (ref.manual ? [] : [{ ...ref, ngay: ref.ngay || date, kind: subtype }])),
  )
type Ref = ReturnType<typeof refsOf>[number]
/**
 * Intakes by the tickets that their trucks have now: one that was issued anew has another id, and the truck is still there
 * where its compartment goes over to it.
 */
export function withTicketsNow({ get }: Ask, was: Fills = [], is: Fills = []): Fills {
  const truckOf = (id = '') => (isDocumentId(id) ? (get(`${HARVEST}/${id}`) as HarvestRecord | null) : null)
  const taken = new Set(refsOf(was).map(({ deliveryId }) => deliveryId))
  const fresh = refsOf(is).filter(({ deliveryId }) => deliveryId && !taken.has(deliveryId))
  return was.map((fill) => ({
    ...fill,
    vehicleRefs: fill.vehicleRefs?.map((ref) => {
      if (!ref.deliveryId || truckOf(ref.deliveryId)) return ref
      const plate = vehicleKey(ref.vehicleNo || ref.soXe, ref.ngay || fill.date)
      const at = fresh.findIndex(({ deliveryId, kind }) => {
        const truck = truckOf(deliveryId)
        return kind === fill.subtype && !!truck && vehicleKey(truck.soXe, truck.importDate) === plate
      })
      return at < 0 ? ref : { ...ref, deliveryId: fresh.splice(at, 1)[0]!.deliveryId }
    }),
  }))
}
const keyOf = (ref: Ref) => `${ref.deliveryId ?? ''} ${keyOfRef(ref)} ${ref.kind}`
/** By its record, whatever plate stands beside it; two deliveries of one seller have the same plate. */
const isSame = (one: Ref, other: Ref) =>
  one.kind === other.kind &&
  (one.deliveryId && other.deliveryId ? one.deliveryId === other.deliveryId : keyOfRef(one) === keyOfRef(other))

/** A truck's material of one kind lies in one compartment, and there in one intake. */
function takesOnce(ask: Ask, was: BlendingTank | null, is: BlendingTank): boolean {
  const [before, now] = [was, is].map((one) => refsOf(one?.fills)) as [Ref[], Ref[]]
  const refs = added(before, now, keyOf)
  const days = daysOf(refs).sort()
  // By its last day others find what it holds, intakes and trucks. Older compartments have none.
  const [last, stood] = [is, was].map((one) => one?.lastInputDate ?? '') as [string, string]
  const known = last === stood ? [...(was?.fills ?? []).map(({ date }) => date), ...before.map(({ ngay }) => ngay)] : []
  const isFound = [...(is.fills ?? []).map(({ date }) => date), ...days].every(
    (day) => day <= last || known.includes(day),
  )
  if (!noted(isFound, 'a compartment hides its intakes')) return false
  if (!refs.length) return true

  const others = ask.find(BLENDING, 'lastInputDate', '>=', days[0] ?? '') as unknown as Tank[]
  const trucks = trucksOf(ask, days)
  const used = usedTrucks(others, { id: '', fills: [] }, new Set(trucks.map(({ id }) => id)))
  const isWeighed = ({ deliveryId = '', ngay, kind }: Ref) =>
    kind in SUBTYPE && kind !== 'dongchen' && isDay(ngay) && weighedTruck(ask, trucks, deliveryId)?.ngay === ngay
  return refs.every((ref) => {
    const name = `Xe ${ref.vehicleNo || ref.soXe || ''} (${SUBTYPE[ref.kind] ?? ref.kind})`
    insist(isWeighed(ref), `${name}: không có trong số cân của ngày, tải lại danh sách xe.`)
    const again = now.filter((one) => isSame(one, ref)).length > 1
    const holder = holderOf(used, { id: ref.deliveryId, key: keyOfRef(ref) }, ref.kind) ?? (again && 'ngăn này')
    return insist(!holder, `${name} đã vào ${holder}.`)
  })
}

/** An intake bears the day of its trucks: lots declare what came before theirs. And it has no digit too many. */
function weighsItsTrucks(ask: Ask, was: BlendingTank | null, is: BlendingTank): boolean {
  const fresh = added(was?.fills, is.fills)
  const trucks = fresh.length ? trucksOf(ask, daysOf(refsOf(fresh))) : []
  return fresh.every(({ date, freshKg = 0, dryKg = 0, subtype, vehicleRefs = [] }: Partial<Fill>) => {
    const isTyped = vehicleRefs.some((ref) => ref.manual && ref.deliveryId)
    if (!noted(!isTyped, 'a weighed truck that somebody typed')) return false
    const late = vehicleRefs.find(({ manual, ngay }) => !manual && ngay && ngay !== date)
    const stood = was?.fills?.some(
      (old) => old.date === date && old.vehicleRefs?.some(({ ngay }) => ngay === late?.ngay),
    )
    insist(
      !late || stood,
      `Xe ${late?.vehicleNo || late?.soXe} vào ngăn ngày ${showDay(late?.ngay ?? '')}: đợt nhập ghi đúng ngày đó.`,
    )
    const loads = vehicleRefs.map(({ manual, deliveryId }) => {
      const truck = manual ? undefined : weighedTruck(ask, trucks, deliveryId)
      return truck && kgOfKind(truck, subtype!).fresh
    })
    return (
      insist(dryKg <= freshKg + 1, `Đợt nhập: khô ${showNumber(dryKg)} kg, tươi ${showNumber(freshKg)} kg`) &&
      insist(
        !isSlip(freshKg, loads),
        `Đợt nhập ${showNumber(freshKg)} kg, mà xe chỉ chở ${showNumber(sum(loads))} kg: thừa một chữ số?`,
      )
    )
  })
}

/** The balance of material and product goes by the totals, and so do the lots that a tank can give. */
function addsUp(was: BlendingTank | null, is: BlendingTank): boolean {
  const heldBy = (tank: BlendingTank | null) => {
    const { allocations = [], fills = [] }: Pick<BlendingTank, 'allocations'> & { fills?: Partial<Fill>[] } = tank ?? {}
    const taken = allocations.map(({ allocatedKg }) => Number(allocatedKg) || 0)
    return [
      sum([...taken, ...fills.map(({ freshKg = 0 }) => freshKg)]),
      tank?.totalWeight ?? 0,
      sum(fills.map(({ dryKg = 0 }) => dryKg)),
      tank?.inputDryKg ?? 0,
    ] as const
  }
  const [before, now] = [heldBy(was), heldBy(is)]
  if (isDeepStrictEqual(before, now)) return true
  const [kg, fresh, dried, dry] = now
  const isDry = isCompartment(is) ? Math.abs(dried - dry) <= 1 : dry <= fresh
  return noted(Math.abs(kg - fresh) <= 1 && isDry, 'the trucks of a tank weigh something else')
}

/** A tank holds trucks by `allocations`, a compartment by `fills`: in the other list nobody counts them, and they would give rubber twice. */
function holdsByItsList(was: BlendingTank | null, is: BlendingTank): boolean {
  const other = isCompartment(is) ? 'allocations' : 'fills'
  return noted(
    !is[other]?.length || isDeepStrictEqual(was?.[other], is[other]),
    `a tank with ${other} that nobody counts`,
  )
}

/** Buyers read the list of its trucks, and forms take them for used: there are none on it that brought nothing. */
function listsItsTrucks(was: BlendingTank | null, is: BlendingTank): boolean {
  // Of older tanks some hold no list here.
  const listed = (tank: BlendingTank | null) => (Array.isArray(tank?.vehicleRefs) ? tank.vehicleRefs : [])
  const old = listed(was).map(keyOfRef)
  const fresh = listed(is).filter((ref) => !old.includes(keyOfRef(ref)))
  if (!fresh.length) return true
  const stored = (is.fills ?? []).flatMap(({ date, vehicleRefs = [] }: Partial<Fill>) =>
    vehicleRefs.flatMap((ref) => [keyOfRef(ref), keyOfRef({ ...ref, ngay: ref.ngay || date })]),
  )
  const taken = [...(is.allocations ?? []).map(keyOfAllocation), ...stored]
  return noted(
    fresh.every((ref) => taken.includes(keyOfRef(ref))),
    'trucks that it did not take in',
  )
}

/** Whoever a tank belongs to owns the lots that are made of it: what the company's teams brought stays the company's. */
function keepsOwner(ask: Ask, was: BlendingTank | null, is: BlendingTank): boolean {
  const told = (tank: BlendingTank | null) => [tank?.tollPartnerId || '', tank?.allocations ?? [], refsOf(tank?.fills)]
  const refs = [...(is.allocations ?? []), ...refsOf(is.fills)]
  if (!is.tollPartnerId || !refs.length || isDeepStrictEqual(told(was), told(is))) return true
  const ids = new Set(refs.map(({ deliveryId }) => deliveryId))
  const own = trucksOf(ask, daysOf(refs)).find((truck) => ids.has(truck.id) && hasGardens(truck) && truck._doiCode)
  return insist(!own, `Xe ${own?.soXe} chở mủ của công ty: hồ / ngăn này không phải của đối tác.`)
}

/** What was weighed in at the other factories is theirs: they would look for it in vain, and the balances of both be wrong. */
function cameHere({ get }: Ask, was: BlendingTank | null, is: BlendingTank): boolean {
  const trucksIn = (tank: BlendingTank | null) => [...(tank?.allocations ?? []), ...refsOf(tank?.fills)]
  const known = was?.factory === is.factory ? trucksIn(was).map(({ deliveryId }) => deliveryId) : []
  const areaOfTruck = (id = '') =>
    areaOf(id.includes('|') ? id.split('|')[2] : isDocumentId(id) ? get(`${HARVEST}/${id}`)?.wexDvcs : '')
  const far = trucksIn(is).find(
    ({ deliveryId }) => !known.includes(deliveryId) && areaConflict(areaOfTruck(deliveryId), areaOf('', is.factory)),
  )
  return insist(
    !far,
    `Xe ${(far && 'vehicleNo' in far && far.vehicleNo) || far?.soXe} được cân ở khu vực khác: không phải mủ của nhà máy ${is.factory}.`,
  )
}

export function takesWhatCame(ask: Ask): boolean {
  const [stored, is] = [ask.doc, ask.next] as [BlendingTank | null, BlendingTank | null]
  if (!is) return true
  // Out of an older bin it finds its trucks in other tanks. Its lists stay as they were.
  const was = stored?.deletedAt && !is.deletedAt ? null : stored
  return (
    noted(isDay(is.date) || (was && was.date === is.date), 'a tank without a day') &&
    holdsByItsList(stored, is) &&
    listsItsTrucks(stored, is) &&
    addsUp(stored, is) &&
    keepsOwner(ask, was, is) &&
    cameHere(ask, was, is) &&
    (isCompartment(is) ? takesOnce(ask, was, is) && weighsItsTrucks(ask, was, is) : fillsOnce(ask, was, is))
  )
}
