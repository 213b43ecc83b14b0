// What is told above the tabs and comes late would push the whole page away from under a finger: it waits until nothing moves.
import { currentTab } from './frame'
import { onDrawn } from './drawing'

const waiting = new Map<string, () => void>()
let front: string | undefined
function come() {
  const all = [...waiting.values()]
  waiting.clear()
  for (const one of all) one()
}

/** Runs with the next tab, or while nobody looks; at once while no tab stands open. The last one of a name counts. */
export function whenStill(name: string, show: () => void) {
  waiting.set(name, show)
  front = currentTab()
  if (!front || document.hidden) come()
}

onDrawn(() => waiting.size && currentTab() !== front && come())
globalThis.document?.addEventListener('visibilitychange', () => document.hidden && come())
