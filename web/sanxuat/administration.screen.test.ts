import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { drawNow, forget, show } from '#components/screens'
import { DEPARTMENTS } from '#records/departments'
import { PERSONNEL } from '#records/personnel'
import { open, showSubTab, view } from '#sanxuat/administration'
import { accountEmail } from '#utils/identity'
import { auth } from '#utils/backend'
import { hook } from '#utils/db'
import { publish } from '#utils/modules'
import { scopeOf } from './core/organisation'
import { TabAdmin } from './organisation'

const company = {
  [`${DEPARTMENTS}/nm`]: { name: 'Nhà máy Veloa' },
  [`${DEPARTMENTS}/ca2`]: { name: 'Ca 2', type: 'ca_sx', code: 'SX-2', parentId: 'nm' },
  [`${DEPARTMENTS}/ca1`]: { name: 'Ca 1', type: 'ca_sx', factory: 'A1' },
  [`${PERSONNEL}/lan`]: { hoTen: 'Lan', department: 'Ca 2', status: 'active', phone: '0911' },
  [`${PERSONNEL}/hoa`]: { name: 'Hoa', department: 'ky-thuat', factory: 'A1', status: 'active' },
  [`${PERSONNEL}/cu`]: { hoTen: 'Cũ', factory: 'A1', status: 'inactive' },
}

beforeEach(() => {
  document.body.innerHTML = '<div id="box"></div>'
  publish({ currentFactory: 'A1', currentUser: { id: 'tester', uid: 'tester', role: 'admin' } })
  show('box', view)
})
afterAll(() => {
  forget('box')
  publish({ currentFactory: undefined, currentUser: undefined })
})

const rows = () => {
  drawNow()
  return [...document.querySelectorAll<HTMLElement>('section:not([hidden]) tr[data-id]')].map((row) => row.dataset.id)
}
const press = (text: string) => {
  drawNow()
  const button = [...document.querySelectorAll('button')].filter((one) => one.textContent!.trim() === text).at(-1)
  button!.click()
}
const fill = (values: Record<string, string>) => {
  for (const [id, value] of Object.entries(values)) (document.getElementById(id) as HTMLInputElement).value = value
}

test.each([
  ['Nhà máy Morith – mủ tạp', 'A4', 'Morith mủ tạp', 'nm', ['child']],
  ['Phòng Kế hoạch', 'A4', 'Morith mủ tạp', undefined, []],
])('%s as the parent of %s', (name, factory, short, parent, children) => {
  const scope = scopeOf(
    [
      { id: 'nm', name },
      { id: 'child', parentId: 'nm' },
    ],
    factory,
    short,
  )
  expect([scope.parent?.id, scope.children.map(({ id }) => id)]).toEqual([parent, children])
})

test('people of the factory by code or department; a shift is read once for all who ask', async () => {
  const { documents } = await withBackend(company)
  let reads = 0
  const stop = hook({
    around(call, next) {
      if (JSON.stringify(call.target ?? '').includes(DEPARTMENTS) || call.name === 'getDocs') reads++
      return next()
    },
  })
  const [one, two] = await Promise.all([TabAdmin.getDepartmentsByType('ca_sx'), TabAdmin.getDepartmentsByType('ca_sx')])
  stop()
  expect([one.map(({ id }) => id), two, reads]).toEqual([['ca1', 'ca2'], one, 1])
  await open()
  expect(rows()).toEqual(['hoa', 'lan'])

  document.querySelector<HTMLElement>('[data-id=lan] [title=Sửa]')!.click()
  await vi.waitFor(() => expect(document.getElementById('adminPerson_phone')).toHaveProperty('value', '0911'))
  documents.update(`${PERSONNEL}/lan`, { position: 'p9' }) // somebody else, meanwhile
  fill({ adminPerson_phone: '0922 ' })
  press('Lưu')
  await vi.waitFor(() =>
    expect(documents.get(`${PERSONNEL}/lan`)).toMatchObject({ phone: '0922', department: 'ca2', position: 'p9' }),
  )
  await showSubTab(1)
  expect(rows()).toEqual(['ca1', 'ca2'])
})

test('a new account leaves the administrator signed in, and goes again when its record is refused', async () => {
  const { documents, identity } = await withBackend(company)
  await showSubTab(0)
  const typed = { adminPerson_hoTen: 'Mai', adminPerson_username: ' Mai.1 ', adminPerson_password: 'sáu sáu' }
  const start = async () => {
    press('+ Thêm nhân sự')
    await vi.waitFor(() => expect(document.getElementById('adminPerson_username')).not.toBeNull())
    fill(typed)
  }
  await start()
  const stop = hook({ around: (call, next) => (call.name === 'setDoc' ? Promise.reject(new Error('no')) : next()) })
  press('Lưu')
  await vi.waitFor(() => expect(document.body.textContent).toContain('Lỗi: no'))
  stop()
  await vi.waitFor(() => expect(identity.getUserByEmail(accountEmail('mai.1'))).toBeNull())
  press('Lưu')
  await vi.waitFor(() => expect(document.getElementById('adminPerson_username')).toBeNull())
  const made = identity.getUserByEmail(accountEmail('mai.1'))!
  expect(documents.get(`${PERSONNEL}/${made.uid}`)).toMatchObject({
    hoTen: 'Mai',
    username: 'Mai.1',
    role: 'user',
    status: 'active',
  })
  expect(auth.currentUser?.uid).toBe('tester')
})
