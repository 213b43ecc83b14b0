import { expect, test, vi } from 'vitest'
import { emptyDevice, withBackend } from '#backend/testing'
import { Permissions } from './account/permissions'
import { hasRight, type Right } from './account/rights'

const asked: Right[] = [
  'fuel.manage',
  'fuel.see',
  'quality.approve',
  'fuel',
  'vpp.order:edit',
  'vpp.order:view',
  'files.private',
]
const held = () => asked.filter(Permissions.may)

test('a page asks with the words of the server, and without a network with those of the last visit', async () => {
  emptyDevice()
  const vpp = { roles: ['clerk'], customPermissions: { denied: ['order:view'] } }
  await withBackend(
    {
      'nhienLieuDanhMuc/vi': { quanLy: ['lan'] },
      'roleDefinitions/vpp_clerk': { appId: 'vpp', roleId: 'clerk', permissions: ['order:*'] },
    },
    { as: { uid: 'lan', role: 'user', department: 'kho', appRolesCache: { vpp } } },
  )
  await Permissions.loadRights()
  const lan = ['fuel.manage', 'fuel.see', 'vpp.order:edit']
  expect(held()).toEqual(lan)
  Permissions.clearCache()
  expect(held()).toEqual([])
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')))
  await Permissions.loadRights()
  expect(held()).toEqual(lan)
  vi.unstubAllGlobals()

  await withBackend({}, { as: { uid: 'giam', role: 'auditor' } })
  await Permissions.loadRights()
  expect(held()).toEqual(asked.slice(0, -1)) // personal data are closed to auditors
  expect(hasRight(new Set(['see']), 'fuel.manage')).toBe(false)
})
