// A truck is poured once: what tanks, compartments and the centrifuge have of it together is no more than it brought.
import { centrifugeDays, feedsOf, freeKg, heldElsewhere, TOLERANCE } from '#eudr/blending/core/allocations'
import { SUBTYPE } from '#eudr/blending/core/fills'
import {
  plateOfTruck,
  areaConflict,
  areaOf,
  DAYS_AROUND,
  holderOf,
  keyOfRef,
  usedTrucks,
} from '#eudr/blending/core/tanks'
import { hasGardens, recordsOfDay, teamCatalog, type Truck, truckList } from '#eudr/trucks/core/truck-days'
import { type Allocation, BLENDING, type BlendingTank, type Fill, type Tank } from '#records/blending'
import { WORKBOOK_DAYS } from '#records/latex-workbook'
import { COL } from '#records/garden'
import { addDays, isDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { newEntries } from '#backend/rules/added'
import type { Ask } from '#backend/rules/index'
import { changed } from '#backend/rules/people'
import { insist } from '#backend/rules/refusal'

/** Those that forms offer at a factory, of the days of these. */
function trucksOf({ find }: Ask, parts: readonly { ngay?: string }[], factory = ''): Truck[] {
  const teams = teamCatalog(find(COL.doi, 'ten_doi', '>', '') as never)
  const on = (name: string, field: string, day: string) => find(name, field, '==', day)
  const days = new Set(parts.map(({ ngay = '' }) => ngay.slice(0, 10)).filter(isDay))
  return [...days]
    .flatMap((day) => truckList(recordsOfDay(day, on), teams).rows)
    .filter(({ wexDvcs }) => !areaConflict(areaOf(wexDvcs), areaOf('', factory)))
}

/** Latex may be preserved for weeks before it is poured; a truck that came after midnight belongs to the day before. */
export const tanksSince = ({ find }: Pick<Ask, 'find'>, day: string) =>
  find(BLENDING, 'date', '>=', addDays(day, -DAYS_AROUND)) as unknown as Tank[]

/** Kilograms of each of a day's trucks, by its id, that this factory may take and no blending tank holds. */
export function besideTanks(ask: Ask, day: string, factory: string): ReadonlyMap<string, number> {
  const trucks = trucksOf(ask, [{ ngay: day }], factory)
  const held = heldElsewhere(trucks, { tanks: tanksSince(ask, day), except: '', trucks })
  return new Map(trucks.map((truck) => [truck.id, freeKg(truck, held.get(truck.id))]))
}

const UNKNOWN = 'không có trong số cân của ngày, tải lại danh sách xe.'

/** Of each truck a tank of latex takes what others have left. */
export function poursOnce(ask: Ask): boolean {
  const [was, is] = [ask.doc, ask.next] as (BlendingTank | null)[]
  const had = new Map(was?.allocations?.map((one) => [one.deliveryId, Number(one.allocatedKg)]))
  const takesMore = ({ deliveryId, allocatedKg }: Allocation) => allocatedKg > (had.get(deliveryId) ?? 0) + TOLERANCE
  const more = (is?.allocations ?? []).filter(takesMore)
  if (!more.length) return true
  const trucks = trucksOf(ask, more, is!.factory)
  const wanted = trucks.filter(({ id }) => more.some(({ deliveryId }) => deliveryId === id))
  const days = wanted.map(({ ngay }) => ngay).sort()
  const centrifuge = centrifugeDays(days).flatMap((day) => feedsOf(ask.after(`${WORKBOOK_DAYS}/A2_${day}`), day))
  const tanks = days[0] ? tanksSince(ask, days[0]) : []
  const held = heldElsewhere(wanted, { tanks, except: ask.id, trucks, centrifuge })
  return more.every(({ deliveryId, soXe, allocatedKg }) => {
    const truck = wanted.find(({ id }) => id === deliveryId)
    insist(truck, `Xe ${soXe}: ${UNKNOWN}`)
    const free = freeKg(truck!, held.get(deliveryId))
    const codes = (held.get(deliveryId) ?? []).map(({ code }) => code).join(', ')
    const where = codes && ` Phần kia ở ${codes}: ghi nhầm thì gỡ ở đó trước.`
    return insist(allocatedKg <= free + TOLERANCE, `Xe ${soXe} chỉ còn ${showNumber(free)} kg.${where}`)
  })
}

/** Trucks of the intakes, but those that somebody typed in. */
const refsOf = (fills: readonly Fill[] = []) =>
  fills.flatMap(({ subtype, date, vehicleRefs = [] }) =>
    vehicleRefs.flatMap((ref) => (ref.manual ? [] : [{ ...ref, ngay: ref.ngay || date, kind: subtype }])),
  )

/** All coagulum of one kind that a truck brought lies in one compartment. */
export function takesOnce(ask: Ask): boolean {
  const [was, is] = [ask.doc, ask.next].map((one) => refsOf(one?.fills as Fill[])) as [Refs, Refs]
  const idOf = ({ deliveryId, kind, ...ref }: Refs[number]) => `${deliveryId || keyOfRef(ref)} ${kind}`
  const more = newEntries(was, is, idOf)
  if (!more.length) return true
  const trucks = trucksOf(ask, more, String(ask.next!.factory ?? ''))
  const known = new Set(trucks.map(({ id }) => id))
  const first = more.map(({ ngay }) => ngay).sort()[0]!
  const used = usedTrucks(
    ask.find(BLENDING, 'lastInputDate', '>=', first) as unknown as Tank[],
    { id: '', fills: [] },
    known,
  )
  return more.every((ref) => {
    const name = `Xe ${plateOfTruck(ref)} (${SUBTYPE[ref.kind] ?? ref.kind})`
    insist(known.has(ref.deliveryId ?? ''), `${name}: ${UNKNOWN}`)
    const isTwice = is.filter((one) => idOf(one) === idOf(ref)).length > 1
    const holder = holderOf(used, { id: ref.deliveryId, key: keyOfRef(ref) }, ref.kind) ?? (isTwice && 'ngăn này')
    return insist(!holder, `${name} đã vào ${holder}.`)
  })
}
type Refs = ReturnType<typeof refsOf>

/** Whoever a tank belongs to owns its lots: what the company's teams brought stays the company's. */
export function isOfItsOwner(ask: Ask): boolean {
  const is = ask.next as BlendingTank | null
  const refs = [...(is?.allocations ?? []), ...refsOf(is?.fills)]
  const isSame = !changed(ask).some((name) => /^(tollPartnerId|allocations|fills)$/.test(name))
  if (!is?.tollPartnerId || !refs.length || isSame) return true
  const ids = new Set(refs.map(({ deliveryId }) => deliveryId))
  const own = trucksOf(ask, refs).find((truck) => ids.has(truck.id) && hasGardens(truck) && truck._doiCode)
  return insist(!own, `Xe ${own?.soXe} chở mủ của công ty: hồ / ngăn này không phải của đối tác.`)
}
