import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { FARMING_PLANS, type FarmingPlan, type FarmingTask } from '#records/farming-calendar'
import { answeredAt, taskEntry, type TaskReport } from './task-entry'

const task = { ma: 'cs_co', lan: 1, tu: '2026-03-01', den: '2026-04-30', kl: 1 }
const done = (byName: string, at: string) => ({ ngay: '2026-04-02', kl: 1, by: 'u', byName, at })
const title = 'Làm cỏ'

test('a report that is sent twice is stored once; one on what a colleague has said meanwhile is refused', async () => {
  const backend = await withBackend({ [`${FARMING_PLANS}/2026__VA1`]: { nam: 2026, loCode: 'VA1', viec: [task] } })
  const stored = () => (backend.documents.get(`${FARMING_PLANS}/2026__VA1`) as unknown as FarmingPlan).viec[0]!
  const report: TaskReport = {
    planId: '2026__VA1',
    ma: 'cs_co',
    lan: 1,
    seen: answeredAt(task as FarmingTask),
    now: { updatedByName: 'An' },
    baoXong: done('An', '1'),
  }
  expect(await taskEntry.save(report, { title })).toBe(true)
  expect(await taskEntry.save(report, { title })).toBe(true)
  expect(stored().baoXong?.byName).toBe('An')
  await expect(taskEntry.save({ ...report, baoXong: done('Bình', '2') }, { title })).rejects.toThrow('An vừa báo')
  await taskEntry.save({ ...report, seen: answeredAt(stored()), baoXong: undefined }, { title })
  expect(stored()).toEqual(task)
})

test('a report from a day without a network finds its task, whose months the office has changed since', async () => {
  const [early, late] = [
    { ...task, tu: '2026-01-01', den: '2026-02-28' },
    { ...task, lan: 2, tu: '2026-04-01', den: '2026-05-31' },
  ]
  const backend = await withBackend({
    [`${FARMING_PLANS}/2026__VA1`]: { nam: 2026, loCode: 'VA1', viec: [early, late] },
  })
  const waiting = { planId: '2026__VA1', ma: 'cs_co', lan: 1, tu: task.tu, seen: answeredAt({}), now: {} }
  await taskEntry.save({ ...waiting, baoXong: done('An', '1') }, { title })
  const { viec } = backend.documents.get(`${FARMING_PLANS}/2026__VA1`) as unknown as FarmingPlan
  expect(viec.map(({ baoXong }) => baoXong?.byName)).toEqual([undefined, 'An'])
})
