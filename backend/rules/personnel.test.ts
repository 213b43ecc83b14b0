import { expect, test } from 'vitest'
import type { Data } from '#backend/services'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID } from '#records/factory-rights'
import { loadFolder, type Rule } from './index'
import { asked } from './refusal'
import { rules } from './personnel'

const at = (documents: Record<string, Data>) => (path: string) => documents[path] ?? null

test('a disabled account reaches nothing but what is kept about the person', async () => {
  const person = { role: 'admin', isAdmin: true, status: 'inactive', disabled: true }
  const caller = { uid: 'x', email: 'x@mail.test', claims: {} }
  const get = at({ 'categoryPersonnel/x': person })
  const own = { userId: 'x', uid: 'x', createdBy: 'x', by: 'x', email: 'x@mail.test' }
  const above = new Proxy({}, { get: () => 'x' })
  const open = new Set<string>()
  for (const file of await loadFolder(import.meta.dirname))
    for (const [name, rule] of Object.entries((file.rules ?? {}) as Record<string, Rule>)) {
      const nothing = {
        stored: () => [],
        find: () => [],
        earlier: () => [],
        readsAll: () => false,
        file: () => null,
        live: () => null,
        may: () => false,
      }
      const ask = { caller, id: 'x', above, get, after: get, ...nothing }
      const ways = [
        () => rule.read({ ...ask, doc: own, next: null }),
        () => rule.write({ ...ask, doc: null, next: own }),
        () => rule.write({ ...ask, doc: own, next: own }),
        () => rule.write({ ...ask, doc: own, next: null }),
      ]
      if (ways.some((may) => asked(may) === true)) open.add(name)
    }
  const about = ['categoryPersonnel', 'users', 'user_sessions', 'user_fcm_tokens', 'fcm_tokens', 'isoSignerIdentity']
  expect([...open].sort()).toEqual([...about, 'pdpConsents', 'pdpConsents/{uid}/history', 'savedMarks'].sort())
})

test('an administrator of the factories keeps their people, but gives nobody more rights', () => {
  const documents = {
    'categoryPersonnel/boss': { role: 'user', status: 'active' },
    [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: { superAdmins: ['boss'] },
    'categoryDepartments/shift': { factory: 'A1' },
    'categoryDepartments/office': { name: 'Phòng Kế hoạch' },
  }
  const may = (doc: Data | null, next: Data | null, { id = 'x', uid = 'boss' } = {}) => {
    const get = at(documents)
    return rules.categoryPersonnel!.write({
      caller: { uid, claims: {} },
      id,
      above: {},
      doc,
      next,
      get,
      after: get,
      stored: () => [],
      find: (_collection, _field, _operator, value) => (value === 'boss' ? [{ roles: ['hr'] }] : []),
      earlier: () => [],
      readsAll: () => false,
      file: () => null,
      live: () => null,
      may: () => false,
    })
  }
  const worker = { role: 'user', status: 'active', department: 'shift' }
  const added = { ...worker, username: 'lan', disabled: false }
  expect([
    may(null, added),
    may({ ...worker, position: 'boss' }, { ...worker, position: 'boss', positionId: 'boss', phone: '1' }),
    may(worker, { ...worker, phone: '09', position: 'hand', positionId: 'hand' }),
    may(worker, { ...worker, status: 'inactive', disabled: true }),
  ]).toEqual(Array(4).fill(true))
  expect([
    may(null, { ...added, role: 'admin' }),
    may(null, { ...added, isAdmin: true }),
    may(null, { ...added, department: 'office' }),
    may(worker, { ...worker, position: 'boss', positionId: 'boss' }),
    may(worker, { ...worker, position: 'boss' }),
    may(worker, { ...worker, role: 'admin' }),
    may({ ...worker, role: 'admin' }, { role: 'admin', status: 'inactive' }),
    may({ ...worker, status: 'inactive' }, worker),
    may({ ...worker, department: 'shift' }, { ...worker, department: 'office' }, { id: 'boss' }),
    may(worker, null),
    may(null, added, { uid: 'worker' }),
  ]).toEqual(Array(11).fill(false))
})
