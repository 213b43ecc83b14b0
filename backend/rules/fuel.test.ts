import { expect, test } from 'vitest'
import type { Data } from '#backend/services'
import { fuelRights } from '#nhienlieu/core/rights'
import { holds } from '#utils/rights'
import { rightsOf } from './rights-of'

const access = 'appPermissions/nhienlieu_department_access'
const settings = 'nhienLieuDanhMuc/vi'
const closed = { [access]: { allowAll: false, departments: ['kho'] } }

test.each<[string, Data, Record<string, Data>, string]>([
  ['an employee', { role: 'user' }, {}, ''],
  ['a manager, while nobody has set the departments up', { role: 'manager' }, {}, 'dashboard'],
  ['the same once somebody has', { role: 'vpp' }, closed, ''],
  ['somebody of the department', { role: 'user', department: 'kho' }, closed, 'dashboard'],
  ['a viewer', { role: 'user' }, { ...closed, [settings]: { xem: ['a'] } }, 'xemTatCa dashboard'],
  [
    'the station’s manager',
    { role: 'user' },
    { ...closed, [settings]: { quanLy: ['a'] } },
    'quanLy xemTatCa dashboard',
  ],
  ['an administrator', { role: 'Admin' }, closed, 'admin quanLy xemTatCa dashboard'],
  ['an auditor', { role: 'auditor', isAdmin: true }, { [settings]: { quanLy: ['a'] } }, 'xemTatCa dashboard'],
])('fuel station: %s', (_, person, documents, held) => {
  const rights = rightsOf({ get: (path) => documents[path] ?? null, find: () => [] }, 'a', {
    status: 'active',
    ...person,
  })
  const flags = fuelRights((right) => holds(rights, right, true), person.role !== 'auditor')
  const on = Object.entries(flags).flatMap(([name, yes]) => (yes ? name : []))
  expect(on.join(' ')).toBe(held)
})
