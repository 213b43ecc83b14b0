// What a processing partner's vehicles brought into a compartment: it is that partner's, weighs what the factory weighed, and
// lies in no other one.
// Lots take their owner from it, and buyers read whose rubber it is.
import type { Data } from '#backend/services'
import { TOLERANCE } from '#eudr/blending/core/allocations'
import { drcOf } from '#eudr/blending/core/tanks'
import { dryKgOf } from '#eudr/toll/core/toll-flow'
import { BLENDING, type BlendingTank, type Fill } from '#records/blending'
import { TOLL_SHIPMENTS, TOLL_TRANSSHIPMENTS, type TollOutput } from '#records/toll'
import { dryRubber } from '#utils/dry-rubber'
import { round, showNumber, sum } from '#utils/numbers'
import { isDocumentId } from '#utils/text'
import { added } from '#backend/rules/added'
import { isSlip } from '#backend/sanxuat/rules/balance'
import { live } from '#backend/sanxuat/rules/factory-uses'
import type { Ask } from '#backend/rules/index'
import { insist, noted } from '#backend/rules/refusal'

const vehiclesIn = (fills: readonly Partial<Fill>[]) => fills.flatMap(({ shipmentRefs = [] }) => shipmentRefs)

/** Older compartments name what the partner sent, others the vehicle to the company by its place. */
function vehicleOf({ after }: Ask, name: string) {
  const [id = '', place] = name.split('#')
  const record = id ? after(`${place === undefined ? TOLL_SHIPMENTS : TOLL_TRANSSHIPMENTS}/${id}`) : null
  const output = (record?.outputs as TollOutput[] | undefined)?.[Number(place)]
  const kg = place === undefined ? record?.freshKg : output?.weighedKg
  const dry = Number(output?.dryKg) || 0
  return record && kg != null ? { owner: record.tollPartnerId || '', kg: Number(kg), dry } : undefined
}

/** By this name alone others find it: "X#00" would be a second vehicle, and the load of the border gate a third. */
const isVehicle = (name: string) => name === `${name.split('#')[0]}#${Number(name.split('#')[1])}`

export function takesFromItsPartner(ask: Ask): boolean {
  const [was, is] = [ask.doc, ask.next] as (BlendingTank | null)[]
  const ownerOf = (tank: BlendingTank | null | undefined) => tank?.tollPartnerId || ''
  const fills = (is?.fills ?? []) as Partial<Fill>[]
  const known = was && ownerOf(was) === ownerOf(is) ? vehiclesIn(was.fills ?? []) : []
  const all = vehiclesIn(fills)
  const more = added(known, all)
  const isIts = (name: string) => !!ownerOf(is) && isVehicle(name) && vehicleOf(ask, name)?.owner === ownerOf(is)
  insist(
    more.every(isIts),
    'Xe trong ngăn là của đối tác khác, hoặc chưa nghiệm thu: chọn đúng nguồn nguyên liệu của ngăn.',
  )
  // Of whatever day: a vehicle may be put into its compartment weeks after it came.
  const others = more.length ? live(ask.find(BLENDING, 'tollPartnerId', '==', ownerOf(is))) : []
  const elsewhere = others.flatMap(({ fills: taken }) => vehiclesIn((taken ?? []) as Fill[]))
  const isTwice = (name: string) => elsewhere.includes(name) || all.indexOf(name) !== all.lastIndexOf(name)
  insist(!more.some(isTwice), 'Xe này của đối tác đã vào ngăn khác.')
  return added(was?.fills as typeof fills, fills).every(({ freshKg = 0, dryKg = 0, shipmentRefs = [] }) => {
    const loads = shipmentRefs.map((name) => vehicleOf(ask, name))
    const [fresh, dry] = [loads.map((load) => load?.kg), loads.map((load) => load?.dry)]
    return (
      insist(
        !isSlip(freshKg, fresh),
        `Đợt nhập ${showNumber(freshKg)} kg, mà xe chỉ chở ${showNumber(sum(fresh))} kg: thừa một chữ số?`,
      ) &&
      insist(
        !isSlip(dryKg, dry),
        `Đợt nhập ${showNumber(dryKg)} kg khô, mà xe nghiệm thu ${showNumber(sum(dry))} kg khô: thừa một chữ số?`,
      )
    )
  })
}

const outputsOf = (trip: object | null | undefined) => ((trip as Data | null)?.outputs ?? []) as Partial<TollOutput>[]
/** Places of the vehicles that the factory had weighed, and weighs anew. */
export function movedIn(before: object, after: object): number[] {
  const [was, is] = [outputsOf(before), outputsOf(after)]
  const told = ({ weighedKg, dryKg }: Partial<TollOutput> = {}) => `${weighedKg} ${dryKg}`
  return was.flatMap((old, at) =>
    old.weighedKg && is[at]?.weighedKg != null && told(old) !== told(is[at]) ? [at] : [],
  )
}

interface Trip {
  id: string
  before: object
  after: object
  read: (path: string) => Data | null
}
/** What the intakes of a compartment weigh once vehicles of a trip are weighed anew. */
export function fillsAfter(fills: readonly Fill[] = [], { id, before, after, read }: Trip): Fill[] {
  const moved = movedIn(before, after)
  const loadOf = ({ shipmentRefs = [] }: Partial<Fill>, own: object) => {
    const vehicles = shipmentRefs.map((name) => {
      const [load = '', at] = name.split('#')
      const trip = load === id ? own : isDocumentId(load) ? read(`${TOLL_TRANSSHIPMENTS}/${load}`) : null
      return outputsOf(trip)[Number(at)] ?? {}
    })
    const fresh = round(sum(vehicles.map(({ weighedKg }) => weighedKg)), 2)
    return { fresh, drc: drcOf(fresh, sum(vehicles.map(({ dryKg }) => dryKg)), 2) }
  }
  return fills.map((fill) => {
    const [old, now] = [loadOf(fill, before), loadOf(fill, after)]
    const isMoved = moved.some((at) => fill.shipmentRefs?.includes(`${id}#${at}`))
    if (!isMoved || Math.abs(old.fresh - (fill.freshKg ?? 0)) > TOLERANCE) return fill
    const drc = fill.drc === old.drc ? now.drc : (fill.drc ?? now.drc) // somebody may have measured it anew
    return { ...fill, freshKg: now.fresh, drc, dryKg: dryRubber(now.fresh, drc) }
  })
}

/** The compartments follow what is weighed anew. */
export function weighsAnew(ask: Ask): boolean {
  const { doc, next } = ask
  if (!next) return true
  const was = outputsOf(doc)
  const isDried = outputsOf(next).every(({ weighedKg, drc, dryKg }, at) => {
    const isSame = was[at]?.weighedKg === weighedKg && was[at]?.dryKg === dryKg
    return isSame || dryKg == null || Math.abs(dryKg - (dryKgOf(weighedKg, drc) ?? 0)) <= 1
  })
  return noted(isDried, 'dry rubber that its DRC does not give')
}
