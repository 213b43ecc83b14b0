import { expect, test, vi } from 'vitest'
import type { Change } from '#backend/documents/contract'
import { toFields } from '#backend/documents/plain'
import type { Data } from '#backend/services'
import { withBackend } from '#backend/testing'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID } from '#records/factory-rights'
import { loadFolder, openRules, type Rule } from './index'
import { asked } from './refusal'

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

test('an administrator of the factories keeps their people, but gives nobody more rights', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const backend = await withBackend({
    'categoryPersonnel/boss': { role: 'user', status: 'active' },
    [`${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`]: { superAdmins: ['boss'] },
    'categoryDepartments/shift': { factory: 'A1' },
    'categoryDepartments/office': { name: 'Phòng Kế hoạch' },
    'positionRoles/boss_nhansu': { positionId: 'boss', appId: 'nhansu', roles: ['hr'] },
  })
  const judge = await openRules(backend.store)
  const may = (doc: Data | null, next: Data | null, { id = 'x', uid = 'boss' } = {}) => {
    const path = `categoryPersonnel/${id}`
    const kept = backend.documents.get(path)
    if (doc) backend.documents.set(path, doc)
    else backend.documents.delete(path)
    const before = backend.store.read(path)
    const after = next && { path, fields: toFields(next), created: 0, updated: 0 }
    try {
      judge({ uid, claims: {} }).checkWrites([{ path, before, after } as unknown as Change])
      return true
    } catch {
      return false
    } finally {
      if (kept) backend.documents.set(path, kept)
    }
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
