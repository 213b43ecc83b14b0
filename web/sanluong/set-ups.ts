// Modules of the land and field-work tabs, which map and dossier ask before their own tab is opened: each gets the
// page's state.
import { loadPc } from '#sanluong/catalogs'
import { _loKeyOf } from '#sanluong/core/lot-key'
import { doiName, doiTenTat } from '#sanluong/core/names'
import { SanluongNongVu } from '#sanluong/farming/calendar'
import { SanluongBonPhan } from '#sanluong/fertiliser'
import { LOS, PCS } from '#sanluong/page'
import { SanluongQuyHoach } from '#sanluong/planning/planning'
import { modules, publish } from '#utils/modules'
import { byText } from '#utils/text'
import { context, getPlots } from './garden-context'

const soon = (work: Promise<unknown> | undefined, then: () => unknown) => void work?.then(then).catch(() => {})
/** Once the map's lots are there, also where no tab with a map has been opened yet. */
export const plotsThen = (then: () => unknown) => soon(modules.EudrPlots?.ensureLoaded(), then)
/** Once the tapping panels are there, for tabs that draw without them meanwhile. */
export const panelsThen = (then: () => unknown) => PCS.length || soon(loadPc(), then)

// Names that others call; both modules need no set-up.
export const _nvEnsureInit = () => SanluongNongVu.init()
export const _bpEnsureInit = () => SanluongBonPhan.init()
export const setUpPlanning = () => SanluongQuyHoach.init(context('openLo'))

/** Every lot of the catalog, and those that only the map has. */
export function _soDatLots() {
  const lots = new Map<string, { code: string; ten: string; doiName: string }>()
  for (const { idvc_danhmuc_lo: code, ten_lo: ten = '', idphongban } of LOS)
    lots.set(_loKeyOf(code), { code, ten, doiName: doiName(idphongban) })
  for (const { geometry, loCode, code, name, team } of getPlots()) {
    const key = _loKeyOf(loCode || code)
    if (geometry && key && !lots.has(key)) lots.set(key, { code: loCode || code, ten: name ?? '', doiName: team ?? '' })
  }
  return [...lots.values()].sort(byText((lot) => lot.code))
}

publish({ _bpEnsureInit, _nvEnsureInit, _soDatLots, doiTenTat })
