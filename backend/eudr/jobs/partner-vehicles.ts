// What a compartment took in of a partner's vehicles follows when the factory weighs these anew.
import type { Backend } from '#backend/services'
import { readOne } from '#backend/eudr/trace/records'
import { TOLERANCE } from '#eudr/blending/core/allocations'
import { compartmentTotals, drcOf } from '#eudr/blending/core/tanks'
import { BLENDING, type Fill } from '#records/blending'
import { TOLL_TRANSSHIPMENTS, type TollTransshipment } from '#records/toll'
import { dryRubber } from '#utils/dry-rubber'
import { round, sum } from '#utils/numbers'
import { correct } from '#backend/jobs/correct'
import { onChange } from '#backend/jobs/index'

type Trip = Partial<TollTransshipment>
/**
 * Two states of a vehicle are compared by kilograms and dry kilograms; a change of its drc alone
 * does not count.
 */
const weighed = ({ outputs = [] }: Trip, at: number) => `${outputs[at]?.weighedKg} ${outputs[at]?.dryKg}`

/** `trip`: the one that was weighed anew, as it was or is. */
function loadOf(documents: Backend['documents'], { shipmentRefs = [] }: Fill, id: string, trip: Trip) {
  const vehicles = shipmentRefs.map((name) => {
    // A reference is the trip's id and the vehicle's place in outputs: t#1 is the second vehicle
    // of t.
    const [load = '', at] = name.split('#')
    // The changed trip is handed in, so that a fill can be worked out as it was and as it is.
    // Other trips are read as stored.
    const { outputs = [] } = (load === id ? trip : readOne<Trip>(documents, TOLL_TRANSSHIPMENTS, load)) ?? {}
    return outputs[Number(at)]
  })
  const fresh = round(sum(vehicles.map((vehicle) => vehicle?.weighedKg)), 2)
  return { fresh, drc: drcOf(fresh, sum(vehicles.map((vehicle) => vehicle?.dryKg)), 2) }
}

onChange(TOLL_TRANSSHIPMENTS, ['outputs'], ({ backend: { documents }, id, before, after }) => {
  // A first weighing is no correction, and a weight that was taken away is not followed: both
  // states need one.
  const moved = (before.outputs ?? []).flatMap(({ weighedKg }, at) =>
    weighedKg && after.outputs?.[at]?.weighedKg != null && weighed(before, at) !== weighed(after, at)
      ? `${id}#${at}`
      : [],
  )
  if (!moved.length) return
  correct(documents, BLENDING, { tollPartnerId: after.tollPartnerId }, ({ fills = [] }) => {
    const now = fills.map((fill) => {
      // If one of two vehicles goes from 4650 to 3650 kg beside 4000, the fill was 8650 and is
      // 7650.
      const [old, is] = [before, after].map((trip) => loadOf(documents, fill, id, trip)) as [Load, Load]
      const isMoved = moved.some((name) => fill.shipmentRefs?.includes(name))
      // Somebody may have corrected the compartment himself.
      if (!isMoved || Math.abs(old.fresh - (fill.freshKg ?? 0)) > TOLERANCE) return fill
      // A DRC that differs from the one worked out before was set by somebody and stays; the dry
      // rubber is then reckoned with it.
      const drc = fill.drc === old.drc ? is.drc : (fill.drc ?? is.drc)
      return { ...fill, freshKg: is.fresh, drc, dryKg: dryRubber(is.fresh, drc) }
    })
    const { totalWeight, inputDryKg, drc } = compartmentTotals(now)
    // Untouched fills come back as the same objects, so comparing by identity tells whether there
    // is anything to write. Copying them above would rewrite every compartment of the partner.
    return now.some((fill, at) => fill !== fills[at]) ? { fills: now, totalWeight, inputDryKg, drc } : undefined
  })
})
type Load = ReturnType<typeof loadOf>
