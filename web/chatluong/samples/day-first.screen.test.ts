import { render } from 'lit-html'
import { expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { SAMPLES } from '#records/laboratory'
import type { SvrSample } from '#records/laboratory-samples'
import { addDays, today } from '#utils/dates'
import { changed } from '#utils/news'
import { askDay, withDay } from './day-first'
import { bookView } from './sample-list'
import { sampleFilter, startToday } from './sample-state'

test('what was prepared today stands there before the book, and the older copy of a device does not take it away', async () => {
  const yesterday = addDays(today(), -1)
  await withBackend({
    [`${SAMPLES}/new`]: { batchPKN: '102', prepDate: today() },
    [`${SAMPLES}/moved`]: { batchPKN: '101', prepDate: today() },
    [`${SAMPLES}/old`]: { batchPKN: '100', prepDate: yesterday },
  })
  startToday()
  askDay(today())
  await vi.waitFor(() => {
    render(bookView(), document.body)
    expect([...document.querySelectorAll('#samplesTableBody b')].map((one) => one.textContent)).toEqual(['101', '102'])
  }, 10_000)
  // Nobody changes a sample of a book that is not there.
  expect(document.querySelectorAll('[title="Sửa mẫu"]:not([disabled])')).toHaveLength(0)

  const kept = [
    { id: 'old', prepDate: yesterday },
    { id: 'moved', prepDate: yesterday },
    { id: 'deleted', prepDate: today() },
  ] as SvrSample[]
  expect(withDay(kept).map(({ id }) => id)).toEqual(['old', 'moved', 'new'])
  expect(withDay([])).toEqual([]) // a day alone is no book
})

test('a book that stays open over night goes on to the new day', () => {
  startToday()
  const next = addDays(today(), 1)
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 86_400_000 })
  changed('day')
  expect(sampleFilter.prepDate).toBe(next)
  vi.useRealTimers()
})
