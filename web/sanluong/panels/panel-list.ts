// Which panels the tab shows: live, ended or in the trash, within the person's scope and the chosen filters.
import { unitFilters } from '#sanluong/unit-filters'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { _pcLoai, sessionOf, type PanelKind } from '#sanluong/panels/core/panel-code'
import { PCS, PCS_ARCHIVED, PCS_ENDED, type Row } from '#sanluong/page'
import { scopeTest } from '#sanluong/rights'
import type { Panel } from '#records/panels'

export type PanelList = 'live' | 'ended' | 'trash'

export const list = {
  shown: 'live' as PanelList,
  session: '',
  kind: '' as PanelKind,
}
export const units = unitFilters()

const lists: Record<PanelList, Row<Panel>[]> = { live: PCS, ended: PCS_ENDED, trash: PCS_ARCHIVED }

export function chosenPanels() {
  const { team, point, lot } = units
  const mine = scopeTest()
  const lotKey = lot && lotKeyNow(lot)
  return lists[list.shown].filter(
    (panel) =>
      mine(panel) &&
      (!team || panel.idphongban === team) &&
      (!point || panel.idbophan === point) &&
      (!lotKey || lotKeyNow(panel.idvc_danhmuc_lo) === lotKey) &&
      (!list.session || sessionOf(panel) === list.session) &&
      // A group that is neither counts as main here.
      (!list.kind || (_pcLoai(panel) === 'phu') === (list.kind === 'phu')),
  )
}
