import { afterEach, expect, test } from 'vitest'
import { withBackend } from '#backend/testing'
import { setCurrentUser } from './current-user'
import { me } from './me'
import { nameOfPerson } from '#records/personnel'
import { modules, publish } from './modules'

afterEach(() => {
  publish({ __RO_ACTIVE__: false })
  modules.currentUser = null
})

const settings = { 'nhienLieuDanhMuc/vi': { quanLy: ['lan'] } }
const asked = () => [me.may('fuel.manage'), me.sees('fuel.manage'), me.isAdmin]

test('who is here may what the rules allow him, and nothing on a page that is open for reading only', async () => {
  expect([me.id, me.name]).toEqual(['', ''])
  await withBackend(settings, { as: { uid: 'lan', role: 'user' } })
  setCurrentUser('lan', { hoTen: 'Lan' })
  expect([me.id, me.name, ...asked()]).toEqual(['lan', 'Lan', true, true, false])
  publish({ __RO_ACTIVE__: true })
  expect(asked()).toEqual([false, true, false])
})

test('an auditor sees what an administrator may, and may nothing of it', async () => {
  await withBackend(settings)
  expect(asked()).toEqual([true, true, true])
  await withBackend(settings, { as: { uid: 'giam', role: 'auditor' } })
  publish({ __RO_ACTIVE__: true }) // the guard of each page does
  expect(asked()).toEqual([false, true, false])
})

test('somebody has one name on all pages, also where his record holds two, or none', () => {
  const names = [{ hoTen: 'Lê Lan', name: 'Lan' }, { name: 'Lan', username: 'lan' }, { email: 'lan@example.com' }, null]
  expect(names.map(nameOfPerson)).toEqual(['Lê Lan', 'Lan', 'lan', ''])
})
