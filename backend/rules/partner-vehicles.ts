// What a processing partner's vehicles brought into a compartment: it is that partner's, and weighs what the factory weighed.
// Lots take their owner from it, and buyers read whose rubber it is.
import { isDeepStrictEqual } from 'node:util'
import type { BlendingTank, Fill } from '#records/blending'
import { TOLL_SHIPMENTS, TOLL_TRANSSHIPMENTS, type TollOutput } from '#records/toll'
import { showNumber, sum } from '#utils/numbers'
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

export function takesFromItsPartner(ask: Ask): boolean {
  const [was, is] = [ask.doc, ask.next] as (BlendingTank | null)[]
  const ownerOf = (tank: BlendingTank | null | undefined) => tank?.tollPartnerId || ''
  const fills = (is?.fills ?? []) as Partial<Fill>[]
  const fresh = fills.filter((fill) => !was?.fills?.some((old) => isDeepStrictEqual(old, fill)))
  const known = was && ownerOf(was) === ownerOf(is) ? vehiclesIn(was.fills ?? []) : []
  const isIts = vehiclesIn(fills).every((name) => known.includes(name) || vehicleOf(ask, name)?.owner === ownerOf(is))
  insist(isIts, 'Xe trong ngăn là của đối tác khác, hoặc chưa nghiệm thu: chọn đúng nguồn nguyên liệu của ngăn.')
  return fresh.every(({ freshKg = 0, shipmentRefs = [], vehicleRefs = [] }) => {
    if (!shipmentRefs.length || vehicleRefs.length) return true
    const kg = sum(shipmentRefs.map((name) => vehicleOf(ask, name)?.kg ?? freshKg)) // a vehicle of before may be gone
    return insist(freshKg <= kg + 1, `Đợt nhập ${showNumber(freshKg)} kg, mà xe chỉ chở ${showNumber(kg)} kg.`)
  })
}
