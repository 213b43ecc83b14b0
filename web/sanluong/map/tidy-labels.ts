// Labels of groups that must not lie on each other: large areas first, but no group in view stays without its name.

export interface GroupLabel {
  /** Centre and size on the screen, in pixels. */
  x: number
  y: number
  width: number
  height: number
  group: string
  /** Hectares of the area that it names. */
  weight: number
}
export interface LabelBox {
  left: number
  right: number
  top: number
  bottom: number
}

const SHIFTS = [0, 18, -18, 36, -36, 54, -54, 74, -74]

const collide = (a: LabelBox, b: LabelBox) =>
  a.left < b.right + 4 && a.right > b.left - 4 && a.top < b.bottom + 3 && a.bottom > b.top - 3

/** The labels that are shown, each with its shift downwards. `height` is the map's; `taken`: signs that stay readable. */
export function fitLabels<One extends GroupLabel>(
  labels: readonly One[],
  height: number,
  taken: readonly LabelBox[] = [],
): Map<One, number> {
  const shown = new Map<One, number>()
  const placed: LabelBox[] = [...taken]
  const groups = new Set<string>()
  const fits = ({ x, y, width, height: tall }: One, shift: number) => {
    const top = y - tall / 2 + shift
    const box = { left: x - width / 2, right: x + width / 2, top, bottom: top + tall }
    if (box.top < 2 || box.bottom > height - 2 || placed.some((other) => collide(box, other))) return false
    placed.push(box)
    return true
  }
  const byWeight = [...labels].sort((a, b) => b.weight - a.weight)
  for (const label of byWeight) {
    if (!fits(label, 0)) continue
    shown.set(label, 0)
    groups.add(label.group)
  }
  for (const label of byWeight) {
    if (groups.has(label.group)) continue
    groups.add(label.group)
    shown.set(label, SHIFTS.find((shift) => fits(label, shift)) ?? 0) // rather over another one than missing
  }
  return shown
}
