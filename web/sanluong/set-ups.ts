// Modules of the land and field-work tabs, set up with the page's state at the first opening of their tab.
import { _loKeyOf } from '#sanluong/core/lot-key'
import { doiName } from '#sanluong/core/names'
import { LOS, PCS } from '#sanluong/page'
import { _isSlAdmin } from '#sanluong/rights'
import { loadPc } from '#sanluong/catalogs'
import { CONDITIONS, type LotCondition } from '#records/lot-conditions'
import { teams, type TeamPrefix } from '#records/teams'
import { collection, db } from '#utils/db'
import { today } from '#utils/dates'
import { modules, publish } from '#utils/modules'
import { byText } from '#utils/text'
import { readMany } from '#utils/whole-collection'
import { context, getPlots } from './garden-context'
import { switchTab } from '#sanluong/frame'
import { redraw } from '#components/screens'

const done = new Set<string>()
/** False while the module has not come. */
function once(name: string, module: unknown, setUp: () => unknown) {
  if (!module) return false
  if (!done.has(name)) {
    setUp()
    done.add(name)
  }
  return true
}

const soon = (work: Promise<unknown> | undefined, then: () => unknown) => void work?.then(then).catch(() => {})
/** The map's lots, also where no tab with a map has been opened yet. */
async function loadPlots() {
  const { ensureLoaded } = modules.EudrPlots ?? (await import('#eudr/plots/plots')).EudrPlots
  return ensureLoaded()
}
const plotsThen = (then: () => unknown) => soon(loadPlots(), then)

/** Short name of a team by its prefix, in tables of planning and forecast. */
export const doiTenTat = (prefix: string) => (Object.hasOwn(teams, prefix) ? teams[prefix as TeamPrefix] : prefix)

export const _nvEnsureInit = () =>
  once('nongvu', modules.SanluongNongVu, () =>
    modules.SanluongNongVu!.init(
      context('db getCurrentUser getLos getDois getTos getPlots isAdmin canEditAll myDois myTos'),
    ),
  )
export const _bpEnsureInit = () =>
  once('bonphan', modules.SanluongBonPhan, () =>
    modules.SanluongBonPhan!.init(
      context(
        'db storage loKey getCurrentUser getLos getDois getTos doiName toName getPlots isAdmin canEditAll myDois myTos',
      ),
    ),
  )

export function initNongVu() {
  if (!_nvEnsureInit()) return
  plotsThen(redraw)
  return modules.SanluongNongVu!.open()
}
export function initBonPhan() {
  if (!_bpEnsureInit()) return
  // The diary tells whether a record was made at the lot.
  plotsThen(() => modules.SanluongBonPhan!.render())
  return modules.SanluongBonPhan!.open()
}

const trackingContext = () => context('db loKey getCurrentUser getPcs')
const year = () => Number(today().slice(0, 4))

export function initTheoDoi() {
  const { SanluongTheoDoi } = modules
  if (!SanluongTheoDoi) return
  once('theodoi', SanluongTheoDoi, () => SanluongTheoDoi.init(trackingContext()))
  if (!PCS.length) soon(loadPc(), () => SanluongTheoDoi.render())
  return SanluongTheoDoi.open()
}

export function setUpPlanning() {
  return once('quyhoach', modules.SanluongQuyHoach, () =>
    modules.SanluongQuyHoach!.init({ ...context('db loKey getCurrentUser getLos getPlots openLo'), doiTenTat }),
  )
}

export function initQuyHoach() {
  if (!setUpPlanning()) return
  return modules.SanluongQuyHoach!.open()
}

export async function initDuBao() {
  const { SanluongDuBao, SanluongTheoDoi } = modules
  if (!SanluongDuBao) return
  await initQuyHoach()
  once('dubao', SanluongDuBao, () => SanluongDuBao.init({ ...context('loKey getPcs'), doiTenTat }))
  if (!PCS.length) soon(loadPc(), () => SanluongDuBao.render())
  if (SanluongTheoDoi) {
    SanluongTheoDoi.init(trackingContext())
    const known = [SanluongTheoDoi.taiThuc(year()), SanluongTheoDoi.taiKH(year()), SanluongTheoDoi.load(year())]
    soon(Promise.all(known), () => SanluongDuBao.render())
  }
  return SanluongDuBao.open()
}

let conditions: LotCondition[] | undefined
/** The lots' condition records; after a failure the next call reads again. */
async function loadHienTrang(force?: boolean) {
  if (conditions && !force) return conditions
  try {
    conditions = (await readMany<LotCondition>(collection(db, CONDITIONS))).map(({ data }) => data)
  } catch (error) {
    console.warn('[DatDai] hiện trạng:', error)
  }
  return conditions ?? []
}

export const landTitles = () =>
  once('sodat', modules.SanluongSoDat, () => modules.SanluongSoDat!.init(context('db storage loKey getCurrentUser')))

export function initDatDai() {
  const { SanluongDashDatDai } = modules
  if (!SanluongDashDatDai) return
  landTitles()
  once('datdai', SanluongDashDatDai, () =>
    SanluongDashDatDai.init({
      ...context('getLos getPlots loKey doiName toName'),
      getLoYield: () => modules._loYield ?? {},
      loadLoYield: () => modules.loadLoYield?.(),
      yieldAsOf: () => modules._loYieldAsOf ?? '',
      getHienTrang: () => conditions ?? [],
      loadHienTrang,
    }),
  )
  plotsThen(() => SanluongDashDatDai.render())
  return SanluongDashDatDai.open()
}

export function initTraCuu() {
  const { SanluongTraCuu } = modules
  if (!SanluongTraCuu) return
  once('tracuu', SanluongTraCuu, () =>
    SanluongTraCuu.init({
      ...context('getLos getPlots loKey doiName toName openLo'),
      goMapTab: () => switchTab('map'),
      backTab: () => switchTab('tracuu'),
    }),
  )
  plotsThen(() => {})
  return SanluongTraCuu.open()
}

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

export function initSoDat() {
  const { SanluongSoDat, SanluongSoDatTab } = modules
  if (!SanluongSoDat || !SanluongSoDatTab) return
  landTitles()
  once('sodattab', SanluongSoDatTab, () => SanluongSoDatTab.init({ getLots: _soDatLots }))
  plotsThen(() => SanluongSoDatTab.render())
  return SanluongSoDatTab.open()
}

export function initVcTong() {
  const { SanluongVcTong } = modules
  if (!SanluongVcTong) return
  once('vctong', SanluongVcTong, () =>
    SanluongVcTong.init(context('db getLos getTos getPlots doiName toName loKey openLo')),
  )
  plotsThen(() => SanluongVcTong.render())
  return SanluongVcTong.open()
}

publish({ _bpEnsureInit, _nvEnsureInit, _soDatLots, doiTenTat })
