/*
 * Checks the rights kept in memory against the stored document: saving, merging what two
 * administrators changed, and falling back after failures. SxPerm is one object for the whole
 * module, so each test installs its backend and user first and then forces a load. Questions such
 * as can are then answered from that memory without another read.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withBackend } from '#backend/testing'
import { FACTORY_RIGHTS, FACTORY_RIGHTS_ID } from '#records/factory-rights'
import { PERSONNEL } from '#records/personnel'
import { addHook } from '#utils/db'
import { SxPerm } from './perm'

const PATH = `${FACTORY_RIGHTS}/${FACTORY_RIGHTS_ID}`
/**
 * May do everything but delete, which the tests then grant or find refused.
 */
const edit = { v: 1, c: 1, e: 1, d: 0 } as const
const people = { [`${PERSONNEL}/ca1`]: { name: 'Ca 1' }, [`${PERSONNEL}/ca2`]: { name: 'Ca 2', username: 'Ca.2' } }

// The empty backend has to be in place before the load, which is forced because an ordinary one
// would return the rights still in memory.
afterEach(() => withBackend().then(() => SxPerm.load(true)))

test('the rights document is made by the first save; each save replaces one person', async () => {
  const { documents } = await withBackend(people)
  vi.stubGlobal('currentUser', { id: 'admin', role: 'admin' })
  await SxPerm.load(true)
  await SxPerm.saveUser('ca1', null)
  // Removing an entry from a document that does not exist must not create it.
  expect(documents.get(PATH)).toBeNull()
  await SxPerm.saveUser('ca1', { tabs: { mes: edit, kcs: edit } })
  // The dot must stay part of the key: read as a path, the id would end up as b inside a.
  await SxPerm.saveUser('a.b', { tabs: { mes: edit } })
  await SxPerm.saveUser('ca1', { tabs: { mes: edit } })
  expect(documents.get(PATH)).toMatchObject({ users: { ca1: { tabs: { mes: edit } }, 'a.b': { tabs: { mes: edit } } } })
  // toMatchObject tolerates extra keys, so the dropped tab needs a check of its own.
  expect((documents.get(PATH) as any).users.ca1.tabs.kcs).toBeUndefined()
  await SxPerm.saveUser('qd1', { role: 'quandoc', tabs: { mes: { ...edit, d: 1 } } })
  vi.stubGlobal('currentUser', { id: 'ca1' })
  expect([SxPerm.can('mes', 'edit'), SxPerm.can('mes', 'delete'), SxPerm.isMonitorOnly()]).toEqual([true, false, false])
  // Who may correct but not delete is told whom to ask.
  const showToast = vi.fn()
  vi.stubGlobal('showToast', showToast)
  expect([SxPerm.offersDeletion('mes'), SxPerm.guard('mes', 'delete')]).toEqual([true, false])
  const words = 'Bạn không có quyền xóa ở Chế biến. Nhờ quản đốc hoặc quản trị nhà máy.'
  expect(showToast).toHaveBeenCalledWith(words, 'error')
})

test('two administrators change the rights of one person: what one has taken does not come back with the other', async () => {
  const shown = { tabs: { mes: edit, kcs: edit }, factories: ['A1'] }
  const { documents } = await withBackend({ ...people, [PATH]: { users: { ca1: shown } } })
  vi.stubGlobal('currentUser', { id: 'admin', role: 'admin' })
  await SxPerm.load(true)
  const taken = { tabs: { mes: { ...edit, e: 0 }, kcs: { ...edit, v: 0, c: 0, e: 0 } }, factories: ['A1', 'A2'] }
  // Written past SxPerm, whose memory still holds the entry as shown.
  documents.set(PATH, { users: { ca1: taken } })
  // Against shown, this page only adds d to mes. The e taken there, the emptied kcs and the added
  // A2 must survive the merge.
  await SxPerm.saveUser('ca1', { ...shown, tabs: { mes: { ...edit, d: 1 }, kcs: edit } }, shown)
  const tabs = { ...taken.tabs, mes: { ...taken.tabs.mes, d: 1 } }
  expect(documents.get(PATH)).toMatchObject({ users: { ca1: { tabs, factories: ['A1', 'A2'] } } })
  // Memory has to hold the merged entry, not the one passed in.
  expect(SxPerm.getUser('ca1')).toMatchObject({ tabs })
})

test('a save that fails leaves the rights as they were; a failed read is no empty list', async () => {
  const stored = { users: { ca1: { tabs: { mes: edit } } }, superAdmins: [' CA.2 '] }
  await withBackend({ ...people, [PATH]: stored }, { as: { uid: 'ca1', role: 'user' } })
  vi.stubGlobal('currentUser', { id: 'ca1' })
  await SxPerm.load(true)
  await expect(SxPerm.saveUser('ca1', { tabs: { mes: { ...edit, d: 1 } } })).rejects.toThrow()
  // saveUser changes memory before it writes, so the refused right must be taken out again.
  expect(SxPerm.can('mes', 'delete')).toBe(false)
  const stop = addHook({ around: () => Promise.reject(new Error('no network')) })
  try {
    await expect(SxPerm.load(true)).rejects.toThrow('no network')
  } finally {
    // Left in place, the hook would also fail the load after the test.
    stop()
  }
  expect(SxPerm.can('mes', 'edit')).toBe(true)
  vi.stubGlobal('currentUser', { id: 'ca2', username: 'Ca.2' })
  // The stored " CA.2 " matches Ca.2 despite its spaces and capitals.
  expect(SxPerm.isAdmin()).toBe(true)
})
