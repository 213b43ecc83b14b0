// Which panels the tab shows: live, ended or in the trash, within the person's scope and the chosen filters.
import { unitFilters } from '#sanluong/unit-filters'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { panelKindOf, sessionOf, type PanelKind } from '#sanluong/panels/core/panel-code'
import { PCS, TRASHED_PANELS, ENDED_PANELS, type WithId } from '#sanluong/page'
import { scopeTest } from '#sanluong/rights'
import type { Panel } from '#records/panels'

export type PanelList = 'live' | 'ended' | 'trash'

export const panelFilter = {
  shown: 'live' as PanelList,
  session: '',
  kind: '' as PanelKind,
}
export const panelUnits = unitFilters()

const lists: Record<PanelList, WithId<Panel>[]> = { live: PCS, ended: ENDED_PANELS, trash: TRASHED_PANELS }

export function chosenPanels() {
  const { team, point, lot } = panelUnits
  const mine = scopeTest()
  const lotKey = lot && lotKeyNow(lot)
  return lists[panelFilter.shown].filter(
    (panel) =>
      mine(panel) &&
      (!team || panel.idphongban === team) &&
      (!point || panel.idbophan === point) &&
      (!lotKey || lotKeyNow(panel.idvc_danhmuc_lo) === lotKey) &&
      (!panelFilter.session || sessionOf(panel) === panelFilter.session) &&
      // A group that is neither counts as main here.
      (!panelFilter.kind || (panelKindOf(panel) === 'phu') === (panelFilter.kind === 'phu')),
  )
}
