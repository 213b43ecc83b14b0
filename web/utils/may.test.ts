import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { Permissions } from './permissions'

test('a page asks with the words of the server', async () => {
  await withBackend(
    { 'nhienLieuDanhMuc/vi': { quanLy: ['lan'] } },
    { as: { uid: 'lan', role: 'user', department: 'kho' } },
  )
  await Permissions.loadCurrentUserPermissions()
  expect(['fuel.manage', 'fuel.see', 'quality.approve', 'fuel'].map(Permissions.may)).toEqual([
    true,
    true,
    false,
    false,
  ])
})
