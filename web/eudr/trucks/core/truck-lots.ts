// The garden lots that a truck's latex comes from: those of the panels that its reception points weighed that day.
import type { Weighing } from '#records/weighings'
import { lotOfPanel } from '#sanluong/panels/core/panel-lot'

/** `points`: the reception points that are known to have filled the truck; none: all of the team. */
export function lotsOfWeighings(weighings: readonly Weighing[], points: readonly string[]): string[] {
  const lots = new Set<string>()
  for (const weighing of weighings) {
    if (weighing.deleted || (points.length && !points.includes(weighing.idbophan ?? ''))) continue
    // Coagulum may come from another panel than the latex.
    const tapped = [weighing.idvc_phancao, weighing.idvc_phancao_tap].map(lotOfPanel).filter(Boolean)
    const named = weighing.idvc_danhmuc_lo?.trim() ?? ''
    if (tapped.length) tapped.forEach((lot) => lots.add(lot))
    else if (named && !/\.[a-z]/i.test(named)) lots.add(named) // "DV.PB.T_53" is a department
  }
  return [...lots]
}
