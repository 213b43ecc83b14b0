// The lots that a weighing's latex comes from.
import type { Loai, Weighing } from '#records/weighings'

/** A panel's code is its lot's code and a suffix: "VA10.12022_D01" → "VA10.12022"; a planting year stays. */
export const lotOfPanel = (panel: string | undefined) => (panel ?? '').replace(/[_-][a-z]*\d{1,3}$/i, '').trim()

/** The panel that a kind was tapped on: cup lump and coagulum may come from an earlier session. */
export const panelOfWeighing = (weighing: Weighing, kind: Loai) =>
  ((kind === 'chen' || kind === 'dong') && weighing.idvc_phancao_tap) || weighing.idvc_phancao || ''

/** The lot of a kind; '' when the weighing names none. Old panels have codes of their own: then its lot field helps. */
export function lotOfWeighing(weighing: Weighing, kind: Loai, isLot: (code: string) => boolean) {
  const panel = panelOfWeighing(weighing, kind)
  const byPanel = lotOfPanel(panel)
  const named = weighing.idvc_danhmuc_lo?.trim() ?? ''
  if (byPanel) return panel === weighing.idvc_phancao && !isLot(byPanel) && isLot(named) ? named : byPanel
  return isLot(named) || !/\.[a-z]/i.test(named) ? named : '' // "DV.PB.T_53" is a department
}
