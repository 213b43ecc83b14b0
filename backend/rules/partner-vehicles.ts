// What a processing partner's vehicles brought into a compartment: it is that partner's, weighs what the factory weighed, and
// lies in no other one.
// Lots take their owner from it, and buyers read whose rubber it is.
import { BLENDING, type BlendingTank, type Fill } from '#records/blending'
import { TOLL_SHIPMENTS, TOLL_TRANSSHIPMENTS, type TollOutput } from '#records/toll'
import { showNumber, sum } from '#utils/numbers'
import { added } from './added'
import { live } from './factory-uses'
import type { Ask } from './index'
import { insist } from './refusal'

const vehiclesIn = (fills: readonly Partial<Fill>[]) => fills.flatMap(({ shipmentRefs = [] }) => shipmentRefs)

/** Older compartments name what the partner sent, others the vehicle to the company by its place. */
function vehicleOf({ after }: Ask, name: string) {
  const [id = '', place] = name.split('#')
  const record = id ? after(`${place === undefined ? TOLL_SHIPMENTS : TOLL_TRANSSHIPMENTS}/${id}`) : null
  const output = (record?.outputs as TollOutput[] | undefined)?.[Number(place)]
  const kg = place === undefined ? record?.freshKg : output?.weighedKg
  return record && kg != null ? { owner: record.tollPartnerId || '', kg: Number(kg) } : undefined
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
  return added(was?.fills as typeof fills, fills).every(({ freshKg = 0, shipmentRefs = [] }) => {
    if (!shipmentRefs.length) return true
    // Of a vehicle whose record is gone nobody knows the load: it stays as heavy as it was.
    const loads = shipmentRefs.map((name) => vehicleOf(ask, name)?.kg)
    const old = was?.fills?.find((one) => one.shipmentRefs?.some((name) => shipmentRefs.includes(name)))
    const isNew = (at: number) => !old?.shipmentRefs?.includes(shipmentRefs[at]!)
    const kg = loads.includes(undefined)
      ? (old?.freshKg ?? 0) + sum(loads.map((load, at) => (isNew(at) ? (load ?? 0) : 0)))
      : sum(loads as number[])
    return insist(freshKg <= kg + 1, `Đợt nhập ${showNumber(freshKg)} kg, mà xe chỉ chở ${showNumber(kg)} kg.`)
  })
}
