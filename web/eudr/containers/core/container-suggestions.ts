// Which delivery instruction a container without one was probably packed for.
import type { Container } from '#records/containers'
import { gradeKey } from '#records/factories'
import type { Instruction } from '#records/orders'
import { daysBetween } from '#utils/dates'
import { containerPlan, slotQuota } from './container-plan'

export interface Suggestion {
  instruction: Instruction
  points: number
  reasons: string[]
  /** Free slots out of the planned ones. */
  free: number
  planned: number
}
export interface SuggestionContext {
  factory: string
  factoryOf: (instruction: Instruction) => string
  channel: string
  channelOf: (instruction: Instruction) => string
  /** It takes no more containers then. */
  isDeclared: (instruction: Instruction) => boolean
  /** Of the container's lots. */
  grades: readonly string[]
  unit: string
}

/**
 * A full load (10) and a near delivery date (5) together stay below it; a matching grade alone
 * reaches it.
 */
const LEAST_POINTS = 20

/**
 * Rules out instructions that cannot fit, gives points to the rest and answers the best two,
 * highest first.
 */
export function suggestions(
  container: Container,
  instructions: readonly Instruction[],
  containers: readonly Container[],
  context: SuggestionContext,
): Suggestion[] {
  const grades = new Set(context.grades.map(gradeKey))
  const found = instructions.flatMap((instruction): Suggestion[] => {
    const { product = '', orderId, deliveryDate } = instruction
    const home = context.factoryOf(instruction)
    // An unknown factory on either side rules nothing out.
    if (home && context.factory && home !== context.factory) return []
    if (context.channel && context.channelOf(instruction) !== context.channel) return []
    // Both sides go through gradeKey, so "SVR 3L" and "SVR3L" meet. Lots of several grades pass if
    // one of them fits.
    if (grades.size && product && !grades.has(gradeKey(product))) return []
    if (context.isDeclared(instruction)) return []
    const plan = containerPlan(instruction, containers)
    // Needs a free planned slot and bales not yet packed: three planned and three there means
    // full, even if they were packed light.
    if (plan.soCont - plan.co <= 0 || plan.conLai <= 0) return []

    const reasons: string[] = []
    let points = 0
    const give = (value: number, reason: string) => {
      points += value
      reasons.push(reason)
    }
    if (orderId && orderId === container.orderId) give(100, 'cùng hợp đồng')
    if (grades.size && product) give(20, 'cùng cấp hạng')
    const { totalBales = 0, date = '' } = container
    // The last planned container may be smaller: 1200 bales at 571 each accept 571 or 58.
    if (totalBales && plan.bpc && [plan.bpc, slotQuota(plan, plan.soCont)].includes(totalBales))
      give(10, `đúng ${totalBales} ${context.unit}/cont`)
    const days = containers.flatMap((one) =>
      one.diId === instruction.id && one.date && date ? [Math.abs(daysBetween(one.date, date))] : [],
    )
    // Without a dated container this is Infinity, so both comparisons fail and the delivery date
    // decides. The three reasons exclude each other, and the nearest packing day counts, earlier
    // or later.
    const nearest = Math.min(...days)
    if (nearest === 0) give(40, 'cùng ngày đóng với cont đã gắn')
    else if (nearest <= 3) give(20, `đóng cách cont đã gắn ${Math.round(nearest)} ngày`)
    else if (date && deliveryDate && Math.abs(daysBetween(date, deliveryDate)) <= 10) give(5, 'gần ngày giao')
    return points < LEAST_POINTS
      ? []
      : [{ instruction, points, reasons, free: plan.soCont - plan.co, planned: plan.soCont }]
  })
  return found.sort((one, other) => other.points - one.points).slice(0, 2)
}
