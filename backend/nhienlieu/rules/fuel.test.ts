/*
 * Checks which fuel rights `rightsOf` derives from a person's role and department and from two
 * settings documents. Each row names the documents that exist and the rights expected, joined into
 * one string.
 */
import { expect, test } from 'vitest'
import type { Data } from '#backend/services'
import { hasRight, type Right } from '#utils/account/rights'
import { rightsOf } from '#backend/rules/rights-of'

const access = 'appPermissions/nhienlieu_department_access'
const settings = 'nhienLieuDanhMuc/vi'
/**
 * Once this document exists, only the department `kho` is let in.
 */
const closed = { [access]: { allowAll: false, departments: ['kho'] } }
const changes: Right[] = ['fuel', 'fuel.manage']
const sees: Right[] = ['fuel.see', 'fuel.see.station']

test.each<[string, Data, Record<string, Data>, string]>([
  ['an employee', { role: 'user' }, {}, ''],
  ['a manager, while nobody has set the departments up', { role: 'manager' }, {}, 'fuel.see.station'],
  ['the same once somebody has', { role: 'vpp' }, closed, ''],
  ['somebody of the department', { role: 'user', department: 'kho' }, closed, 'fuel.see.station'],
  ['a viewer', { role: 'user' }, { ...closed, [settings]: { xem: ['a'] } }, 'fuel.see fuel.see.station'],
  [
    'the station’s manager',
    { role: 'user' },
    { ...closed, [settings]: { quanLy: ['a'] } },
    'fuel.manage fuel.see fuel.see.station',
  ],
  ['an administrator', { role: 'Admin' }, closed, 'fuel fuel.manage fuel.see fuel.see.station'],
  ['an auditor', { role: 'auditor', isAdmin: true }, { [settings]: { quanLy: ['a'] } }, 'fuel.see fuel.see.station'],
])('fuel station: %s', (_, person, documents, held) => {
  // The person is always `a`, the id that the rows put in `xem` and `quanLy`; a document that a
  // row leaves out reads as null.
  const rights = rightsOf({ get: (path) => documents[path] ?? null, find: () => [] }, 'a', {
    status: 'active',
    ...person,
  })
  // Rights to change come first, then those to see, and the expected strings follow that order.
  const on = [...changes.filter((one) => hasRight(rights, one)), ...sees.filter((one) => hasRight(rights, one, true))]
  expect(on.join(' ')).toBe(held)
})
