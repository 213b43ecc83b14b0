import { expect, test } from 'vitest'
import { reasonOf } from './reason'

test('what the sign-in service cannot do is said in words, not by its code', () => {
  const said = (code: string) => reasonOf(Object.assign(new Error(`Firebase: Error (${code}).`), { code }))
  expect(said('auth/internal-error')).toContain('không lưu được dữ liệu')
  expect(said('auth/too-many-requests')).toContain('Chờ ít phút')
})
