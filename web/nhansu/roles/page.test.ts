import { expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { loadAll, page, userName } from './page'

test('who gives rights can tell two people of one name apart', async () => {
  await withBackend({
    'categoryPersonnel/a': { hoTen: 'Trần Văn Hùng', employeeCode: 'NV0301' },
    'categoryPersonnel/b': { hoTen: 'Trần Văn Hùng', username: 'hung.tv' },
    'categoryPersonnel/c': { hoTen: 'Lê Thị Mủ', employeeCode: 'NV0303' },
  })
  await loadAll()
  const names = page.users.flatMap((user) => (['a', 'b', 'c'].includes(user.id) ? userName(user) : []))
  expect(names.sort()).toEqual(['Lê Thị Mủ', 'Trần Văn Hùng (NV0301)', 'Trần Văn Hùng (hung.tv)'])
})
