// Markers that would lie upon each other become one.

/** Pixels between the first of a group and those who join it. */
const NEAR_PX = 44

/** How urgent a colour is: red, amber, everything else, grey. */
export function heatOf(colour: string) {
  if (colour === '#dc2626' || colour === '#ef4444') return 3
  if (['#d97706', '#f59e0b', '#f97316'].includes(colour)) return 2
  return colour === '#94a3b8' ? 0 : 1
}

export interface Placed {
  color: string
  /** Pixels on the screen. */
  at: { x: number; y: number }
}

export function groupsOf<Item extends Placed>(items: readonly Item[]): Item[][] {
  const groups: Item[][] = []
  for (const item of items) {
    const near = groups.find(([first]) => Math.hypot(first!.at.x - item.at.x, first!.at.y - item.at.y) < NEAR_PX)
    if (near) near.push(item)
    else groups.push([item])
  }
  return groups
}

/** The first of those with the most urgent colour. */
export const hottest = (group: readonly Placed[]) =>
  group.reduce((best, one) => (heatOf(one.color) > heatOf(best.color) ? one : best)).color
