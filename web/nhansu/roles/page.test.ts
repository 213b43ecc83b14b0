/*
 * Checks names and heirs against records laid into a test backend. Each test fills the backend
 * before loadAll, which replaces the contents of the shared page object that userName and heirsOf
 * read.
 */
import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { heirsOf, loadAll, page, userName } from './page'

test('who gives rights can tell two people of one name apart', async () => {
  await withBackend({
    'categoryPersonnel/a': { hoTen: 'Trần Văn Hùng', employeeCode: 'NV0301' },
    'categoryPersonnel/b': { hoTen: 'Trần Văn Hùng', username: 'hung.tv' },
    'categoryPersonnel/c': { hoTen: 'Lê Thị Mủ', employeeCode: 'NV0303' },
  })
  await loadAll()
  // Only the three people made here count, whoever else loadAll brings.
  const names = page.users.flatMap((user) => (['a', 'b', 'c'].includes(user.id) ? userName(user) : []))
  expect(names.sort()).toEqual(['Lê Thị Mủ', 'Trần Văn Hùng (NV0301)', 'Trần Văn Hùng (hung.tv)'])
})

test('whose grants name a deleted role is known before another one takes its id', async () => {
  const roles = (...roles: string[]) => ({ appRolesCache: { vpp: { roles } } })
  await withBackend({
    'categoryPersonnel/a': { hoTen: 'Lê Thị Mủ', ...roles('thu_kho') },
    'categoryPersonnel/b': { hoTen: 'Đỗ Văn Kho', ...roles('duyet') },
    'categoryPositions/p': { name: 'Thủ kho' },
    'positionRoles/p_vpp': { positionId: 'p', appId: 'vpp', roles: ['thu_kho'] },
  })
  await loadAll()
  // The position is named although nobody holds it: its default roles alone would hand the new
  // role on.
  expect(heirsOf('vpp', 'thu_kho')).toBe('Lê Thị Mủ, chức vụ Thủ kho')
  expect(heirsOf('vpp', 'moi')).toBe('')
})
