import { expect, test, vi } from 'vitest'

const shown = { tab: 'orders' as string | undefined }
const drawn: (() => void)[] = []
vi.mock('./frame', () => ({ currentTab: () => shown.tab }))
vi.mock('./drawing', () => ({ onDrawn: (run: () => void) => drawn.push(run) }))

test('what would push the page away waits for the next tab, and comes once', async () => {
  const { whenStill } = await import('./when-still')
  const come = vi.fn<() => void>()
  const redrawn = () => drawn.forEach((run) => run())
  whenStill('offer', come)
  whenStill('offer', come)
  redrawn()
  expect(come).not.toHaveBeenCalled()
  shown.tab = 'stock'
  redrawn()
  redrawn()
  expect(come).toHaveBeenCalledTimes(1)
  shown.tab = undefined
  whenStill('offer', come)
  expect(come).toHaveBeenCalledTimes(2)
})
