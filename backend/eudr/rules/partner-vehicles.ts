// What a processing partner's vehicles brought into a compartment is that partner's, and lies in no other one: lots take their
// owner from it, and buyers read whose rubber it is.
import { BLENDING, type BlendingTank } from '#records/blending'
import { TOLL_SHIPMENTS, TOLL_TRANSSHIPMENTS, type TollOutput } from '#records/toll'
import { showNumber, sum } from '#utils/numbers'
import { newEntries } from '#backend/rules/added'
import { isSlip } from '#sanxuat/core/surplus'
import type { Ask } from '#backend/rules/index'
import { insist } from '#backend/rules/refusal'
import { notDeleted } from '#backend/sanxuat/rules/factory-uses'

/** Older compartments name what the partner sent, others the vehicle to the company by its place. */
function vehicleOf({ after }: Ask, name: string) {
  const [id = '', place] = name.split('#')
  const record = id ? after(`${place === undefined ? TOLL_SHIPMENTS : TOLL_TRANSSHIPMENTS}/${id}`) : null
  const output = place === undefined ? undefined : (record?.outputs as Record<string, TollOutput> | undefined)?.[place]
  return {
    owner: record?.tollPartnerId as unknown,
    kg: Number(place === undefined ? record?.freshKg : output?.weighedKg),
  }
}

export function takesFromItsPartner(ask: Ask): boolean {
  const { doc, next } = ask as Ask<BlendingTank>
  const vehiclesIn = (tank: Partial<BlendingTank> | null) =>
    (tank?.fills ?? []).flatMap(({ shipmentRefs = [] }) => shipmentRefs)
  const owner = next?.tollPartnerId
  const all = vehiclesIn(next)
  const more = newEntries(doc?.tollPartnerId === owner ? vehiclesIn(doc) : [], all)
  if (!more.length) return true
  insist(
    owner && more.every((name) => vehicleOf(ask, name).owner === owner && vehicleOf(ask, name).kg > 0),
    'Xe trong ngăn là của đối tác khác, hoặc chưa nghiệm thu: chọn đúng nguồn nguyên liệu của ngăn.',
  )
  // Of whatever day: a vehicle may be put into its compartment weeks after it came.
  const others = notDeleted(ask.find(BLENDING, 'tollPartnerId', '==', owner)).flatMap(vehiclesIn)
  const isTwice = (name: string) => others.includes(name) || all.indexOf(name) !== all.lastIndexOf(name)
  insist(!more.some(isTwice), 'Xe này của đối tác đã vào ngăn khác.')
  return (next?.fills ?? []).every(({ freshKg, shipmentRefs = [] }) => {
    const kg = shipmentRefs.map((name) => vehicleOf(ask, name).kg)
    const words = `Đợt nhập ${showNumber(freshKg)} kg, mà xe chỉ chở ${showNumber(sum(kg))} kg: thừa một chữ số?`
    return insist(!isSlip(freshKg, kg), words)
  })
}
