/*
 * Checks how containers fall into slots and how many bales each slot should hold.
 */
import { expect, test } from 'vitest'
import type { Container } from '#records/containers'
import { balesPerContainer, containerPlan, slotQuota } from './container-plan'

const box = (id: string, contSeq: number | undefined, day: number): Container => ({
  id,
  containerCode: id,
  diId: 'd',
  contSeq,
  totalBales: 100,
  createdAt: new Date(2026, 0, day),
})

test('containers keep their slots, the others take free ones; the last takes what is left', () => {
  expect(balesPerContainer(20, 35)).toBe(571)
  expect(balesPerContainer(20, 0)).toBe(0)
  const instruction = { id: 'd', bales: 1200, baleWeight: 35, contTons: 20 }
  const containers = [box('old', undefined, 1), box('second', 2, 2), box('double', 2, 3), box('far', 7, 4)]
  const plan = containerPlan(instruction, containers)
  expect(plan).toMatchObject({ soCont: 3, seq: 4, co: 4, khac: 400, conLai: 800 })
  // `second` and `far` keep 2 and 7. `old` has no slot and takes 1; `double` finds 2 taken and
  // moves to 3.
  expect(plan.slots.map(({ container }) => container?.id)).toEqual([
    'old',
    'second',
    'double',
    undefined,
    undefined,
    undefined,
    'far',
  ])
  // 1200 - 2 × 571 = 58 for the last planned one.
  expect([1, 2, 3].map((seq) => slotQuota(plan, seq))).toEqual([571, 571, 58])
  // The edited container's own 100 bales are not counted among the others.
  expect(containerPlan(instruction, containers, 'second')).toMatchObject({ seq: 2, target: 571, khac: 300 })
  expect(containerPlan(instruction, containers, '', 6).seq).toBe(6)
  // Without a bale weight no full load is known, so the target is all that is left.
  expect(containerPlan({ id: 'x', bales: 30 }, []).target).toBe(30)
  expect(containerPlan({ id: 'x', bales: 50_000_000, balesPerCont: 1 }, []).slots).toHaveLength(5000)
})
