// Roles of the applications, who was given which, and the roles that come with a position.
import { LEGACY_VIEW } from '#itam/core/rights'
import { knownRoles } from '#nhansu/roles/constants'
import {
  PERMISSION_LOG,
  PERMISSION_REQUESTS,
  type PositionRole,
  type RightsChange,
  type RightsRequest,
  type RoleDefinition,
  USER_ROLES,
  type UserRoles,
} from '#records/rights'
import type { SampleRecords } from '#backend/seed/index'

const colours = ['#1f7a4d', '#2563a8', '#8a5a00', '#7a3e8c', '#5b6b62']

const permissions: Record<string, string[]> = {
  sanluong_manager: ['giamsat:view', 'lotrinhxe:view'],
  sanluong_viewer: ['lotrinhxe:view'],
  eudr_truy_xuat: ['lots:view', 'containers:view', 'orders:view', 'delivery:view', 'dds:view', 'dds:create'],
  eudr_duyet: ['*'],
  itam_quan_tri: ['*'],
  itam_can_bo: [...LEGACY_VIEW, 'device:edit', 'device:assign'],
  itam_xem: LEGACY_VIEW,
}
const FACTORY = 'Mở trang Nhà máy. Quyền nhập và sửa cấp ở Nhà máy → Quản trị → Phân quyền.'
const further = { eudr: { truy_xuat: 'Cán bộ truy xuất', duyet: 'Người duyệt hồ sơ' } }

/** As the people's records have them. */
const granted: Record<string, UserRoles['appRoles']> = {
  doitruong: { sanluong: { roles: ['user'], departments: [] } },
  vanphong: {
    sanluong: { roles: ['viewer'], departments: [] },
    nhansu: { roles: ['nhan_su'], departments: [] },
    nortanegreen: { roles: ['QUAN_TRI'], departments: [] },
    eudr: { roles: ['truy_xuat'], departments: [] },
  },
  sanxuat: { nortanegreen: { roles: ['NHAP_LIEU'], departments: [] } },
  kiemnghiem: { itam: { roles: ['can_bo'], departments: ['chat-luong'] } },
}

/** The roles that the applications know by their ids: without them nobody could be given one. */
export function needed(): SampleRecords {
  const records: SampleRecords = {}
  for (const [appId, roles] of Object.entries({ ...knownRoles, ...further }))
    for (const [at, [roleId, roleName]] of Object.entries(roles).entries())
      records[`roleDefinitions/${appId}_${roleId}`] = {
        appId,
        roleId,
        roleName,
        description: appId === 'sanxuat' ? FACTORY : '',
        color: colours[at % colours.length],
        permissions: permissions[`${appId}_${roleId}`] ?? [],
        isActive: true,
      } satisfies Omit<RoleDefinition, 'id'>
  return records
}

export function sample(): SampleRecords {
  const records: SampleRecords = {}
  for (const [uid, appRoles] of Object.entries(granted)) records[`${USER_ROLES}/${uid}`] = { appRoles }
  records['positionRoles/doi-truong_sanluong'] = {
    positionId: 'doi-truong',
    positionName: 'Đội trưởng',
    appId: 'sanluong',
    roles: ['user'],
    autoApply: true,
  } satisfies PositionRole
  records[`${PERMISSION_REQUESTS}/mau-1`] = {
    status: 'pending',
    targetUserId: 'kiemnghiem',
    requesterId: 'kiemnghiem',
    appId: 'iso-hoso',
    roles: ['iso_owner'],
    reason: 'Được phân công làm thư ký ISO của phòng',
  } satisfies RightsRequest
  records[`${PERMISSION_LOG}/mau-1`] = {
    timestamp: new Date(),
    action: 'GRANT_ROLE',
    actor: { userId: 'admin', name: 'Lê Minh Quản' },
    appId: 'nhansu',
    target: { userId: 'vanphong', userName: 'Đỗ Thị Văn' },
    changes: { before: [], after: ['nhan_su'] },
    ip: 'admin-v2',
  } satisfies RightsChange
  return records
}
