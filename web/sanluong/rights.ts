// What the signed-in person may see and change on the garden-and-yield page. The page's start fills in what this rests on.
import type { ManagerMap } from '#records/garden'
import type { Panel } from '#records/panels'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { isAdminRole, maySeeRoutes, ownPermission, ownTeams } from './core/rights'
import { TOS } from './page'

/** Account id → teams, and reception points, in the person's charge. Refilled by `loadDoiManagers` and `loadToManagers`. */
export const teamManagers: NonNullable<ManagerMap['map']> = {}
export const pointManagers: NonNullable<ManagerMap['map']> = {}
/** Those of the two that have not been read. */
export const unreadManagers = new Set(['doi_managers', 'to_managers'])

const inCharge = (map: typeof teamManagers) => map[me.record?.id ?? ''] ?? []
const unique = (codes: string[]) => [...new Set(codes.filter(Boolean))]

export const hasAdminRole = () => isAdminRole(me.record)

/** Teams in the person's charge. */
export const myTeams = () => unique([...ownTeams(me.record), ...inCharge(teamManagers)])

/** Reception points that the person may see: all for an administrator of the page. */
export function myPoints(): string[] {
  if (me.sees('garden.manage')) return TOS.map(({ idbophan }) => idbophan)
  const teams = new Set(myTeams())
  const ofTeams = TOS.filter(({ idphongban }) => teams.has(idphongban)).map(({ idbophan }) => idbophan)
  return unique([...ofTeams, ...inCharge(pointManagers)])
}

/** Are the person's lists limited to `myTeams` and `myPoints`? */
export const seesOnlyOwnTeams = () => !me.sees('garden.see')
/** Has the person at least one team or reception point in charge? */
export const isInCharge = () => myTeams().length > 0 || inCharge(pointManagers).length > 0
/** False: scoped lists show `noScopeNotice()` instead of rows. */
export const hasScope = () => me.sees('garden.see') || isInCharge()
const NO_SCOPE =
  'Bạn chưa được phân quyền đội/điểm tiếp nhận nào. Liên hệ admin để gán đội/điểm tiếp nhận (⚙ Phân quyền đội / điểm tiếp nhận).'

/** What could not be read says nothing of somebody's teams. */
export const noScopeNotice = () =>
  unreadManagers.size ? 'Chưa đọc được bạn phụ trách đội nào. Kiểm tra mạng rồi tải lại trang.' : NO_SCOPE

/** Teams that selects offer, also those of single reception points in charge; null: not limited. */
export function teamsInScope(): string[] | null {
  if (!seesOnlyOwnTeams()) return null
  const points = new Set(myPoints())
  return unique([
    ...myTeams(),
    ...TOS.filter(({ idbophan }) => points.has(idbophan)).map(({ idphongban }) => idphongban),
  ])
}
/** Reception points that selects offer; null: not limited. */
export const pointsInScope = () => (seesOnlyOwnTeams() ? myPoints() : null)
/** Reception points whose records the person may change; null: all. */
export const editablePoints = () => (me.may('garden.edit') ? null : myPoints())

/** Does something of this team and reception point lie in the person's scope? For long lists take `scopeTest` once. */
export const isInScope = (record: { idphongban?: string; idbophan?: string }) => scopeTest()(record)

/** The same for many records. */
export function scopeTest() {
  if (!seesOnlyOwnTeams()) return () => true
  const teams = new Set(myTeams())
  const points = new Set(myPoints())
  return ({ idphongban = '', idbophan = '' }: { idphongban?: string; idbophan?: string }) =>
    teams.has(idphongban) || points.has(idbophan)
}

/** May the person move workers of this team between its reception points? */
export const mayManageTeam = (team: string) => me.writes && (me.may('garden.edit') || myTeams().includes(team))
/** May the person change panels of this one's team or reception point? */
export const mayEditPanel = ({ idphongban = '', idbophan = '' }: Pick<Panel, 'idphongban' | 'idbophan'>) =>
  me.writes && (me.may('garden.edit') || myTeams().includes(idphongban) || myPoints().includes(idbophan))

/** May reports leave the page as Excel files? Says so when not. */
export function mayExportReports(): boolean {
  if (ownPermission(me.record, 'report:export') !== false) return true
  notify('Bạn không có quyền xuất báo cáo Excel.', 'warning')
  return false
}

/** Asked before writes: false, after a message, when the person may not change the catalogs. */
export function guardEdit(): boolean {
  if (me.may('garden.edit')) return true
  notify(
    me.writes
      ? 'Bạn không có quyền sửa danh mục vườn cây. Liên hệ admin để được cấp quyền.'
      : '🔒 Chế độ Giám sát: bạn chỉ được XEM, không được chỉnh sửa.',
    'warning',
  )
  return false
}

/** Who may see the routes of the latex vehicles; asked whenever their layer needs it. */
export const maySeeVehicleRoutes = () => maySeeRoutes(me.record, me.sees('garden.see'))

publish({
  guardEdit,
  _canBaoCaoExcel: mayExportReports,
  _coQuyenLoTrinhXe: maySeeVehicleRoutes,
  _myDois: myTeams,
  _myTos: myPoints,
})
