// Is there as much latex behind the lots of a statement as they weigh? While lots are packed nobody can know, since trucks are typed
// in late: it is asked once, when the goods are declared.
import type { BlendingTank } from '#records/blending'
import type { FinishedLot } from '#records/finished-lots'
import { partsOf } from '#sanxuat/lots/core/lot-parts'
import { isBeyond } from '#sanxuat/core/surplus'
import { showNumber, sum } from '#utils/numbers'

/**
 * `lots`: all that there are, for others are made of the same tanks. `batches`: those of the tanks, by which the factory counts bales.
 * `norm`: percent. Answers what speaks against it, or ''.
 */
export function beyondTanks(
  declared: readonly FinishedLot[],
  lots: readonly FinishedLot[],
  tankOf: (id: string) => Pick<BlendingTank, 'inputDryKg' | 'code'> | undefined,
  norm: number,
  batches: readonly string[] = [],
): string {
  const tanks = new Set(declared.flatMap(({ blendingRefs = [] }) => blendingRefs))
  const own = new Set([...tanks, ...batches])
  const made = sum(
    lots.flatMap(partsOf).map(({ from, kg }) => {
      const others = from.filter((id) => !own.has(id))
      // Where nobody knows how much each tank gave, these gave what the others cannot have given.
      const most = sum(others.map((id) => tankOf(id)?.inputDryKg || Infinity))
      return others.length < from.length ? Math.max(0, kg - most) : 0
    }),
  )
  const dry = [...tanks].map((tank) => tankOf(tank)?.inputDryKg)
  if (!dry.every(Boolean) || !isBeyond(made, sum(dry), norm)) return ''
  const codes = [...tanks].map((tank) => tankOf(tank)?.code).join(', ')
  return `đã làm ${showNumber(made, 0)} kg thành phẩm từ hồ / ngăn chỉ có ${showNumber(sum(dry), 0)} kg khô: nhờ nhà máy xem lại xe của ${codes}`
}
